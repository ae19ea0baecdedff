// The output routes without FINT, and the equivalence maps.
#include "driver/outputs/output_ops.h"

#include "driver/inputs/proc_ops.h"
#include "driver/outputs/output_step.h"
#include "driver/timing.h"
#include "zod_algo_mv_interp.h"
#include "zox/os/log.h"
#include "zox/types.h"

namespace zod::driver::impl {
namespace {

// Lets the algorithm draw output `i`, or find that it equals an input, which is then copied.
int DrawOutput(AlgoTop& algo, const AlgoTopProcInParams& in, const OutputStep& step, int i, Equiv& equiv) {
  const OutputBatchMgr& batch = step.batch();
  // The leading copy shares place 0 with the output after it, so a run for it would draw that
  // other output's picture into this frame. It skips the algorithm, and GetProcAction picks the
  // copy by position.
  if (!batch.IsLeadingCopy(i)) {
    // Phases are stored for this batch, while the algorithm counts over the whole set. In a set
    // with a leading copy, a batch that starts at output 3 has its first output at phase index 0
    // but interpolation index 2.
    const int phase = in.quant_interp_points[batch.BatchInterpIdx(i)];
    if (const int status = RunAlgoTopOne(algo, in, batch.InterpIdx(i), phase, nullptr, step.out_frame(i), equiv, {})) {
      return status;
    }
  }
  const ProcAction action = GetProcAction(batch, in.dyn_ctrls, i, equiv);
  step.LogProcAction(action, i);
  // kNothing takes the translation path too, where it succeeds without touching the frame.
  return action == ProcAction::kInterpolate ? ZOX_OK : step.GenerateZodOutputByInputTranslation(action, i);
}

int EncodeOutput(BreldmaApp& app, const image_t* linear, image_t& out) {
  if (linear == nullptr) return ZOX_FAIL(ZOX_FAILED, "%s: Invalid algo output\n");
  return TranslateImage(*linear, out, &app, {.flush_src = true});
}

}  // namespace

int GenerateZodOutputs(AlgoTop& algo, const AlgoTopProcInParams& in, const GenerateZodOutputsParams& params) {
  const OutputStep step("AlgoTop", in, params);
  if (const int status = step.CheckGenerateZodOutputsParams()) return status;

  const uint64_t start_us = LogTimeUs();
  int result = ZOX_OK;
  // A rate of 0 can give a set that holds just the leading copy, or nothing when that copy is
  // bypassed. The start index test ties this run to the beginning of the set.
  if (step.batch().start_idx() == 0 && step.batch().set_mgr().NumInterpOutputs() == 0) {
    // Nothing is drawn, but the next pair builds on this one's motion.
    Equiv unused{};
    result = RunAlgoTopOne(algo, in, /*interp_idx=*/0, /*quant_point=*/0, nullptr, nullptr, unused, {});
  }
  for (int i = 0; i < step.num_out(); ++i) {
    Equiv equiv{};
    const int status = DrawOutput(algo, in, step, i, equiv);
    // A later success does not clear an earlier failure, nor that of the motion run above.
    if (step.FinishOutput(status, equiv, i) != ZOX_OK) result = status;
  }
  LogExecuteTimeFrom("Algo", start_us);
  return step.Finish(result);
}

int GenerateZodOutputs(BreldmaApp& app, const InterpInParams& in, const BatchView<MvInterpOutBatch>& mv_interp_out,
                       const BatchView<ImageBatch>& algo_img_out, const GenerateZodOutputsParams& params) {
  const OutputStep step("BreldmaApp", in, params);
  if (const int status = step.CheckGenerateZodOutputsParams()) return status;
  BatchPlan plan;
  // The whole batch is planned before the first frame is written, so a missing motion result fails
  // the step with its frames untouched.
  if (const int status = step.GetProcActions(mv_interp_out, plan)) return status;

  int result = ZOX_OK;
  for (int i = 0; i < step.num_out(); ++i) {
    const auto [action, equiv] = plan[i];
    step.LogProcAction(action, i);
    const int status = action == ProcAction::kInterpolate
                           ? EncodeOutput(app, algo_img_out.Get(step.batch().BatchInterpIdx(i)), *step.out_frame(i))
                           : step.GenerateZodOutputByInputTranslation(action, i);
    if (step.FinishOutput(status, equiv, i) != ZOX_OK) result = status;
  }
  return step.Finish(result);
}

int GenerateZodOutputsEos(const InterpInParams& in, const GenerateZodOutputsParams& params) {
  // This route builds no OutputStep, whose constructor would do this. The error returns below rely
  // on it, since they leave the metadata as it stands.
  ResetOutReleaseMeta(in.dyn_ctrls, params);
  const int num_out = params.out.num_out;
  if (num_out > kMaxOutputs) return ZOX_FAIL(ZOX_FAILED, "%s: Invalid number of outputs %d\n", num_out);

  for (int i = 0; i < num_out; ++i) {
    // Only output 0 of a set's first batch can pass, so a successful call makes at most one copy.
    // With no outputs the loop is skipped and the end of the stream is still recorded.
    if (!params.batch_mgr.IsLeadingCopy(i)) {
      return ZOX_FAIL(ZOX_FAILED, "%s: All EOS output frames are expected to be input copies\n");
    }
    image_t* out_frame = params.out.out_frames[i];
    if (in.frame_prev == nullptr) return ZOX_FAIL(ZOX_FAILED, "%s: Invalid previous frame\n");
    if (out_frame == nullptr) return ZOX_FAIL(ZOX_FAILED, "%s: Invalid output frame\n");
    if (const int status = TranslateImage(*in.frame_prev, *out_frame, nullptr, {})) {
      return ZOX_FAIL(status, "%s: Failed to translate EOS output %d\n", i);
    }
    UpdateOutReleaseMeta(ZOX_OK, in.dyn_ctrls, params, kEqualsPrevious, i);
  }
  FinishOutReleaseMeta(ZOX_OK, /*eos=*/true, params);
  return ZOX_OK;
}

int GenerateEquivMaps(BatchView<MvInterpOutBatch> equiv_maps) {
  // A larger view is accepted, but just element 0 is filled.
  if (equiv_maps.size < GetNumEquivMaps()) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Incorrect number of equivalence maps provided\n");
  }
  if (const int status = zod_algo_mv_interp_get_left_equiv_map(equiv_maps.Get(0))) {
    return ZOX_FAIL(status, "%s: Failed to get left-equivalence map\n");
  }
  return ZOX_OK;
}

}  // namespace zod::driver::impl
