// McConfig: every setting of the algorithm, in one flat record without pointers.
//
// The service keeps an McConfigTuning store, into which the host's tuning values go, and draws a
// record from it for each call. From then on the record is only copied and read; a kernel takes
// the whole record or the block that it needs:
//
//   if (config.fallback.EN_FB) ...        MVCrossCheck(..., &config.xchk8)
//
// Members in capitals carry the name of their tuning parameter without "FRCTUNE_" (in the blocks
// that exist twice also without "REF8_", "XCHK32_" and so on; SCROLL_FB_EN, MV2X_DIFF_THR and
// EN_MVR_FULLRES_NO_OVERLAP have no parameter). Tuned values are not checked against their range:
// whoever reads one must stay safe with any value.
//
// fb: fallback, the retreat from motion compensation towards blending or repeating frames, for a
// whole pair (gfb, global) or for some blocks (lfb, local). A factor runs from 0 (none) to 64 (full).
// ptg: a share, 0 to 1.
#pragma once

#include <cstdint>

#include "zox/types.h"

// Finding letterbox and pillarbox bars, first by lines of blocks, then by lines of pixels. A
// variance threshold rises from its min to its max as the frame's mean luma goes from 0 to luma_norm.
struct BlackBorderConfig {
  uint8_t BLACK_BORDER_DETECT_EN;
  uint8_t bb_log2_blk_size;
  uint16_t bb_outer_margin_blks;
  uint8_t bb_guard_en;  // shrink the picture's box by bb_guard_pix
  float bb_blk_mean_thr;
  uint16_t bb_blk_count;  // not read
  float bb_blk_var_thr_min;
  float bb_blk_var_thr_max;
  float bb_blk_var_luma_norm;
  float bb_blk_temp_mean_thr;
  uint8_t bb_blk_temp_var_thr;
  uint16_t bb_pix_refine_pct;  // range of the pixel search, in percent of a block
  float bb_pix_mean_thr;
  float bb_pix_var_thr_min;
  float bb_pix_var_thr_max;
  float bb_pix_var_luma_norm;
  float bb_pix_blk_var_scale;  // the second test of a pixel line: against its block line's variance
  float bb_pix_blk_var_cap;
  float bb_pix_mean_thr2;
  uint16_t bb_guard_pix;
};

// How much each of the two frames gives to a block; 64 is all.
struct BlendConfig {
  uint8_t BLENDWGT_OCCL_THR;          // marked 3x3 neighbours that make a block covered or uncovered
  uint16_t blend_wgt_table[16][16];   // by [uncovered / 2][covered / 2] of the 5x5 neighbours
  uint16_t blend_norm_table[17][17];  // [a][b] = 64 a / (a + b)
  uint8_t BLENDWGT_EN_MODULATION;     // weigh by the output's phase too
  uint16_t fbk_local_factor_lut[50];  // fallback factor by the number of marked 7x7 neighbours
};

struct FallbackConfig {
  uint8_t EN_FB;  // gates all fallbacks
  // Marking blocks whose match is poor: SAD above offset + self-SAD * scale / 16.
  uint16_t FBK_SAD_THR_UNREL_OFFSET;
  uint16_t FBK_SAD_THR_REL_OFFSET;
  uint8_t FBK_SELFSAD_THR_REL_SCALE;
  uint8_t FBK_SELFSAD_THR_UNREL_SCALE;
  uint8_t FBK_LFB_THR_MAX;
  uint8_t FBK_LFB_THR_MIN;
  uint8_t FBK_REL_THR_MAX;
  uint8_t FBK_REL_THR_MIN;
  // The global fallback.
  uint8_t EN_GFB;
  uint8_t SCROLL_FB_EN;
  uint8_t FBK_FULL_FB_MODE;
  uint8_t FBK_PARTIAL_FB_MODE;     // 1: the global factor moves the phase instead of entering the map
  uint8_t FBK_IIR_HISTORY_FACTOR;  // weight of the past, in sixteenths
  uint16_t FBK_HIST_BASED_DIFF_THR;
  uint16_t FBK_HIGH_SAD_THR;
  uint16_t FBK_LOW_SAD_THR;
  float FBK_UNREL_RATIO_THR;
  uint8_t FBK_REL_TO_UNREL_RATIO;
  uint16_t FBK_SAD_DIFF;
  uint16_t FBK_OSR_LAST_BIN_THR;  // osr: out of the search range
  uint8_t FBK_COLOCATED_MEAN_DIFF_THR;
  uint8_t FBK_MAJORITY_DIFF_THR;
  float FBK_TOP4_THR;
  uint8_t FBK_FRAME_RATE_THR;
  uint8_t gfb_osr_bin_x;  // bins of the vector histograms that count as out of range
  uint8_t gfb_osr_bin_y;
  uint8_t gfb_cons_bin_x;  // first bins that count as consistent large motion
  uint8_t gfb_cons_bin_y;
  uint8_t gfb_motion_ctr_max;  // the hysteresis counter of such motion
  uint8_t gfb_motion_ctr_thr;
  uint8_t gfb_motion_ctr_step;
  uint8_t gfb_motion_iir_floor;
  uint16_t gfb_cons_count_thr;
  uint8_t gfb_xchk_l1_norm_scale;  // cross check of the half-resolution vectors
  uint8_t gfb_xchk_thr_offset;
  uint8_t gfb_xchk_blk_size_log2;
  uint16_t FBK_FULL_FB_THR;  // factors above it become 64
  uint16_t FBK_NO_FB_THR;    // factors below it become 0
  // Small fast objects.
  uint8_t FBK_SMALL_OBJ_FB_EN;
  float FBK_SML_OBJ_ACCEPT_THR;
  uint16_t FBK_SML_OBJ_ACCEPT_RANGE_THR;
  uint8_t lfb_phase_gated;  // 0: blocks that fall back always show the nearer frame
};

