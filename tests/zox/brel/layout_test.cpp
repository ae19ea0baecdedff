/*
 * Checks where the planes of a compressed frame lie, how samples are packed into 10-bit words and
 * how a frame is finished. Layouts are compared with fixed numbers and between exact and rounded
 * sizes. Row packing is compared with a slow reference worked out in the test, and a finished
 * frame is read back at its padded size to see the filled edges.
 */
#include <gmock/gmock.h>

#include <numeric>
#include <vector>

#include "brel_layout.h"
#include "support/buffers.h"

namespace brel {
namespace {

using testing::ElementsAre;
using testing::FieldsAre;

constexpr Coding kCodings[] = {Coding::k8Bit, Coding::kP010, Coding::kTp10};

TEST(BrelLayout, PlacesThePlanes) {
  // The fields are offset, size, stride and scanlines, and each plane begins where the last one
  // ends: 12288 + 1920 * 1088 = 2101248, and 8192 more gives 2109440. The 1080 rows are padded to
  // 1088.
  EXPECT_THAT(LayoutOf({Coding::k8Bit, true}, 1920, 1080).planes,
              ElementsAre(FieldsAre(0, 12288, 64, 144), FieldsAre(12288, 1920 * 1088, 1920, 1088),
                          FieldsAre(2101248, 8192, 64, 80), FieldsAre(2109440, 1920 * 544, 1920, 544)));
  // 1280 samples at three to a word take 427 words, or 1708 bytes, which the stride rounds up to
  // 1792.
  EXPECT_EQ(LayoutOf({Coding::kTp10, false}, 1280, 720).planes[kLuma].stride, 1792u);
}

// Users pass the image's size, the engine's or the padded one, and must all find the same planes.
TEST(BrelLayout, DoesNotChangeWhenTheSizeIsRounded) {
  // Divides instead of masking, so the unit need not be a power of two.
  const auto round_up = [](uint32_t value, uint32_t unit) { return (value + unit - 1) / unit * unit; };
  for (const Coding coding : kCodings) {
    for (uint32_t size = 2; size <= 4096; size += 2) {
      const Layout exact = LayoutOf({coding, true}, size, size);
      const Layout rounded = LayoutOf({coding, true}, round_up(size, TileOf(coding).width), round_up(size, 16));
      for (int plane = 0; plane < kNumPlanes; ++plane) {
        ASSERT_EQ(exact.planes[plane].stride, rounded.planes[plane].stride) << size;
        ASSERT_EQ(exact.planes[plane].scanlines, rounded.planes[plane].scanlines) << size;
      }
    }
  }
}

template <typename Sample>
void ExpectTp10RowsAsDefined(uint32_t count) {
  std::vector<Sample> samples(count), expected(count), unpacked(count);
  std::vector<uint32_t> words((count + 2) / 3), packed(words.size());
  test::Random(count).Fill(reinterpret_cast<uint8_t*>(samples.data()), count * sizeof(Sample));
  // Runs to the end of the last word and repeats the last sample there. With a count of 4, places
  // 3, 4 and 5 all take sample 3.
  for (uint32_t x = 0; x < 3 * words.size(); ++x) {
    const uint32_t sample = samples[std::min(x, count - 1)];
    // An 8-bit sample is multiplied by 4 to make ten bits, and a 16-bit one keeps its upper ten,
    // so it comes back as a multiple of 64. Shifts of 0, 10 and 20 leave the top two bits of the
    // word zero.
    words[x / 3] |= (sizeof(Sample) == 1 ? sample * 4 : sample / 64) << (x % 3 * 10);
    if (x < count) expected[x] = static_cast<Sample>(sizeof(Sample) == 1 ? sample : sample / 64 * 64);
  }
  PackTp10Row(samples.data(), reinterpret_cast<uint8_t*>(packed.data()), count);
  EXPECT_EQ(packed, words) << count;
  UnpackTp10Row(reinterpret_cast<const uint8_t*>(words.data()), unpacked.data(), count);
  EXPECT_EQ(unpacked, expected) << count;
}

TEST(BrelLayout, PacksThreeSamplesIntoAWord) {
  for (uint32_t count = 1; count < 450; ++count) {
    ExpectTp10RowsAsDefined<uint8_t>(count);
    ExpectTp10RowsAsDefined<uint16_t>(count);
  }
}

TEST(BrelFrame, FinishFillsTheLastTilesAndNamesTheCoding) {
  constexpr uint32_t kWidth = 70, kHeight = 10;
  // Within 70x10 the largest value is 69 + 16 * 9 = 213, so nothing wraps in a byte.
  const auto sample_at = [](uint32_t x, uint32_t y) { return static_cast<uint8_t>(x + 16 * y); };
  for (const Coding coding : kCodings) {
    test::Buffer memory(LayoutOf({coding, true}, kWidth, kHeight).size);
    const Frame frame(memory.data(), {coding, true}, kWidth, kHeight);
    uint8_t row[96];
    for (const Plane& plane : {frame.luma(), frame.chroma()}) {
      for (uint32_t y = 0; y < plane.height; ++y) {
        std::iota(row, row + kWidth, sample_at(0, y));
        plane.WriteRow(y, row);
      }
    }
    EXPECT_FALSE(frame.IsWritten());
    frame.Finish();
    EXPECT_EQ(memory[0], 0xB1 + 3 * static_cast<int>(coding));
    for (const Coding other : kCodings)
      EXPECT_EQ(Frame(memory.data(), {other, false}, kWidth, kHeight).IsWritten(), other == coding);

    // Opens the same memory at the padded size, because a 70x10 frame would not show the samples
    // that Finish added.
    const Frame tiles(memory.data(), {coding, true}, 96, coding == Coding::k8Bit ? 16 : 12);
    for (uint32_t y = 0; y < tiles.luma().height; ++y) {
      tiles.luma().ReadRow(y, row);
      for (uint32_t x = 0; x < 96; ++x) ASSERT_EQ(row[x], sample_at(std::min(x, kWidth - 1), std::min(y, kHeight - 1)));
    }
    for (uint32_t y = 0; y < 8; ++y) {
      tiles.chroma().ReadRow(y, row);
      // Chroma samples alternate, so the last pair is repeated and not the last sample: even
      // places beyond the edge take column 68 and odd ones 69. Row 4 is the last of the five
      // written.
      for (uint32_t x = 0; x < 96; ++x) ASSERT_EQ(row[x], sample_at(std::min(x, kWidth - 2 + x % 2), std::min(y, 4u)));
    }
    EXPECT_FALSE(frame.AppendRows(23));
  }
}

}  // namespace
}  // namespace brel
