// One input frame, or the end of the stream, on its way through the parallel pipeline:
//
//   IN     copy the input and its McConfig, derive the algorithm's image and the motion metadata      once
//   ALGO   run the algorithm for the current batch of outputs                                         in turns, once
//   OUT    produce that batch                                                                         for each batch
//
// A stage only pushes tasks (tasks.h), and nothing waits here: the references decide when each runs. The tasks hold
// copies of all they need, so a frame pipeline may be deleted while they are still queued.
#pragma once

#include <cstdint>

#include "driver/outputs/output_ops.h"
#include "driver/outputs/output_set.h"
#include "driver/pipelines/parallel/context.h"

namespace zod::driver::synchronous::impl {

// The name under which the pipeline's assertions appear in crash reports.
constexpr const char* kParallelSource = "ZODDriver/src/impl/synchronous/zod_driver_synchronous_impl_parallel";

struct FrameParams {
  zod_dynamic_ctrls_t dyn_ctrls{};
  McConfigParams frame_info{};
  uint32_t frame = 0;       // inputs before this one, in this stream
  uint32_t algo_frame = 0;  // intervals before this one since the last that was bypassed
};

enum class StageId : uint32_t { IN = 0, ALGO = 1, OUT = 2 };

// The newest input in its three forms, which the next frame pipeline takes for its previous frame.
struct CarriedRefs {
  ReadRef<image_t> full_res;
  ReadRef<image_t> img;
  ReadRef<image_t> upscaled;
};

class FramePipeline {
 public:
  FramePipeline(PipelineParallelCtx& ctx, const FrameParams& params, const OutputBatchMgr& batches)
      : ctx_(&ctx), params_(params), batches_(batches) {}

  CarriedRefs ScheduleInStage(const InParams& in, const CarriedRefs& carried);
  void ScheduleAlgoStage();
  void ScheduleOutStage(const OutParams& out_params, zod_driver_out_release_meta_t& release_meta);

  // For the end of the stream, after its output task has failed: the last batch is owed again.
  void RepeatEos();

  PipelineParallelCtx& ctx() const { return *ctx_; }
  const FrameParams& params() const { return params_; }
  const OutputBatchMgr& batches() const { return batches_; }
  // Of the current batch. The first input of a stream ends no interval.
  int num_out() const { return params_.frame != 0 ? batches_.num_out() : 0; }
  StageId curr_stage() const { return curr_stage_; }
  bool finished() const { return finished_; }
  bool eos() const { return eos_; }
  bool scaling() const { return IsScaling(ctx_->usecase); }

 private:
  ReadRef<image_t> ScheduleAlgoImage(const InParams& in) const;
  ReadRef<OpticalFlowMbi> ScheduleMbi(const InParams& in) const;
  void ScheduleOutputTask(const GenerateZodOutputsParams& gen) const;

  PipelineParallelCtx* ctx_;
  FrameParams params_;
  OutputBatchMgr batches_;
  StageId curr_stage_ = StageId::IN;
  bool finished_ = false;
  bool eos_ = false;
  bool last_input_lost_ = false;

  // Null where the use case has no such thing.
  ReadRef<image_t> prev_full_res_;  // the two inputs as the host gave them
  ReadRef<image_t> next_full_res_;
  ReadRef<image_t> prev_img_;  // as the algorithm reads them: decoded, downscaled, or the same
  ReadRef<image_t> next_img_;
  ReadRef<image_t> prev_upscaled_;  // at the output's size; the writers go to the first algorithm task
  WriteRef<image_t> prev_upscaled_out_;
  ReadRef<image_t> next_upscaled_;
  WriteRef<image_t> next_upscaled_out_;
  ReadRef<McConfig> mc_config_;
  ReadRef<OpticalFlowMbi> mbi_;
  ReadRef<MvInterpOutView> mv_interp_out_;  // these two are of the current batch
  ReadRef<ImageView> algo_img_out_;
};

}  // namespace zod::driver::synchronous::impl
