/*
 * Wraps the task pipeline in blocking calls: Process has the scheduler push tasks, flushes the
 * queues, and returns the status that was left in the release metadata. The output set manager and
 * two frame counters hold the position in the stream; they move on after the tasks even if these
 * failed. The scheduler refers to the context, so it is created after it and destroyed before it.
 * An exception while scheduling blocks further processing until Reset.
 */
#include "driver/pipelines/parallel/pipeline_parallel.h"

#include "driver/pipelines/pipeline_rules.h"
#include "zox/os/log.h"
#include "zox/os/no_throw.h"
#include "zox/types.h"

namespace zod::driver::synchronous::impl {

// With fewer elements a task would wait for one in vain, and be dropped.
int PipelineParallel::GetDriverDataDesc(const zod_driver_params_t&, const zod_driver_usecase_params_t&,
                                        const DriverData::Desc& base, bool, DriverData::Desc& out) {
  constexpr int kIntervals = ZodPipelineMgr::kMaxDepth;
  out = base;
  // Neighbouring intervals share an input, so three intervals in a row touch four inputs, hence
  // the extra element.
  out.in_copy_image.batch_size *= kIntervals + 1;
  out.optical_flow_mbi.batch_size *= kIntervals;
  out.in_linear_image.batch_size *= kIntervals + 1;
  out.mv_interp_out.batch_size *= 2 * kMaxOutputs;  // one batch is read while the next is written
  out.in_upscaled_image.batch_size *= kIntervals;   // the newest input is not upscaled yet
  out.out_linear_image.batch_size *= kMaxOutputs;
  out.mc_config.batch_size *= kIntervals;
  out.mv_interp_out_equiv_map.batch_size *= GetNumEquivMaps();
  return ZOX_OK;
}

int PipelineParallel::OpenUsecase(const zod_driver_params_t& params, const zod_driver_usecase_params_t& usecase,
                                  DriverData& data, DriverModules& modules) {
  // The old context goes first, as its pools point into driver data that the new one may take
  // over. A failure below therefore leaves no use case open.
  CloseUsecase();
  if (const int status = output_set_mgr_.Init(GetOutputSetMgrParams(usecase))) {
    return ZOX_FAIL(status, "%s: Failed to initialize the output set manager\n");
  }
  auto ctx = std::make_unique<PipelineParallelCtx>();
  if (const int status = ctx->Init(params, usecase, data, modules)) {
    return ZOX_FAIL(status, "%s: Failed to initialize pipeline context\n");
  }
  scheduler_ = CreateZodPipelineMgr(*ctx);
  if (!scheduler_) return ZOX_FAIL(ZOX_FAILED, "%s: Failed to initialize parallel pipeline manager\n");
  // Moving the pointer does not move the context, so the scheduler's reference to it stays valid.
  ctx_ = std::move(ctx);
  return ZOX_OK;
}

int PipelineParallel::CloseUsecase() {
  // Ends outstanding work while scheduler and context both still exist. The scheduler must then go
  // first, since the context may not be destroyed while references to its pools are held outside
  // the queues.
  Reset();
  scheduler_.reset();
  ctx_.reset();
  return ZOX_OK;
}

int PipelineParallel::Reset() {
  ResetSequenceState();
  needs_reset_ = false;
  // Reset is also reached through OpenUsecase before anything was opened; then only the counters
  // and the output set are reset.
  if (IsOpen()) {
    scheduler_->Reset();
    ctx_->manager.Flush({});
  }
  return ZOX_OK;
}

void PipelineParallel::ResetSequenceState() {
  output_set_mgr_.Reset();
  frame_idx_ = 0;
  algo_frame_idx_ = 0;
}

int PipelineParallel::GetInOutReqToSteadyState(const zod_dynamic_ctrls_t& dyn, InOutReq& req) const {
  if (!IsOpen()) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Unable to get in/out steady state requirement without an active usecase\n");
  }
  return scheduler_->GetInOutReqToSteadyState(output_set_mgr_, dyn, req);
}

int PipelineParallel::GetInOutReq(const zod_dynamic_ctrls_t& dyn, int num_in_avail, bool eos, InOutReq& req) const {
  if (!IsOpen()) return ZOX_FAIL(ZOX_FAILED, "%s: Unable to get in/out requirement without an active usecase\n");
  return scheduler_->GetInOutReq(output_set_mgr_, {dyn, {}, frame_idx_, algo_frame_idx_}, num_in_avail, eos, req);
}

int PipelineParallel::Process(const InParams& in, const OutParams& out, zod_driver_out_release_meta_t& release_meta) {
  ZOX_LOG(ZOX_LOG_MEDIUM, "%s: num_in: %d, eos: %d, num_out: %lu\n", __func__, NumInputs(in), in.eos, out.num_out);
  // Cleared before the checks, so a refused call leaves no metadata from an earlier one.
  release_meta = {};
  if (!IsOpen()) return ZOX_FAIL(ZOX_FAILED, "%s: Failed to process without an active usecase\n");
  if (needs_reset_) return ZOX_FAIL(ZOX_FAILED, "%s: The stream has run out of memory, and must be reset\n");
  if (const int status = CheckCounts(*this, in, out)) return status;
  // The first input ends no interval and has no output set. A call without inputs goes on with the
  // batches of the current set, so it must not advance either.
  if (frame_idx_ != 0 && NumInputs(in) != 0) {
    if (const int status = output_set_mgr_.NextSet(in.dyn_ctrls, in.eos)) {
      return ZOX_FAIL(status, "%s: Failed to update output set manager to the next set\n");
    }
  }

  const int status = RunTasks(in, out, release_meta);
  AdvanceSequence(in);
  ZOX_LOG(ZOX_LOG_MEDIUM, "%s: done: num_in: %d, eos: %d, num_out: %lu\n", __func__, NumInputs(in), in.eos,
          out.num_out);
  return status;
}

int PipelineParallel::RunTasks(const InParams& in, const OutParams& out, zod_driver_out_release_meta_t& release_meta) {
  FrameParams params{in.dyn_ctrls, in.mc_config_params, frame_idx_, algo_frame_idx_};
  params.frame_info.num_interp_frames = output_set_mgr_.NumInterpOutputs();
  // The lambda returns false when it completes; `true` is the result if something is thrown.
  needs_reset_ = zox::NoThrow("Process", true, [&] {
    scheduler_->Process(output_set_mgr_, in, params, out, release_meta);
    return false;
  });
  // Tasks write `release_meta` and the caller's frames, so they must have ended before the status
  // is read or the call returns. This holds after an exception too, for the tasks already pushed.
  ctx_->manager.Flush({});
  if (!needs_reset_) return release_meta.status;
  scheduler_->Reset();  // a stage is half scheduled
  return ZOX_FAILED;
}

void PipelineParallel::AdvanceSequence(const InParams& in) {
  // Counting starts over, so the next input is frame 0 of a new stream.
  if (in.eos) return ResetSequenceState();
  if (NumInputs(in) == 0) return;
  // If frame 3 is bypassed, frames 1 to 4 are processed with algorithm indices 0, 1, 2 and 0. The
  // 0 makes PairChain::Begin restart its count.
  if (in.dyn_ctrls.interp_bypass) {
    algo_frame_idx_ = 0;
  } else if (frame_idx_ != 0) {
    ++algo_frame_idx_;
  }
  ++frame_idx_;
}

}  // namespace zod::driver::synchronous::impl
