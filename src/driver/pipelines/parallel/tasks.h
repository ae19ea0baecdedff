// The tasks of the parallel pipeline. Each wraps one operation of the driver; its push takes the references that it
// reads, and returns those that it will write.
//
// A task is a body in the form of gen_pipeline/task_core.h: parameters, checks, one call. It fails with
//
//   TaskError()         when a module or an input is missing
//   TaskError(status)   when its operation fails
//   a reference's own error, so that one failure ends every task that depends on it, and at last an output task
//
// A task that is bypassed publishes its resource unwritten. What a pointer of the host points to is read when the task
// runs, which is within the same process call.
#pragma once

#include <utility>

#include "driver/inputs/proc_ops.h"
#include "driver/pipelines/parallel/frame_pipeline.h"

namespace zod::driver::synchronous::impl {

using gen_pipeline::CheckRefs;
using gen_pipeline::CheckRefsAllowNull;
using gen_pipeline::ErrorInfo;
using gen_pipeline::MakeTask;
using gen_pipeline::TaskError;

// ---- In stage: tasks_in.cpp ----

ReadRef<McConfig> PushCopyMcConfigInTask(const FramePipeline& pipeline, const McConfig* source);
// With a `pad_queue` the copy becomes readable only after a task there has padded it.
ReadRef<image_t> PushTranslateInImageTask(const FramePipeline& pipeline, const image_t* input, TaskQueue* pad_queue,
                                          bool pad_align16);

// Into the downshift pool, for the downscaler; otherwise into the linear pool, as the next two.
ReadRef<image_t> PushDecodeImageTask(const FramePipeline& pipeline, const ReadRef<image_t>& source, bool downshift);
ReadRef<image_t> PushRunDownScalerOcraTask(const FramePipeline& pipeline, const ReadRef<image_t>& source);
ReadRef<image_t> PushTranslateDownScaleInImageTask(const FramePipeline& pipeline, const image_t* input);

ReadRef<OpticalFlowMbi> PushTranslateMbiInTask(const FramePipeline& pipeline, const zod_driver_mbi_in_params_t& mbi,
                                               uint32_t direction, bool low_res);
ReadRef<OpticalFlowMbi> PushRunOpticalFlowOcraTask(const FramePipeline& pipeline, const ReadRef<image_t>& prev,
                                                   const ReadRef<image_t>& next);

// ---- Algorithm stage: tasks_algo.cpp ----

// For the current batch: its motion and, `with_images`, its linear frames.
std::pair<ReadRef<MvInterpOutView>, ReadRef<ImageView>> PushRunAlgoTopTask(
    const FramePipeline& pipeline, const ReadRef<image_t>& prev, const ReadRef<image_t>& next,
    const ReadRef<image_t>& prev_full_res, const ReadRef<image_t>& next_full_res, const ReadRef<McConfig>& mc_config,
    const ReadRef<OpticalFlowMbi>& mbi, WriteRef<image_t>&& prev_upscaled, WriteRef<image_t>&& next_upscaled,
    bool with_images);
// The same task, bypassed, over one frame alone. Returns that frame upscaled.
ReadRef<image_t> PushUpscaleOnlyTask(const FramePipeline& pipeline, const ReadRef<image_t>& img,
                                     const ReadRef<image_t>& full_res, const ReadRef<McConfig>& mc_config);

// ---- Out stage: tasks_out.cpp. At the end of the stream each pushes its route's last task instead. ----

void PushGenerateZodOutputsFintTask(const FramePipeline& pipeline, const ReadRef<image_t>& prev,
                                    const ReadRef<image_t>& next, const ReadRef<McConfig>& mc_config,
                                    const ReadRef<MvInterpOutView>& mv_interp_out, const GenerateZodOutputsParams& gen);
void PushGenerateZodOutputsBreldmaAppTask(const FramePipeline& pipeline, const ReadRef<image_t>& prev,
                                          const ReadRef<image_t>& next, const ReadRef<McConfig>& mc_config,
                                          const ReadRef<MvInterpOutView>& mv_interp_out,
                                          const ReadRef<ImageView>& algo_img_out, const GenerateZodOutputsParams& gen);
void PushGenerateZodOutputsAlgoTopTask(const FramePipeline& pipeline, const ReadRef<image_t>& prev,
                                       const ReadRef<image_t>& next, const ReadRef<McConfig>& mc_config,
                                       const ReadRef<OpticalFlowMbi>& mbi, const GenerateZodOutputsParams& gen);

// ---- For the bodies of those two stages ----

inline InterpInParams GetInterpInParams(const image_t* prev, const image_t* next, const McConfig* mc_config,
                                        const FrameParams& params, uint32_t frame_num) {
  return {prev, next, params.dyn_ctrls, params.frame_info, mc_config, frame_num};
}

inline zod_driver_mbi_in_params_t GetMbiInParamsOrNone(const ReadRef<OpticalFlowMbi>& mbi) {
  return mbi ? GetMbiInParams(*mbi) : zod_driver_mbi_in_params_t{};
}

}  // namespace zod::driver::synchronous::impl
