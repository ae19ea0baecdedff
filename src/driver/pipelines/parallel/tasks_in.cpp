// The tasks of the in stage.
#include "driver/config/config.h"
#include "driver/pipelines/parallel/tasks.h"
#include "driver/pipelines/pipeline_rules.h"
#include "zox/os/log.h"

namespace zod::driver::synchronous::impl {
namespace {

// Pushes a task whose last reference writes a new element of `pool`, and returns that element's reader.
template <typename Body, typename T, typename... Sources>
ReadRef<T> PushWriter(TaskQueue* queue, CircularPool<T>& pool, Body body, const Sources&... sources) {
  // The writer is passed last, so a body has to declare its sources in the order given here and
  // then one `WriteRef<T>`. The caller gets the reader before anything has run and can push
  // dependent tasks on other queues straight away.
  auto [reader, writer] = pool.CreateRef();
  queue->PushTask(MakeTask(std::move(body), sources..., std::move(writer)));
  // Needed because `reader` is a structured binding, which a plain return would copy.
  return std::move(reader);
}

// Nobody will look at the algorithm's image of this frame.
bool ImageBypassed(const FrameParams& params) {
  // Both flags are needed. With `interp_bypass` alone the image is still made, while the motion
  // tasks below already stop at that flag.
  return params.dyn_ctrls.interp_bypass && params.dyn_ctrls.bypass_motion_en;
}

// ---- Copies ----

struct CopyMcConfigInTask {
  // The host's own object, read only when the body runs. The copy is what later calls use: at
  // depth 3 a frame's algorithm stage comes one call after its in stage, and its out stage two
  // calls after.
  const McConfig* source;

  ErrorInfo operator()(WriteRef<McConfig>& copy) const {
    ZOX_LOG(ZOX_LOG_MEDIUM, "CopyMcConfigInTask\n");
    // Checked in the body and not at the push, so that the error travels through the copy's
    // reference to the tasks that read it.
    if (source == nullptr) return ZOX_FAIL(TaskError(), "%s: CopyMcConfigInTask: Received null input McConfig\n");
    if (const ErrorInfo error = CheckRefs(copy)) {
      return ZOX_FAIL(error, "%s: CopyMcConfigInTask: Received invalid destination reference\n");
    }
    CopyMcConfig(*source, *copy);
    ZOX_LOG(ZOX_LOG_MEDIUM, "CopyMcConfigInTask done\n");
    return {};
  }
};

// Pads the image in place and, by holding its only writer, keeps readers waiting until that is
// done.
struct PadImageTask {
  BreldmaApp* app;
  bool align16;

  ErrorInfo operator()(WriteRef<image_t>& image) const {
    ZOX_LOG(ZOX_LOG_MEDIUM, "PadImageTask\n");
    if (const ErrorInfo error = CheckRefs(image)) {
      return ZOX_FAIL(error, "%s: PadImageTask: Received invalid image reference\n");
    }
    // Comes before the module check, so that images in other formats pass even when the module is
    // inactive.
    if (!image_fmt_is_brel(image->fmt_desc.fmt)) return {};
    if (app == nullptr) return ZOX_FAIL(TaskError(), "%s: PadImageTask: BreldmaApp module is inactive\n");
    if (const int status = PadBrelImage(*app, *image, align16)) {
      return ZOX_FAIL(TaskError(status), "%s: PadImageTask: Failed to pad BREL image\n");
    }
    ZOX_LOG(ZOX_LOG_MEDIUM, "PadImageTask done\n");
    return {};
  }
};

// Takes the writer over from the caller, who must not touch the image afterwards.
void PushPadImageTask(TaskQueue& queue, const PadImageTask& pad, WriteRef<image_t>&& image) {
  queue.PushTask(MakeTask(pad, std::move(image)));
}

// Copies the host's image into the pool on the algorithm queue and pads the linear layout there.
// Padding that needs the BreldmaApp module is left to a second task, on the queue given by
// `pad_queue`.
struct TranslateInImageTask {
  const image_t* input;
  int block_size;
  PadImageTask pad;
  TaskQueue* pad_queue;

