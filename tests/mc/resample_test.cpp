#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <vector>

#include "mc/shrink.h"
#include "mc/subpixel.h"
#include "support/buffers.h"

namespace {

// The mean of a row of pixels from `begin` to `end`, which need not be whole.
template <class PixelAt>
double MeanOver(double begin, double end, const PixelAt& pixel_at) {
  double sum = 0;
  for (int i = static_cast<int>(begin); i < end - 1e-9; ++i) {
    sum += pixel_at(i) * (std::min<double>(i + 1, end) - std::max<double>(i, begin));
  }
  return sum / (end - begin);
}

TEST(Shrink, GivesTheMeanOfTheAreaOrOfThePixelAtItsCentre) {
  constexpr int kCols = 720, kRows = 48;
  const test::Buffer pixels(kCols * kRows);
  test::Random(1).Fill(pixels.data(), pixels.size());
  const mc::Plane<const uint8_t> from = {pixels.data(), kCols, kRows, kCols};

  for (const auto& [cols, rows] : {std::pair{360, 24}, {180, 12}, {720, 48}, {719, 47}, {480, 32}, {277, 7}, {90, 6}}) {
    for (const auto filter : {mc::ShrinkFilter::kArea, mc::ShrinkFilter::kBilinear}) {
      const test::Buffer result(cols * rows);
      mc::Shrink(from, {result.data(), cols, rows, cols}, filter, {0, rows});
      const auto mean = [&](int index, double factor, const auto& pixel_at) {
        const double centre = (index + 0.5) * factor, reach = filter == mc::ShrinkFilter::kArea ? factor / 2 : 0.5;
        return MeanOver(centre - reach, centre + reach, pixel_at);
      };
      for (int i = 0; i < cols * rows; ++i) {
        const double wanted = mean(i / cols, 1.0 * kRows / rows, [&, cols = cols](int y) {
          return mean(i % cols, 1.0 * kCols / cols, [&](int x) { return from.At(y, x); });
        });
        ASSERT_NEAR(result[i], wanted, cols == 360 ? 0.5 : 2.5) << cols << "x" << rows << ", pixel " << i;
      }
    }
  }
}

// On a plane that is linear in x and y every quarter-pixel place has a known value; far outside, the edge's.
TEST(SubPixelView, FindsEveryQuarterPlaceInEachChannel) {
  constexpr int kRows = 12, kCols = 24;
  constexpr mc::Margin kMargin = mc::kPixelMargin;
  constexpr int kStride = kCols + 2 * kMargin.cols;
  for (int channels : {1, 2}) {
    std::vector<uint16_t> memory[mc::kNumHalfPixelPlanes];
    mc::HalfPixelPlanes<uint16_t> planes;
    for (int i = 0; i < mc::kNumHalfPixelPlanes; ++i) {
      memory[i].resize(kStride * (kRows + 2 * kMargin.rows));
      planes[i] = {&memory[i][kMargin.rows * kStride + kMargin.cols], kStride, kRows, kCols};
    }
    const auto value = [](int quarter_x, int quarter_y, int channel) {
      return 64 * quarter_x + 640 * quarter_y + 8192 * channel;
    };
    for (int y = 0; y < kRows; ++y) {
      for (int x = 0; x < kCols; ++x) planes[mc::kWhole].At(y, x) = value(x / channels * 4, y * 4, x % channels);
    }
    (channels == 1 ? mc::RepeatEdges<1, uint16_t> : mc::RepeatEdges<2, uint16_t>)(planes[mc::kWhole], {0, kRows},
                                                                                  kMargin);
    mc::FillHalfPixels(planes, channels, {0, kRows});

    const mc::SubPixelView<uint16_t> view(planes, channels);
    const auto sample = [&](int x, int y, ptrdiff_t offset) {
      return (view.At(x, y).first[offset] + view.At(x, y).second[offset]) / 2;
    };
    for (int channel = 0; channel < channels; ++channel) {
      for (int place = 0; place < 16; ++place) {
        const int x = 16 + place % 4, y = 16 + place / 4;
        EXPECT_EQ(sample(x, y, channel), value(x, y, channel));
        for (int corner : {0, 15 * kStride + 16 - channels}) {
          EXPECT_EQ(sample(x - 9000, y - 9000, corner + channel), value(0, 0, channel));
          EXPECT_EQ(sample(x + 9000, y + 9000, corner + channel),
                    value(4 * (kCols / channels - 1), 4 * (kRows - 1), channel));
        }
      }
    }
  }
}

}  // namespace
