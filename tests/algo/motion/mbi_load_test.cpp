/*
 * Feeds hand-built motion records of each format to the loaders and checks the vectors that arrive
 * in level 0 of a vector pyramid. Load sizes the records for the format, fills the pyramid's
 * memory with kUntouched, lays the set over it and runs the loader under the name that the test
 * parameter picks. Reads through At then show both what was written and what was left alone. The
 * last tests check the median functions directly.
 */
#include "algo/motion/mbi_load.h"

#include <gtest/gtest.h>

#include <vector>

#include "algo/core/mv_array.h"
#include "algo/kernels/plain_mv_kernels.h"

namespace test {
namespace {

using Line = std::vector<int>;
constexpr uint8_t kUntouched = 0x5A;

// Each test runs with the reference names (false) and the vector names (true).
class Loaders : public testing::TestWithParam<bool> {
 protected:
  static constexpr int kCols = 18, kRows = 9;

  // `record` gives each word of a buffer of exactly the format's size.
  template <class Record>
  void Load(uint32_t format, Record record, int medians = 0) {
    const zod_mbi_desc_t desc = {format, kCols, kRows};
    zod_buf_prop_t prop;
    zod_mbi_desc_get_buf_prop(&prop, &desc, false);
    std::vector<uint32_t> records(prop.size / 4);
    for (size_t i = 0; i < records.size(); ++i) records[i] = record(i);

    memory.Fill(kUntouched);
    ASSERT_EQ(MvArrayBufSetup(&set, 2, kCols, kRows, true, memory.data(), memory.size()), 0);
    const bool vector = GetParam();
    if (format == ZOD_MBI_DRUSK2) {
      (vector ? SEBU_load_mvecs_binary_DRUSK2 : load_mvecs_binary_DRUSK2)(records.data(), &desc, &set, medians, format);
      return;
    }
    const auto gpu = vector ? SEBU_load_mvecs_binary_GPU1 : load_mvecs_binary_GPU1;
    const auto codec = vector ? SEBU_load_mvecs_binary_DRUSK3 : load_mvecs_binary_DRUSK3;
    // Odd formats are loaded as aligned, and those from ZOD_MBI_GPU_ALIGNED up go to the GPU
    // loader, so both choices depend on the numbering of the formats.
    const int aligned = format % 2;
    (format >= ZOD_MBI_GPU_ALIGNED ? gpu : codec)(records.data(), &desc, &set, aligned, aligned);
  }

  mv_t_ At(int row, int col, int level = 0) const { return set.level[level].at<mv_t_>(row, col); }
  Line RowStart(int row) const { return {At(row, 0).x, At(row, 1).x, At(row, 2).x, At(row, 3).x}; }

  // A record whose x is its place in the buffer, modulo 128.
  static auto Counting(uint32_t per_pixel) {
    return [=](size_t i) { return static_cast<uint32_t>(i % 128 * per_pixel); };
  }