// Growing the local fallback marks, and turning too many of them into a global fallback. Always a
// row of a strength table. LM: with large motion.
struct LocalFallbackConfig {
  uint8_t LOCAL_FB_EN_UPDATELFBK;
  uint8_t lfb_mv_stats_en;  // judge by the vectors' spread too (camera content)
  float LOCAL_FB_FIRST_BIN_MOTION_THR;
  float LOCAL_FB_LFB_EDGE_PTG_SMALL_MOTION_GFB_THR;
  float LOCAL_FB_LFB_EDGE_PTG_LARGE_MOTION_GFB_THR;
  float LOCAL_FB_LFB_FRAME_PTG_SMALL_MOTION_GFB_THR;
  float LOCAL_FB_LFB_FRAME_PTG_LARGE_MOTION_GFB_THR;
  uint16_t LOCAL_FB_EDGE_SELF_SAD_THR;
  uint16_t lfb_mv_cnt_dev_thr;  // counts and shares of deviating vectors
  uint16_t lfb_mv_cnt_thr;
  uint16_t lfb_reserved;
  float lfb_mv_ptg_dev_thr;
  float lfb_mv_ptg_dev_gfb_thr;
  float lfb_mv_ptg_thr;
  float lfb_mv_ptg_gfb_thr;
  // Counts of neighbours: the first pass,
  uint8_t LOCAL_FB_SMALL_OBJ_THR;
  uint8_t LOCAL_FB_UNRELIABLE_FB_THR;
  uint8_t LOCAL_FB_SMALL_OBJ_LARGE_MOTION_FB_THR;
  uint8_t LOCAL_FB_SMALL_OBJ_SMALL_MOTION_FB_THR;
  uint8_t LOCAL_FB_SMALL_OBJ_SM_UNRELIABLE_FB_THR;
  uint8_t LOCAL_FB_LARGE_OBJ_LARGE_MOTION_FB_THR;
  uint8_t LOCAL_FB_LARGE_OBJ_SMALL_MOTION_FB_THR;
  uint8_t LOCAL_FB_LARGE_OBJ_SM_UNRELIABLE_FB_THR;
  // the second and (_2) the third.
  uint8_t LOCAL_FB_COVER_UNCOVER_THR_HIGH;
  uint8_t LOCAL_FB_COVER_UNCOVER_THR_LOW;
  uint8_t LOCAL_FB_OCC_THR;
  uint8_t LOCAL_FB_COVER_UNCOVER_THR_HIGH_2;
  uint8_t LOCAL_FB_COVER_UNCOVER_THR_LOW_2;
  uint8_t LOCAL_FB_OCC_THR_2;
  uint8_t LOCAL_FB_UNRELIABLE_EXTEND_THR_LM;
  uint8_t LOCAL_FB_UNRELIABLE_EXTEND_THR_LM_2;
  uint8_t LOCAL_FB_EXTENSION_THR;
  uint8_t LOCAL_FB_EXTENSION_THR_LM;
  uint8_t LOCAL_FB_EXTENSION_THR_2;
  uint8_t LOCAL_FB_EXTENSION_THR_LM_2;
};

