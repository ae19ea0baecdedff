// What post-processing makes of the analysis: which pairs it skips, and the metadata that it publishes.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "algo/mv_post_proc/rig.h"
#include "algo/scripted_analysis/script.h"
#include "support/log_capture.h"

namespace test::post_proc {
namespace {

using testing::Each;
using testing::ElementsAre;
using zod::algo::GlobalFallbackType;
using Scene = Script::Scene;

constexpr Form kThreeForms[] = {kReference, kSequential, kSixWorkers};
constexpr zod::algo::GlobalFallbackResult kCut = {GlobalFallbackType::kSceneChange, 0};

enum class Fate { kInterpolated, kRefinedAndSkipped, kSkipped };

// A nonzero entry in level 0 shows that refinement ran, and skip that nothing is to be
// interpolated. Unrefined but not skipped has no Fate and fails the test.
Fate FateOf(const Rig& rig) {
  const bool refined = rig.out.info.arrays.level[0].at<uint16_t>(8, 16) != 0;
  EXPECT_TRUE(refined || rig.out.skip);
  return !rig.out.skip ? Fate::kInterpolated : refined ? Fate::kRefinedAndSkipped : Fate::kSkipped;
}

struct Pair {
  // What the script will measure, out of 64; 48 can leave a fallback of 16.
  uint32_t interp_factor;
  zod::algo::GlobalFallbackResult global;
  // Expected:
  Fate fate;
  uint32_t gfb_factor;
  int classifier_runs = 0;  // so far
};

// Pairs are processed in order. A classifier run takes one entry from scenes, and once they are
// used up the answer is kSame.
struct Story {
  const char* name;
  bool scene_fallback;
  bool repeat_transition;
  std::deque<Scene> scenes;
  std::vector<Pair> pairs;
  std::vector<bool> fresh_history;  // at each pair that was refined
};

// clang-format off
const Story kStories[] = {
    {"TheFirstMotionAfterStillPairsIsRepeatedToo", false, true, {},
     {{0, {}, Fate::kSkipped, 0}, {0, {}, Fate::kSkipped, 0}, {64, {}, Fate::kRefinedAndSkipped, 64},
      {64, {}, Fate::kInterpolated, 0}, {48, {}, Fate::kInterpolated, 16}, {0, {}, Fate::kSkipped, 16}},
     {false, false, false}},
    {"UnlessThatIsSwitchedOff", false, false, {},
     {{0, {}, Fate::kSkipped, 0}, {64, {}, Fate::kInterpolated, 0}},
     {false}},
    {"TheSceneFallbackTakesTheTransitionAndLooksAgain", true, true, {},
     {{0, {}, Fate::kSkipped, 0, 1}, {64, {}, Fate::kInterpolated, 64, 2}, {64, {}, Fate::kInterpolated, 0, 2}},
     {false, false}},
    {"ASceneChangeIsCountedOutAndThenFallsBackUntilACut", true, true, {Scene::kChange},
     {{64, {}, Fate::kSkipped, 0, 1}, {64, {}, Fate::kSkipped, 0, 1}, {64, {}, Fate::kSkipped, 0, 2},
      {64, {}, Fate::kInterpolated, 64, 2}, {64, {}, Fate::kInterpolated, 64, 2},
      {64, kCut, Fate::kInterpolated, 64, 3}, {64, {}, Fate::kInterpolated, 0, 3}},
     {true, false, false, false}},
    {"ACutIsPutToTheClassifier", true, true, {Scene::kSame, Scene::kChange},
     {{64, {}, Fate::kInterpolated, 0, 1}, {64, kCut, Fate::kInterpolated, 64, 2}, {64, {}, Fate::kSkipped, 64, 2}},
     {false, false}},
    {"UnlessThatHasJustRun", true, true, {},
     {{64, kCut, Fate::kInterpolated, 64, 1}, {64, {}, Fate::kInterpolated, 0, 1}},
     {false, false}},
};
// clang-format on

class Gate : public testing::TestWithParam<Story> {};
// gtest builds test names from these strings, so they must be unique and hold only letters, digits
// and underscores.
INSTANTIATE_TEST_SUITE_P(, Gate, testing::ValuesIn(kStories), [](const auto& info) { return info.param.name; });

// In the first story two still pairs are skipped, and the first motion is refined but skipped with
// factor 64. Interpolation then starts with 64 - 64 = 0, and 48 gives 16, which stays in the
// output when the last pair is skipped. In the scene-change story three pairs are skipped, with
// classifier runs on the first and third; the next two interpolate with factor 64 until a cut
// brings a third run, after which the factor drops to 0.
TEST_P(Gate, InEveryFormAndAgainInANewSequence) {
  const Story& story = GetParam();
  for (const Form& form : kThreeForms) {
    Script script;
    Rig rig({.form = form, .me = true}, GatedConfig(story.scene_fallback));
    rig.config.smart.SMART_FB_EN_TRANSITION_FRAME = story.repeat_transition;
    // The same rig plays the story twice; setting frame_seq_no to 0 must be enough to clear what
    // the first round left behind.
    for (int sequence = 0; sequence < 2; ++sequence) {
      rig.in.frame_seq_no = script.classifier.runs = 0;
      // Copied anew, since classifier runs pop entries off the script's queue.
      script.scenes = story.scenes;
      script.fresh_history.clear();
      for (const Pair& pair : story.pairs) {
        SCOPED_TRACE(testing::Message() << form.name << ", sequence " << sequence << ", pair " << rig.in.frame_seq_no);
        script.interp_factor = pair.interp_factor;
        script.global = pair.global;
        ASSERT_EQ(rig.Process(), ZOX_OK);
        EXPECT_EQ(FateOf(rig), pair.fate);
        EXPECT_EQ(rig.out.gfb_factor, pair.gfb_factor);
        EXPECT_EQ(script.classifier.runs, pair.classifier_runs);
      }
      EXPECT_EQ(script.fresh_history, story.fresh_history) << form.name;
    }
  }
}

// An interp_factor of 0 would get the pair skipped, but with full search on it is not even
// measured, so the pair is interpolated.
TEST(SmartFallback, DoesNotJudgeVectorsThatFullSearchHasYetToFind) {
  Script script;
  script.interp_factor = 0;
  Rig rig({.me = true, .full_search = true}, GatedConfig(false));
  ASSERT_EQ(rig.Process(), ZOX_OK);
  EXPECT_EQ(FateOf(rig), Fate::kInterpolated);
  EXPECT_EQ(script.measurements, 0);
}

// The factor becomes 64 only if scrolling is seen and SCROLL_FB_EN is set; otherwise 20 stays. The
// local fallback must receive the same value, so the override has to come before its call.
TEST(Scrolling, OverrulesTheGlobalFallbackBeforeTheLocalOneSeesIt) {
  for (const Form& form : kThreeForms) {
    Script script;
    script.global = {GlobalFallbackType::kMotion, 20};
    Rig rig({.form = form}, GatedConfig(false));
    for (const auto& [scrolls, enabled, factor] : {std::tuple(true, true, 64), {true, false, 20}, {false, true, 20}}) {
      script.scrolls = scrolls;
      rig.config.fallback.SCROLL_FB_EN = enabled;
      ASSERT_EQ(rig.Process(), ZOX_OK);
      EXPECT_EQ(rig.Output().metadata[0], factor);
      EXPECT_EQ(script.local_factor, factor);
    }
  }
}

TEST(Metadata, EachResultHasItsWord) {
  Script script;
  script.global.factor = 9;
  script.picture = {44, 83, 0, 255};
  Rig rig({}, GatedConfig(false));
  rig.config.border.BLACK_BORDER_DETECT_EN = rig.config.local.LOCAL_FB_EN_UPDATELFBK = 1;
  rig.FillVectors({-21, -13}, {20, 12});
  ASSERT_EQ(rig.Process(), ZOX_OK);
  // 512 is the number of forward vectors, which the scripted analysis returns as the edge count,
  // and the four words after it are the first vectors taken as means. The picture bounds 44, 83,
  // 0, 255 come back near the end as 5, 10, 0, 31: divided by 8 and rounded down.
  EXPECT_THAT(rig.Output().metadata, ElementsAre(9, 1, 512, -21, -13, 20, 12, 0, 1,  //
                                                 44, 83, 0, 255, 8, 119, 0, 255, 5, 10, 0, 31, 1));
}

TEST(Classifier, HasScratchOfItsOwnSeesTheNextFrameAndEndsWithTheModule) {
  Script script;
  const Script::Classifier& classifier = script.classifier;
  {
    Rig rig({.width = 640, .height = 360, .me = true, .engine = true}, GatedConfig(true));
    ASSERT_EQ(rig.Process(), ZOX_OK);
    ASSERT_EQ(classifier.scratch_size, 640u * 360);
    // Configuration filled the scratch with 0xEE, so an intact pattern after a whole pair shows
    // that no other step wrote there.
    EXPECT_THAT(std::vector(classifier.scratch, classifier.scratch + classifier.scratch_size), Each(0xEE));
    EXPECT_EQ(classifier.frame, rig.frames[NEXT].buf()->luma);
    // Luma takes one byte per pixel and 4:2:0 chroma half as much: 230400 * 3 / 2 = 345600.
    EXPECT_EQ(classifier.frame_size, 640u * 360 * 3 / 2);
    EXPECT_EQ(rig.Configure(UsecaseOf({.width = 1920, .height = 1920})), ZOX_OK);
    // Configuring again must not leave a second handle open.
    EXPECT_EQ(classifier.open, 1);
  }
  EXPECT_EQ(classifier.open, 0);
}

TEST(Classifier, AFailedRunIsNoSceneChangeButAFailedSetUpFailsTheConfiguration) {
  Script script;
  // Used up by the one pair below, which counts as having no scene change.
  script.scenes = {Scene::kFailure};
  Rig rig({}, GatedConfig(true));
  LogCapture log;
  ASSERT_EQ(rig.Process(), ZOX_OK);
  EXPECT_EQ(FateOf(rig), Fate::kInterpolated);
  EXPECT_TRUE(log.Contains("RunSceneClassification: Error executing scene detect network\n"));

  // Unlike a failed run, this failure reaches the caller, and Process then fails as well.
  script.classifier_config_status = ZOX_FAILED;
  EXPECT_EQ(rig.Configure(rig.usecase), ZOX_FAILED);
  EXPECT_EQ(rig.Process(), ZOX_FAILED);
}

}  // namespace
}  // namespace test::post_proc
