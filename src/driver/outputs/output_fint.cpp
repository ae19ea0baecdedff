// The output route on the FINT engine. Who makes an output:
//
//   action           frames that suit the engine                 frames that do not
//   interpolate      the engine                                  the engine into an intermediate frame, then a copy
//   copy previous    the engine, with the equivalence map        a copy
//   copy next        a copy                                      a copy
//
// Copies of the inputs are made while the engine runs.
#include "driver/data/frame_view.h"
#include "driver/inputs/proc_ops.h"
#include "driver/outputs/output_step.h"
#include "driver/timing.h"
#include "zox/memory/align.h"
#include "zox/os/log.h"
#include "zox/types.h"

namespace zod::driver::impl {
namespace {

// The engine must take a whole batch in one run, because FillRequest may give it every output and
// never splits them.
static_assert(zod::fint::kMaxInterps >= kMaxOutputs);

constexpr int32_t kNumCandidates = 9;
constexpr int32_t kPrefetchDepth = 64;
constexpr int32_t kSmallBrelPrefetchDepth = 128;

// What is decided once for the batch before the engine starts. The later steps only read it.
struct FintPlan {
  BatchPlan outputs;
  int block_size = 0;  // 0: unknown
  // Holds for the whole batch: the outputs that the engine makes go either all to intermediate
  // frames or all straight to the host's.
  bool use_intmed = false;

