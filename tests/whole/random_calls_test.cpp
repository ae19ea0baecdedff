// A host that calls in any order, with any controls, while the platform fails now and then. Nothing may crash or hang,
// and a clip converts afterwards. Each --gtest_repeat draws other calls.
#include <gtest/gtest.h>

#include <functional>
#include <vector>

#include "host/session.h"
#include "support/log_capture.h"
#include "support/memory_clip.h"

namespace {

using namespace test;

// One way of running the service: a pipeline, the port layouts on both sides and the extra
// use-case keys to switch on. Roads that list no keys get an empty vector.
struct Road {
  const char* name;
  HostPipeline pipeline;
  HostPortDesc in_port;
  HostPortDesc out_port;
  std::vector<HostUsecaseKey> keys;

  // Only the widths are compared, as in 256 against 512. A road that changed the height alone
  // would count as not scaling, and the test would then compare its outputs with inputs of another
  // size.
  bool scales() const { return in_port.width != out_port.width; }
};

const HostPortDesc kLinear = host::Nv12Port(270, 170), kCompressed = host::BrelPort(512, 256);
const HostPortDesc kSmall = host::BrelPort(256, 160), kEnlarged = host::BrelPort(512, 320);

const Road kRoads[] = {
    {"Sequential", KOLO_PIPELINE_SEQUENTIAL, kLinear, kLinear},
    {"Parallel", KOLO_PIPELINE_PARALLEL, kLinear, kLinear},
    {"ParallelFullSearch", KOLO_PIPELINE_PARALLEL, kLinear, kLinear, {KOLO_KEY_FULL_SEARCH_ME}},
    {"ParallelHalfSize", KOLO_PIPELINE_PARALLEL, kCompressed, kCompressed, {KOLO_KEY_FORCE_HALF_RES}},
    {"SequentialScaling", KOLO_PIPELINE_SEQUENTIAL, kSmall, kEnlarged},
    {"ParallelScaling", KOLO_PIPELINE_PARALLEL, kSmall, kEnlarged},
};

constexpr const char* kFailingCalls[] = {
    "nJorvfrcWrapper_Update", "nJorvfrcWrapper_Wait", "nJorvmvrWrapper_Wait", "nJorvmvrWrapper_VoteforLPM",
    "kovaScaledown_Sync",     "PLON_power_set",       "mosk_thread_create",   "kovaMemAlloc",
};

class RandomCalls : public testing::TestWithParam<Road> {
 protected:
  // Returns a reference into the list, so the list must outlive its use. It must not be empty
  // either, because a size of 0 less 1 wraps round.
  template <class List>
  const auto& AnyOf(const List& list) {
    return list[random.Between(0, std::size(list) - 1)];
  }
  bool OneIn(int n) { return random.Between(1, n) == 1; }

  // Mostly with what is required.
  void Process() {
    HostBufReq req{};
    // The request starts zeroed and is asked for anew before each call, since the number of
    // buffers needed can change with the controls and the state of the session.
    kolo_svc_get_inout_bufs_req_zod(session.context(), &session.controls, /*max=*/0, &req);
    // One call in five gets 0 to 5 inputs whatever was required, and one in ten gets 0 to 4
    // outputs.
    std::vector<HostBufRef> inputs(OneIn(5) ? random.Between(0, 5) : req.num_in);
    std::vector<HostBufRef> outputs(OneIn(10) ? random.Between(0, 4) : req.num_out);
    for (HostBufRef& input : inputs) input = AnyOf(in_frames).ref();
    // Inputs may repeat a frame, but each output needs a frame of its own. The index runs straight
    // into out_frames, so the required number must not exceed the five frames that the test puts
    // there.
    for (size_t i = 0; i < outputs.size(); ++i) outputs[i] = out_frames[i].ref();
    const HostFrameGroup in = {.bufs = inputs.data(), .num_bufs = static_cast<int32_t>(inputs.size())};
    HostFrameGroup out = {.bufs = outputs.data(), .num_bufs = static_cast<int32_t>(outputs.size())};
    // A refusal is a legitimate answer to random input. Only a successful call has its count
    // checked and added to the total that ends the random phase.
    if (kolo_svc_process_zod(session.context(), &session.controls, nullptr, nullptr, &in, &out, &req) != KOLO_OK)
      return;
    EXPECT_LE(req.num_out_filled, outputs.size());
    frames_delivered += req.num_out_filled;
  }

  void ChangeControls() {
    // 60 stands here twice, so it is drawn two times in eight.
    constexpr double kRates[] = {14, 23.976, 30, 45, 60, 60, 120, 240};
    // The reference is bound to the session's own controls, which are replaced as a whole first,
    // so the assignments below change what the next call passes.
    HostDynCtrls& controls = session.controls = host::ControlsFor(AnyOf(kRates), AnyOf(kRates));
    controls.valid = !OneIn(8);
    controls.mode = random.Between(0, 3);
    controls.level = random.Between(0, 4);
    controls.smart_fb_level = random.Between(0, 120);
    controls.input_copy = !OneIn(4);
    controls.left_frame_copy = !OneIn(4);
    controls.use_nom_frame_rate = OneIn(2);
    controls.interp_rate = OneIn(4) ? random.Between(0, 17) : 1;
    controls.scaling_enable = OneIn(4);
    // Gives steps of a quarter from -0.25 to 2.
    controls.residual_gain = random.Between(-1, 8) / 4.0;
    controls.in_quality = OneIn(2);
  }