  const Buffer memory{MvArrayGetBufSize(2, kCols, kRows, true)};
  MvArrSetDesc_s set;
};

INSTANTIATE_TEST_SUITE_P(BothNames, Loaders, testing::Bool());

TEST_P(Loaders, DecodeEachKindOfRecord) {
  // The cases fit three encodings. DRUSK3 has signed 12-bit fields at bits 0 and 16, rounded by (v
  // + 8) >> 4 and held to 127 either way: 0x678 = 1656 gives 104. DRUSK2 has signed bytes, the
  // second one halved: 0x56 = 86 gives 43. GPU has a sign bit and a magnitude in each half, in
  // units of 32.
  const struct {
    uint32_t format, record;
    mv_t_ vector;
  } kCases[] = {
      {ZOD_MBI_DRUSK3, 0x00000008, {1, 0}},    {ZOD_MBI_DRUSK3, 0x00000FF8, {0, 0}},
      {ZOD_MBI_DRUSK3, 0x000007F8, {127, 0}},  {ZOD_MBI_DRUSK3, 0x00000800, {-127, 0}},
      {ZOD_MBI_DRUSK3, 0x12345678, {104, 35}}, {ZOD_MBI_DRUSK2, 0x0000FE80, {-128, -1}},
      {ZOD_MBI_DRUSK2, 0x00008040, {64, -64}}, {ZOD_MBI_DRUSK2, 0x12345678, {120, 43}},
      {ZOD_MBI_GPU, 0x0000FFF0, {-127, 0}},    {ZOD_MBI_GPU, 0x00008010, {-1, 0}},
      {ZOD_MBI_GPU, 0x80200020, {1, -1}},
  };
  for (const auto& c : kCases) {
    Load(c.format, [&](size_t) { return c.record; });
    EXPECT_EQ(At(kRows - 1, kCols - 1), c.vector) << std::hex << c.record;
    EXPECT_EQ(At(0, kCols), Mv(kUntouched, kUntouched));
  }
}

TEST_P(Loaders, FindTheRowsOfEachLayout) {
  Load(ZOD_MBI_DRUSK3_ALIGNED, Counting(16));
  // Alignment pads 18 columns to 32 records, so this is record 2 * 32 + 4. The packed layouts
  // below give 2 * 18 + 4 = 40.
  EXPECT_EQ(At(2, 4).x, 68);
  Load(ZOD_MBI_DRUSK3, Counting(16));
  EXPECT_EQ(At(2, 4).x, 40);
  Load(ZOD_MBI_GPU, Counting(32));
  EXPECT_EQ(At(2, 4).x, 40);
  Load(ZOD_MBI_GPU_ALIGNED, Counting(32));
  EXPECT_EQ(At(0, 0).x, 64) << "an odd height starts at the second row";
}

TEST_P(Loaders, TakeGroupsApartAndStayInLevelZero) {
  Load(ZOD_MBI_DRUSK2, Counting(1));
  EXPECT_EQ(RowStart(0), (Line{0, 2, 4, 6}));
  EXPECT_EQ(RowStart(1), (Line{1, 3, 5, 7}));
  EXPECT_EQ(RowStart(2), (Line{36, 38, 40, 42}));
  // Records go down two rows before the next column, so a pair of rows takes 36. Row 8 starts at 4
  // * 36 = 144, which is 16 modulo 128.
  EXPECT_EQ(RowStart(8), (Line{16, 18, 20, 22}));
  EXPECT_TRUE(std::all_of(static_cast<uint8_t*>(set.level[1].data), memory.end(),
                          [](uint8_t byte) { return byte == kUntouched; }));

  Load(ZOD_MBI_DRUSK2, Counting(1), /*medians=*/1);
  // The vector names write no medians. The others give level 1 the lower median of 40, 41, 42 and
  // 43, and level 2 the eighth of the 16 values 8 to 15 and 44 to 51, taken straight from level 0.
  EXPECT_EQ(At(1, 1, 1).x, GetParam() ? kUntouched : 41);
  EXPECT_EQ(At(0, 1, 2).x, GetParam() ? kUntouched : 15);
}

TEST(Median, IsTheLowerOne) {
  int16_t values[] = {5, 1, 4, 2};
  EXPECT_EQ(find_median(values, 0), 0);
  EXPECT_EQ(find_median(values, 1), 5);
  EXPECT_EQ(find_median(values, 4), 2);
}

TEST(Median, OfBlocksCountsMissingVectorsAsZero) {
  Vectors fine(13, 30, Mv(127, 127)), coarse(4, 8);
  fine.Fill([](int r, int c) { return Mv(Noise(c, r) - 128, Noise(r, c) - 128); });
  EXPECT_EQ(CalculateBlockMedianx2x4(fine.desc(), coarse.desc()), 0);
  EXPECT_TRUE(coarse == Vectors(4, 8, plain::Medians(fine)));
  Line sum = {0, 0};
  for (int i = 0; i < 32; ++i) {
    sum[0] += coarse(i / 8, i % 8).x;
    sum[1] += coarse(i / 8, i % 8).y;
  }
  EXPECT_EQ(sum, (Line{-45, -147}));
}

}  // namespace
}  // namespace test
