// The exported functions: null checks, then the object.
#include <memory>
#include <new>

#include "algo/top/algo_top_impl.h"
#include "zox/os/log.h"

using zod::algo::top::AlgoTop;
using zod::algo::top::impl::AlgoTopImpl;

namespace {

AlgoTopImpl* Impl(const AlgoTop* top) { return top != nullptr ? top->handle : nullptr; }

}  // namespace

uint32_t zod_algo_top_get_obj_mem_size() { return zod::algo::top::impl::kStackMemSize; }

int32_t zod_algo_top_init(AlgoTop* top, void* stack_mem) {
  if (top == nullptr) return ZOX_NULL_ARG;
  std::unique_ptr<AlgoTopImpl> impl(new (std::nothrow) AlgoTopImpl);
  if (const int32_t status = impl != nullptr ? impl->Init(stack_mem) : ZOX_FAILED) {
    return ZOX_FAIL(status, "%s: Failed to initialize algo top implementation\n");
  }
  top->handle = impl.release();
  return ZOX_OK;
}

void zod_algo_top_destroy(AlgoTop* top) { delete Impl(top); }

void zod_algo_top_get_scratch_req(zod_buf_prop_t* req, const AlgoTop* top,
                                  const zod_algo_top_usecase_params_t* usecase) {
  if (req == nullptr) return;
  *req = Impl(top) != nullptr && usecase != nullptr ? Impl(top)->GetScratchReq(*usecase) : zod_buf_prop_t{};
}

void zod_algo_top_get_mv_interp_out_desc(zod_algo_mv_interp_out_desc_t* desc,
                                         const zod_algo_top_usecase_params_t* usecase) {
  if (desc == nullptr) return;
  *desc = usecase != nullptr ? zod::algo::top::impl::MvInterpOutDesc(*usecase) : zod_algo_mv_interp_out_desc_t{};
}

int32_t zod_algo_top_config(AlgoTop* top, const zod_algo_top_usecase_params_t* usecase, const zod_buf_desc_t* scratch) {
  if (Impl(top) == nullptr || usecase == nullptr || scratch == nullptr) return ZOX_NULL_ARG;
  return Impl(top)->Config(*usecase, *scratch);
}

int32_t zod_algo_top_process(AlgoTop* top, const zod_algo_top_in_params_t* in, const zod_algo_top_out_params_t* out) {
  if (const int32_t status = zod_algo_top_process_async(top, in, out)) return status;
  return Impl(top)->Wait();
}

int32_t zod_algo_top_process_async(AlgoTop* top, const zod_algo_top_in_params_t* in,
                                   const zod_algo_top_out_params_t* out) {
  if (Impl(top) == nullptr || in == nullptr || out == nullptr) return ZOX_NULL_ARG;
  return Impl(top)->ProcessAsync(*in, *out);
}

void zod_algo_top_wait(AlgoTop* top, int32_t* status) {
  if (Impl(top) == nullptr) return;
  const int32_t last = Impl(top)->Wait();
  if (status != nullptr) *status = last;
}
