/*
 * Moves the frames in flight through up to three slots and turns each process call into stage
 * calls on them. A frame enters at the deepest slot in use and steps down until it reaches slot 0,
 * from which its outputs leave. `GetInOutReq` foretells what the next `Process` will take and
 * deliver by looking at the slots before they advance, so a change to how slots move or deliver
 * has to be made in both. `Process` only schedules work at first; results can be judged once the
 * context's manager has gone idle.
 */
#include "driver/pipelines/parallel/scheduler.h"

#include <algorithm>

#include "driver/pipelines/pipeline_rules.h"
#include "zox/os/log.h"
#include "zox/types.h"

namespace zod::driver::synchronous::impl {
namespace {

int GetInOutReqToSteadyStateCommon(const OutputSetMgr& set_mgr, const zod_dynamic_ctrls_t& dyn, int num_in,
                                   InOutReq& req) {
  // Cleared first, so a failure leaves a request for nothing.
  req = {};
  if (const int status = GetNumOutSteadyState(set_mgr, dyn, req.num_out)) {
    return ZOX_FAIL(status, "%s: Failed to get number of steady state outputs\n");
  }
  // The callers pass depth + 1: an interval needs two frames, and each slot beyond the first
  // delays it by one call. Depth 3 thus reaches its first interval's outputs with the fourth
  // input.
  req.num_in = num_in;
  return ZOX_OK;
}

}  // namespace

std::unique_ptr<ZodPipelineMgr> CreateZodPipelineMgr(PipelineParallelCtx& ctx) {
  const ModulesUsecaseConfig& open = ctx.modules->usecase();
  const bool vision_engine = open.downscaler_en || open.optical_flow_en;
  const bool fint = ctx.params.fint_supported;
  switch (ctx.usecase.latency_mode) {
    case 0:
      // Three slots need both a vision engine and fint support. With fint alone mode 0 gets two
      // slots and runs the algorithm ahead; with an engine alone, two slots without that.
      if (vision_engine && fint) return std::make_unique<ZodPipelineMgrDepth3>(ctx);
      return std::make_unique<ZodPipelineMgrDepth2>(ctx, /*algo_ahead=*/fint);
    case 1:
      if (vision_engine) return std::make_unique<ZodPipelineMgrDepth2>(ctx, /*algo_ahead=*/false);
      [[fallthrough]];
    case 2:
      return std::make_unique<ZodPipelineMgrDepth1>(ctx);
  }
  return ZOX_FAIL(nullptr, "%s: Unknown pipeline latency mode %lu\n", ctx.usecase.latency_mode);
}

int ZodPipelineMgr::GetInOutReqToSteadyState(const OutputSetMgr& set_mgr, const zod_dynamic_ctrls_t& dyn,
                                             InOutReq& req) const {
  return GetInOutReqToSteadyStateCommon(set_mgr, dyn, depth_ + 1, req);
}

int ZodPipelineMgr::GetInOutReq(const OutputSetMgr& set_mgr, const FrameParams& params, int num_in_avail, bool eos,
                                InOutReq& req) const {
  // Any gap will do, not just one at the entry slot, because `AdvanceSlots` closes up before the
  // input is taken.
  const bool has_room = std::count(pipelines_.begin(), pipelines_.begin() + depth_, nullptr) != 0;
  req = {has_room ? std::clamp(num_in_avail, 0, 1) : 0, 0};
  // Slot 1 stands in for an empty slot 0, since it will have moved there by the time outputs are
  // scheduled. A frame still in slot 2 delivers nothing in the next call.
  if (const FramePipeline* delivering = pipelines_[0] ? pipelines_[0].get() : pipelines_[1].get()) {
    req.num_out = delivering->num_out();
  } else if (depth_ == 1 && req.num_in != 0 && params.frame != 0) {  // the input's own outputs
    if (const int status = GetNumOutNext(set_mgr, nullptr, params.dyn_ctrls, eos, req.num_out)) {
      req = {};
      return status;
    }
  }
  return ZOX_OK;
}

bool ZodPipelineMgr::IsDraining() const {
  return std::any_of(pipelines_.begin(), pipelines_.end(), [](const auto& slot) { return slot && slot->eos(); });
}

void ZodPipelineMgr::Process(const OutputSetMgr& set_mgr, const InParams& in, const FrameParams& params,
                             const OutParams& out, zod_driver_out_release_meta_t& release_meta) {
  AdvanceSlots();
  if (NumInputs(in) != 0) TakeInput(set_mgr, in, params);
  ScheduleAlgoAndOutStages(out, release_meta);

  // An interval that fails is not tried again. The end of the stream is, or the stream would never be complete. It has
  // one output at most, so a single call finishes it.
  std::unique_ptr<FramePipeline> ending;
  // Taken out before finished slots are cleared, because whether it must be repeated is known only
  // after the wait.
  if (pipelines_[0] && pipelines_[0]->eos()) ending = std::move(pipelines_[0]);
  for (std::unique_ptr<FramePipeline>& slot : pipelines_) {
    if (slot && slot->finished()) slot.reset();
  }
  ctx_->manager.WaitForIdle();
  if (ending && release_meta.status != ZOX_OK) {
    ending->RepeatEos();
    // Slot 0 is still empty, as slots move only at the start of a call.
    pipelines_[0] = std::move(ending);
  }
}

void ZodPipelineMgr::AdvanceSlots() {
  // Going upwards moves a frame by one slot at most: {-, -, B} becomes {-, B, -}. Going downwards
  // would carry B straight to slot 0.
  for (int i = 0; i + 1 < depth_; ++i) {
    if (!pipelines_[i]) pipelines_[i] = std::move(pipelines_[i + 1]);
  }
}

void ZodPipelineMgr::TakeInput(const OutputSetMgr& set_mgr, const InParams& in, const FrameParams& params) {
  constexpr const char* kSlotIsFree[kMaxDepth] = {"!pipelines_[0]", "!pipelines_[1]", "!pipelines_[2]"};
  std::unique_ptr<FramePipeline>& slot = pipelines_[depth_ - 1];
  if (slot) gen_pipeline::os::AssertionFailed(kParallelSource, __LINE__, kSlotIsFree[depth_ - 1]);
  slot = std::make_unique<FramePipeline>(*ctx_, params, set_mgr.GetOutputBatchMgr());
  // What one frame's in stage returns is handed to that of the next, so inputs have to come in
  // stream order.
  carried_ = slot->ScheduleInStage(in, carried_);
}

void ZodPipelineMgr::ScheduleAlgoAndOutStages(const OutParams& out, zod_driver_out_release_meta_t& release_meta) {
  const auto schedule_algo_if_due = [](FramePipeline* pipeline) {
    if (pipeline != nullptr && pipeline->curr_stage() == StageId::ALGO) pipeline->ScheduleAlgoStage();
  };
  FramePipeline* first = pipelines_[0].get();
  schedule_algo_if_due(first);  // unless the call before has
  if (first != nullptr) first->ScheduleOutStage(out, release_meta);
  // If slot 0 has batches left, its next one is prepared; otherwise slot 1 delivers next and gets
  // its algorithm stage now.
  if (algo_ahead_) schedule_algo_if_due(first != nullptr && !first->finished() ? first : pipelines_[1].get());
}

void ZodPipelineMgr::Reset() {
  carried_ = {};
  pipelines_ = {};
}

}  // namespace zod::driver::synchronous::impl
