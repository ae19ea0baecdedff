// Sums of a per-block value over a window around each block, row by row, at a cost that hardly depends on the window.
//
//   WindowSums marks(grid.rows, grid.cols, 5, 5);
//   for (int row = band.begin; row < band.end; ++row) {
//     const uint16_t* counts = marks.Around(row, [&](int r, uint16_t* values) { ...fill values[0 .. cols - 1]... });
//   }
//
// One word can carry several counts side by side, if each has enough bits for a full window.
#pragma once

#include <algorithm>
#include <climits>
#include <cstdint>

#include "zod_mv.h"

namespace zod::algo {

class WindowSums {
 public:
  // What lies outside the grid: nothing, or the nearest block of the grid.
  enum class Outside { kZero, kRepeated };

  // The window's sides are odd; it is 3 to 9 blocks wide and at most 9 high.
  WindowSums(int rows, int cols, int height, int width, Outside outside = Outside::kZero);

  // The sums of `row`, valid until the next call. Rows must ascend. `fill` is asked for a row as late as possible.
  template <class Fill>
  const uint16_t* Around(int row, Fill&& fill) {
    for (next_row_ = std::max(next_row_, row - height_ / 2); next_row_ <= row + height_ / 2; ++next_row_) {
      const int nearest = std::clamp(next_row_, 0, rows_ - 1);
      if (nearest == next_row_ || outside_ == Outside::kRepeated) {
        fill(nearest, entering_);
      } else {
        std::fill_n(entering_, cols_, 0);
      }
      ReplaceOldestRow();
    }
    return SumAcross();
  }

 private:
  static constexpr int kMaxHeight = 9;
  static constexpr int kMargin = 32;  // wider than needed, so that the columns begin on a whole vector

  void ReplaceOldestRow();
  const uint16_t* SumAcross();

  alignas(64) uint16_t entering_[kMvRowElements] = {};
  alignas(64) uint16_t window_rows_[kMaxHeight][kMvRowElements] = {};
  alignas(64) uint16_t column_sums_[kMargin + kMvRowElements + kMargin] = {};
  alignas(64) uint16_t sums_[kMvRowElements];
  int rows_;
  int cols_;
  int height_;
  int width_;
  Outside outside_;
  int next_row_ = INT_MIN;
  int oldest_ = 0;
};

}  // namespace zod::algo
