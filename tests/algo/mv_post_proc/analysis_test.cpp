// What post-processing makes of the analysis: which pairs it skips, and the metadata that it publishes.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "algo/mv_post_proc/rig.h"
#include "support/fake_classifier.h"
#include "support/log_capture.h"

namespace test::post_proc {
namespace {

using testing::Each;
using testing::ElementsAre;

// Follows pairs of frames through post-processing and checks the decisions taken on the way: skip,
// interpolate, or fall back globally, and what is published as metadata. The stories are tables of
// successive pairs, since a decision depends on the pairs before it and on the answers of a fake
// scene classifier. Load prepares a pair, Process runs it, and FateOf reads the outcome from the
// output. The remaining tests take single rules: full search, scrolling, mean vectors, black
// borders and the classifier's lifetime.
constexpr Form kThreeForms[] = {kReference, kSequential, kSixWorkers};
constexpr auto kSame = FakeClassifier::kSame;
constexpr auto kChange = FakeClassifier::kChange;

enum class Fate { kInterpolated, kRefinedAndSkipped, kSkipped };

Fate FateOf(const Rig& rig) {
  // Tells whether refinement ran by a nonzero info word in a block near the middle of the 32 by 16
  // grid.
  const bool refined = rig.out.info.arrays.level[0].at<uint16_t>(8, 16) != 0;
  // A pair that was not refined has nothing to interpolate from, so it must be marked as skipped.
  EXPECT_TRUE(refined || rig.out.skip);
  return !rig.out.skip ? Fate::kInterpolated : refined ? Fate::kRefinedAndSkipped : Fate::kSkipped;
}

enum Content { kStill, kMoving, kPartlyMoving, kCut };

// For these contents: the share of moving blocks alone decides the smart factor, and poor matches alone a cut.
McConfig StoryConfig(bool scene_fallback) {
  McConfig config = GatedConfig(scene_fallback);
  // Each boundary gets the same percentage as the interpolation threshold it is paired with.
  config.smart.SMART_FB_LEFT_BOUNDARY_PTG = config.smart.SMART_FB_START_INTERP_MV_PTG;
  config.smart.SMART_FB_RIGHT_BOUNDARY_PTG = config.smart.SMART_FB_FULL_INTERP_MV_PTG;
  config.ref8.EN_REF = 1;
  config.fallback.FBK_UNREL_RATIO_THR = -1;
  return config;
}

void Load(Rig& rig, Content content) {
  // A cut has the vectors of a moving pair, so the pictures are what distinguishes the two.
  const int8_t speed = content == kMoving || content == kCut ? 20 : 0;
  rig.FillVectors({static_cast<int8_t>(-speed), 0}, {speed, 0});
  // Moves 45 of the 512 blocks, rows 0 to 4 and columns 8 to 16. That share lies between still and
  // fully moving and gives the factor 16 in the first story.
  for (int i = 0; content == kPartlyMoving && i < 45; ++i) {
    rig.vectors[BW].at<mv_t_>(i / 9, 8 + i % 9) = {-20, 0};
    rig.vectors[FW].at<mv_t_>(i / 9, 8 + i % 9) = {20, 0};
  }
  // Continues from the last frame shown, so consecutive pairs form one sequence. Without a cut
  // both frames have the same grey; a cut sets them 128 levels apart.
  const uint8_t grey = rig.frames[NEXT].luma(0, 0);
  rig.Show(Picture::Blank(256, 128, grey), Picture::Blank(256, 128, content == kCut ? grey + 128 : grey));
}

struct Pair {
  Content content;
  // Expected:
  Fate fate;
  // From 0, no fallback, to 64, a full one.
  uint32_t gfb_factor;
  int classifier_runs = 0;     // so far
  bool fresh_history = false;  // of the global fallback; the first pair always has one
};

struct Story {
  const char* name;
  bool scene_fallback;
  bool repeat_transition;
  std::deque<FakeClassifier::Answer> answers;
  // For example, a scene change at the first pair skips three pairs. The classifier runs again on
  // the third and reports no change, the fourth is interpolated with factor 64 and a fresh
  // history, and the fifth is back at 0. A later cut gives 64 again and costs a third run.
  std::vector<Pair> pairs;
};

// clang-format off
const Story kStories[] = {
    {"TheFirstMotionAfterStillPairsIsRepeatedToo", false, true, {},
     {{kStill, Fate::kSkipped, 0}, {kMoving, Fate::kRefinedAndSkipped, 64}, {kMoving, Fate::kInterpolated, 0},
      {kPartlyMoving, Fate::kInterpolated, 16}, {kStill, Fate::kSkipped, 16}}},
    {"UnlessThatIsSwitchedOff", false, false, {},
     {{kStill, Fate::kSkipped, 0}, {kMoving, Fate::kInterpolated, 0}}},
    {"TheSceneFallbackTakesTheTransitionAndLooksAgain", true, true, {},
     {{kStill, Fate::kSkipped, 0, 1}, {kMoving, Fate::kInterpolated, 64, 2}, {kMoving, Fate::kInterpolated, 0, 2}}},
    {"ASceneChangeIsCountedOutAndThenFallsBackOnce", true, true, {kChange},
     {{kMoving, Fate::kSkipped, 0, 1}, {kMoving, Fate::kSkipped, 0, 1}, {kMoving, Fate::kSkipped, 0, 2},
      {kMoving, Fate::kInterpolated, 64, 2, true}, {kMoving, Fate::kInterpolated, 0, 2},
      {kCut, Fate::kInterpolated, 64, 3}, {kMoving, Fate::kInterpolated, 0, 3}}},
    {"ASequenceMayEndBeforeThat", true, true, {kChange},
     {{kMoving, Fate::kSkipped, 0, 1}, {kMoving, Fate::kSkipped, 0, 1}, {kMoving, Fate::kSkipped, 0, 2}}},
    {"ACutIsPutToTheClassifier", true, true, {kSame, kChange},
     {{kMoving, Fate::kInterpolated, 0, 1}, {kCut, Fate::kInterpolated, 64, 2}, {kMoving, Fate::kSkipped, 64, 2}}},
    {"UnlessThatHasJustRun", true, true, {},
     {{kCut, Fate::kInterpolated, 64, 1}, {kMoving, Fate::kInterpolated, 0, 1}}},
};
// clang-format on

class Gate : public testing::TestWithParam<Story> {};
// The story's name becomes part of the test's name, so it must be unique and free of spaces.
INSTANTIATE_TEST_SUITE_P(, Gate, testing::ValuesIn(kStories), [](const auto& info) { return info.param.name; });

TEST_P(Gate, InEveryFormAndAgainInANewSequence) {
  const Story& story = GetParam();
  for (const Form& form : kThreeForms) {
    FakeClassifier classifier;
    Rig rig({.form = form}, StoryConfig(story.scene_fallback));
    rig.config.smart.SMART_FB_EN_TRANSITION_FRAME = story.repeat_transition;
    // A probe into the module's state. It is set to 1 before each pair and reads 0 afterwards if
    // the global fallback has restarted its history.
    int32_t& kept_until_restart = rig.ctx().gfb_state.motion_counter;
    for (int sequence = 0; sequence < 2; ++sequence) {
      // Sequence number 0 starts a new sequence on the same rig. The second round must repeat the
      // first exactly, so state left over from the first would show.
      rig.in.frame_seq_no = classifier.runs = 0;
      // Refilled for each round, since the runs use up the queue.
      classifier.answers = story.answers;
      for (const Pair& pair : story.pairs) {
        SCOPED_TRACE(testing::Message() << form.name << ", sequence " << sequence << ", pair " << rig.in.frame_seq_no);
        Load(rig, pair.content);
        kept_until_restart = 1;
        ASSERT_EQ(rig.Process(), ZOX_OK);
        EXPECT_EQ(FateOf(rig), pair.fate);
        EXPECT_EQ(rig.out.gfb_factor, pair.gfb_factor);
        EXPECT_EQ(classifier.runs, pair.classifier_runs);
        // The number has advanced by now, so 1 means that the sequence's first pair was just
        // processed.
        EXPECT_EQ(kept_until_restart == 0, pair.fresh_history || rig.in.frame_seq_no == 1);
      }
    }
    // A third sequence of one moving pair. The transition rule would give it 64 if a still pair
    // from the story were remembered.
    rig.in.frame_seq_no = 0;
    Load(rig, kMoving);
    ASSERT_EQ(rig.Process(), ZOX_OK);
    EXPECT_EQ(rig.out.gfb_factor, 0u) << "nothing is left of the story";
  }
}

TEST(SmartFallback, DoesNotJudgeVectorsThatFullSearchHasYetToFind) {
  Rig rig({.me = true, .full_search = true}, GatedConfig(false));
  // A pair without motion gets skipped, so a verdict before the search has found this pan could
  // wrongly skip it.
  rig.ShowPan({8, 0});
  ASSERT_EQ(rig.Process(), ZOX_OK);
  EXPECT_EQ(FateOf(rig), Fate::kInterpolated);
}

TEST(Scrolling, OverrulesTheGlobalFallbackBeforeTheLocalOneSeesIt) {
  for (const Form& form : kThreeForms) {
    Rig rig({.form = form});
    rig.config.fallback.EN_FB = 1;
    rig.config.fallback.FBK_LFB_THR_MIN = 0;  // under a full fallback every block is marked
    for (const auto& [sidebars, enabled, factor] : {std::tuple(true, true, 64u), {true, false, 0}, {false, true, 0}}) {
      // Written anew in each round, because the sidebars of the previous one have zeroed two
      // columns.
      rig.FillVectors({0, -6}, {0, 6});
      for (int i = 0; sidebars && i < 2 * 16; ++i) {
        // Clears columns 0 and 31 in all 16 rows: i = 3 gives row 1, column 31. Still sidebars
        // next to moving content are what the scroll rule looks for.
        for (const uint32_t direction : {BW, FW}) rig.vectors[direction].at<mv_t_>(i / 2, i % 2 * 31) = {};
      }
      rig.config.fallback.SCROLL_FB_EN = enabled;
      ASSERT_EQ(rig.Process(), ZOX_OK);
      EXPECT_EQ(rig.out.gfb_factor, factor);
      // The mark in the first block shows that the local fallback already worked with the
      // overruled factor.
      EXPECT_EQ((rig.Output().info[0] & zod::algo::kInfoLocalFallback) != 0, factor == 64);
    }
  }
}

// Counted from 0.
std::vector<int32_t> MetadataWords(const Rig& rig, int first, int last) {
  const Metadata words = rig.Output().metadata;
  // `last` is included, hence the one added.
  return {words.begin() + first, words.begin() + last + 1};
}

TEST(Metadata, TheMeanVectorsAndTheTextureAreThoseOfTheGrid) {
  for (const Form& form : kForms) {
    Rig rig({.form = form});
    // Borrows the local fallback settings of the camera setup and puts them into an otherwise bare
    // configuration.
    Must(zod_mc_config_setup(&rig.config, {.local_fb_strength = 5, .feature_flags = kMcFeatureCamera}));
    const LocalFallbackConfig camera = rig.config.local;
    rig.config = BareConfig();
    rig.config.local = camera;
    rig.config.ref8.EN_REF = 1;  // measures the texture
    // Fills 512 bytes for each of 16 rows, while 32 vectors of two bytes take 64. A mean that
    // reached beyond the grid would pick up 127s and miss the values below.
    for (const uint32_t direction : {BW, FW}) std::memset(rig.vectors[direction].data, 0x7F, 16 * 512);
    rig.ShowPan({20, 12});
    ASSERT_EQ(rig.Process(), ZOX_OK);
    // 512 is the block count, 32 * 16. The backward mean follows, then the forward one with
    // opposite signs.
    EXPECT_THAT(MetadataWords(rig, 1, 6), ElementsAre(1, 512, -20, -12, 20, 12)) << form.name;
    EXPECT_THAT(rig.Output().info_aux, Each(zod::algo::kAuxEdge)) << form.name;
  }
}

TEST(Metadata, TheThreeBoxesAreThoseOfTheNextFrame) {
  Picture picture = Picture::Blank(1920, 1080, 16);
  // Texture between 90 and 153 in rows 140 to 939, leaving black bars at level 16 above and below.
  for (int i = 140 * 1920; i < 940 * 1920; ++i) picture.luma[i] = 90 + (7 * (i % 1920) + 13 * (i / 1920)) % 64;
  for (const Form& form : kThreeForms) {
    Rig rig({.form = form, .width = 1920, .height = 1080});
    rig.config.border.BLACK_BORDER_DETECT_EN = 1;
    // The previous frame is entirely black, so the boxes can come only from the next one.
    rig.Show(Picture::Blank(1920, 1080, 16), picture);
    ASSERT_EQ(rig.Process(), ZOX_OK);
    // The first box is the picture itself. The second reaches 36 rows further on both sides, 140 -
    // 36 = 104 and 939 + 36 = 975. The third is the first in blocks: 140 / 8 gives 17 and 939 / 8
    // gives 117, rounded down.
    EXPECT_THAT(MetadataWords(rig, 9, 20), ElementsAre(140, 939, 0, 1919, 104, 975, 0, 1919, 17, 117, 0, 239))
        << form.name;
  }
}

TEST(Classifier, TheModuleDoesWithoutIt) {
  const ServedLibrary missing(SCENE_CLASSIFIER_LIBRARY, {});
  // Begins before the rig, because the message is logged while the rig is being built.
  LogCapture log;
  Rig rig({}, GatedConfig(true));
  EXPECT_TRUE(log.Contains("Disabling scene detect"));
  Load(rig, kMoving);
  ASSERT_EQ(rig.Process(), ZOX_OK);
  EXPECT_EQ(FateOf(rig), Fate::kInterpolated);
}

TEST(Classifier, HasScratchOfItsOwnSeesTheNextFrameAndEndsWithTheModule) {
  FakeClassifier classifier;
  {
    // The inner scope ends the rig while the fake is still alive to report that its library was
    // closed.
    Rig rig({.width = 640, .height = 360, .me = true, .engine = true}, GatedConfig(true));
    ASSERT_EQ(rig.Process(), ZOX_OK);
    ASSERT_EQ(classifier.scratch_size, 640u * 360);
    // Still the fill value after a full run with motion estimation, so no other stage wrote into
    // the classifier's scratch.
    EXPECT_THAT(std::vector(classifier.scratch, classifier.scratch + classifier.scratch_size), Each(0xEE));
    EXPECT_EQ(classifier.frame, rig.frames[NEXT].buf()->luma);
    // Luma plus half as much chroma, 345600 bytes.
    EXPECT_EQ(classifier.frame_size, 640u * 360 * 3 / 2);
    // Configuring again for a larger picture must keep the library open; closing it belongs to the
    // end of the module.
    EXPECT_EQ(rig.Configure(UsecaseOf({.width = 1920, .height = 1920})), ZOX_OK);
    EXPECT_TRUE(classifier.library.IsOpen());
  }
  EXPECT_FALSE(classifier.library.IsOpen());
}

TEST(Classifier, AFailedRunIsNoSceneChangeButAFailedSetUpFailsTheConfiguration) {
  FakeClassifier classifier;
  // An error in a single run costs nothing but a log line: the pair is treated as if the scene had
  // not changed.
  classifier.answers = {FakeClassifier::kFailure};
  Rig rig({}, GatedConfig(true));
  Load(rig, kMoving);
  LogCapture log;
  ASSERT_EQ(rig.Process(), ZOX_OK);
  EXPECT_EQ(FateOf(rig), Fate::kInterpolated);
  EXPECT_TRUE(log.Contains("RunSceneClassification: Error executing scene detect network\n"));

  // A classifier that cannot be set up is different from one that is absent: configuration fails,
  // and processing is refused afterwards.
  classifier.config_status = ZOX_FAILED;
  EXPECT_EQ(rig.Configure(rig.usecase), ZOX_FAILED);
  EXPECT_EQ(rig.Process(), ZOX_FAILED);
}

}  // namespace
}  // namespace test::post_proc
