// The global fallback on made-up statistics, in each way of calling it.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "algo/mv_post_proc/global_fields.h"
#include "support/log_capture.h"

namespace test {
namespace {

using namespace zod::algo;
using testing::Each;
using testing::ElementsAre;
using Ctx = zod_mv_post_proc_ctx_t;

// Work area for the statistics functions. It is not cleared between calls or tests, so the results
// must not depend on what an earlier call left in it.
uint8_t area[kGlobalStatsAreaBytes];

void Sequentially(Ctx* c) { SEBU_GlobalFallback(c, area, sizeof area); }

// The statistics parts run from 3 down to 1, so none may rely on a lower one having run. Both
// colocated parts then cover their quotas, and the decision comes last because it reads what all
// the others gathered.
void InParts(Ctx* c) {
  for (const auto part : {SEBU_compute_stats_3, SEBU_compute_stats_2, SEBU_compute_stats_1}) part(c, area, sizeof area);
  for (const auto part : {SEBU_compute_colocated_mean_change_part1, SEBU_compute_colocated_mean_change_part2}) {
    // Quotas count from 1 up to and including the number of threads; a quota above that number is
    // refused.
    for (int quota = 1; quota <= 6; ++quota) part(c, quota, 6);
  }
  SEBU_GlobalFallback_m(c);
}

// One call gathers the statistics, then four bands run from last to first, so a band may not build
// on the one above it.
void InBands(Ctx* c) {
  SEBU_compute_stats(c, area, sizeof area);
  for (int quota = 4; quota >= 1; --quota) SEBU_compute_colocated_mean_change(c, quota, 4);
  SEBU_GlobalFallback_m(c);
}

// The parameter is one of four ways to run the same fallback. Each test compares exact numbers, so
// all four must agree to the last unit. A fresh GlobalFields per test keeps state from leaking
// between them.
class Global : public testing::TestWithParam<void (*)(Ctx*)>, public GlobalFields {
 protected:
  // Runs one pair. The call also advances c.gfb_state, so the order and number of calls matter to
  // every later factor.
  int Factor() {
    GetParam()(&c);
    return c.gfb.factor;
  }

  // The factors of a clip whose frame n has the mean luma mean(n).
  template <class Mean>
  std::vector<int> Factors(int pairs, Mean mean) {
    // The state is set up anew and the history grid zeroed by hand, so pattern bits of an earlier
    // clip cannot count in this one. That lets one test run several clips in a row.
    GlobalFBKSetup(&c);
    history.Fill([](int, int) { return 0; });
    std::vector<int> factors;
    for (int n = 0; n < pairs; ++n) {
      // Pair n leads from frame n to frame n + 1, so mean is asked for one frame more than there
      // are pairs.
      SetBlocks(mean(n), mean(n + 1));
      factors.push_back(Factor());
    }
    return factors;
  }

  // Clears the forward flag in the first count of 240 columns, so the failed share is count / 240:
  // 96 columns are exactly 40 percent.
  void FailColumns(int count) {
    info.Fill([&](int, int col) { return col < count ? 0 : kInfoFwdPassed; });
  }

