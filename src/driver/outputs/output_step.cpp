/*
 * Holds what the output routes share: checking a call's frames, choosing whether each output is
 * copied, drawn or left alone, making the copies, and recording the results in the release
 * metadata. Constructing an OutputStep first records the outputs as failed, so a route that
 * returns early leaves that record behind. FinishOutput then replaces the entry of one output, and
 * Finish sets the overall status. The recorded flags come from the same GetProcAction that steers
 * the work, so both follow one decision.
 */
#include "driver/outputs/output_step.h"

#include <algorithm>

#include "driver/inputs/proc_ops.h"
#include "zox/os/log.h"
#include "zox/types.h"

namespace zod::driver::impl {
namespace {

uint32_t ProducedFlags(const OutputBatchMgr& batch, const zod_dynamic_ctrls_t& dyn_ctrls, int i, Equiv equiv) {
  uint32_t flags = 0;
  // An output that was left alone counts as a success but lacks this flag, which is how the host
  // can tell that its frame holds no new picture.
  if (GetProcAction(batch, dyn_ctrls, i, equiv) != ProcAction::kNothing) flags |= ZOD_OUT_FILLED;
  // The leading copy equals the previous input by definition, so the flag is set even when the
  // caller passes an empty Equiv, as the AlgoTop route does.
  if (batch.IsLeadingCopy(i)) flags |= ZOD_OUT_LEADING_COPY | ZOD_OUT_LEFT_EQUIV;
  if (equiv.left) flags |= ZOD_OUT_LEFT_EQUIV;
  if (equiv.right) flags |= ZOD_OUT_RIGHT_EQUIV;
  return flags;
}

}  // namespace

ProcAction GetProcAction(const OutputBatchMgr& batch, const zod_dynamic_ctrls_t& dyn_ctrls, int i, Equiv equiv) {
  if (batch.IsLeadingCopy(i)) return ProcAction::kCopyPrev;
  // A host that wants no repeats of the previous input still gets it when this interval would not show it otherwise.
  const OutputSetMgr& set = batch.set_mgr();
  // A bypassed copy counts as shown, since the controls left it out on purpose. When the set had
  // neither, for instance because its first output lies at phase 0.2, an output equal to the
  // previous input is copied even with left_frame_copy off.
  const bool host_has_previous = set.HasLeadingCopy() || set.input_copy_bypassed();
  // Equality with the previous input is tried first. If no copy is due for it, an output that
  // equals both inputs can still become a copy of the next one through the test below.
  if (equiv.left && (dyn_ctrls.left_frame_copy || !host_has_previous)) return ProcAction::kCopyPrev;
  if (equiv.right) return dyn_ctrls.right_frame_copy ? ProcAction::kCopyNext : ProcAction::kNothing;
  return equiv.left ? ProcAction::kNothing : ProcAction::kInterpolate;
}

void UpdateOutReleaseMeta(int status, const zod_dynamic_ctrls_t& dyn_ctrls, const GenerateZodOutputsParams& params,
                          Equiv equiv, int i) {
  // The metadata has kMaxOutputs entries, so an output past them goes unrecorded.
  if (params.release_meta == nullptr || i >= kMaxOutputs) return;
  const OutputBatchMgr& batch = params.batch_mgr;
  params.release_meta->outputs[i] = {
      .flags = status == ZOX_OK ? ProducedFlags(batch, dyn_ctrls, i, equiv) : ZOD_OUT_NOT_PRODUCED,
      .status = status,
      .time_point = batch.set_mgr().GetInterpTimePoint(batch.start_idx() + i),
      .last_of_set = batch.EndsSet() && i == batch.num_out() - 1,
  };
}

void ResetOutReleaseMeta(const zod_dynamic_ctrls_t& dyn_ctrls, const GenerateZodOutputsParams& params) {
  if (params.release_meta == nullptr) return;
  const OutputBatchMgr& batch = params.batch_mgr;
  // This runs before the count has been checked, so it is clamped to keep the record and the loop
  // below within the entries.
  const int num_out = std::clamp(params.out.num_out, 0, kMaxOutputs);
  *params.release_meta = {
      .valid = 1,
      .status = ZOX_FAILED,
      .num_out = static_cast<uint32_t>(num_out),
      .input_copy_bypassed = batch.start_idx() == 0 && batch.set_mgr().input_copy_bypassed(),
      .flags = batch.EndsSet() ? ZOD_RELEASE_END_OF_SET : 0u,
  };
  // Has to follow the assignment above, which replaces the whole record and with it the entries of
  // the outputs.
  for (int i = 0; i < num_out; ++i) UpdateOutReleaseMeta(ZOX_FAILED, dyn_ctrls, params, {}, i);
}

void FinishOutReleaseMeta(int status, bool eos, const GenerateZodOutputsParams& params) {
  if (params.release_meta == nullptr) return;
  params.release_meta->status = status;
  // Added to the flags, so that the end-of-set mark from the reset survives. A failed step does
  // not announce the end of the stream.
  if (status == ZOX_OK && eos) params.release_meta->flags |= ZOD_RELEASE_END_OF_STREAM;
}

OutputStep::OutputStep(const char* route, const InterpInParams& in, const GenerateZodOutputsParams& params)
    : in_(in), params_(params) {
  ZOX_LOG(ZOX_LOG_LOW, "Generating ZOD outputs using %s, frame: %d, out_start_idx: %d, num_out: %lu\n", route,
          in.frame_num, batch().start_idx(), num_out());
  ResetOutReleaseMeta(in.dyn_ctrls, params);
}

int OutputStep::CheckInterpInParams() const {
  // Both inputs are required, even for a batch that holds just the leading copy.
  if (in_.frame_prev == nullptr) return ZOX_FAIL(ZOX_FAILED, "%s: Received null previous frame\n");
  if (in_.frame_next == nullptr) return ZOX_FAIL(ZOX_FAILED, "%s: Received null next frame\n");
  return ZOX_OK;
}

int OutputStep::CheckOutParams() const {
  if (num_out() > kMaxOutputs) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Number of outputs %lu exceeds the maximum allowed %d\n", num_out(), kMaxOutputs);
  }
  // The indices and the leading copy test describe the manager's batch, so a different count is
  // refused rather than trimmed to fit.
  if (num_out() != batch().num_out()) {
    return ZOX_FAIL(ZOX_FAILED,
                    "%s: Number of outputs %lu mismatches with the number of outputs in the batch manager %d\n",
                    num_out(), batch().num_out());
  }
  // Every frame is checked before the first is written; the routes dereference them later without
  // another test.
  for (int i = 0; i < num_out(); ++i) {
    if (out_frame(i) == nullptr) return ZOX_FAIL(ZOX_FAILED, "%s: Received null output at batch_idx %d\n", i);
  }
  return ZOX_OK;
}

