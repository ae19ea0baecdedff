#include "driver/pipelines/pipeline_sequential.h"

#include <algorithm>

#include "driver/config/config.h"
#include "driver/inputs/proc_ops.h"
#include "driver/pipelines/pipeline_rules.h"
#include "zox/os/log.h"
#include "zox/types.h"

namespace zod::driver::synchronous::impl {
namespace {

constexpr int kFramesInFlight = 2;

// As ZOX_FAIL, for the steps of Process: they report under its name.
template <typename... Values>
int FailProcess(int status, const char* format, Values... values) {
  return ZOX_FAIL_AS("Process", status, format, values...);
}

}  // namespace

int PipelineSequential::GetDriverDataDesc(const zod_driver_params_t&, const zod_driver_usecase_params_t&,
                                          const DriverData::Desc& base, bool, DriverData::Desc& out) {
  out = base;
  out.in_copy_image.batch_size *= kFramesInFlight;
  out.in_linear_image.batch_size *= kFramesInFlight;
  out.in_upscaled_image.batch_size *= kFramesInFlight;
  out.mv_interp_out.batch_size *= kMaxOutputs;
  out.out_linear_image.batch_size *= kMaxOutputs;
  out.mv_interp_out_equiv_map.batch_size *= GetNumEquivMaps();
  return ZOX_OK;
}

int PipelineSequential::OpenUsecase(const zod_driver_params_t& params, const zod_driver_usecase_params_t& usecase,
                                    DriverData& data, DriverModules& modules) {
  CloseUsecase();
  if (const int status = output_set_mgr_.Init(GetOutputSetMgrParams(usecase))) {
    return ZOX_FAIL(status, "%s: Failed to initialize the output set manager\n");
  }
  ResetOutBatchMgr();
  if (const int status = GenerateEquivMaps(BatchView<MvInterpOutBatch>::Whole(data.mv_interp_out_equiv_map))) {
    return ZOX_FAIL(status, "%s: Failed to generate equivalence maps\n");
  }
  params_ = params;
  usecase_ = EffectiveUsecase(params, usecase);
  driver_data_ = &data;
  modules_ = &modules;
  return ZOX_OK;
}

int PipelineSequential::CloseUsecase() {
  *this = PipelineSequential();
  return ZOX_OK;
}

int PipelineSequential::Reset() {
  output_set_mgr_.Reset();
  ResetOutBatchMgr();
  num_in_frames_ = 0;
  num_interp_intervals_ = 0;
  set_dyn_ctrls_ = {};
  set_mc_config_params_ = {};
  return ZOX_OK;
}

int PipelineSequential::GetInOutReqToSteadyState(const zod_dynamic_ctrls_t& dyn, InOutReq& req) const {
  if (!IsOpen()) return ZOX_FAIL(ZOX_FAILED, "%s: Usecase is not active\n");
  req.num_in = kFramesInFlight;
  if (const int status = GetNumOutSteadyState(output_set_mgr_, dyn, req.num_out)) {
    return ZOX_FAIL(status, "%s: Failed to get the required number of outputs\n");
  }
  return ZOX_OK;
}

int PipelineSequential::GetInOutReq(const zod_dynamic_ctrls_t& dyn, int num_in_avail, bool eos, InOutReq& req) const {
  if (!IsOpen()) return ZOX_FAIL(ZOX_FAILED, "%s: Usecase is not active\n");
  req = {output_batch_mgr_.ContinuesSet() ? 0 : std::clamp(num_in_avail, 0, 1), 0};
  if (num_in_frames_ == 0 || (output_batch_mgr_.Exhausted() && req.num_in == 0)) return ZOX_OK;
  const OutputBatchMgr* owed = NeedsNewSet(eos) ? nullptr : &output_batch_mgr_;
  if (const int status = GetNumOutNext(output_set_mgr_, owed, dyn, eos, req.num_out)) {
    return ZOX_FAIL(status, "%s: Failed to get the number of outputs\n");
  }
  return ZOX_OK;
}

int PipelineSequential::Process(const InParams& in, const OutParams& out, zod_driver_out_release_meta_t& release_meta) {
  release_meta = {};
  if (!IsOpen()) return ZOX_FAIL(ZOX_FAILED, "%s: Failed to process without an active usecase\n");
  if (const int status = CheckCounts(*this, in, out)) return status;

  const bool new_interval = !output_batch_mgr_.ContinuesSet();
  if (new_interval) {
    if (NumInputs(in) == 0) return ZOX_OK;
    if (const int status = StartSet(in)) return status;
  }
  Frames frames;
  if (const int status = GetFrames(frames)) return status;
  const GenerateZodOutputsParams gen{output_batch_mgr_, out, &release_meta};
  if (in.eos) return ProcessEos(frames, gen);

  if (new_interval) {
    if (const int status = PrepareInput(in, frames)) return status;
  }
  if (num_in_frames_ == 0) {
    num_in_frames_ = 1;
    return ZOX_OK;
  }
  if (const int status = ProcessBatch(in, frames, gen)) {
    // The next input will replace this one, of which the optical flow and the algorithm still hold something.
    if (new_interval) num_interp_intervals_ = 0;
    return status;
  }
  FinishBatch();
  return ZOX_OK;
}

// A set whose first batch has failed waits for another input. If the stream ends instead, it gives way to the last set.
bool PipelineSequential::NeedsNewSet(bool eos) const {
  return output_batch_mgr_.Exhausted() || (eos && !output_batch_mgr_.ContinuesSet());
}

int PipelineSequential::StartSet(const InParams& in) {
  if (num_in_frames_ != 0 && NeedsNewSet(in.eos)) {
    OutputSetMgr next = output_set_mgr_;
    if (const int status = next.NextSet(in.dyn_ctrls, in.eos)) {
      return FailProcess(status, "%s: Failed to update output set manager to the next set\n");
    }
    output_batch_mgr_ = next.GetOutputBatchMgr();
  }
  set_dyn_ctrls_ = in.dyn_ctrls;
  set_mc_config_params_ = in.mc_config_params;
  set_mc_config_params_.num_interp_frames = output_batch_mgr_.set_mgr().NumInterpOutputs();
  return ZOX_OK;
}

int PipelineSequential::GetFrames(Frames& frames) const {
  const int cur = num_in_frames_ % kFramesInFlight;
  const auto pair_of = [cur](const ImageBatch& batch) { return FramePair{batch.Get(1 - cur), batch.Get(cur)}; };

  frames.copy = pair_of(driver_data_->in_copy_image);
  frames.linear = AlgoReadsLinearFrames(params_, usecase_) ? pair_of(driver_data_->in_linear_image) : frames.copy;
  frames.flow = FlowReadsLinearFrames(params_, usecase_) ? frames.linear : frames.copy;
  frames.output = IsScaling(usecase_) ? pair_of(driver_data_->in_upscaled_image) : frames.copy;
  if (!frames.copy.Complete() || !frames.linear.Complete() || !frames.output.Complete()) {
    return FailProcess(ZOX_FAILED, "%s: Got unexpected internal null frame\n");
  }

  const McConfigRef* mc_config = driver_data_->mc_config.Get(0);
  if (mc_config == nullptr) return FailProcess(ZOX_FAILED, "%s: Got unexpected internal null McConfig\n");
  frames.mc_config = mc_config->record;
  return ZOX_OK;
}

int PipelineSequential::ProcessEos(const Frames& frames, const GenerateZodOutputsParams& gen) {
  if (num_in_frames_ == 1 && IsScaling(usecase_)) {
    if (const int status = UpscaleOnlyFrame(frames)) return FailProcess(status, "%s: Failed to run algo top\n");
  }
  if (num_in_frames_ != 0) {
    const InterpInParams interp = GetInterpInParams(frames.output, frames.mc_config);
    const int status = params_.fint_supported ? ProcessOutputsEosFint(interp, gen) : GenerateZodOutputsEos(interp, gen);
    if (status != ZOX_OK) return FailProcess(status, "%s: Failed to process EOS outputs\n");
  }
  return Reset();
}

// Inputs are upscaled along with their first interval, and a stream of one frame has none.
int PipelineSequential::UpscaleOnlyFrame(const Frames& frames) {
  if (modules_->algo_top() == nullptr) return ZOX_FAIL(ZOX_FAILED, "%s: AlgoTop module is inactive\n");
  AlgoTopParams algo = GetAlgoTopParams(frames, /*mbi=*/{});
  algo.in.dyn_ctrls.interp_bypass = 1;
  algo.in.scaling_in = {.super_res = modules_->super_res(), .frame_cur = frames.copy.prev};
  algo.scaling_out = {.frame_cur = frames.output.prev};
  return RunAlgoTop(*modules_->algo_top(), algo.in, /*interp_start_idx=*/0, /*num_interp=*/0, {}, {}, algo.scaling_out);
}

int PipelineSequential::PrepareInput(const InParams& in, const Frames& frames) {
  if (num_in_frames_ != 0) {
    if (in.mc_config == nullptr) return FailProcess(ZOX_FAILED, "%s: Received null McConfig\n");
    CopyMcConfig(*in.mc_config, *frames.mc_config);
  }

  image_t& copy = *frames.copy.cur;
  if (const int status = TranslateImage(*in.in_frame, copy, nullptr, kFlushForEngines)) {
    return FailProcess(status, "%s: Failed to copy input image\n");
  }
  PadLinearImage(copy, MotionBlockSize(usecase_));
  if (InputNeedsBrelPadding(params_, usecase_)) {
    if (modules_->breldma_app() == nullptr) return FailProcess(ZOX_FAILED, "%s: BreldmaApp is inactive\n");
    if (const int status = PadBrelImage(*modules_->breldma_app(), copy, IsHalfRes(usecase_))) {
      return FailProcess(status, "%s: Failed to pad image\n");
    }
  }

  image_t& linear = *frames.linear.cur;
  if (&linear == &copy || (set_dyn_ctrls_.interp_bypass && set_dyn_ctrls_.bypass_motion_en)) return ZOX_OK;
  if (const int status = MakeLinearFrame(in, copy, linear)) return status;
  PadLinearImage(linear, kAlgoBlockSize);
  return ZOX_OK;
}

int PipelineSequential::MakeLinearFrame(const InParams& in, const image_t& copy, image_t& linear) {
  if (ExternalDownscaleEnabled(params_, usecase_)) {
    const int status = TranslateDownScaleImage(in.ext_ds_frame, &linear, modules_->breldma_app(), kFlushForEngines);
    return status == ZOX_OK ? ZOX_OK : FailProcess(status, "%s: Failed to translate the downscaled inputs\n");
  }
  if (!InternalDownscaleEnabled(params_, usecase_)) return Decode(copy, linear);

  const image_t* source = &copy;
  if (Is10Bit(usecase_.in_fmt)) {  // the downscaler takes 8 bits only
    image_t* downshifted = driver_data_->in_downshift_image.Get(0);
    if (downshifted == nullptr) return FailProcess(ZOX_FAILED, "%s: Got unexpected internal null frame\n");
    if (const int status = Decode(copy, *downshifted)) return status;
    source = downshifted;
  }
  const int status = ProcessDownScale(*source, linear);
  return status == ZOX_OK ? ZOX_OK : FailProcess(status, "%s: Failed to generate the downscaled outputs\n");
}

int PipelineSequential::Decode(const image_t& brel, image_t& linear) {
  const int status = TranslateImage(brel, linear, modules_->breldma_app(), kFlushForEngines);
  return status == ZOX_OK ? ZOX_OK : FailProcess(status, "%s: Failed to decode input image\n");
}

int PipelineSequential::ProcessDownScale(const image_t& src, image_t& dst) {
  if (modules_->downscaler() == nullptr) return ZOX_FAIL(ZOX_FAILED, "%s: OCRA module is inactive\n");
  return RunDownScaleOcra(*modules_->downscaler(), GetDownScaleInParams(src), {&dst});
}

int PipelineSequential::ProcessBatch(const InParams& in, const Frames& frames, const GenerateZodOutputsParams& gen) {
  zod_driver_mbi_in_params_t mbi{};
  if (!usecase_.full_search_me_en) {
    if (const int status = ProcessOpticalFlowMbi(in, frames.flow, mbi)) {
      return FailProcess(status, "%s: Failed to process optical flow MBI\n");
    }
  }

  const InterpInParams interp = GetInterpInParams(frames.output, frames.mc_config);
  const AlgoTopParams algo = GetAlgoTopParams(frames, mbi);
  const auto report = [](const char* route, int status) {
    return status == ZOX_OK ? ZOX_OK : FailProcess(status, "%s: Failed to process outputs using %s\n", route);
  };
  if (params_.fint_supported) return report(kFintName, ProcessOutputsFint(interp, algo, gen));
  if (image_fmt_is_brel(usecase_.out_fmt)) return report(kBreldmaAppName, ProcessOutputsBreldmaApp(interp, algo, gen));
  return report(kAlgoTopName, ProcessOutputsAlgoTop(algo, gen));
}

void PipelineSequential::FinishBatch() {
  output_batch_mgr_.NextBatch();
  if (output_batch_mgr_.Exhausted()) {
    output_set_mgr_ = output_batch_mgr_.set_mgr();
    ++num_in_frames_;
    ++num_interp_intervals_;
  }
  if (set_dyn_ctrls_.interp_bypass) num_interp_intervals_ = 0;
}

int PipelineSequential::ProcessOpticalFlowMbi(const InParams& in, const FramePair& frames,
                                              zod_driver_mbi_in_params_t& mbi) {
  OpticalFlowMbi* element = driver_data_->optical_flow_mbi.Get(0);
  if (element == nullptr) return ZOX_FAIL(ZOX_FAILED, "%s: Got unexpected internal null MBI\n");
  mbi = GetMbiInParams(*element);
  if (output_batch_mgr_.start_idx() != 0 || set_dyn_ctrls_.interp_bypass) return ZOX_OK;

  if (usecase_.ext_mbi_en) {
    const int status = TranslateMbi(in.mbi, usecase_.mv_dir, TakesLowResMbi(usecase_), *element);
    return status == ZOX_OK ? ZOX_OK : ZOX_FAIL(status, "%s: Failed to translate external MBI\n");
  }
  if (modules_->optical_flow() == nullptr) return ZOX_FAIL(ZOX_FAILED, "%s: OCRA module is inactive\n");
  const zod::optical_flow_ocra::InParams flow_in{
      .reuse_prev = num_interp_intervals_ != 0, .prev = frames.prev, .next = frames.cur};
  const int status =
      RunOpticalFlowOcra(*modules_->optical_flow(), flow_in, GetOpticalFlowOcraOutParams(*element), /*align8=*/true);
  return status == ZOX_OK ? ZOX_OK : ZOX_FAIL(status, "%s: Failed to run optical flow OCRA\n");
}

InterpInParams PipelineSequential::GetInterpInParams(const FramePair& frames, const McConfig* mc_config) const {
  return {frames.prev, frames.cur, set_dyn_ctrls_, set_mc_config_params_, mc_config, num_in_frames_};
}

PipelineSequential::AlgoTopParams PipelineSequential::GetAlgoTopParams(const Frames& frames,
                                                                       const zod_driver_mbi_in_params_t& mbi) const {
  InterpInParams interp = GetInterpInParams(frames.linear, frames.mc_config);
  interp.frame_num = num_interp_intervals_;
  super_res_ctx_impl** super_res = IsScaling(usecase_) ? modules_->super_res() : nullptr;
  const AlgoTopScalingParams scaling = GetAlgoTopScalingParams(
      {{super_res, frames.copy.prev, frames.copy.cur}, {frames.output.prev, frames.output.cur}}, num_in_frames_);
  const QuantInterpPoints points = GetAlgoTopQuantInterpPoints(output_batch_mgr_);
  return {GetAlgoTopProcInParams(interp, mbi, points, scaling.in, modules_->mvr()), scaling.out,
          output_batch_mgr_.InterpIdx(0), output_batch_mgr_.NumInterpOutputs()};
}

FintProcInParams PipelineSequential::GetFintParams(const InterpInParams& interp, bool align_res_en) const {
  return {interp, GetFintCtrls(usecase_), align_res_en, IsScaling(usecase_)};
}

int PipelineSequential::ProcessOutputsAlgoTop(const AlgoTopParams& algo, const GenerateZodOutputsParams& gen) {
  if (modules_->algo_top() == nullptr) return ZOX_FAIL(ZOX_FAILED, "%s: AlgoTop module is inactive\n");
  const int status = GenerateZodOutputs(*modules_->algo_top(), algo.in, gen);
  return status == ZOX_OK ? ZOX_OK : ZOX_FAIL(status, "%s: Failed to generate ZOD outputs\n");
}

int PipelineSequential::ProcessOutputsBreldmaApp(const InterpInParams& interp, const AlgoTopParams& algo,
                                                 const GenerateZodOutputsParams& gen) {
  if (modules_->algo_top() == nullptr) return ZOX_FAIL(ZOX_FAILED, "%s: AlgoTop module is inactive\n");
  if (modules_->breldma_app() == nullptr) return ZOX_FAIL(ZOX_FAILED, "%s: BreldmaApp module is inactive\n");

  const BatchView<MvInterpOutBatch> motion{&driver_data_->mv_interp_out, 0, algo.num_interp_out};
  const BatchView<ImageBatch> drawn{&driver_data_->out_linear_image, 0, algo.num_interp_out};
  if (const int status = RunAlgoTop(*modules_->algo_top(), algo.in, algo.out_start_idx, algo.num_interp_out, motion,
                                    drawn, algo.scaling_out)) {
    return ZOX_FAIL(status, "%s: Failed to run algo top\n");
  }
  const int status = GenerateZodOutputs(*modules_->breldma_app(), interp, motion, drawn, gen);
  return status == ZOX_OK ? ZOX_OK : ZOX_FAIL(status, "%s: Failed to generate ZOD outputs\n");
}

int PipelineSequential::ProcessOutputsFint(const InterpInParams& interp, const AlgoTopParams& algo,
                                           const GenerateZodOutputsParams& gen) {
  if (modules_->algo_top() == nullptr) return ZOX_FAIL(ZOX_FAILED, "%s: AlgoTop module is inactive\n");
  if (modules_->fint() == nullptr) return ZOX_FAIL(ZOX_FAILED, "%s: Fint module is inactive\n");

  const BatchView<MvInterpOutBatch> motion{&driver_data_->mv_interp_out, 0, algo.num_interp_out};
  if (const int status = RunAlgoTop(*modules_->algo_top(), algo.in, algo.out_start_idx, algo.num_interp_out, motion,
                                    /*algo_img_out=*/{}, algo.scaling_out)) {
    return ZOX_FAIL(status, "%s: Failed to run algo top\n");
  }
  const auto equiv_maps = BatchView<MvInterpOutBatch>::Whole(driver_data_->mv_interp_out_equiv_map);
  const BatchView<ImageBatch> intermediates{&driver_data_->out_linear_image, 0, gen.out.num_out};
  const int status = GenerateZodOutputs(*modules_->fint(), GetFintParams(interp, FintNeedsWholeBlocks()), motion,
                                        equiv_maps, intermediates, gen, /*eos=*/false);
  return status == ZOX_OK ? ZOX_OK : ZOX_FAIL(status, "%s: Failed to generate ZOD outputs\n");
}

int PipelineSequential::ProcessOutputsEosFint(InterpInParams interp, const GenerateZodOutputsParams& gen) {
  if (modules_->fint() == nullptr) return ZOX_FAIL(ZOX_FAILED, "%s: Fint module is inactive\n");
  interp.frame_next = interp.frame_prev;  // the engine wants two frames, even for a copy
  const auto equiv_maps = BatchView<MvInterpOutBatch>::Whole(driver_data_->mv_interp_out_equiv_map);
  const int status = GenerateZodOutputs(*modules_->fint(), GetFintParams(interp, /*align_res_en=*/true),
                                        /*mv_interp_out=*/{}, equiv_maps, /*intmed_out=*/{}, gen, /*eos=*/true);
  return status == ZOX_OK ? ZOX_OK : ZOX_FAIL(status, "%s: Failed to generate EOS outputs using FINT\n");
}

}  // namespace zod::driver::synchronous::impl
