/*
 * Checks a map with one factor for each block, 0 to 64 in the low byte of its word. FactorMap
 * builds it from marks and a picture box, by the plain form or in bands, and SmallObjects changes
 * it where marks of the two directions meet. Bands are numbered from 1 and must together give the
 * factors of the plain form. Fill values such as 0x7777 reveal which words, or which halves of
 * them, were never written.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "algo/fallback/cases.h"
#include "support/log_capture.h"

namespace test::fallback {
namespace {

using testing::ElementsAre;

TEST(Phase, MovesTowardsTheNearerFrame) {
  // The phase moves by twice the step, downwards up to 128 and upwards from 129, and stays within
  // 0 and 256: 100 with step 34 gives 32, while 129 with step 64 would give 257 and stops at 256.
  for (const auto& [t, step, moved] :
       {std::tuple(128, 15, 98), {100, 34, 32}, {129, 34, 197}, {129, 64, 256}, {240, 15, 256}, {20, 64, 0}}) {
    EXPECT_EQ(update_interp_point(t, step), moved);
  }
  EXPECT_EQ(update_interp_point_localfallback(128), 1);
  EXPECT_EQ(update_interp_point_localfallback(129), 255);
}

// With 0 bands, by the plain form.
Words FactorMap(const Words& info, black_border_coords_t box, const McConfig& config, int factor, int bands) {
  Words map(info.rows, info.cols, uint16_t{0x7777});
  if (bands == 0) FallbackFactorComputation(info.desc(), map.desc(), &box, &config, factor);
  for (int quota = 1; quota <= bands; ++quota) {
    SEBU_FallbackFactorComputation_border(info.desc(), map.desc(), &box, &config, factor, quota, bands);
  }
  return map;
}

int SumOfFactors(const Words& map) {
  int sum = 0;
  // The high byte is left out because the forms differ there: inside the box the plain one keeps
  // it and the banded one clears it.
  map.ForEach([&](int r, int c) { sum += map(r, c) & 0xFF; });
  return sum;
}

TEST(FactorMap, GrowsWithTheMarksAroundABlockAndIsFullInTheBorder) {
  const Words info(kRows, kCols, [](int r, int c) {
    return ((c + 2 * r) % 5 == 0 ? kInfoLocalFallback : 0) | (r % 16 == 0 && c % 16 == 0 ? kInfoOcclusionFallback : 0);
  });
  for (const int bands : {0, 1, 4}) {
    McConfig config = DefaultConfig();
    const Words map = FactorMap(info, {17, 117, 0, 239}, config, 14, bands);
    const std::vector<uint8_t> some = {uint8_t(map(16, 0)), uint8_t(map(20, 3)), uint8_t(map(60, 100)),
                                       uint8_t(map(64, 64)), uint8_t(map(134, 239))};
    // In the 7 by 7 blocks around a block a local mark counts 1 and an occlusion 3. Around (60,
    // 100) there are 9 marks, and 64 * 9 / 40 is 14. Around (64, 64) 10 marks and one occlusion
    // make 13, hence 20. Row 134 lies outside the box and gets 64.
    EXPECT_THAT(some, ElementsAre(12, 16, 14, 20, 64));
    EXPECT_EQ(SumOfFactors(map), 892853);
    EXPECT_EQ(map(60, 100) >> 8, bands == 0 ? 0x77 : 0);
    EXPECT_EQ(map(60, 255), bands == 0 ? 0x7777 : 0);
    EXPECT_EQ(map(0, 255), bands == 0 ? 0x7777 : 0x7740);

    config.fallback.FBK_PARTIAL_FB_MODE = 0;
    EXPECT_EQ(SumOfFactors(FactorMap(info, {17, 117, 0, 239}, config, 14, bands)), 894436);
  }
}

TEST(FactorMap, IsItsObviousFormForAnyBox) {
  const McConfig config = DefaultConfig();
  Random random(1);
  const Words info = RandomWords(37, 101, random);
  // The boxes are the whole grid, an inner one, one crossed by a single block, one crossed widely
  // and one off the grid. As a box grows by one block on each side, the third still has rows 18 to
  // 19 and columns 50 to 51 inside; the last two leave only border.
  for (const black_border_coords_t box :
       {black_border_coords_t{0, 36, 0, 100}, {5, 30, 9, 70}, {19, 18, 51, 50}, {30, 2, 90, 3}, {-9, 900, 200, 300}}) {
    for (const int bands : {0, 3}) {
      const Words map = FactorMap(info, box, config, 0, bands);
      map.ForEach([&](int r, int c) {
        const int marks =
            SumAround(info, r, c, 3, [&](int y, int x) { return info(y, x) & 0x8000 ? 3 : info(y, x) >> 4 & 1; });
        const bool inside = r >= box.top - 1 && r <= box.bottom + 1 && c >= box.left - 1 && c <= box.right + 1;
        ASSERT_EQ(map(r, c) & 0xFF, inside ? std::min(64 * marks / 40, 64) : 64) << r << ", " << c;
      });
    }
  }
}

// Two groups of marks, backward in columns 80 to 82 and forward from `second` on.
struct SmallObjects {
  SmallObjects(int phase, int weight, int second = 83)
      : t(phase), blend(kRows, kCols, uint16_t(weight | (64 - weight) << 8)) {
    for (const auto& [r, c] : Rectangle(40, 43, 80, 82)) info(r, c) = kInfoBwdSmallObject;
    for (const auto& [r, c] : Rectangle(40, 43, second, second + 2)) info(r, c) = kInfoFwdSmallObject;
  }

  // The blocks that change; both forms must agree.
  Blocks Changed() {
    // Copied before the plain form writes, so that both forms start alike.
    Words banded = map;
    ComputeSmallObjFB(&box, blend.desc(), info.desc(), &config, t, nullptr, nullptr, map.desc());
    uint32_t backward = 0, forward = 0;
    for (int quota = 1; quota <= 3; ++quota) {
      uint32_t count13, count14;
      SEBU_GetNoLargeMotionNum(&box, info.desc(), &count13, &count14, quota, 3);
      backward += count13;
      forward += count14;
    }
    // The counts must be summed over all bands before this question, since it decides for the
    // whole grid. If the answer is no, no band runs and the copy keeps its fill value.
    for (int quota = 1; quota <= 3 && SEBU_CheckNoLargeMotionNum(info.desc(), &config.fallback, backward, forward);
         ++quota) {
      SEBU_ComputeSmallObjFB(&box, blend.desc(), info.desc(), t, &config, nullptr, nullptr, banded.desc(), quota, 3);
    }
    EXPECT_TRUE(banded == map);
    return map.Where([](uint16_t word) { return word != 0x0101; });
  }

  int t;
  Words blend;
  Words info{kRows, kCols};
  Words map{kRows, kCols, uint16_t{0x0101}};
  black_border_coords_t box = kAllBlocks;
  McConfig config = DefaultConfig();
};

TEST(SmallObjectFallback, ActsWhereTheTwoDirectionsMeet) {
  for (const auto& [phase, weight, factor] : {std::tuple(128, 32, 64), {64, 16, 48}, {85, 18, 50}, {200, 54, 42}}) {
    SmallObjects objects(phase, weight);
    EXPECT_EQ(objects.Changed(), Rectangle(40, 43, 82, 83));
    EXPECT_EQ(objects.map(41, 83), 0x0100 | factor);
  }
  EXPECT_EQ(SmallObjects(128, 32, 84).Changed(), Blocks{});
}

TEST(SmallObjectFallback, KeepsAwayFromOcclusionsBordersAndCrowds) {
  SmallObjects occluded(128, 32), bordered(128, 32), unbalanced(128, 32), crowded(128, 32), at_edge(128, 32, 100);
  // Of the eight blocks that would change, only (43, 83) is within four rows and four columns of
  // this one-sided blend, which leaves seven.
  occluded.blend(47, 87) = 64;
  EXPECT_EQ(occluded.Changed().size(), 7u);
  // The box is taken one block wider than its bounds, so column 83 still counts and column 82 does
  // not.
  bordered.box.left = 84;
  EXPECT_EQ(bordered.Changed(), Rectangle(40, 43, 83, 83));
  for (const auto& [r, c] : Rectangle(100, 109, 0, 29)) unbalanced.info(r, c) = kInfoFwdSmallObject;
  EXPECT_EQ(unbalanced.Changed(), Blocks{});
  // Each direction has 12 marked blocks, just over the 11.5 that this share of the grid allows.
  crowded.config.fallback.FBK_SML_OBJ_ACCEPT_THR = 11.5f / (kRows * kCols);
  EXPECT_EQ(crowded.Changed(), Blocks{});

  // A block with both marks is a meeting by itself, but it needs four blocks on each side: row 3
  // has three above it, and column 236 has three to its right.
  at_edge.info(3, 9) = at_edge.info(4, 9) = at_edge.info(9, 236) = kInfoBwdSmallObject | kInfoFwdSmallObject;
  EXPECT_EQ(at_edge.Changed(), (Blocks{{4, 9}}));
  Words map(kRows, kCols);
  for (const auto& [r, c] : Blocks{{3, 9}, {4, 9}, {9, 236}}) {
    SmallObjFbBlock(at_edge.info.desc(), at_edge.blend.desc(), r, c, kForward, 128, &at_edge.config.blend, map.desc());
  }
  EXPECT_EQ(map.WithBits(64), (Blocks{{4, 9}}));
}

TEST(FactorMap, ABadQuotaWritesNothing) {
  SmallObjects o(128, 32);
  const Words before = o.map;
  uint32_t count = 77;
  LogCapture log;
  for (const int quota : {-1, 3}) {
    SEBU_FallbackFactorComputation_border(o.info.desc(), o.map.desc(), &o.box, &o.config, 0, quota, 2);
    SEBU_GetNoLargeMotionNum(&o.box, o.info.desc(), &count, &count, quota, 2);
    SEBU_ComputeSmallObjFB(&o.box, o.blend.desc(), o.info.desc(), 128, &o.config, nullptr, nullptr, o.map.desc(), quota,
                           2);
  }
  EXPECT_EQ(log.Count("is larger than no_threads 2!Aborting...\n"), 6u);
  EXPECT_TRUE(o.map == before);
  EXPECT_EQ(count, 77u);
}

}  // namespace
}  // namespace test::fallback
