// The arithmetic behind both names of each kernel of image_scale.h, on plain views. Each function fills all columns of
// `dst`, in the rows that it is given or else in all.
#pragma once

#include <algorithm>
#include <cstdint>

#include "mc/plane.h"

namespace zod::algo::scale {

using Source = mc::Plane<const uint8_t>;
using Target = mc::Plane<uint8_t>;

// `dst` has at most half the source's columns, rounded up.
void Halve(Source src, Target dst, mc::RowRange rows);

// `dst` may lie over `src` if its stride is no larger.
void HalveHeight(Source src, Target dst, mc::RowRange rows);

// `dst` has at most a quarter of the source's columns, rounded down.
void QuarterWidthHalveHeight(Source src, Target dst);
void Quarter(Source src, Target dst);

// The ten-tap sums of one row, width / 4 of them, to every `step`-th element of `sums`.
void QuarterRowSums(const uint8_t* row, int width, uint16_t* sums, int step);

// The first and the last row and column are copied. The planes do not overlap.
void LowPass(Source src, Target dst, const int8_t* coefficients, mc::RowRange rows);

// The binomial LowPass followed by HalveHeight, without the plane between them: `work` holds four of its rows.
void LowPassHalveHeight(Source src, Target work, Target dst, mc::RowRange rows);

// The part of `dst` that a source reduced by the two factors covers.
inline Target ReducedPart(Source src, Target dst, int across, int down) {
  return {dst.data, dst.stride, std::min(dst.rows, src.rows / down), std::min(dst.cols, src.cols / across)};
}

// Fills the rows of `dst` from `filled_rows` on with copies of the one before.
void RepeatLastRow(Target dst, int filled_rows);

constexpr int kTenTaps[10] = {1, 3, 6, 10, 12, 12, 10, 6, 3, 1};
constexpr int kTenTapBits = 6;  // the taps add up to 64

constexpr uint32_t RoundedShift(uint32_t sum, int bits) { return (sum + (1u << (bits - 1))) >> bits; }

}  // namespace zod::algo::scale
