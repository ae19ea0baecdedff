/*
 * Runs the gradient, low-resolution search and cross-check kernels on generated pictures with a
 * known shift, and compares their output with fixed numbers or with the plain search. A Level
 * supplies the picture, gradients and means that a kernel reads; a LowResField receives its
 * vectors and info words. Search vectors count sixteenths of a pixel and there is one per 4x4
 * pixels, so a shift of 3 columns reads 48. Banded kernels fill one field over several calls, with
 * quota counting from 1 to the number of bands.
 */
#include <gtest/gtest.h>

#include <array>
#include <numeric>

#include "algo/motion/plain_motion.h"
#include "algo/motion/variants.h"
#include "support/log_capture.h"

namespace test::motion {
namespace {

LowResField Search(const Level& cur, const Level& ref, decltype(LowResSearch_ver1)* kernel = LowResSearch_ver1) {
  LowResField out(cur.frame);
  kernel(cur.frame.buf(), ref.frame.buf(), cur.frame.dim(), &cur.grad, &kControls, out.mv.desc(), out.info.desc());
  return out;
}

void SearchBand(decltype(SEBU_LowResSearch_ver1)* kernel, const Level& cur, const Level& ref, const me_ctrl_t& ctrl,
                LowResField& out, int quota, int bands) {
  kernel(cur.frame.buf(), ref.frame.buf(), cur.frame.dim(), &cur.grad, cur.means.data(), ref.means.data(), &ctrl,
         out.mv.desc(), out.info.desc(), quota, bands);
}

TEST(Gradients, AreSobelsSumsInsideAZeroBorder) {
  const Level level(64, 32, Ramps);
  const auto sum = [&](const auto& plane) {
    int64_t total = 0;
    for (int y = 0; y < 32; ++y) total = std::accumulate(&plane[y * 128], &plane[y * 128 + 64], total);
    return total;
  };
  EXPECT_EQ(level.image[7 * 128 + 5], Ramps(5, 7));
  // Here Ramps rises by 7 + 7 = 14 per column and 13 + 5 = 18 per row, and a Sobel sum weighs a
  // slope by 8. The signs are negative because the gradients take left minus right and top minus
  // bottom.
  EXPECT_EQ(std::pair(+level.gx[7 * 128 + 5], +level.gy[7 * 128 + 5]), std::pair(-112, -144));
  EXPECT_EQ(level.gyy[7 * 128 + 5], 144 * 144);
  EXPECT_EQ((std::array{sum(level.gx), sum(level.gy), sum(level.gxx), sum(level.gxy)}),
            (std::array<int64_t, 4>{-4304, -2960, 100389504, 109235520}));
}

TEST(LowResSearch, FindsAShiftAndDistrustsOneThatItHasToClamp) {
  const Level cur(120, 72, NoiseFrom(16, 16));
  const LowResField near = Search(cur, {120, 72, NoiseFrom(13, 18)}), far = Search(cur, {120, 72, NoiseFrom(8, 12)});
  // The offsets give dx = 16 - 13 = 3 and dy = 16 - 18 = -2. Of 16 x 28 searched blocks, those in
  // the last column start at x = 110 and would need 113, past the limit of 111, so 448 - 16 = 432
  // match.
  EXPECT_EQ(Holding(near.mv, 48, -32).size(), 432u);
  EXPECT_EQ(near.info.WithBits(kMeReliable), Holding(near.mv, 48, -32));
  EXPECT_EQ(Holding(far.mv, 125, 61).size(), 390u);
  EXPECT_TRUE(far.info.WithBits(kMeReliable).empty());
}

TEST(LowResSearch, TheSubPixelStepSurvivesTheStrongestTexture) {
  // Sobel sums over 0 and 255 can reach 1020, so 64 squares can add up to 66585600, or 65025 after
  // the search's shift by 10. The product of two such sums does not fit a signed 32-bit integer.
  const auto cells = [](int x, int y) { return 255 * (((x + 1) / 3 + (y + 1) / 3) % 2); };
  const LowResField out =
      Search({120, 72, cells}, {120, 72, [&](int x, int y) { return (3 * cells(x, y) + cells(x - 1, y) + 2) >> 2; }});
  EXPECT_EQ(out.mv(1, 1), Mv16(6, 0));
  EXPECT_EQ(SumOf(out.mv), std::pair(2256, 0));
}

TEST(LowResSearch, EveryFormGivesWhatTheObviousOneDoes) {
  const std::pair<int, int> sizes[] = {{120, 72}, {240, 40}, {137, 23}, {11, 11}, {16, 10}, {10, 16}, {40, 8}};
  for (const auto& [width, height] : sizes) {
    SCOPED_TRACE(testing::Message() << width << " x " << height);
    const Level cur(width, height, Patchwork), ref(width, height, [](int x, int y) {
      return (3 * Patchwork(x + 3 - y / 9, y + x / 50 - 2) + Patchwork(x + 4 - y / 9, y + x / 50 - 2)) / 4;
    });
    LowResField expected(cur.frame);
    plain::SearchLowRes(cur, ref, kControls, expected);
    EXPECT_TRUE(Search(cur, ref) == expected);

    for (const int spread : {1, 4, 9, 17}) {
      const me_ctrl_t ctrl = {.me_lowres_spread_thr = spread, .me_lowres_texture_thr = 2};
      // Bit 0 starts set among other bits, so the search has to clear it for unreliable blocks and
      // keep the rest of the word.
      LowResField whole(cur.frame, 0xF0F1), in_bands = whole;
      plain::SearchLowRes(cur, ref, ctrl, whole);
      const int bands = 1 + spread % 6;
      for (int quota = 1; quota <= bands; ++quota)
        SearchBand(SEBU_LowResSearch_ver3, cur, ref, ctrl, in_bands, quota, bands);
      EXPECT_TRUE(in_bands == whole) << spread;
    }
  }
}

TEST(LowResSearch, ABandWritesItsOwnRows) {
  const Level cur(120, 72, NoiseFrom(16, 16), kMeansPitchX16), ref(120, 72, NoiseFrom(15, 16), kMeansPitchX16);
  const std::pair<int, int> rows[] = {{1, 5}, {6, 11}, {12, 16}, {1, 0}};
  LogCapture log;
  for (int quota = 1; quota <= 4; ++quota) {
    LowResField out(cur.frame);
    SearchBand(SEBU_LowResSearch_ver1, cur, ref, kControls, out, quota, 3);
    EXPECT_EQ(Holding(out.mv, 16, 0), Rectangle(rows[quota - 1].first, rows[quota - 1].second, 1, 28));
  }
  EXPECT_EQ(log.Text(), "SEBU_LowResSearch_ver1 Error: quota 4 is larger than no_threads 3!Aborting...\n");
}

TEST(CrossCheck, MarksInnerVectorsThatCancel) {
  const Wide a(4, 5, Everywhere(10, 4));
  Wide b(4, 5, Everywhere(-9, -3));
  // Added to a, this leaves (5, 1), which fails, while (5, 0) in the next row still passes.
  b(1, 2) = {-5, -3};
  b(2, 2) = {-5, -4};
  for (const auto kernel : {motion_vector_cross_check, SEBU_motion_vector_cross_check}) {
    Words info(4, 5, 0x8001), expected = info;
    for (const auto& [r, c] : Rectangle(1, 2, 1, 3)) expected(r, c) |= kMeBothWays;
    std::swap(expected(1, 2), info(1, 2));  // loses its old mark
    kernel(a.desc(), b.desc(), info.desc(), &kControls);
    EXPECT_TRUE(info == expected);
  }
}

TEST(LeaningSearch, ReachesFurtherAndCarriesAShiftIntoFlatAreas) {
  const auto scene = [](int x, int y) { return x < 60 ? Noise(x + 16, y + 16) : 100; };
  // The content moves by (12, -5), beyond a window of 8 columns and 4 rows. Blocks from column 16
  // on start at x = 62 or later, where the picture is flat, so their own pixels show no shift.
  const Level cur(120, 72, scene), ref(120, 72, [&](int x, int y) { return scene(x - 12, y + 5); });
  const LowResField out = Search(cur, ref, optical_flow_Lucas_block_4x4_gme);
  for (const auto& [r, c] : Rectangle(2, 16, 1, 25)) {
    ASSERT_EQ(out.mv(r, c), Mv16(192, -80)) << r << ", " << c;
  }
  EXPECT_EQ(std::pair(+out.info(8, 14), +out.info(8, 16)), std::pair(+kMeReliable, 0));
}

}  // namespace
}  // namespace test::motion
