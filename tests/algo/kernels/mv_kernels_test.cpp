/*
 * Checks the kernels on motion vector fields, reference and vector versions side by side. Small
 * cases with known results fix the rules; random fields are then compared with the plain forms,
 * whose makers fill a second field with the wanted result. Many kernels work in place, so the
 * wanted field has to be built before the kernel runs. Further tests cover the places where the
 * two versions differ and the refusal of bad arguments.
 */
#include "algo/kernels/mv_kernels.h"

#include <gtest/gtest.h>

#include "algo/kernels/plain_mv_kernels.h"
#include "support/log_capture.h"

namespace test {
namespace {

// With -128 among the components.
const FieldMaker<mv_t_> kAnyVectors = RandomVectors(1, 128);

TEST(MvKernels, ClipKnownVectors) {
  // Top, bottom, left, right. The box holds block rows 140 / 8 = 17 to 117; rows 16 and 118 are
  // bound by the whole frame only, so their vectors stay. In row 20 a y of 40 is cut to 152 - 140
  // = 12.
  const black_border_coords_t box = {140, 939, 0, 1919};
  const struct {
    int row, col;
    mv_t_ given, clipped;
  } kCases[] = {{17, 10, {5, 5}, {5, 0}},     {17, 10, {5, -20}, {5, -20}}, {16, 10, {5, 5}, {5, 5}},
                {117, 10, {0, -5}, {0, 0}},   {118, 10, {0, -5}, {0, -5}},  {60, 239, {-20, 30}, {0, 30}},
                {20, 5, {100, 40}, {32, 12}}, {0, 0, {-20, -3}, {-20, -3}}};
  for (auto clip : {ClipMVs, SEBU_ClipMVs_border}) {
    for (const auto& c : kCases) {
      Vectors field(135, 240);
      field(c.row, c.col) = c.given;
      clip(field.desc(), 1920, 1080, &box);
      EXPECT_EQ(field(c.row, c.col), c.clipped) << c.row << ", " << c.col;
    }
  }
}

TEST(MvKernels, ClipLikeThePlainForm) {
  // The whole frame, a box off the block grid, and an empty one: 184 / 8 and (183 + 8) / 8 are
  // both 23, so no row lies in it and the frame's bounds apply.
  for (const black_border_coords_t& box :
       {black_border_coords_t{0, 359, 0, 599}, {43, 300, 77, 500}, {184, 183, 0, 599}}) {
    for (auto clip : {ClipMVs, SEBU_ClipMVs_border}) {
      Vectors field(45, 75, kAnyVectors);
      Vectors wanted(45, 75, plain::Clipped(field, 600, 360, box));
      clip(field.desc(), 600, 360, &box);
      EXPECT_TRUE(field == wanted) << box.top;
    }
  }
}

TEST(MvKernels, TheTwoClipsDifferAtTheRightEnd) {
  const black_border_coords_t box = {40, 79, 0, 131};
  Vectors by_reference(16, 17, Mv(9, 9)), by_vector(16, 17, Mv(9, 9));
  ClipMVs(by_reference.desc(), 132, 128, &box);
  SEBU_ClipMVs_border(by_vector.desc(), 132, 128, &box);
  EXPECT_EQ(by_reference(5, 16), Mv(9, 9));
  // The vector version clips the partial column 16 and goes on through the padding to column 63,
  // the end of a vector of 64 two-byte elements.
  EXPECT_EQ(by_vector(5, 16), Mv(9, 0));
  EXPECT_EQ(by_reference(5, 63), Mv(9, 9));
  EXPECT_EQ(by_vector(5, 63), Mv(0, 0));
  EXPECT_EQ(by_vector(5, 64), Mv(9, 9));
}

TEST(MvKernels, KnownVectorsGiveWayToHalfResolution) {
  // Given, half resolution, result, with threshold 4. In the first case (3, 1) doubles to (6, 2),
  // which is 4 + 2 = 6 away and replaces the vector; in the second the distance is 3 and it stays.
  // The last is cut to 127 either way.
  const mv_t_ kCases[][3] = {{{10, 0}, {3, 1}, {6, 2}},
                             {{-5, 6}, {-3, 4}, {-5, 6}},
                             {{-5, 6}, {-3, 5}, {-6, 10}},
                             {{100, 0}, {-70, 65}, {-127, 127}}};
  for (const auto& [given, half_vector, result] : kCases) {
    Vectors backward(2, 2, PanVectors(given.x, given.y)), forward(2, 2, PanVectors(given.x, given.y));
    Vectors half(1, 1, PanVectors(half_vector.x, half_vector.y));
    MV_2x_into_1x(backward.desc(), half.desc(), forward.desc(), half.desc(), 4);
    EXPECT_EQ(backward(1, 1), result);
    EXPECT_TRUE(forward == backward);
  }
}

TEST(MvKernels, AgreeLikeThePlainFormInAnyBands) {
  for (int rows : {8, 17}) {
    for (int bands = 1; bands <= 6; ++bands) {
      Vectors full(rows, 139, kAnyVectors), half((rows + 1) / 2, 70, RandomVectors(2, 128));
      // Built before the bands run, because they overwrite `full`.
      Vectors wanted(rows, 139, plain::Agreed(full, half, 200));
      for (int quota = 1; quota <= bands; ++quota)
        EXPECT_EQ(SEBU_MV_2x_into_1x(full.desc(), half.desc(), 200, quota, bands), 0);
      EXPECT_TRUE(full == wanted) << rows << " rows in " << bands;
    }
  }
}

TEST(MvKernels, NegateEitherWay) {
  Vectors field(9, 100, kAnyVectors), a(9, 100), b(9, 100);
  // Makes sure of one -128, whose negative does not fit the byte and stays -128.
  field(0, 0) = {-128, 5};
  MV_dir_negate(a.desc(), field.desc(), 1);
  EXPECT_EQ(a(0, 0), Mv(-128, -5));
  EXPECT_TRUE(a == Vectors(9, 100, plain::Negated(field)));

  // The end row is excluded: after rows 0 to 3 the fields still differ, and rows 4 to 8 complete
  // them.
  EXPECT_EQ(SEBU_MV_dir_negate(field.desc(), b.desc(), 0, 0, 4), 0);
  EXPECT_FALSE(a == b);
  EXPECT_EQ(SEBU_MV_dir_negate(field.desc(), b.desc(), 0, 4, 9), 0);
  EXPECT_TRUE(a == b);
}

TEST(MvKernels, LimitY) {
  for (auto limit_y : {clip_mvy, SEBU_clip_mvy}) {
    // A negative limit acts as 0, and 300 is beyond what a component can hold, so it changes
    // nothing.
    for (int limit : {-4, 63, 300}) {
      Vectors field(9, 100, kAnyVectors), wanted(9, 100, plain::LimitedInY(field, std::max(limit, 0)));
      EXPECT_EQ(limit_y(field.desc(), limit), 0);
      EXPECT_TRUE(field == wanted) << limit;
    }
  }
}

TEST(MvKernels, WidenAndNarrowWithZerosAroundTheSource) {
  Vectors field(5, 70, kAnyVectors);
  for (auto widen : {MVtoMV16, SEBU_MVtoMV16}) {
    Field<mv16_t_> wide(6, 72, mv16_t_{9, 9});
    EXPECT_EQ(widen(field.desc(), wide.desc()), 0);
    EXPECT_EQ(assertMV(wide.desc()), 0);
    EXPECT_EQ(wide(4, 69).y, field(4, 69).y);
    EXPECT_EQ(wide(4, 70).x | wide(5, 0).x, 0);

    wide(0, 0) = {300, -1};
    LogCapture log;
    EXPECT_EQ(assertMV(wide.desc()), -1);
    EXPECT_EQ(log.Text(), "assertMV Error: MV16.x out of range!\n");
    for (auto narrow : {MV16toMV, SEBU_MV16toMV}) {
      Vectors back(7, 80, Mv(9, 9));
      EXPECT_EQ(narrow(wide.desc(), back.desc()), 0);
      // Narrowing keeps the low byte: 300 - 256 = 44.
      EXPECT_EQ(back(0, 0), Mv(44, -1));
      EXPECT_EQ(back(4, 69), field(4, 69));
      EXPECT_EQ(back(4, 79), Mv(0, 0));
      // Only the reference version clears rows below the source; the vector version leaves them
      // alone.
      EXPECT_EQ(back(6, 0), narrow == MV16toMV ? Mv(0, 0) : Mv(9, 9));
    }
  }
}

TEST(MvKernels, MedianLikeThePlainForm) {
  // 14 rows fill three and a half blocks, so half the vectors of the last coarse row are missing
  // and count as zero.
  Vectors fine(14, 240, kAnyVectors), coarse(4, 60);
  CalculateBlockMedianx2x4_sebu(fine.desc()->data, nullptr, coarse.desc()->data, 0, 14, 60, 4, 256, 1);
  EXPECT_TRUE(coarse == Vectors(4, 60, plain::Medians(fine)));
}

TEST(MvKernels, RefuseBadArgumentsAndWriteNothing) {
  Vectors field(8, 16, kAnyVectors), other(8, 16);
  LogCapture log;
  EXPECT_EQ(MVtoMV16(field.desc(), nullptr), -1);
  EXPECT_EQ(log.Text(), "MVtoMV16 Error: NULL params!\n");
  EXPECT_EQ(SEBU_MV16toMV(nullptr, other.desc()), -1);
  EXPECT_EQ(SEBU_clip_mvy(nullptr, 63), -1);
  EXPECT_EQ(SEBU_MV_2x_into_1x(other.desc(), field.desc(), 0, 3, 2), -1);
  // A negative start, an empty range and an end past the 8 rows.
  for (auto [first, end] : {std::pair{-1, 4}, {4, 4}, {0, 9}}) {
    EXPECT_EQ(SEBU_MV_dir_negate(field.desc(), other.desc(), 0, first, end), 1);
  }
  EXPECT_EQ(log.Count("SEBU_MV_dir_negate: Error: Invalid iblk_start to iblk_start range.\n"), 3u);
  EXPECT_TRUE(other == Vectors(8, 16));
}

}  // namespace
}  // namespace test