// Replacing outliers by the cheapest of their neighbours' vectors, on 32x32 or on 8x8 blocks.
struct RefineConfig {
  uint16_t UNREL_FIXED_COST;
  uint16_t BORDER_FIXED_COST;
  uint8_t MV_MAG_COST_SCALE;
  uint8_t MV_BIAS_COST_SCALE;
  uint8_t BLK_STRIDE;
  uint8_t BLK_SIZE;
  uint8_t EN_REF;
  uint8_t EN_MVR_FULLRES_NO_OVERLAP;  // compare full frames, not half-size ones; read for 8x8 only
  uint8_t EN_COMPUTE_TEMP;
  uint16_t MIN_PIX_SAD_THR;
  uint16_t SMJ_SCALE_FACTOR;
  uint32_t EN_SML_MARK;
};

// Finding what moving objects cover and uncover.
struct OcclusionConfig {
  uint8_t OCCLU_CONSOLIDATION_THR;
  uint8_t OCCLU_BLK_SIZE;
  uint8_t OCCLU_REL_MV_WEIGHT;
  uint8_t OCCLU_UNREL_MV_WEIGHT;
  uint8_t OCCLU_MIN_DIV_THR;
  uint8_t OCCLU_L1_NORM_SHIFT;
  uint8_t OCCLU_L1_NORM_SCALE;
  uint8_t OCCLU_MAX_DIV_THR;
  uint8_t OCCLU_EN_BORDER_OCCL;
};

// Carrying vectors to the output's moment.
struct ProjectionConfig {
  uint8_t PRJ_BLK_SIZE;  // log2
  uint8_t PRJ_L1_NORM_SHIFT;
  uint8_t PRJ_L1_NORM_OFFSET;
  uint8_t PRJ_REL_MV_WEIGHT;
  uint8_t PRJ_UNREL_MV_WEIGHT;
  uint8_t fix_osd_areas_en;
};

// Whether the vector at a vector's target leads back.
struct CrossCheckConfig {
  uint8_t L1_NORM_SCALE;  // tolerance in sixteenths of the vector's length,
  uint8_t THR_OFFSET;     // plus this
  uint8_t BLK_SIZE_LOG2;
};

// Skipping pairs in which too little moves, judged by points of (share of moving blocks, their
// magnitude). Always a row of the strength table.
struct SmartFallbackConfig {
  uint8_t SMART_FB_EN;
  uint8_t SMART_FB_EN_TRANSITION_FRAME;
  uint8_t SMART_FB_EN_PARTIAL_SMART_FB;
  float SMART_FB_START_INTERP_MV_MAG;
  float SMART_FB_FULL_INTERP_MV_MAG;
  float SMART_FB_START_INTERP_MV_PTG;
  float SMART_FB_FULL_INTERP_MV_PTG;
  float SMART_FB_SCALED_MV_AVG_THRES;
  uint16_t SMART_FB_RELIABLE_CHECK_THRESHOLD;
  uint16_t SMART_FB_RELIABLE_CHECK_SHIFT_AMOUNT;
  float SMART_FB_LEFT_BOUNDARY_PTG;
  float SMART_FB_LEFT_BOUNDARY_MAG;
  float SMART_FB_RIGHT_BOUNDARY_PTG;
  float SMART_FB_RIGHT_BOUNDARY_MAG;
  float SMART_FB_LOWER_BOUNDARY_PTG;
  float SMART_FB_LOWER_BOUNDARY_MAG;
  float SMART_FB_UPPER_BOUNDARY_PTG;
  float SMART_FB_UPPER_BOUNDARY_MAG;
};

// The gradient filter of frame interpolation, the scene fallback, and still overlays (osd).
struct small_object_controls_t {
  uint8_t grad_filter_mode;  // 0 off; 1, 2 that mode; 3, 4 mode 1, 2 from a mean motion of grad_filter_mv_thr on
  uint8_t interp_reserved;
  uint8_t fint_grad_setting;  // only handed to the FINT engine
  uint8_t weight_gain;        // in quarters; this and the next go to the engine too
  uint8_t grad_gain;
  uint8_t grad_filter_mv_thr;
  uint8_t SCENE_FB_EN;
  uint8_t SCENE_FB_FRAME_COUNTER;
  uint8_t osd_en;
  uint8_t osd_sel;  // finds candidates by 0: shifted SADs, else: self-SADs
  uint16_t osd_zero_sad_max;
  uint16_t osd_best_sad_min;
  uint16_t osd_self_sad_min;
  uint16_t osd_shift_margin_max;
  uint16_t osd_shift_margin_min;
  uint16_t osd_prev_zero_cnt;
  uint16_t osd_zero_cnt;
  uint16_t osd_still_zero_cnt;
  uint16_t osd_confirm_margin;
  uint16_t osd_mv_mag_max;
  uint16_t osd_clear_margin;
  uint16_t osd_clear_margin_moving;
  uint16_t osd_still_margin;
  uint16_t osd_still_self_sad_min;
  uint8_t osd_wide_clear_margin_en;  // lets the no-overlap features raise osd_clear_margin
  uint8_t xhair_en;                  // crosshair detection; needs osd_en too
  uint16_t MV2X_DIFF_THR;            // half-resolution vectors replace those that differ by more
};

