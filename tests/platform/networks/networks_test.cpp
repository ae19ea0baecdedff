// The trained networks on the real runtime. Every run computes a whole module, so runs are few and modules small.
#include <gtest/gtest.h>

#include <cmath>
#include <string>

#include "super_res/nn_stage.h"
#include "support/owned_image.h"
#include "support/super_res_session.h"
#include "train_networks/pictures.h"

namespace test {
namespace {

using train::Picture;

// The enlargement as a fraction: 3 and 2 turn a side of 24 into 36.
struct Scale {
  int num, den;
};

class Networks : public testing::TestWithParam<Scale> {
 protected:
  // Divides without a remainder only if side * num is a multiple of den, so sides used at 3/2 have
  // to be even.
  int Enlarged(int side) const { return side * GetParam().num / GetParam().den; }

  // The luma that a session makes of a grey picture.
  Picture Upscale(const Picture& small) {
    const uint32_t from = small.side, to = Enlarged(small.side);
    OwnedImage in(DescOf(IMAGE_FMT_NV12, from, from), 128), out(DescOf(IMAGE_FMT_NV12, to, to));
    // Copies all rows in one go, which needs an image whose rows follow each other without gaps.
    std::copy(small.pixels.begin(), small.pixels.end(), in.Row(0, 0));
    EXPECT_EQ(session_.Open({.in = {IMAGE_FMT_NV12, from, from}, .out = {IMAGE_FMT_NV12, to, to}}), ZOX_OK);
    EXPECT_EQ(super_res_process(session_, &in.image, &out.image, 0), ZOX_OK);
    EXPECT_EQ(session_.Close(), ZOX_OK);
    Picture large(to);
    std::copy_n(out.Row(0, 0), to * to, large.pixels.begin());
    return large;
  }

  SuperResSession session_;
};

// Cuts the top left part when side is smaller than the picture. When it is larger, Nearest
// supplies the repeated edge, so the same function also pads.
Picture Corner(const Picture& picture, int side) {
  Picture corner(side);
  for (int y = 0; y < side; ++y) {
    for (int x = 0; x < side; ++x) corner.At(x, y) = picture.Nearest(x, y);
  }
  return corner;
}

// A sum, not a mean: it is used in a ratio of two pictures of equal size, where the count cancels
// out.
double SquaredError(const Picture& a, const Picture& b) {
  double sum = 0;
  for (size_t i = 0; i < a.pixels.size(); ++i) sum += std::pow(a.pixels[i] - b.pixels[i], 2);
  return sum;
}

TEST_P(Networks, LeaveFlatPicturesAsTheyAre) {
  for (const int level : {0, 77, 255}) {
    EXPECT_EQ(Upscale(Picture(24, level)).pixels, Picture(Enlarged(24), level).pixels) << level;
  }
}

// The ramp rises by 9 per pixel, so a shift of half a source pixel would be off by 4.5, well
// beyond the tolerance of 1. At twice the size, column 12 lies at 12.5 * 24 / 48 - 0.5 = 5.75 and
// should be 67.75. The outer quarters are left out because the repeated edge flattens the ramp
// there.
TEST_P(Networks, CentreThePicture) {
  Picture ramp(24);
  for (int i = 0; i < 24 * 24; ++i) ramp.pixels[i] = 16 + 9 * (i % 24);
  const Picture large = Upscale(ramp);
  for (int y = 0; y < large.side; ++y) {
    for (int x = Enlarged(6); x < Enlarged(18); ++x) {
      ASSERT_NEAR(large.Nearest(x, y), 16 + 9 * ((x + 0.5) * ramp.side / large.side - 0.5), 1) << x << ", " << y;
    }
  }
}

TEST_P(Networks, BeatLanczosOnPicturesThatTheyHaveNotSeen) {
  train::Random random(2);
  for (const train::Filter filter : {train::Filter::kCubic, train::Filter::kLanczos}) {
    const Picture original = train::DrawPicture(random);
    const Picture small = Resize(original, original.side * GetParam().den / GetParam().num, filter);
    const Picture lanczos = Resize(small, original.side, train::Filter::kLanczos);
    // The errors' ratio in decibels, positive when the network is closer to the original. The 0.7
    // asked for means that Lanczos has about 1.17 times the squared error.
    const double gain_db = 10 * std::log10(SquaredError(lanczos, original) / SquaredError(Upscale(small), original));
    EXPECT_GT(gain_db, 0.7);
  }
}

// The same picture, by itself and with its edge repeated until it needs the next module.
TEST_P(Networks, GiveTheSameInModulesOfAnySize) {
  Picture noise(24);
  Random random(1);
  for (float& pixel : noise.pixels) pixel = random.Byte();
  // Both sides suit their factors: 580 at 3/2 gives exactly 870.
  const int beyond_smallest = GetParam().den == 1 ? 388 : 580;
  // Pads before enlarging and cuts afterwards, so both pictures show the same 24x24 noise and must
  // agree exactly, whatever surrounds it in the larger module.
  EXPECT_EQ(Upscale(noise).pixels, Corner(Upscale(Corner(noise, beyond_smallest)), Enlarged(noise.side)).pixels);
}

INSTANTIATE_TEST_SUITE_P(, Networks, testing::Values(Scale{2, 1}, Scale{3, 1}, Scale{3, 2}), [](const auto& info) {
  return std::to_string(info.param.num) + "Over" + std::to_string(info.param.den);
});

// Each use case gives the source and target sides, followed by the expected input size of the
// module. A source 360 high gets 384 rows, one 1080 wide gets 1152 columns, and one 2560 wide gets
// no module.
TEST(ModuleTable, OffersTheSmallestSizeThatFitsAndNothingWiderThanASessionTakes) {
  const struct {
    super_res_nn_open_params_t use_case;
    uint32_t width, height;  // 0: none
  } kCases[] = {
      {{640, 360, 1280, 720}, 640, 384},      {{1920, 1080, 3840, 2160}, 1920, 1088},
      {{1080, 1920, 2160, 3840}, 1152, 1920}, {{1280, 720, 3840, 2160}, 1280, 736},
      {{720, 1280, 1080, 1920}, 768, 1280},   {{2432, 1368, 3648, 2052}, 2432, 1376},
      {{2560, 1440, 3840, 2160}, 0, 0},
  };
  super_res_nn_ctx_t stage;
  ASSERT_EQ(super_res_nn_init(&stage), ZOX_OK);
  EXPECT_EQ(super_res_nn_load_modules(&stage), ZOX_OK);
  for (const auto& c : kCases) {
    // Cleared in each round, so a refused open leaves the 0x0 that the table expects for no
    // module.
    super_res_nn_tensor_configs_t configs = {};
    if (super_res_nn_open(&stage, &c.use_case) == ZOX_OK) {
      super_res_nn_get_tensor_configs(&stage, &configs);
      // Closed only after a successful open, which leaves the stage free for the next use case.
      super_res_nn_close(&stage);
    }
    EXPECT_EQ(configs.in.desc.width, c.width);
    EXPECT_EQ(configs.in.desc.height, c.height);
  }
  super_res_nn_destroy(&stage);
}

}  // namespace
}  // namespace test
