// The smart and the scene fallback. What the measurements would have left behind is put into the context.
#include "algo/mv_post_proc/gate.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "algo/mv_post_proc/rig.h"

namespace test::post_proc {
namespace {

using namespace zod::algo::mv_post_proc::impl;
using zod::algo::GlobalFallbackType;

// One pair of clear motion has been through.
void StartMoving(Rig& rig) {
  // A failed ASSERT leaves only this helper, so the calling test runs on after it. The pair must
  // come out unskipped, or later expectations would start from another state.
  rig.ShowPan({20, 0});
  ASSERT_EQ(rig.Process(), ZOX_OK);
  ASSERT_EQ(rig.out.skip, 0u);
}

// One info word stands in for the whole grid: nonzero is read as refined, zero as not refined.
bool WasRefined(const Rig& rig) { return rig.out.info.arrays.level[0].at<uint16_t>(8, 16) != 0; }

TEST(SmartFallback, TheTransition) {
  const struct {
    const char* name;
    bool repeat_transition;
    bool scene_fallback;
    uint32_t skip;
    uint32_t sf_factor;
  } cases[] = {{"is refined and skipped", true, false, 1, 0},
               {"is left to the scene fallback", true, true, 0, 0},
               {"is an ordinary pair", false, false, 0, 64}};
  for (const Form& form : kForms) {
    for (const auto& c : cases) {
      SCOPED_TRACE(std::string(form.name) + ": " + c.name);
      Rig rig({.form = form, .me = true}, GatedConfig(c.scene_fallback));
      rig.config.smart.SMART_FB_EN_TRANSITION_FRAME = c.repeat_transition;
      StartMoving(rig);
      // Makes the pair before look as if it had smart factor 0. This pair's own motion asks for
      // 64, as the third case shows, so the step from 0 is what forms the transition.
      rig.ctx().sf_prev_factor = 0;
      rig.ShowPan({20, 0});
      ASSERT_EQ(rig.Process(), ZOX_OK);
      EXPECT_EQ(rig.out.skip, c.skip);
      EXPECT_EQ(rig.ctx().sf_factor, c.sf_factor);
      // Holds for the skipped case too: a transition sets skip but is still refined and its
      // vectors published, unlike the pairs skipped after a scene change.
      EXPECT_TRUE(WasRefined(rig));
      EXPECT_THAT(rig.Output().mv32[FW], testing::Each(mv_t_{20, 0}));
      if (c.scene_fallback) {
        EXPECT_EQ(rig.out.gfb_factor, 64u);
      }

      // The same frames once more, with nothing reset: the transition lasts for one pair, and the
      // global factor drops back to 0.
      ASSERT_EQ(rig.Process(), ZOX_OK);
      EXPECT_EQ(rig.out.skip, 0u);
      EXPECT_EQ(rig.out.gfb_factor, 0u);
    }
  }
}

TEST(SceneFallback, SkipsPairsAfterASceneChangeAndThenAsksForAFreshHistory) {
  for (const Form& form : kForms) {
    SCOPED_TRACE(form.name);
    Rig rig({.form = form}, GatedConfig(true));
    StartMoving(rig);
    zod_mv_post_proc_ctx_t& c = rig.ctx();
    c.scene_change = true;
    c.scene_fb_frame_counter = 1;
    // The counter was set to 1 by hand, so kSceneFrames - 1 pairs are left to be skipped.
    for (int counted = 1; counted < kSceneFrames; ++counted) {
      ASSERT_EQ(rig.Process(), ZOX_OK);
      EXPECT_EQ(rig.out.skip, 1u);
      EXPECT_FALSE(WasRefined(rig));
    }
    // The classifier has seen no further change. Its request for a fresh history waits for the global fallback.
    for (const bool global_fallback : {false, true}) {
      // Checked twice: after the skipped pairs, and after a pair with the global fallback off,
      // which must not use up the request.
      EXPECT_TRUE(c.scene_gfb_reset);
      rig.config.fallback.EN_GFB = global_fallback;
      ASSERT_EQ(rig.Process(), ZOX_OK);
      EXPECT_EQ(rig.out.skip, 0u);
    }
    EXPECT_FALSE(c.scene_gfb_reset);
    EXPECT_EQ(rig.out.gfb_factor, 0u);
  }
}

TEST(SceneFallback, CannotSkipWithoutTheSmartFallback) {
  Rig rig({}, GatedConfig(true));
  rig.config.smart.SMART_FB_EN = 0;
  StartMoving(rig);
  rig.ctx().scene_change = true;
  ASSERT_EQ(rig.Process(), ZOX_OK);
  EXPECT_EQ(rig.out.skip, 0u);
  EXPECT_TRUE(WasRefined(rig));
}

TEST(SceneFallback, ACutArmsTheClassifierUnlessItHasJustRun) {
  const McConfig config = GatedConfig(true);
  for (const bool just_ran : {false, true}) {
    zod_mv_post_proc_ctx_t c = {.mc_config = &config};
    c.gfb.type = GlobalFallbackType::kSceneChange;
    c.scene_fb_active = true;
    c.scene_classified_now = just_ran;
    PostSceneFallback(c);
    // The factor starts at zero here and becomes 64 in both rounds; only the arming depends on
    // just_ran.
    EXPECT_EQ(c.gfb.factor, 64);
    EXPECT_FALSE(c.scene_fb_active);
    EXPECT_EQ(c.scene_classify_armed, !just_ran);
  }
}

}  // namespace
}  // namespace test::post_proc
