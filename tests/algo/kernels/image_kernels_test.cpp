/*
 * Checks the image kernels in two ways: against their plain forms through the table of twins, and
 * against fixed numbers on one small patterned plane. The fixture draws the pattern anew for each
 * test, so a test may overwrite it. Reduced runs a kernel into a fresh frame and Digest condenses
 * the result, so that the reference and vector kernels can be held to the same few numbers. The
 * last test covers the vector memory helpers byte by byte.
 */
#include <gtest/gtest.h>

#include "algo/kernels/image_twins.h"
#include "algo/kernels/vector_memory.h"
#include "support/algo_frame.h"
#include "support/fields.h"
#include "support/log_capture.h"

namespace test {
namespace {

using Line = std::vector<int>;
using zod::algo::BlockStats;

TEST(ImageKernels, EqualTheirPlainForms) {
  for (const KernelTwin& twin : image_twins::kTwins) EXPECT_EQ(CompareTwins(twin), "");
}

class KnownPlane : public testing::Test {
 protected:
  KnownPlane() {
    // Values wrap at 256: the last pixel is 441 + 403 + 1953 = 2797, stored as 237.
    plane.FillLuma([](int x, int y) { return 7 * x + 13 * y + x * y; });
  }

  // The first six pixels, the last one and the sum.
  static Line Digest(const AlgoFrame& frame) {
    Line digest(&frame.luma(0, 0), &frame.luma(6, 0));
    digest.push_back(frame.luma(frame.width() - 1, frame.height() - 1));
    digest.push_back(0);
    for (int i = 0; i < frame.width() * frame.height(); ++i) {
      digest.back() += frame.luma(i % frame.width(), i / frame.width());
    }
    return digest;
  }

  template <class Kernel, class... More>
  Line Reduced(int width, int height, Kernel kernel, More... more) {
    const AlgoFrame out(width, height);
    kernel(plane.buf(), plane.dim(), out.buf(), out.dim(), more...);
    return Digest(out);
  }

