/*
 * Runs the optimized projection kernels in their plain and vector forms and compares them with the
 * block-by-block versions. Random inputs go through the steps in order, and each step starts from
 * the expected state left by the one before. Small hand-made fields check single rules, and fixed
 * counts and hashes pin the whole chain, so a change made to all forms alike is noticed too. The
 * last tests cover the filter switch and the calls that the vector forms must refuse without
 * touching their output.
 */
#include <gtest/gtest.h>

#include <functional>

#include "algo/core/mv_array.h"
#include "algo/project/project_twins.h"
#include "support/log_capture.h"

namespace {

using namespace project_twins;
using namespace zod::algo;

// The obvious form isn't listed, as it supplies the expected result.
constexpr Step Twin::*kForms[] = {&Twin::named, &Twin::vector};

// The names of the fields that differ.
std::string Differences(const Output& a, const Output& b) {
  // The snapshot isn't compared, so a difference there shows only through a later step that reads
  // it.
  return std::string(a.projected == b.projected ? "" : "projected ") + (a.info == b.info ? "" : "info ") +
         (a.flags == b.flags ? "" : "flags ") + (a.raw == b.raw ? "" : "raw ") + (a.blend == b.blend ? "" : "blend");
}

// Draws settings within the ranges that the kernels accept, since the obvious forms don't clamp
// them.
void Retune(Output& s, Random& random) {
  const auto up_to = [&](int high) { return static_cast<uint8_t>(random.Between(0, high)); };
  s.cfg.occlusion = {up_to(30), 8, up_to(7), up_to(7), up_to(30), up_to(4), up_to(16), up_to(255), up_to(1)};
  // The factor up_to(1) makes the last two settings zero in more than half of the draws.
  s.cfg.projection = {3, up_to(3), up_to(64), uint8_t(up_to(1) * up_to(7)), uint8_t(up_to(1) * up_to(7))};
  s.cfg.blend.BLENDWGT_OCCL_THR = up_to(6);
  // The block count stays as it is, so the last column may be only partly covered. The box is set
  // afterwards because it depends on the new width.
  s.width -= up_to(7);
  s.box = {up_to(20), s.height - 1 - up_to(15), up_to(20), s.width - 1 - up_to(15)};
}

TEST(Project, EveryFormEqualsTheObviousOne) {
  for (uint32_t seed = 0; seed < 60; ++seed) {
    Random random(seed);
    const int phases[] = {0, 1, 255, 256};
    // Every tenth seed uses a wide field of 240 columns. Above seed 30, four of seven seeds take a
    // phase at or next to an end of the range, and the others a random one from 1 to 255.
    Output expected = RandomOutput(random.Between(3, 24), seed % 10 == 0 ? 240 : random.Between(3, 80), 2 * seed,
                                   seed % 7 < 4 && seed > 30 ? phases[seed % 7] : random.Between(1, 255), random);
    // Every third seed keeps the default settings.
    if (seed % 3 != 0) Retune(expected, random);
    for (const Twin* twin : kSteps) {
      const Output before = expected;
      twin->obvious(expected);
      for (auto form : kForms) {
        // Both forms start from the same state, so an error in one step can't carry over to the
        // next and the message names the step at fault.
        Output result = before;
        (twin->*form)(result);
        ASSERT_EQ(Differences(result, expected), "") << twin->name << ", seed " << seed;
      }
    }
  }
}

// Settings out of range must act like the nearest limit, for instance 255 like 64 and 32 like 3.
// The obvious forms get the limits themselves, as they take settings as they are.
TEST(Project, SettingsAreHeldToTheirRanges) {
  Random random(1);
  Output limits = RandomOutput(16, 32, 40, 100, random), wild = limits;
  limits.cfg.occlusion = {64, 8, 7, 7, 64, 4, 16, 255, 0};
  wild.cfg.occlusion = {255, 0, 255, 255, 255, 255, 255, 255, 0};
  limits.cfg.projection = {3, 3, 64, 7, 7};
  wild.cfg.projection = {32, 255, 255, 255, 255};
  for (const Twin* twin : kSteps) {
    twin->obvious(limits);
    twin->named(wild);
    ASSERT_EQ(Differences(wild, limits), "") << twin->name;
  }
}

TEST(Project, ResetKeepsOnlyWhatBelongsToThePair) {
  for (auto reset : {ResetIntBuffers, SEBU_ResetIntBuffers}) {
    const bool plain = reset == ResetIntBuffers;
    VectorPair out = UniformMotion(8, 16, {1, 1});
    // Every bit starts set, so the result shows exactly which ones a reset clears.
    Words info(8, 16, 0xFFFF), flags(8, 16, 0xFFFF);
    Buffer memory(MvArrayGetBufSize(2, 16, 8, true), 0xFF);
    MvArrSetDesc_s map;
    ASSERT_EQ(MvArrayBufSetup(&map, 2, 16, 8, true, memory.data(), memory.size()), 0);
    reset(out.bwd.desc(), out.fwd.desc(), &map, info.desc(), flags.desc());
    EXPECT_TRUE(out == UniformMotion(8, 16) && flags == Words(8, 16));
    // 0x79F0 keeps bits 4 to 8 and 11 to 14; the occupied and passed bits 0 to 3, the phase marks
    // 9 and 10 and bit 15 are cleared. The vector form also clears the padding up to word 63, the
    // end of 128 bytes, but not word 64.
    EXPECT_EQ(std::tuple(info(7, 15), info(7, 63), info(7, 64)), std::tuple(0x79F0, plain ? 0xFFFF : 0x79F0, 0xFFFF));
    EXPECT_EQ(map.level[0].at<uint16_t>(7, 15), 0);
    // Only the plain form clears the second level.
    EXPECT_EQ(map.level[1].at<uint16_t>(0, 0), plain ? 0 : 0xFFFF);
  }
}

TEST(Project, AVectorThatPassedBeatsAShorterOneAndBringsItsFlag) {
  for (auto form : kForms) {
    Output s(UniformMotion(8, 16), 0);
    s.info = Words(8, 16);
    s.source.bwd(3, 3) = {32, 0};
    // Bit 11 says that the vector passed, and bit 7 is the flag that must travel with it.
    s.info(3, 3) = 0x0880;
    (kProject.*form)(s);
    // The centre goes from 28 to 60, which is column 7. The zero vector of that block is shorter
    // but hasn't passed, so it loses.
    EXPECT_EQ(s.projected.bwd(3, 7), Mv(32, 0));
    // The forward zero vector lands on this block too, so its occupied bit is masked out.
    EXPECT_EQ(s.info(3, 7) & ~kInfoFwdOccupied, 0x0003);
    EXPECT_EQ(s.flags(3, 7), 0x0080);
  }
}

TEST(Project, ALaterCallCompetesWithWhatTheFieldHolds) {
  Random random(2);
  Output s = RandomOutput(16, 32, 50, 60, random);
  Project(s);
  // Nothing is reset between the calls, so vectors placed at phase 60 still hold their blocks when
  // those of phase 200 arrive.
  s.t = 200;
  Output expected = s;
  Project(expected);
  kProject.named(s);
  EXPECT_EQ(Differences(s, expected), "");
}

TEST(Project, WorksOnLargeFrames) {
  for (auto form : kForms) {
    Output s(UniformMotion(150, 240, {16, 0}), 128);
    (kProject.*form)(s);
    // Half of 16 moves each vector one block to the right, so the first column stays empty: 150 *
    // 239 = 35850.
    EXPECT_EQ(s.info.WithBits(kInfoBwdOccupied).size(), 35850u);
  }
}

TEST(CoverMap, MarksBothEdgesOfAMovingObject) {
  for (auto form : kForms) {
    Output s(MovingObject(), 0), exchanged = s;
    (kCoverMap.*form)(s);
    EXPECT_EQ(s.info.WithBits(kInfoCover), Rectangle(5, 10, 10, 11));
    EXPECT_EQ(s.info.WithBits(kInfoUncover), Rectangle(5, 10, 16, 17));
    // Only the vectors change places; info keeps the cross-check bits worked out before the
    // exchange.
    std::swap(exchanged.source.bwd, exchanged.source.fwd);
    (kCoverMap.*form)(exchanged);
    EXPECT_EQ(exchanged.info.WithBits(kInfoAnyCover | kInfoAnyUncover), Blocks{});
  }
}

TEST(CoverMap, LeavesAStillPictureUnmarked) {
  // The cases include a frame that ends inside a block, a box that ends inside blocks, an empty
  // box and one far larger than the frame.
  const struct {
    int width;
    bool in_box;
    black_border_coords_t box;
  } cases[] = {{256, false},
               {250, false},
               {256, true, {20, 107, 0, 249}},
               {256, true, {128, -1, 256, -1}},
               {256, true, {-50, 5000, -50, 5000}}};
  for (const auto& test : cases) {
    for (auto form : kForms) {
      Output s(UniformMotion(16, 32), 0);
      s.width = test.width;
      s.cfg.occlusion.OCCLU_EN_BORDER_OCCL = test.in_box;
      s.box = test.box;
      (kCoverMap.*form)(s);
      EXPECT_EQ(s.info.WithBits(kInfoAnyCover | kInfoAnyUncover), Blocks{});
    }
  }
}

// Fixed numbers for every step, which also catch a change that the obvious forms share.
TEST(Project, PatchworkStepByStep) {
  for (auto form : kForms) {
    Output s(Patchwork(), 0);
    const auto count = [&](uint16_t bits) { return s.info.WithBits(bits).size(); };
    const auto hashes = [&] { return std::pair(s.projected.bwd.Hash(), s.projected.fwd.Hash()); };
    using Counts = std::pair<size_t, size_t>;

    (kCoverMap.*form)(s);
    EXPECT_EQ(Counts(count(kInfoUncover), count(kInfoCover)), Counts(73, 195));
    // Adds patterns in bits 7 and 8, so that the projection has flags to carry along with the
    // vectors.
    s.info.Fill([&](int r, int c) { return s.info(r, c) | ((r + c) % 3 == 0) << 7 | ((r + 2 * c) % 5 == 0) << 8; });
    // From here on CoverMap sets the phase marks, bits 9 and 10, instead of bits 5 and 6.
    s.t = 100;

    (kProject.*form)(s);
    EXPECT_EQ(hashes(), std::pair(0x38ca700bu, 0xa18cee57u));
    EXPECT_EQ(Counts(count(kInfoBwdOccupied), count(kInfoFwdOccupied)), Counts(390, 406));
    EXPECT_EQ(Counts(s.flags.WithBits(kPrjBwdLargeSad).size(), s.flags.WithBits(kPrjFwdLargeSad).size()),
              Counts(129, 87));
    (kCoverMap.*form)(s);
    EXPECT_EQ(Counts(count(kInfoUncoverAtPhase), count(kInfoCoverAtPhase)), Counts(36, 11));
    (kFixOcclusions.*form)(s);
    EXPECT_EQ(hashes(), std::pair(0x5a12da0fu, 0x7cb89bcdu));
    EXPECT_EQ(Counts(count(kInfoBwdOccupied), count(kInfoFwdOccupied)), Counts(413, 422));
    (kFillAndMark.*form)(s);
    EXPECT_EQ(hashes(), std::pair(0x66a7f30fu, 0xb85800d5u));
    EXPECT_EQ(s.flags.Hash(), 0xad73ab35u);
    EXPECT_EQ(count(kInfoOcclusionFallback), 34u);
    (kMedian.*form)(s);
    EXPECT_EQ(hashes(), std::pair(0x10e7c6bfu, 0xae424bc1u));

    // Factors replaces the snapshot that FixOverlays reads, so the overlay step starts again from
    // this copy.
    const Output after_median = s;
    (kFactors.*form)(s);
    (kModulate.*form)(s);
    EXPECT_EQ(Counts(count(kInfoUncoverAtPhase), count(kInfoCoverAtPhase)), Counts(44, 40));
    EXPECT_EQ(std::pair(s.raw.Hash(), s.blend.Hash()), std::pair(0x36aa9f89u, 0xe45fe2f1u));

    s = after_median;
    (kFixOverlays.*form)(s);
    EXPECT_EQ(hashes(), std::pair(0x02d64941u, 0x2233929fu));
    EXPECT_EQ(s.info.Hash(), 0x20ac0c28u);
  }
}

TEST(GradFilter, FollowsModeAndMeanMotion) {
  // Modes 3 and 4 switch on only when |x| + |y| of the mean is above 4: (3, -2) gives 5 and does,
  // (2, -2) gives 4 and doesn't.
  const struct {
    uint8_t mode;
    mv_t_ mean;
    uint32_t expected;
  } cases[] = {{0, {9, 9}, 0},  {1, {0, 0}, 1},  {2, {0, 0}, 2},  {3, {3, -2}, 1},
               {3, {2, -2}, 0}, {4, {-5, 0}, 2}, {4, {0, -4}, 0}, {5, {9, 9}, 0}};
  McConfig config = DefaultConfig();
  for (const auto& test : cases) {
    config.interp.grad_filter_mode = test.mode;
    Vectors field(8, 17, test.mean);
    // Spread over 136 blocks, -20 shifts the mean by about -0.15. A mean of -4.15 has to count as
    // -4; rounded down to -5 it would pass the limit.
    field(3, 3).y -= 20;  // a fraction of the mean, which is dropped
    EXPECT_EQ(AnalyzeMVandEnableGradFilter(field.desc(), &config), test.expected);
    EXPECT_EQ(SEBU_AnalyzeMVandEnableGradFilter(field.desc(), &config), test.expected);
  }
  config.interp.grad_filter_mode = 3;
  // An empty field has no mean, and the filter stays off.
  EXPECT_EQ(AnalyzeMVandEnableGradFilter(Vectors(0, 0).desc(), &config), 0u);
}

// Each case breaks one precondition, such as the size of the work area, the staging of a field,
// the width or the band number, and expects a status, a message and unchanged data.
TEST(Project, VectorFormsRefuseWithoutWriting) {
  constexpr const char* kNotStaged = ": Error: Data is not in VTCM! Aborting... \n";
  constexpr const char* kBadArea = ": Error: Invalid VTCM memory! Aborting... \n";
  constexpr const char* kBadBand = " Error: quota 3 is larger than no_threads 2!Aborting...\n";
  // The map isn't empty, so consolidation would have marks to work on if it didn't refuse.
  Field<uint8_t> map(16, 32, 0x0A);
  // The kernel returns nothing, so only the log can show the refusal; 0 just fills the status
  // column.
  const auto consolidate = [&](Output& s) {
    SEBU_CoverUncoverMap_border_nodiv_vtcm(&map(0, 0), s.info.desc(), s.t, &s.cfg.occlusion, 3, 2);
    return 0;
  };
  const auto analyze = [](Output& s) { return SEBU_AnalyzeMVandEnableGradFilter(s.source.fwd.desc(), &s.cfg); };
  const struct {
    std::function<int(Output&)> call;
    int status;
    const char* message;
  } cases[] = {
      {[](Output& s) { return VectorProject(s, 0, 2047); }, 1, kBadArea},
      {[](Output& s) { return s.flags.staged = 0, VectorProject(s, 0); }, 1, kNotStaged},
      {[&](Output& s) { return s.cfg.occlusion.OCCLU_BLK_SIZE = 4, VectorDivergence(s, 0, map, 0); }, 2,
       "Error: blk_size=4 and it must be 8!"},
      {[&](Output& s) { return VectorDivergence(s, 0, map, 255); }, 1, kBadArea},
      {[&](Output& s) { return s.info.staged = 0, VectorDivergence(s, 0, map); }, 1, kNotStaged},
      {consolidate, 0, kBadBand},
      {[](Output& s) { return VectorFixOcclusions(s, 0, 127); }, 1, kBadArea},
      {[](Output& s) { return s.source.fwd.staged = 0, VectorFixOcclusions(s, 0); }, 1, kNotStaged},
      {[](Output& s) { return VectorFillAndMark(s, 0, 255); }, 1, kBadArea},
      {[](Output& s) { return s.source.bwd.staged = 0, VectorFillAndMark(s, 0); }, 1, kNotStaged},
      {[](Output& s) { return VectorMedian(s, 0, 10239); }, 1, kBadArea},
      {[](Output& s) { return s.projected.bwd.cols = 257, VectorMedian(s, 0); }, 2, "width allowed (257 > 256)\n"},
      {[](Output& s) { return VectorFixOverlays(s, 0, 0, 1, 1023); }, -1, kBadArea},
      {[](Output& s) { return s.snapshot.staged = 0, VectorFixOverlays(s, 0, 0, 1); }, -2, "MV and Info are not in"},
      {[](Output& s) { return VectorFixOverlays(s, 0, 3, 2); }, -3, "larger than no_threads 2! Aborting...\n"},
      {[](Output& s) { return VectorFactors(s, 1023); }, 1, kBadArea},
      {[](Output& s) { return VectorFactorsPart(s, 1, 3, 2, 1023); }, 1, kBadArea},
      {[](Output& s) { return VectorFactorsPart(s, 1, 3, 2); }, 2, kBadBand},
      {[](Output& s) { return VectorFactorsPart(s, 2, 3, 2); }, 2, kBadBand},
      {[](Output& s) { return VectorModulate(s, 1023); }, 1, kBadArea},
      {[&](Output& s) { return s.source.fwd.cols = 257, analyze(s); }, 0, ": Error: wid=257 larger than 256! \n"},
  };
  Random random(3);
  const Output before = RandomOutput(16, 32, 30, 100, random);
  for (const auto& test : cases) {
    SCOPED_TRACE(test.message);
    // A fresh copy for each case, because the calls change staged, cols or settings.
    Output s = before;
    LogCapture log;
    EXPECT_EQ(test.call(s), test.status);
    EXPECT_TRUE(log.Contains(test.message)) << log.Text();
    EXPECT_EQ(Differences(s, before), "");
    EXPECT_TRUE(map == Field<uint8_t>(16, 32, 0x0A));
  }
}

}  // namespace
