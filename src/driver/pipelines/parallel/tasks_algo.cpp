// The task of the algorithm stage.
#include <tuple>

#include "driver/pipelines/parallel/tasks.h"
#include "driver/pipelines/pipeline_rules.h"
#include "zox/os/log.h"

namespace zod::driver::synchronous::impl {
namespace {

// Runs the algorithm for one batch. The constructor copies what it needs out of the pipeline, so
// the task does not depend on that object's lifetime; `PushUpscaleOnlyTask` relies on this by
// passing a temporary. `chain` still points into the context, which has to outlive the task.
struct RunAlgoTopTask {
  explicit RunAlgoTopTask(const FramePipeline& pipeline)
      : algo_top(pipeline.ctx().modules->algo_top()),
        mvr(pipeline.ctx().modules->mvr()),
        params(pipeline.params()),
        interp_start(pipeline.batches().InterpIdx(0)),
        num_interp(pipeline.batches().NumInterpOutputs()),
        points(GetAlgoTopQuantInterpPoints(pipeline.batches())),
        super_res(pipeline.scaling() ? pipeline.ctx().modules->super_res() : nullptr),
        chain(&pipeline.ctx().algo_chain) {}

  AlgoTop* algo_top;
  Mvr* mvr;
  FrameParams params;
  int interp_start;
  int num_interp;
  QuantInterpPoints points;
  super_res_ctx_impl** super_res;
  PairChain* chain;

  ErrorInfo operator()(ReadRef<image_t>& prev, ReadRef<image_t>& next, ReadRef<image_t>& prev_full_res,
                       ReadRef<image_t>& next_full_res, ReadRef<McConfig>& mc_config, ReadRef<OpticalFlowMbi>& mbi,
                       WriteRef<MvInterpOutView>& mv_interp_out, WriteRef<ImageView>& algo_img_out,
                       WriteRef<image_t>& prev_upscaled, WriteRef<image_t>& next_upscaled) const {
    Trace("RunAlgoTopTask");
    // Comes before the checks, so the chain hears of each frame whose body runs, even one that
    // then fails. `Extend` is reached only on success.
    const uint32_t frame_num = chain->Begin(params.frame, params.algo_frame);
    if (algo_top == nullptr) return ZOX_FAIL(TaskError(), "%s: RunAlgoTopTask: AlgoTop module is inactive\n");
    // Plain `CheckRefs` marks what the task cannot do without; the others may be null, for runs
    // without motion input, images or scaling. All are evaluated up front, and the first error in
    // this order is passed on unchanged to the readers of the outputs.
    const std::pair<ErrorInfo, const char*> checks[] = {
        {CheckRefs(prev, next), "prev/next image"},
        {CheckRefs(mc_config), "McConfig"},
        {CheckRefsAllowNull(mbi), "optical flow MBI"},
        {CheckRefs(mv_interp_out), "mv_interp_out batch"},
        {CheckRefsAllowNull(algo_img_out), "algo_img_out batch"},
        {CheckRefsAllowNull(prev_full_res, next_full_res), "prev/next full resolution image"},
        {CheckRefsAllowNull(prev_upscaled, next_upscaled), "prev/next upscaled image"},
    };
    for (const auto& [error, what] : checks) {
      if (error) return ZOX_FAIL(error, "%s: RunAlgoTopTask: Received invalid %s reference\n", what);
    }

    // Null references give null pointers here, so the upscale-only run can leave out the whole
    // `prev` side.
    const AlgoTopScalingParams scaling = GetAlgoTopScalingParams(
        {{super_res, prev_full_res.get(), next_full_res.get()}, {prev_upscaled.get(), next_upscaled.get()}},
        params.frame);
    const AlgoTopProcInParams in =
        GetAlgoTopProcInParams(GetInterpInParams(prev.get(), next.get(), mc_config.get(), params, frame_num),
                               GetMbiInParamsOrNone(mbi), points, scaling.in, mvr);
    if (const int status = RunAlgoTop(*algo_top, in, interp_start, num_interp, *mv_interp_out,
                                      algo_img_out ? *algo_img_out : ImageView{}, scaling.out)) {
      return ZOX_FAIL(TaskError(status), "%s: RunAlgoTopTask: Failed to run algo top\n");
    }
    chain->Extend(params.frame);
    Trace("RunAlgoTopTask done");
    return {};
  }

  void Trace(const char* event) const {
    ZOX_LOG(ZOX_LOG_MEDIUM, "%s: frame %d, algo_frame %d, interp_start: %d, num_interp: %d\n", event, params.frame,
            params.algo_frame, interp_start, num_interp);
  }
};

}  // namespace

std::pair<ReadRef<MvInterpOutView>, ReadRef<ImageView>> PushRunAlgoTopTask(
    const FramePipeline& pipeline, const ReadRef<image_t>& prev, const ReadRef<image_t>& next,
    const ReadRef<image_t>& prev_full_res, const ReadRef<image_t>& next_full_res, const ReadRef<McConfig>& mc_config,
    const ReadRef<OpticalFlowMbi>& mbi, WriteRef<image_t>&& prev_upscaled, WriteRef<image_t>&& next_upscaled,
    bool with_images) {
  // The readers are handed back before the task has run, so later stages can be pushed against
  // them at once. The writers are moved into the task, which makes it the only one that can
  // publish these elements.
  PipelineParallelCtx& ctx = pipeline.ctx();
  auto [motion, motion_out] = ctx.mv_interp_pool.CreateRef();
  // Without `with_images` both ends stay null. The body accepts that and gives the algorithm an
  // empty view.
  ReadRef<ImageView> images;
  WriteRef<ImageView> images_out;
  if (with_images) std::tie(images, images_out) = ctx.out_image_pool.CreateRef();
  ctx.algo_queue->PushTask(MakeTask(RunAlgoTopTask(pipeline), prev, next, prev_full_res, next_full_res, mc_config, mbi,
                                    std::move(motion_out), std::move(images_out), std::move(prev_upscaled),
                                    std::move(next_upscaled)));
  return {std::move(motion), std::move(images)};
}

ReadRef<image_t> PushUpscaleOnlyTask(const FramePipeline& pipeline, const ReadRef<image_t>& img,
                                     const ReadRef<image_t>& full_res, const ReadRef<McConfig>& mc_config) {
  // The frame serves as both `prev` and `next`, and only the `next` side has a full resolution
  // source and an upscaled destination, so one image comes out. The body insists on a motion
  // output, so an element of that pool is taken as well and its reader dropped at once.
  PipelineParallelCtx& ctx = pipeline.ctx();
  // A copy, so that the bypass set below does not reach the frame's other tasks.
  FrameParams bypassed = pipeline.params();
  bypassed.dyn_ctrls.interp_bypass = 1;
  auto [upscaled, upscaled_out] = ctx.upscaled_pool.CreateRef();
  PushRunAlgoTopTask(FramePipeline(ctx, bypassed, /*batches=*/{}), img, img, /*prev_full_res=*/{}, full_res, mc_config,
                     /*mbi=*/{}, /*prev_upscaled=*/{}, std::move(upscaled_out), /*with_images=*/false);
  // A structured binding is not moved implicitly on return; without `std::move` the reference
  // would be copied.
  return std::move(upscaled);
}

}  // namespace zod::driver::synchronous::impl
