// The runs of the software algorithm for a batch of outputs.
#include "driver/config/config.h"
#include "driver/data/frame_view.h"
#include "driver/outputs/output_step.h"
#include "driver/timing.h"
#include "zox/os/log.h"
#include "zox/types.h"

namespace zod::driver::impl {
namespace {

// A frame as the algorithm takes it, over the frame's own pixels.
class AlgoImg {
 public:
  AlgoImg() = default;
  // A copy would hold the same algorithm image, and the two destructors would destroy it twice.
  AlgoImg(const AlgoImg&) = delete;
  AlgoImg& operator=(const AlgoImg&) = delete;
  ~AlgoImg() {
    // Set only after the image was made, so a null frame or a failed InitAlgoImg leaves nothing to
    // destroy.
    if (engaged_) zod_algo_img_destroy(&img_);
  }

  // A null frame is no failure, and leaves get() null.
  int InitAlgoImg(const image_t* frame, bool align) {
    if (frame == nullptr) return ZOX_OK;
    // Rounding up to multiples of 1 changes nothing, so without `align` the algorithm sees the
    // frame's own size.
    const int unit = align ? kAlgoBlockSize : 1;
    FrameView view;
    if (const int status = InitResAlignedImage(frame, unit, unit, view)) {
      return ZOX_FAIL(status, "%s: Failed to initialize aligned image\n");
    }
    const int status = zod_algo_img_init_from_ext_img(&img_, ImageOf(view));
    engaged_ = status == ZOX_OK;
    return status;
  }

  zod_algo_img_t* get() { return engaged_ ? &img_ : nullptr; }