  // Refers into c of the base class, which is complete before this member is initialised.
  GlobalFbkState& state = c.gfb_state;
};
INSTANTIATE_TEST_SUITE_P(, Global, testing::Values(GlobalFallback, Sequentially, InParts, InBands));

TEST_P(Global, ACutIsAJumpOfTheSadsOrManyFailedVectors) {
  // Two ways to a cut. A jump needs a rise above 128 (100 to 229 passes, 100 to 228 does not) and
  // at least 16 failed columns. Without a jump, a SAD above 128 and more than 96 failed columns
  // are needed, so 129 with 97 passes while 128 with 97 and 129 with 96 do not.
  const struct {
    int sad_before, sad, failed_columns, factor;
  } cases[] = {{100, 900, 16, 64}, {100, 900, 15, 0},  {900, 900, 16, 0}, {100, 229, 16, 64},
               {100, 228, 16, 0},  {129, 129, 97, 64}, {128, 128, 97, 0}, {129, 129, 96, 0}};
  for (const auto& test : cases) {
    SCOPED_TRACE(&test - cases);
    for (int pair = 0; pair < 3; ++pair) {
      // Only the middle pair carries the tested values. Both of its frames get the same SAD, so
      // the jump is measured against the pair before. The third pair shows that the factor of a
      // cut falls back to 0 at once.
      SetBlocks(100, 100, pair == 1 ? test.sad : test.sad_before);
      FailColumns(pair == 1 ? test.failed_columns : 0);
      EXPECT_EQ(Factor(), pair == 1 ? test.factor : 0);
      EXPECT_EQ(c.gfb.type, c.gfb.factor == 0 ? GlobalFallbackType::kNone : GlobalFallbackType::kSceneChange);
    }
  }
}

TEST_P(Global, FadesAndFlickerRaiseTheFactorSlowly) {
  // Four pairs go by before the factor leaves 0, then it climbs in shrinking steps and goes from
  // 54 straight to 64.
  const std::vector rising = {0, 0, 0, 0, 15, 21, 26, 30, 34, 37, 40, 43, 45, 47, 49, 50, 51, 52, 53, 54, 64};
  EXPECT_EQ(Factors(21, [](int n) { return 200 - 3 * n; }), rising);
  EXPECT_EQ(c.gfb.type, GlobalFallbackType::kMotion);
  EXPECT_EQ(history(33, 59), 0x0300AAAAu);
  // The history has 34 x 60 = 2040 groups, so every group takes part.
  EXPECT_EQ(std::pair(state.total_a, state.total_b), std::pair(2040, 2040));
  // A step of 2 per frame stays without effect, whereas the step of 3 above counts.
  EXPECT_THAT(Factors(9, [](int n) { return 200 - 2 * n; }), Each(0));
  EXPECT_THAT(Factors(6, [](int n) { return 100 + n % 2 * 4; }), ElementsAre(0, 0, 0, 0, 15, 21));
  // The luma changes only on every other pair, so the first rise comes after eight pairs instead
  // of four.
  EXPECT_THAT(Factors(9, [](int n) { return 100 + n / 2 % 2 * 4; }), ElementsAre(0, 0, 0, 0, 0, 0, 0, 0, 15));
  // From frame 8 on the luma stands still: pairs 8 and 9 bring no change and the factor sinks from
  // 30 to 26 and 22.
  EXPECT_THAT(Factors(10, [](int n) { return 100 + std::min(n, 8) % 2 * 4; }),
              ElementsAre(0, 0, 0, 0, 15, 21, 26, 30, 26, 22));
  // The same fade that reached 15 on its fifth pair must now leave the factor at 0.
  c.gfb_en_x2 = 2;
  EXPECT_THAT(Factors(6, [](int n) { return 200 - 3 * n; }), Each(0));
}

TEST_P(Global, APatternNeedsAMajorityOfBlocksAndFourGroups) {
  // A group is 4 x 4 blocks. This square covers four whole groups, the next strip three, and the
  // last line touches each of its groups with one row in four. Seven groups therefore carry
  // history bits, but only the square of four gets bit 24.
  for (const auto& [r, col] : Rectangle(8, 15, 8, 15)) next(r, col).c1 = 3;
  for (const auto& [r, col] : Rectangle(40, 43, 8, 19)) next(r, col).c1 = 3;
  for (const auto& [r, col] : Rectangle(83, 84, 0, 239)) next(r, col).c1 = 3;  // a quarter of each group
  for (int pair = 0; pair < 4; ++pair) Factor();
  EXPECT_EQ(history.WithBits(0xFF).size(), 7u);
  EXPECT_EQ(history.WithBits(1 << 24), Rectangle(2, 3, 2, 3));
}

TEST_P(Global, FlickerAllOverThePictureMustBeDense) {
  for (int pair = 0; pair < 8; ++pair) {
    SetBlocks(100, 100);
    // The bright frame is next in one pair and prev in the following one, as in a clip whose odd
    // frames are bright.
    Field<sad_comps_t>& bright = pair % 2 == 0 ? next : prev;
    bright.ForEach([&](int r, int col) {
      // Two of every five groups each way: 14 of the 34 group rows times 24 of the 60 group
      // columns make the 336 below, about a sixth of the picture.
      if (r / 4 % 5 < 2 && col / 4 % 5 < 2) bright(r, col).c1 = 104;
    });
    EXPECT_EQ(Factor(), 0);
  }
  EXPECT_EQ(state.total_a, 336) << "of 2040 groups";
}

TEST_P(Global, VectorsAtTheEndOfTheRangeCountAsMotion) {
  // 501 moving blocks count and 500 do not. A length of 100 is still in range while 104 is
  // dropped, and vertically 48 counts, whatever its sign.
  for (const auto& [v, blocks, iir] :
       {std::tuple(Mv(100, 0), 501, 8), {Mv(100, 0), 500, 0}, {Mv(104, 0), 501, 0}, {Mv(0, -48), 501, 8}}) {
    GlobalFBKSetup(&c);
    forward.Fill([&, v = v, blocks = blocks](int r, int col) { return r * 240 + col < blocks ? v : mv_t_{}; });
    EXPECT_EQ(Factor(), 0);
    EXPECT_EQ(state.iir, iir);
    EXPECT_EQ(c.gfb.type, iir == 0 ? GlobalFallbackType::kNone : GlobalFallbackType::kMotion);
    EXPECT_EQ(state.large_motion, 0);
  }
  // The fixture leaves the frame rate at -1. With 17 and the whole picture moving, one pair is
  // enough for the full factor.
  c.in_frame_rate = 17;
  forward.Fill(PanVectors(100, 0));
  EXPECT_EQ(Factor(), 64);
  EXPECT_EQ(state.large_motion, 1);
}

TEST_P(Global, ConsistentFastMotionActsOnItsSecondPair) {
  c.gfb_en_x2 = 2;
  c.has_mv_x2 = true;
  half.fwd.Fill(PanVectors(64, 0));
  EXPECT_EQ(Factor(), 0) << "the backward vectors do not lead back";
  EXPECT_EQ(state.iir, 0);
  half.bwd.Fill(PanVectors(-64, 0));
  // Forward and backward now agree. The first such pair only counts up, the second sets 64 at
  // once.
  EXPECT_THAT((std::vector{Factor(), Factor(), Factor()}), ElementsAre(0, 64, 64));
  // The vectors stay in place but must be ignored, so the factor decays: 64, 54, 47, 41.
  c.has_mv_x2 = false;  // those that lie there are old
  EXPECT_THAT((std::vector{Factor(), Factor(), Factor()}), ElementsAre(54, 47, 41));
  EXPECT_EQ(state.motion_counter, 20);
}

TEST_P(Global, StaysInRangeWithAnyTuning) {
  config.fallback.FBK_FULL_FB_THR = 60000;
  config.fallback.FBK_IIR_HISTORY_FACTOR = 200;
  config.local.LOCAL_FB_FIRST_BIN_MOTION_THR = 1e30f;
  // With the default tuning this clip reaches 15 on its fifth pair.
  EXPECT_THAT(Factors(20, [](int n) { return 100 + n % 2 * 4; }), Each(0));
  // All vectors are still, so it is the tuning and not the motion that sets this.
  EXPECT_EQ(state.large_motion, 1);
  // The clip above never raised the factor, so a value out of range is planted by hand. The result
  // is held at 64 and a warning logged.
  state.iir = 99;
  LogCapture log;
  EXPECT_EQ(Factor(), 64);
  EXPECT_TRUE(log.Contains("fallback_decision: Warning Algo Assert failed!\n"));
}

TEST(GlobalStatistics, AreThoseOfTheGridAlsoWithoutAWorkArea) {
  GlobalFields f;
  // 127 is the top of the first SAD bin, so the few blocks changed below stand out in other bins.
  f.SetBlocks(50, 70, 127);
  f.prev(0, 0).c2 = 65535;
  // Column 240 lies past the 240 columns of the grid. The single entry in sad_hist_next[1] shows
  // that it is not counted.
  f.prev(0, 1).c2 = f.next(0, 1).c2 = f.next(0, 240).c2 = 128;
  f.forward(5, 5) = Mv(-128, 8);
  f.c.gfb_state.sad_hist_min_last[0] = 32399;
  f.c.gfb_state.sad_hist_min_last[9] = 5;
  f.c.gfb_en_x2 = 2;
  f.c.has_mv_x2 = true;
  LogCapture log;
  // One byte too few: the call reports the error and returns 1, yet the statistics checked below
  // must be complete.
  EXPECT_EQ(SEBU_compute_stats(&f.c, area, sizeof area - 1), 1);
  EXPECT_THAT(log.Texts(), ElementsAre("SEBU_compute_stats Error: Invalid VTCM parameters!Aborting...\n"));

  const GlobalFbkState& s = f.c.gfb_state;
  EXPECT_THAT(
      (std::vector{s.sad_hist_prev[0], s.sad_hist_prev[1], s.sad_hist_prev[15], s.sad_hist_next[1], s.sad_hist_min[0]}),
      ElementsAre(32398, 1, 1, 1, 32399));
  // The two raised blocks lift the mean of prev: (32398 * 127 + 65535 + 128) / 32400 = 129.02,
  // kept as 129.
  EXPECT_THAT((std::vector{s.mean_sad_prev, s.mean_sad_next, s.mean_luma_prev, s.mean_luma_next}),
              ElementsAre(129, 127, 50, 70));
  EXPECT_EQ(s.hist_dist_min, 5.5);
  EXPECT_THAT((std::vector{s.mv_hist_x[0], s.mv_hist_x[15], s.mv_hist_y[1]}), ElementsAre(32399, 1, 1));
  EXPECT_THAT(s.cons_hist_x, Each(0));

  // Quota 3 of 2 threads: each function logs the refusal and leaves the change grid untouched.
  for (const auto band : {SEBU_compute_colocated_mean_change, SEBU_compute_colocated_mean_change_part1,
                          SEBU_compute_colocated_mean_change_part2})
    band(&f.c, 3, 2);
  EXPECT_EQ(log.Count("quota 3 is larger than no_threads 2"), 3u);
  EXPECT_TRUE(f.changes.WithBits(~0u).empty());
}

}  // namespace
}  // namespace test