  ErrorInfo operator()(WriteRef<image_t>& copy) const {
    BreldmaApp* const app = nullptr;  // only a plain copy may succeed here: the module belongs to another queue
    ZOX_LOG(ZOX_LOG_MEDIUM, "TranslateInImageTask: breldma_app: %p\n", app);
    if (input == nullptr) return ZOX_FAIL(TaskError(), "%s: TranslateInImageTask: Received null input image\n");
    if (const ErrorInfo error = CheckRefs(copy)) {
      return ZOX_FAIL(error, "%s: TranslateInImageTask: Received invalid destination reference\n");
    }
    if (const int status = TranslateImage(*input, *copy, app, kFlushForEngines)) {
      return ZOX_FAIL(TaskError(status), "%s: TranslateInImageTask: Failed to translate image\n");
    }
    PadLinearImage(*copy, block_size);
    ZOX_LOG(ZOX_LOG_MEDIUM, "TranslateInImageTask done: breldma_app: %p\n", app);
    // Moving the writer on keeps the copy unpublished when this body returns; the padding task
    // publishes it instead. `copy` is no longer usable after this. With a null `pad_queue` the
    // writer stays here and the copy is readable as soon as this task ends.
    if (pad_queue != nullptr) PushPadImageTask(*pad_queue, pad, std::move(copy));
    return {};
  }
};

// ---- The algorithm's image ----

struct DecodeImageTask {
  BreldmaApp* app;
  FrameParams params;
  bool downshift;

  ErrorInfo operator()(ReadRef<image_t>& source, WriteRef<image_t>& linear) const {
    ZOX_LOG(ZOX_LOG_MEDIUM, "DecodeImageTask\n");
    // Tested before module and references, so a bypassed frame succeeds even if its source failed.
    // Its linear image is published unwritten, and whoever reads it has to go by the same two
    // flags.
    if (ImageBypassed(params)) {
      ZOX_LOG(ZOX_LOG_MEDIUM, "DecodeImageTask done (bypassed): frame %d\n", params.frame);
      return {};
    }
    if (app == nullptr) return ZOX_FAIL(TaskError(), "%s: DecodeImageTask: BreldmaApp module is inactive\n");
    if (const ErrorInfo error = CheckRefs(source)) {
      return ZOX_FAIL(error, "%s: DecodeImageTask: Received invalid source image references\n");
    }
    if (const ErrorInfo error = CheckRefs(linear)) {
      return ZOX_FAIL(error, "%s: DecodeImageTask: Received invalid destination image reference\n");
    }
    if (const int status = TranslateImage(*source, *linear, app, kFlushForEngines)) {
      return ZOX_FAIL(TaskError(status), "%s: DecodeImageTask: Failed to translate image\n");
    }
    // A downshifted image is only the downscaler's source, and that task pads its own result. An
    // image that goes straight to the algorithm has to be padded here.
    if (!downshift) PadLinearImage(*linear, kAlgoBlockSize);
    ZOX_LOG(ZOX_LOG_MEDIUM, "DecodeImageTask done\n");
    return {};
  }
};

// Turns a full-size source into the linear image that the algorithm reads. It applies the same
// bypass rule as `DecodeImageTask`, so when both run for one frame they are skipped together, and
// the unwritten source in between is not read.
struct RunDownScalerOcraTask {
  DownScaler* downscaler;
  FrameParams params;

  ErrorInfo operator()(ReadRef<image_t>& source, WriteRef<image_t>& linear) const {
    ZOX_LOG(ZOX_LOG_MEDIUM, "RunDownScalerOcraTask: frame %d\n", params.frame);
    if (ImageBypassed(params)) {
      ZOX_LOG(ZOX_LOG_MEDIUM, "RunDownScalerOcraTask done (bypassed): frame %d\n", params.frame);
      return {};
    }
    if (downscaler == nullptr) {
      return ZOX_FAIL(TaskError(), "%s: RunDownScalerOcraTask: DownScalerOcra module is inactive\n");
    }
    if (const ErrorInfo error = CheckRefs(source)) {
      return ZOX_FAIL(error, "%s: RunDownScalerOcraTask: Received invalid source image references\n");
    }
    if (const ErrorInfo error = CheckRefs(linear)) {
      return ZOX_FAIL(error, "%s: RunDownScalerOcraTask: Received invalid destination image reference\n");
    }
    if (const int status = RunDownScaleOcra(*downscaler, GetDownScaleInParams(*source), {linear.get()})) {
      return ZOX_FAIL(TaskError(status), "%s: RunDownScalerOcraTask: Failed to run OCRA downscale\n");
    }
    // The same block size as on the other two routes into the linear pool, so the algorithm finds
    // the same padding whichever of them made the image.
    PadLinearImage(*linear, kAlgoBlockSize);
    ZOX_LOG(ZOX_LOG_MEDIUM, "RunDownScalerOcraTask done: frame %d\n", params.frame);
    return {};
  }
};

struct TranslateDownScaleInImageTask {
  // There is no bypass on this route: the body holds no frame parameters, so the input has to be
  // present whenever the task is pushed.
  const image_t* input;
  BreldmaApp* app;

