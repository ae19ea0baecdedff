// The weighted 3x3 median of a projected field, for x and y apart.
//
// Nothing is sorted: a value qualifies when the weights of all values up to it reach half of the total, and the median
// is the smallest that does. That is 81 byte comparisons, on as many blocks at once as a vector has bytes.
#include <algorithm>

#include "algo/kernels/word_fields.h"
#include "algo/project/project.h"
#include "mc/mv_lanes.h"
#include "zox/memory/align.h"

using namespace zod::algo;
using mc::Mv;

namespace {

constexpr int kMaxWeight = 7;
constexpr int kTaps = 9;
constexpr int kLanes = 64;

// One row of the field, with room for the last vector of the last window.
struct SplitRow {
  int8_t x[kMvRowElements + kLanes];
  int8_t y[kMvRowElements + kLanes];
  int8_t weight[kMvRowElements + kLanes];
};

struct Weights {
  int8_t passed;
  int8_t failed;
};

SEBU_CLONES void Split(const Mv* vectors, const blk_info_t* info, int cols, blk_info_t passed_bit, Weights weights,
                       SplitRow* __restrict row) {
  // A field's rows have room for whole vectors.
  for (int col = 0; col < zox::AlignUp(cols, kLanes); ++col) {
    const uint16_t word = mc::Packed(vectors[col]);
    row->x[col] = static_cast<int8_t>(word);
    row->y[col] = static_cast<int8_t>(word >> 8);
    row->weight[col] = (info[col] & passed_bit) != 0 ? weights.passed : weights.failed;
  }
}

SEBU_INLINE int8_t WeightedMedian(const int8_t (&values)[kTaps], const int8_t (&weights)[kTaps], int8_t total) {
  const int8_t half = static_cast<uint8_t>(total + 1) / 2;
  int8_t median = INT8_MAX;
#pragma GCC unroll 9
  for (int i = 0; i < kTaps; ++i) {
    int8_t weight_up_to = 0;
#pragma GCC unroll 9
    for (int j = 0; j < kTaps; ++j) weight_up_to += values[j] <= values[i] ? weights[j] : 0;
    const int8_t offer = weight_up_to >= half ? values[i] : INT8_MAX;
    median = std::min(median, offer);
  }
  return total == 0 ? values[kTaps / 2] : median;
}

// medians[i] is that of the window whose left column is i.
SEBU_CLONES void FindMedians(const int8_t* const (&value_rows)[3], const int8_t* const (&weight_rows)[3], int count,
                             int8_t* __restrict medians) {
  const int8_t* const value_row[3] = {value_rows[0], value_rows[1], value_rows[2]};
  const int8_t* const weight_row[3] = {weight_rows[0], weight_rows[1], weight_rows[2]};
  for (int col = 0; col < zox::AlignUp(count, kLanes); ++col) {
    int8_t values[kTaps];
    int8_t weights[kTaps];
    int8_t total = 0;
#pragma GCC unroll 9
    for (int tap = 0; tap < kTaps; ++tap) {
      values[tap] = value_row[tap / 3][col + tap % 3];
      weights[tap] = weight_row[tap / 3][col + tap % 3];
      total += weights[tap];
    }
    medians[col] = WeightedMedian(values, weights, total);
  }
}

SEBU_CLONES void ReplaceFailed(const Mv* copy, const blk_info_t* info, const int8_t* x, const int8_t* y, int count,
                               blk_info_t passed_bit, Mv* __restrict projected) {
  for (int i = 0; i < count; ++i) {
    const uint16_t median = static_cast<uint8_t>(x[i]) | static_cast<uint8_t>(y[i]) << 8;
    mc::StorePacked(projected[i], WithBits(median, mc::MaskIf((info[i] & passed_bit) != 0), mc::Packed(copy[i])));
  }
}

SEBU_CLONES bool AllPassed(const blk_info_t* info, int count, blk_info_t passed_bit) {
  for (int i = 0; i < count; ++i) passed_bit &= info[i];
  return passed_bit != 0;
}

}  // namespace

void WeightedMedianFilter(const MvArrDesc_s* copy, MvArrDesc_s* projected, const MvArrDesc_s* info, uint32_t dir,
                          const ProjectionConfig* projection) {
  const int inner_cols = copy->cols - 2;
  if (inner_cols <= 0) return;
  const blk_info_t passed_bit = BitsOf(dir).projected_pass;
  const Weights weights = {static_cast<int8_t>(std::min<int>(projection->PRJ_REL_MV_WEIGHT, kMaxWeight)),
                           static_cast<int8_t>(std::min<int>(projection->PRJ_UNREL_MV_WEIGHT, kMaxWeight))};

  alignas(kLanes) SplitRow ring[3] = {};  // row r lies in ring[r % 3]
  int next_to_split = 0;
  for (int row = 1; row < copy->rows - 1; ++row) {
    const Mv* inner_copy = copy->row<Mv>(row) + 1;
    const blk_info_t* inner_info = info->row<blk_info_t>(row) + 1;
    Mv* inner_projected = projected->row<Mv>(row) + 1;
    if (AllPassed(inner_info, inner_cols, passed_bit)) {
      std::copy_n(inner_copy, inner_cols, inner_projected);
      continue;
    }

    for (next_to_split = std::max(next_to_split, row - 1); next_to_split <= row + 1; ++next_to_split) {
      Split(copy->row<Mv>(next_to_split), info->row<blk_info_t>(next_to_split), copy->cols, passed_bit, weights,
            &ring[next_to_split % 3]);
    }
    const SplitRow& above = ring[(row - 1) % 3];
    const SplitRow& middle = ring[row % 3];
    const SplitRow& below = ring[(row + 1) % 3];
    alignas(kLanes) int8_t x[kMvRowElements];
    alignas(kLanes) int8_t y[kMvRowElements];
    FindMedians({above.x, middle.x, below.x}, {above.weight, middle.weight, below.weight}, inner_cols, x);
    FindMedians({above.y, middle.y, below.y}, {above.weight, middle.weight, below.weight}, inner_cols, y);
    ReplaceFailed(inner_copy, inner_info, x, y, inner_cols, passed_bit, inner_projected);
  }
}
