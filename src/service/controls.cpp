/*
 * Turns the host's controls for a call into the driver's dynamic controls and into the parameters
 * that pick a McConfig. The defaults come from the use case and its options; valid host controls
 * later overwrite only some of the fields, so local_fb_strength and feature_flags keep what the
 * defaults gave them. Scaling values are copied as they come, and super resolution's own validator
 * judges them in a separate step. Controls that are not marked valid change nothing, so the values
 * of an earlier call stay in force.
 */
#include "service/controls.h"

#include <algorithm>

#include "super_res/post_proc.h"
#include "zox/os/log.h"

namespace zod::service {
namespace {

constexpr uint16_t kDefaultType = 1;
constexpr uint16_t kAlternateType = 0;
constexpr uint16_t kDefaultSmartFbStrength = 4;
constexpr uint16_t kDefaultLocalFbStrength = 5;
constexpr uint16_t kCameraLocalFbStrength = 10;
constexpr uint32_t kLowInQuality = 1;
constexpr uint32_t kHighInQuality = 3;
constexpr double kSnapThreshRatio = 0.21;

// Both conditions count: a GPU format in the descriptor means nothing while external metadata is
// switched off.
bool TakesGpuMetadata(const zod_driver_usecase_params_t& usecase) {
  const uint32_t format = usecase.mbi_desc.format;
  return usecase.ext_mbi_en && (format == ZOD_MBI_GPU_ALIGNED || format == ZOD_MBI_GPU);
}

// The rate of rendered content wavers; a few steps keep the votes from following it. 0 means no hint.
double QuantiseHint(double hint) {
  // Zero has to leave before the steps, or "no hint" would turn into a hint of 15.
  if (hint == 0.0) return 0.0;
  // Each step covers a range: 52 and 61 both give 60, 36 gives 45, 34 gives 30, and whatever lies
  // below 20 gives 15.
  if (hint >= 50.0) return 60.0;
  if (hint >= 35.0) return 45.0;
  if (hint >= 20.0) return 30.0;
  return 15.0;
}

// A level outside the three named ones is not an error; it gets the forced strength.
uint16_t StrengthOf(int16_t level) {
  switch (level) {
    case KOLO_LEVEL_LOW:
      return 0;
    case KOLO_LEVEL_MEDIUM:
      return 1;
    case KOLO_LEVEL_HIGH:
      return kMcStrengthDefault;
    default:
      return kMcStrengthForced;
  }
}

uint32_t FeatureFlagsOf(const zod_driver_usecase_params_t& usecase, const HostUsecaseOptions& options) {
  uint32_t flags = 0;
  // The option alone is not enough: without forced half resolution the flag stays off.
  if (options.mvr_no_overlap && usecase.force_half_res) flags |= kMcFeatureMvrNoOverlap;
  if (options.camera_2x_into_1x_mv) flags |= kMcFeatureCamera;
  if (options.camera_gfb_decision_disable) flags |= kMcFeatureCameraGfbOff;
  return flags;
}

}  // namespace

McConfigParams DefaultMcConfigParams(const zod_driver_usecase_params_t& usecase, const HostUsecaseOptions& options) {
  // The camera option only changes the fallback, 10 instead of 5. A level given in the options
  // wins over both.
  const uint16_t local_fb_strength = options.camera_2x_into_1x_mv ? kCameraLocalFbStrength : kDefaultLocalFbStrength;
  return {
      .type = kDefaultType,
      .strength = kMcStrengthDefault,
      .smart_fb_strength = kDefaultSmartFbStrength,
      .local_fb_strength = options.local_fb_strength_level.value_or(local_fb_strength),
      .feature_flags = FeatureFlagsOf(usecase, options),
      .num_interp_frames = 1,
  };
}

void TranslateDynamicCtrls(const HostDynCtrls& host, const zod_driver_usecase_params_t& usecase,
                           zod_dynamic_ctrls_t& dyn) {
  if (!host.valid) return;
  // The sense is reversed here: the host asks for a copy, the driver is told to skip it.
  dyn.input_copy_bypass = host.input_copy == 0;
  dyn.interp_bypass = host.level == KOLO_LEVEL_BYPASS;
  dyn.left_frame_copy = host.left_frame_copy;
  dyn.right_frame_copy = 1;
  // Only rendered content is smoothed; other hints reach the driver exactly as given.
  dyn.frame_rate_hint = TakesGpuMetadata(usecase) ? QuantiseHint(host.frame_rate_hint) : host.frame_rate_hint;

  // The rate is given in one of two ways, and the other is zeroed so that no stale value survives.
  // With nominal rates of 24 and 60, interp_rate becomes 0; without them interp_rate passes
  // through and both nominal rates become 0. With the mode off, all three are 0.
  const bool converts = host.mode != KOLO_MODE_OFF;
  const bool nominal = converts && host.use_nom_frame_rate;
  dyn.use_nom_frame_rate = nominal;
  dyn.interp_rate = converts && !nominal ? host.interp_rate : 0;
  dyn.nom_input_frame_rate = nominal ? host.nom_input_frame_rate : 0.0;
  dyn.nom_output_frame_rate = nominal ? host.nom_output_frame_rate : 0.0;
  // Written in nominal mode only; otherwise the field keeps its previous value.
  if (nominal) dyn.snap_thresh_ratio = kSnapThreshRatio;
}

void SelectMcConfig(const HostDynCtrls& host, McConfigParams& params) {
  if (!host.valid) return;
  // Every mode but the alternate one, off included, selects the default type.
  params.type = host.mode == KOLO_MODE_ALTERNATE ? kAlternateType : kDefaultType;
  params.strength = StrengthOf(host.level);
  // The cap comes first, so the conversion never sees more than kMaxFallbackPercent.
  params.smart_fb_strength = FallbackStrengthOf(std::min(host.smart_fb_level, kMaxFallbackPercent));
  params.num_interp_frames = 0;  // the driver knows it for each pair
  // The whole scaling block is replaced, whether enabled or not. Quality has just two outcomes
  // here: 0 becomes 1, and every other value becomes 3.
  params.scaling = {
      .enable = host.scaling_enable,
      .residual_gain = static_cast<float>(host.residual_gain),
      .residual_clip_lower = static_cast<float>(host.residual_clip_lower),
      .residual_clip_upper = static_cast<float>(host.residual_clip_upper),
      .in_quality = host.in_quality == 0 ? kLowInQuality : kHighInQuality,
  };
}

// Values that will not be used are not judged: without scaling in the use case, or with it
// disabled, even gains out of range give ZOX_OK.
int CheckScalingControls(const zod_driver_usecase_params_t& usecase, const McScalingParams& scaling) {
  if (!zod::driver::IsScaling(usecase) || !scaling.enable) return ZOX_OK;
  const super_res_post_proc_ctrls_t ctrls = {scaling.residual_gain, scaling.residual_clip_lower,
                                             scaling.residual_clip_upper};
  return super_res_post_proc_validate_ctrls(&ctrls);
}

void LogControls(const char* reporter, bool eos_triggered, const zod_dynamic_ctrls_t& dyn,
                 const McConfigParams& params) {
  ZOX_LOG(ZOX_LOG_MEDIUM,
          "%s DynamicCtrls eos_triggered: %d interp_rate: %lu input_copy_bypass: %ld interp_bypass: %ld\n", reporter,
          eos_triggered, dyn.interp_rate, dyn.input_copy_bypass, dyn.interp_bypass);
  ZOX_LOG(ZOX_LOG_MEDIUM,
          "%s DynamicCtrls use_nom_frame_rate: %ld interp_rate: %lu nom_input_frame_rate: %lf "
          "nom_output_frame_rate: %lf\n",
          reporter, dyn.use_nom_frame_rate, dyn.interp_rate, dyn.nom_input_frame_rate, dyn.nom_output_frame_rate);
  ZOX_LOG(ZOX_LOG_MEDIUM, "%s DynamicCtrls left_frame_copy: %ld right_frame_copy: %ldframe_rate_hint: %lf\n", reporter,
          dyn.left_frame_copy, dyn.right_frame_copy, dyn.frame_rate_hint);
  ZOX_LOG(ZOX_LOG_MEDIUM, "%s zod_controls type: %d strength: %d smart_fb_strength: %d num_interp_frames: %lu\n",
          reporter, params.type, params.strength, params.smart_fb_strength, params.num_interp_frames);
  const McScalingParams& scaling = params.scaling;
  ZOX_LOG(ZOX_LOG_MEDIUM,
          "%s Scaling controls enable: %lu residual gain: %f residual clip lower: %f residual clip upper: %f "
          "in quality: %li\n",
          reporter, scaling.enable, scaling.residual_gain, scaling.residual_clip_lower, scaling.residual_clip_upper,
          scaling.in_quality);
}

}  // namespace zod::service