  ErrorInfo operator()(WriteRef<image_t>& linear) const {
    ZOX_LOG(ZOX_LOG_MEDIUM, "TranslateDownScaleInImageTask: breldma_app: %p\n", app);
    if (input == nullptr) {
      return ZOX_FAIL(TaskError(), "%s: TranslateDownScaleInImageTask: Received null input image\n");
    }
    if (const ErrorInfo error = CheckRefs(linear)) {
      return ZOX_FAIL(error, "%s: TranslateDownScaleInImageTask: Received invalid destination reference\n");
    }
    if (const int status = TranslateDownScaleImage(input, linear.get(), app, kFlushForEngines)) {
      return ZOX_FAIL(TaskError(status), "%s: TranslateDownScaleInImageTask: Failed to translate image\n");
    }
    PadLinearImage(*linear, kAlgoBlockSize);
    ZOX_LOG(ZOX_LOG_MEDIUM, "TranslateDownScaleInImageTask done: breldma_app: %p\n", app);
    return {};
  }
};

// ---- Motion metadata ----

struct TranslateMbiInTask {
  // The structure is held by value, so the caller's copy may go once the task is pushed. Whatever
  // its pointers refer to is still read only in the body.
  zod_driver_mbi_in_params_t source;
  uint32_t direction;
  bool low_res;
  FrameParams params;

  ErrorInfo operator()(WriteRef<OpticalFlowMbi>& mbi) const {
    ZOX_LOG(ZOX_LOG_MEDIUM, "TranslateMbiInTask\n");
    // `interp_bypass` is enough here, whatever `bypass_motion_en` says. The element is published
    // unwritten, so its contents may not be used for such a frame.
    if (params.dyn_ctrls.interp_bypass) {
      ZOX_LOG(ZOX_LOG_MEDIUM, "TranslateMbiInTask done (bypassed): frame %d\n", params.frame);
      return {};
    }
    if (const ErrorInfo error = CheckRefs(mbi)) {
      return ZOX_FAIL(error, "%s: TranslateMbiInTask: Received invalid destination reference\n");
    }
    if (const int status = TranslateMbi(source, direction, low_res, *mbi)) {
      return ZOX_FAIL(TaskError(status), "%s: TranslateMbiInTask: Failed to translate MBI\n");
    }
    ZOX_LOG(ZOX_LOG_MEDIUM, "TranslateMbiInTask done\n");
    return {};
  }
};

// Computes the motion between two linear images. It is the alternative to `TranslateMbiInTask` and
// fills an element of the same pool, so the algorithm stage need not know which of the two
// supplied it.
struct RunOpticalFlowOcraTask {
  OpticalFlow* optical_flow;
  FrameParams params;
  PairChain* chain;

