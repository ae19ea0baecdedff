// What the module writes for an output.
#include "algo/mv_interp/output.h"

#include <gtest/gtest.h>

#include "algo/kernels/mv_kernels.h"
#include "algo/mv_interp/rig.h"
#include "support/allocation_count.h"
#include "support/log_capture.h"

namespace {

using namespace test::mv_interp;
using namespace project_twins;
using namespace zod::algo;
using namespace zod::algo::mv_interp::impl;
using test::mv_interp::Form;

// Checks what a process call writes: phase, vectors, blend weights and fallback map, in the
// reference, sequential and parallel forms. The rule behind many tests is that output 0 of a pair
// loads the pair and takes its decisions, and later outputs reuse them, so the order of Process
// calls matters. Expected values are either worked out by hand or built from simple kernels, and
// the forms are also compared with one another by hashes.
constexpr Form kThreeForms[] = {kReference, kSequential, kSixWorkers};

// Running CoverMap on the moving object leaves its marks in `info`, so the result can serve as a
// pair that already went through post-processing.
Output MarkedObject() {
  Output pair(MovingObject(), 0);
  CoverMap(pair);
  return pair;
}

TEST(Output, PhasesSpreadEvenly) {
  Rig rig;
  rig.config.fallback.EN_FB = 0;
  // A phase of -1 is replaced by 256 * (index + 1) / (outputs + 1), rounded down and capped at
  // 255. With two outputs that gives 85 and 170, and index 3 of four gives 1024 / 5 = 204. The
  // last case takes the largest index with no outputs, where the cap must hold without the product
  // overflowing.
  for (auto [outputs, index, phase] :
       {std::tuple(3, 0, 64), {3, 1, 128}, {3, 2, 192}, {2, 0, 85}, {2, 1, 170}, {4, 3, 204}, {0, INT32_MAX, 255}}) {
    rig.in.top_in.num_interp_frames = outputs;
    ASSERT_EQ(rig.Process(index, -1), ZOX_OK);
    EXPECT_EQ(rig.Written().words, (std::array{0, 0, phase, phase}));
    EXPECT_EQ(std::tuple(rig.out.interp_idx, rig.out.meta.grad_filter_mode), std::tuple(index, 2));
  }
}

TEST(Output, TheGlobalFallbackMovesThePhaseOrRepeatsAFrame) {
  // In partial mode the phase moves away from the middle by twice the factor: 100 with factor 20
  // becomes 60, 200 becomes 240. Phases up to 128 move down and later ones up. Reaching 0 means
  // repeating the previous frame, as 128 - 2 * 64 does, while 129 + 128 is capped at 255. Without
  // partial mode, a factor of 64 repeats the frame and leaves the phase at 100. If the local phase
  // is not gated, it snaps to 1 or 255, whichever end is nearer.
  const struct {
    int phase;
    uint32_t factor;
    bool partial;
    bool gated;
    std::array<int, 4> words;
    size_t repeat_lines;
  } cases[] = {
      {100, 20, true, true, {0, 0, 60, 100}, 0},   {200, 20, true, true, {0, 0, 240, 200}, 0},
      {128, 64, true, true, {1, 0, 0, 0}, 1},      {129, 64, true, true, {0, 0, 255, 255}, 2},
      {100, 64, false, true, {1, 0, 100, 0}, 1},   {100, 20, true, false, {0, 0, 60, 1}, 0},
      {200, 20, true, false, {0, 0, 240, 255}, 0}, {0, 0, true, true, {1, 0, 0, 0}, 1},
  };
  for (const Form& form : kThreeForms) {
    Rig rig(form);
    rig.config.local.LOCAL_FB_EN_UPDATELFBK = 0;
    for (const auto& test : cases) {
      rig.pair.gfb_factor = test.factor;
      rig.config.fallback.FBK_PARTIAL_FB_MODE = test.partial;
      rig.config.fallback.lfb_phase_gated = test.gated;
      LogCapture log(ZOX_LOG_MEDIUM);
      ASSERT_EQ(rig.Process(0, test.phase), ZOX_OK);
      EXPECT_EQ(rig.Written().words, test.words);
      EXPECT_EQ(log.Count("MvInterpTask: Frame repeat"), test.repeat_lines);
      // The map is 64 throughout when the previous frame is repeated and zero otherwise, including
      // the case that ends at 255.
      EXPECT_EQ(rig.Written().fallback.Hash(), Words(16, 32, test.words[0] == 1 ? 64 : 0).Hash());
    }
  }
}

TEST(Output, OnlyThePairsFirstOutputMayEscalateAndThatHoldsForTheRest) {
  for (const Form& form : kThreeForms) {
    SCOPED_TRACE(form.name);
    Rig rig(form);
    // Too many marks in small motion, but not in large.
    const Words info(16, 32, [](int row, int) { return row < 7 ? 0x1810 : 0x1800; });
    std::memcpy(rig.pair.info.arrays.level[0].data, info.desc()->data, MvArrDescGetSize(2, 32, 16));
    ASSERT_EQ(rig.Process(0, 100), ZOX_OK);
    EXPECT_EQ(rig.Written().words, (std::array{1, 0, 0, 0})) << "the previous frame";
    // Output 1 takes over the decision of output 0 but chooses the frame by its own phase: 150
    // lies past the middle, so the next frame is repeated.
    ASSERT_EQ(rig.Process(1, 150), ZOX_OK);
    EXPECT_EQ(rig.Written().words, (std::array{0, 0, 255, 255})) << "the next frame";

    rig.pair.lfb_large_motion = 1;
    ASSERT_EQ(rig.Process(0, 50), ZOX_OK);
    // Would make the marks too many in large motion as well, but it arrives after output 0 has
    // decided, so output 1 must still interpolate. The marks then act block by block: 64 in row 3,
    // nothing in row 12.
    rig.config.local.LOCAL_FB_LFB_FRAME_PTG_LARGE_MOTION_GFB_THR = 0;
    ASSERT_EQ(rig.Process(1, 100), ZOX_OK);
    EXPECT_EQ(rig.Written().words, (std::array{0, 0, 100, 100}));
    EXPECT_EQ(rig.Written().fallback(3, 9), 64);
    EXPECT_EQ(rig.Written().fallback(12, 9), 0);
  }
}

TEST(Output, AFewMarksEscalateIfTheyHoldEnoughOfTheTexture) {
  Rig rig;
  Output pair(UniformMotion(16, 32), 0);
  for (const auto& [row, col] : Rectangle(5, 8, 5, 8)) {
    pair.info(row, col) |= kInfoLocalFallback;
    // The marked blocks are also made textured, since the share of the texture they hold is what
    // is weighed.
    rig.pair.info2.arrays.level[0].at<uint16_t>(row, col) = kAuxEdge;
  }
  rig.SetPair(pair);
  // The blocks stay the same and the pair's total of textured blocks varies. Against 16 they hold
  // enough to repeat the frame, against 160 too little, which also shows that their number alone
  // does not escalate.
  for (const auto& [edge_count, repeats] : {std::pair(16, 1), {160, 0}}) {
    rig.pair.lfb_edge_count = edge_count;
    ASSERT_EQ(rig.Process(0, 100), ZOX_OK);
    EXPECT_EQ(rig.Written().words[0], repeats) << edge_count;
  }
}

TEST(Output, BarsFallBackFullyAndSmallObjectsAccordingToThePhase) {
  Rig rig;
  rig.pair.meta.bb_box = {32, 95, 0, 255};
  // The picture area in blocks, matching the pixel box: 4 * 8 = 32 and 11 * 8 + 7 = 95.
  rig.pair.meta.bb_blk_box = {4, 11, 0, 31};
  Output pair(UniformMotion(16, 32), 0);
  for (const auto& [row, col] : Rectangle(7, 8, 13, 15)) pair.info(row, col) |= kInfoBwdSmallObject;
  for (const auto& [row, col] : Rectangle(7, 8, 16, 18)) pair.info(row, col) |= kInfoFwdSmallObject;
  rig.SetPair(pair);
  ASSERT_EQ(rig.Process(0, 64), ZOX_OK);
  // The bars begin one row outside the box: rows 3 and 12 still count as picture, rows up to 2 and
  // from 13 on fall back fully.
  Words expected(16, 32, [](int row, int) { return row < 3 || row > 12 ? 64 : 0; });
  // Small objects fall back in part. At phase 64 the value is 48, which equals 64 * (256 - 64) /
  // 256.
  for (const auto& [row, col] : Rectangle(7, 8, 15, 16)) expected(row, col) = 48;
  EXPECT_EQ(rig.Written().fallback.Hash(), expected.Hash());
}

TEST(Output, BlocksThatFallBackKeepThePhaseOnlyInLargeMotion) {
  Rig rig;
  for (auto [large_motion, phase] : {std::pair(0, 1), {1, 100}}) {
    rig.pair.lfb_large_motion = large_motion;
    ASSERT_EQ(rig.Process(0, 100), ZOX_OK);
    EXPECT_EQ(rig.out.interp_pos_lfb, phase);
  }
}

TEST(Output, LaterOutputsKeepThePairOfTheFirst) {
  Rig rig;
  rig.SetPair(MarkedObject());
  rig.pair.gfb_factor = 10;
  ASSERT_EQ(rig.Process(0, 128), ZOX_OK);
  const Result first = rig.Written();
  // Both the grids and the factor change here, without an index 0 to load them, so the second
  // output must equal the first in its phases too.
  rig.SetPair(Output(UniformMotion(16, 32), 0));
  rig.pair.gfb_factor = 30;
  ASSERT_EQ(rig.Process(1, 128), ZOX_OK);
  EXPECT_TRUE(rig.Written() == first);
}

TEST(Output, APairIsLoadedEvenIfItsFirstOutputEndsEarly) {
  for (const Form& form : kThreeForms) {
    Rig rig(form);
    rig.pair.gfb_factor = 30;
    ASSERT_EQ(rig.Process(0, 128), ZOX_OK);  // the pair before
    rig.pair.gfb_factor = 0;
    rig.SetPair(MarkedObject());
    rig.out_buffer.Fill(0xCD);
    // Phase 256 ends at the next frame, with weight 64 for it in the low byte, and needs nothing
    // from the pair. Loading must happen regardless, or output 1 would be made from the pair
    // before.
    ASSERT_EQ(rig.Process(0, 256), ZOX_OK);
    EXPECT_TRUE((rig.Written() == Result{UniformMotion(16, 32), Words(16, 32, 64), Words(16, 32), {0, 0, 255, 255}}));
    ASSERT_EQ(rig.Process(1, 128), ZOX_OK);
    const Result later = rig.Written();
    ASSERT_EQ(rig.Process(0, 128), ZOX_OK);
    EXPECT_TRUE(later == rig.Written());
  }
}

TEST(Output, APairIsLoadedEvenIfItsFirstOutputIsRefused) {
  Rig rig;
  ASSERT_EQ(rig.Process(0, 128), ZOX_OK);  // the pair before
  rig.SetPair(MarkedObject());
  const LogCapture quiet;
  // The phase is out of range, yet the pair has to be taken in before the refusal; otherwise
  // output 1 would show the earlier pair.
  ASSERT_EQ(rig.Process(0, 257), ZOX_FAILED);
  ASSERT_EQ(rig.Process(1, 128), ZOX_OK);
  const Result later = rig.Written();
  ASSERT_EQ(rig.Process(0, 128), ZOX_OK);
  EXPECT_TRUE(later == rig.Written());
}

TEST(Output, ASkippedPairRepeatsThePreviousFrameAndWritesNoBuffer) {
  Rig rig;
  rig.pair.skip = 1;
  // Taken before processing, so it holds the fill bytes of the buffers. Only the words may differ
  // afterwards, and the phase stays as requested.
  Result expected = rig.Written();
  expected.words = {1, 0, 100, 100};
  LogCapture log(ZOX_LOG_MEDIUM);
  ASSERT_EQ(rig.Process(0, 100), ZOX_OK);
  EXPECT_TRUE(rig.Written() == expected);
  EXPECT_EQ(log.Text(), "MvInterpTask: Frame repeat smart fallback");
}

TEST(Output, AMovingObjectIsDrawnFromTheFrameThatShowsEachEdge) {
  // Weights of the next frame for columns 6 to 21, out of 64. Away from the object they follow the
  // phase: 32 at 128 and 16 at 64. Columns 9 to 12 come from the next frame alone and columns 15
  // to 18 from the previous one alone, at both phases, with a softened step beside them.
  const std::pair<int, std::vector<int>> next_frame_weights[] = {
      {128, {32, 32, 45, 64, 64, 64, 64, 45, 18, 0, 0, 0, 0, 18, 32, 32}},
      {64, {16, 16, 25, 64, 64, 64, 64, 25, 7, 0, 0, 0, 0, 7, 16, 16}}};
  for (const Form& form : kThreeForms) {
    Rig rig(form);
    rig.config.fallback.EN_FB = 0;
    rig.SetPair(MarkedObject());
    for (const auto& [phase, weights] : next_frame_weights) {
      ASSERT_EQ(rig.Process(0, phase), ZOX_OK);
      const Result result = rig.Written();
      for (int col = 6; col <= 21; ++col) {
        const int speed = col >= 10 && col < 18 ? 16 : 0;
        EXPECT_EQ(result.mv.bwd(7, col).x, -speed);
        EXPECT_EQ(result.mv.fwd(7, col).x, speed);
        EXPECT_EQ(result.blend(7, col) & 0xFF, weights[col - 6]) << phase << " " << col;
      }
    }
  }
}

// One output by the obvious kernels; `s.info` carries on to the pair's next one.
void MakeObviously(Output& s, int phase, int projection_phase) {
  // Projection and the factors work at the phase that the global fallback has moved; the requested
  // phase returns below for modulation.
  s.t = projection_phase;
  s.projected = UniformMotion(s.rows, s.cols);
  s.flags = Words(s.rows, s.cols);
  // Drops the bits outside the mask, among them the low four, so that marks from the previous
  // output do not enter this one.
  s.info.Fill([&](int r, int c) { return s.info(r, c) & 0x79F0; });
  // The steps pass their results on through `s`, so their order is part of what the module must
  // reproduce.
  for (Step step : {Project, CoverMap, FixOcclusions, FillAndMark, Median}) step(s);
  if (s.cfg.projection.fix_osd_areas_en) FixOverlays(s);
  for (int dir : {0, 1}) ClipMVs(s.projected[dir].desc(), s.width, s.height, &s.box);
  // Factors changes `info`, and those changes must not carry over to the pair's next output.
  const Words kept = s.info;
  Factors(s);
  s.info = kept;
  s.t = phase;
  s.blend = s.raw;
  if (s.cfg.blend.BLENDWGT_EN_MODULATION) Modulate(s);
}

TEST(Output, EqualsTheObviousKernelsInTheirOrder) {
  for (const Form& form : kThreeForms) {
    // Gives 41 by 23 blocks, odd in both directions, unlike the default grid of 32 by 16.
    Rig rig(form, 328, 184);
    for (uint32_t seed = 0; seed < 4; ++seed) {
      Random random(seed);
      Output s = RandomOutput(23, 41, 15, 0, random);
      s.cfg.fallback.EN_FB = 0;
      // Odd seeds turn on both the overlay fix and the border occlusions; seed 2 is the one
      // without modulation.
      s.cfg.projection.fix_osd_areas_en = s.cfg.occlusion.OCCLU_EN_BORDER_OCCL = seed % 2;
      s.cfg.blend.BLENDWGT_EN_MODULATION = seed != 2;
      rig.config = s.cfg;
      rig.pair.meta.bb_box = s.box = {20, 170, 0, 327};
      rig.pair.gfb_factor = 5;
      rig.SetPair(s);
      // The factor of 5 moves each phase by 10, so 64 becomes 54 and 192 becomes 202. The outputs
      // must run in this order, because `s.info` is carried from one to the next.
      for (auto [index, phase, moved] : {std::tuple(0, 64, 54), {1, 128, 118}, {2, 192, 202}}) {
        ASSERT_EQ(rig.Process(index, phase), ZOX_OK);
        MakeObviously(s, phase, moved);
        EXPECT_TRUE((rig.Written() == Result{s.projected, s.blend, Words(23, 41), {0, 0, moved, phase}}))
            << form.name << ", seed " << seed << ", phase " << phase;
      }
    }
  }
}

// A fingerprint of each of three outputs of ten full-HD pairs.
std::vector<uint32_t> Sequence(const std::vector<Output>& pairs, Form form, uint32_t vtcm_size) {
  Rig rig(form, 1920, 1080, vtcm_size);
  rig.in.top_in.num_interp_frames = 3;
  std::vector<uint32_t> prints;
  for (const Output& pair : pairs) {
    rig.SetPair(pair);
    // Alternates the overlay fix from pair to pair. A new rig begins each sequence, so the forms
    // see the same alternation and their fingerprints stay comparable.
    rig.config.projection.fix_osd_areas_en ^= 1;
    for (int index = 0; index < 3; ++index) {
      // The counter is read directly around the call, because collecting the hashes may allocate.
      const uint64_t allocations = AllocationCount();
      const int32_t status = rig.Process(index, -1);
      EXPECT_EQ(AllocationCount(), allocations);
      EXPECT_EQ(status, ZOX_OK);
      for (uint32_t hash : rig.Written().Hashes()) prints.push_back(hash);
    }
  }
  return prints;
}

TEST(Output, AllFormsAgreeAndAllocateNothing) {
  Random random(7);
  std::vector<Output> pairs;
  for (int i = 0; i < 10; ++i) pairs.push_back(RandomOutput(135, 240, 10, 0, random));
  const std::vector<uint32_t> expected = Sequence(pairs, kReference, 4 << 20);
  // The single worker and the six run in 256 KiB, the least that the module accepts, so splitting
  // the work to fit must not alter the results either.
  for (auto [workers, vtcm_size] :
       {std::pair(1, 256 << 10), {2, 4 << 20}, {4, 4 << 20}, {5, 4 << 20}, {6, 256 << 10}}) {
    EXPECT_EQ(Sequence(pairs, {"", false, workers}, vtcm_size), expected) << workers << " workers";
  }
}

TEST(Output, TunedBlockSizesChangeNothing) {
  for (const Form& form : kThreeForms) {
    Rig rig(form);
    Random random(4);
    rig.SetPair(RandomOutput(16, 32, 20, 0, random));
    rig.config.projection.fix_osd_areas_en = 1;
    ASSERT_EQ(rig.Process(0, 100), ZOX_OK);
    const Result expected = rig.Written();
    // Extreme block sizes: they may change how the work is divided, not what is written.
    rig.config.occlusion.OCCLU_BLK_SIZE = 0;
    rig.config.projection.PRJ_BLK_SIZE = 32;
    rig.config.ref8.BLK_SIZE = 1;
    ASSERT_EQ(rig.Process(0, 100), ZOX_OK);
    EXPECT_TRUE(rig.Written() == expected);
  }
}

// The module's own check keeps so small a fast memory away, so the forms are called directly.
TEST(Output, ARefusedWorkAreaEndsItsStage) {
  Rig rig;
  ASSERT_EQ(rig.Process(0, 128), ZOX_OK);
  // The context lies at the start of the scratch, and the successful call above has filled it in.
  auto* ctx = reinterpret_cast<MvInterpCtx*>(rig.scratch.data());
  rig.resources.vtcm.size = 4096;
  rig.out_buffer.Fill(0xCD);
  LogCapture log;
  EXPECT_EQ(MvInterpSequential(ctx), ZOX_FAILED);
  EXPECT_EQ(log.Count("SEBU_MVProjection: VTCM Request failure...Aborting.\n"), 1u);
  // An even blend in the last block. The buffer held 0xCD, so the later stages ran although
  // projection gave up; the failure shows in the status.
  EXPECT_EQ(rig.Written().blend(15, 31), 0x2020);

  zod::utils::ZodWorkers<MvInterpCtx> workers;
  ASSERT_EQ(workers.Init(ctx, rig.resources.workers, 2), ZOX_OK);
  EXPECT_EQ(MvInterpParallel(workers), ZOX_FAILED);
  EXPECT_TRUE(log.Contains("MVProjection_task: VTCM Request failure...Aborting.\n"));
  EXPECT_TRUE(log.Contains("MVInterpolationProcessing_task: VTCM Request failure...Aborting.\n"));
  // A failing form must leave the fast memory acquired.
  EXPECT_TRUE(zod_vtcm_acquired(&rig.resources.vtcm));

  EXPECT_EQ(MvInterpSequentialRef(nullptr), ZOX_FAILED);
  EXPECT_TRUE(log.Contains("MvInterpTask: Received NULL mv_interp context\n"));
}

TEST(Output, EachFormTracesInItsOwnWords) {
  // Fragments, since lines such as the one for loading continue with a cycle count. They show
  // which form really ran, which the identical outputs cannot.
  const std::pair<Form, std::vector<const char*>> cases[] = {
      {kReference, {"MvInterpTask: interpCnt=0\n", "2 x Project_mv8=", "2 x FillHoles=", "2 x WeightedMedianFilter="}},
      {kSequential, {"Load MV B, F, Info: cycles=", "SEBU_CoverUncoverMap=0\n", "SEBU_FallbackFactorComputation: "}},
      {kSixWorkers, {", loop_cnt=15\n", "2 x weighted_median_filter=", "K4: cycles=0\n", "ComputeSmallObjFB: "}}};
  for (const auto& [form, pieces] : cases) {
    Rig rig(form);
    LogCapture log(ZOX_LOG_LOW);
    ASSERT_EQ(rig.Process(0, 128), ZOX_OK);
    for (const char* piece : pieces) EXPECT_TRUE(log.Contains(piece)) << piece << " in\n" << log.Text();
  }
}

}  // namespace
