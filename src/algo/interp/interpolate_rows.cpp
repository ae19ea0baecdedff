/*
 * Predicts a block row from both source frames into the caller's Strips, then finishes it line by
 * line. For every line the blend map is spread into weights, inner rows shift those weights by
 * comparing the gradients of the two predictions, and the luma is mixed and written. Even lines
 * then draw a chroma line from the same weights, which are converted in place, so luma must come
 * first. Strips carries everything between these steps and is overwritten by the next row, so two
 * threads need one each.
 */
#include "algo/interp/interpolate_rows.h"

#include <algorithm>

#include "algo/kernels/column_loop.h"

namespace zod::algo::interp {
namespace {

constexpr int kFirstInnerPixel = kFirstInnerColumn * kBlockSize;
constexpr int kMapBytesPerBlock = 2;

bool IsInnerRow(const Interpolation& job, int row) { return row > 0 && row < job.next.vectors.rows - 1; }

// The vector route's rules go by pairs of block rows: (1, 2), (3, 4), ...
EdgeRule EdgeRuleOf(const Interpolation& job, int row) {
  // The first and last block rows keep kBlock, so a field of fewer than three rows has no line
  // rules at all.
  if (!job.rules.line_edge_rules || !IsInnerRow(job, row)) return EdgeRule::kBlock;
  const int second_of_pair = (row + 1) / 2 * 2;
  // With 1080 lines the limit is 1080 / 8 - 2 = 133. Row 132 is the second of its pair and stays
  // on kLine; row 133 belongs to the pair (133, 134) and takes kLineAtBottom.
  return second_of_pair >= job.out_luma.rows / kBlockSize - 2 ? EdgeRule::kLineAtBottom : EdgeRule::kLine;
}

// Fills strips.weights for one line of the block row.
void WeighLine(const Interpolation& job, int row, int line, Strips& strips) {
  mc::SpreadMapLine(strips.next_corners, line, strips.next_weights);
  mc::SpreadMapLine(strips.previous_corners, line, strips.previous_weights);

  const int width = job.next.vectors.cols * kBlockSize;
  // Outer rows take plain weights over the whole width, inner rows only for the first 16 pixels,
  // or fewer in a narrower field.
  const int plain_width = IsInnerRow(job, row) ? std::min(kFirstInnerPixel, width) : width;
  PlainWeights(strips.next_weights, strips.previous_weights, job.rules.lift_zero_weights, strips.weights, plain_width);
  if (plain_width == width) return;

  // A frame 1921 wide gives 2048 here, which 241 block columns cut to 1927, so no gradient reads
  // beyond the predicted pixels.
  const int last =
      job.rules.gradients_end_at_width ? std::min(VectorGradientEnd(job.out_luma.cols), width - 1) : width - 1;
  GradientLine(strips.next.luma[line], kFirstInnerPixel, last, strips.next_gradients, width);
  GradientLine(strips.previous.luma[line], kFirstInnerPixel, last, strips.previous_gradients, width);
  const int x = kFirstInnerPixel;
  // Starts again from the spread weights, so a weight lifted by PlainWeights stays only where no
  // correction is made.
  CorrectWeights({strips.next_weights + x, strips.next_gradients + x},
                 {strips.previous_weights + x, strips.previous_gradients + x}, job.gains, strips.weights + x,
                 width - x);
}

void DrawLumaLine(const Interpolation& job, int y, Strips& strips) {
  const int line = y % kBlockSize;
  const int width = std::min(job.out_luma.cols, job.next.vectors.cols * kBlockSize);
  uint8_t* out = job.out_luma.Row(y);
  mc::MixLine(strips.previous.luma[line], strips.next.luma[line], strips.weights, out, width);
  if (strips.factor_corners.all_zero) return;
  mc::SpreadMapLine(strips.factor_corners, line, strips.factors);
  mc::MixWithBlendLine(job.previous.luma.Row(y), job.next.luma.Row(y), job.fallback_phase, strips.factors, out, width);
}

// Uses up the weights and factors of luma line 2y.
void DrawChromaLine(const Interpolation& job, int y, Strips& strips) {
  const int line = y % kChromaLines;
  // An odd byte count is rounded up to a whole pair, as 1919 to 1920.
  const int width = std::min((job.out_chroma.cols + 1) / 2 * 2, job.next.vectors.cols * kBlockSize);
  uint8_t* out = job.out_chroma.Row(y);
  mc::ToChromaWeights(strips.weights, width);
  mc::MixLine(strips.previous.chroma[line], strips.next.chroma[line], strips.weights, out, width);
  if (strips.factor_corners.all_zero) return;
  mc::ToChromaWeights(strips.factors, width);
  mc::MixWithBlendLine(job.previous.chroma.Row(y), job.next.chroma.Row(y), job.fallback_phase, strips.factors, out,
                       width);
}

SEBU_INLINE uint8_t Distance(uint8_t a, uint8_t b) { return static_cast<uint8_t>((a > b ? a : b) - (a > b ? b : a)); }

template <class T>
SEBU_INLINE T Least(T a, T b) {
  return a < b ? a : b;
}

}  // namespace

Outside InterpolateBlockRow(const Interpolation& job, int row, Strips* strips) {
  const EdgeRule rule = EdgeRuleOf(job, row);
  const Outside outside = {PredictBlockRow(job.next, row, rule, job.rules.chroma_rounding, &strips->next),
                           PredictBlockRow(job.previous, row, rule, job.rules.chroma_rounding, &strips->previous)};

  mc::Plane<const uint8_t> previous_weights = job.blend_map;
  // Starting one byte later makes the same loader pick the second byte of each entry, the weight
  // of previous.
  ++previous_weights.data;
  mc::LoadMapCorners(job.blend_map, kMapBytesPerBlock, row, &strips->next_corners);
  mc::LoadMapCorners(previous_weights, kMapBytesPerBlock, row, &strips->previous_corners);
  mc::LoadMapCorners(job.fallback_map, kMapBytesPerBlock, row, &strips->factor_corners);

  for (int y = row * kBlockSize; y < std::min((row + 1) * kBlockSize, job.out_luma.rows); ++y) {
    WeighLine(job, row, y % kBlockSize, *strips);
    DrawLumaLine(job, y, *strips);
    if (y % 2 == 0 && y / 2 < job.out_chroma.rows) DrawChromaLine(job, y / 2, *strips);
  }
  return outside;
}

SEBU_CLONES void GradientLine(const uint8_t* line, int first, int last, uint8_t* out, int width) {
  constexpr int kReach = 4;
  constexpr int kMargin = 32;  // at least kReach, and keeps `gradients` aligned
  alignas(64) uint16_t padded[kMargin + kMaxWidth + kMargin];
  uint16_t* gradients = padded + kMargin;
  const int begin = std::min(first + 1, last);
  std::fill(gradients - kReach, gradients + begin, 0);
  ForEachColumn(begin, last, [=](ptrdiff_t x) SEBU_LAMBDA { gradients[x] = Distance(line[x - 1], line[x + 1]); });
  // Zeros up to four entries past the end let the sum below run without edge cases.
  std::fill(gradients + last, gradients + std::max(width, last) + kReach, 0);

  ForEachColumn(0, width, [=](ptrdiff_t x) SEBU_LAMBDA {
    uint16_t sum = 0;
#pragma GCC unroll 9
    // At most 9 * 255 = 2295, which fits 16 bits. A step of 100 between two flat areas gives two
    // gradients of 100, so pixels that reach both get 200 / 2 = 100.
    for (int u = -kReach; u <= kReach; ++u) sum += gradients[x + u];
    out[x] = static_cast<uint8_t>(Least<uint16_t>(sum / 2, 255));
  });
}

SEBU_CLONES void PlainWeights(const uint8_t* next, const uint8_t* previous, bool lift_zero, uint8_t* out, int width) {
  const uint8_t lifted = lift_zero;
  ForEachColumn<16>(0, width, [=](ptrdiff_t x) SEBU_LAMBDA {
    const uint8_t weight = next[x];
    out[x] = (weight | previous[x]) == 0 ? lifted : weight;
  });
}

SEBU_CLONES void CorrectWeights(WeightsAndGradients next, WeightsAndGradients previous, Gains gains, uint8_t* out,
                                int width) {
  const uint16_t weight_gain = gains.weight, gradient_gain = gains.gradient;
  // From this pull on the step is the whole 64; stopping there keeps the product below within 16 bits.
  const uint16_t full_pull = static_cast<uint16_t>(mc::kFullWeight * 64 / std::max<int>(gradient_gain, 1) + 1);
  ForEachColumn(0, width, [=](ptrdiff_t x) SEBU_LAMBDA {
    const uint8_t own = next.weights[x], other = previous.weights[x];
    const uint8_t own_gradient = next.gradients[x], other_gradient = previous.gradients[x];
    // Where one side has nearly all the weight, the other is occluded, and gradients say little.
    const uint16_t doubt = Least<uint16_t>(static_cast<uint16_t>(Least(own, other) * weight_gain) / 4, mc::kFullWeight);
    // With weights 40 and 24, gains 8 and 4 and gradients 30 and 25, the doubt is 24 * 8 / 4 = 48,
    // the pull 48 * 5 = 240 and the step 240 * 4 / 64 = 15. The weight of next falls from 40 to
    // 25.
    const uint16_t pull = Least<uint16_t>(doubt * Distance(own_gradient, other_gradient), full_pull);
    const uint8_t step = Least<uint16_t>(static_cast<uint16_t>(pull * gradient_gain) / 64, mc::kFullWeight);
    const uint8_t lowered = own - Least(step, own), raised = own + Least(step, other);
    // Equal gradients take the second branch, but their step is 0, so the weight stays.
    out[x] = own_gradient > other_gradient ? lowered : raised;
  });
}

}  // namespace zod::algo::interp
