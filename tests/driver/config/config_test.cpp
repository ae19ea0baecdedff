/*
 * Checks how driver parameters and a usecase become a configuration, without running any frames.
 * Most tests take one of two base usecases, full HD or UHD, change a copy of it, and pass it to
 * ConfigurationContext or to the functions that return the module and data descriptions. The
 * results cover refusals with their log text, the working size, buffer layouts, enabled modules,
 * frame rates, thread counts and prefetch depth. Whether the parameters offer the engines is
 * varied as well, since it decides what can be served.
 */
#include "driver/config/config.h"

#include <gtest/gtest.h>

#include <cmath>

#include "driver/config/config_context.h"
#include "driver/driver_rig.h"
#include "driver/outputs/output_ops.h"
#include "platform_test.h"
#include "support/log_capture.h"

namespace driver_test {
namespace {

using namespace zod::driver::impl;
using UsecaseParams = zod_driver_usecase_params_t;

// Takes the usecase by value, so the shared constants below stay as they are.
UsecaseParams Changed(UsecaseParams usecase, const std::function<void(UsecaseParams&)>& change) {
  change(usecase);
  return usecase;
}

const UsecaseParams kFullHd = Usecase(IMAGE_FMT_NV12, 1920, 1080);
const UsecaseParams kUhd = Usecase(IMAGE_FMT_NV12, 3840, 2160);

// Half of UHD is 1920x1080. The height is a parameter so that a test can also ask for one that
// does not fit.
UsecaseParams UhdWithDownscaled(image_fmt_t fmt, uint32_t height) {
  return Changed(
      kUhd, [=](auto& u) { u.ext_ds_en = 1, u.ext_ds_fmt = fmt, u.ext_ds_width = 1920, u.ext_ds_height = height; });
}

// Halves the input and leaves the output, so the driver would have to scale: UHD becomes 1920x1080
// in and 3840x2160 out.
UsecaseParams FromHalfSize(const UsecaseParams& usecase, uint32_t scale_mode_disable) {
  return Changed(usecase,
                 [=](auto& u) { u.in_width /= 2, u.in_height /= 2, u.scale_mode_disable = scale_mode_disable; });
}

// Uses EXPECT because ASSERT cannot leave a function that returns a value. After a failure the
// caller still gets the configuration, and the test goes on.
ModulesUsecaseConfig ModulesOf(const UsecaseParams& usecase, const zod_driver_params_t& params = kWithEngines) {
  const auto [status, config] = GetDriverModulesUsecaseConfig(params, usecase, {});
  EXPECT_EQ(status, ZOX_OK);
  return config;
}

TEST(Config, RefusesWhatCannotBeServed) {
  const struct {
    UsecaseParams usecase;
    zod_driver_params_t params;
    const char* message;
    // A flexible configuration accepts what a strict one refuses, except in the case that sets
    // this.
    bool also_flexible = false;
  } cases[] = {
      {Changed(Usecase(IMAGE_FMT_NV12, 1280, 720), [](auto& u) { u.force_half_res = 2; }), kWithoutEngines,
       "VerifyConfiguration: Unsupported resolution 1280x720, this resolution requires the use of FINT.\n"},
      {Usecase(IMAGE_FMT_P010, 1920, 1080), kWithoutEngines,
       "VerifyConfiguration: Unsupported format 17, this format requires the use of FINT.\n"},
      {UhdWithDownscaled(IMAGE_FMT_NV12, 1088), kWithEngines,
       "CheckExtDownScaleParams: Unsupported external downscale resolution 1920x1088, expected resolution 1920x1080 "
       "instead\nVerifyConfiguration: Invalid downscale parameters\n"},
      {UhdWithDownscaled(IMAGE_FMT_NV21, 1080), kWithEngines,
       "CheckExtDownScaleParams: Unsupported external downscale format 5 with in format 2\n"
       "VerifyConfiguration: Invalid downscale parameters\n"},
      {Usecase(IMAGE_FMT_P010, 1920, 1080), kWithEngines,
       "VerifyConfiguration: Unsupported format 17, P010 linear format is not currently supported.\n"},
      {Changed(kFullHd, [](auto& u) { u.full_search_me_en = u.ext_mbi_en = 1; }), kWithEngines,
       "VerifyConfiguration: Full search motion estimation cannot be enabled with external MBI.\n"},
      {Changed(kFullHd, [](auto& u) { u.full_search_me_en = u.force_gme_disable = 1; }), kWithEngines,
       "VerifyConfiguration: Full search motion estimation cannot be enabled with GME disabled.\n"},
      {FromHalfSize(kFullHd, 0), kWithEngines,
       "VerifyConfiguration: Scaling is not supported unless running in half-res mode.\n"},
      // Scaling without FINT.
      {FromHalfSize(kUhd, 0), kWithoutEngines,
       "VerifyConfiguration: Unsupported resolution 1920x1080, this resolution requires the use of FINT.\n"},
      {FromHalfSize(kUhd, 1), kWithEngines,
       "VerifyConfiguration: Scale mode can not be disabled if the input and output frame parameters dont match\n",
       true},
  };
  for (const auto& c : cases) {
    LogCapture log;
    ConfigurationContext ctx;
    EXPECT_EQ(ctx.Init(c.params, c.usecase, /*is_flexible=*/false), ZOX_FAILED);
    // Compares the whole log, so it has to come before the flexible attempt, which may log as
    // well.
    EXPECT_EQ(log.Text(), std::string(c.message) + "Init: Invalid configuration\n");
    EXPECT_EQ(ctx.Init(c.params, c.usecase, /*is_flexible=*/true), c.also_flexible ? ZOX_FAILED : ZOX_OK) << c.message;
  }
}

// Up to 1920x1088, in either orientation, the frame is processed at full size; above that, at
// half. Odd halves go up to an even number: 1090 / 2 = 545 becomes 546, and 2162 / 2 = 1081
// becomes 1082. A flexible configuration goes further up, from 1080 to 1088.
TEST(Config, WorksAtHalfOfALargeOutput) {
  const struct {
    uint32_t width, height;
    bool flexible;
    uint32_t proc_width, proc_height;
  } cases[] = {
      {1920, 1088, false, 1920, 1088}, {1088, 1920, false, 1088, 1920}, {1920, 1090, false, 960, 546},
      {3840, 2160, false, 1920, 1080}, {2160, 3840, false, 1080, 1920}, {3840, 2162, false, 1920, 1082},
      {3840, 2160, true, 1920, 1088},  {2160, 3840, true, 1088, 1920},
  };
  for (const auto& c : cases) {
    ConfigurationContext ctx;
    ASSERT_EQ(ctx.Init(kWithEngines, Usecase(IMAGE_FMT_NV12, c.width, c.height), c.flexible), ZOX_OK);
    EXPECT_EQ(std::pair(ctx.proc_frame.width, ctx.proc_frame.height), std::pair(c.proc_width, c.proc_height));
  }
}

TEST(Config, LaysTheInputCopyOutForItsReaders) {
  // With the engines the rows are padded from 1920 to 2048 bytes; without them they are packed.
  // The number of lines is the same.
  for (const auto& [params, stride] : {std::pair{kWithEngines, 2048u}, {kWithoutEngines, 1920u}}) {
    const auto [status, desc] = GetDriverDataDesc(params, kFullHd);
    ASSERT_EQ(status, ZOX_OK);
    EXPECT_EQ(desc.in_copy_image.fmt_desc.planes[0].stride, stride);
    EXPECT_EQ(desc.in_copy_image.fmt_desc.planes[0].scanlines, 1080u);
    // 1920 / 8 by 1080 / 8, and below it the same for 16, where 67.5 goes up to 68.
    EXPECT_EQ(desc.optical_flow_mbi.mbi.mbi_desc, (zod_mbi_desc_t{5, 240, 135}));
    EXPECT_EQ(desc.optical_flow_mbi.mbi.low_res_mbi_desc, (zod_mbi_desc_t{5, 120, 68}));
    // Input and output match in size and are plain NV12, so neither intermediate image is wanted.
    // The linear output depends on FINT.
    EXPECT_EQ(desc.in_downshift_image.batch_size + desc.in_upscaled_image.batch_size, 0);
    EXPECT_EQ(desc.out_linear_image.batch_size, params.fint_supported ? 1 : 0);
  }
}

TEST(Config, EnablesTheModulesThatAUsecaseNeeds) {
  // One string for the whole set, so a module enabled by mistake fails the comparison too, and the
  // message names it.
  const auto enabled = [](const ModulesUsecaseConfig& c) {
    return std::string(c.downscaler_en ? "downscaler " : "") + (c.breldma_en ? "brel " : "") +
           (c.optical_flow_en ? "flow " : "") + (c.fint_en ? "fint " : "") + (c.mvr_en ? "mvr " : "");
  };
  const UsecaseParams with_options = Changed(UhdWithDownscaled(IMAGE_FMT_NV12, 1080),
                                             [](auto& u) { u.full_search_me_en = u.camera_2x_into_1x_mv = 1; });
  EXPECT_EQ(enabled(ModulesOf(kFullHd)), "flow fint mvr ");
  EXPECT_EQ(enabled(ModulesOf(kFullHd, kWithoutEngines)), "flow ");
  EXPECT_EQ(enabled(ModulesOf(Usecase(IMAGE_FMT_TP10_BREL, 3840, 2160))), "downscaler brel flow fint mvr ");
  EXPECT_EQ(enabled(ModulesOf(with_options)), "fint ");
  // The same options with fewer abilities in the parameters: downscaler, flow and MVR come back,
  // so a usecase option counts only where the driver supports it.
  EXPECT_EQ(enabled(ModulesOf(with_options, {.fint_supported = 1, .mvr_supported = 1})), "downscaler flow fint mvr ");
}

// Fractions are cut off, and zero, negative and NAN hints fall back to 30. The upper limit is half
// of INT32_MAX because optical flow runs at twice the rate: 2 * 1073741823 = 2147483646 still
// fits.
TEST(Config, TurnsAnyFrameRateHintIntoEngineRates) {
  const struct {
    double hint;
    uint32_t actual;
  } cases[] = {{23.976, 23}, {0, 30}, {-5, 30}, {NAN, 30}, {1e300, INT32_MAX / 2}};
  for (const auto& c : cases) {
    const ModulesUsecaseConfig config = ModulesOf(Changed(kUhd, [&](auto& u) { u.frame_rate_hint = c.hint; }));
    EXPECT_EQ(config.downscaler_usecase.actual_fps, c.actual);
    EXPECT_EQ(config.downscaler_usecase.operational_fps, c.actual);
    EXPECT_EQ(config.optical_flow_usecase.operational_fps, 2 * c.actual);
  }
  // A voted rate takes the place of the hint. It is cut from 90.5 to 90 and goes to both engines
  // as it is, without doubling for optical flow.
  const auto voted = GetDriverModulesUsecaseConfig(kWithEngines, kUhd, {.ocra = {90.5f}}).second;
  EXPECT_EQ(voted.downscaler_usecase.operational_fps, 90u);
  EXPECT_EQ(voted.optical_flow_usecase.operational_fps, 90u);
}

TEST(Config, GivesTheAlgorithmNoMoreThreadsThanVectorUnits) {
  const auto threads = [](uint32_t units, uint32_t wanted) {
    // Drops the result forced by the previous call before a new one is set.
    platform_reset();
    // Used here to choose the answer rather than to fail: the unit count sits above the low eight
    // bits, so 4 units are 0x400.
    platform_fail("mosk_sebu_get_units", 0, units << 8);
    const auto usecase =
        Changed(kFullHd, [=](auto& u) { u.algo_threads_override_en = 1, u.algo_num_threads = wanted; });
    const auto [status, config] = GetDriverModulesUsecaseConfig(kWithEngines, usecase, {});
    // -1 stands for a refused configuration, which no thread count can be mistaken for.
    return status == ZOX_OK ? static_cast<int>(config.algo_top_usecase.num_threads) : -1;
  };
  LogCapture log;
  // A wish of 0 leaves the choice to the driver, which takes 6 or the number of units if that is
  // smaller. A smaller wish is kept, but with no units at all even a wish of 2 is refused.
  EXPECT_EQ(threads(8, 0), 6);
  EXPECT_EQ(threads(4, 0), 4);
  EXPECT_EQ(threads(4, 2), 2);
  EXPECT_EQ(threads(0, 2), -1);
  EXPECT_TRUE(log.Contains("Failed to get maximum number of algo threads to use"));
}

TEST(Config, FintPrefetchesDeeperForSmallCompressedFrames) {
  // It takes both conditions: the large compressed frame and the small linear one stay at 64.
  EXPECT_EQ(GetFintCtrls(Usecase(IMAGE_FMT_NV12_BREL, 1088, 1920)).prefetch_fifo_depth, 128);
  EXPECT_EQ(GetFintCtrls(Usecase(IMAGE_FMT_NV12_BREL, 3840, 2160)).prefetch_fifo_depth, 64);
  EXPECT_EQ(GetFintCtrls(kFullHd).prefetch_fifo_depth, 64);
}

}  // namespace
}  // namespace driver_test
