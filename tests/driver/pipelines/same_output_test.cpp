// The parallel pipeline gives what the sequential one gives, on every route and with every schedule.
#include <gtest/gtest.h>

#include "driver/driver_rig.h"
#include "support/fake_networks.h"

namespace driver_test {
namespace {

// kForwardMotion comes from the host, at half size, and with new controls too.
enum class Extra { kNone, kHalfRes, kHostMotion, kHostDownscale, kFullSearch, kScaling, kNewControls, kForwardMotion };

// One parameterized run. Both pipeline modes get the same Case, so everything that could change
// the output has to be in here or follow from it. A row may leave frames out and gets 5.
struct Case {
  const char* name;
  zod_driver_params_t params;
  image_fmt_t fmt;
  Extra extra;
  uint32_t latency_mode;
  zod_dynamic_ctrls_t dyn;
  int frames = 5;
};

// No size is whole blocks, and the pan draws the rim into the picture.
const test::Scene kPan = test::Pan(-8, -4);

// Turns a Case into driver parameters. The half-size routes start from 532x332, so that half of it
// is the 266x166 the other routes use at full size.
zod_driver_usecase_params_t UsecaseOf(const Case& c) {
  const bool forward_motion = c.extra == Extra::kForwardMotion;
  const bool half_res =
      c.extra == Extra::kHalfRes || c.extra == Extra::kHostDownscale || c.extra == Extra::kScaling || forward_motion;
  zod_driver_usecase_params_t usecase = half_res ? Usecase(c.fmt, 532, 332) : Usecase(c.fmt, 266, 166);
  usecase.latency_mode = c.latency_mode;
  usecase.force_half_res = half_res;
  usecase.full_search_me_en = c.extra == Extra::kFullSearch;
  if (c.extra == Extra::kHostMotion || forward_motion) {
    usecase.ext_mbi_en = 1;
    usecase.mv_dir = forward_motion ? kMvDirectionForward : kMvDirectionBoth;
    // 34x21 is 266x166 divided by 8 and rounded up: 33.25 and 20.75. It must stay equal to the
    // grid in Convert, which lays out the vectors.
    usecase.mbi_desc = {ZOD_MBI_DRUSK3, 34, 21};
  }
  if (c.extra == Extra::kHostDownscale) {
    // The host's downscaled frame is exactly half of 532x332, and Convert draws it at these
    // numbers.
    usecase.ext_ds_en = 1;
    usecase.ext_ds_fmt = c.fmt;
    usecase.ext_ds_width = 266;
    usecase.ext_ds_height = 166;
  }
  // Replaces the sizes chosen above: 382x238 goes in and 764x476 comes out.
  if (c.extra == Extra::kScaling) {
    usecase.scale_mode_disable = 0;
    usecase.in_width = 382;
    usecase.in_height = 238;
    usecase.out_width = 2 * usecase.in_width;
    usecase.out_height = 2 * usecase.in_height;
  }
  return usecase;
}

// Of the interval that the input ends: others than those of the intervals before and after.
zod_dynamic_ctrls_t NewControls(int input) {
  // The pattern repeats after four inputs. Inputs 0 to 3 get rates 1, 2, 1, 2, with bypass on for
  // 2 and 3 and the left copy off for 3 alone, so neighbours differ at least in rate. Six frames
  // run through it once and begin it again.
  zod_dynamic_ctrls_t dyn = FixedRate(1 + input % 2);
  dyn.interp_bypass = input / 2 % 2;
  dyn.left_frame_copy = input % 4 != 3;
  return dyn;
}

// Runs one whole stream in the given mode with a rig of its own. The networks are declared before
// the rig and so outlive it. The hook captures locals by reference, which holds because the rig
// dies with them.
std::vector<Output> Convert(const Case& c, zod_pipeline_mode_t mode) {
  zod_driver_usecase_params_t usecase = UsecaseOf(c);
  usecase.pipeline_mode = mode;
  test::FakeNetworks networks({{2, 1, 384, 240}});
  networks.network = [](const test::InputAt&, int, int, int) { return 160; };
  Rig rig(usecase, c.params);
  rig.dyn = c.dyn;

  const zod_mbi_desc_t grid = {ZOD_MBI_DRUSK3, 34, 21};
  // The forward vectors have the numbers of kPan, and the backward ones are their negation.
  const UniformMotion fwd(grid, -8, -4), bwd(grid, 8, 4);
  const auto downscaled = MakeFrame(c.fmt, 266, 166);
  // Samples the full-size scene at the middle of each 2x2 group: x = 0 reads 0.5, between pixels 0
  // and 1, and x = 1 reads 2.5.
  const test::Scene half_pan = [](double x, double y, double time) { return kPan(2 * x + 0.5, 2 * y + 0.5, time); };
  // Counts the inputs completed so far. It starts at 0 in each run, so both modes get the same
  // controls and pictures.
  int time = 0;
  rig.complete_input = [&](InParams& in) {
    // Overwrites the Case's dyn from the first input on, which is why those rows leave it {}. It
    // has to come before the bypass test below, which reads the new controls.
    if (c.extra == Extra::kNewControls || c.extra == Extra::kForwardMotion) in.dyn_ctrls = rig.dyn = NewControls(time);
    in.mc_config_params.scaling = {
        .enable = 1, .residual_gain = 0.5, .residual_clip_lower = -1, .residual_clip_upper = 1};
    // A bypassed interval brings no vectors, and a forward-only use case brings a null backward
    // field.
    if (!in.dyn_ctrls.interp_bypass) in.mbi = {fwd.get(), usecase.mv_dir == kMvDirectionForward ? nullptr : bwd.get()};
    if (usecase.ext_ds_en) Write(test::Draw(half_pan, time, 266, 166), *downscaled);
    in.ext_ds_frame = &downscaled->image;
    ++time;
  };

  // EXPECT rather than ASSERT, since ASSERT needs a function that returns void.
  EXPECT_EQ(rig.Open(), ZOX_OK);
  EXPECT_EQ(rig.Convert(Clip(kPan, c.frames, usecase.in_width, usecase.in_height)), ZOX_OK);
  // Two streams cut short at the same place would compare equal, so the end is checked here.
  EXPECT_TRUE(rig.last_meta.flags & ZOD_RELEASE_END_OF_STREAM);
  return rig.outputs;
}

class SameOutput : public testing::TestWithParam<Case> {};

TEST_P(SameOutput, InBothPipelines) {
  const std::vector<Output> sequential = Convert(GetParam(), ZOD_PIPELINE_SEQUENTIAL);
  const std::vector<Output> parallel = Convert(GetParam(), ZOD_PIPELINE_PARALLEL);
  // Two empty lists would match too.
  ASSERT_FALSE(sequential.empty());
  // Fatal, because the loop indexes both lists by the size of one.
  ASSERT_EQ(parallel.size(), sequential.size());
  for (size_t i = 0; i < parallel.size(); ++i) {
    // Times are compared exactly, without a tolerance.
    EXPECT_EQ(std::pair(parallel[i].time, parallel[i].flags), std::pair(sequential[i].time, sequential[i].flags)) << i;
    EXPECT_TRUE(parallel[i].picture == sequential[i].picture) << "output " << i;
  }
}

const Case kCases[] = {
    {"Linear", kWithEngines, IMAGE_FMT_NV12, Extra::kNone, 0, FixedRate(1), 6},
    {"LinearInBatches", kWithEngines, IMAGE_FMT_NV21, Extra::kNone, 0, FixedRate(7), 4},
    {"LinearTwoSlots", kWithEngines, IMAGE_FMT_NV12, Extra::kNone, 1, NominalRates(24, 60)},
    {"LinearOneSlot", kWithEngines, IMAGE_FMT_NV12, Extra::kNone, 2, FixedRate(7), 3},
    {"FewerFramesOut", kWithEngines, IMAGE_FMT_NV12, Extra::kNone, 0, NominalRates(60, 24), 7},
    {"Brel", kWithEngines, IMAGE_FMT_NV12_BREL, Extra::kNone, 0, NominalRates(24, 60)},
    {"BrelTp10", kWithEngines, IMAGE_FMT_TP10_BREL, Extra::kNone, 1, FixedRate(1)},
    {"HalfRes", kWithEngines, IMAGE_FMT_NV12, Extra::kHalfRes, 0, FixedRate(1)},
    {"HalfResTp10", kWithEngines, IMAGE_FMT_TP10_BREL, Extra::kHalfRes, 0, FixedRate(1), 4},
    {"HostMotion", kWithEngines, IMAGE_FMT_NV12, Extra::kHostMotion, 0, FixedRate(7), 4},
    {"HostMotionOneSlot", kWithEngines, IMAGE_FMT_NV12, Extra::kHostMotion, 1, FixedRate(1), 3},
    {"HostDownscale", kWithEngines, IMAGE_FMT_NV12, Extra::kHostDownscale, 0, FixedRate(1), 4},
    {"HostDownscaleBrel", kWithEngines, IMAGE_FMT_NV12_BREL, Extra::kHostDownscale, 0, FixedRate(1), 4},
    {"FullSearch", kWithEngines, IMAGE_FMT_NV12, Extra::kFullSearch, 0, NominalRates(24, 60), 4},
    {"NewControls", kWithEngines, IMAGE_FMT_NV12, Extra::kNewControls, 0, {}, 6},
    {"ForwardMotion", kWithEngines, IMAGE_FMT_NV12, Extra::kForwardMotion, 0, {}, 6},
    {"Scaling", kWithEngines, IMAGE_FMT_NV12, Extra::kScaling, 0, FixedRate(1)},
    {"ScalingInBatches", kWithEngines, IMAGE_FMT_NV12, Extra::kScaling, 1, FixedRate(7), 3},
    {"ScalingOneFrame", kWithEngines, IMAGE_FMT_NV12, Extra::kScaling, 0, FixedRate(1), 1},
    {"ScalingOneFrameOneSlot", kWithEngines, IMAGE_FMT_NV12, Extra::kScaling, 2, FixedRate(1), 1},
    {"Software", kWithoutEngines, IMAGE_FMT_NV12, Extra::kNone, 0, NominalRates(24, 60), 4},
    {"SoftwareOneSlot", kWithoutEngines, IMAGE_FMT_NV12, Extra::kHostMotion, 2, FixedRate(1), 3},
    {"SoftwareBrel", kWithoutEngines, IMAGE_FMT_NV12_BREL, Extra::kNone, 0, FixedRate(7), 3},
};
// The row's name becomes the end of the test's name, as in
// Driver/SameOutput.InBothPipelines/Linear, so it must be unique and have only letters, digits and
// underscores.
INSTANTIATE_TEST_SUITE_P(Driver, SameOutput, testing::ValuesIn(kCases),
                         [](const auto& info) { return info.param.name; });

}  // namespace
}  // namespace driver_test
