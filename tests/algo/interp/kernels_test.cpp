// The single steps under their own names. Put together, each family must draw the frame that the plain form draws.
#include <gtest/gtest.h>

#include "algo/interp/frame_checks.h"
#include "algo/interp/interp_kernels.h"
#include "algo/interp/interp_kernels_sebu.h"
#include "algo/interp/plain_interpolation.h"
#include "support/log_capture.h"

namespace test {
namespace {

using namespace ZODInterp;
using Line = std::vector<int>;

constexpr int kPitch = 2048;
constexpr int kChunkPitch = 1024;

// Room for 16 lines of kPitch bytes, which is two rows of blocks. The fill shows which bytes a
// kernel left alone.
struct Strip : Buffer {
  Strip() : Buffer(16 * kPitch, kUnwritten) {}
};

// Index 0 is the side of the next frame, 1 that of the previous one.
struct Side {
  const AlgoFrame& frame;
  const MvArrDesc_s* vectors;
  int scale;
  Strip luma, chroma, gradients;
};

// Draws `given.out` from single kernels in two ways, by reference blocks or by vector groups and
// row pairs, and holds the result against the plain form. The strips in `sides`, `weights` and
// `factors` carry data from kernel to kernel and are reused for the next row, so a row must be
// finished before another begins.
class Composed : public testing::Test {
 protected:
  // 328 pixels give 41 columns, which groups of 16 do not divide evenly: the last group holds
  // columns 32 to 40.
  static constexpr int kWidth = 328, kHeight = 128, kRows = kHeight / 8, kCols = kWidth / 8;

  Composed() {
    given.Randomise(7, 30, 2, 2);
    // Two neighbouring blocks give weight to neither side, so the kernels must cope with weights
    // that add up to 0.
    given.blend(0, 4) = given.blend(0, 5) = {};
    given.t_lfb = 70;
    given.config.interp.grad_gain = 1;
    given.t = sides[1].scale;
  }

  void ExpectPlainForm(bool vector_route) {
    const AlgoFrame wanted(kWidth, kHeight);
    PlainInterpolation(given, vector_route).Draw(wanted);
    EXPECT_EQ(Mismatch(given.out, wanted), "");
  }

  void PredictReferenceBlock(int r, int c);
  void DrawReferenceBlock(int r, int c);
  void DrawGroup(int r, int first_col, int end_col, GroupBlend* blend_luma, GroupBlend* blend_chroma);
  template <edge_type_y_t kEdge>
  void DrawRowPair(int r);