  void Tune() {
    uint32_t count = 0;
    kolo_svc_get_num_tuning_params_zod(&count);
    std::vector<ZodTuneDescriptor> all(count);
    kolo_svc_get_tuning_params_zod(all.data(), count * sizeof all[0]);
    constexpr uint32_t kValues[] = {0, 1, 2, 7, 64, 200, 65536, 0xFFFFFFFF};
    // Every listed parameter has to accept every one of these values, up to 0xFFFFFFFF.
    for (int i = 0; i < 8; ++i) EXPECT_EQ(session.Tune(AnyOf(all).name, AnyOf(kValues)), KOLO_OK);
  }

  void CallAnything() {
    ZodServiceContext* const context = session.context();
    const std::pair<int, std::function<void()>> calls[] = {
        {60, [&] { Process(); }},
        {10, [&] { ChangeControls(); }},
        {6, [&] { platform_fail(AnyOf(kFailingCalls), random.Between(0, 2), -1); }},
        {6, [&] { kolo_svc_lpm_zod(context, /*enter=*/OneIn(4)); }},
        {4, [&] { Tune(); }},
        {4, [&] { Open(); }},
        {2, [&] { kolo_svc_process_reset_zod(context); }},
        {1, [&] { session.Close(); }},
    };
    // Draws an entry evenly, then keeps it with a chance of weight in 60, or draws again. The
    // weights add up to 93, so Process makes up 60 of 93 calls and Close 1 of 93. A weight above
    // 60 would have no further effect.
    for (;;) {
      const auto& [weight, call] = AnyOf(calls);
      if (random.Between(1, 60) <= weight) return call();
    }
  }

  uint32_t Open() { return session.Open(GetParam().in_port, GetParam().out_port); }

  // The counter outlives the fixture, which is made anew for each test, so no two tests of a run
  // share a seed. The seed must stay declared before random, which is initialised from it.
  static inline uint32_t next_seed = 1;
  const uint32_t seed = next_seed++;
  Random random{seed};
  LogCapture log;
  host::Session session;
  std::vector<PortFrame> in_frames;
  std::vector<PortFrame> out_frames;
  int frames_delivered = 0;
};

TEST_P(RandomCalls, LeaveALibraryThatConverts) {
  // Puts the seed into each failure message, as the calls can't be repeated without it.
  SCOPED_TRACE(seed);
  const Road& road = GetParam();
  std::vector<Picture> pictures;
  for (int time = 0; time < 5; ++time) {
    // Frames 0 to 3 belong to one pan and the last is from another scene, so the final clip also
    // crosses a cut.
    pictures.push_back(Draw(time < 4 ? Pan(6, 2) : Cut(0), time, road.in_port.width, road.in_port.height));
    in_frames.emplace_back(road.in_port, pictures.back());
    out_frames.emplace_back(road.out_port);
  }
  session.fallbacks = host::Fallbacks::kAll;
  session.AddParam(KOLO_KEY_PIPELINE, road.pipeline);
  for (const HostUsecaseKey key : road.keys) session.AddParam(key, 1);
  if (road.scales()) session.AllowScaling();
  ASSERT_EQ(session.Start(), KOLO_OK) << log.Text();
  ASSERT_EQ(Open(), KOLO_OK) << log.Text();

  platform_reset();
  // Makes at least 60 calls and goes on until 20 frames have come out. The bound of 6000 turns a
  // library that no longer delivers into a failed expectation instead of an endless loop.
  for (int i = 0; i < 60 || (frames_delivered < 20 && i < 6000); ++i) CallAnything();
  EXPECT_GE(frames_delivered, 20);

  platform_reset();
  log.Clear();
  // The random phase may end with odd controls, an open session or low power entered. Each is put
  // right in turn before the session is opened again, and from here every step must succeed.
  session.controls = host::ControlsFor(30, 60);
  ASSERT_EQ(session.Close(), KOLO_OK) << log.Text();
  ASSERT_EQ(kolo_svc_lpm_zod(session.context(), 0), KOLO_OK) << log.Text();
  ASSERT_EQ(Open(), KOLO_OK) << log.Text();
  MemoryClip clip(road.in_port, road.out_port, pictures);
  ASSERT_EQ(session.Run(clip), KOLO_OK) << log.Text();
  ASSERT_EQ(clip.outputs.size(), 2 * pictures.size() - 1);
  // Five pictures give nine outputs, with the inputs at the even places. Scaled outputs have
  // another size and can't be compared with them.
  for (size_t i = 0; i < pictures.size() && !road.scales(); ++i) EXPECT_TRUE(clip.outputs[2 * i] == pictures[i]) << i;
}

INSTANTIATE_TEST_SUITE_P(, RandomCalls, testing::ValuesIn(kRoads), [](const auto& info) { return info.param.name; });

}  // namespace