int OutputStep::CheckGenerateZodOutputsParams() const {
  if (const int status = CheckInterpInParams()) {
    return Fail(status, "%s: Invalid interp parameters for frame: %d, out_start_idx: %d, num_out: %lu\n", __func__);
  }
  if (const int status = CheckOutParams()) {
    return Fail(status, "%s: Invalid output parameters for frame: %d, out_start_idx: %d, num_out: %lu\n", __func__);
  }
  return ZOX_OK;
}

int OutputStep::GetProcActions(const BatchView<MvInterpOutBatch>& mv_interp_out, BatchPlan& plan) const {
  for (int i = 0; i < num_out(); ++i) {
    // The leading copy has no motion result of its own. In a batch of it and two interpolated
    // outputs, output 1 reads result 0 and output 2 reads result 1.
    Equiv equiv = kEqualsPrevious;
    if (!batch().IsLeadingCopy(i)) {
      const zod_algo_mv_interp_out_t* motion = mv_interp_out.Get(batch().BatchInterpIdx(i));
      if (motion == nullptr) {
        ZOX_ERROR("%s: Invalid mv_interp_out for out_idx %d and batch_interp_idx %d\n", batch().start_idx() + i,
                  batch().BatchInterpIdx(i));
        return Fail(ZOX_FAILED, "%s: Failed to get processing actions for frame: %d, out_start_idx %d, num_out: %lu\n");
      }
      equiv = {motion->left_equiv != 0, motion->right_equiv != 0};
    }
    // The equality is kept beside the action because FinishOutput needs it again to derive the
    // flags.
    plan[i] = {GetProcAction(batch(), in_.dyn_ctrls, i, equiv), equiv};
  }
  return ZOX_OK;
}

int OutputStep::GenerateZodOutputByInputTranslation(ProcAction action, int i) const {
  switch (action) {
    case ProcAction::kNothing:
      return ZOX_OK;
    case ProcAction::kCopyPrev:
      return TranslateImage(*in_.frame_prev, *out_frame(i), nullptr, {});
    case ProcAction::kCopyNext:
      return TranslateImage(*in_.frame_next, *out_frame(i), nullptr, {});
    default:
      // kInterpolate ends up here: such an output must be drawn by the route itself.
      return ZOX_FAIL(ZOX_FAILED, "%s: Cannot generate output for proc_action %d by translation\n", action);
  }
}

int OutputStep::FinishOutput(int status, Equiv equiv, int i) const {
  if (status != ZOX_OK) {
    ZOX_LOG(ZOX_LOG_ERROR, "Failed to generate ZOD output for frame: %d, out_start_idx %d, batch_idx: %d\n",
            in_.frame_num, batch().start_idx(), i);
  }
  UpdateOutReleaseMeta(status, in_.dyn_ctrls, params_, equiv, i);
  // Handing the status back unchanged lets a route's loop record and test an output in one
  // expression.
  return status;
}

int OutputStep::Finish(int status, bool eos) const {
  FinishOutReleaseMeta(status, eos, params_);
  return status;
}

void OutputStep::LogProcAction(ProcAction action, int i) const {
  ZOX_LOG(ZOX_LOG_LOW, "Process action for frame: %d, out_start_idx: %d, batch_idx: %d is %d\n", in_.frame_num,
          batch().start_idx(), i, action);
}

// The format has to take the reporter, frame number, start index and output count in this order.
int OutputStep::Fail(int status, const char* format, const char* reporter) const {
  ZOX_LOG(ZOX_LOG_ERROR, format, reporter, in_.frame_num, batch().start_idx(), num_out());
  return status;
}

}  // namespace zod::driver::impl