  ErrorInfo operator()(ReadRef<image_t>& prev, ReadRef<image_t>& next, WriteRef<OpticalFlowMbi>& mbi) const {
    ZOX_LOG(ZOX_LOG_MEDIUM, "RunOpticalFlowOcraTask: frame %d\n", params.frame);
    // Has to stand before the bypass, so that the chain also learns of frames for which no flow is
    // computed. A result other than zero lets the engine reuse what it holds of the previous
    // image.
    const bool reuse_prev = chain->Begin(params.frame, params.algo_frame) != 0;
    if (params.dyn_ctrls.interp_bypass) {
      ZOX_LOG(ZOX_LOG_MEDIUM, "RunOpticalFlowOcraTask done (bypassed): frame %d\n", params.frame);
      return {};
    }
    if (optical_flow == nullptr) {
      return ZOX_FAIL(TaskError(), "%s: RunOpticalFlowOcraTask: OpticalFlowOcra module is inactive\n");
    }
    if (const ErrorInfo error = CheckRefs(prev, next)) {
      return ZOX_FAIL(error, "%s: RunOpticalFlowOcraTask: Received invalid prev/next image references\n");
    }
    if (const ErrorInfo error = CheckRefs(mbi)) {
      return ZOX_FAIL(error, "%s: RunOpticalFlowOcraTask: Received invalid optical flow MBI reference\n");
    }
    if (const int status = RunOpticalFlowOcra(*optical_flow, {reuse_prev, prev.get(), next.get()},
                                              GetOpticalFlowOcraOutParams(*mbi), /*align8=*/true)) {
      return ZOX_FAIL(TaskError(status), "%s: RunOpticalFlowOcraTask: Failed to run optical flow\n");
    }
    // Reached only after a successful run. If frame 7 is bypassed or fails, the chain has had a
    // `Begin` for it but no `Extend`, and frame 8 starts from that state.
    chain->Extend(params.frame);
    ZOX_LOG(ZOX_LOG_MEDIUM, "RunOpticalFlowOcraTask done: frame %d\n", params.frame);
    return {};
  }
};

}  // namespace

ReadRef<McConfig> PushCopyMcConfigInTask(const FramePipeline& pipeline, const McConfig* source) {
  PipelineParallelCtx& ctx = pipeline.ctx();
  return PushWriter(ctx.algo_queue, ctx.mc_config_pool, CopyMcConfigInTask{source});
}

ReadRef<image_t> PushTranslateInImageTask(const FramePipeline& pipeline, const image_t* input, TaskQueue* pad_queue,
                                          bool pad_align16) {
  PipelineParallelCtx& ctx = pipeline.ctx();
  // The module is looked up at the push but used only by the padding task, so `pad_queue` should
  // be the queue that runs the other BreldmaApp work.
  const PadImageTask pad{ctx.modules->breldma_app(), pad_align16};
  // The block size comes from the use case and not from `kAlgoBlockSize`, which is kept for the
  // images in the linear pool.
  return PushWriter(ctx.algo_queue, ctx.in_copy_pool,
                    TranslateInImageTask{input, MotionBlockSize(ctx.usecase), pad, pad_queue});
}

ReadRef<image_t> PushDecodeImageTask(const FramePipeline& pipeline, const ReadRef<image_t>& source, bool downshift) {
  PipelineParallelCtx& ctx = pipeline.ctx();
  // The queue is the same for both destinations because both use the BreldmaApp module; only the
  // pool differs. An element is taken even for a bypassed frame, as the bypass is decided in the
  // body.
  return PushWriter(ctx.breldma_queue, downshift ? ctx.downshift_pool : ctx.linear_pool,
                    DecodeImageTask{ctx.modules->breldma_app(), pipeline.params(), downshift}, source);
}

ReadRef<image_t> PushRunDownScalerOcraTask(const FramePipeline& pipeline, const ReadRef<image_t>& source) {
  PipelineParallelCtx& ctx = pipeline.ctx();
  // Shares its queue with the optical flow. The wait for `source`, which may come from another
  // queue, is carried by the reference and not by the order of the pushes.
  return PushWriter(ctx.ocra_queue, ctx.linear_pool,
                    RunDownScalerOcraTask{ctx.modules->downscaler(), pipeline.params()}, source);
}

ReadRef<image_t> PushTranslateDownScaleInImageTask(const FramePipeline& pipeline, const image_t* input) {
  PipelineParallelCtx& ctx = pipeline.ctx();
  return PushWriter(ctx.breldma_queue, ctx.linear_pool,
                    TranslateDownScaleInImageTask{input, ctx.modules->breldma_app()});
}

ReadRef<OpticalFlowMbi> PushTranslateMbiInTask(const FramePipeline& pipeline, const zod_driver_mbi_in_params_t& mbi,
                                               uint32_t direction, bool low_res) {
  PipelineParallelCtx& ctx = pipeline.ctx();
  // Needs no engine module, so it runs on the algorithm queue with the other plain copies.
  return PushWriter(ctx.algo_queue, ctx.mbi_pool, TranslateMbiInTask{mbi, direction, low_res, pipeline.params()});
}

ReadRef<OpticalFlowMbi> PushRunOpticalFlowOcraTask(const FramePipeline& pipeline, const ReadRef<image_t>& prev,
                                                   const ReadRef<image_t>& next) {
  PipelineParallelCtx& ctx = pipeline.ctx();
  // `flow_chain` is separate from the chain of the algorithm task, since the two can succeed or
  // fail independently for the same frame. These tasks all go to one queue, and the chain relies
  // on seeing the frames in the order in which they were pushed.
  return PushWriter(ctx.ocra_queue, ctx.mbi_pool,
                    RunOpticalFlowOcraTask{ctx.modules->optical_flow(), pipeline.params(), &ctx.flow_chain}, prev,
                    next);
}

}  // namespace zod::driver::synchronous::impl
