// Drawing an McConfig: a stored record, two rows of the strength tables, then the features.
#include <algorithm>

#include "algo/core/mc_config.h"
#include "algo/core/mc_config_tables.h"
#include "zox/os/log.h"

namespace {

constexpr int32_t kRefused = -1;

// The two fallback strengths index table rows directly, so they must lie below the row counts. The
// main strength may go up to and including kMcStrengthForced, because it is capped before the
// lookup.
bool InRange(const McConfigParams& params) {
  return params.type < kMcTypes && params.strength <= kMcStrengthForced &&
         params.smart_fb_strength < kMcFallbackStrengths && params.local_fb_strength < kMcFallbackStrengths;
}

// Gives the edge shares and the whole-frame shares the same pair of limits.
void SetLocalEscalation(LocalFallbackConfig& local, float small_motion_share, float large_motion_share) {
  local.LOCAL_FB_LFB_EDGE_PTG_SMALL_MOTION_GFB_THR = small_motion_share;
  local.LOCAL_FB_LFB_EDGE_PTG_LARGE_MOTION_GFB_THR = large_motion_share;
  local.LOCAL_FB_LFB_FRAME_PTG_SMALL_MOTION_GFB_THR = small_motion_share;
  local.LOCAL_FB_LFB_FRAME_PTG_LARGE_MOTION_GFB_THR = large_motion_share;
}

// Keeps fast motion alone from causing a global fallback.
void TolerateLargeMotion(FallbackConfig& fallback) {
  fallback.FBK_OSR_LAST_BIN_THR = 32000;
  fallback.gfb_osr_bin_x = 15;
  fallback.gfb_osr_bin_y = 15;
  fallback.gfb_cons_bin_y = 16;
  fallback.gfb_cons_count_thr = 32000;
}

void ApplyFeatures(McConfig* config, const McConfigParams& params) {
  const uint32_t flags = params.feature_flags;
  if (flags & kMcFeatureMvrNoOverlap) {
    ZOX_TRACE("%s: Enable MVR No Overlap\n");
    McConfigSetPqFeaturesMvrNoOverlap(config);
    // Looked at only together with the no-overlap flag; on its own the scale mode flag changes
    // nothing.
    if (flags & kMcFeatureGamingScaleMode) {
      ZOX_TRACE("%s: McConfig update for gaming in scale mode\n");
      McConfigSetPqFeaturesGamingScaleMode(config);
    }
  }
  if (flags & kMcFeatureCamera) {
    ZOX_TRACE("%s: Enable Camera 2x into 1x MV\n");
    McConfigSetPqFeaturesCamera2xInto1xMv(config);
    // The camera values switch the local fallback on, but strength 0 means off.
    if (params.local_fb_strength == 0) config->local = zod::algo::kBuiltInTuning.camera_local[0];
    // Has to follow the camera values, which switch on the very field that this clears. Without
    // the camera flag it has no effect.
    if (flags & kMcFeatureCameraGfbOff) {
      ZOX_TRACE("%s: Disable Camera global fallback decisions\n");
      McConfigSetPqFeaturesCameraGfbDecisionDisable(config);
    }
  }
  // Comes last so that no feature can switch back on what forced interpolation turns off.
  if (params.strength == kMcStrengthForced) {
    ZOX_TRACE("%s: Enable Force Interpolation\n");
    McConfigForceInterp(config);
  }
}

}  // namespace

int32_t zod_mc_config_setup(McConfig* config, McConfigParams params) {
  return zod_mc_config_tuning_get_mc_config(&zod::algo::kBuiltInTuning, config, params);
}

// The store is a full copy, so changing it leaves the built-in values alone.
int32_t zod_mc_config_tuning_init(McConfigTuning* store) {
  if (store == nullptr) return kRefused;
  *store = zod::algo::kBuiltInTuning;
  return 0;
}

// Starts from the stored record for the type and strength, replaces its smart and local parts with
// rows chosen by their own strengths, then lets the feature flags overwrite single fields. A
// refused call leaves `config` untouched.
int32_t zod_mc_config_tuning_get_mc_config(const McConfigTuning* store, McConfig* config, McConfigParams params) {
  if (store == nullptr || config == nullptr || !InRange(params)) return kRefused;

  // A strength above kMcStrengthDefault borrows the default's record. `params` itself keeps the
  // original value, which ApplyFeatures still needs to recognise kMcStrengthForced.
  const McConfigParams stored = {params.type, std::min(params.strength, kMcStrengthDefault)};
  *config = store->record[zod_mc_config_tuning_get_index(stored)];
  const bool camera = params.feature_flags & kMcFeatureCamera;
  // The camera takes row 0 whatever smart strength was asked for, but it still has to be in range.
  // The local strength counts in both cases and only the table differs.
  config->smart = store->smart[camera ? 0 : params.smart_fb_strength];
  config->local = (camera ? store->camera_local : store->local)[params.local_fb_strength];
  ApplyFeatures(config, params);
  return 0;
}

