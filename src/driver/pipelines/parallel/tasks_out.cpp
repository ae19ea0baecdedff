// The tasks of the out stage. Each resets the release metadata before its checks, so that a failure leaves every output
// marked as not produced.
#include "driver/pipelines/parallel/tasks.h"
#include "driver/pipelines/pipeline_rules.h"
#include "zox/os/log.h"

namespace zod::driver::synchronous::impl {
namespace {

// The parameters that all of them have.
struct OutputTask {
  FrameParams params;
  GenerateZodOutputsParams gen;

  InterpInParams Interval(const image_t* prev, const image_t* next, const McConfig* mc_config) const {
    return GetInterpInParams(prev, next, mc_config, params, params.frame);
  }

  void Trace(const char* event) const {
    ZOX_LOG(ZOX_LOG_MEDIUM, "%s: frame %d, algo_frame %d, out_start_idx: %d, num_out: %lu\n", event, params.frame,
            params.algo_frame, gen.batch_mgr.start_idx(), gen.out.num_out);
  }

  void TraceEos(const char* event) const {
    ZOX_LOG(ZOX_LOG_MEDIUM, "%s: frame %d, out_start_idx: %d, num_out: %lu\n", event, params.frame,
            gen.batch_mgr.start_idx(), gen.out.num_out);
  }
};

// ---- With FINT ----

struct FintOutputTask : OutputTask {
  ZodFint* fint;
  zod::fint::Ctrls ctrls;
  MvInterpOutView equiv_maps;
  bool scaling;

  ErrorInfo GenerateZodFintOutputs(const InterpInParams& interval, const MvInterpOutView& mv_interp_out,
                                   ImageView intermediates, bool eos) const {
    if (fint == nullptr) return ZOX_FAIL(TaskError(), "%s: EOS: %d Fint module is inactive\n", eos);
    const FintProcInParams in{interval, ctrls, FintNeedsWholeBlocks(), scaling};
    return TaskError(GenerateZodOutputs(*fint, in, mv_interp_out, equiv_maps, intermediates, gen, eos));
  }
};

struct GenerateZodOutputsFintTask : FintOutputTask {
  ErrorInfo operator()(ReadRef<image_t>& prev, ReadRef<image_t>& next, ReadRef<McConfig>& mc_config,
                       ReadRef<MvInterpOutView>& mv_interp_out, WriteRef<ImageView>& intermediates) const {
    Trace("GenerateZodOutputsFintTask");
    ResetOutReleaseMeta(params.dyn_ctrls, gen);
    if (const ErrorInfo error = CheckRefs(prev, next)) {
      return ZOX_FAIL(error, "%s: GenerateZodOutputsFintTask: Received invalid prev/next image reference\n");
    }
    if (const ErrorInfo error = CheckRefs(mc_config)) {
      return ZOX_FAIL(error, "%s: GenerateZodOutputsFintTask: Received invalid McConfig reference\n");
    }
    if (const ErrorInfo error = CheckRefs(mv_interp_out)) {
      return ZOX_FAIL(error, "%s: GenerateZodOutputsFintTask: Received invalid mv_interp_out batch\n");
    }
    if (const ErrorInfo error =
            GenerateZodFintOutputs(Interval(prev.get(), next.get(), mc_config.get()), *mv_interp_out,
                                   intermediates ? *intermediates : ImageView{}, /*eos=*/false)) {
      return ZOX_FAIL(error, "%s: GenerateZodOutputsFintTask: Failed to generate ZOD outputs using Fint\n");
    }
    Trace("GenerateZodOutputsFintTask done");
    return {};
  }
};

struct GenerateZodOutputsEosFintTask : FintOutputTask {
  ErrorInfo operator()(ReadRef<image_t>& prev, ReadRef<McConfig>& mc_config) const {
    TraceEos("GenerateZodOutputsEosFintTask");
    ResetOutReleaseMeta(params.dyn_ctrls, gen);
    if (const ErrorInfo error = CheckRefs(prev)) {
      return ZOX_FAIL(error, "%s: GenerateZodOutputsEosFintTask: Received invalid prev image reference\n");
    }
    if (const ErrorInfo error = CheckRefs(mc_config)) {
      return ZOX_FAIL(error, "%s: GenerateZodOutputsEosFintTask: Received invalid McConfig reference\n");
    }
    // The engine wants two frames, even for a copy.
    if (const ErrorInfo error =
            GenerateZodFintOutputs(Interval(prev.get(), prev.get(), mc_config.get()), {}, {}, /*eos=*/true)) {
      return ZOX_FAIL(error, "%s: GenerateZodOutputsEosFintTask: Failed to generate ZOD outputs at EOS using Fint\n");
    }
    TraceEos("GenerateZodOutputsEosFintTask done");
    return {};
  }
};

// ---- Without ----

struct GenerateZodOutputsBreldmaAppTask : OutputTask {
  BreldmaApp* app;

