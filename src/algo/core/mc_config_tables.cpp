/*
 * Builds at compile time the store of McConfig values that holds before any tuning. Constant
 * blocks, with Blend() and Refine() for the computed and the shared ones, make up kDefaults;
 * Preset() copies that record and overwrites what a lower strength changes. Smart() and Local()
 * each turn one table row into a complete fallback block. BuiltInTuning() runs them for each
 * strength and gathers the results in kBuiltInTuning, the only name that leaves this file. The
 * records use designated initializers, which C++ accepts only in declaration order, so a new entry
 * has to go where its field stands in the record.
 */
#include "algo/core/mc_config_tables.h"

#include <algorithm>
#include <iterator>

#include "algo/core/blk_info.h"

namespace zod::algo {
namespace {

// ---- The defaults, block by block; what is not named is 0 ----

constexpr BlackBorderConfig kBorder = {
    .BLACK_BORDER_DETECT_EN = 1,
    .bb_log2_blk_size = 3,
    .bb_outer_margin_blks = 4,
    .bb_blk_mean_thr = 34.0f,
    .bb_blk_count = 20,
    .bb_blk_var_thr_max = 40.0f,
    .bb_blk_var_luma_norm = 40.0f,
    .bb_blk_temp_mean_thr = 1.5f,
    .bb_blk_temp_var_thr = 10,
    .bb_pix_refine_pct = 100,
    .bb_pix_mean_thr = 34.0f,
    .bb_pix_var_thr_max = 2.4f,
    .bb_pix_var_luma_norm = 40.0f,
    .bb_pix_blk_var_scale = 0.4f,
    .bb_pix_blk_var_cap = 100.0f,
    .bb_pix_mean_thr2 = 50.0f,
    .bb_guard_pix = 3,
};

// Computes the three lookup tables of the blend block as integer shares of kFullWeight. It is
// evaluated for the constant kDefaults, so an index beyond a table stops the build instead of
// overwriting memory.
constexpr BlendConfig Blend() {
  constexpr int kWeightPerNeighbourPair = 6;
  constexpr int kMarksForFullFallback = 40;
  BlendConfig blend = {.BLENDWGT_OCCL_THR = 5, .BLENDWGT_EN_MODULATION = 1};

  // The length of the first dimension bounds both indexes, so the table has to be square. The same
  // holds for blend_norm_table below.
  constexpr int kCounts = std::size(blend.blend_wgt_table);
  // Equal counts give half of kFullWeight, and each step of difference moves the weight by 6: an
  // excess of 2 uncovered gives half plus 12, an excess of 2 covered half minus 12. The clamp
  // keeps large differences within 0..kFullWeight.
  for (int uncovered = 0; uncovered < kCounts; ++uncovered) {
    for (int covered = 0; covered < kCounts; ++covered) {
      blend.blend_wgt_table[uncovered][covered] =
          std::clamp(kFullWeight / 2 + kWeightPerNeighbourPair * (uncovered - covered), 0, kFullWeight);
    }
  }
  constexpr int kWeights = std::size(blend.blend_norm_table);
  // Entry [a][b] is the part that a has in a + b, rounded down: a = 1 and b = 3 give a quarter of
  // kFullWeight. Row 0 is skipped because a = b = 0 would divide by zero; it keeps its initial 0,
  // which is also the share of a = 0.
  for (int a = 1; a < kWeights; ++a) {
    for (int b = 0; b < kWeights; ++b) blend.blend_norm_table[a][b] = kFullWeight * a / (a + b);
  }
  constexpr int kMarks = std::size(blend.fbk_local_factor_lut);
  // Rises in a straight line up to 40 marks and stays at kFullWeight from there: 10 marks give a
  // quarter. The product comes before the division because marks / 40 alone would be 0 for all
  // counts below 40.
  for (int marks = 0; marks < kMarks; ++marks) {
    blend.fbk_local_factor_lut[marks] = std::min(kFullWeight * marks / kMarksForFullFallback, kFullWeight);
  }
  return blend;
}

// Preset() replaces nine of these fields at strengths 0 and 1, so changing one of those here
// reaches only the default strength. The other fields are the same in all stored records.
constexpr FallbackConfig kFallback = {
    .EN_FB = 1,
    .FBK_SAD_THR_UNREL_OFFSET = 100,
    .FBK_SAD_THR_REL_OFFSET = 300,
    .FBK_SELFSAD_THR_REL_SCALE = 21,
    .FBK_SELFSAD_THR_UNREL_SCALE = 18,
    .FBK_LFB_THR_MAX = 32,
    .FBK_LFB_THR_MIN = 17,
    .FBK_REL_THR_MAX = 41,
    .FBK_REL_THR_MIN = 20,
    .EN_GFB = 1,
    .FBK_FULL_FB_MODE = 1,
    .FBK_PARTIAL_FB_MODE = 1,
    .FBK_IIR_HISTORY_FACTOR = 14,
    .FBK_HIST_BASED_DIFF_THR = 10000,
    .FBK_HIGH_SAD_THR = 800,
    .FBK_LOW_SAD_THR = 128,
    .FBK_UNREL_RATIO_THR = 0.4f,
    .FBK_REL_TO_UNREL_RATIO = 15,
    .FBK_SAD_DIFF = 128,
    .FBK_OSR_LAST_BIN_THR = 500,
    .FBK_COLOCATED_MEAN_DIFF_THR = 2,
    .FBK_MAJORITY_DIFF_THR = 7,
    .FBK_TOP4_THR = 0.1f,
    .FBK_FRAME_RATE_THR = 18,
    .gfb_osr_bin_x = 12,
    .gfb_osr_bin_y = 6,
    .gfb_cons_bin_x = 16,
    .gfb_cons_bin_y = 8,
    .gfb_motion_ctr_max = 43,
    .gfb_motion_ctr_thr = 35,
    .gfb_motion_ctr_step = 20,
    .gfb_motion_iir_floor = 62,
    .gfb_cons_count_thr = 300,
    .gfb_xchk_l1_norm_scale = 3,
    .gfb_xchk_thr_offset = 4,
    .gfb_xchk_blk_size_log2 = 3,
    .FBK_FULL_FB_THR = 54,
    .FBK_NO_FB_THR = 14,
    .FBK_SMALL_OBJ_FB_EN = 1,
    .FBK_SML_OBJ_ACCEPT_THR = 0.2778f,
    .FBK_SML_OBJ_ACCEPT_RANGE_THR = 300,
    .lfb_phase_gated = 1,
};

// In the defaults the two refinement blocks differ only by these two arguments. Both are uint8_t,
// so swapped arguments would still compile.
constexpr RefineConfig Refine(uint8_t mv_bias_cost_scale, uint8_t blk_stride) {
  return {
      .UNREL_FIXED_COST = 400,
      .BORDER_FIXED_COST = 20000,
      .MV_MAG_COST_SCALE = 32,
      .MV_BIAS_COST_SCALE = mv_bias_cost_scale,
      .BLK_STRIDE = blk_stride,
      .BLK_SIZE = 8,
      .EN_REF = 1,
      .EN_COMPUTE_TEMP = 1,
      .MIN_PIX_SAD_THR = 1280,
      .SMJ_SCALE_FACTOR = 4,
      .EN_SML_MARK = 1,
  };
}

// Preset() does not touch this block, nor the border, blend, projection and interp ones, so an
// edit there changes all stored records alike.
constexpr OcclusionConfig kOcclusion = {
    .OCCLU_CONSOLIDATION_THR = 9,
    .OCCLU_BLK_SIZE = 8,
    .OCCLU_REL_MV_WEIGHT = 3,
    .OCCLU_UNREL_MV_WEIGHT = 1,
    .OCCLU_MIN_DIV_THR = 6,
    .OCCLU_L1_NORM_SHIFT = 4,
    .OCCLU_L1_NORM_SCALE = 10,
    .OCCLU_MAX_DIV_THR = 22,
};

constexpr ProjectionConfig kProjection = {
    .PRJ_BLK_SIZE = 3,
    .PRJ_L1_NORM_SHIFT = 1,
    .PRJ_L1_NORM_OFFSET = 5,
    .PRJ_REL_MV_WEIGHT = 3,
    .PRJ_UNREL_MV_WEIGHT = 1,
};

constexpr small_object_controls_t kInterp = {
    .grad_filter_mode = 3,
    .fint_grad_setting = 1,
    .weight_gain = 8,
    .grad_gain = 8,
    .grad_filter_mv_thr = 5,
    .SCENE_FB_FRAME_COUNTER = 30,
    .osd_en = 1,
    .osd_sel = 1,
    .osd_zero_sad_max = 13824,
    .osd_self_sad_min = 256,
    .osd_shift_margin_max = 128,
    .osd_shift_margin_min = 2,
    .osd_prev_zero_cnt = 3,
    .osd_zero_cnt = 3,
    .osd_mv_mag_max = 16,
    .osd_clear_margin = 192,
    .osd_clear_margin_moving = 768,
    .osd_still_margin = 64,
    .osd_still_self_sad_min = 64,
    .osd_wide_clear_margin_en = 1,
};

// The record of the default strength and the base of the others. Its smart and local blocks are
// left out and so are zero, enable fields included, until BuiltInTuning() fills them in each
// stored record.
constexpr McConfig kDefaults = {
    .border = kBorder,
    .blend = Blend(),
    .fallback = kFallback,
    .ref32 = Refine(/*mv_bias_cost_scale=*/0, /*blk_stride=*/8),
    .ref8 = Refine(/*mv_bias_cost_scale=*/32, /*blk_stride=*/4),
    .occlusion = kOcclusion,
    .projection = kProjection,
    .xchk32 = {.L1_NORM_SCALE = 3, .THR_OFFSET = 3, .BLK_SIZE_LOG2 = 5},
    .xchk8 = {.L1_NORM_SCALE = 3, .THR_OFFSET = 4, .BLK_SIZE_LOG2 = 3},
    .interp = kInterp,
};

// ---- The presets: strengths 0 and 1 trust vectors less than the defaults do ----

constexpr McConfig Preset(int strength) {
  // Works on a copy, so a field that is not set below keeps its default at each strength.
  McConfig config = kDefaults;
  if (strength == kMcStrengthDefault) return config;

  // Strength 0 takes the first number of a pair, strength 1 the second. The field is an auto
  // reference because the fields differ in type; the int is converted to that type without a
  // check, so each number must fit its field.
  const auto set = [strength](auto& field, int at_0, int at_1) { field = strength == 0 ? at_0 : at_1; };
  set(config.fallback.FBK_SAD_THR_UNREL_OFFSET, 50, 100);
  set(config.fallback.FBK_SAD_THR_REL_OFFSET, 50, 100);
  set(config.fallback.FBK_SELFSAD_THR_REL_SCALE, 32, 34);
  set(config.fallback.FBK_SELFSAD_THR_UNREL_SCALE, 16, 18);
  set(config.fallback.FBK_LFB_THR_MAX, 26, 29);
  set(config.fallback.FBK_LFB_THR_MIN, 11, 14);
  set(config.fallback.FBK_IIR_HISTORY_FACTOR, 12, 13);
  set(config.fallback.FBK_FULL_FB_THR, 48, 51);
  set(config.fallback.FBK_NO_FB_THR, 8, 11);
  // Both refinement blocks get the same three costs. From the default down to strength 0 two of
  // them rise (400, 550, 700 and 32, 48, 64), while the border cost drops (20000, 6000, 3000).
  // MV_BIAS_COST_SCALE is set outside the loop, since only ref8 changes it and ref32 keeps its 0.
  for (RefineConfig* refine : {&config.ref32, &config.ref8}) {
    set(refine->UNREL_FIXED_COST, 700, 550);
    set(refine->BORDER_FIXED_COST, 3000, 6000);
    set(refine->MV_MAG_COST_SCALE, 64, 48);
  }
  set(config.ref8.MV_BIAS_COST_SCALE, 64, 48);
  set(config.xchk32.L1_NORM_SCALE, 1, 2);
  set(config.xchk32.THR_OFFSET, 7, 5);
  set(config.xchk8.L1_NORM_SCALE, 1, 2);
  set(config.xchk8.THR_OFFSET, 7, 6);
  return config;
}

// ---- Smart fallback by strength ----

struct SmartRow {
  // Holds just the settings that vary with the strength; Smart() supplies the constant rest. The
  // members form four pairs, and in each table row the first of a pair is below the second.
  float start_mag, full_mag, start_ptg, full_ptg, left_ptg, right_ptg, lower_mag, upper_mag;
};

// Indexed by the strength itself, from 0. No column falls on the way down, so a higher strength
// never lowers one of these thresholds. Rows 0 and 1 are equal: those two strengths differ only in
// SMART_FB_EN.
constexpr SmartRow kSmartRows[kMcFallbackStrengths] = {
    {3.0f, 4.0f, 0.01f, 0.02f, 0.01f, 0.03f, 1.0f, 2.0f},   // 0
    {3.0f, 4.0f, 0.01f, 0.02f, 0.01f, 0.03f, 1.0f, 2.0f},   // 1
    {3.0f, 4.0f, 0.02f, 0.04f, 0.01f, 0.03f, 1.0f, 2.0f},   // 2
    {4.0f, 6.0f, 0.02f, 0.04f, 0.01f, 0.03f, 2.0f, 4.0f},   // 3
    {6.0f, 9.0f, 0.02f, 0.04f, 0.01f, 0.03f, 2.0f, 5.0f},   // 4
    {6.0f, 9.0f, 0.05f, 0.1f, 0.03f, 0.06f, 2.0f, 5.0f},    // 5
    {6.0f, 9.0f, 0.1f, 0.2f, 0.05f, 0.2f, 2.0f, 5.0f},      // 6
    {6.0f, 9.0f, 0.15f, 0.3f, 0.05f, 0.2f, 2.0f, 5.0f},     // 7
    {8.0f, 11.0f, 0.15f, 0.3f, 0.05f, 0.2f, 4.0f, 7.0f},    // 8
    {10.0f, 13.0f, 0.15f, 0.3f, 0.05f, 0.2f, 9.0f, 12.0f},  // 9
    {12.0f, 15.0f, 0.25f, 0.3f, 0.15f, 0.3f, 9.0f, 12.0f},  // 10
};

// Strength 4, for example, gives the magnitudes 6 and 9 for START and FULL, and 2 and 5 for LOWER
// and UPPER. The strength indexes the table unchecked, so it must lie in 0..kMcFallbackStrengths -
// 1.
constexpr SmartFallbackConfig Smart(int strength) {
  const SmartRow& row = kSmartRows[strength];
  // Strength 0 gets a full set of thresholds too; just the enable field is 0.
  return {
      .SMART_FB_EN = strength != 0,
      .SMART_FB_EN_TRANSITION_FRAME = 1,
      .SMART_FB_EN_PARTIAL_SMART_FB = 1,
      .SMART_FB_START_INTERP_MV_MAG = row.start_mag,
      .SMART_FB_FULL_INTERP_MV_MAG = row.full_mag,
      .SMART_FB_START_INTERP_MV_PTG = row.start_ptg,
      .SMART_FB_FULL_INTERP_MV_PTG = row.full_ptg,
      .SMART_FB_SCALED_MV_AVG_THRES = 2.0f,
      .SMART_FB_RELIABLE_CHECK_THRESHOLD = 5,
      .SMART_FB_RELIABLE_CHECK_SHIFT_AMOUNT = 2,
      .SMART_FB_LEFT_BOUNDARY_PTG = row.left_ptg,
      .SMART_FB_LEFT_BOUNDARY_MAG = 40.0f,
      .SMART_FB_RIGHT_BOUNDARY_PTG = row.right_ptg,
      .SMART_FB_RIGHT_BOUNDARY_MAG = 40.0f,
      .SMART_FB_LOWER_BOUNDARY_PTG = 1.0f,
      .SMART_FB_LOWER_BOUNDARY_MAG = row.lower_mag,
      .SMART_FB_UPPER_BOUNDARY_PTG = 1.0f,
      .SMART_FB_UPPER_BOUNDARY_MAG = row.upper_mag,
  };
}

// ---- Local fallback by strength ----

// The neighbour counts that end a LocalFallbackConfig, in its order.
constexpr uint8_t LocalFallbackConfig::*kLocalColumns[] = {
    &LocalFallbackConfig::LOCAL_FB_SMALL_OBJ_THR,
    &LocalFallbackConfig::LOCAL_FB_UNRELIABLE_FB_THR,
    &LocalFallbackConfig::LOCAL_FB_SMALL_OBJ_LARGE_MOTION_FB_THR,
    &LocalFallbackConfig::LOCAL_FB_SMALL_OBJ_SMALL_MOTION_FB_THR,
    &LocalFallbackConfig::LOCAL_FB_SMALL_OBJ_SM_UNRELIABLE_FB_THR,
    &LocalFallbackConfig::LOCAL_FB_LARGE_OBJ_LARGE_MOTION_FB_THR,
    &LocalFallbackConfig::LOCAL_FB_LARGE_OBJ_SMALL_MOTION_FB_THR,
    &LocalFallbackConfig::LOCAL_FB_LARGE_OBJ_SM_UNRELIABLE_FB_THR,
    &LocalFallbackConfig::LOCAL_FB_COVER_UNCOVER_THR_HIGH,
    &LocalFallbackConfig::LOCAL_FB_COVER_UNCOVER_THR_LOW,
    &LocalFallbackConfig::LOCAL_FB_OCC_THR,
    &LocalFallbackConfig::LOCAL_FB_COVER_UNCOVER_THR_HIGH_2,
    &LocalFallbackConfig::LOCAL_FB_COVER_UNCOVER_THR_LOW_2,
    &LocalFallbackConfig::LOCAL_FB_OCC_THR_2,
    &LocalFallbackConfig::LOCAL_FB_UNRELIABLE_EXTEND_THR_LM,
    &LocalFallbackConfig::LOCAL_FB_UNRELIABLE_EXTEND_THR_LM_2,
    &LocalFallbackConfig::LOCAL_FB_EXTENSION_THR,
    &LocalFallbackConfig::LOCAL_FB_EXTENSION_THR_LM,
    &LocalFallbackConfig::LOCAL_FB_EXTENSION_THR_2,
    &LocalFallbackConfig::LOCAL_FB_EXTENSION_THR_LM_2,
};

// Strengths 1 to 10.
using LocalRows = uint8_t[kMcFallbackStrengths - 1][std::size(kLocalColumns)];

// clang-format off
constexpr LocalRows kLocalRows = {
    {14, 35, 35, 28, 35, 35, 28, 35, 42, 14, 42, 70, 24, 70, 21, 28,  7, 21, 14, 28},  // 1
    {14, 35, 35, 28, 35, 28, 21, 28, 42, 14, 42, 70, 24, 70, 21, 28,  7, 21, 14, 28},  // 2
    {14, 35, 35, 28, 35, 28, 17, 28, 42, 14, 42, 70, 24, 70, 21, 28,  7, 21, 14, 28},  // 3
    {14, 35, 35, 28, 35, 21, 17, 28, 42, 14, 42, 70, 24, 70, 21, 28,  7, 21, 14, 28},  // 4
    {14, 35, 35, 28, 35, 21, 14, 28, 42, 14, 42, 70, 24, 70, 21, 28,  7, 21, 14, 28},  // 5
    {14, 35, 35, 28, 35, 21,  7, 28, 42, 14, 42, 70, 24, 70, 21, 28,  7, 21, 14, 28},  // 6
    {14, 35, 35, 28, 35, 14,  7, 28, 42, 14, 42, 70, 24, 70, 21, 28,  7, 21, 14, 28},  // 7
    {14, 35, 35, 28, 35, 14,  7, 28, 42, 14, 42, 70, 24, 70, 14, 21,  7, 14, 14, 21},  // 8
    {14, 35, 35, 28, 35, 14,  7, 28, 42, 14, 42, 70, 24, 70,  7, 14,  7, 14, 14, 21},  // 9
    {14, 35, 35, 28, 35, 14,  7, 28, 42, 14, 42, 63, 18, 63,  5,  5,  7,  7, 14, 14},  // 10
};
// Same columns as kLocalRows, but here only the six motion thresholds, the third to the eighth
// column, vary with the strength, and none of them rises. Each SM_UNRELIABLE count is 7 above the
// SMALL_MOTION count to its left, or one column further left of nothing else: strength 2 has 17
// and 24.
constexpr LocalRows kCameraLocalRows = {
    {14, 35, 42, 21, 28, 42, 21, 28, 42, 14, 42, 70, 24, 70, 35, 42,  7, 35, 14, 42},  // 1
    {14, 35, 42, 17, 24, 42, 21, 28, 42, 14, 42, 70, 24, 70, 35, 42,  7, 35, 14, 42},  // 2
    {14, 35, 42, 14, 21, 42, 17, 24, 42, 14, 42, 70, 24, 70, 35, 42,  7, 35, 14, 42},  // 3
    {14, 35, 42, 14, 21, 35, 14, 21, 42, 14, 42, 70, 24, 70, 35, 42,  7, 35, 14, 42},  // 4
    {14, 35, 35, 14, 21, 35, 14, 21, 42, 14, 42, 70, 24, 70, 35, 42,  7, 35, 14, 42},  // 5
    {14, 35, 35, 10, 17, 28, 14, 21, 42, 14, 42, 70, 24, 70, 35, 42,  7, 35, 14, 42},  // 6
    {14, 35, 35,  7, 14, 21, 10, 17, 42, 14, 42, 70, 24, 70, 35, 42,  7, 35, 14, 42},  // 7
    {14, 35, 35,  7, 14, 21,  7, 14, 42, 14, 42, 70, 24, 70, 35, 42,  7, 35, 14, 42},  // 8
    {14, 35, 28,  7, 14, 21,  7, 14, 42, 14, 42, 70, 24, 70, 35, 42,  7, 35, 14, 42},  // 9
    {14, 35, 21,  7, 14, 21,  7, 14, 42, 14, 42, 70, 24, 70, 35, 42,  7, 35, 14, 42},  // 10
};
// clang-format on

constexpr LocalFallbackConfig Local(int strength, bool camera) {
  // Strength 0 gives an all-zero record, so LOCAL_FB_EN_UPDATELFBK is 0 as well. The early return
  // also keeps the index strength - 1 below from becoming -1, as the tables have no row for
  // strength 0.
  if (strength == 0) return {};
  // These values are shared by strengths 1 to 10; only lfb_mv_stats_en depends on the camera flag.
  // The neighbour counts stay 0 until the loop below fills them.
  LocalFallbackConfig local = {
      .LOCAL_FB_EN_UPDATELFBK = 1,
      .lfb_mv_stats_en = camera,
      .LOCAL_FB_FIRST_BIN_MOTION_THR = 0.7f,
      .LOCAL_FB_LFB_EDGE_PTG_SMALL_MOTION_GFB_THR = 0.3f,
      .LOCAL_FB_LFB_EDGE_PTG_LARGE_MOTION_GFB_THR = 0.5f,
      .LOCAL_FB_LFB_FRAME_PTG_SMALL_MOTION_GFB_THR = 0.4f,
      .LOCAL_FB_LFB_FRAME_PTG_LARGE_MOTION_GFB_THR = 0.5f,
      .LOCAL_FB_EDGE_SELF_SAD_THR = 256,
      .lfb_mv_cnt_dev_thr = 20,
      .lfb_mv_cnt_thr = 40,
      .lfb_mv_ptg_dev_thr = 0.05f,
      .lfb_mv_ptg_dev_gfb_thr = 0.1f,
      .lfb_mv_ptg_thr = 0.1f,
      .lfb_mv_ptg_gfb_thr = 0.15f,
  };
  const auto& row = (camera ? kCameraLocalRows : kLocalRows)[strength - 1];
  // Column i goes to the field that kLocalColumns[i] points to, so the order of that list and of
  // the table columns must change together. At strength 4 without camera, i = 5 stores 21 in
  // LOCAL_FB_LARGE_OBJ_LARGE_MOTION_FB_THR.
  for (size_t i = 0; i < std::size(row); ++i) local.*kLocalColumns[i] = row[i];
  return local;
}

// The smart and local tables are indexed by fallback strength, the records by a running number
// from which the McConfig strength is derived; the two kinds of strength have separate ranges.
constexpr McConfigTuning BuiltInTuning() {
  McConfigTuning store{};
  for (int strength = 0; strength < kMcFallbackStrengths; ++strength) {
    store.smart[strength] = Smart(strength);
    store.local[strength] = Local(strength, false);
    store.camera_local[strength] = Local(strength, true);
  }
  // Record i gets the preset of strength i % kMcStrengths, so the presets repeat in groups of
  // kMcStrengths neighbouring records. This loop has to come second, because it copies smart[4]
  // and local[5] from the tables filled above.
  for (size_t i = 0; i < std::size(store.record); ++i) {
    store.record[i] = Preset(i % kMcStrengths);
    // Never drawn, but they make each stored record a usable one.
    store.record[i].smart = store.smart[4];
    // Taken from the plain table, not from the camera one, for all records.
    store.record[i].local = store.local[5];
  }
  return store;
}

}  // namespace

// A constexpr variable at namespace scope is normally private to its file. The extern declaration
// in the included header is what gives this one external linkage; without that include, users of
// the name would fail to link.
constexpr McConfigTuning kBuiltInTuning = BuiltInTuning();

}  // namespace zod::algo
