// The block search, and the texture map and seeds that it starts from.
#include <gtest/gtest.h>

#include <numeric>

#include "algo/motion/plain_motion.h"
#include "algo/motion/variants.h"
#include "support/log_capture.h"

namespace test::motion {
namespace {

TEST(TextureMap, IsThatOfTheObviousForm) { EXPECT_EQ(CompareTwins(plain::kTextureTwin), ""); }

TEST(TextureMap, LooksOneOrTwoPixelsAway) {
  const AlgoFrame source = Painted(64, 32, Ramps);
  for (const auto kernel : {calc_sub_pixel_shift_image, SEBU_calc_sub_pixel_shift_image}) {
    // On this ramp the wider reach doubles the value at (5, 3) from 18 to 36. The sums do not
    // double, so they pin down the rest of the map separately.
    for (const auto& [far, pixel, sum] : {std::tuple(1, 36, 322055), std::tuple(0, 18, 240305)}) {
      const AlgoFrame map(64, 32);
      const me_ctrl_t ctrl = {.me_texture_dist2_en = far};
      EXPECT_EQ(kernel(source.buf(), map.buf(), source.dim(), &ctrl), 0);
      EXPECT_EQ(map.luma(5, 3), pixel);
      // The end pointer is one past the last pixel of the last row.
      EXPECT_EQ(std::accumulate(&map.luma(0, 0), &map.luma(64, 31), 0), sum);
    }
  }
}

TEST(TextureMap, RefusesNullAndTheControlsFirst) {
  LogCapture log;
  // Without controls the outer function stops by itself, so the inner one logs nothing.
  EXPECT_EQ(SEBU_calc_sub_pixel_shift_image_top(nullptr, nullptr, nullptr, nullptr), -1);
  // With controls given, the null images get through to the inner function, which reports them
  // under its own name.
  EXPECT_EQ(SEBU_calc_sub_pixel_shift_image_top(nullptr, nullptr, nullptr, &kControls), -1);
  EXPECT_EQ(log.Text(),
            "SEBU_calc_sub_pixel_shift_image_top Error: NULL params!\n"
            "SEBU_calc_sub_pixel_shift_image Error: NULL params!\n");
}

TEST(Seeds, AreMediansOfTheVectorsThatABlockHas) {
  for (const auto kernel : {Find_32x32_mv, SEBU_Find_32x32_mv16}) {
    for (const int scale : {1, 100}) {
      const Wide fine(13, 30,
                      [=](int r, int c) { return Mv16(scale * (Noise(c, r) - 128), scale * (Noise(r, c) - 128)); });
      // 13 x 30 vectors in groups of 4 x 4 round up to 4 x 8 seeds. The last seed, (3, 7), has
      // only the two vectors in row 12, columns 28 and 29.
      const Wide coarse(4, 8);
      EXPECT_EQ(kernel(fine.desc(), coarse.desc()), 0);
      // Medians grow with their input, so scale 100 gives exactly 100 times the sums of scale 1,
      // with vectors too large for a byte.
      EXPECT_EQ(SumOf(coarse), std::pair(scale * -311, scale * -289));
      EXPECT_EQ(coarse(3, 7), Mv16(scale * -56, scale * -108));
    }
    LogCapture log;
    EXPECT_EQ(kernel(nullptr, Wide(1, 1).desc()), -1);
    // Only the end of the message is compared, as each kernel puts its own name in front.
    EXPECT_TRUE(log.Contains(" Error: NULL params!\n"));
  }
}

TEST(Seeds, SpreadOverABandOfSmallBlocks) {
  const Wide coarse(3, 2, [](int r, int c) { return Mv16(r, c); }), fine(10, 7);
  LogCapture log;
  // Band 3 of 3 starts at row 6 and takes all four rows left of the ten. The quota of -1 is logged
  // and writes nothing.
  for (const int quota : {3, -1}) SEBU_MV32x32To8x8(coarse.desc(), fine.desc(), quota, 3);
  // A coarse vector covers 4 x 4 small blocks, so rows 6 and 7 come from coarse row 1, rows 8 and
  // 9 from row 2.
  EXPECT_TRUE(fine == Wide(10, 7, [](int r, int c) { return r < 6 ? mv16_t_{} : Mv16(r / 4, c / 4); }));
  EXPECT_EQ(log.Count("SEBU_MV32x32To8x8 Error: quota -1"), 1u);
}

BlockCase Pan() {
  BlockCase s(256, 64, NoiseFrom(64, 64), NoiseFrom(56, 66));
  // The true motion is (8, -4), and the global field holds a quarter of it. The pictures have half
  // height, so -4 is a shift of only two of their lines, 64 against 66.
  s.global.Fill(Everywhere(2, -1));
  s.Prepare();
  return s;
}

TEST(BlockSearch, TakesTheGlobalVectorByItsCostOrAtOnce) {
  for (const auto& [mode, last_row] : {std::pair(1, 15), std::pair(0, 11)}) {
    BlockCase s = Pan();
    s.mode = mode;
    s.Search();
    // The vector points above the first row of 32-pixel blocks and beyond the last column, so
    // small rows 0 to 3 and columns 28 to 31 keep zero. Mode 0 also leaves rows 12 to 15 at zero.
    EXPECT_EQ(Holding(s.out8, 8, -4), Rectangle(4, last_row, 0, 27));
    // The two counts add up to all the blocks, so no third vector occurs.
    EXPECT_EQ(Holding(s.out8, 8, -4).size() + Holding(s.out8, 0, 0).size(), 16u * 32);
  }
}

TEST(BlockSearch, AFullSearchStartsFromThePrePass) {
  BlockCase s = Pan();
  s.ctrl.me_full_search_en = 1;
  // The pre-pass uses twice the scale of the result: (16, -8) stands for (8, -4).
  s.prepass.Fill(Everywhere(16, -8));
  s.Search();
  for (const auto& [r, c] : Rectangle(1, 3, 0, 6)) EXPECT_EQ(s.out32(r, c), Mv16(8, -4)) << r << ", " << c;
}

// Fields that are right, nearly right or wrong by regions, over pictures with one motion; the seed also picks controls.
BlockCase MixedCase(uint32_t seed, int rows) {
  Random random(seed);
  // These sizes are mostly no multiple of a block, so partial blocks occur at the edges. Seed 1
  // with 16 rows gives 186 x 83.
  const int width = 160 + 26 * (seed % 7), height = rows * 5 + 3 * (seed % 9);
  // The second picture is the first one moved by (8, -4), with rows / 8 lines for the vertical
  // part. Its noise grows to the right: none below x = 16, where the modulus is 1.
  BlockCase s(
      width, height, Patchwork,
      [&](int x, int y) { return Patchwork(x - 8, y + rows / 8) ^ (Noise(x, y) % (1 + x / 16)); }, rows);
  const auto around = [&](int x, int y, int region) -> FieldMaker<mv16_t_> {
    // The salt is drawn once per field, so the fields go wrong in different regions. The returned
    // maker refers to random and can be used only inside this function.
    const int salt = random.Byte();
    return [=, &random](int r, int c) {
      // A region shares one kind, which sets its error. Kind 66 gives a spread of 2 * 2 = 4 and,
      // as 66 & 48 is 0, an offset of 66 / 4 - 30 = -14; other kinds have offset 0.
      const int kind = Noise(c / region + salt, r / region), spread = kind % 4 * (kind % 4),
                off = kind & 48 ? 0 : kind / 4 - 30;
      // Drawn before y in its own statement, so the order of random numbers does not depend on how
      // arguments are evaluated.
      const int vx = x + off + random.Between(-spread, spread);
      return Mv16(vx, y - off + random.Between(-spread, spread));
    };
  };
  // Four scales of one motion: a region of 4 here is one 32-pixel block, while the fields below
  // vary block by block.
  s.in8.Fill(around(8, -4, 4));
  s.global.Fill(around(2, -1, 1));
  s.lowres.Fill(around(8, -4, 1));
  s.prepass.Fill(around(16, -8, 1));
  s.lowres_info.Fill([&](int, int) { return random.Byte() << 8; });
  s.mode = seed % 5 != 0;
  s.ctrl.frme_global_lrme_en = seed % 2;
  s.ctrl.me_full_search_en = seed % 4 == 1;
  s.ctrl.me_lowres_cand_en = seed % 7 == 3;
  s.ctrl.frme_sad_budget = s.ctrl.frme_sad_budget_vrt = seed % 3 == 0 ? 5 : 2040;
  // Comes last, when the fields and controls are set.
  s.Prepare();
  return s;
}

void StepByStep(BlockCase& s) {
  // The counter is shared by all blocks of the picture, so it must not be reset inside the loop.
  int searches = 0;
  s.out32.ForEach([&](int r, int c) {
    mv16_t_ list[2];
    int32_t flags[2];
    int count = 0;
    AddFullResCandidate(s.global.desc(), s.lowres.desc(), s.lowres_info.desc(), r, c, &s.ctrl, list, flags, &count);
    // Only half-height blocks have a full-search form of their own; full-height ones keep the
    // common function whatever the control says.
    if (s.rows == 16 && s.ctrl.me_full_search_en) {
      FullResSearch_hr_vrt(s.source.buf(), s.target.buf(), s.source.dim(), s.out8.desc(), s.out32.desc(),
                           s.lowres.desc(), s.prepass.desc(), r, c, &s.ctrl, list, nullptr, count);
    } else {
      (s.rows == 16 ? FullResSearch16x32 : FullResSearch32x32)(
          s.source.buf(), s.target.buf(), s.source.dim(), s.map.buf(), s.out8.desc(), s.out32.desc(), s.in8.desc(),
          s.seed32.desc(), r, c, &s.ctrl, list, flags, count, s.mode, &searches);
    }
  });
}

// The vector forms do not touch their work area.
void VectorPass(BlockCase& s, int pass, int missing_bytes = 0) {
  if (s.rows == 16) {
    // 465920 is 455 * 1024, the size named in the error message. The address of s merely stands in
    // for a work area.
    s.Call(SEBU_full_res_motion_estimation_DRUSKGME_3_hr_vrt_vtcm_all, s.prepass.desc(), &s.ctrl, s.mode, &s,
           465920 - missing_bytes, pass);
  } else {
    s.Call(SEBU_full_res_motion_estimation_DRUSKGME_3_vtcm_all, &s.ctrl, s.mode, &s, 643 * 1024 - missing_bytes, pass);
  }
}

TEST(BlockSearch, EveryFormGivesWhatTheObviousOneDoes) {
  const auto vector_passes = [](BlockCase& s) {
    // Passes 2 and 1, in this order, must equal SearchTwoPasses, while the full-height form does
    // everything in pass 3 and is compared with a single SearchPass.
    for (const int pass : {2, 1}) VectorPass(s, pass);
  };
  const struct {
    const char* name;
    int rows;
    bool two_passes;
    void (*run)(BlockCase&);
  } forms[] = {
      {"half height", 16, true, [](BlockCase& s) { s.Search(); }},
      {"half height, vector", 16, true, vector_passes},
      {"half height, one pass", 16, false,
       [](BlockCase& s) { s.Call(full_res_motion_estimation_DRUSKGME_3_hr_vrt, s.prepass.desc(), &s.ctrl, s.mode); }},
      {"half height, steps", 16, false, StepByStep},
      {"full height", 32, true,
       [](BlockCase& s) { s.Call(full_res_motion_estimation_DRUSKGME_3_multi, &s.ctrl, s.mode); }},
      {"full height, vector", 32, false, [](BlockCase& s) { VectorPass(s, 3); }},
      {"full height, one pass", 32, false,
       [](BlockCase& s) { s.Call(full_res_motion_estimation_DRUSKGME_3, &s.ctrl, s.mode); }},
      {"full height, steps", 32, false, StepByStep}};
  // The seed runs on across the forms. Twelve seeds in a row reach every remainder that MixedCase
  // tests, so each form meets both settings of each control.
  uint32_t seed = 0;
  for (const auto& form : forms) {
    for (int round = 0; round < 12; ++round) {
      BlockCase s = MixedCase(++seed, form.rows);
      form.two_passes ? plain::SearchTwoPasses(s) : plain::SearchPass(s, 0, s.out32.rows);
      // Copies are needed because the form under test writes to the same two fields.
      const Wide expected8 = s.out8, expected32 = s.out32;
      // Puts the case back into its starting state, so that the form does not begin with the
      // expected results.
      s.Prepare();
      form.run(s);
      EXPECT_TRUE(s.out32 == expected32 && s.out8 == expected8) << form.name << ", seed " << seed;
    }
  }
}

TEST(BlockSearch, VectorFormsWriteNothingWithoutTheirWorkArea) {
  for (const auto& [rows, message] :
       {std::pair(16, "Min 455KB VTCM needed!"), std::pair(32, "Min 643KB VTCM needed!")}) {
    BlockCase s = MixedCase(2, rows);
    const Wide before = s.out8;
    LogCapture log;
    // One byte less than the required size.
    VectorPass(s, 0, 1);
    EXPECT_TRUE(s.out8 == before && log.Contains(message));
  }
}

}  // namespace
}  // namespace test::motion
