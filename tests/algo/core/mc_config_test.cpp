/*
 * Checks the configuration record that a few selectors and feature flags produce, by comparing
 * single fields with literal values. Built fills a zeroed record directly, while Draw in the
 * fixture sends the same selectors through a tuning store that a test may have edited first. A
 * refused call is checked by filling the target with a marker byte and finding it intact
 * afterwards.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>

#include "zod_mc_config.h"

namespace {

McConfig Built(McConfigParams params) {
  McConfig config{};
  EXPECT_EQ(zod_mc_config_setup(&config, params), 0);
  return config;
}

// Looks at the storage rather than the fields, so padding counts too and a field added later is
// covered without a change here.
template <class Record>
bool AllBytesAre(const Record& record, uint8_t value) {
  const auto* bytes = reinterpret_cast<const uint8_t*>(&record);
  return std::all_of(bytes, bytes + sizeof(Record), [value](uint8_t byte) { return byte == value; });
}

TEST(McConfigBuild, BlendTables) {
  const BlendConfig blend = Built({0, 2}).blend;
  EXPECT_EQ(blend.blend_wgt_table[5][0], 62);
  EXPECT_EQ(blend.blend_wgt_table[10][0], 64);
  EXPECT_EQ(blend.blend_wgt_table[4][9], 2);
  EXPECT_EQ(blend.blend_wgt_table[3][9], 0);
  // The weight is the first index's share of the sum of both, in 64ths: 64 * 3 / (3 + 1) is 48,
  // and with the indices swapped it is 16.
  EXPECT_EQ(blend.blend_norm_table[3][1], 48);
  EXPECT_EQ(blend.blend_norm_table[1][3], 16);
  EXPECT_EQ(blend.blend_norm_table[16][0], 64);
  EXPECT_EQ(blend.blend_norm_table[0][7], 0);
  // The factor is 64 * index / 40, rounded down and capped at 64: 13 gives 20.8 and so 20, 39
  // gives 62, and 49 would give 78.
  EXPECT_EQ(blend.fbk_local_factor_lut[13], 20);
  EXPECT_EQ(blend.fbk_local_factor_lut[39], 62);
  EXPECT_EQ(blend.fbk_local_factor_lut[49], 64);
}

TEST(McConfigBuild, APresetWithTheGamingFeatures) {
  const McConfig config = Built({0, 0, 7, 3, kMcFeatureMvrNoOverlap});
  EXPECT_EQ(config.fallback.FBK_SAD_THR_UNREL_OFFSET, 50);
  EXPECT_EQ(config.fallback.FBK_LOW_SAD_THR, 512);
  EXPECT_EQ(config.fallback.FBK_OSR_LAST_BIN_THR, 32000);
  EXPECT_EQ(config.local.LOCAL_FB_EN_UPDATELFBK, 1);
  EXPECT_EQ(config.local.LOCAL_FB_LFB_EDGE_PTG_SMALL_MOTION_GFB_THR, 0.1f);
  EXPECT_EQ(config.local.LOCAL_FB_LFB_EDGE_PTG_LARGE_MOTION_GFB_THR, 0.4f);
  EXPECT_EQ(config.local.LOCAL_FB_LARGE_OBJ_LARGE_MOTION_FB_THR, 28);
  EXPECT_EQ(config.local.LOCAL_FB_LARGE_OBJ_SMALL_MOTION_FB_THR, 17);
  EXPECT_EQ(config.ref32.BORDER_FIXED_COST, 3000);
  EXPECT_EQ(config.ref8.BLK_STRIDE, 8);
  EXPECT_EQ(config.ref8.EN_MVR_FULLRES_NO_OVERLAP, 1);
  EXPECT_EQ(config.occlusion.OCCLU_L1_NORM_SCALE, 14);
  EXPECT_EQ(config.smart.SMART_FB_EN_TRANSITION_FRAME, 0);
  EXPECT_EQ(config.smart.SMART_FB_START_INTERP_MV_MAG, 6.0f);
  EXPECT_EQ(config.interp.osd_best_sad_min, 128);
  EXPECT_EQ(config.interp.osd_clear_margin, 768);
}

TEST(McConfigBuild, CameraContent) {
  const McConfig config = Built({1, 2, 6, 10, kMcFeatureCamera});
  EXPECT_EQ(config.border.BLACK_BORDER_DETECT_EN, 0);
  EXPECT_EQ(config.local.LOCAL_FB_EN_UPDATELFBK, 1);
  EXPECT_EQ(config.local.lfb_mv_stats_en, 1);
  EXPECT_EQ(config.local.LOCAL_FB_LFB_EDGE_PTG_SMALL_MOTION_GFB_THR, 0.15f);
  EXPECT_EQ(config.local.lfb_mv_cnt_dev_thr, 10);
  EXPECT_EQ(config.local.LOCAL_FB_LARGE_OBJ_SMALL_MOTION_FB_THR, 7);
  EXPECT_EQ(config.smart.SMART_FB_EN, 0);
  EXPECT_EQ(config.smart.SMART_FB_START_INTERP_MV_MAG, 3.0f);
  EXPECT_EQ(config.interp.grad_filter_mode, 0);
  EXPECT_EQ(config.interp.osd_en, 0);
  EXPECT_EQ(config.interp.MV2X_DIFF_THR, 4);
}

// The fourth selector at zero must clear the whole local record, although the same content at
// strength 10 switches some of its fields on.
TEST(McConfigBuild, LocalStrengthZeroIsOffForCameraContentToo) {
  EXPECT_TRUE(AllBytesAre(Built({1, 2, 4, 0, kMcFeatureCamera}).local, 0));
}

TEST(McConfigBuild, DependentFlagsCountOnlyWithTheirFeature) {
  EXPECT_EQ(Built({0, 2, 4, 5, kMcFeatureGamingScaleMode}).local.LOCAL_FB_EN_UPDATELFBK, 1);
  // Either flag alone leaves this field at 1, as the line before and the preset test above show;
  // together they clear it.
  EXPECT_EQ(Built({0, 2, 4, 5, kMcFeatureGamingScaleMode | kMcFeatureMvrNoOverlap}).local.LOCAL_FB_EN_UPDATELFBK, 0);
  EXPECT_EQ(Built({0, 2, 4, 5, kMcFeatureCamera | kMcFeatureCameraGfbOff}).local.lfb_mv_stats_en, 0);
}

TEST(McConfigBuild, RefusesASelectionOutOfRange) {
  McConfig config;
  std::memset(&config, 0xA5, sizeof(config));
  for (const McConfigParams& params : {McConfigParams{2, 0}, {1, 4}, {0, 0, 11, 0}, {0, 0, 0, 11}}) {
    EXPECT_EQ(zod_mc_config_setup(&config, params), -1);
  }
  EXPECT_EQ(zod_mc_config_tuning_get_mc_config(nullptr, &config, {}), -1);
  EXPECT_EQ(zod_mc_config_setup(nullptr, {}), -1);
  EXPECT_TRUE(AllBytesAre(config, 0xA5));
  // Three records belong to each value of the first selector, so {1, 2} is 1 * 3 + 2. A second
  // selector of 3 has no record of its own.
  EXPECT_EQ(zod_mc_config_tuning_get_index({1, 2}), 5);
  EXPECT_EQ(zod_mc_config_tuning_get_index({0, 3}), -1);
  EXPECT_EQ(zod_mc_config_tuning_get_index({2, 0}), -1);
}

class McConfigStore : public testing::Test {
 protected:
  McConfigStore() { zod_mc_config_tuning_init(&store_); }

  McConfig Draw(McConfigParams params) {
    McConfig config{};
    EXPECT_EQ(zod_mc_config_tuning_get_mc_config(&store_, &config, params), 0);
    return config;
  }

  McConfigTuning store_;
};

TEST_F(McConfigStore, ForcedInterpolationIsTheTunedDefaultsWithoutFallbacks) {
  // Record 5 is that of {1, 2}; the forced strength has none and draws on this one. The counter of
  // 77 proves the origin, while the switch set here must still come out as 0.
  store_.record[5].interp.SCENE_FB_EN = 1;
  store_.record[5].interp.SCENE_FB_FRAME_COUNTER = 77;
  const McConfig config = Draw({1, kMcStrengthForced, 5, 5, kMcFeatureMvrNoOverlap});
  EXPECT_EQ(config.interp.SCENE_FB_FRAME_COUNTER, 77);
  EXPECT_EQ(config.interp.SCENE_FB_EN, 0);
  EXPECT_EQ(config.fallback.EN_GFB, 0);
  EXPECT_EQ(config.smart.SMART_FB_EN, 0);
  EXPECT_EQ(config.fallback.SCROLL_FB_EN, 1);
}

TEST_F(McConfigStore, ATunedRowShowsOnlyAtItsStrengthAndNeverForCameraContent) {
  store_.smart[7].SMART_FB_START_INTERP_MV_MAG = 6.5f;
  store_.local[7].LOCAL_FB_OCC_THR = 1;
  for (uint16_t strength = 0; strength < kMcFallbackStrengths; ++strength) {
    for (const uint32_t flags : {0u, kMcFeatureCamera}) {
      const McConfig config = Draw({0, 1, strength, strength, flags});
      // Comparing each equality with this flag checks both directions at once: the edited values
      // must appear at strength 7 without flags and be absent in the other combinations.
      const bool tuned = strength == 7 && flags == 0;
      EXPECT_EQ(config.smart.SMART_FB_START_INTERP_MV_MAG == 6.5f, tuned);
      EXPECT_EQ(config.local.LOCAL_FB_OCC_THR == 1, tuned);
    }
  }
}

}  // namespace
