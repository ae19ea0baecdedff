/*
 * Fits up to three affine models to a field of block vectors, expands models back into block
 * vectors, and checks the sums behind a least-squares fit. A model holds six numbers: the first
 * three give the new y from y, x and 1, the last three the new x, with the origin at the frame's
 * centre. Fit passes the same field through three kernels and demands equal models, so each test
 * needs to state its expectation once. The info words are input and output: they choose the blocks
 * to use and come back with the unexplained ones marked.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "algo/motion/plain_motion.h"
#include "algo/motion/variants.h"

namespace test::motion {
namespace {

using Models = std::array<AffineModel, 3>;

// With the default tolerance of 0 the six numbers must match exactly.
auto IsModel(const AffineModel& model, float tolerance = 0) {
  return testing::Field(&AffineModel::a, testing::Pointwise(testing::FloatNear(tolerance), model.a));
}

// A border one block wide stays unmarked, so 18 x 30 blocks leave 16 * 28 = 448 to fit.
Words InnerMarked(int rows, int cols) {
  return Words(rows, cols,
               [=](int r, int c) { return r > 0 && r < rows - 1 && c > 0 && c < cols - 1 ? kMeBothWays : 0; });
}

// By every name; they must agree.
Models Fit(const Wide& mv, Words& info, FrameSize frame = {1080, 1920}, const me_ctrl_t& ctrl = kControls) {
  Models m;
  gme_ver1(mv.desc(), info.desc(), m[0].a, m[1].a, m[2].a, frame.height, frame.width, &ctrl);
  for (const auto kernel : {gme_ver3, SEBU_gme_ver3}) {
    Models again;
    // The work arrays start at 7 instead of 0, so a kernel that forgets to clear them gives a
    // different model.
    std::vector<uint16_t> hist2d(2048, 7), hist64(64, 7);
    // Starting far away at (999, 999) makes an explained block that the kernel did not fill fail
    // the distance check below.
    const Wide pred(mv.rows, mv.cols, Mv16(999, 999));
    kernel(mv.desc(), info.desc(), again[0].a, again[1].a, again[2].a, pred.desc(), frame.height, frame.width,
           hist2d.data(), hist64.data(), &ctrl);
    EXPECT_THAT(again, testing::ElementsAre(IsModel(m[0]), IsModel(m[1]), IsModel(m[2])));
    for (const auto& [r, c] : info.Where([](me_info_t word) { return word == kMeBothWays; })) {
      EXPECT_LT(Distance(pred(r, c), mv(r, c)), 5) << "an explained block";
    }
  }
  return m;
}

// A zoom and a turn about the centre of a 1920 x 1080 frame, and a pan.
FieldMaker<mv16_t_> Motion(double zoom, double degrees, int pan_x = 0, int pan_y = 0) {
  const double cos = zoom * std::cos(degrees * M_PI / 180), sin = zoom * std::sin(degrees * M_PI / 180);
  return [=](int r, int c) {
    // The centre of a 64-pixel block, relative to the frame's centre. For block (0, 0) that is
    // (-928, -508), and a zoom of 1.02 moves it by (-18.56, -10.16), rounded to (-19, -10).
    const double x = 64 * c + 32 - 960, y = 64 * r + 32 - 540;
    return Mv16(std::lround(x * cos - y * sin - x) + pan_x, std::lround(x * sin + y * cos - y) + pan_y);
  };
}

TEST(AffineFit, FindsPansZoomsAndTurns) {
  const struct {
    FieldMaker<mv16_t_> motion;
    AffineModel model;
    mv16_t_ first, last;
  } cases[] = {{Motion(1, 0, 5, -3), {{1, 0, -3, 0, 1, 5}}, {1, -1}, {1, -1}},
               {Motion(1.02, 0), {{1.01981, 0, -0.014, 0, 1.01993, -0.010}}, {-5, -3}, {5, 3}},
               {Motion(0.95, 0), {{0.94993, 0, -0.010, 0, 0.95, 0}}, {12, 7}, {-12, -7}},
               {Motion(1, 1), {{0.99989, 0.01741, 0.038, -0.01756, 0.99983, -0.016}}, {2, -4}, {-2, 4}},
               {Motion(1, 5), {{0.99619, 0.08716, 0.003, -0.08717, 0.99619, 0}}, {12, -13}, {-12, 13}}};
  for (const auto& c : cases) {
    Words info = InnerMarked(18, 30);
    const AffineModel model = Fit(Wide(18, 30, c.motion), info)[0];
    EXPECT_THAT(model, IsModel(c.model, 0.001));
    const Wide field(34, 60);
    // The output has 32-pixel blocks and vectors a quarter as long. At zoom 1.02 block (0, 0) has
    // its centre at x = -944, and -944 * 0.01981 / 4 = -4.7 gives -5.
    SEBU_gme_affine_mv_to_block_mv(model.a, field.desc(), 1080, 1920, &kControls);
    EXPECT_EQ(field(0, 0), c.first);
    EXPECT_EQ(field(33, 59), c.last);
  }
}

TEST(AffineFit, GivesAnObjectAModelOfItsOwn) {
  Wide mv(18, 30, Everywhere(-6, 0));
  // 6 * 10 = 60 blocks move apart from the other 388 marked ones, which is why the background's
  // model comes first.
  for (const auto& [r, c] : Rectangle(5, 10, 8, 17)) mv(r, c) = {20, 8};
  Words info = InnerMarked(18, 30);
  EXPECT_THAT(Fit(mv, info),
              testing::ElementsAre(IsModel({{1, 0, 0, 0, 1, -6}}), IsModel({{1, 0, 8, 0, 1, 20}}), IsModel({})));
  EXPECT_TRUE(info == InnerMarked(18, 30)) << "a block is left over";
}

TEST(AffineFit, TakesBlocksOnALineForATranslationButNeedsFour) {
  const Wide mv(18, 30, Everywhere(37, -21));
  Words info(18, 30);
  for (int i = 0; i < 6; ++i) {
    // The blocks lie on one line, which cannot determine six parameters, so only a translation is
    // left. One or two blocks end up unexplained; a third clears the marks, though a model appears
    // only with the fourth.
    info(10 + i, 16 - 3 * i) = kMeBothWays;
    EXPECT_THAT(Fit(mv, info)[0], IsModel(i < 3 ? AffineModel() : AffineModel{{1, 0, -21, 0, 1, 37}})) << i;
    EXPECT_EQ(info.WithBits(kMeUnexplained).size(), i < 2 ? i + 1u : 0u);
  }
}

TEST(AffineFit, HasRoomForTheLargestFrame) {
  // 30 * 32 = 960 blocks of 64 pixels cover 1920 x 2048, given as height and width.
  Words info = InnerMarked(30, 32);
  EXPECT_THAT(Fit(Wide(30, 32, Everywhere(5, -3)), info, {1920, 2048})[0], IsModel({{1, 0, -3, 0, 1, 5}}));
}

TEST(AffineFit, SortsOutSeveralMotionsAndOutliersAsTheObviousFormDoes) {
  for (uint32_t seed = 1; seed <= 8; ++seed) {
    Random random(seed);
    const FieldMaker<mv16_t_> motions[] = {Motion(1 + 0.01 * seed, 1), Motion(1, 0.3 * seed, 30, 9),
                                           Motion(0.99, 0, -50, 2)};
    const Wide mv(18, 30, [&](int r, int c) {
      const mv16_t_ v = motions[Noise(r / 5 + seed, c / 6) % 3](r, c);
      const int noise = random.Between(0, 4) == 0 ? 40 : seed / 2;
      // x is drawn in a statement of its own because the order in which arguments are evaluated is
      // unspecified, and the field has to be the same for a given seed.
      const int x = v.x + random.Between(-noise, noise);
      return Mv16(x, v.y + random.Between(-noise, noise));
    });
    // No block is marked here and me_fw_lowres_en is 0; the result must equal that of FitModels,
    // which is given only the vectors.
    Words info(18, 30);
    const Models expected = plain::FitModels(mv), models = Fit(mv, info, {1080, 1920}, {.me_fw_lowres_en = 0});
    for (int i = 0; i < 3; ++i) EXPECT_THAT(models[i], IsModel(expected[i], 1e-4)) << seed << ", model " << i;
  }
}

TEST(AffineModel, GivesARangeAndVectorsWithinLimits) {
  const struct {
    float y, x;
    bool clamp;
    int range;
    mv16_t_ vector;
  } cases[] = {{-6, 6, true, 0, {2, -1}},    {0, 8, true, 0, {2, 0}},         {-8.5, 0, true, 1, {0, -2}},
               {0, -16.5, true, 2, {-4, 0}}, {-200, 200, true, 2, {29, -13}}, {1e6, -1e6, false, 2, {-32768, 32767}}};
  for (const auto& c : cases) {
    const float model[] = {1, 0, c.y, 0, 1, c.x};
    int height, width;
    // Both ranges follow the larger shift: (0, -8.5) already gives 1 in each direction, while 8
    // still gives 0.
    compute_global_refinement_srch_range(model, &height, &width);
    EXPECT_EQ(std::pair(height, width), std::pair(c.range, c.range));
    const me_ctrl_t ctrl = {.me_gme_blk_mv_clamp_en = c.clamp};
    const Wide field(34, 60);
    // Quarters round with halves going up, so 1.5 becomes 2 and -1.5 becomes -1. With the clamp,
    // 200 / 4 = 50 is cut to 29 in x and 13 in y; without it only the 16-bit limits hold.
    gme_affine_mv_to_block_mv(model, field.desc(), 1080, 1920, &ctrl);
    EXPECT_TRUE(field == Wide(34, 60, Everywhere(c.vector.x, c.vector.y))) << c.x;
  }
}

TEST(NormalEquations, SumTheProductsOfPointsAndTargets) {
  using testing::ElementsAre;
  // Points come in threes, and the 99 is ignored in favour of the second argument, 10. The rows
  // are thus (1, 2, 10) and (3, -4, 10), and the first entry of r1 is 5 * 1 + 6 * 3 = 23.
  const int16_t points[] = {1, 2, 99, 3, -4, 99}, b1[] = {5, 6}, b2[] = {-1, 2};
  float m[9], r1[3], r2[3];
  EXPECT_EQ(Find_MatProd_ints(2, 10, points, b1, b2, m, r1, r2), 2);
  EXPECT_THAT(m, ElementsAre(10, -10, 40, -10, 20, -20, 40, -20, 200));
  EXPECT_THAT(r1, ElementsAre(23, -14, 110));
  EXPECT_THAT(r2, ElementsAre(5, -10, 10));

  // The float form puts 1 in the third place: (0.5, 2, 1) times the target 4 gives (2, 8, 4).
  const float point[] = {0.5, 2, 99}, target = 4;
  EXPECT_EQ(Find_MatProd(1, point, &target, &target, m, r1, r2), 1);
  EXPECT_THAT(m, ElementsAre(0.25, 1, 0.5, 1, 4, 2, 0.5, 2, 1));
  EXPECT_THAT(r2, ElementsAre(2, 8, 4));
}

}  // namespace
}  // namespace test::motion
