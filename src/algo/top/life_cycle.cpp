// Starting, configuring and ending the top.
#include "algo/core/scratch.h"
#include "algo/top/algo_top_impl.h"
#include "zox/memory/align.h"
#include "zox/os/log.h"

namespace zod::algo::top::impl {
namespace {

int32_t CheckUsecaseParams(const Usecase& usecase) { return usecase.num_threads != 0 ? ZOX_OK : ZOX_FAILED; }

}  // namespace

AlgoTopImpl::~AlgoTopImpl() {
  Wait();
  DropVtcm();
}

int32_t AlgoTopImpl::Init(void* stack_mem) {
  if (const int32_t status = modules_.Init()) return ZOX_FAIL(status, "%s: Failed to init algo modules\n");
  if (const int32_t status = InitProcThreads(stack_mem)) return ZOX_FAIL(status, "%s: Failed to init threads\n");
  return ZOX_OK;
}

int32_t AlgoTopImpl::InitProcThreads(void* stack_mem) {
  using zod::utils::kMaxWorkers;
  auto* const proc_stack =
      reinterpret_cast<uint8_t*>(zox::AlignUp(reinterpret_cast<uintptr_t>(stack_mem), ZOX_THREAD_STACK_ALIGN));
  uint8_t* const worker_stacks = proc_stack != nullptr ? proc_stack + kStackSize : nullptr;

  if (const int32_t status = proc_thread_.Init({1, proc_stack, kStackSize})) {
    return ZOX_FAIL(status, "%s: Failed to init proc thread\n");
  }
  if (const int32_t status = workers_.Init({kMaxWorkers, worker_stacks, kMaxWorkers * kStackSize})) {
    return ZOX_FAIL(status, "%s: Failed to init worker threads\n");
  }
  return ZOX_OK;
}

zod_buf_prop_t AlgoTopImpl::GetScratchReq(const Usecase& usecase) const {
  zod::utils::ScratchReq req;
  if (req.Init(zod::utils::kAlgoScratchAlign) != ZOX_OK) {
    return ZOX_FAIL(zod_buf_prop_t{}, "%s: Unable to initialize scratch req\n");
  }
  modules_.AddScratchReq(usecase, req);
  AddAlgoDataReq(usecase, req);
  return req.get_prop();
}

int32_t AlgoTopImpl::Config(const Usecase& usecase, const zod_buf_desc_t& scratch) {
  Wait();
  if (const int32_t status = CheckUsecaseParams(usecase)) return ZOX_FAIL(status, "%s: Unsupported usecase\n");
  if (!zod::utils::IsScratchValid(GetScratchReq(usecase), scratch)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Received invalid scratch\n");
  }
  zod::utils::ScratchArena arena;
  if (const int32_t status =
          arena.Init(reinterpret_cast<void*>(scratch.address), scratch.size, zod::utils::kAlgoScratchAlign)) {
    return ZOX_FAIL(status, "%s: Unable to initialize scratch arena\n");
  }

  // From here on, old and new pieces of the scratch may overlap: no call may run until all are new.
  DropVtcm();
  pair_status_ = ZOX_OK;
  if (const int32_t status = modules_.Config(usecase, arena))
    return ZOX_FAIL(status, "%s: Failed to configure algo modules\n");
  if (const int32_t status = ConfigAlgoData(usecase, arena, data_))
    return ZOX_FAIL(status, "%s: Failed to configure algo data\n");
  if (const int32_t status = ConfigVtcm(usecase)) return ZOX_FAIL(status, "%s: Failed to configure Vtcm\n");
  usecase_ = usecase;
  return ZOX_OK;
}

int32_t AlgoTopImpl::ConfigVtcm(const Usecase& usecase) {
  zod_vtcm_info available;
  if (const int32_t status = zod_vtcm_get_info(&available)) return ZOX_FAIL(status, "%s: Failed to get Vtcm info\n");
  const zod_vtcm_params request = modules_.VtcmReq(usecase, available);
  if (const int32_t status = zod_vtcm_init(&vtcm_.emplace(), &request)) {
    vtcm_.reset();
    return ZOX_FAIL(status, "%s: Failed to initialize Vtcm\n");
  }
  return ZOX_OK;
}

void AlgoTopImpl::DropVtcm() {
  if (vtcm_) zod_vtcm_destroy(&*vtcm_);
  vtcm_.reset();
}

}  // namespace zod::algo::top::impl
