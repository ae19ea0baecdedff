#include "driver/pipelines/pipeline_rules.h"

#include "zox/os/log.h"
#include "zox/types.h"

namespace zod::driver::impl {

int CheckCounts(const synchronous::PipelineIntf& pipeline, const synchronous::InParams& in,
                const synchronous::OutParams& out) {
  synchronous::InOutReq req;
  if (const int status = pipeline.GetInOutReq(in.dyn_ctrls, NumInputs(in), in.eos, req)) {
    return ZOX_FAIL_AS("Process", status, "%s: Failed to get input/output requirements\n");
  }
  if (req.num_in != NumInputs(in) || req.num_out != out.num_out) {
    return ZOX_FAIL_AS("Process", ZOX_FAILED,
                       "%s: Invalid number of inputs/outputs provided, got %d inputs and %luoutputs, expected %d "
                       "inputs and %d outputs\n",
                       NumInputs(in), out.num_out, req.num_in, req.num_out);
  }
  return ZOX_OK;
}

bool FintNeedsWholeBlocks() {
  constexpr uint32_t kFeatureAnySize = 0x1;
  return (ZodFint::GetFeatures() & kFeatureAnySize) == 0;
}

bool InputNeedsBrelPadding(const zod_driver_params_t& params, const zod_driver_usecase_params_t& usecase) {
  return image_fmt_is_brel(usecase.in_fmt) && params.fint_supported && FintNeedsWholeBlocks();
}

zod::ocra::downscaler_alpha::InParams GetDownScaleInParams(const image_t& src) {
  constexpr uint32_t kDownScaleLeadingWord = 3;  // the engine does not read it
  return {.reserved0 = kDownScaleLeadingWord, .src = &src};
}

AlgoTopScalingParams GetAlgoTopScalingParams(AlgoTopScalingParams both, uint32_t frame) {
  if (both.in.super_res == nullptr) return {};
  if (frame > 1) both.in.frame_prev = both.out.frame_prev = nullptr;
  return both;
}

AlgoTopProcInParams GetAlgoTopProcInParams(const InterpInParams& interp, const zod_driver_mbi_in_params_t& mbi,
                                           const QuantInterpPoints& points, const AlgoTopProcScalingInParams& scaling,
                                           Mvr* mvr) {
  return {interp, mbi, /*algo_img_align_en=*/true, scaling, points, mvr};
}

}  // namespace zod::driver::impl
