// Whole streams through the exported functions.
#include <cmath>
#include <sstream>

#include "brel_layout.h"
#include "service/service.h"
#include "service_test.h"
#include "support/allocation_count.h"

namespace service_test {
namespace {

class Stream : public ServiceTest {
 protected:
  using ServiceTest::ServiceTest;

  // Each call of a stream as "{inputs,outputs}[phases]", by the requirement before it and the time points it gave.
  std::string Calls(MemoryClip& clip) {
    std::ostringstream calls;
    do {
      const HostBufReq req = Requirement();
      const size_t first = clip.results.size();
      if (session.Step(clip) != KOLO_OK) return log.Text();
      EXPECT_EQ(session.report().num_out_filled, clip.results.size() - first);
      calls << '{' << req.num_in << ',' << req.num_out << "}[";
      for (size_t i = first; i < clip.results.size(); ++i) {
        calls << (i == first ? "" : ",") << std::floor(clip.results[i].time_point * 256);
      }
      calls << ']';
    } while (session.stream_running());
    return calls.str();
  }
};

class FullHdStream : public Stream {
 protected:
  FullHdStream() : Stream(1920, 1080) {}
};

TEST_F(FullHdStream, DoublesTheRateByDefault) {
  session.controls = {};
  Open();
  MemoryClip clip = Clip(3);
  for (const int filled : {2, 2, 1}) {
    ASSERT_EQ(session.Step(clip), KOLO_OK) << log.Text();
    EXPECT_EQ(session.report().num_out_filled, filled);
    EXPECT_EQ(session.report().result_flags, KOLO_RESULT_END_OF_SET);
    EXPECT_EQ(session.report().num_in, filled == 1 ? 2 : 1);
    EXPECT_EQ(session.report().num_out, 2);
  }
  ASSERT_EQ(clip.outputs.size(), 5u);
  for (int i = 0; i < 5; ++i) {
    const bool is_copy = i % 2 == 0;
    EXPECT_EQ(clip.results[i].flags, is_copy ? KOLO_FRAME_FILLED | KOLO_FRAME_INPUT_COPY : KOLO_FRAME_FILLED);
    EXPECT_EQ(clip.results[i].time_point, is_copy ? 0.0 : 0.5);
    if (is_copy) {
      EXPECT_TRUE(clip.outputs[i] == pictures[i / 2]);
    } else {
      ExpectDrawnAt(clip.outputs[i], i / 2.0);
    }
  }
}

TEST_F(Stream, FollowsNominalRates) {
  const struct {
    double in_rate, out_rate;
    int frames;
    const char* calls;
  } cases[] = {
      {24, 60, 5, "{2,3}[0,102,204]{1,2}[51,153]{1,3}[0,102,204]{1,2}[51,153]{1,3}[0]"},
      {24, 60, 4, "{2,3}[0,102,204]{1,2}[51,153]{1,3}[0,102,204]{1,2}[]"},
      {60, 30, 4, "{2,1}[0]{1,0}[]{1,1}[0]{1,0}[]"},
      {16, 128, 2, "{2,4}[0,32,64,96]{0,4}[128,160,192,224]{1,4}[0]"},
      {30, 60, 1, "{2,2}[0]"},
      {30, 60, 0, "{2,2}[]"},
  };
  Open();
  for (const auto& c : cases) {
    session.controls = host::ControlsFor(c.in_rate, c.out_rate);
    MemoryClip clip = Clip(c.frames);
    ASSERT_EQ(Calls(clip), c.calls);
    for (size_t i = 0; i < clip.outputs.size(); ++i) {
      const double time = i * c.in_rate / c.out_rate;
      if (time == std::floor(time)) {
        EXPECT_TRUE(clip.outputs[i] == pictures[static_cast<int>(time)]) << c.calls << ' ' << i;
      } else {
        ExpectDrawnAt(clip.outputs[i], time);
      }
    }
  }
}

TEST_F(Stream, ControlsOfAllZerosAskForNothing) {
  session.controls = {.valid = 1};
  Open();
  EXPECT_EQ(Requirement().num_out, 0);
  Call call = CallWith({0, 1}, 0);
  ASSERT_EQ(call.Run(session), KOLO_OK);
  EXPECT_EQ(call.req.num_out_filled, 0);
  EXPECT_EQ(call.req.result_flags, KOLO_RESULT_INPUT_COPY_BYPASSED | KOLO_RESULT_END_OF_SET);
}

TEST_F(Stream, PassesThroughWhenSwitchedOff) {
  session.controls = {.valid = 1, .mode = KOLO_MODE_OFF, .input_copy = 1, .left_frame_copy = 1};
  Open();
  EXPECT_TRUE(Convert(5) == pictures);
}

TEST_F(Stream, OfCompressedFramesFitsTheBuffersThatTheAttributesDescribe) {
  const std::pair<HostColorFormat, brel::Coding> cases[] = {
      {KOLO_COLOR_NV12_BREL, brel::Coding::k8Bit},
      {KOLO_COLOR_TP10_BREL, brel::Coding::kTp10},
      {KOLO_COLOR_P010_BREL, brel::Coding::kP010},
  };
  ASSERT_EQ(session.Start(), KOLO_OK);
  for (const auto& [color_format, coding] : cases) {
    const HostPortDesc compressed = {kWidth, kHeight, 0, 0, color_format};
    ASSERT_EQ(session.Open(compressed), KOLO_OK) << log.Text();
    std::vector<PortFrame> buffers;
    std::vector<brel::Frame> frames;
    for (int i = 0; i < 4; ++i) {
      frames.emplace_back(buffers.emplace_back(compressed).ref().address, brel::Format{coding, true}, kWidth, kHeight);
    }
    for (int i : {0, 1}) {
      for (int y = 0; y < kHeight; ++y) frames[i].luma().WriteRow(y, &pictures[i].luma[y * kWidth]);
      frames[i].Finish();
    }

    Call call = {{buffers[0].ref(), buffers[1].ref()}, {buffers[2].ref(), buffers[3].ref()}};
    ASSERT_EQ(call.Run(session), KOLO_OK) << log.Text();
    Picture drawn = pictures[0];
    for (int y = 0; y < kHeight; ++y) frames[3].luma().ReadRow(y, &drawn.luma[y * kWidth]);
    ExpectDrawnAt(drawn, 0.5);
  }
}

TEST_F(Stream, KeepsTheLastValidControls) {
  session.controls = host::ControlsFor(20, 60);
  Open();
  MemoryClip clip = Clip(3);
  ASSERT_EQ(session.Step(clip), KOLO_OK);
  session.controls = {};
  EXPECT_EQ(Calls(clip), "{1,3}[0,85,170]{1,3}[0]");
}

TEST_F(Stream, CanBeginWithRepeats) {
  session.AddParam(KOLO_KEY_MAX_INITIAL_FRAME_REPEATS, -1);
  Open();
  const std::vector<Picture> outputs = Convert(3);
  ASSERT_EQ(outputs.size(), 5u);
  EXPECT_TRUE(outputs[1] == pictures[0]);
  ExpectDrawnAt(outputs[3], 1.5);
}

TEST_F(Stream, StartsAnewAfterAResetOrWithASecondInput) {
  Open();
  ASSERT_EQ(CallWith({4, 0}).Run(session), KOLO_OK);
  ASSERT_EQ(CallWith({2, 3}).Run(session), KOLO_OK);
  EXPECT_TRUE(out[0].picture() == pictures[2]);
  ExpectDrawnAt(out[1].picture(), 2.5);

  EXPECT_EQ(Requirement().num_in, 1);
  ASSERT_EQ(kolo_svc_process_reset_zod(session.context()), KOLO_OK);
  EXPECT_EQ(Requirement().num_in, 2);
}

TEST_F(Stream, ThatHasNotBegunCannotEnd) {
  Open();
  ExpectRefusal(CallWith({}), "ProcessImpl: Internal error: Exceeded maximum allowed number of loop iterations\n");
  EXPECT_EQ(log.Count("ProcessImpl: Eos detected\n"), 1u);
  EXPECT_EQ(Convert(2).size(), 3u);
}

TEST_F(Stream, GoesOnAfterAnEngineFailureWithoutTheLostFrame) {
  Open();
  ASSERT_EQ(CallWith({0, 1}).Run(session), KOLO_OK);

  platform_reset();
  platform_fail("nJorvfrcWrapper_Wait", 0, -1);
  Call failing = CallWith({4});
  EXPECT_EQ(failing.Run(session), KOLO_FAILED);
  EXPECT_TRUE(log.Contains("ProcessImpl: Error with driver processing\n"));
  EXPECT_EQ(failing.out_group.results[0].flags, 0u);
  EXPECT_EQ(failing.req.num_in, 0);

  ASSERT_EQ(CallWith({2}).Run(session), KOLO_OK);
  EXPECT_TRUE(out[0].picture() == pictures[1]);
  ExpectDrawnAt(out[1].picture(), 1.5);
}

TEST_F(Stream, KeepsNoRefusedControlsWhileOutputsAreOwed) {
  session.controls = {.valid = 1, .mode = KOLO_MODE_NORMAL, .input_copy = 1, .interp_rate = 7};
  Open();
  MemoryClip clip = Clip(3);
  ASSERT_EQ(session.Step(clip), KOLO_OK);
  session.controls.interp_rate = 17;
  ExpectRefusal(CallWith({}, 4), "Process: Unable to get in/out requirements\n");
  session.controls = {};
  EXPECT_EQ(Calls(clip), "{0,4}[128,160,192,224]{1,4}[0,32,64,96]{0,4}[128,160,192,224]{1,4}[0]");
}

TEST_F(Stream, DeliversWhatIsDrawnAlthoughTheNextIntervalIsRefused) {
  session.controls = host::ControlsFor(14, 240);  // the second interval needs 17 interpolations
  Open();
  MemoryClip clip = Clip(2);
  do {
    ASSERT_EQ(session.Step(clip), KOLO_OK) << log.Text();
  } while (session.report().num_in == 0);
  EXPECT_EQ(clip.outputs.size(), 18u);
  EXPECT_EQ(std::pair(session.report().num_in, session.report().num_out), std::pair(1, 4));
  ExpectRefusal(CallWith({2}, 4), "Process: Unable to get in/out requirements\n");
}

TEST_F(Stream, AllocatesNothing) {
  session.controls = host::ControlsFor(24, 144);
  Open();
  kolo_svc_set_logflag_zod(ZOX_LOG_ERROR);  // capturing a line allocates
  MemoryClip clip = Clip(5);
  clip.keep_outputs = false;
  ASSERT_EQ(session.Run(clip), KOLO_OK);  // by now every thread has started

  clip.position = 0;
  const uint64_t before = test::AllocationCount();
  ASSERT_EQ(session.Run(clip), KOLO_OK);
  EXPECT_EQ(test::AllocationCount(), before);
}

TEST_F(Stream, IsDrawnAsEverWithBlockSizesTunedToNonsense) {
  Open();
  const std::vector<Picture> expected = Convert(3);
  ASSERT_EQ(session.Tune("FRCTUNE_OCCLU_BLK_SIZE", 0), KOLO_OK);
  ASSERT_EQ(session.Tune("FRCTUNE_PRJ_BLK_SIZE", 32), KOLO_OK);
  ASSERT_EQ(session.Tune("FRCTUNE_REF8_BLK_SIZE", 1), KOLO_OK);
  EXPECT_TRUE(Convert(3) == expected);
  EXPECT_EQ(session.context()->mc_config().projection.PRJ_BLK_SIZE, 32);
}

TEST_F(Stream, SurvivesEveryParameterAtItsExtremes) {
  Open();
  std::vector<ZodTuneDescriptor> descriptors(121);
  ASSERT_EQ(kolo_svc_get_tuning_params_zod(descriptors.data(), 121 * sizeof descriptors[0]), KOLO_OK);
  for (const uint32_t value : {0u, 1u, 0x80u, 0xFFFFFFFFu}) {
    for (const ZodTuneDescriptor& descriptor : descriptors) ASSERT_EQ(session.Tune(descriptor.name, value), KOLO_OK);
    const std::vector<Picture> outputs = Convert(3);
    ASSERT_EQ(outputs.size(), 5u) << value;
    EXPECT_TRUE(outputs[2] == pictures[1]) << value;
  }
}

TEST_F(Stream, IsTheSameWhereScalingIsNotSwitchedOff) {
  Open();
  host::Session other;
  other.AddParam(KOLO_KEY_SCALE_MODE_DISABLE, 0);
  ASSERT_EQ(other.Start(), KOLO_OK) << log.Text();
  ASSERT_EQ(other.Open(port), KOLO_OK) << log.Text();
  MemoryClip clip = Clip(3);
  ASSERT_EQ(other.Run(clip), KOLO_OK);
  EXPECT_TRUE(clip.outputs == Convert(3));
}

}  // namespace
}  // namespace service_test