 private:
  zod_algo_img_t img_{};
  bool engaged_ = false;
};

// Refuses a batch before the first run, so that no output is written for a request that could not
// be completed.
int CheckRunAlgoTopParams(const AlgoTopProcInParams& in, int interp_start_idx, int num_interp, int num_mv,
                          int num_img) {
  // Supplies the reporter, frame number and start index itself. Each format must therefore begin
  // with those three and then name the `values`.
  const auto refuse = [&](const char* format, auto... values) {
    ZOX_LOG(ZOX_LOG_ERROR, format, "RunAlgoTop", in.frame_num, interp_start_idx, values...);
    return ZOX_FAILED;
  };
  if (num_interp > kMaxOutputs) {
    return refuse(
        "%s: Failed to run AlgoTop for frame %d and interp_start_idx %d, num_interp %d exceeds the maximum allowed "
        "%d\n",
        num_interp, kMaxOutputs);
  }
  // A request for no interpolations passes even with both batches empty, which the single run in
  // RunAlgoTop needs.
  if (num_interp > 0 && num_mv == 0 && num_img == 0) {
    return refuse(
        "%s: Failed to run AlgoTop for frame %d and interp_start_idx %d, at least one output batch must be "
        "non-empty\n");
  }
  for (const auto& [name, size] : {std::pair{"mv_interp_out_batch", num_mv}, {"algo_img_out_batch", num_img}}) {
    // An empty batch means that this kind of output is not wanted. For three interpolations, sizes
    // 0 and 3 pass and size 2 is refused, as the third run would have no slot.
    if (size == 0 || size >= num_interp) continue;
    return refuse(
        "%s: Failed to run AlgoTop for frame %d and interp_start_idx %d, %s of size %d is too small for %d "
        "interpolations\n",
        name, size, num_interp);
  }
  return ZOX_OK;
}

}  // namespace

QuantInterpPoints GetAlgoTopQuantInterpPoints(const OutputBatchMgr& batch_mgr) {
  QuantInterpPoints points;
  // Slots that no output of this batch claims keep -1.
  points.fill(-1);
  for (int i = 0; i < batch_mgr.num_out(); ++i) {
    // Two numberings meet here: the slot is the interpolation's place within the batch, while the
    // point is looked up by the output's place in the whole set, `start_idx() + i`. at() checks
    // the range of the slot.
    points.at(batch_mgr.BatchInterpIdx(i)) = batch_mgr.set_mgr().GetQuantInterpPoint(batch_mgr.start_idx() + i);
  }
  return points;
}

int RunAlgoTopOne(AlgoTop& algo, const AlgoTopProcInParams& in, int interp_idx, int quant_point,
                  zod_algo_mv_interp_out_t* mv_interp_out, image_t* frame, Equiv& equiv,
                  const AlgoTopProcScalingOutParams& scaling_out) {
  ZOX_LOG(ZOX_LOG_LOW, "%s: Running AlgoTop frame: %d, interp_idx: %d\n", "RunAlgoTop", in.frame_num, interp_idx);
  // Only the two inputs are required. `frame` and `mv_interp_out` may be null, and the algorithm
  // then gets null for that output.
  if (in.frame_prev == nullptr || in.frame_next == nullptr) return ZOX_FAIL(ZOX_FAILED, "%s: Received null frames\n");

  // These live until the function returns, so the pointers from get() hold throughout
  // zod_algo_top_process, and each early return destroys what was already made.
  AlgoImg prev;
  AlgoImg next;
  AlgoImg current;
  if (const int status = prev.InitAlgoImg(in.frame_prev, in.algo_img_align_en)) {
    return ZOX_FAIL(status, "%s: Failed to initialize previous algo image\n");
  }
  if (const int status = next.InitAlgoImg(in.frame_next, in.algo_img_align_en)) {
    return ZOX_FAIL(status, "%s: Failed to initialize next algo image\n");
  }
  if (const int status = current.InitAlgoImg(frame, in.algo_img_align_en)) {
    return ZOX_FAIL(status, "%s: Failed to initialize current algo image\n");
  }

  // `copy_left` and `copy_right` stay 0: the output step makes the copies.
  const zod_algo_top_in_params_t algo_in{
      .mc_config_params = in.mc_config_params,
      .interp_bypass = in.dyn_ctrls.interp_bypass,
      .frame_prev = prev.get(),
      .frame_next = next.get(),
      .frame_prev_full_res = in.scaling_in.frame_prev,
      .frame_next_full_res = in.scaling_in.frame_cur,
      .mbi_fwd = in.mbi.fwd,
      .mbi_bwd = in.mbi.bwd,
      .mbi_low_res_fwd = in.mbi.low_res_fwd,
      .mbi_low_res_bwd = in.mbi.low_res_bwd,
      .mc_config = in.mc_config,
      .super_res = in.scaling_in.super_res,
      .frame_num = in.frame_num,
      .interp_idx = interp_idx,
      .interp_pos = quant_point,
      .mvr = in.mvr,
  };
  const zod_algo_top_out_params_t algo_out{
      .frame = current.get(),
      .equiv = &equiv,
      .mv_interp_out = mv_interp_out,
      .frame_prev_upscaled = scaling_out.frame_prev,
      .frame_next_upscaled = scaling_out.frame_cur,
  };
  return zod_algo_top_process(&algo, &algo_in, &algo_out);
}

// Runs the interpolations one after another and stops at the first failure, leaving the outputs of
// earlier runs written.
int RunAlgoTop(AlgoTop& algo, const AlgoTopProcInParams& in, int interp_start_idx, int num_interp,
               BatchView<MvInterpOutBatch> mv_interp_out, BatchView<ImageBatch> algo_img_out,
               const AlgoTopProcScalingOutParams& scaling_out) {
  ZOX_TRACE("%s: Running AlgoTop frame: %d, interp_start_idx: %d, num_interp: %d\n", in.frame_num, interp_start_idx,
            num_interp);
  if (const int status =
          CheckRunAlgoTopParams(in, interp_start_idx, num_interp, mv_interp_out.size, algo_img_out.size)) {
    return status;
  }

  const uint64_t start_us = LogTimeUs();
  // With no interpolations, a batch that starts at 0 still gets one run, which uses slot 0 of the
  // points. One that starts later, say at 2, gets none.
  const int num_runs = num_interp == 0 && interp_start_idx == 0 ? 1 : num_interp;
  for (int j = 0; j < num_runs; ++j) {
    Equiv unused{};  // `mv_interp_out` carries the same
    // The algorithm counts interpolations over the whole set, the batches from their own start.
    // With a start of 2 and three interpolations, the runs are numbered 2, 3 and 4 and use slots
    // 0, 1 and 2.
    if (const int status = RunAlgoTopOne(algo, in, interp_start_idx + j, in.quant_interp_points[j],
                                         mv_interp_out.Get(j), algo_img_out.Get(j), unused, scaling_out)) {
      return ZOX_FAIL(status, "%s: Failed to run AlgoTop for frame %d and interp_idx %d\n", in.frame_num,
                      interp_start_idx + j);
    }
  }
  LogExecuteTimeFrom("Algo", start_us);
  return ZOX_OK;
}

}  // namespace zod::driver::impl