  // Divides the outputs between the engine and the copies. FillRequest, CopyEquivOutputs and
  // ProcessFintOutputs all ask here, so each output is made and finished exactly once, as long as
  // the plan does not change between them.
  bool ByEngine(int i) const {
    const ProcAction action = outputs[i].action;
    return action == ProcAction::kInterpolate || (action == ProcAction::kCopyPrev && !use_intmed);
  }
};

// One run of the engine, and the views that its frames point to.
struct FintRequest {
  // After AlignFintImagesRes these hold pointers into the views below. The request must then stay
  // where it is, and must live until the engine has finished.
  zod::fint::InterpInParams in;
  zod::fint::InterpOutParams out;
  FrameView prev;
  FrameView next;
  FrameView outputs[kMaxOutputs];
};

// The block size at which the map's vectors cover the frame's width; 0 when there is none.
int GetBlockSize(const zod_algo_mv_interp_out_t* map, const image_t& frame) {
  if (map == nullptr) return 0;
  for (const int block_size : {kFullResBlockSize, kHalfResBlockSize}) {
    // DivUp counts a partial block at the right edge: with blocks of 8, a width of 1921 needs 241
    // vectors. If both sizes match, as on a very narrow frame, the full-resolution one wins.
    if (map->mv.backward.desc.width == zox::DivUp(frame.fmt_desc.width, block_size)) return block_size;
  }
  return 0;
}

int ShouldUseFintIntmedImages(const OutputStep& step, const zod_algo_mv_interp_out_t* equiv_map, FintPlan& plan) {
  if (step.num_out() == 0) return ZOX_OK;
  const image_t& first = *step.out_frame(0);
  // Found before the BREL return because the scale and the alignment need it for those frames too.
  // BREL output may go on with an unknown size, while linear output is refused below.
  plan.block_size = GetBlockSize(equiv_map, first);
  if (image_fmt_is_brel(first.fmt_desc.fmt)) return ZOX_OK;

  if (plan.block_size == 0) return ZOX_FAIL(ZOX_FAILED, "%s: Invalid Fint block size\n");
  // The limits are taken for the first output's format and applied to every output of the batch.
  const auto [status, limits] = ZodFint::GetImageLimits(first.fmt_desc.fmt, plan.block_size);
  if (status != ZOX_OK) return ZOX_FAIL(status, "%s: Failed to get Fint limits\n");
  // The host's buffers need not be aligned alike, and one that does not suit would fail the whole run.
  for (int i = 0; i < step.num_out(); ++i) {
    if (!limits.ImageCompatible(*step.out_frame(i))) plan.use_intmed = true;
  }
  return ZOX_OK;
}

void FillRequest(const OutputStep& step, const FintPlan& plan, const InterpInParams& in,
                 const BatchView<MvInterpOutBatch>& mv_interp_out, const zod_algo_mv_interp_out_t* equiv_map,
                 const BatchView<ImageBatch>& intmed_out, FintRequest& request) {
  // The scale is the block size in units of the full-resolution block: 1 for a full-resolution
  // map, and 0 when the size is unknown.
  request.in = {.mc_config = in.mc_config,
                .prev = in.frame_prev,
                .next = in.frame_next,
                .bb_scale = plan.block_size / kFullResBlockSize};
  for (int i = 0; i < step.num_out(); ++i) {
    if (!plan.ByEngine(i)) continue;
    const ProcAction action = plan.outputs[i].action;
    step.LogProcAction(action, i);
    // The engine's slots are packed. If outputs 0 and 2 are interpolated and output 1 is copied
    // from the next input, they take slots 0 and 1.
    const uint32_t k = request.in.num_interps++;
    // The vectors are found by the interpolation's index in the batch, but the frames below by the
    // output's position `i`. A copy of the previous input is drawn as an interpolation along the
    // equivalence map.
    request.in.mv_interp[k] =
        action == ProcAction::kInterpolate ? mv_interp_out.Get(step.batch().BatchInterpIdx(i)) : equiv_map;
    request.out.output[k] = plan.use_intmed ? intmed_out.Get(i) : step.out_frame(i);
  }
}

// Replaces each frame of the request by a view rounded up to multiples of `align`.
int AlignFintImagesRes(int align, FintRequest& request) {
  // An `align` of 1 keeps the sizes, so callers need no separate path for unaligned frames.
  if (const int status = InitResAlignedImage(request.in.prev, align, align, request.prev)) {
    return ZOX_FAIL(status, "%s: Failed to initialize frame_prev aligned\n");
  }
  if (const int status = InitResAlignedImage(request.in.next, align, align, request.next)) {
    return ZOX_FAIL(status, "%s: Failed to initialize frame_next aligned\n");
  }
  request.in.prev = ImageOf(request.prev);
  request.in.next = ImageOf(request.next);
  for (uint32_t k = 0; k < request.in.num_interps; ++k) {
    if (const int status = InitResAlignedImage(request.out.output[k], align, align, request.outputs[k])) {
      return ZOX_FAIL(status, "%s: Failed to initialize frame_out[%d] aligned\n", k);
    }
    request.out.output[k] = ImageOf(request.outputs[k]);
  }
  return ZOX_OK;
}

// Returns once the engine has been started, not when it is done. A failure of SetCtrls comes back
// before any start, so the caller has nothing to wait for.
int StartEngine(ZodFint& fint, const FintProcInParams& in, const FintRequest& request) {
  if (const int status = fint.SetCtrls(in.ctrls)) return status;
  const zod::hw::fint::ProcOpts opts{
      .clean_inputs = in.sizes_differ, .clean_metadata = true, .clean_outputs = true, .clean_stats = true};
  return fint.Process(zod::hw::ProcMode::kAsync, request.in, request.out, opts);
}

// There are two results, that of the job and that of the waiting. The job's error comes first, and
// the other is returned only if the job reports none.
int WaitForEngine(ZodFint& fint) {
  zod::Status status = ZOX_OK;
  const int wait_status = fint.Wait(&status);
  return status != ZOX_OK ? static_cast<int>(status) : wait_status;
}

// Makes the outputs that the engine does not.
int CopyEquivOutputs(const OutputStep& step, const FintPlan& plan) {
  int result = ZOX_OK;
  for (int i = 0; i < step.num_out(); ++i) {
    if (plan.ByEngine(i)) continue;
    const auto [action, equiv] = plan.outputs[i];
    step.LogProcAction(action, i);
    // The output is finished even when its copy failed, with the failure passed on, and the loop
    // goes on to the others. The last error is the one returned.
    if (const int status = step.FinishOutput(step.GenerateZodOutputByInputTranslation(action, i), equiv, i)) {
      result = status;
    }
  }
  return result;
}

// Completes those that it has made.
int ProcessFintOutputs(const OutputStep& step, const FintPlan& plan, const BatchView<ImageBatch>& intmed_out,
                       int fint_status) {
  int result = fint_status;
  for (int i = 0; i < step.num_out(); ++i) {
    if (!plan.ByEngine(i)) continue;
    // If the engine failed, its outputs are still finished, each with that error, and no
    // intermediate frame is copied.
    int status = fint_status;
    if (status == ZOX_OK && plan.use_intmed) {
      const image_t* drawn = intmed_out.Get(i);
      // The default options leave both caches alone during this copy.
      status = drawn != nullptr ? CopySrcToDst(*drawn, *step.out_frame(i), {})
                                : ZOX_FAIL(ZOX_FAILED, "%s: Invalid intermediate image\n");
    }
    if (step.FinishOutput(status, plan.outputs[i].equiv, i) != ZOX_OK) result = status;
  }
  return result;
}

}  // namespace

zod::fint::Ctrls GetFintCtrls(const zod_driver_usecase_params_t& usecase) {
  // Only BREL input below the large-frame limit gets the deeper prefetch of 128. Linear input of
  // any size and large BREL input get 64.
  const bool small_brel = image_fmt_is_brel(usecase.in_fmt) && !IsLargeFrame(usecase.in_width, usecase.in_height);
  return {kNumCandidates, small_brel ? kSmallBrelPrefetchDepth : kPrefetchDepth};
}

int GenerateZodOutputs(ZodFint& fint, const FintProcInParams& in, const BatchView<MvInterpOutBatch>& mv_interp_out,
                       const BatchView<MvInterpOutBatch>& equiv_maps, BatchView<ImageBatch> intmed_out,
                       const GenerateZodOutputsParams& params, bool eos) {
  const OutputStep step("Fint", in.interp, params);
  // The end of the stream may come without outputs. It is then reported at once, before checks
  // that are meant for a real batch.
  if (eos && step.num_out() == 0) return step.Finish(ZOX_OK, eos);
  if (const int status = step.CheckGenerateZodOutputsParams()) return status;
  if (equiv_maps.size < GetNumEquivMaps()) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Incorrect number of equivalence maps provided\n");
  }

