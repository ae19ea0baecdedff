// What a host may rely on whichever pipeline it has, and what differs with the parallel one.
#include <algorithm>
#include <cmath>

#include "service_test.h"

namespace service_test {
namespace {

class EitherPipeline : public ServiceTest, public testing::WithParamInterface<HostPipeline> {
 protected:
  EitherPipeline() { session.AddParam(KOLO_KEY_PIPELINE, GetParam()); }

  const bool parallel = GetParam() == KOLO_PIPELINE_PARALLEL;
};

TEST_P(EitherPipeline, RefusedControlsAreNotKept) {
  Open();
  const HostDynCtrls cases[] = {
      {.valid = 1, .mode = KOLO_MODE_NORMAL, .interp_rate = 17},
      host::ControlsFor(0.09, 1),
      host::ControlsFor(30, 1001),
      host::ControlsFor(10, 200),
      host::ControlsFor(-30, 60),
      host::ControlsFor(NAN, 60),
      host::ControlsFor(30, INFINITY),
  };
  ExpectStreamSurvives([&] {
    for (const HostDynCtrls& controls : cases) {
      session.controls = controls;
      EXPECT_EQ(CallWith({2}, 4).Run(session), KOLO_FAILED) << &controls - cases;
    }
    session.controls = {};
  });
}

TEST_P(EitherPipeline, RefusedScalingControlsAreNotKept) {
  const HostPortDesc in_port = host::BrelPort(kWidth, kHeight), out_port = host::BrelPort(2 * kWidth, 2 * kHeight);
  session.AllowScaling();
  ASSERT_EQ(session.Start(), KOLO_OK) << log.Text();
  ASSERT_EQ(session.Open(in_port, out_port), KOLO_OK) << log.Text();
  std::vector<Picture> outputs[2];
  for (const bool disturbed : {false, true}) {
    MemoryClip clip(in_port, out_port, pictures);
    ASSERT_EQ(session.Step(clip), KOLO_OK) << log.Text();
    if (disturbed) {
      session.controls.scaling_enable = 1;
      session.controls.residual_clip_lower = -4;
      EXPECT_EQ(session.Step(clip), KOLO_FAILED);
      --clip.position;
      session.controls = {};
    }
    ASSERT_EQ(session.Run(clip), KOLO_OK) << log.Text();
    outputs[disturbed] = clip.outputs;
  }
  EXPECT_EQ(outputs[0].size(), 9u);
  EXPECT_TRUE(outputs[1] == outputs[0]);
}

TEST_P(EitherPipeline, AFailedEndIsDeliveredWhenRepeated) {
  const std::pair<const char*, void (*)(ZodServiceContext*, bool)> troubles[] = {
      {"engine", [](ZodServiceContext*, bool on) { on ? platform_fail("nJorvfrcWrapper_Wait", 0, -1) : void(); }},
      {"low power", [](ZodServiceContext* context, bool on) { kolo_svc_lpm_zod(context, on); }},
  };
  Open();
  for (const auto& [name, trouble] : troubles) {
    for (const bool only_frame : {false, true}) {
      SCOPED_TRACE(testing::Message() << name << (only_frame ? ", one frame" : ""));
      if (!only_frame) {
        ASSERT_EQ(CallWith({0, 1}).Run(session), KOLO_OK);
      }
      Call end = only_frame ? CallWith({1}) : CallWith({});
      platform_reset();
      trouble(session.context(), true);
      EXPECT_EQ(end.Run(session), KOLO_FAILED);
      trouble(session.context(), false);

      ASSERT_EQ(end.Run(session), KOLO_OK) << log.Text();
      EXPECT_EQ(end.req.num_out_filled, 1);
      EXPECT_TRUE(out[0].picture() == pictures[1]);
      EXPECT_EQ(end.req.num_in, parallel ? 4 : 2);
    }
  }
}

TEST_P(EitherPipeline, AFailureInAnyLaterCallStillLetsTheStreamEndWithItsLastFrame) {
  Open();
  for (int good_calls = 1; good_calls < 5; ++good_calls) {
    SCOPED_TRACE(good_calls);
    platform_reset();
    platform_fail("nJorvfrcWrapper_Wait", good_calls, -1);
    MemoryClip clip = Clip(5);
    EXPECT_EQ(session.Run(clip), KOLO_FAILED);
    ASSERT_EQ(session.Run(clip), KOLO_OK) << log.Text();
    const bool end_failed = good_calls == 4;
    EXPECT_EQ(clip.outputs.size(), end_failed ? 9u : 7u);
    // The sequential pipeline loses the input of a call that fails.
    EXPECT_TRUE(clip.outputs.back() == pictures[!parallel && good_calls == 3 ? 3 : 4]);
  }
}

TEST_P(EitherPipeline, AnIntervalEndsWithTheNextInputWhetherItIsDrawnOrNot) {
  const struct {
    const char* name;
    HostPortDesc port;
    double in_rate;
    int64_t initial_repeats;
    uint32_t bypassed_calls;                // a bit for each
    const char *in_sequence, *in_parallel;  // for each output the input that it equals; - if it is drawn
    uint16_t smart_fb_level = 0;
    double pace = 1;  // of the scene
  } cases[] = {
      {"every call", port, 30, 0, ~0u, "01122334", "01122334"},
      {"one call", port, 30, 0, 0b10, "-112-3-4", "-1-2-334"},
      {"initial repeats", host::BrelPort(kWidth, kHeight), 30, -1, 0, "01-2-3-4", "011223-4"},
      {"more pixels than the vote table has", host::Nv12Port(1920, 1088), 30, 0, 0, "01122334", "01122334"},
      {"outputs that snap to the next input", port, 25, 0, ~0u, "001122333", "001122333"},
      {"little moves", port, 30, 0, 0, "01122334", "01122334", 50, 0.02},
  };
  session.AddParam(KOLO_KEY_ADVANCE_OUT_FRAME_SEQ, 1);
  ASSERT_EQ(session.Start(), KOLO_OK) << log.Text();
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    std::vector<Picture> inputs;
    for (int time = 0; time < 5; ++time)
      inputs.push_back(test::Draw(scene, c.pace * time, c.port.width, c.port.height));
    session.AddParam(KOLO_KEY_MAX_INITIAL_FRAME_REPEATS, c.initial_repeats);
    session.controls = host::ControlsFor(c.in_rate, 60);
    session.controls.smart_fb_level = c.smart_fb_level;
    ASSERT_EQ(session.Open(c.port), KOLO_OK) << log.Text();

    MemoryClip clip(c.port, inputs);
    uint32_t bypassed = c.bypassed_calls;
    do {
      session.controls.level = bypassed & 1 ? KOLO_LEVEL_BYPASS : KOLO_LEVEL_HIGH;
      bypassed >>= 1;
      ASSERT_EQ(session.Step(clip), KOLO_OK) << log.Text();
    } while (session.stream_running());

    std::string shown;
    for (const Picture& output : clip.outputs) {
      const auto input = std::find(inputs.begin(), inputs.end(), output);
      shown += input != inputs.end() ? static_cast<char>('0' + (input - inputs.begin())) : '-';
    }
    EXPECT_EQ(shown, parallel ? c.in_parallel : c.in_sequence);
    if (const size_t drawn = shown.find('-'); drawn != std::string::npos) {
      ExpectDrawnAt(clip.outputs[drawn], (drawn + 1) / 2.0);
    }
  }
}

INSTANTIATE_TEST_SUITE_P(, EitherPipeline, testing::Values(KOLO_PIPELINE_SEQUENTIAL, KOLO_PIPELINE_PARALLEL),
                         [](const auto& info) { return info.index == 0 ? "Sequential" : "Parallel"; });

class ParallelPipeline : public ServiceTest {
 protected:
  ParallelPipeline() { session.params = {Param(KOLO_KEY_SCALE_MODE_DISABLE, 1)}; }  // it is the default
};

TEST_F(ParallelPipeline, DrainsWithCallsThatMayRequireNothing) {
  session.controls = host::ControlsFor(60, 30);
  Open();
  EXPECT_EQ(session.scratch().size(), 22u);
  MemoryClip clip = Clip(5);
  std::string calls;
  do {
    const HostBufReq req = Requirement();
    calls += "{" + std::to_string(req.num_in) + "," + std::to_string(req.num_out) + "}";
    ASSERT_EQ(session.Step(clip), KOLO_OK) << log.Text();
  } while (session.stream_running());
  EXPECT_EQ(calls, "{4,1}{1,0}{1,1}{0,0}{0,1}");
  EXPECT_TRUE(clip.outputs == (std::vector{pictures[0], pictures[2], pictures[4]}));
}

TEST_F(ParallelPipeline, CanBeginWithThreeRepeats) {
  session.AddParam(KOLO_KEY_MAX_INITIAL_FRAME_REPEATS, -1);
  Open();
  const std::vector<Picture> outputs = Convert(5);
  ASSERT_EQ(outputs.size(), 9u);
  for (int i : {0, 1, 2}) EXPECT_TRUE(outputs[2 * i + 1] == pictures[i]);
  ExpectDrawnAt(outputs[7], 3.5);
}

}  // namespace
}  // namespace service_test