  ErrorInfo operator()(ReadRef<image_t>& prev, ReadRef<image_t>& next, ReadRef<McConfig>& mc_config,
                       ReadRef<MvInterpOutView>& mv_interp_out, ReadRef<ImageView>& algo_img_out) const {
    Trace("GenerateZodOutputsBreldmaAppTask");
    ResetOutReleaseMeta(params.dyn_ctrls, gen);
    if (app == nullptr) {
      return ZOX_FAIL(TaskError(), "%s: GenerateZodOutputsBreldmaAppTask: BreldmaApp module is inactive\n");
    }
    if (const ErrorInfo error = CheckRefs(prev, next)) {
      return ZOX_FAIL(error, "%s: GenerateZodOutputsBreldmaAppTask: Received invalid prev/next image reference\n");
    }
    if (const ErrorInfo error = CheckRefs(mc_config)) {
      return ZOX_FAIL(error, "%s: GenerateZodOutputsBreldmaAppTask: Received invalid McConfig reference\n");
    }
    if (const ErrorInfo error = CheckRefs(mv_interp_out, algo_img_out)) {
      return ZOX_FAIL(error, "%s: GenerateZodOutputsBreldmaAppTask: Received invalid input batch\n");
    }
    if (const int status = GenerateZodOutputs(*app, Interval(prev.get(), next.get(), mc_config.get()), *mv_interp_out,
                                              *algo_img_out, gen)) {
      return ZOX_FAIL(TaskError(status),
                      "%s: GenerateZodOutputsBreldmaAppTask: Failed to generate ZOD outputs using BreldmaApp\n");
    }
    Trace("GenerateZodOutputsBreldmaAppTask done");
    return {};
  }
};

struct GenerateZodOutputsAlgoTopTask : OutputTask {
  AlgoTop* algo_top;
  Mvr* mvr;
  PairChain* chain;

