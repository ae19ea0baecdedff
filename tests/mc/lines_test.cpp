#include <gtest/gtest.h>

#include "mc/line_twins.h"

namespace {

TEST(Lines, EqualTheirPlainForms) {
  for (const test::KernelTwin& twin : test::line_twins::kTwins) EXPECT_EQ(test::CompareTwins(twin), "");
}

TEST(Lines, BorderBandsStayInsideThePlaneAndApartWhateverTheBoxes) {
  constexpr int kWidth = 20, kHeight = 12;
  test::Random random(1);
  const auto any_box = [&] {
    return mc::Box{random.Between(-4, 16), random.Between(-4, 16), random.Between(-4, 24), random.Between(-4, 24)};
  };
  for (int round = 0; round < 500; ++round) {
    const mc::Border border = {any_box(), any_box(), kWidth, kHeight};
    for (mc::Component component : {mc::Component::kLuma, mc::Component::kChroma}) {
      int visits[kHeight][kWidth] = {};
      const mc::Plane<int> plane = {visits[0], kWidth, component == mc::Component::kLuma ? kHeight : kHeight / 2,
                                    kWidth};
      for (mc::Side side : mc::kAllSides) {
        const mc::Area band = mc::BorderBand(border, side, component);
        for (int y = band.row_begin; y < band.row_end; ++y) {
          for (int x = band.col_begin; x < band.col_end; ++x) ASSERT_TRUE(plane.Contains(y, x) && ++visits[y][x] == 1);
        }
      }
    }
  }
}

}  // namespace
