// The object behind zod_algo_top.h. life_cycle.cpp sets it up, process.cpp runs its calls.
#pragma once

#include <cstdint>
#include <optional>

#include "algo/runtime/zod_workers.h"
#include "algo/top/algo_data.h"
#include "algo/top/modules.h"
#include "zod_thread_group.h"
#include "zod_vtcm.h"

namespace zod::algo::top::impl {

constexpr uint32_t kStackSize = 512 * 1024;  // of each thread
constexpr uint32_t kStackMemSize = (1 + zod::utils::kMaxWorkers) * kStackSize + ZOX_THREAD_STACK_ALIGN;

// No lock: from ProcessAsync until Wait the processing thread has the object to itself.
class AlgoTopImpl {
 public:
  ~AlgoTopImpl();

  int32_t Init(void* stack_mem);
  zod_buf_prop_t GetScratchReq(const Usecase& usecase) const;
  int32_t Config(const Usecase& usecase, const zod_buf_desc_t& scratch);

  int32_t ProcessAsync(const zod_algo_top_in_params_t& in, const zod_algo_top_out_params_t& out);
  // The status of the last call that was posted.
  int32_t Wait();

 private:
  int32_t InitProcThreads(void* stack_mem);
  int32_t ConfigVtcm(const Usecase& usecase);
  void DropVtcm();

  // On the processing thread; they work on `in_` and `out_`.
  int32_t ProcessMain();
  int32_t RunModules();
  void ReportLeftEquivalent();
  int32_t RunParsers();
  int32_t RunOutput();
  int32_t RunMbiParser(ParserModule& parser, const zod_mbi_t* forward, const zod_mbi_t* backward,
                       const zod_algo_mv_bidir_t& sets);
  int32_t RunMvPostProc();
  int32_t RunMvInterp(zod_algo_mv_interp_out_t* motion);
  int32_t RunInterp(const zod_algo_mv_interp_out_t* motion);
  template <class AnyModule, class ProcessFn, class In, class Out>
  int32_t Run(AnyModule& module, ProcessFn process, const In& in, const Out& out);

  bool HasLowResMbi() const { return in_.mbi_low_res_fwd != nullptr && in_.mbi_low_res_bwd != nullptr; }

  Modules modules_;
  AlgoData data_{};
  Usecase usecase_{};
  zod::utils::ZodThreadGroup proc_thread_;
  zod::utils::ZodThreadGroup workers_;
  std::optional<zod_vtcm_ctx> vtcm_;  // there exactly while the object is configured

  // The call that is posted, or was last.
  bool posted_ = false;
  zod_algo_top_in_params_t in_{};
  zod_algo_top_out_params_t out_{};
  int32_t status_ = ZOX_OK;

  // How the last index 0 fared up to post-processing. After a failure `data_` is not this pair's.
  int32_t pair_status_ = ZOX_OK;
};

}  // namespace zod::algo::top::impl