  AlgoFrame plane{64, 32};
  const Line quartered = {38, 71, 105, 137, 153, 151, 132, 16262};
};

TEST_F(KnownPlane, IsReducedToKnownValues) {
  // The corner pixel shows that taps outside the plane count as zero: (2 * 7 + 2 * 13 + 21) >> 4 =
  // 61 >> 4 = 3.
  const Line halved = {3, 14, 25, 36, 47, 58, 124, 63503};
  EXPECT_EQ(Reduced(32, 16, downscale_x2), halved);
  // Quota 0 makes the whole plane in one call, although 4 follows it.
  EXPECT_EQ(Reduced(32, 16, SEBU_downscale_x2, 0, 4), halved);

  const Line narrowed = {21, 50, 81, 111, 142, 172, 141, 32634};
  EXPECT_EQ(Reduced(16, 16, downscale_x4x2, nullptr), narrowed);
  EXPECT_EQ(Reduced(16, 16, SEBU_downscale_x4x2_1), narrowed);

  EXPECT_EQ(Reduced(16, 8, downscale_x4_ver2), quartered);
  EXPECT_EQ(Reduced(16, 8, SEBU_downscale_x4_ver1, nullptr, nullptr), quartered);

  // The first value is (0 + 3 * 0 + 3 * 13 + 26 + 4) >> 3 = 8, row 0 serving as row -1 too.
  const Line flattened = {8, 16, 23, 31, 39, 46, 190, 130408};
  EXPECT_EQ(Reduced(64, 16, downscale_x2_vrt), flattened);
  EXPECT_EQ(Reduced(64, 16, SEBU_downscale_x2_vrt_1, 0, 1), flattened);
  const AlgoFrame half(64, 16);
  // The result lands in the plane's own buffer and is copied to a frame of the halved size for the
  // digest. This has to come last, as the pattern is gone afterwards.
  SEBU_downscale_x2_vrt_1_inplace(plane.buf(), plane.dim(), half.dim());
  std::memcpy(half.buf()->luma, plane.buf()->luma, half.dim()->luma_size);
  EXPECT_EQ(Digest(half), flattened);
}

TEST_F(KnownPlane, IsQuarteredOnGenericBuffersOfFittingSizes) {
  const AlgoFrame out(16, 8);
  mirtGenBuffer src = {plane.buf()->luma, 64, 32, 128}, dst = {out.buf()->luma, 16, 8, 128};
  EXPECT_EQ(ScaleDownx4_smooth_reference(&src, &dst, nullptr, 0), 0);
  EXPECT_EQ(Digest(out), quartered);

  src.width = 63;
  EXPECT_EQ(ScaleDownx4_smooth_reference(&src, &dst, nullptr, 0), -1);
  // 7 / 4 rounds down to the 1 of dst.width, yet the sizes are still refused.
  src.width = 7;
  dst.width = 1;
  EXPECT_EQ(ScaleDownx4_smooth_reference(&src, &dst, nullptr, 0), -1);
}

TEST_F(KnownPlane, IsQuarteredByTheSingleSteps) {
  uint16_t slots[5][32];  // rows -3 to 6
  for (int slot = 0; slot < 5; ++slot) {
    // Each slot takes two rows, their results alternating; slots 0 and 1 repeat row 0 in place of
    // rows -3 to -1.
    downscale_x4_horiz_pair(&plane.luma(0, std::max(2 * slot - 3, 0)), &plane.luma(0, std::max(2 * slot - 2, 0)), 64,
                            slots[slot]);
  }
  uint8_t row[16];
  downscale_x4_vertical_pass(slots[0], slots[2], slots[4], 32, 16, row);
  EXPECT_EQ(Line(row, row + 6), Line(&quartered[0], &quartered[6]));

  SEBU_downscale_x4_horiz_pair_out_8bits(&plane.luma(0, 0), &plane.luma(0, 1), 64, slots[0]);
  EXPECT_EQ(Line(&slots[0][2], &slots[0][4]), (Line{39, 57}));  // the ramps at x = 5.5
}

// 32 source rows make 8; rows 8 and 9 must equal row 7, whose last pixel is the 132 in quartered.
TEST_F(KnownPlane, SurplusRowsRepeatTheLastOne) {
  const AlgoFrame by_reference(16, 10), by_vector(16, 10);
  downscale_x4_ver2(plane.buf(), plane.dim(), by_reference.buf(), by_reference.dim());
  SEBU_downscale_x4_ver1(plane.buf(), plane.dim(), by_vector.buf(), by_vector.dim(), nullptr, nullptr);
  EXPECT_EQ(by_reference.luma(15, 9), 132);
  EXPECT_EQ(Digest(by_vector), Digest(by_reference));
}

TEST_F(KnownPlane, SevenTapsFilterAllButTheRim) {
  const AlgoFrame impulse(64, 32), work(16, 32), out(16, 8);
  // Output x = 2 and 3 are centred on source x = 8 and 12, so the impulse at 9 is within three
  // pixels of both, but five from the centre of x = 1. The one at (60, 0) reaches the rim
  // unfiltered.
  impulse.luma(9, 8) = impulse.luma(60, 0) = 255;
  downscale_x4(impulse.buf(), impulse.dim(), out.buf(), out.dim(), work.buf());
  EXPECT_EQ((Line{out.luma(1, 2), out.luma(2, 2), out.luma(3, 2), out.luma(15, 0)}), (Line{0, 12, 4, 255}));
}

TEST_F(KnownPlane, IsSmoothedInPlace) {
  const AlgoFrame work(64, 32);
  lpf_3x3(plane.buf(), work.buf(), plane.buf(), plane.dim(), kBinomial3x3);
  // Both pixels keep their values: around (62, 30) the pattern does not wrap, and the weighted
  // mean of such a ramp is its centre, while (63, 31) is rim. The sum covers the rest.
  EXPECT_EQ((Line{plane.luma(62, 30), plane.luma(63, 31), Digest(plane).back()}), (Line{124, 237, 260048}));
}

TEST_F(KnownPlane, ABadQuotaIsLoggedAndWritesNothing) {
  const AlgoFrame out(64, 32);
  LogCapture log;
  SEBU_lpf_half_3x3_quota(plane.buf(), out.buf(), plane.dim(), kBinomial3x3, 3, 2);
  EXPECT_EQ(log.Text(), "SEBU_lpf_half_3x3_quota Error: quota 3 is larger than no_threads 2!Aborting...\n");
  SEBU_downscale_x2(plane.buf(), plane.dim(), out.buf(), out.dim(), -1, 2);
  SEBU_downscale_x2_vrt_1(plane.buf(), plane.dim(), out.buf(), out.dim(), 1, 0);
  SEBU_calc_mean_8x8(&plane.luma(0, 0), 64, 32, 128, &out.luma(0, 0), 128, 3, 2);
  // Includes the message already compared above.
  EXPECT_EQ(log.Count("Aborting"), 4u);
  EXPECT_EQ(Digest(out).back(), 0);
}

TEST_F(KnownPlane, HasKnownStatistics) {
  // The 0x77 bytes belong to neither kernel below and must survive both.
  Field<BlockStats> stats(4, 8, BlockStats{.other_stages = {0x77, 0x77, 0x77, 0x77, 0x77}});
  zod::algo::ComputeBlockStats(plane.buf()->luma, *plane.dim(), *stats.desc(), {0, 4});
  const auto row_start = [&](int row) {
    Line values(8);
    for (int col = 0; col < 4; ++col) {
      values[2 * col] = stats(row, col).deviation;
      values[2 * col + 1] = stats(row, col).mean;
    }
    return values;
  };
  // Mean 69 is the pattern at x = y = 3, the middle of the samples at 0, 2, 4 and 6: 21 + 39 + 9.
  EXPECT_EQ(row_start(0), (Line{42, 69, 60, 133, 72, 133, 71, 133}));
  EXPECT_EQ(row_start(3), (Line{70, 133, 70, 133, 69, 133, 71, 149}));

  uint32_t sums[4], words[2];
  findBlockSums8x8(2, plane.buf()->luma, 128, sums);
  CalculateBlockMeanVar(2, sums, words);
  // Deviation above, mean below: the same 60 and 133 as in the second block of row 0.
  EXPECT_EQ(words[1], 60u << 16 | 133);
  findBlockSums16x16(1, AlgoFrame(16, 16, 3).buf()->luma, 128, sums);
  EXPECT_EQ(Line(sums, sums + 2), (Line{64 * 3, 64 * 9}));

  // The frame has a block row more than the array; the last column and row are partly outside it.
  zod::algo::ClearOuterBlockStats({.width = 62, .height = 30, .block_rows = 6}, *stats.desc());
  EXPECT_EQ(row_start(3), Line(8, 0));
  EXPECT_EQ((Line{stats(0, 7).mean, stats(0, 7).deviation, stats(0, 1).mean}), (Line{0, 0, 133}));
  EXPECT_EQ(Line(stats(3, 0).other_stages, stats(3, 0).other_stages + 5), Line(5, 0x77));
}

TEST_F(KnownPlane, HasKnownMetrics) {
  const uint8_t *a = &plane.luma(0, 0), *b = &plane.luma(8, 8);
  EXPECT_EQ(calc_sad_8x8(a, b, 128), 2784u);
  EXPECT_EQ(calc_sad_16x32(a, b, 128), 43888u);
  // 2048 is 16 rows of 128 bytes, so the second call covers the lower half.
  EXPECT_EQ(calc_sad_32x32(a, a + 9, 128), calc_sad_16x32(a, a + 9, 128) + calc_sad_16x32(a + 2048, a + 2057, 128));
  EXPECT_EQ(calc_sad(a, a + 9, 128, 32), calc_sad_32x32(a, a + 9, 128));
  EXPECT_EQ(calc_mean_removed_sad(a, b, 128, 8), 2208u);
  // Equal means cancel out, which leaves the plain sum 2784 from above.
  EXPECT_EQ(Vorq_calc_mean_removed_sad_8x8_mean(a, b, 128, 50, 50), 2784u);
  EXPECT_EQ(calc_var(b, 128, 8), 58u);
  EXPECT_EQ(calc_var_vrt(b, 128, 8), 53u);

  const AlgoFrame means(57, 25);
  calc_mean(a, 64, 32, 128, 8, &means.luma(0, 0), 128);
  const Line digest = Digest(means);
  // The first window is centred on x = y = 3.5: 24.5 + 45.5 + 12.25 = 82.25, cut to 82.
  EXPECT_EQ(Line(&digest[0], &digest[4]), (Line{82, 92, 103, 113}));
  EXPECT_EQ(digest.back(), 181522);
}

TEST(VectorMemory, WritesToTheEndOfTheLastVectorAndNoFurther) {
  const auto count = [](const Buffer& bytes, int value) { return std::count(bytes.begin(), bytes.end(), value); };
  const Buffer src(384, 1), dst(768, 9);
  // 5 + 300 ends inside the third vector, so the bytes up to 383 are written as well.
  Vmemcpy_ext(&dst[5], &src[0], 300);
  EXPECT_EQ((Line{dst[4], dst[5], dst[383], dst[384]}), (Line{9, 1, 1, 9}));
  Vmemcpy_ext(&dst[5], &src[0], 384);  // the source ends first
  EXPECT_EQ(count(dst, 1), 384);

  // 130 to 255 are 126 bytes; the call of size 0 below must add none.
  Vmemset_ext(&dst[130], 2, 1);
  Vmemset_ext(&dst[1], 2, 0);
  EXPECT_EQ(count(dst, 2), 126);

  // Two rows of 384 bytes keep their first 200 and lose 184 each.
  SEBU_BufferClearPadding(dst.data(), 200, 2, 384);
  EXPECT_EQ((Line{dst[199], dst[200], dst[583], dst[584]}), (Line{2, 0, 9, 0}));
  EXPECT_EQ(count(dst, 0), 2 * 184);
}

}  // namespace
}  // namespace test
