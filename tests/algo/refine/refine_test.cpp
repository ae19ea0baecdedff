/*
 * Runs kernels that refine block motion on synthetic pairs of pictures and vector fields, and
 * compares what they write with a direct reference form of the same step. The twins supply the
 * reference and the kernel forms; ForEachForm gives each existing form a copy of one Pair and lets
 * a callback judge the result. Random pairs check agreement with the reference, while hand-made
 * pairs pin hashes, sums and block positions, which also catch a change that shifts reference and
 * kernels alike. Refinement reads pass flags from info and info32, so these are cross-checked or
 * set by hand beforehand.
 */
#include <gtest/gtest.h>

#include <functional>

#include "algo/refine/block_steps.h"
#include "algo/refine/refine_twins.h"
#include "support/log_capture.h"

namespace {

using namespace refine_twins;
using namespace zod::algo;

// Calls `expect` with what each form of the kernel makes of `pair`.
void ForEachForm(const Twin& twin, const Pair& pair, const std::function<void(Pair&)>& expect) {
  // A null form is passed over, so a twin with one kernel form calls expect once. The trace names
  // the form, because a failure inside the shared callback would not tell which one ran.
  for (auto form : {twin.named, twin.vector}) {
    if (form == nullptr) continue;
    SCOPED_TRACE(std::string(twin.name) + (form == twin.named ? ", plain name" : ", vector name"));
    // The kernels write in place, so without a fresh copy the second form would start from what
    // the first one wrote.
    Pair result = pair;
    form(result);
    expect(result);
  }
}

// Draws new settings from random. An extra or a moved draw changes the settings that follow it,
// and so what a given seed tests.
void Retune(Pair& s, Random& random) {
  const auto any = [&](int low, int high) { return random.Between(low, high); };
  // The upper ends 16, 63 and 5 are the values to which SettingsAreHeldToTheirRanges expects 255
  // to be cut.
  s.cfg.xchk8 = {uint8_t(any(0, 16)), uint8_t(any(0, 63)), uint8_t(any(1, 5))};
  for (RefineConfig* p : {&s.cfg.ref32, &s.cfg.ref8}) {
    // About one draw in three takes 65535, the top of 16 bits, where a further cost would wrap if
    // the sum were not held.
    p->UNREL_FIXED_COST = any(0, 2) == 0 ? 65535 : any(0, 900);
    p->BORDER_FIXED_COST = any(0, 1) == 0 ? 65535 : any(0, 900);
    // The first factor turns the scale off in about half the cases. The language leaves open which
    // factor is drawn first, which does no harm here because the reference and the kernels get the
    // same pair.
    p->MV_MAG_COST_SCALE = any(0, 1) * any(0, 255);
    p->MV_BIAS_COST_SCALE = any(0, 1) * any(0, 255);
    // Half the cases use 8, the smallest size, and the others 9 to 16, so sizes that are no
    // multiple of 8 are covered too.
    p->BLK_SIZE = any(0, 1) == 0 ? 8 : any(9, 16);
    p->EN_COMPUTE_TEMP = any(0, 3) != 0;
    p->SMJ_SCALE_FACTOR = any(0, 1) == 0 ? 64 : 2;
    p->EN_SML_MARK = any(0, 1);
  }
  s.cfg.ref32.BLK_STRIDE = any(6, 10);
  s.cfg.ref8.EN_MVR_FULLRES_NO_OVERLAP = any(0, 1);
  // The stride has to follow the flag: the 8x8 vector form refuses a stride of 8 without
  // EN_MVR_FULLRES_NO_OVERLAP and would then write nothing.
  s.cfg.ref8.BLK_STRIDE = s.cfg.ref8.EN_MVR_FULLRES_NO_OVERLAP ? 8 : 4;
  s.cfg.fallback.FBK_SMALL_OBJ_FB_EN = any(0, 1);
  s.cfg.interp.osd_sel = any(0, 1);
  s.cfg.interp.osd_best_sad_min = s.cfg.interp.osd_confirm_margin = any(0, 2) * 128;
  s.cfg.interp.osd_still_zero_cnt = any(0, 5);
  s.first_frame = any(0, 1);
}

// Runs the nine twins on 24 random pairs. Every fourth seed keeps the default settings, and the
// others get drawn ones.
TEST(Refine, EveryFormEqualsTheObviousOne) {
  for (uint32_t seed = 0; seed < 24; ++seed) {
    SCOPED_TRACE(seed);
    Random random(seed);
    // Widths run from 120 to 600 and heights from 120 to 160, so no picture falls below the
    // 120x120 that the crosshair step demands. Widths are even but need not be a multiple of 8:
    // 122 gives 16 columns of blocks, the last one cut. The share of outliers grows by 5 with the
    // seed.
    Pair pair =
        RandomPair(seed == 1 ? 1920 : 2 * random.Between(60, 300), 8 * random.Between(15, 20), 5 * seed, random);
    if (seed % 4 != 0) Retune(pair, random);
    for (const Twin* twin : {&kCrossCheck, &kRefine32, &kRefine8, &kVectorRefine8, &kSmallObjects, &kVectorSmallObjects,
                             &kOverlays, &kCrosshair, &kCrosshairInBands}) {
      // Each twin starts from the same untouched pair and not from its predecessor's output, so a
      // difference points to one kernel.
      Pair expected = pair;
      twin->obvious(expected);
      ForEachForm(*twin, pair, [&](Pair& result) { EXPECT_EQ(Differences(result, expected), ""); });
    }
  }
}

// The quarter level of a set of 17 rows has 4, not 5.
TEST(Refine, LastRowOfBlocksMayLieBelowThe32x32Field) {
  Random random(1);
  Pair pair = RandomPair(256, 136, 30, random);
  // A height of 136 gives 17 rows of 8x8 blocks. Row 16 belongs to row 16 / 4 = 4 of the 32x32
  // field, which has rows 0 to 3 here, so the kernel must not read the field at that row.
  pair.mv32 = ObjectsWithOutliers(4, 8, {-8, 4}, 30, random);
  pair.info32 = Words(4, 8, kInfoBwdPassed);
  Pair expected = pair;
  kRefine8.obvious(expected);
  kRefine8.named(pair);
  EXPECT_EQ(Differences(pair, expected), "");
}

// Gives the kernels settings outside their ranges and the reference the limits themselves. The two
// pairs may differ in cfg, because Differences looks at the fields and not at the settings.
TEST(Refine, SettingsAreHeldToTheirRanges) {
  Random random(2);
  Pair limits = RandomPair(256, 128, 30, random), wild = limits;
  limits.cfg.xchk8 = {16, 63, 5};
  wild.cfg.xchk8 = {255, 255, 255};
  // A block size of 1 has to act like 8, and one of 200 like 16.
  for (auto [tuned, used] : {std::pair(1, 8), std::pair(200, 16)}) {
    limits.cfg.ref8.BLK_SIZE = limits.cfg.ref32.BLK_SIZE = used;
    wild.cfg.ref8.BLK_SIZE = wild.cfg.ref32.BLK_SIZE = tuned;
    for (const Twin* twin : {&kCrossCheck, &kRefine32, &kRefine8}) {
      Pair expected = limits;
      twin->obvious(expected);
      ForEachForm(*twin, wild, [&](Pair& result) { EXPECT_EQ(Differences(result, expected), ""); });
    }
  }
}

TEST(CrossCheck, FailsWhereAnObjectCoversAndUncovers) {
  ForEachForm(kCrossCheck, Pair(MovingObject()), [](Pair& s) {
    // Rectangle takes first and last row, then first and last column, all included: here rows 5 to
    // 10 in columns 10 and 11, that is 12 blocks.
    EXPECT_EQ(s.info.Where([](uint16_t word) { return !(word & kInfoBwdPassed); }), Rectangle(5, 10, 10, 11));
    EXPECT_EQ(s.info.Where([](uint16_t word) { return !(word & kInfoFwdPassed); }), Rectangle(5, 10, 16, 17));
  });
}

// Builds the pair that the pinned refinement tests share. The cross-check comes last on both
// levels, because it leaves the pass flags that refinement reads.
Pair CheckedPatchwork() {
  Pair s(Patchwork());
  // The grid has 17 rows of 30 blocks. A block covers 2 pixels each way in the quarter picture and
  // 4 in the half one, hence 60 by 34 and 120 by 68.
  s.quarter.prev = Luma(60, 34, 2);
  s.quarter.next = s.quarter.prev.MovedBy(2, 1);
  s.half.prev = Luma(120, 68, 1);
  // A move of (3, -2) at half size is (6, -4) at full size. The matching vectors are therefore (6,
  // -4) forward and (-6, 4) backward, which the Refine8 test counts.
  s.half.next = s.half.prev.MovedBy(3, -2);
  kCrossCheck.named(s);
  MVCrossCheck(s.mv32.bwd.desc(), s.mv32.fwd.desc(), s.info32.desc(), &s.cfg.xchk32);
  return s;
}

TEST(CrossCheck, Patchwork) {
  const Pair s = CheckedPatchwork();
  // Of 17 x 30 = 510 blocks 180 pass backward and 202 forward, so refinement meets both passed and
  // failed blocks. The 32x32 field has 5 x 8 = 40.
  EXPECT_EQ(s.info.WithBits(kInfoBwdPassed).size(), 180u);
  EXPECT_EQ(s.info.WithBits(kInfoFwdPassed).size(), 202u);
  EXPECT_EQ(s.info32.WithBits(kInfoBwdPassed).size(), 15u);
  EXPECT_EQ(s.info32.WithBits(kInfoFwdPassed).size(), 15u);
}

TEST(Refine32, Patchwork) {
  ForEachForm(kRefine32, CheckedPatchwork(), [](Pair& s) {
    EXPECT_EQ(s.mv32.bwd.Hash(), 0x3cc89719u);
    EXPECT_EQ(s.mv32.fwd.Hash(), 0x7bcbfe53u);
  });
}

TEST(Refine32, TheLargestCostDoesNotWrap) {
  Pair pair(UniformMotion(32, 48, {-40, 0}));
  // Blocks of the 8 by 12 field that have a ring of one block around them. They hold a zero vector
  // and have passed, while the ring keeps the vector (-40, 0).
  const Blocks inner = Rectangle(1, 6, 1, 10);
  for (auto [r, c] : inner) {
    pair.mv32.bwd(r, c) = {};
    pair.info32(r, c) = kInfoBwdPassed;
  }
  pair.quarter.prev = Luma(96, 64, 4);
  // Ten pixels at quarter size are 40 at full size, so the ring's vector fits the picture and its
  // cost has to keep it out. If the sum wrapped, 65535 + 1 would become 0 and the vector would
  // win.
  pair.quarter.next = pair.quarter.prev.MovedBy(10, 0);
  pair.cfg.ref32.BORDER_FIXED_COST = 65535;
  ForEachForm(kRefine32, pair, [&](Pair& s) {
    for (auto [r, c] : inner) EXPECT_EQ(s.mv32.bwd(r, c), mv_t_{});
  });
}

// Adds up one component, chosen by a member pointer. An int is wide enough: 510 blocks of at most
// 65535 make about 33 million.
int Sum(const Sads& field, uint16_t sad_comps_t::*component) {
  int sum = 0;
  field.ForEach([&](int r, int c) { sum += field(r, c).*component; });
  return sum;
}

TEST(Refine8, Patchwork) {
  for (const Twin* twin : {&kRefine8, &kVectorRefine8}) {
    ForEachForm(*twin, CheckedPatchwork(), [&](Pair& s) {
      EXPECT_EQ(s.mv.bwd.Where([](mv_t_ v) { return v == Mv(-6, 4); }).size(), 387u);
      EXPECT_EQ(s.mv.fwd.Where([](mv_t_ v) { return v == Mv(6, -4); }).size(), 387u);
      EXPECT_EQ(s.info.WithBits(kInfoBwdLargeSad).size(), 406u);
      EXPECT_EQ(s.info.WithBits(kInfoFwdLargeSad).size(), 390u);
      EXPECT_EQ(s.mv.bwd.Hash(), 0x73731697u);
      EXPECT_EQ(s.mv.fwd.Hash(), 0xf03867a7u);
      EXPECT_EQ(Sum(s.stats[0], &sad_comps_t::c2), 812774);
      EXPECT_EQ(Sum(s.stats[0], &sad_comps_t::c3), 2281100);
      EXPECT_EQ(Sum(s.stats[1], &sad_comps_t::c2), 737485);
      EXPECT_EQ(Sum(s.stats[1], &sad_comps_t::c3), 2282626);
      EXPECT_EQ(Sum(s.match, &sad_comps_t::c0), 2280600);
      EXPECT_EQ(Sum(s.match, &sad_comps_t::c1), 2267162);
      EXPECT_EQ(Sum(s.zero, &sad_comps_t::c1), 2815182);
      // The components are unsigned, so a sum of 0 means that the vector form leaves c2 and c3 at
      // zero in every block. This is why the two forms have separate twins.
      EXPECT_EQ(Sum(s.zero, &sad_comps_t::c2), twin == &kRefine8 ? 2210974 : 0);
      EXPECT_EQ(Sum(s.zero, &sad_comps_t::c3), twin == &kRefine8 ? 2180009 : 0);
    });
  }
}

TEST(Refine8, ABlockWithoutWinnerKeepsItsVectorAndCountsAsMoved) {
  Pair pair = CheckedPatchwork();
  pair.mv = UniformMotion(17, 30);
  pair.info = Words(17, 30, kInfoBwdPassed);
  pair.info32 = Words(5, 8);
  pair.half.next = pair.half.prev;
  // No block of the 32x32 field has passed, so the fixed cost of 60000 weighs on the candidates
  // from there, and forward refinement ends without a winner.
  pair.cfg.ref8.UNREL_FIXED_COST = pair.cfg.ref8.BORDER_FIXED_COST = 60000;
  for (const Twin* twin : {&kRefine8, &kVectorRefine8}) {
    ForEachForm(*twin, pair, [&](Pair& s) {
      EXPECT_TRUE(s.mv == pair.mv);
      // The block has passed backward but not forward. The forward flag is raised although the
      // vector stays as it was, and the backward one is not.
      EXPECT_EQ(s.info(8, 8), kInfoBwdPassed | kInfoFwdLargeSad);
    });
  }
}

TEST(BlockSteps, GiveWhatTheWholeFieldFormsGive) {
  Pair s = CheckedPatchwork();
  s.cfg.ref8.BLK_SIZE = 10;
  // The copies are taken after the block size is set, so the single steps and the whole-field
  // kernels work with the same 10.
  Pair whole = s, coarse = s;
  kRefine8.named(whole);
  kRefine32.named(coarse);

  // Results go to a copy while the candidates are read from the unrefined field. Written back into
  // the source, a refined block would change the candidates of its neighbours.
  Vectors refined32 = s.mv32.fwd;
  refined32.ForEach([&](int r, int c) {
    RefineBlock32x32(s.mv32.fwd.desc(), refined32.desc(), s.info32.desc(), s.quarter.prev.frame(),
                     s.quarter.next.frame(), s.quarter.prev.dim(), r, c, kForward, &s.cfg.ref32);
  });
  EXPECT_TRUE(refined32 == coarse.mv32.fwd);

  s.info.ForEach([&](int r, int c) {
    refine_eval_t found;
    // Neither 0 nor 1, so a step that fails to write the flag shows up in the comparison.
    uint32_t moved = 2;
    RefineBlock8x8(&found, s.mv32.bwd.desc(), s.mv.bwd.desc(), &s.info(0, 0), s.info32.desc(), s.half.prev.frame(),
                   s.half.next.frame(), s.half.prev.dim(), r, c, kBackward, &s.cfg.ref8, &s.cfg.fallback, &moved);
    // Ties the result of one block to where the whole-field kernel stores it: best SAD and self
    // SAD in c2 and c3 of stats[0], the self SAD of the winner in c1 of match, the vertical shift
    // in c3 of zero, and the moved flag in bit 7 of info.
    EXPECT_EQ(std::tuple(found.best_sad, found.self_sad, found.best_self_sad, found.shift_sad_v, moved),
              std::tuple(whole.stats[0](r, c).c2, whole.stats[0](r, c).c3, whole.match(r, c).c1, whole.zero(r, c).c3,
                         uint32_t{Bit(whole.info(r, c), 7)}));
  });
  EXPECT_TRUE(s.mv.bwd == whole.mv.bwd);
}

TEST(BlockSteps, CollectAndScoreCandidates) {
  Vectors field(3, 3, {-3, 2});
  Words info(3, 3);
  info(0, 1) = kInfoBwdPassed;
  RefineConfig params = DefaultConfig().ref8;
  params.BORDER_FIXED_COST = 65535;
  mv_t_ cands[4];
  uint16_t costs[4], count = 0;
  // Block (0, 0) lies on the border and has not passed, so its cost stays at 65535 instead of
  // wrapping. Block (1, 1) has not passed either and costs 400 more than the 14 of (0, 1). Block
  // (3, 0) is outside the 3x3 field and adds nothing, and the repeated (0, 1) is kept, which
  // leaves four.
  for (auto [r, c] : Blocks{{0, 0}, {1, 1}, {3, 0}, {0, 1}, {0, 1}}) {
    AddRefinementCandidate(field.desc(), info.desc(), 0x02FF, 1, kBackward, r, c, cands, costs, &count, &params);
  }
  ASSERT_EQ(count, 4);
  EXPECT_EQ(std::vector(costs, costs + 4), (std::vector<uint16_t>{65535, 414, 14, 14}));

  Luma prev(40, 40, 1), next = prev.MovedBy(3, -2);
  refine_eval_t found;
  // All candidates hold (-3, 2), which undoes the move exactly, so the SAD is 0 and the cost
  // decides. Candidates 2 and 3 tie at 14, and the earlier one wins.
  EvalRefinementCandidates(&found, next.frame(), prev.frame(), prev.dim(), 16, 16, 8, cands, costs, count, 1, 1);
  EXPECT_EQ(std::tuple(found.best_idx, found.best_sad, found.best_total), std::tuple(2, 0, 14));
  EXPECT_EQ(found.self_sad, SelfSad(next, 16, 16, 8));
  EXPECT_EQ(found.best_self_sad, found.self_sad);
  EXPECT_EQ(found.zero_sad, Sad(next, 16, 16, prev, 16, 16, 8));
  EXPECT_EQ(found.shift_sad_h, std::min(Sad(next, 16, 16, prev, 16, 15, 8), Sad(next, 16, 16, prev, 16, 17, 8)));
  // A block of 8 that begins at 33 would end at 41, past the 40 pixels of the picture. No
  // candidate wins then, and the self SAD reads 60000.
  EvalRefinementCandidates(&found, next.frame(), prev.frame(), prev.dim(), 33, 16, 8, cands, costs, count, 1, 1);
  EXPECT_EQ(std::tuple(found.best_idx, found.self_sad), std::tuple(-1, 60000));
}

TEST(Overlays, ZeroesAConfirmedBlockAndTheNeighboursThatMatchAboutAsWell) {
  // Block (6, 11) is the confirmed one. Motion (20, 0) clears the whole 3x3 square around it, (12,
  // 0) and (20, -5) clear just (6, 12) besides, and a first frame clears nothing.
  const struct {
    mv_t_ motion;
    bool first_frame;
    Blocks zeroed;
  } cases[] = {{{12, 0}, false, {{6, 11}, {6, 12}}},
               {{20, -5}, false, {{6, 11}, {6, 12}}},
               {{20, 0}, false, Rectangle(5, 7, 10, 12)},
               {{20, 0}, true, {}}};
  for (const auto& test : cases) {
    Pair pair(UniformMotion(16, 32, test.motion));
    pair.first_frame = test.first_frame;
    for (int c : {10, 11, 12}) pair.before.bwd(5, c) = pair.before.fwd(6, c) = {};
    pair.stats[0] = Sads(16, 32, {0, 0, 700, 200});
    pair.stats[0](6, 11) = {0, 0, 500, 1000};
    pair.stats[1] = pair.stats[0];
    pair.zero = Sads(16, 32, {0, 1000});
    pair.zero(6, 11).c1 = 40;
    // 890 is 190 above the best SAD of 700 and still close enough to be zeroed with its neighbour.
    // The 1000 of the other blocks, 300 above, is not close enough in the first two cases.
    pair.zero(6, 12).c1 = 890;
    ForEachForm(kOverlays, pair, [&](Pair& s) {
      EXPECT_EQ(s.mv.bwd.Where(IsZero), test.zeroed);
      EXPECT_EQ(s.mv.fwd.Where(IsZero), test.zeroed);
      EXPECT_EQ(s.info.WithBits(0xFFFF), test.zeroed);
    });
  }
}

Pair PanWithCrosshair(int width, int height, mv_t_ backward) {
  Pair s(UniformMotion(height / 8, width / 8, backward));
  s.full.prev = Luma(width, height, 9);
  s.full.next = s.full.prev.MovedBy(12, 0);
  // The cross is drawn into both pictures after the move, so it stands still while the background
  // pans by 12. Its arms are 3 pixels thick and 25 long, in a checkerboard of 0 and 255.
  for (auto [dy, dx] : Rectangle(-12, 12, -12, 12)) {
    const int y = height / 2 + dy, x = width / 2 + dx;
    if (std::abs(dx) <= 1 || std::abs(dy) <= 1) s.full.prev(y, x) = s.full.next(y, x) = (x + y) % 2 * 255;
  }
  return s;
}

TEST(Crosshair, ZeroesTheBlocksAroundIt) {
  ForEachForm(kCrosshair, PanWithCrosshair(256, 128, {-12, 0}), [](Pair& s) {
    // The centre pixel (64, 128) belongs to block (8, 16). The zeroed area is two rows above and
    // below it and one column on either side.
    EXPECT_EQ(s.mv.bwd.Where(IsZero), Rectangle(6, 10, 15, 17));
    EXPECT_EQ(s.mv.fwd.Where(IsZero), Rectangle(6, 10, 15, 17));
  });
}

TEST(Crosshair, StaysInsideTheFrame) {
  // The extreme values of a signed byte lead far out of a picture 128 rows high, so the kernel has
  // to keep its reads inside.
  for (mv_t_ v : {Mv(127, 127), Mv(-128, -128)}) {
    const Pair pair = PanWithCrosshair(256, 128, v);
    Pair expected = pair;
    Crosshair(expected);
    ForEachForm(kCrosshair, pair, [&](Pair& s) { EXPECT_EQ(Differences(s, expected), ""); });
  }
  // At 64x64 the picture is below the supported 120x120, and both twins must leave the pair as it
  // is.
  const Pair small = PanWithCrosshair(64, 64, {-12, 0});
  const LogCapture quiet;
  for (const Twin* twin : {&kCrosshair, &kCrosshairInBands}) {
    ForEachForm(*twin, small, [&](Pair& s) { EXPECT_EQ(Differences(s, small), ""); });
  }
}

// Runs the second phase alone for band 1 and measures the band by the vectors it zeroes, 11 in a
// row of blocks. With one worker that is 11 x 11 = 121, with two 5 x 11 = 55.
TEST(Crosshair, TheFirstBandEndsWhereItsWorkerCountSays) {
  // No single way of rounding 11 / workers gives this table: 5.5 becomes 5, while 2.2 becomes 3.
  const std::pair<int, int> patch_rows_by_workers[] = {{1, 11}, {2, 5}, {3, 4}, {4, 3}, {5, 3}, {6, 2}, {7, 2}};
  for (const auto& [workers, patch_rows] : patch_rows_by_workers) {
    Pair pair(UniformMotion(16, 32, Mv(4, 0)));
    // With all bits set no block is left out for want of a mark, so the count depends on the
    // extent of the band.
    pair.info.Fill([](int, int) { return 0xFFFF; });
    const FrameBufDim dim = {256, 256, 128};
    ASSERT_EQ(
        SEBU_CrosshairDetection_K2(&dim, pair.mv.bwd.desc(), pair.mv.fwd.desc(), pair.info.desc(), nullptr, 1, workers),
        0);
    EXPECT_EQ(pair.mv.bwd.Where(IsZero).size(), patch_rows * 11u) << workers;
  }
}

TEST(Crosshair, CountsEdgesThatMatchInPlace) {
  const uint8_t edges[9] = {0, 20, 20, 0, 20, 20, 0, 60, 60}, flat[9] = {};
  // No count is negative, so a result of 0 shows that the counter was written.
  int32_t strict = -1, lenient = -1;
  calc_num_0_match(edges, edges, flat, flat, 45, 50, 15, 30, 3, 2, &strict, &lenient);
  EXPECT_EQ(std::pair(strict, lenient), std::pair(0, 3));
}

// A marked block passes its mark on to direct neighbours. From (1, 8) it goes left, right and down
// but not up into row 0, whereas (0, 0) still marks (0, 1) and (1, 0).
TEST(SmallObjects, MarksSpreadButNotIntoTheFirstRowOrColumn) {
  Pair pair(UniformMotion(8, 16));
  pair.stats[0](0, 0) = {0, 0, 1300, 300};
  pair.match(0, 0).c1 = 325;
  pair.stats[0](1, 8) = {0, 0, 2000, 400};
  pair.match(1, 8).c1 = 500;
  // A match of 2000 is exactly half of 4000, and the block stays unmarked. Below, 639 lies just
  // under half of 1280, and that block is marked.
  pair.stats[0](5, 5) = {0, 0, 4000, 1000};
  pair.match(5, 5).c1 = 2000;
  pair.stats[1](7, 15) = {0, 0, 1280, 320};
  pair.match(7, 15).c0 = 639;
  for (const Twin* twin : {&kSmallObjects, &kVectorSmallObjects}) {
    ForEachForm(*twin, pair, [](Pair& s) {
      EXPECT_EQ(s.info.WithBits(kInfoBwdSmallObject), (Blocks{{0, 0}, {0, 1}, {1, 0}, {1, 7}, {1, 8}, {1, 9}, {2, 8}}));
      EXPECT_EQ(s.info.WithBits(kInfoFwdSmallObject), (Blocks{{6, 15}, {7, 14}, {7, 15}}));
    });
  }
}

TEST(Refine, VectorFormsRefuseWithoutWriting) {
  constexpr const char* kNotStaged = ": Error: Data is not in VTCM! Aborting... \n";
  constexpr const char* kBadArea = ": VTCM parameters are invalid...Aborting.\n";
  const auto cross_check = [](Pair& s, void* area) {
    return SEBU_MVCrossCheckDir_vtcm_all(s.mv.bwd.desc(), s.mv.bwd.desc(), s.info.desc(), &s.cfg.xchk8, 0, area, 128);
  };
  // Each call breaks one condition, often by a comma expression that spoils the pair first. The
  // sizes 2047 and 511 are one byte less than the areas with which the twins run.
  const struct {
    std::function<int(Pair&)> call;
    int status;
    const char* message;
  } cases[] = {
      {[&](Pair& s) { return cross_check(s, nullptr); }, 1, "_all Error: Invalid VTCM parameters!Aborting...\n"},
      {[&](Pair& s) { return s.info.staged = 0, cross_check(s, kArea); }, 1, kNotStaged},
      {[](Pair& s) { return SEBU_MergeInfo(s.info.desc(), nullptr, 1); }, -1, "SEBU_MergeInfo Error: NULL params!\n"},
      {[](Pair& s) { return SEBU_MergeSadComps(nullptr, s.match.desc()); }, -1, "Comps Error: NULL params!\n"},
      {[](Pair& s) { return VectorRefine32(s, 0, 2048 + 4 * 128 - 1); }, 1, " Error: VTCM address is NULL!"},
      {[](Pair& s) { return s.quarter.next.staged = 0, VectorRefine32(s, 0); }, 1, kNotStaged},
      {[](Pair& s) { return VectorRefine8(s, 0, 0, s.match, 2047); }, 1, kBadArea},
      {[](Pair& s) { return s.stats[0].staged = 0, VectorRefine8(s, 0, 0, s.match); }, 1, kNotStaged},
      {[](Pair& s) { return s.cfg.ref8.BLK_STRIDE = 8, VectorRefine8(s, 0, 0, s.match); }, 1,
       "Unsupported refinement configuration (EN_MVR_FULLRES_NO_OVERLAP=0 BLK_STRIDE=8)\n"},
      {[](Pair& s) { return VectorCrosshair(s, 511); }, -1, kBadArea},
      {[](Pair& s) { return s.full.prev.height = 112, VectorCrosshair(s); }, -2, "Min supported resolution is 120x120"},
      {[](Pair& s) { return s.full.prev.staged = 0, VectorCrosshair(s); }, -3, kNotStaged},
      {[](Pair& s) { return CrosshairPhase(s, 1, 1, 9, 511); }, -1, kBadArea},
      {[](Pair& s) { return CrosshairPhase(s, 1, 1, 9); }, -2, "_K1 Error: no_threads=9 must be in 1..8 !"},
      {[](Pair& s) { return CrosshairPhase(s, 1, 3, 2); }, -3, "_K1 Error: quota 3 is larger than no_threads 2!"},
      {[](Pair& s) { return CrosshairPhase(s, 2, 0, 0); }, -1, "_K2 Error: no_threads=0 must be in 1..8 !"},
      {[](Pair& s) { return CrosshairPhase(s, 2, -1, 2); }, -2, "_K2 Error: quota -1 is larger than no_threads 2!"},
      {[](Pair& s) { return CrosshairPhase(s, 3, 3, 2); }, -2, "_K3 Error: quota 3 is larger than no_threads 2!"},
  };
  Random random(3);
  const Pair pair = RandomPair(256, 128, 30, random);
  for (const auto& test : cases) {
    SCOPED_TRACE(test.message);
    Pair s = pair;
    LogCapture log;
    EXPECT_EQ(test.call(s), test.status);
    EXPECT_TRUE(log.Contains(test.message)) << log.Text();
    // A refusal must come before the first write, so the fields still equal the untouched pair.
    EXPECT_EQ(Differences(s, pair), "");
  }
}

}  // namespace