  // Must stand before `sides` and `stride`, which are initialised from it.
  InterpCase given{kWidth, kHeight};
  // The scales add up to 256: at phase 100 forward vectors count 100/256 and backward ones
  // 156/256.
  Side sides[2] = {{given.next, given.backward.desc(), 156}, {given.prev, given.forward.desc(), 100}};
  Strip weights, factors;
  const int stride = given.out.stride();
};

// Leaves the blocks side by side in the sides' `chroma`, luma first, and the luma lines in their `luma`.
void Composed::PredictReferenceBlock(int r, int c) {
  mv16_t_ candidates[2][9];
  get_mv_9candidates(sides[0].vectors, sides[1].vectors, r, c, kRows, kCols, kWidth, kHeight, sides[0].scale,
                     sides[1].scale, candidates[0], candidates[1]);
  for (int i = 0; i < 2; ++i) {
    uint32_t sums[96] = {};
    unidir_blend_mod(sides[i].frame.buf(), given.out.dim(), candidates[i], r, c, spatial_weight_lut.data(),
                     chroma_weight_lut.data(), sums, sums + 64);
    std::copy_n(sums, 96, &sides[i].chroma[96 * c]);
    for (int line = 0; line < 8; ++line) std::copy_n(sums + 8 * line, 8, &sides[i].luma[line * kPitch + 8 * c]);
  }
}

void Composed::DrawReferenceBlock(int r, int c) {
  uint8_t of_next[64], of_prev[64], complements[64];
  interpolate_blend_weights(given.blend.desc(), given.fallback.desc(), r, c, of_next, of_prev, factors.data());
  // The flag spares the first and last row and the two left columns the gradient correction. The
  // vector route draws the same blocks with DrawGroup, which uses no gradients.
  compute_weights_fw_bw(c, sides[0].gradients.data(), sides[1].gradients.data(), of_next, of_prev,
                        r > 0 && r < kRows - 1 && c >= 2, &given.config.interp, weights.data(), complements);
  EXPECT_EQ(weights[27] + complements[27], 64);
  const uint8_t *next = &sides[0].chroma[96 * c], *prev = &sides[1].chroma[96 * c];
  // The predictions go in with the next side first, the frames with the previous one first.
  bidir_blend(weights.data(), factors.data(), next, prev, next + 64, prev + 64, r, c, given.t_lfb, given.prev.buf(),
              given.next.buf(), given.out.dim(), given.out.buf());
}

TEST_F(Composed, ReferenceKernelsDrawTheFrame) {
  LogCapture log;
  for (int r = 0; r < kRows; ++r) {
    // A gradient at a block's edge depends on its neighbours' pixels, so the whole row is
    // predicted before the gradients, and drawn after them.
    for (int c = 0; c < kCols; ++c) PredictReferenceBlock(r, c);
    for (Side& side : sides)
      SEBU_compute_grad_line(side.luma.data(), kPitch, side.gradients.data(), kPitch, 16, kWidth, 8);
    for (int c = 0; c < kCols; ++c) DrawReferenceBlock(r, c);
  }
  ExpectPlainForm(/*vector_route=*/false);
  EXPECT_TRUE(log.Contains("mv_bw_scaled") && log.Contains("mv_fw_scaled") && log.Contains("Candidate clipping"));
}

// Draws columns first_col to end_col - 1 of one row, at most 16, as the transposing kernels turn
// lines of 128 bytes, 8 to a block.
void Composed::DrawGroup(int r, int first_col, int end_col, GroupBlend* blend_luma, GroupBlend* blend_chroma) {
  Strip chroma_candidates[2];
  for (int c = first_col; c < end_col; ++c) {
    mv_t_ whole[2][9];
    mv16_t_ scaled[2][9];
    SEBU_get_mv_9candidates(sides[0].vectors, sides[1].vectors, r, c, kRows, kCols, 0, 0, sides[0].scale,
                            sides[1].scale, whole[0], whole[1], scaled[0], scaled[1]);
    for (int i = 0; i < 2; ++i) {
      const FrameBuf* frame = sides[i].frame.buf();
      SEBU_unidir_blend_y(frame->luma, stride, kWidth, kHeight, scaled[i], r, c, kLumaWeightsByCandidate.data(),
                          sides[i].luma.data());
      SEBU_unidir_get_UV8x4blocks_prefetch(frame->chroma, stride, whole[i], r, c, chroma_candidates[i].data(), kWidth,
                                           kHeight);
    }
  }
  for (int i = 0; i < 2; ++i) {
    SEBU_transpose_to_128x8b(sides[i].luma.data());
    SEBU_unidir_blend9(chroma_candidates[i].data(), kChromaBlendTable.data(), 512, sides[i].chroma.data());
    SEBU_transpose_to_128x4b(sides[i].chroma.data());
  }
  // Weights are made for the full row, factors for the group alone. That is why the blends get the
  // weights at 8 * first_col but the factors from their start.
  for (int part : {1, 2}) SEBU_compute_weights_bw(given.blend.desc(), r, 0, kCols, weights.data(), part);
  SEBU_compute_lf_weights(given.fallback.desc(), r, first_col, end_col - first_col, factors.data(), 0);

  blend_luma(&weights[8 * first_col], factors.data(), sides[0].luma.data(), sides[1].luma.data(), r, end_col - 1,
             stride, kChunkPitch, given.t_lfb, given.prev.buf()->luma, given.next.buf()->luma, given.out.buf()->luma);
  blend_chroma(&weights[8 * first_col], factors.data(), sides[0].chroma.data(), sides[1].chroma.data(), r, end_col - 1,
               stride, kChunkPitch, given.t_lfb, given.prev.buf()->chroma, given.next.buf()->chroma,
               given.out.buf()->chroma);
}

// Draws rows r and r + 1 from column 2 on; the two left columns are left to DrawGroup. The weights
// need the gradients of both sides, so both are predicted first.
template <edge_type_y_t kEdge>
void Composed::DrawRowPair(int r) {
  for (Side& side : sides) {
    Strip slots;
    SEBU_process_line_y_main<kEdge>(side.frame.buf()->luma, stride, kHeight, kWidth, r, 2, kCols, side.vectors,
                                    side.scale, kLumaWindowTable.data(), slots.data(), nullptr, nullptr, nullptr);
    // The slots must be turned into lines before the chroma kernel fills them anew.
    SEBU_transpose_line_y(kCols, slots.data(), side.luma.data());
    SEBU_process_line_uv_main<kEdge>(side.frame.buf()->chroma, stride, kHeight, kWidth, r, 2, kCols, side.vectors,
                                     side.scale, kChromaWindowTable.data(), slots.data());
    SEBU_transpose_line_uv(kCols, slots.data(), side.chroma.data());
    SEBU_compute_grad_line(side.luma.data(), kPitch, side.gradients.data(), kPitch, 16, kWidth, 16);
  }
  for (int half = 0; half < 2; ++half) {
    // The second row of the pair begins 8 lines into the strips, at byte 16384.
    const int start = half * 8 * kPitch;
    SEBU_compute_weights_line_bw(given.blend.desc(), r + half, kCols, &sides[0].gradients[start],
                                 &sides[1].gradients[start], &given.config.interp, &weights[start]);
    SEBU_compute_lf_weights_line(given.fallback.desc(), r + half, &factors[start]);
  }
  SEBU_bidir_blend_line_Y<true, true>(weights.data(), factors.data(), sides[0].luma.data(), sides[1].luma.data(), kCols,
                                      r, stride, given.t_lfb, given.prev.buf()->luma, given.next.buf()->luma,
                                      given.out.buf()->luma);
  SEBU_bidir_blend_line_UV<true, false>(weights.data(), factors.data(), sides[0].chroma.data(), sides[1].chroma.data(),
                                        kCols, r, stride, given.t_lfb, given.prev.buf()->chroma,
                                        given.next.buf()->chroma, given.out.buf()->chroma);
}

TEST_F(Composed, VectorKernelsDrawTheFrame) {
  for (int r = 1; r < kRows - 1; ++r) DrawGroup(r, 0, 2, SEBU_bidir_blend_first8_Y, SEBU_bidir_blend_first8_UV);
  EXPECT_EQ(Samples(&given.out.luma(64, 8), 64), Line(64, kUnwritten));
  // These pairs start at rows 1 to 11 and cover rows 1 to 12. Rows 13 and 14 take the bottom edge
  // type, and rows 0 and 15 are drawn in groups.
  for (int r = 1; r < kRows - 3; r += 2) DrawRowPair<EDGE_NONE>(r);
  DrawRowPair<EDGE_BOTTOM>(kRows - 3);
  for (int r : {0, kRows - 1}) {
    for (int c = 0; c < kCols; c += 16)
      DrawGroup(r, c, std::min(c + 16, kCols), SEBU_bidir_blend_Y, SEBU_bidir_blend_UV);
  }
  ExpectPlainForm(/*vector_route=*/true);
}

TEST(InterpKernels, LineKernelFillsItsSlotsByTheEdgeType) {
  AlgoFrame frame(256, 128);
  frame.FillLuma([](int, int y) { return 4 * y + 100; });
  // Runs a kernel on columns 2 to 31 and returns the first pixel of three lines of column 5. A
  // slot has 128 bytes, 8 to a line, and the bytes just outside the used slots must stay
  // unwritten.
  const auto first_lines = [&](auto kernel, int vector_y) {
    const Vectors vectors(16, 32, PanVectors(0, vector_y));
    Strip slots;
    kernel(frame.buf()->luma, 256, 128, 256, 1, 2, 32, vectors.desc(), 156, kLumaWindowTable.data(), slots.data(),
           nullptr, nullptr, nullptr);
    EXPECT_EQ((Line{slots[2 * 128 - 1], slots[32 * 128]}), Line(2, kUnwritten));
    return Line{slots[5 * 128], slots[5 * 128 + 8], slots[5 * 128 + 16]};
  };
  EXPECT_EQ(first_lines(SEBU_process_line_y_main<EDGE_NONE>, -8), (Line{152, 156, 160}));
  EXPECT_EQ(first_lines(SEBU_process_line_y_main<EDGE_NONE>, 40), (Line{100, 100, 100}));
  // The top edge type gives the block's own lines instead: 4 * 8 + 100 = 132.
  EXPECT_EQ(first_lines(SEBU_process_line_y_main<EDGE_TOP>, 40), (Line{132, 136, 140}));
}

TEST(InterpKernels, GradientOfAStep) {
  Strip step, gradients;
  for (int x = 0; x < 256; ++x) step[x] = x < 100 ? 0 : 200;
  SEBU_compute_grad_line(step.data(), kPitch, gradients.data(), kPitch, 16, 256, 1);
  Line wanted(256, 0);
  // The step between 99 and 100 is felt five pixels to each side: fully from 96 to 103, by half at
  // 95 and 104.
  std::fill_n(&wanted[96], 8, 200);
  wanted[95] = wanted[104] = 100;
  EXPECT_EQ(Samples(gradients.data(), 256), wanted);
}

TEST(InterpKernels, AMapReachesABlocksValueAtItsLowerRightCorner) {
  const Vectors map(16, 32, SquareVectors(5, 5, 1, 64, 0));
  uint8_t of_next[64], of_prev[64], factors[64];
  interpolate_blend_weights(map.desc(), map.desc(), 5, 5, of_next, of_prev, factors);
  EXPECT_EQ(Samples(of_next + 32, 8), (Line{0, 4, 8, 12, 16, 20, 24, 28}));
  interpolate_blend_weights(map.desc(), map.desc(), 5, 6, of_next, of_prev, factors);
  EXPECT_EQ(Samples(of_next + 32, 8), (Line{32, 28, 24, 20, 16, 12, 8, 4}));
}

TEST(InterpKernels, UnidirBlendKeepsTheFractionUpToTheLastLine) {
  AlgoFrame frame(16, 16);
  frame.FillLuma([](int, int y) { return 10 * y; });
  const std::vector<mv16_t_> half_a_pixel_down(9, {0, 128});
  uint32_t sums[96] = {};
  unidir_blend(frame.buf(), frame.dim(), half_a_pixel_down.data(), 1, 0, spatial_weight_lut.data(),
               chroma_weight_lut.data(), sums, sums + 64);
  EXPECT_EQ((std::vector{sums[0], sums[48], sums[56]}), (std::vector{85u, 145u, 150u}));
}

TEST(InterpKernels, WeightTableCanBeBuiltForAnySize) {
  std::vector<uint32_t> table(2 * 2 * 9);
  ConstructSpatialWeightLUT(2, table.data());
  // These are the second nine weights of the table, and they add up to 16.
  EXPECT_EQ(std::vector(&table[9], &table[18]), (std::vector<uint32_t>{2, 4, 2, 2, 4, 2, 0, 0, 0}));
}

}  // namespace
}  // namespace test
