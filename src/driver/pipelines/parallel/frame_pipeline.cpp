/*
 * Turns one input, or the end of the stream, into tasks linked by references: what one push
 * returns is handed to the pushes that read it. The IN stage runs once and returns the newest
 * input's forms, which the next frame pipeline must receive as `carried`. After that ALGO and OUT
 * alternate, one round for each batch of outputs, until the batches are exhausted; `curr_stage_`
 * asserts this order. Failures of tasks are not seen here, except where the end of the stream
 * tests whether a reference was written.
 */
#include "driver/pipelines/parallel/frame_pipeline.h"

#include <tuple>

#include "driver/config/config.h"
#include "driver/pipelines/parallel/tasks.h"
#include "driver/pipelines/pipeline_rules.h"
#include "zox/os/log.h"
#include "zox/types.h"

namespace zod::driver::synchronous::impl {
namespace {

// For a reference whose writer has ended: whether there is something to read.
template <typename T>
bool IsWritten(ReadRef<T> ref) {
  return ref.TryAssignResource({}) && ref;
}

}  // namespace

CarriedRefs FramePipeline::ScheduleInStage(const InParams& in, const CarriedRefs& carried) {
  ZOX_LOG(ZOX_LOG_MEDIUM, "%s: Scheduling in stage for frame %d\n", __func__, params_.frame);
  GEN_PIPELINE_ASSERT(kParallelSource, __LINE__, curr_stage_ == StageId::IN);
  curr_stage_ = StageId::ALGO;
  prev_full_res_ = carried.full_res;
  prev_img_ = carried.img;
  prev_upscaled_ = carried.upscaled;
  // The first input has no predecessor to form an interval with, so it owes no outputs and the
  // later stages return early.
  finished_ = params_.frame == 0;

  // No input comes with the end, so the last one stays the previous frame, and empty references
  // are returned to leave nothing for a following frame pipeline.
  if (in.eos) {
    mc_config_ = PushCopyMcConfigInTask(*this, in.mc_config);
    eos_ = true;
    return {};
  }

  if (scaling() && params_.frame != 0) {
    // Frame 0 skips this block, so frame 1 has to create the upscaled image of both ends of its
    // interval. From frame 2 on the previous one arrives through `carried`, and its writer here
    // stays null.
    if (params_.frame == 1) std::tie(prev_upscaled_, prev_upscaled_out_) = ctx_->upscaled_pool.CreateRef();
    std::tie(next_upscaled_, next_upscaled_out_) = ctx_->upscaled_pool.CreateRef();
  }
  TaskQueue* pad_queue = InputNeedsBrelPadding(ctx_->params, ctx_->usecase) ? ctx_->breldma_queue : nullptr;
  // Must precede ScheduleAlgoImage, which reads `next_full_res_`. Likewise ScheduleMbi below needs
  // both images of the pair to be set.
  next_full_res_ = PushTranslateInImageTask(*this, in.in_frame, pad_queue, IsHalfRes(ctx_->usecase));
  next_img_ = ScheduleAlgoImage(in);
  if (params_.frame != 0) {
    mc_config_ = PushCopyMcConfigInTask(*this, in.mc_config);
    mbi_ = ScheduleMbi(in);
  }
  return {next_full_res_, next_img_, next_upscaled_};
}

// The first case that applies wins: internal downscaling, the host's downscaled frame, decoding.
// If none applies, the result is the input reference itself and no further task is pushed.
ReadRef<image_t> FramePipeline::ScheduleAlgoImage(const InParams& in) const {
  const zod_driver_usecase_params_t& usecase = ctx_->usecase;
  if (InternalDownscaleEnabled(ctx_->params, usecase)) {
    const bool downshift = Is10Bit(usecase.in_fmt);  // the downscaler takes 8 bits only
    return PushRunDownScalerOcraTask(*this,
                                     downshift ? PushDecodeImageTask(*this, next_full_res_, true) : next_full_res_);
  }
  if (ExternalDownscaleEnabled(ctx_->params, usecase)) return PushTranslateDownScaleInImageTask(*this, in.ext_ds_frame);
  if (!image_fmt_is_brel(usecase.in_fmt)) return next_full_res_;
  return PushDecodeImageTask(*this, next_full_res_, /*downshift=*/false);
}

// A null result means that no motion is supplied. Full search is tested first, so it overrides
// motion from the host. Otherwise optical flow runs on the same form of both frames, never on a
// mixture.
ReadRef<OpticalFlowMbi> FramePipeline::ScheduleMbi(const InParams& in) const {
  const zod_driver_usecase_params_t& usecase = ctx_->usecase;
  if (usecase.full_search_me_en) return {};
  if (usecase.ext_mbi_en) return PushTranslateMbiInTask(*this, in.mbi, usecase.mv_dir, TakesLowResMbi(usecase));
  if (FlowReadsLinearFrames(ctx_->params, usecase)) return PushRunOpticalFlowOcraTask(*this, prev_img_, next_img_);
  return PushRunOpticalFlowOcraTask(*this, prev_full_res_, next_full_res_);
}

void FramePipeline::ScheduleAlgoStage() {
  ZOX_LOG(ZOX_LOG_MEDIUM, "%s: Scheduling algo stage for frame %d, out_start_idx: %d, num_out: %d\n", __func__,
          params_.frame, batches_.start_idx(), num_out());
  GEN_PIPELINE_ASSERT(kParallelSource, __LINE__, curr_stage_ == StageId::ALGO);
  curr_stage_ = StageId::OUT;
  // The stage has already moved on, so a ScheduleOutStage call that follows still meets its
  // assertion.
  if (finished_ || last_input_lost_) return;

  if (eos_) {
    // An input is upscaled along with the interval that it ends. That may have failed, and the only frame of a stream
    // has none.
    if (scaling() && !IsWritten(prev_upscaled_)) {
      prev_upscaled_ = PushUpscaleOnlyTask(*this, prev_img_, prev_full_res_, mc_config_);
    }
    return;
  }

  const bool fint = ctx_->params.fint_supported;
  if (!fint && !image_fmt_is_brel(ctx_->usecase.out_fmt)) return;  // the output task runs the algorithm itself
  // The writers are moved away with the first batch. Later batches of the same interval pass null
  // ones, so the pair is upscaled once only.
  std::tie(mv_interp_out_, algo_img_out_) =
      PushRunAlgoTopTask(*this, prev_img_, next_img_, prev_full_res_, next_full_res_, mc_config_, mbi_,
                         std::move(prev_upscaled_out_), std::move(next_upscaled_out_), /*with_images=*/!fint);
}

void FramePipeline::ScheduleOutStage(const OutParams& out_params, zod_driver_out_release_meta_t& release_meta) {
  ZOX_LOG(ZOX_LOG_MEDIUM, "%s: Scheduling out stage for frame %d, out_start_idx: %d, num_out: %d\n", __func__,
          params_.frame, batches_.start_idx(), num_out());
  GEN_PIPELINE_ASSERT(kParallelSource, __LINE__, curr_stage_ == StageId::OUT);
  // Back to ALGO, not IN: the next batch reuses the inputs and motion of this interval.
  curr_stage_ = StageId::ALGO;
  if (finished_) return;
  if (out_params.num_out != num_out()) {
    gen_pipeline::os::AssertionFailed(kParallelSource, __LINE__, "out_params.curr.num_out == num_out");
  }

  release_meta.status = ZOX_FAILED;  // until the output task says otherwise: it may never run
  // Has to come before NextBatch, since it describes the current batch. The task writes through
  // the pointer to `release_meta`, which must therefore live until the queues are flushed.
  ScheduleOutputTask({batches_, out_params, &release_meta});
  batches_.NextBatch();
  finished_ = batches_.Exhausted();
}

// The interpolation engine reads the upscaled pair when scaling and the full-size inputs
// otherwise. The linear route gets `mbi_` instead of finished motion, because its task runs the
// algorithm.
void FramePipeline::ScheduleOutputTask(const GenerateZodOutputsParams& gen) const {
  if (last_input_lost_) {
    // Called directly rather than pushed, so the release metadata is written before this returns.
    GenerateZodOutputsEos({}, gen);  // without outputs, this only reports the end
  } else if (ctx_->params.fint_supported) {
    PushGenerateZodOutputsFintTask(*this, scaling() ? prev_upscaled_ : prev_full_res_,
                                   scaling() ? next_upscaled_ : next_full_res_, mc_config_, mv_interp_out_, gen);
  } else if (image_fmt_is_brel(ctx_->usecase.out_fmt)) {
    PushGenerateZodOutputsBreldmaAppTask(*this, prev_full_res_, next_full_res_, mc_config_, mv_interp_out_,
                                         algo_img_out_, gen);
  } else {
    PushGenerateZodOutputsAlgoTopTask(*this, prev_img_, next_img_, mc_config_, mbi_, gen);
  }
}

// If what the last output is made from never came to be, no repetition will help: the stream ends without it.
void FramePipeline::RepeatEos() {
  // `prev_img_` counts only when scaling, as the source of the upscale. A lost `prev_upscaled_`
  // does not matter here: ScheduleAlgoStage makes it again.
  last_input_lost_ = !IsWritten(prev_full_res_) || !IsWritten(mc_config_) || (scaling() && !IsWritten(prev_img_));
  // Starts again from the first batch of the set. `curr_stage_` is ALGO after the failed output
  // stage, so the repetition resumes there without a new IN stage.
  batches_ = last_input_lost_ ? OutputBatchMgr() : batches_.set_mgr().GetOutputBatchMgr();
  finished_ = false;
}

}  // namespace zod::driver::synchronous::impl