  FintPlan plan;
  if (const int status = step.GetProcActions(mv_interp_out, plan.outputs)) return status;
  // Must come before FillRequest, which needs `use_intmed` to choose the outputs and their frames,
  // and the block size for the scale.
  if (const int status = ShouldUseFintIntmedImages(step, equiv_maps.Get(0), plan)) {
    return step.Fail(status,
                     "%s: Failed to determine if intermediate images should be used for Fint for frame: %d, "
                     "out_start_idx: %d, num_out: %lu\n");
  }
  FintRequest request;
  FillRequest(step, plan, in.interp, mv_interp_out, equiv_maps.Get(0), intmed_out, request);
  // Rounds to whole blocks only if asked to and if the block size is known. Otherwise 1 leaves the
  // frames as they are.
  if (const int status = AlignFintImagesRes(in.align_res_en && plan.block_size != 0 ? plan.block_size : 1, request)) {
    return step.Fail(status, "%s: Failed to get aligned images for frame: %d, out_start_idx %d, num_out: %lu\n");
  }

  const uint64_t start_us = LogTimeUs();
  int fint_status = StartEngine(fint, in, request);
  // The status is only kept for now. Returning here on an error would leave the engine running on
  // a request that lives on this stack frame.
  const int copies_status = Timed("Equiv copies", [&] { return CopyEquivOutputs(step, plan); });
  // Waits only for an engine that did start. From here on nothing uses the request any more, and
  // the intermediate frames can be read.
  if (fint_status == ZOX_OK) fint_status = WaitForEngine(fint);
  LogExecuteTimeFrom("FINT", start_us);

  const int status = Timed("Post-FINT copies", [&] { return ProcessFintOutputs(step, plan, intmed_out, fint_status); });
  // An error from the engine's outputs takes precedence over one from the copies.
  return step.Finish(status != ZOX_OK ? status : copies_status, eos);
}

}  // namespace zod::driver::impl