  ErrorInfo operator()(ReadRef<image_t>& prev, ReadRef<image_t>& next, ReadRef<McConfig>& mc_config,
                       ReadRef<OpticalFlowMbi>& mbi) const {
    Trace("GenerateZodOutputsAlgoTopTask");
    ResetOutReleaseMeta(params.dyn_ctrls, gen);
    const bool lacks_motion = gen.batch_mgr.start_idx() != 0 && !chain->EndsAt(params.frame);
    const uint32_t frame_num = chain->Begin(params.frame, params.algo_frame);
    if (algo_top == nullptr) {
      return ZOX_FAIL(TaskError(), "%s: GenerateZodOutputsAlgoTopTask: AlgoTop module is inactive\n");
    }
    if (const ErrorInfo error = CheckRefs(prev, next)) {
      return ZOX_FAIL(error, "%s: GenerateZodOutputsAlgoTopTask: Received invalid prev/next image reference\n");
    }
    if (const ErrorInfo error = CheckRefs(mc_config)) {
      return ZOX_FAIL(error, "%s: GenerateZodOutputsAlgoTopTask: Received invalid McConfig reference\n");
    }
    if (const ErrorInfo error = CheckRefsAllowNull(mbi)) {
      return ZOX_FAIL(error, "%s: GenerateZodOutputsAlgoTopTask: Received invalid optical flow MBI reference\n");
    }
    const AlgoTopProcInParams in =
        GetAlgoTopProcInParams(GetInterpInParams(prev.get(), next.get(), mc_config.get(), params, frame_num),
                               GetMbiInParamsOrNone(mbi), GetAlgoTopQuantInterpPoints(gen.batch_mgr), {}, mvr);
    // The first batch works out the pair's motion. If it failed, the algorithm may still hold older motion.
    int status =
        lacks_motion ? RunAlgoTop(*algo_top, in, /*interp_start_idx=*/0, /*num_interp=*/0, {}, {}, {}) : ZOX_OK;
    if (status == ZOX_OK) status = GenerateZodOutputs(*algo_top, in, gen);
    if (status != ZOX_OK) {
      return ZOX_FAIL(TaskError(status),
                      "%s: GenerateZodOutputsAlgoTopTask: Failed to generate ZOD outputs using AlgoTop\n");
    }
    chain->Extend(params.frame);
    Trace("GenerateZodOutputsAlgoTopTask done");
    return {};
  }
};

struct GenerateZodOutputsEosTask : OutputTask {
  ErrorInfo operator()(ReadRef<image_t>& prev) const {
    TraceEos("GenerateZodOutputsEosTask");
    ResetOutReleaseMeta(params.dyn_ctrls, gen);
    if (const ErrorInfo error = CheckRefs(prev)) {
      return ZOX_FAIL(error, "%s: GenerateZodOutputsEosTask: Received invalid prev image reference\n");
    }
    if (const int status = GenerateZodOutputsEos(Interval(prev.get(), nullptr, nullptr), gen)) {
      return ZOX_FAIL(TaskError(status), "%s: GenerateZodOutputsEosTask: Failed to generate ZOD EOS outputs\n");
    }
    TraceEos("GenerateZodOutputsEosTask done");
    return {};
  }
};

void PushGenerateZodOutputsEosTask(const FramePipeline& pipeline, TaskQueue* queue, const ReadRef<image_t>& prev,
                                   const GenerateZodOutputsParams& gen) {
  if (queue != nullptr) queue->PushTask(MakeTask(GenerateZodOutputsEosTask{{pipeline.params(), gen}}, prev));
}

}  // namespace

void PushGenerateZodOutputsFintTask(const FramePipeline& pipeline, const ReadRef<image_t>& prev,
                                    const ReadRef<image_t>& next, const ReadRef<McConfig>& mc_config,
                                    const ReadRef<MvInterpOutView>& mv_interp_out,
                                    const GenerateZodOutputsParams& gen) {
  PipelineParallelCtx& ctx = pipeline.ctx();
  const FintOutputTask task{
      {pipeline.params(), gen}, ctx.modules->fint(), GetFintCtrls(ctx.usecase), ctx.equiv_maps, pipeline.scaling()};
  if (pipeline.eos()) return ctx.fint_queue->PushTask(MakeTask(GenerateZodOutputsEosFintTask{task}, prev, mc_config));

  WriteRef<ImageView> intermediates;  // nobody else reads them
  if (!image_fmt_is_brel(ctx.usecase.out_fmt)) intermediates = ctx.out_image_pool.CreateRef().second;
  ctx.fint_queue->PushTask(
      MakeTask(GenerateZodOutputsFintTask{task}, prev, next, mc_config, mv_interp_out, std::move(intermediates)));
}

void PushGenerateZodOutputsBreldmaAppTask(const FramePipeline& pipeline, const ReadRef<image_t>& prev,
                                          const ReadRef<image_t>& next, const ReadRef<McConfig>& mc_config,
                                          const ReadRef<MvInterpOutView>& mv_interp_out,
                                          const ReadRef<ImageView>& algo_img_out, const GenerateZodOutputsParams& gen) {
  PipelineParallelCtx& ctx = pipeline.ctx();
  if (pipeline.eos()) return PushGenerateZodOutputsEosTask(pipeline, ctx.breldma_queue, prev, gen);
  const GenerateZodOutputsBreldmaAppTask task{{pipeline.params(), gen}, ctx.modules->breldma_app()};
  ctx.breldma_queue->PushTask(MakeTask(task, prev, next, mc_config, mv_interp_out, algo_img_out));
}

void PushGenerateZodOutputsAlgoTopTask(const FramePipeline& pipeline, const ReadRef<image_t>& prev,
                                       const ReadRef<image_t>& next, const ReadRef<McConfig>& mc_config,
                                       const ReadRef<OpticalFlowMbi>& mbi, const GenerateZodOutputsParams& gen) {
  PipelineParallelCtx& ctx = pipeline.ctx();
  if (pipeline.eos()) return PushGenerateZodOutputsEosTask(pipeline, ctx.algo_queue, prev, gen);
  const GenerateZodOutputsAlgoTopTask task{
      {pipeline.params(), gen}, ctx.modules->algo_top(), ctx.modules->mvr(), &ctx.algo_chain};
  ctx.algo_queue->PushTask(MakeTask(task, prev, next, mc_config, mbi));
}

}  // namespace zod::driver::synchronous::impl