int32_t zod_mc_config_tuning_get_index(McConfigParams params) {
  if (params.type >= kMcTypes || params.strength >= kMcStrengths) return kRefused;
  // Records lie type by type, with the strengths of one type next to each other: type 2 at
  // strength 1 is at 2 * kMcStrengths + 1.
  return params.type * kMcStrengths + params.strength;
}

void zod_mc_config_tuning_term(McConfigTuning* /*store*/) {}

// Overwrites single fields and leaves the rest as drawn, so it has to run on a config that is
// already filled.
void McConfigSetPqFeaturesMvrNoOverlap(McConfig* config) {
  FallbackConfig& fallback = config->fallback;
  fallback.SCROLL_FB_EN = 1;
  fallback.FBK_HIST_BASED_DIFF_THR = 14000;
  fallback.FBK_HIGH_SAD_THR = 1800;
  fallback.FBK_LOW_SAD_THR = 512;
  fallback.FBK_UNREL_RATIO_THR = 0.5f;
  fallback.FBK_REL_TO_UNREL_RATIO = 15;
  fallback.FBK_SAD_DIFF = 1000;
  TolerateLargeMotion(fallback);
  SetLocalEscalation(config->local, 0.1f, 0.4f);

  config->ref8.BLK_STRIDE = 8;
  config->ref8.EN_MVR_FULLRES_NO_OVERLAP = 1;
  config->occlusion.OCCLU_CONSOLIDATION_THR = 15;
  config->occlusion.OCCLU_L1_NORM_SCALE = 14;
  config->projection.fix_osd_areas_en = 1;
  config->smart.SMART_FB_EN_TRANSITION_FRAME = 0;
  config->smart.SMART_FB_EN_PARTIAL_SMART_FB = 0;

  small_object_controls_t& interp = config->interp;
  interp.grad_filter_mv_thr = 1;
  interp.osd_best_sad_min = 128;
  // Depends on a switch in the stored record, so the same feature can leave different margins for
  // different types and strengths.
  if (interp.osd_wide_clear_margin_en) interp.osd_clear_margin = 768;
  interp.xhair_en = 1;
}

// The camera feature sets this field back to 1 when both are requested, because it is applied
// later.
void McConfigSetPqFeaturesGamingScaleMode(McConfig* config) { config->local.LOCAL_FB_EN_UPDATELFBK = 0; }

void McConfigSetPqFeaturesCamera2xInto1xMv(McConfig* config) {
  config->border.BLACK_BORDER_DETECT_EN = 0;

  FallbackConfig& fallback = config->fallback;
  fallback.FBK_SAD_THR_UNREL_OFFSET = 100;
  fallback.FBK_SAD_THR_REL_OFFSET = 300;
  fallback.FBK_SELFSAD_THR_REL_SCALE = 21;
  fallback.FBK_SELFSAD_THR_UNREL_SCALE = 18;
  fallback.lfb_phase_gated = 0;
  TolerateLargeMotion(fallback);

  LocalFallbackConfig& local = config->local;
  local.LOCAL_FB_EN_UPDATELFBK = 1;
  // The switch that McConfigSetPqFeaturesCameraGfbDecisionDisable clears again.
  local.lfb_mv_stats_en = 1;
  SetLocalEscalation(local, 0.15f, 0.2f);
  local.lfb_mv_cnt_dev_thr = 10;
  local.lfb_mv_cnt_thr = 20;
  local.lfb_mv_ptg_dev_thr = 0.05f;
  local.lfb_mv_ptg_dev_gfb_thr = 0.1f;
  local.lfb_mv_ptg_thr = 0.1f;
  local.lfb_mv_ptg_gfb_thr = 0.15f;

  config->ref8.EN_COMPUTE_TEMP = 0;
  config->interp.grad_filter_mode = 0;
  config->interp.osd_en = 0;
  config->interp.MV2X_DIFF_THR = 4;
}

// Clears only the switch; the thresholds set for the camera keep their values.
void McConfigSetPqFeaturesCameraGfbDecisionDisable(McConfig* config) { config->local.lfb_mv_stats_en = 0; }

// Turns off three switches and no thresholds. The local fallback part of the config is not touched
// and stays as the strength and features left it.
void McConfigForceInterp(McConfig* config) {
  config->fallback.EN_GFB = 0;
  config->smart.SMART_FB_EN = 0;
  config->interp.SCENE_FB_EN = 0;
}
