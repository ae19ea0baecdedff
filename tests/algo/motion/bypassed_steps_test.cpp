// The steps that the fixed controls leave out: the strong SAD test, the priorities and the clean-up.
#include <gtest/gtest.h>

#include "algo/motion/motion_cases.h"
#include "algo/motion/strong_sad.h"
#include "algo/motion/vector_cleanup.h"
#include "support/log_capture.h"

namespace test::motion {
namespace {

// Strong on the left, faint on the right.
int Halves(int x, int y) { return x < 64 ? Noise(x + 16, y + 16) : 100 + (Noise(x + 16, y + 16) & 15); }

// One picture pair moved by (4, -1), with the true vector in right and zero in wrong. Each test
// takes a fresh case, since a run changes out1, out2 and info.
struct StrongCase {
  int Run(uint32_t area = kStrongSadWorkArea) {
    return SEBU_refine_globals_apply_strong_sad_test_ver3(
        cur.frame.buf(), ref.frame.buf(), cur.frame.dim(), cur.means.data(), ref.means.data(), kMeansPitchX4,
        right.desc(), wrong.desc(), 0, 0, 0, 0, out1.desc(), out2.desc(), info.desc(), &ctrl, this, area);
  }

  // The size comes first because both levels are built from it; setting .width or .height in an
  // initializer therefore resizes the pictures but not the 8 x 16 fields.
  int width = 128, height = 64;
  Level cur{width, height, Halves, kMeansPitchX4};
  Level ref{width, height, [](int x, int y) { return Halves(x - 4, y + 1); }, kMeansPitchX4};
  Wide right{8, 16, Everywhere(4, -1)}, wrong{8, 16};
  // Starts at a vector that neither input holds, so an output that was not written is noticed.
  Wide out1{8, 16, Everywhere(9, 9)}, out2 = out1;
  Words info{8, 16, 0x0401};
  me_ctrl_t ctrl;
};

TEST(StrongSadTest, TrustsTextureAndSharpMatches) {
  StrongCase tables, plain;
  EXPECT_EQ(tables.Run(), 0);
  // The 7 * 7 = 49 faint blocks checked next are among these 113. The right half's row 0 and
  // column 15 are left out of that check, as (4, -1) leads out of the picture there.
  EXPECT_EQ(tables.info.WithBits(kMeTrusted[0]).size(), 113u);
  // The whole word is compared, so these faint blocks have the first mark without the second, and
  // the low 1 they started with is kept.
  for (const auto& [r, c] : Rectangle(1, 7, 8, 14)) EXPECT_EQ(tables.info(r, c), kMeTrusted[0] | 1);
  EXPECT_EQ(tables.info.WithBits(kMeTrusted[1]), Rectangle(0, 7, 0, 7));
  EXPECT_TRUE(tables.out1 == tables.right && tables.out2 == tables.wrong);

  // This form gets neither means nor a work area and must still reach the same words.
  refine_globals_apply_strong_sad_test(plain.cur.frame.buf(), plain.ref.frame.buf(), plain.cur.frame.dim(),
                                       plain.right.desc(), plain.wrong.desc(), 0, 0, 0, 0, plain.out1.desc(),
                                       plain.out2.desc(), plain.info.desc(), &plain.ctrl);
  EXPECT_TRUE(plain.info == tables.info && plain.out1 == tables.out1);
}

TEST(StrongSadTest, DoesNotReadBlocksThatStickOut) {
  for (const int enabled : {0, 1}) {
    // 124 x 60 is 15.5 x 7.5 blocks of 8 pixels, so row 7 and column 15 stick out by half a block.
    StrongCase s = {.width = 124, .height = 60, .ctrl = {.me_strong_sad_en = enabled}};
    s.Run();
    for (const me_info_t word : {s.info(7, 0), s.info(3, 15)}) EXPECT_EQ(word, enabled ? 1 : 0x0301);
    // With the test on or off, only the last row receives zero vectors; the last column does not.
    EXPECT_EQ(Holding(s.out1, 0, 0), Rectangle(7, 7, 0, 15));
  }
}

TEST(StrongSadTest, NeedsItsWorkArea) {
  StrongCase s;
  LogCapture log;
  // One byte short of 64 KB.
  EXPECT_EQ(s.Run(65535), 1);
  EXPECT_TRUE(log.Contains("_ver3 Error: Invalid VTCM parameters!Aborting...\n"));
  EXPECT_TRUE(s.info == StrongCase().info);
}

TEST(StrongSadTest, SearchesAroundTheModelsVectors) {
  StrongCase s;
  // The third number is the y shift and the sixth the x shift, in quarters: near means (3, -2),
  // one step from the true (4, -1) both ways, so only a search around it finds the match.
  const float near[] = {1, 0, -8, 0, 1, 12}, still[] = {1, 0, 0, 0, 1, 0}, further[] = {1, 0, 4, 0, 1, 24};
  refine_globals_do_strong_sad_test(s.cur.frame.buf(), s.ref.frame.buf(), s.cur.frame.dim(), near, still, further,
                                    s.out1.desc(), s.out2.desc(), 0, s.info.desc(), 0, 256, 512, &s.ctrl);
  for (const auto& [r, c] : Rectangle(1, 7, 8, 14)) {
    EXPECT_EQ(std::pair(s.out1(r, c), s.out2(r, c)), std::pair(Mv16(4, -1), Mv16(0, 0)));
    EXPECT_EQ(s.info(r, c), kMeTrusted[0] | kMeTrusted[2] | 1);
  }
}

TEST(Priorities, GoToTheFieldThatTheNeighboursFollow) {
  const Wide mv(18, 30, [](int, int c) { return c < 15 ? Mv16(20, 4) : Mv16(-30, 0); });
  const Wide first(34, 60, Everywhere(20, 4)), second(34, 60, Everywhere(-30, 0));
  for (const auto kernel : {find_global_motion_priority_3, SEBU_find_global_motion_priority_3}) {
    for (const int enabled : {1, 0}) {
      // All bits start set, so the result shows what the kernel clears: 0x4800 for 0xB7FF and
      // 0x3000 for 0xCFFF.
      const Words info(34, 60, 0xFFFF);
      const me_ctrl_t ctrl = {.me_priority3_en = enabled};
      kernel(mv.desc(), first.desc(), second.desc(), info.desc(), &ctrl);
      EXPECT_EQ(info.Where([](me_info_t word) { return word == 0xB7FF; }).size(), enabled ? 480u : 0u);
      // 480 + 1560 = 2040 = 34 * 60, so every block has one of the two words.
      EXPECT_EQ(info.Where([](me_info_t word) { return word == 0xCFFF; }).size(), enabled ? 1560u : 2040u);
    }
  }
}

TEST(CleanUp, ReplacesLoneVectorsByTheirNeighboursAverage) {
  for (const auto kernel : {motion_vector_post_processing, SEBU_motion_vector_post_processing}) {
    // The kernel changes vectors and words in place, so each one gets newly built fields.
    const Wide mv(18, 30, [](int r, int c) { return Mv16((Noise(c, r) & 7) + 10, (Noise(r, c) & 7) - 6); });
    const Words info(18, 30, [](int r, int c) { return (Noise(c + 50, r) & 3) != 0; });
    kernel(mv.desc(), info.desc(), &kControls);
    EXPECT_EQ(SumOf(mv), std::pair(7138, -1460));
    EXPECT_EQ(info.WithBits(kMeSupported).size(), 396u);
    EXPECT_EQ(info.WithBits(kMeKept).size(), 479u);
    EXPECT_EQ(mv(7, 9), Mv16(16, -2));
  }
}

TEST(CleanUp, LeavesASingleRowOrColumnAlone) {
  for (const auto& [rows, cols] : {std::pair(1, 5), std::pair(5, 1)}) {
    // The copy has to be taken before the call. In a single row or column, no block has neighbours
    // on all sides.
    const Wide mv(rows, cols, [](int r, int c) { return Mv16(r, c); }), before = mv;
    motion_vector_post_processing(mv.desc(), Words(rows, cols).desc(), &kControls);
    EXPECT_TRUE(mv == before);
  }
}

}  // namespace
}  // namespace test::motion