struct McConfig {
  BlackBorderConfig border;
  BlendConfig blend;
  FallbackConfig fallback;
  LocalFallbackConfig local;
  RefineConfig ref32;
  RefineConfig ref8;
  OcclusionConfig occlusion;
  ProjectionConfig projection;
  CrossCheckConfig xchk32;
  CrossCheckConfig xchk8;
  SmartFallbackConfig smart;
  small_object_controls_t interp;
};

static_assert(sizeof(BlackBorderConfig) == 68 && sizeof(BlendConfig) == 1194 && sizeof(FallbackConfig) == 72);
static_assert(sizeof(LocalFallbackConfig) == 68 && sizeof(RefineConfig) == 20 && sizeof(OcclusionConfig) == 9);
static_assert(sizeof(ProjectionConfig) == 6 && sizeof(CrossCheckConfig) == 3 && sizeof(SmartFallbackConfig) == 60);
static_assert(sizeof(small_object_controls_t) == 42 && sizeof(McConfig) == 1572);

// ---- Choosing a record ----

constexpr uint16_t kMcTypes = 2;      // content classes; they differ by tuning only
constexpr uint16_t kMcStrengths = 3;  // 0 and 1 are presets that fall back sooner, 2 the defaults
constexpr uint16_t kMcStrengthDefault = 2;
constexpr uint16_t kMcStrengthForced = 3;      // the defaults without global, smart and scene fallback
constexpr uint16_t kMcFallbackStrengths = 11;  // 0 is off

constexpr uint32_t kMcFeatureMvrNoOverlap = 1u << 0;     // for games
constexpr uint32_t kMcFeatureCamera = 1u << 1;           // camera tables and settings
constexpr uint32_t kMcFeatureCameraGfbOff = 1u << 2;     // counts only with kMcFeatureCamera
constexpr uint32_t kMcFeatureGamingScaleMode = 1u << 3;  // counts only with kMcFeatureMvrNoOverlap

// The controls of super resolution, which travel with the selection.
struct McScalingParams {
  uint32_t enable;
  float residual_gain;
  float residual_clip_lower;
  float residual_clip_upper;
  uint32_t in_quality;
};

struct McConfigParams {
  uint16_t type;
  uint16_t strength;
  uint16_t smart_fb_strength;
  uint16_t local_fb_strength;
  uint32_t feature_flags;
  // Read by the algorithm, not by the functions here:
  uint32_t num_interp_frames;  // outputs between the two frames of the pair
  McScalingParams scaling;
};
static_assert(sizeof(McConfigParams) == 36);

struct McConfigTuning {
  McConfig record[kMcTypes * kMcStrengths];  // their `smart` and `local` blocks never reach an output
  SmartFallbackConfig smart[kMcFallbackStrengths];
  LocalFallbackConfig local[kMcFallbackStrengths];
  LocalFallbackConfig camera_local[kMcFallbackStrengths];  // never tuned
};
static_assert(sizeof(McConfigTuning) == 11588);

// These return 0, or -1 without writing anything for a null pointer or a selection out of range.

// Builds a record from the built-in values.
ZOX_API int32_t zod_mc_config_setup(McConfig* config, McConfigParams params);
// Fills the store with the built-in values.
ZOX_API int32_t zod_mc_config_tuning_init(McConfigTuning* store);
// Builds a record from the store's values.
ZOX_API int32_t zod_mc_config_tuning_get_mc_config(const McConfigTuning* store, McConfig* config,
                                                   McConfigParams params);
// The place of (type, strength) in `record`, or -1.
ZOX_API int32_t zod_mc_config_tuning_get_index(McConfigParams params);
ZOX_API void zod_mc_config_tuning_term(McConfigTuning* store);
