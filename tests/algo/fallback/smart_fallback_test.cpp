/*
 * Tests how a pair of motion fields becomes a fallback strength. Count tallies the blocks of the
 * fields, Factor turns the three tallies into a value from 0 to 64, and
 * smart_fallback_update_gfb_factor merges such a value into a global one. Strength supplies the
 * tuning through the regular setup, and some tests then alter single fields of it to reach the
 * edges.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "algo/fallback/cases.h"

namespace test::fallback {
namespace {

using Counts = std::array<uint32_t, 3>;  // reliable, moving, sum of magnitudes

SmartFallbackConfig Strength(uint16_t strength) {
  McConfig config;
  zod_mc_config_setup(&config, {.strength = kMcStrengthDefault, .smart_fb_strength = strength});
  return config.smart;
}

Counts Count(const VectorPair& mv, const SmartFallbackConfig& config, uint8_t part = kSmartFallbackAllRows) {
  Counts n;
  smart_fallback_compute_mv_stats(mv.bwd.desc(), mv.fwd.desc(), &config, part, &n[0], &n[1], &n[2]);
  return n;
}

uint32_t Factor(const SmartFallbackConfig& config, Counts n, uint32_t height = 1080) {
  return smart_fallback_compute_interp_factor(&config, n[0], n[1], n[2], height * 16 / 9, height);
}

TEST(SmartFallback, TheFactorRisesWithTheShareAndSpeedOfWhatMoves) {
  // With 600 of 30000 blocks moving, 2%, the factor is 0, and 3% at the same mean speed of 12
  // gives 36. An equal share and speed weighs more on 720 lines than on 1080: 52 against 38.
  const struct {
    uint16_t strength;
    Counts counts;
    uint32_t height, factor;
  } cases[] = {{4, {30000, 600, 7200}, 1080, 0},      {4, {30000, 900, 10800}, 1080, 36},
               {5, {32400, 2592, 20736}, 1080, 38},   {5, {14400, 1152, 9216}, 720, 52},
               {7, {32400, 9720, 68040}, 1080, 32},   {10, {32400, 9720, 136080}, 1080, 44},
               {5, {32400, 16200, 324000}, 1080, 64}, {5, {32400, 0, 0}, 1080, 0}};
  for (const auto& c : cases) {
    SmartFallbackConfig config = Strength(c.strength);
    EXPECT_EQ(Factor(config, c.counts, c.height), c.factor);
    config.SMART_FB_EN_PARTIAL_SMART_FB = 0;
    EXPECT_EQ(Factor(config, c.counts, c.height), c.factor == 0 ? 0 : 64u);
  }
}

TEST(SmartFallback, CountsBlocksWhoseVectorsCancel) {
  VectorPair mv = UniformMotion(kRows, kCols);
  for (const auto& [r, c] : Rectangle(0, 26, 0, kCols - 1)) {
    // The two vectors add up to (0, 0), (2, 0) or (4, 0) by row, and all of these still count as
    // reliable.
    mv.fwd(r, c) = Mv(c % 24, -(r % 8));
    mv.bwd(r, c) = Mv(2 * (r % 3) - c % 24, r % 8);
  }
  const SmartFallbackConfig config = Strength(7);
  const Counts all = Count(mv, config);
  // |x| + |y| of the forward vectors sums to 95400 over the 6480 blocks set above; the 780 blocks
  // below 6 drop out and take 2540 with them.
  EXPECT_EQ(all, (Counts{32400, 5700, 92860}));
  EXPECT_EQ(Factor(config, all), 22u);
  EXPECT_EQ(Factor(config, all, 720), 49u);

  // Two equal vectors do not cancel, so this block is unreliable. Row 67 is the middle of 135 and
  // belongs to the second part.
  mv.bwd(67, 0) = mv.fwd(67, 0) = Mv(3, 4);
  EXPECT_EQ(Count(mv, config, 0), (Counts{67 * 240, 5700, 92860}));
  EXPECT_EQ(Count(mv, config, 1), (Counts{68 * 240 - 1, 0, 0}));
  EXPECT_EQ(Count({Vectors(240, 240, Mv(127, 127)), Vectors(240, 240, Mv(-128, -128))}, config),
            (Counts{57600, 57600, 57600 * 256}));
}

TEST(SmartFallback, StaysDefinedWithAnyTuning) {
  SmartFallbackConfig config = Strength(4);
  EXPECT_EQ(Factor(config, {32400, 700, 21000}), 27u);
  config.SMART_FB_LEFT_BOUNDARY_PTG = config.SMART_FB_START_INTERP_MV_PTG;
  config.SMART_FB_LEFT_BOUNDARY_MAG = config.SMART_FB_START_INTERP_MV_MAG;
  EXPECT_EQ(Factor(config, {32400, 700, 21000}), 0u);

  const VectorPair mv = {Vectors(8, 16, Mv(-90, 0)), Vectors(8, 16, Mv(100, 0))};
  // The vectors of each block add up to (10, 0). A shift by 34 is undefined for a 32-bit integer
  // in C++, yet the result must be that of 31.
  for (const auto& [shift, reliable] : {std::pair(2, 128u), {31, 0}, {34, 0}}) {
    config.SMART_FB_RELIABLE_CHECK_SHIFT_AMOUNT = shift;
    EXPECT_EQ(Count(mv, config)[0], reliable);
  }
  config.SMART_FB_RELIABLE_CHECK_THRESHOLD = 65535;
  // The limit loses its fraction: 100.9 still lets a length of 100 count. 1e30 fits no integer and
  // must let nothing through.
  for (const auto& [start, moving] : {std::pair(1e30f, 0u), {-1, 128}, {100.9f, 128}}) {
    config.SMART_FB_START_INTERP_MV_MAG = start;
    EXPECT_EQ(Count(mv, config)[1], moving);
    EXPECT_LE(Factor(config, {32400, 700, 21000}), 64u);
  }
}

TEST(SmartFallback, RaisesTheGlobalFactor) {
  for (const auto& [global, interp, skipped, raised] :
       {std::tuple(0, 44, 0, 20), {14, 44, 0, 64}, {30, 0, 0, 30}, {30, 0, 1, 64}, {10, 64, 1, 10}}) {
    EXPECT_EQ(smart_fallback_update_gfb_factor(global, interp, skipped), raised);
  }
}

}  // namespace
}  // namespace test::fallback
