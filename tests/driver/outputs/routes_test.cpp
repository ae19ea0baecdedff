// Moving pictures through every route of the driver.
#include <gtest/gtest.h>

#include <cmath>

#include "driver/driver_rig.h"
#include "platform_test.h"
#include "support/log_capture.h"
#include "zox/memory/align.h"

namespace driver_test {
namespace {

const test::Scene kPan = test::Pan(8, -4);

double Psnr(const std::vector<uint8_t>& a, const std::vector<uint8_t>& b) {
  return test::Psnr(test::MeanSquaredError(a, b));
}

// Inputs come out unchanged, and new frames are much nearer the truth than a plain mix of their neighbours.
void ExpectTrueToTheScene(const Rig& rig, const test::Scene& scene, const std::vector<Picture>& clip) {
  // 6 dB means that the mean squared error of the plain mix is about four times as large.
  constexpr double kLeastGainDb = 6;
  for (const Output& output : rig.outputs) {
    SCOPED_TRACE("output at time " + std::to_string(output.time));
    // The cut gives the input at or before the output: time 1.5 has 1 as its previous input and 2
    // as its next. A time between inputs lies before the last one, so clip[previous + 1] exists.
    const int previous = static_cast<int>(output.time);
    if (output.time == previous) {
      EXPECT_EQ(output.flags, ZOD_OUT_FILLED | ZOD_OUT_LEFT_EQUIV | ZOD_OUT_LEADING_COPY);
      EXPECT_TRUE(output.picture == clip[previous]);
      continue;
    }
    ASSERT_EQ(output.flags, ZOD_OUT_FILLED);
    const Picture truth = test::Draw(scene, output.time, clip[0].width, clip[0].height);
    // The weight counts in 256ths of the interval, so a time of 1.25 mixes in 64/256 of the later
    // picture.
    const Picture mix = test::Blend(clip[previous], clip[previous + 1], std::lround((output.time - previous) * 256));
    EXPECT_GT(Psnr(output.picture.luma, truth.luma), Psnr(mix.luma, truth.luma) + kLeastGainDb);
    EXPECT_GT(Psnr(output.picture.chroma, truth.chroma), Psnr(mix.chroma, truth.chroma) + kLeastGainDb);
  }
}

struct Route {
  const char* name;
  zod_driver_params_t params;
  image_fmt_t fmt;
  uint32_t width, height;
  // Rows that leave this out run at full resolution unless the driver itself chooses otherwise.
  bool half_res = false;
};

class Routes : public ::testing::TestWithParam<Route> {};

TEST_P(Routes, DrawTheFramesBetweenWithoutAllocating) {
  const Route& route = GetParam();
  zod_driver_usecase_params_t usecase = Usecase(route.fmt, route.width, route.height);
  usecase.force_half_res = route.half_res;
  Rig rig(usecase, route.params);
  ASSERT_EQ(rig.Open(), ZOX_OK);

  // At half resolution the motion stages see half the movement, so the scene pans twice as far
  // across and they still meet 8 pixels a frame.
  const test::Scene scene = IsHalfRes(usecase) ? test::Pan(16, -8) : test::Pan(8, -8);
  const std::vector<Picture> clip = Clip(scene, 3, route.width, route.height);
  ASSERT_EQ(rig.Convert(clip), ZOX_OK);
  // Three copies of inputs and one new frame in each of the two intervals.
  ASSERT_EQ(rig.outputs.size(), 5u);
  EXPECT_EQ(rig.last_meta.flags, ZOD_RELEASE_END_OF_SET | ZOD_RELEASE_END_OF_STREAM);
  ExpectTrueToTheScene(rig, scene, clip);

  // The count starts after a whole stream has run, so the check covers a stream on a driver that
  // is already open, at another rate than the first.
  rig.allocations = 0;
  rig.dyn = FixedRate(7);  // more than one batch on every route
  ASSERT_EQ(rig.Convert({clip[0], clip[1]}), ZOX_OK);
  // One interval at rate 7: the first input, seven new frames and the last input.
  ASSERT_EQ(rig.outputs.size(), 9u);
  EXPECT_EQ(rig.allocations, 0u);
  // Output i lies at i/8 of the interval. At 2/8 a pan of (8, -8) has moved by (2, -2), which is a
  // whole sample in the subsampled chroma too; at 1/8 it would be half a chroma sample.
  rig.outputs = {rig.outputs[2], rig.outputs[4], rig.outputs[6]};  // those that move by whole pixels
  ExpectTrueToTheScene(rig, scene, clip);
}

// Members not named here are zero, which leaves the engine options other than these two switched
// off.
constexpr zod_driver_params_t kWithoutMvr{.usecase_options_en = 1, .fint_supported = 1};

// The ragged sizes are multiples of neither 8 nor 16. Half of 742x498 is 371x249, odd in both
// directions, so those rows also cover the rounding of the half size. The last argument names each
// case after its route, so the names must be unique and hold nothing but letters, digits and
// underscores.
INSTANTIATE_TEST_SUITE_P(Driver, Routes,
                         ::testing::Values(Route{"Software", kWithoutEngines, IMAGE_FMT_NV12, 384, 256},
                                           Route{"SoftwareRagged", kWithoutEngines, IMAGE_FMT_NV21, 374, 250},
                                           Route{"Brel", kWithoutEngines, IMAGE_FMT_NV12_BREL, 384, 256},
                                           Route{"BrelRagged", kWithoutEngines, IMAGE_FMT_NV21_BREL, 374, 250},
                                           Route{"Fint", kWithEngines, IMAGE_FMT_NV12, 384, 256},
                                           Route{"FintWithoutMvr", kWithoutMvr, IMAGE_FMT_NV12, 384, 256},
                                           Route{"FintRagged", kWithEngines, IMAGE_FMT_NV21, 374, 250},
                                           Route{"FintPortrait", kWithEngines, IMAGE_FMT_NV12, 256, 384},
                                           Route{"FintBrel", kWithEngines, IMAGE_FMT_NV12_BREL, 384, 256},
                                           Route{"FintBrelRagged", kWithEngines, IMAGE_FMT_NV12_BREL, 374, 250},
                                           Route{"FintBrelP010", kWithEngines, IMAGE_FMT_P010_BREL, 384, 256},
                                           Route{"FintBrelTp10", kWithEngines, IMAGE_FMT_TP10_BREL, 374, 250},
                                           Route{"Large", kWithEngines, IMAGE_FMT_NV12, 1936, 320},
                                           Route{"HalfRes", kWithEngines, IMAGE_FMT_NV12, 768, 512, true},
                                           Route{"HalfResRagged", kWithEngines, IMAGE_FMT_NV21, 742, 498, true},
                                           Route{"HalfResBrel", kWithEngines, IMAGE_FMT_NV12_BREL, 742, 498, true},
                                           Route{"HalfResTp10", kWithEngines, IMAGE_FMT_TP10_BREL, 742, 498, true}),
                         [](const auto& info) { return info.param.name; });

TEST(FintRoute, ServesTheOptionsOfTheMotionStages) {
  const struct {
    const char* name;
    // A plain function pointer is enough because the lambdas capture nothing.
    void (*set)(zod_driver_usecase_params_t&);
  } cases[] = {
      {"no low resolution", [](auto& u) { u.low_res_mbi_disable = 1; }},
      {"no global motion estimation", [](auto& u) { u.force_gme_disable = 1; }},
      {"camera", [](auto& u) { u.camera_2x_into_1x_mv = 1; }},
      {"one thread", [](auto& u) { u.algo_threads_override_en = u.algo_num_threads = 1; }},
      {"reference forms", [](auto& u) { u.algo_threads_override_en = u.algo_usecase_flag = 1; }},
  };
  const std::vector<Picture> clip = Clip(kPan, 2, 384, 256);
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    Rig rig(Usecase(IMAGE_FMT_NV12, 384, 256));
    // The option has to be in place before Open, which sets the driver up from the usecase.
    c.set(rig.usecase);
    ASSERT_EQ(rig.Open(), ZOX_OK);
    ASSERT_EQ(rig.Convert(clip), ZOX_OK);
    ExpectTrueToTheScene(rig, kPan, clip);
  }
}

TEST(FintRoute, RefinesOnTheDownscaledFramesThemselves) {
  zod_driver_usecase_params_t usecase = Usecase(IMAGE_FMT_NV12, 768, 512);  // half of it is no stride that MVR takes
  usecase.force_half_res = 1;
  Rig rig(usecase);
  // The hook hands the driver a pointer to this object, so it lives in the test's scope and not in
  // the lambda.
  McConfig without_overlap;
  rig.complete_input = [&](InParams& in) {
    // Starts from the configuration that the rig supplies, so the one flag is all that differs.
    without_overlap = *in.mc_config;
    without_overlap.ref8.EN_MVR_FULLRES_NO_OVERLAP = 1;
    in.mc_config = &without_overlap;
  };
  ASSERT_EQ(rig.Open(), ZOX_OK);
  const test::Scene scene = test::Pan(16, -8);
  const std::vector<Picture> clip = Clip(scene, 2, 768, 512);
  ASSERT_EQ(rig.Convert(clip), ZOX_OK);
  ExpectTrueToTheScene(rig, scene, clip);
}

TEST(FintRoute, AFullSearchNeedsNoOpticalFlow) {
  zod_driver_usecase_params_t usecase = Usecase(IMAGE_FMT_NV12, 384, 256);
  usecase.full_search_me_en = 1;
  Rig rig(usecase);
  ASSERT_EQ(rig.Open(), ZOX_OK);
  // The count of optical flow sessions is taken after Open, where a session would have been
  // created.
  EXPECT_EQ(platform_kova_usage().sessions, 0u);
  ASSERT_EQ(rig.Convert(Clip(kPan, 2, 384, 256)), ZOX_OK);
  // Two inputs and the frame between them. The quality of that frame is not judged here, just that
  // the route delivers it.
  EXPECT_EQ(rig.outputs.size(), 3u);
}

TEST(FintRoute, CopiedOutputsEqualDirectOnes) {
  const std::vector<Picture> clip = Clip(kPan, 3, 384, 256);
  Rig rig(Usecase(IMAGE_FMT_NV12, 384, 256));
  rig.dyn = FixedRate(3);
  ASSERT_EQ(rig.Open(), ZOX_OK);
  // Each run has a log of its own, so the count starts at zero. It captures down to the medium
  // level to see the lines that report copy times.
  const auto convert = [&](size_t expected_copies) {
    LogCapture log(ZOX_LOG_MEDIUM);
    EXPECT_EQ(rig.Convert(clip), ZOX_OK);
    EXPECT_EQ(log.Count("Copy time(us)"), expected_copies);
    return rig.Pictures();
  };
  // The first run sets the reference: three logged copies, one for each input, with the new frames
  // written straight into the output frames.
  const std::vector<Picture> direct = convert(clip.size());  // the inputs only

  // One frame that does not suit the engine is enough. The last output goes into frame 0 again.
  rig.out_frames[2] = MakeFrame(IMAGE_FMT_NV12, 384, 256);
  // Each of the two intervals fills frame 2, and each adds a single logged copy for its new
  // frames: 3 + 2 = 5.
  EXPECT_TRUE(convert(clip.size() + 2) == direct);
  rig.out_frames[0] = MakeFrame(IMAGE_FMT_NV12, 384, 256);
  // The end of the stream delivers one output, into frame 0, and this now needs a copy as well: 3
  // + 3 = 6. The intervals gain nothing further, since frame 2 already made them copy.
  EXPECT_TRUE(convert(clip.size() + 3) == direct);
}

TEST(FintRoute, NothingButTheInputsShowsInAFrameOfRaggedSize) {
  const std::vector<Picture> clip = Clip(test::Pan(-8, -4), 3, 374, 250);  // draws the rim into the picture
  // Runs the clip over working memory that was filled with the given byte beforehand. Both runs
  // see the same inputs, so a difference between their pictures can come from nothing but leftover
  // memory.
  const auto convert = [&](uint8_t fill) {
    Rig rig(Usecase(IMAGE_FMT_NV12, 374, 250));
    rig.scratch = rig.MakeScratch(fill);
    // The filled memory has to be handed over before Open, which lays the driver's data out in it.
    EXPECT_EQ(rig.SetScratch(rig.scratch), ZOX_OK);
    EXPECT_EQ(rig.Open(), ZOX_OK);
    for (const int input_copy : {1, 2}) rig.scratch.memory[input_copy].Fill(fill);  // the open has cleared them
    EXPECT_EQ(rig.Convert(clip), ZOX_OK);
    return rig.Pictures();
  };
  EXPECT_TRUE(convert(0xA5) == convert(0));
}

TEST(ExternalInputs, TheHostsMotionTakesThePlaceOfTheOpticalFlow) {
  zod_driver_usecase_params_t usecase = Usecase(IMAGE_FMT_NV12, 384, 256);
  usecase.ext_mbi_en = usecase.low_res_mbi_en = 1;
  // One vector for each 8x8 block: 384 / 8 = 48 and 256 / 8 = 32. The low resolution field has
  // half as many each way, and its vectors are halved to match, (4, -2) for (8, -4).
  usecase.mbi_desc = {ZOD_MBI_DRUSK3, 48, 32};
  usecase.low_res_mbi_desc = {ZOD_MBI_DRUSK3, 24, 16};
  const UniformMotion fwd(usecase.mbi_desc, 8, -4), bwd(usecase.mbi_desc, -8, 4);
  const UniformMotion low_fwd(usecase.low_res_mbi_desc, 4, -2), low_bwd(usecase.low_res_mbi_desc, -4, 2);
  const std::vector<Picture> clip = Clip(kPan, 3, 384, 256);

  const struct {
    uint32_t mv_dir;
    zod_driver_mbi_in_params_t mbi;
    // Null means that the conversion has to succeed; otherwise this is how the log must begin.
    const char* refusal = nullptr;
  } cases[] = {
      {kMvDirectionBoth, {fwd.get(), bwd.get(), low_fwd.get(), low_bwd.get()}},
      {kMvDirectionForward, {fwd.get(), nullptr, low_fwd.get(), nullptr}},
      {kMvDirectionBackward, {nullptr, bwd.get(), nullptr, low_bwd.get()}},
      {kMvDirectionBoth,
       {fwd.get(), bwd.get(), low_fwd.get(), nullptr},
       "TranslateMbi: Received null source MBI\nTranslateMbi: Failed to translate low-res backward MBI\n"},
      {kMvDirectionForward, {low_fwd.get()}, "TranslateMbi: Source and destination MBI have differing descriptors\n"},
  };
  for (const auto& c : cases) {
    // The row's index. This works because c is a reference into the array; a copy would have an
    // unrelated address.
    SCOPED_TRACE(&c - cases);
    usecase.mv_dir = c.mv_dir;
    Rig rig(usecase);
    rig.complete_input = [&](InParams& in) { in.mbi = c.mbi; };
    ASSERT_EQ(rig.Open(), ZOX_OK);
    // With motion from the host no optical flow session is opened, not even for the rows that give
    // one direction.
    EXPECT_EQ(platform_kova_usage().sessions, 0u);
    LogCapture log;
    ASSERT_EQ(rig.Convert(clip), c.refusal ? ZOX_FAILED : ZOX_OK) << log.Text();
    if (c.refusal) {
      // Position 0 means that the refusal is the first thing logged; later stages may add lines of
      // their own.
      EXPECT_EQ(log.Text().find(c.refusal), 0u) << log.Text();
    } else {
      ExpectTrueToTheScene(rig, kPan, clip);
    }
  }
}

TEST(ExternalInputs, TheHostsDownscaledFramesTakeThePlaceOfTheDownscaler) {
  const test::Scene scene = test::Pan(16, -8);
  // Pixel x of the half-size picture covers pixels 2x and 2x + 1 of the full one, whose middle is
  // 2x + 0.5. Pixel 3, for instance, samples the scene at 6.5, between 6 and 7.
  const test::Scene half_scene = [&](double x, double y, double time) { return scene(2 * x + 0.5, 2 * y + 0.5, time); };
  const std::vector<Picture> clip = Clip(scene, 3, 768, 512);
  const std::vector<Picture> half_clip = Clip(half_scene, 3, 384, 256);

  const struct {
    // The two formats need not agree: some rows pair different chroma orders, or a BREL input with
    // a plain downscaled frame.
    image_fmt_t fmt, downscaled_fmt;
  } cases[] = {{IMAGE_FMT_NV12, IMAGE_FMT_NV12},      {IMAGE_FMT_NV21, IMAGE_FMT_NV21},
               {IMAGE_FMT_NV21, IMAGE_FMT_NV12},      {IMAGE_FMT_NV12_BREL, IMAGE_FMT_NV12_BREL},
               {IMAGE_FMT_NV21_BREL, IMAGE_FMT_NV12}, {IMAGE_FMT_P010_BREL, IMAGE_FMT_P010_BREL},
               {IMAGE_FMT_TP10_BREL, IMAGE_FMT_NV12}};
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    zod_driver_usecase_params_t usecase = Usecase(c.fmt, 768, 512);
    usecase.force_half_res = usecase.ext_ds_en = 1;
    usecase.ext_ds_fmt = c.downscaled_fmt;
    usecase.ext_ds_width = 384;
    usecase.ext_ds_height = 256;
    Rig rig(usecase);
    ASSERT_EQ(rig.Open(), ZOX_OK);

    const auto downscaled = MakeFrame(c.downscaled_fmt, 384, 256);
    // Counts the inputs given. The hook reads one half-size picture for each call and has no bound
    // check, so it must be replaced before a further input is fed.
    size_t next = 0;
    rig.complete_input = [&](InParams& in) {
      // One frame serves for all inputs, so it is rewritten before each of them is processed.
      Write(half_clip[next++], *downscaled);
      in.ext_ds_frame = &downscaled->image;
    };
    ASSERT_EQ(rig.Convert(clip), ZOX_OK);
    ExpectTrueToTheScene(rig, scene, clip);

    LogCapture log;
    // Without the hook the downscaled frame stays null, which has to be refused when the usecase
    // promises one.
    rig.complete_input = nullptr;
    EXPECT_EQ(rig.Feed(&clip[0]), ZOX_FAILED);
    EXPECT_TRUE(log.Contains("Null input/output for downscale")) << log.Text();
    // The full 768x512 input stands in for the 384x256 frame that the usecase declares, so its
    // size gives it away.
    rig.complete_input = [&](InParams& in) { in.ext_ds_frame = in.in_frame; };
    EXPECT_EQ(rig.Feed(&clip[0]), ZOX_FAILED);
    EXPECT_TRUE(log.Contains("Invalid external downscaled frame")) << log.Text();
  }
}

}  // namespace
}  // namespace driver_test
