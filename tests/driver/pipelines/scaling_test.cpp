// Use cases that scale, with a network that adds nothing to the bilinear picture and counts its runs.
#include <gtest/gtest.h>

#include "driver/driver_rig.h"
#include "support/fake_networks.h"
#include "support/log_capture.h"
#include "support/super_res_session.h"

namespace driver_test {
namespace {

// Streams smaller than 768x480 are scaled up and interpolated by a driver whose super resolution
// runs on fake networks. The expected pictures come from a super resolution session opened apart
// from the driver, with the same networks in place. Each test therefore sets up its FakeNetworks
// before the Rig, and reads run and close counts from it afterwards. The other two tests look at
// the session's end and at a refused open, with the captured log as evidence.
constexpr int kOutWidth = 768;
constexpr int kOutHeight = 480;
// Both lead to 768x480: 384x240 times 2/1, and 512x320 times 3/2.
const std::vector<test::FakeNetworks::Module> kModules = {{2, 1, 384, 240}, {3, 2, 512, 320}};

zod_driver_usecase_params_t ScalingUsecase(int in_width, int in_height) {
  zod_driver_usecase_params_t usecase = Usecase(IMAGE_FMT_NV12, kOutWidth, kOutHeight);
  usecase.in_width = in_width;
  usecase.in_height = in_height;
  usecase.force_half_res = 1;
  usecase.scale_mode_disable = 0;
  return usecase;
}

// Opens a session for this one picture, so it needs a FakeNetworks alive in the calling test.
Picture Upscaled(const Picture& picture) {
  const auto in = MakeFrame(IMAGE_FMT_NV12, picture.width, picture.height);
  const auto out = MakeFrame(IMAGE_FMT_NV12, kOutWidth, kOutHeight);
  Write(picture, *in);
  const image_fmt_desc_t& size = in->image.fmt_desc;
  test::SuperResSession session;
  EXPECT_EQ(session.Open({.in = {size.fmt, size.width, size.height}, .out = {size.fmt, kOutWidth, kOutHeight}}),
            ZOX_OK);
  EXPECT_EQ(super_res_process(session, &in->image, &out->image, 0), ZOX_OK);
  return Read(*out);
}

TEST(Scaling, UpscalesEachInputOnceAndInterpolatesBetweenThose) {
  // From half the size the inputs are the processing frames; from two thirds they are downscaled first.
  for (const auto& [width, height] : {std::pair{384, 240}, {512, 320}}) {
    SCOPED_TRACE(width);
    test::FakeNetworks libs(kModules);
    Rig rig(ScalingUsecase(width, height));
    ASSERT_EQ(rig.Open(), ZOX_OK);
    const test::Scene scene = test::Pan(8, -8);
    const std::vector<Picture> clip = Clip(scene, 3, width, height);
    ASSERT_EQ(rig.Convert(clip), ZOX_OK);
    // Read before the first call of Upscaled, which runs a session of its own.
    EXPECT_EQ(libs.executions, 3);

    const std::vector<Picture> out = rig.Pictures();
    ASSERT_EQ(out.size(), 5u);
    // Integer division: outputs 0, 2 and 4 are inputs 0, 1 and 2.
    for (int i : {0, 2, 4}) EXPECT_TRUE(out[i] == Upscaled(clip[i / 2]));
    for (int i : {1, 3}) {
      // Division by 2.0 gives the times halfway, 0.5 and 1.5.
      const Picture truth = Upscaled(test::Draw(scene, i / 2.0, width, height));
      // A plain blend of the two neighbours has to be more than four times as far from the truth.
      EXPECT_LT(4 * test::MeanSquaredError(out[i].luma, truth.luma),
                test::MeanSquaredError(test::Blend(out[i - 1], out[i + 1], 128).luma, truth.luma));
    }

    // A second stream on the same open driver, with nothing left over from the first.
    ASSERT_EQ(rig.Convert({clip[1]}), ZOX_OK);
    EXPECT_TRUE(rig.Pictures() == std::vector{Upscaled(clip[1])}) << "a stream of one frame";
  }
}

TEST(Scaling, TheSessionIsEndedInOrderWhenTheDriverDiesOpen) {
  test::FakeNetworks libs(kModules);
  LogCapture log;
  {
    // The inner scope destroys the open driver while the log and the libraries are still there to
    // be asked.
    Rig rig(ScalingUsecase(384, 240));
    ASSERT_EQ(rig.Open(), ZOX_OK);
    EXPECT_EQ(rig.driver.EnterSleep(), ZOX_OK);
    EXPECT_EQ(rig.driver.ExitSleep(), ZOX_OK);
  }
  EXPECT_FALSE(log.Contains("super_res")) << log.Text();
  EXPECT_TRUE(libs.networks.closes == 1 && libs.runtime.closes == 1);
}

TEST(Scaling, IsRefusedAtOpenWithoutANetwork) {
  // With an empty module list no pair of sizes can be served, and Open has to say so instead of
  // the first call.
  test::FakeNetworks libs(std::vector<test::FakeNetworks::Module>{});
  LogCapture log;
  Rig rig(ScalingUsecase(384, 240));
  EXPECT_NE(rig.Open(), ZOX_OK);
  EXPECT_TRUE(log.Contains("Unsupported input/output resolution pair: 384x240 to 768x480\n")) << log.Text();
}

}  // namespace
}  // namespace driver_test
