// The calls of a stream: what each must bring and what it delivers, also after one has failed.
#include <gtest/gtest.h>

#include "driver/driver_rig.h"
#include "platform_test.h"
#include "support/log_capture.h"

namespace driver_test {
namespace {

// Drives one open driver through whole streams, refused calls, engine failures and a reset, and
// compares what comes out with an undisturbed stream. Convert runs a stream to its end, while Feed
// makes single steps and ends the stream when given null. The fixture's rig is reused within a
// test, so a stream must leave nothing behind for the next. Failures are injected through
// platform_fail, and platform_reset starts the call counts afresh.
constexpr int kWidth = 256;
constexpr int kHeight = 192;

class Stream : public ::testing::Test {
 protected:
  // Members are initialized before this body, so the rig exists. A constructor cannot use ASSERT.
  Stream() { EXPECT_EQ(rig.Open(), ZOX_OK); }

  // Copies the first frames of the clip, so count may be at most 5.
  std::vector<Picture> Frames(int count) const { return {clip.begin(), clip.begin() + count}; }

  const std::vector<Picture> clip = Clip(test::Pan(8, -4), 5, kWidth, kHeight);
  Rig rig{Usecase(IMAGE_FMT_NV12, kWidth, kHeight)};
};

TEST_F(Stream, EveryAnnouncedCallIsAccepted) {
  Rig software(Usecase(IMAGE_FMT_NV12, kWidth, kHeight), kWithoutEngines);
  Rig brel(Usecase(IMAGE_FMT_NV12_BREL, kWidth, kHeight), kWithoutEngines);
  ASSERT_EQ(software.Open(), ZOX_OK);
  ASSERT_EQ(brel.Open(), ZOX_OK);
  // Each pair is {inputs,outputs} of one call. At 24 to 60 outputs are 0.4 apart: 0, 0.4 and 0.8
  // fall in the first interval, 1.2 and 1.6 in the second, hence 3 and 2 by turns. Five frames end
  // at 4.0, which is a multiple and gives one more output; four end at 3, which is not. At 10 to
  // 60 an interval has six outputs, more than the four a call can take, so a call without input
  // brings the other two.
  const struct {
    Rig& rig;
    double in_fps, out_fps;
    int frames;
    const char* calls;  // the first only primes, the last ends the stream
    size_t outputs;
  } cases[] = {
      {rig, 30, 60, 3, "{1,0} {1,2} {1,2} {1,1} ", 5},
      {rig, 24, 60, 5, "{1,0} {1,3} {1,2} {1,3} {1,2} {1,1} ", 11},
      {rig, 24, 60, 4, "{1,0} {1,3} {1,2} {1,3} {1,0} ", 8},
      {rig, 60, 30, 4, "{1,0} {1,1} {1,0} {1,1} {1,0} ", 2},
      {rig, 10, 60, 2, "{1,0} {1,4} {0,2} {1,1} ", 7},
      {rig, 30, 60, 0, "{1,0} ", 0},
      {software, 24, 60, 4, "{1,0} {1,2} {0,1} {1,1} {0,1} {1,2} {0,1} {1,0} ", 8},
      {software, 60, 30, 4, "{1,0} {1,1} {1,0} {1,1} {1,0} ", 2},
      {brel, 60, 30, 5, "{1,0} {1,1} {1,0} {1,1} {1,0} {1,1} ", 3},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.calls);
    c.rig.dyn = NominalRates(c.in_fps, c.out_fps);
    ASSERT_EQ(c.rig.Convert(Frames(c.frames)), ZOX_OK);
    EXPECT_EQ(c.rig.calls, c.calls);
    ASSERT_EQ(c.rig.outputs.size(), c.outputs);
    for (size_t i = 0; i < c.outputs; ++i) {
      // Time is counted in input intervals: at 24 to 60, output 2 is at 0.8.
      EXPECT_NEAR(c.rig.outputs[i].time, i * c.in_fps / c.out_fps, 1e-9);
      EXPECT_TRUE(c.rig.outputs[i].flags & ZOD_OUT_FILLED);
    }
  }
}

TEST_F(Stream, OneFrameComesOutAsItWent) {
  ASSERT_EQ(rig.Convert(Frames(1)), ZOX_OK);  // over scratch that was full of 0xA5
  EXPECT_TRUE(rig.Pictures() == Frames(1));
}

TEST_F(Stream, BypassRepeatsFramesAndLooksForNoMotion) {
  // Starts the counts from zero, so that the check for no motion search covers this stream alone.
  platform_reset();
  rig.dyn.interp_bypass = 1;
  ASSERT_EQ(rig.Convert(Frames(2)), ZOX_OK);
  // The output between the two inputs repeats the earlier one.
  EXPECT_TRUE(rig.Pictures() == (std::vector{clip[0], clip[0], clip[1]}));
  EXPECT_EQ(platform_calls("kovaOF_Async"), 0u);
}

TEST_F(Stream, BypassWithoutEnginesStillEndsAnIntervalWithTheNextInput) {
  for (const image_fmt_t fmt : {IMAGE_FMT_NV12, IMAGE_FMT_NV12_BREL}) {
    zod_driver_usecase_params_t usecase = Usecase(fmt, kWidth, kHeight);
    usecase.advance_out_frame_seq = 1;
    Rig software(usecase, kWithoutEngines);
    software.dyn.interp_bypass = software.dyn.bypass_motion_en = 1;
    ASSERT_EQ(software.Open(), ZOX_OK);
    ASSERT_EQ(software.Convert(Frames(3)), ZOX_OK);
    // Three inputs make two intervals, and each gives its own first input and then the next one.
    EXPECT_TRUE(software.Pictures() == (std::vector{clip[0], clip[1], clip[1], clip[2]})) << fmt;
  }
}

TEST_F(Stream, TheReleaseMetadataTellsOfALeftOutCopyAndOfTheEndOfASet) {
  rig.dyn.input_copy_bypass = 1;
  ASSERT_EQ(rig.Feed(&clip[0]), ZOX_OK);
  // The first input only primes, so there is no release to describe yet.
  EXPECT_EQ(rig.last_meta.valid, 0u);
  rig.dyn.interp_rate = 2;
  ASSERT_EQ(rig.Feed(&clip[1]), ZOX_OK);
  const zod_driver_out_release_meta_t& meta = rig.last_meta;
  EXPECT_EQ(std::tuple(meta.valid, meta.status, meta.num_out, meta.input_copy_bypassed, meta.flags),
            std::tuple(1u, ZOX_OK, 2u, 1u, ZOD_RELEASE_END_OF_SET));
  // Only the last output of the call closes the set.
  EXPECT_EQ(std::pair(meta.outputs[0].last_of_set, meta.outputs[1].last_of_set), std::pair(0u, 1u));
}

// Puts refused and empty calls after each input of a good stream, which must still come out
// picture for picture as before.
TEST_F(Stream, WrongAndIdleCallsLeaveItAsItWas) {
  rig.dyn = NominalRates(24, 60);
  ASSERT_EQ(rig.Convert(clip), ZOX_OK);
  const std::vector<Picture> undisturbed = rig.Pictures();

  image_t* good = &rig.out_frames[0]->image;
  const auto small = MakeFrame(IMAGE_FMT_NV12, kWidth, kHeight - 2);
  const auto nv21 = MakeFrame(IMAGE_FMT_NV21, kWidth, kHeight);
  const struct {
    InParams in;
    OutParams out;
    // Null marks a call that must succeed and log nothing. The message with the output count stops
    // before the expected number, since that changes from call to call at 24 to 60; four outputs
    // never fit.
    const char* refusal;
  } cases[] = {
      {{.dyn_ctrls = rig.dyn}, {}, nullptr},
      {{.in_frame = good, .dyn_ctrls = rig.dyn},
       {{good, good, good, good}, 4},
       "Process: Invalid number of inputs/outputs provided, got 1 inputs and 4outputs, expected 1 inputs and "},
      {{.dyn_ctrls = rig.dyn, .eos = true}, {{good, good}, 2}, "Invalid number of inputs/outputs"},
      {{.in_frame = &small->image}, {}, "Frame resolution 256x190 does not match expected frame resolution 256x192"},
      {{}, {{good, &nv21->image}, 2}, "CheckProcessErrors: Invalid output frame at index 1"},
      {{}, {{nullptr}, 1}, "CheckFrame: Received null frame"},
      {{}, {{good, good, good, good}, 5}, "Provided number of outputs 5 exceeds the maximum allowed 4"},
  };
  rig.outputs.clear();
  for (const Picture& picture : clip) {
    ASSERT_EQ(rig.Feed(&picture), ZOX_OK);
    for (const auto& c : cases) {
      // A new capture for each case, so the text is of this call alone.
      LogCapture log;
      // Goes to the driver directly, not through Feed.
      EXPECT_EQ(rig.driver.Process(c.in, c.out, rig.last_meta), c.refusal ? ZOX_FAILED : ZOX_OK);
      EXPECT_TRUE(c.refusal ? log.Contains(c.refusal) : log.Empty()) << log.Text();
    }
  }
  ASSERT_EQ(rig.Feed(nullptr), ZOX_OK);
  EXPECT_TRUE(rig.Pictures() == undisturbed);
}

// After clip 1, a frame is lost and clip 2 follows. The result must be the stream of clips 1 and 2
// alone.
TEST_F(Stream, AfterAnEngineFailureNothingOfTheLostFrameIsUsed) {
  ASSERT_EQ(rig.Convert({clip[1], clip[2]}), ZOX_OK);
  const std::vector<Picture> expected = rig.Pictures();

  ASSERT_EQ(rig.Feed(&clip[0]), ZOX_OK);
  platform_reset();
  ASSERT_EQ(rig.Feed(&clip[1]), ZOX_OK);
  // What an interval costs when both of its frames still have to be downscaled.
  const uint32_t downscales_of_two_frames = platform_calls("kovaScaledown_Async");

  LogCapture log;
  platform_fail("nJorvfrcWrapper_Wait", 0, -1);
  // Drawn from another pan, so any use of it would show in the pictures.
  const Picture lost = test::Draw(test::Pan(-20, 12), 3, kWidth, kHeight);
  const int status = rig.Feed(&lost);
  EXPECT_NE(status, ZOX_OK);
  EXPECT_EQ(rig.last_meta.status, status);
  // Output 0 is lost too when the wait fails, although it is due at the time of an input.
  for (int i : {0, 1}) {
    EXPECT_EQ(rig.last_meta.outputs[i].flags, ZOD_OUT_NOT_PRODUCED);
    EXPECT_EQ(rig.last_meta.outputs[i].status, status);
  }

  platform_reset();
  rig.outputs.clear();
  ASSERT_EQ(rig.Feed(&clip[2]), ZOX_OK);
  // The same cost as for a first interval: no downscaled frame was carried over from the failed
  // call.
  EXPECT_EQ(platform_calls("kovaScaledown_Async"), downscales_of_two_frames);
  ASSERT_EQ(rig.Feed(nullptr), ZOX_OK);
  EXPECT_TRUE(rig.Pictures() == expected);
}

// One input more than the expected stream has is fed and fails, and then the stream ends at once.
// At 60 to 30 after two frames, the lost input closes an interval that has no outputs, and its
// call must fail all the same.
TEST_F(Stream, CanEndRightAfterAFailureAsIfTheLostFrameHadNotCome) {
  const zod_dynamic_ctrls_t rates[] = {FixedRate(1), FixedRate(5), NominalRates(24, 60), NominalRates(60, 30)};
  for (const zod_dynamic_ctrls_t& dyn : rates) {
    for (const int frames : {1, 2}) {
      rig.dyn = dyn;
      ASSERT_EQ(rig.Convert(Frames(frames)), ZOX_OK);
      const std::vector<Picture> expected = rig.Pictures();

      rig.outputs.clear();
      // Feeds the same frames again but leaves the stream open for the failure.
      for (int i = 0; i < frames; ++i) ASSERT_EQ(rig.Feed(&clip[i]), ZOX_OK);
      LogCapture log;
      platform_fail("kovaOF_Run", 0, -1);
      EXPECT_NE(rig.Feed(&clip[4]), ZOX_OK);
      ASSERT_EQ(rig.Feed(nullptr), ZOX_OK) << log.Text();
      EXPECT_TRUE(rig.Pictures() == expected) << dyn.nom_input_frame_rate << " frames/s, " << frames << " frames";
    }
  }
}

TEST_F(Stream, CopiesSurviveAnEngineThatDoesNotStart) {
  rig.out_frames[0] = MakeFrame(IMAGE_FMT_NV12, kWidth, kHeight, kWidth + 2);  // so the copy is not the engine's
  ASSERT_EQ(rig.Feed(&clip[0]), ZOX_OK);
  LogCapture log;
  platform_reset();
  platform_fail("nJorvfrcWrapper_Prepare", 0, -1);
  EXPECT_NE(rig.Feed(&clip[1]), ZOX_OK);
  // An engine that was not started must not be waited for.
  EXPECT_EQ(platform_calls("nJorvfrcWrapper_Wait"), 0u);
  EXPECT_TRUE(rig.last_meta.outputs[0].flags & ZOD_OUT_FILLED);
  // The copy is delivered although the call failed; only the interpolated output is missing.
  EXPECT_TRUE(Read(*rig.out_frames[0]) == clip[0]);
  EXPECT_EQ(rig.last_meta.outputs[1].flags, ZOD_OUT_NOT_PRODUCED);
}

TEST_F(Stream, AResetStartsANewOne) {
  rig.dyn = NominalRates(24, 60);
  ASSERT_EQ(rig.Convert(Frames(3)), ZOX_OK);
  const std::vector<Picture> expected = rig.Pictures();
  // Leaves a stream open halfway, with frames that the expected one does not have.
  ASSERT_EQ(rig.Feed(&clip[4]), ZOX_OK);
  ASSERT_EQ(rig.Feed(&clip[3]), ZOX_OK);

  InOutReq req;
  ASSERT_EQ(rig.driver.GetInOutReqToSteadyState(rig.dyn, req), ZOX_OK);
  // Two inputs and three outputs are the first two calls at 24 to 60: {1,0} and {1,3}.
  EXPECT_EQ(std::pair(req.num_in, req.num_out), std::pair(2, 3));
  // Without an end of stream before it, the reset alone has to drop clips 4 and 3.
  ASSERT_EQ(rig.driver.Reset(), ZOX_OK);
  ASSERT_EQ(rig.Convert(Frames(3)), ZOX_OK);
  EXPECT_TRUE(rig.Pictures() == expected);
}

}  // namespace
}  // namespace driver_test
