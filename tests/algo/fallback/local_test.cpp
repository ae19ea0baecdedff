// The local fallback: a pair's marks and statistics, and their update for an output.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "algo/fallback/cases.h"
#include "support/log_capture.h"

namespace test::fallback {
namespace {

using testing::ElementsAre;

size_t Marks(const Words& info) { return info.WithBits(kInfoLocalFallback).size(); }

TEST(LocalMarks, NeedFewerPoorMatchesAsTheGlobalFactorRises) {
  const McConfig config = DefaultConfig();
  // For a block that passed, 510 is exactly the limit, 300 + 160 * 21 / 16. These blocks therefore
  // still match, and the 511 below is the smallest poor value.
  Stats stats(kRows, kCols, sad_comps_t{0, 0, 510, 160});
  for (const auto& [r, c] : Rectangle(40, 49, 60, 79)) stats(r, c).c2 = 511;
  for (const auto mark : {LocalFallback, SEBU_LocalFallback}) {
    // Each block looks at the 49 around and including it. At factor 32 it needs 25 poor ones,
    // which 180 blocks in and around the rectangle of 200 reach: near a corner an overlap of 5 by
    // 5 is enough and 4 by 6 is not. A higher factor lowers the need and so widens the marked
    // area.
    for (const auto& [factor, marks] : {std::pair<uint16_t, size_t>(0, 132), {32, 180}, {64, 240}}) {
      Words info(kRows, kCols, kBothPassed);
      const GlobalFallbackResult global = {.factor = factor};
      mark(info.desc(), stats.desc(), stats.desc(), nullptr, &config, &global);
      EXPECT_EQ(info.Where([](uint16_t word) { return (word & 0x180) == 0x180; }), Rectangle(40, 49, 60, 79));
      EXPECT_EQ(Marks(info), marks);
    }
  }
}

TEST(LocalMarks, AreTheirObviousForm) {
  const McConfig config = DefaultConfig();
  Random random(2);
  const auto any_record = [&](int, int) {
    // About one record in 16 spans the full range to bring in large values; the others stay near
    // the limits, where a rounding error would show.
    const int most = random.Byte() < 16 ? 65535 : 600;
    return sad_comps_t{1, 2, uint16_t(random.Between(0, most)), uint16_t(random.Between(0, most))};
  };
  for (const int cols : {17, 101}) {
    const Stats prev(29, cols, any_record), next(29, cols, any_record);
    Words info = RandomWords(29, cols, random), expected = info;
    for (const auto& [r, c] : Rectangle(1, 27, 1, cols - 2)) {
      const auto poor = [](sad_comps_t s, bool passed) {
        // A direction without its passed bit is judged more strictly: with c3 at 160 the limit is
        // 280 instead of 510.
        return s.c2 > (passed ? 300 + s.c3 * 21 / 16 : 100 + s.c3 * 18 / 16);
      };
      expected(r, c) |= poor(prev(r, c), info(r, c) & 1 << 12) << 8 | poor(next(r, c), info(r, c) & 1 << 11) << 7;
    }
    // Bit 4 can be added in place, since the counts read only bits 7 and 8.
    expected.ForEach([&](int r, int c) {
      const auto count = [&](int bit) {
        return SumAround(info, r, c, 3, [&](int y, int x) { return expected(y, x) >> bit & 1; });
      };
      expected(r, c) |= (std::min(count(7), count(8)) >= 25) << 4;
    });
    const GlobalFallbackResult global = {.factor = 32};
    LocalFallback(info.desc(), prev.desc(), next.desc(), nullptr, &config, &global);
    EXPECT_TRUE(info == expected);
  }
}

TEST(LocalStatistics, CountEdgesOfEitherFrameAndAverageTheGridAlone) {
  McConfig config = DefaultConfig();
  Stats prev(10, 20, sad_comps_t{.c3 = 256}), next = prev;
  // A value above 256 makes an edge. Column 20 lies behind the last of the 20 columns, so the
  // third of these must not count.
  prev(1, 2).c3 = next(7, 19).c3 = next(7, 20).c3 = 257;
  VectorPair mv = UniformMotion(10, 20, Mv(127, 127));
  mv.fwd.Fill(PanVectors(20, -12));
  mv.bwd.Fill(PanVectors(-128, 0));
  mv.bwd(0, 0) = Mv(-127, -5);
  Words aux(10, 20);
  aux(0, 0) = kAuxEdge;
  std::array<int32_t, 5> out = {7, 7, 7, 7, 7};
  const auto analyze = [&] {
    return AnalyzeStatsForUpdateLocalFbk(prev.desc(), next.desc(), mv.fwd.desc(), mv.bwd.desc(), &config, aux.desc(),
                                         &out[0], &out[1], &out[2], &out[3], &out[4]);
  };
  const auto analyze_band = [&](int start, int end) {
    return SEBU_AnalyzeStatsForUpdateLocalFbk(prev.desc(), next.desc(), mv.fwd.desc(), mv.bwd.desc(), &config,
                                              aux.desc(), start, end, &out[4], &out[0], &out[1], &out[2], &out[3]);
  };
  // Two edges are new, one from each frame; the bit set at (0, 0) beforehand stays but is not
  // counted.
  EXPECT_EQ(analyze(), 2);
  EXPECT_EQ(aux.WithBits(kAuxEdge), (Blocks{{0, 0}, {1, 2}, {7, 19}}));
  EXPECT_THAT(out, testing::Each(7));

  config.local.lfb_mv_stats_en = 1;
  analyze();
  // Averages are cut towards zero: (199 * -128 - 127) / 200 is -127.995 and becomes -127, and -5 /
  // 200 becomes 0.
  EXPECT_THAT(out, ElementsAre(20, -12, -127, 0, 1));
  mv.fwd(0, 0).x = 19;
  analyze();
  EXPECT_THAT(out, ElementsAre(19, -12, -127, 0, 0));

  EXPECT_EQ(analyze_band(5, 10), 0);
  LogCapture log;
  for (const auto& [start, end] : {std::pair(-1, 3), {3, 3}, {3, 11}}) EXPECT_EQ(analyze_band(start, end), 1);
  EXPECT_EQ(log.Count("SEBU_AnalyzeStatsForUpdateLocalFbk: Invalid line_start to line_end range.\n"), 3u);
  // A band returns sums, which its caller must add up and divide: 100 blocks of 20 give 2000. The
  // values date from the valid call, so the three refused ones wrote nothing.
  EXPECT_THAT(out, ElementsAre(2000, -1200, -12800, 0, 1));
}

// The phases, as a caller who splits the work runs them. Returns the five counts.
std::array<int32_t, 5> RunInBands(Update& u, int bands) {
  // Each phase reads a copy of info taken before its first band. Without it, a band would see
  // marks just made by its neighbour near their common boundary, and the result would depend on
  // the number of bands.
  const auto each_band = [&](auto phase) {
    u.snapshot = u.info;
    for (int i = 0; i < bands; ++i) phase(u.info.rows * i / bands, u.info.rows * (i + 1) / bands);
  };
  // Both copies must be taken before the first phase: the final step needs the old info to take
  // marks back when it escalates, and the fourth phase measures the vectors as they were before
  // the first one stopped some.
  u.backup = u.info;
  u.copy = u.mv;
  each_band([&](int start, int end) {
    SEBU_UpdateLocalFbk_K1(u.info.desc(), u.flags.desc(), u.snapshot.desc(), u.mv.fwd.desc(), u.mv.bwd.desc(),
                           &u.config, &u.factor, u.large_motion, start, end);
  });
  // The order matters: the second extension looks one block further and builds on the marks of the
  // first.
  for (const auto extend : {SEBU_UpdateLocalFbk_K2, SEBU_UpdateLocalFbk_K3}) {
    each_band([&](int start, int end) {
      extend(u.info.desc(), u.snapshot.desc(), &u.config, &u.factor, u.large_motion, start, end);
    });
  }
  std::array<int32_t, 5> n = {};
  each_band([&](int start, int end) {
    int32_t band[5] = {};
    SEBU_UpdateLocalFbk_K4(u.info.desc(), u.aux.desc(), &u.config, &u.factor, band, band + 1, band + 2, band + 3,
                           band + 4, u.large_motion, u.copy.fwd.desc(), u.copy.bwd.desc(), u.mean_fwd.x, u.mean_fwd.y,
                           u.mean_bwd.x, u.mean_bwd.y, start, end);
    for (int i = 0; i < 5; ++i) n[i] += band[i];
  });
  // Runs once, after all bands are counted. The fifth count is a sum of deviations, so it is
  // divided by the number of deviating vectors; with none, 0 is passed to avoid a division by
  // zero.
  SEBU_UpdateLocalFbk_final(u.info.desc(), u.backup.desc(), &u.config, &u.factor, &u.escalate, n[0], n[1], n[2], n[3],
                            u.large_motion, n[2] > 0 ? n[4] / n[2] : 0, u.edges);
  return n;
}

// Leaves out the backup, the snapshot and the vector copies, which are working fields that the
// forms may leave in different states.
bool SameOutcome(const Update& a, const Update& b) {
  return a.info == b.info && a.mv == b.mv && a.factor == b.factor && a.escalate == b.escalate;
}

TEST(LocalUpdate, MarksStopsAndEscalatesAlikeInEveryForm) {
  const struct {
    const char* name;
    int rows, cols, large_motion, factor_before, may_escalate;
    size_t marks, stopped;
    int factor, escalated;
  } cases[] = {{"small", 8, 16, 0, 0, 1, 260, 48, 0, 0},
               {"small in large motion", 8, 16, 1, 0, 1, 156, 0, 0, 0},
               {"large", 70, 140, 0, 0, 1, 0, 8976, 64, 1},
               {"large in large motion", 70, 140, 1, 0, 1, 10200, 0, 0, 0},
               {"large under a global factor", 70, 140, 0, 1, 1, 11048, 8976, 1, 0},
               {"large, but forbidden to escalate", 70, 140, 0, 0, 0, 11048, 8976, 0, 0},
               {"a full fallback already", 70, 140, 0, 64, 5, 0, 0, 64, 5}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    Update before(c.rows, c.cols);
    before.large_motion = c.large_motion;
    before.factor = c.factor_before;
    before.escalate = c.may_escalate;
    Update plain = before;
    plain.Run();
    EXPECT_EQ(Marks(plain.info), c.marks);
    for (const Vectors& field : {plain.mv.fwd, plain.mv.bwd}) {
      EXPECT_EQ(field.Where([](mv_t_ v) { return v == mv_t_{}; }).size(), c.stopped);
    }
    EXPECT_EQ(std::pair(plain.factor, plain.escalate), std::pair(c.factor, c.escalated));
    // Where the factor ends at 64 the marks are taken back or were never made; in the other cases
    // info must have changed. Stopped vectors are not restored, as the 8976 in the escalated case
    // show.
    EXPECT_EQ(plain.info == before.info, c.factor == 64);

    // 0 stands for the undivided vector form. Six bands cut 135 rows at 22, 45, 67, 90 and 112, so
    // the marked rectangle is split at uneven places.
    for (const int bands : {0, 1, 2, 4, 6}) {
      Update vector = before;
      bands == 0 ? vector.Run(SEBU_UpdateLocalFbk) : void(RunInBands(vector, bands));
      EXPECT_TRUE(SameOutcome(vector, plain)) << bands;
    }
  }
}

// The first pass, block by block. It can work in place because it reads bits 5, 6, 11 and 12 of
// info and writes only bit 4, and the vectors it clears are not read at all.
void PlainFirstPass(Update& u) {
  const LocalFallbackConfig& k = u.config.local;
  u.info.ForEach([&](int r, int c) {
    const auto count = [&](int flag, int mask, int bits) {
      return SumAround(u.info, r, c, 3,
                       [&](int y, int x) { return (u.flags(y, x) & flag) == flag && (u.info(y, x) & mask) == bits; });
    };
    const int m = std::max(count(0x80, 0x40, 0), count(0x100, 0x20, 0));
    const bool large = count(0, 0x20, 0x20) + count(0, 0x40, 0x40) > k.LOCAL_FB_SMALL_OBJ_THR;
    bool mark = m > (large ? k.LOCAL_FB_LARGE_OBJ_LARGE_MOTION_FB_THR : k.LOCAL_FB_SMALL_OBJ_LARGE_MOTION_FB_THR);
    if (!u.large_motion) {
      mark = m > (large ? k.LOCAL_FB_LARGE_OBJ_SMALL_MOTION_FB_THR : k.LOCAL_FB_SMALL_OBJ_SMALL_MOTION_FB_THR);
      // Vectors are stopped only without large motion: either the count passes a limit of its own,
      // or the block is marked and both directions have many blocks around it that did not pass.
      // The first case marks the block even if the ordinary limit did not.
      if (m > (large ? k.LOCAL_FB_LARGE_OBJ_SM_UNRELIABLE_FB_THR : k.LOCAL_FB_SMALL_OBJ_SM_UNRELIABLE_FB_THR) ||
          (mark && std::min(count(0, 0x800, 0), count(0, 0x1000, 0)) > k.LOCAL_FB_UNRELIABLE_FB_THR)) {
        mark = true;
        u.mv.fwd(r, c) = u.mv.bwd(r, c) = {};
      }
    }
    u.info(r, c) |= mark << 4;
  });
}

// Spreads existing marks to their surroundings. It reads the very bit it writes and therefore
// needs the copy; in place, a new mark would feed the next block and could run across the grid in
// one pass.
void PlainExtension(Update& u, int reach, int occ, int ext, int high, int low, int unreliable, int ext_large) {
  const Words before = u.info;
  before.ForEach([&](int r, int c) {
    const auto count = [&](int mask, int bits) {
      return SumAround(before, r, c, reach, [&](int y, int x) { return (before(y, x) & mask) == bits; });
    };
    const int l = count(0x10, 0x10), c5 = count(0x20, 0x20), c6 = count(0x40, 0x40), e = count(0x800, 0),
              f = count(0x1000, 0);
    // Without large motion it takes enough blocks that passed in neither direction. With it, both
    // directions must have enough blocks that did not pass if the larger of c5 and c6 is outside
    // low to high; otherwise one direction is enough, together with its own count.
    const bool reason = !u.large_motion ? count(0x1800, 0) >= ext
                        : std::max(c5, c6) > high || std::max(c5, c6) < low
                            ? e >= unreliable && f >= unreliable
                            : (c6 >= ext_large && f >= ext_large) || (c5 >= ext_large && e >= ext_large);
    // Ten marks within reach are required even when another reason holds.
    u.info(r, c) |= (l >= 10 && (l >= occ || reason)) << 4;
  });
}

TEST(LocalUpdate, ItsPassesAreTheirObviousForm) {
  for (int round = 0; round < 8; ++round) {
    Random random(round + 1);
    // Four successive rounds cover both widths, each with and without large motion.
    Update u(0, 0, 40, round % 4 < 2 ? 37 : 75);
    u.info = RandomWords(u.info.rows, u.info.cols, random);
    u.info.Fill([&](int r, int c) { return u.info(r, c) & ~kInfoLocalFallback; });
    u.flags = RandomWords(u.info.rows, u.info.cols, random);
    u.flags.Fill([&](int r, int c) { return r > 12 && r < 28 ? 0 : u.flags(r, c); });  // rows that are passed over
    u.large_motion = round % 2;
    // An escalation would take back the marks that are compared here.
    u.escalate = 0;
    LocalFallbackConfig& k = u.config.local;
    // Walks over the thresholds by pointer, which needs the fields between these two to stay
    // adjacent single bytes. The random shifts help to reveal a form that uses the wrong one.
    for (uint8_t* threshold = &k.LOCAL_FB_SMALL_OBJ_THR; threshold <= &k.LOCAL_FB_EXTENSION_THR_LM_2; ++threshold) {
      *threshold += random.Between(-5, 5);
    }
    Update plain = u;
    PlainFirstPass(plain);
    PlainExtension(plain, 3, k.LOCAL_FB_OCC_THR, k.LOCAL_FB_EXTENSION_THR, k.LOCAL_FB_COVER_UNCOVER_THR_HIGH,
                   k.LOCAL_FB_COVER_UNCOVER_THR_LOW, k.LOCAL_FB_UNRELIABLE_EXTEND_THR_LM, k.LOCAL_FB_EXTENSION_THR_LM);
    PlainExtension(plain, 4, k.LOCAL_FB_OCC_THR_2, k.LOCAL_FB_EXTENSION_THR_2, k.LOCAL_FB_COVER_UNCOVER_THR_HIGH_2,
                   k.LOCAL_FB_COVER_UNCOVER_THR_LOW_2, k.LOCAL_FB_UNRELIABLE_EXTEND_THR_LM_2,
                   k.LOCAL_FB_EXTENSION_THR_LM_2);
    u.Run();
    EXPECT_GT(Marks(u.info), 0u);
    EXPECT_TRUE(SameOutcome(u, plain)) << round;
  }
}

// A deviation is the distance from the mean in x plus that in y: 80 and 20 give 100, and 1800 of
// them 180000. Of 1800 marked edges, 90 are enough to escalate at a distance of 48, while at 47 it
// takes 180. Under a global factor even 63 is not counted, but vectors at 127 are counted
// separately, and 270 of them escalate.
TEST(LocalUpdate, StrayVectorsOnMarkedEdgesEscalate) {
  const struct {
    const char* name;
    mv_t_ forward, mean;
    int strays, factor_before;
    std::array<int32_t, 3> counts;  // deviating, saturated, sum of deviations
    int escalated;
  } cases[] = {{"all", {80, 20}, {}, 1800, 0, {1800, 0, 180000}, 1},
               {"a twentieth, far off", {48, 0}, {}, 90, 0, {90, 0, 4320}, 1},
               {"one fewer", {48, 0}, {}, 89, 0, {89, 0, 4272}, 0},
               {"less far", {47, 0}, {}, 179, 0, {179, 0, 8413}, 0},
               {"a tenth of those", {47, 0}, {}, 180, 0, {180, 0, 8460}, 1},
               {"too short under a global factor", {63, 0}, {}, 1800, 1, {0, 0, 0}, 0},
               {"at the end of the range", {127, 0}, {100, 0}, 270, 1, {0, 270, 0}, 1}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    Update u(0, 0);
    u.config.local.lfb_mv_stats_en = 1;
    u.mean_fwd = c.mean;
    u.factor = c.factor_before;
    const Blocks edges = u.aux.WithBits(kAuxEdge);
    for (int i = 0; i < 1800; ++i) u.info(edges[i].first, edges[i].second) |= kInfoLocalFallback;
    for (int i = 0; i < c.strays; ++i) u.mv.fwd(edges[i].first, edges[i].second) = c.forward;
    Update plain = u;
    plain.Run();
    EXPECT_THAT(RunInBands(u, 1), ElementsAre(1800, 1800, c.counts[0], c.counts[1], c.counts[2]));
    EXPECT_EQ(u.escalate, c.escalated);
    EXPECT_TRUE(SameOutcome(u, plain));
  }
}

TEST(LocalUpdate, AnEmptyBandIsRefused) {
  Update u(0, 0, 1, 16);
  LogCapture log;
  // Half of one row rounds down to none, so the first of the two bands is empty and each of the
  // four phases reports it once.
  RunInBands(u, 2);
  for (const std::string phase : {"K1", "K2", "K3", "K4"}) {
    EXPECT_EQ(log.Count("SEBU_UpdateLocalFbk_" + phase + ": Invalid iblk_start to iblk_start range.\n"), 1u);
  }
}

}  // namespace
}  // namespace test::fallback
