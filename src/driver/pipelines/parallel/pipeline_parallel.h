// The pipeline that overlaps the stages of consecutive frames (ZOD_PIPELINE_PARALLEL), and writes the same bytes as the
// sequential one. A process call pushes tasks for up to three frames onto four threads, waits until nothing can run any
// more and drops the rest, so no task outlives its call.
//
//   scheduler.h        which stage of which frame falls into a call
//   frame_pipeline.h   which tasks a stage is made of
//   tasks.h            what each does
//   context.h          the pools and queues that they share
#pragma once

#include <memory>

#include "driver/data/data.h"
#include "driver/outputs/output_set.h"
#include "driver/pipelines/parallel/scheduler.h"
#include "driver/records.h"

namespace zod::driver::synchronous::impl {

class PipelineParallel final : public PipelineIntf {
 public:
  static int GetDriverDataDesc(const zod_driver_params_t& params, const zod_driver_usecase_params_t& usecase,
                               const DriverData::Desc& base, bool flexible, DriverData::Desc& out);

  int Init() { return ZOX_OK; }

  int OpenUsecase(const zod_driver_params_t& params, const zod_driver_usecase_params_t& usecase, DriverData& data,
                  DriverModules& modules) override;
  int CloseUsecase() override;
  int Reset() override;
  int GetInOutReqToSteadyState(const zod_dynamic_ctrls_t& dyn, InOutReq& req) const override;
  int GetInOutReq(const zod_dynamic_ctrls_t& dyn, int num_in_avail, bool eos, InOutReq& req) const override;
  bool IsDraining() const override { return IsOpen() && scheduler_->IsDraining(); }
  // A call with the wrong counts changes nothing. Any later failure shows in the call that should deliver the outputs
  // concerned; they are lost and the stream goes on, but its end is owed again. If a task cannot be allocated, calls
  // fail until the next Reset.
  int Process(const InParams& in, const OutParams& out, zod_driver_out_release_meta_t& release_meta) override;

  // The next input begins a stream; the frames in flight stay.
  void ResetSequenceState();

 private:
  bool IsOpen() const { return scheduler_ != nullptr; }
  int RunTasks(const InParams& in, const OutParams& out, zod_driver_out_release_meta_t& release_meta);
  void AdvanceSequence(const InParams& in);

  OutputSetMgr output_set_mgr_;  // at the set of the newest input
  std::unique_ptr<PipelineParallelCtx> ctx_;
  std::unique_ptr<ZodPipelineMgr> scheduler_;  // holds references into the context's pools, so it goes first
  // `frame` and `algo_frame` of the next input.
  uint32_t frame_idx_ = 0;
  uint32_t algo_frame_idx_ = 0;
  bool needs_reset_ = false;
};

}  // namespace zod::driver::synchronous::impl
