#include "driver/vote/vote_key.h"

#include <algorithm>
#include <cmath>

#include "driver/config/config.h"
#include "driver/vote/saturating_cast.h"
#include "zox/os/log.h"

namespace zod::driver::synchronous::impl {

using namespace vote;

namespace {

constexpr int32_t kDefaultInputRate = 30;

VoteFrameFmt FrameFmtOf(image_fmt_t fmt) {
  switch (fmt) {
    case IMAGE_FMT_NV12:
    case IMAGE_FMT_NV21:
    case IMAGE_FMT_NV12_BREL:
    case IMAGE_FMT_NV21_BREL:
      return VoteFrameFmt::k8Bit;
    case IMAGE_FMT_P010:
    case IMAGE_FMT_P010_BREL:
      return VoteFrameFmt::kP010;
    case IMAGE_FMT_TP10_BREL:
      return VoteFrameFmt::kTp10;
    default:
      return VoteFrameFmt::kInvalid;
  }
}

// A reset before any open brings a width of 0. The table refuses a factor of 0; a NaN would pass for any factor.
float UpscaleFactorOf(const zod_driver_usecase_params_t& usecase) {
  return usecase.in_width == 0 ? 0 : static_cast<float>(usecase.out_width) / static_cast<float>(usecase.in_width);
}

}  // namespace

VoteUsecase GetVoteUsecase(const zod_driver_params_t& params, const zod_driver_usecase_params_t& usecase) {
  const zod_driver_usecase_params_t options = EffectiveUsecase(params, usecase);
  const int32_t hinted_rate = SaturatingCast<int32_t>(usecase.frame_rate_hint);
  const int32_t input_rate = hinted_rate != 0 ? hinted_rate : kDefaultInputRate;
  const VoteUsecase key = {
      .latency_mode = static_cast<VoteLatencyMode>(
          std::min(usecase.latency_mode, static_cast<uint32_t>(VoteLatencyMode::kInvalid))),
      .half_res_mode_en = IsHalfRes(usecase),
      .input_frame_rate = input_rate,
      .output_frame_rate = static_cast<int32_t>(static_cast<uint32_t>(input_rate) * usecase.max_interp_rate),
      .fint_en = params.fint_supported != 0,
      .mvr_en = params.mvr_supported && !options.camera_2x_into_1x_mv,
      .gme_en = !options.force_gme_disable,
      .frame_fmt = FrameFmtOf(usecase.in_fmt),
      .brel_en = image_fmt_is_brel(usecase.in_fmt),
      .portrait_en = usecase.in_height > usecase.in_width,
      .upscale_factor = UpscaleFactorOf(usecase),
      .frame_area = static_cast<int32_t>(usecase.in_width * usecase.in_height),
  };
  ZOX_LOG(ZOX_LOG_MEDIUM,
          "%s: Vote usecase: latency mode: %d, half_res_mode_en: %d, input_frame_rate: %d, output_frame_rate: %d, "
          "fint_en: %d, mvr_en: %d, gme_en: %d\n",
          __func__, key.latency_mode, key.half_res_mode_en, key.input_frame_rate, key.output_frame_rate, key.fint_en,
          key.mvr_en, key.gme_en);
  ZOX_LOG(ZOX_LOG_MEDIUM,
          "%s: Vote usecase: frame_fmt: %d, brel_en: %d, portrait_en: %d, upscale_factor: %f, frame_area: %d\n",
          __func__, key.frame_fmt, key.brel_en, key.portrait_en, key.upscale_factor, key.frame_area);
  return key;
}

std::pair<int32_t, int32_t> GetVoteFrameRates(const zod_dynamic_ctrls_t& dyn, int32_t current_input_rate) {
  const double input_rate = dyn.frame_rate_hint == 0 ? current_input_rate : dyn.frame_rate_hint;
  const double output_rate = dyn.use_nom_frame_rate ? dyn.nom_output_frame_rate * input_rate / dyn.nom_input_frame_rate
                                                    : input_rate * (dyn.interp_rate + 1);
  return {SaturatingCast<int32_t>(std::floor(input_rate)), SaturatingCast<int32_t>(std::ceil(output_rate))};
}

}  // namespace zod::driver::synchronous::impl
