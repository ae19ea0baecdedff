/*
 * Keeps one running sum for each column over the last `height_` rows, so a step down costs one row
 * added and one taken away, whatever the height. Around feeds rows through ReplaceOldestRow into a
 * ring of stored rows, and SumAcross then adds neighbouring columns into `sums_`.
 */
#include "algo/kernels/window_sums.h"

#include <cassert>

#include "sebu.h"
#include "zox/memory/align.h"

namespace zod::algo {
namespace {

// Loops run over whole vectors of this many words; what lies behind the last column is never used.
constexpr int kLanes = 32;

// The 16-bit arithmetic may wrap in between, since the difference added is right modulo 65536.
SEBU_CLONES void ExchangeRow(const uint16_t* entering, int cols, uint16_t* __restrict leaving,
                             uint16_t* __restrict column_sums) {
  for (int col = 0; col < zox::AlignUp(cols, kLanes); ++col) {
    column_sums[col] += entering[col] - leaving[col];
    leaving[col] = entering[col];
  }
}

template <int kReach>
SEBU_CLONES void SumNeighbours(const uint16_t* column_sums, int cols, uint16_t* __restrict sums) {
  for (int col = 0; col < zox::AlignUp(cols, kLanes); ++col) {
    uint16_t sum = 0;
    for (int offset = -kReach; offset <= kReach; ++offset) sum += column_sums[col + offset];
    sums[col] = sum;
  }
}

}  // namespace

WindowSums::WindowSums(int rows, int cols, int height, int width, Outside outside)
    : rows_(rows), cols_(cols), height_(height), width_(width), outside_(outside) {
  assert(cols <= kMvRowElements && height <= kMaxHeight && width >= 3 && width <= 9);
}

// Slots not yet used hold zeros, so the first rows take nothing away.
void WindowSums::ReplaceOldestRow() {
  ExchangeRow(entering_, cols_, window_rows_[oldest_], column_sums_ + kMargin);
  if (++oldest_ == height_) oldest_ = 0;
}

const uint16_t* WindowSums::SumAcross() {
  uint16_t* columns = column_sums_ + kMargin;
  const int reach = width_ / 2;
  // With width 5, two margin columns on each side repeat the edge column; with kZero they keep
  // their zeros.
  if (outside_ == Outside::kRepeated) {
    std::fill_n(columns - reach, reach, columns[0]);
    std::fill_n(columns + cols_, reach, columns[cols_ - 1]);
  }
  if (reach == 1) SumNeighbours<1>(columns, cols_, sums_);
  if (reach == 2) SumNeighbours<2>(columns, cols_, sums_);
  if (reach == 3) SumNeighbours<3>(columns, cols_, sums_);
  if (reach == 4) SumNeighbours<4>(columns, cols_, sums_);
  return sums_;
}

}  // namespace zod::algo
