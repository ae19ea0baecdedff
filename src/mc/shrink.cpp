#include "mc/shrink.h"

#include <algorithm>
#include <cassert>

#include "sebu.h"

namespace mc {
namespace {

constexpr int kOne = 256;  // positions and weights count in 1/256

// The source pixels of one axis that make a destination pixel. The weights add up to kOne.
struct Taps {
  int first = 0;
  int count = 0;
  uint16_t weights[kMaxShrinkFactor + 1];
};

// Both filters are a mean over a stretch of the source around the pixel's centre; the bilinear one's is a pixel long.
Taps TapsOf(int index, int from_size, int to_size, ShrinkFilter filter) {
  const auto in_source = [&](int halves) {
    return static_cast<int>(int64_t{halves} * from_size * kOne / (2 * to_size));
  };
  const bool area = filter == ShrinkFilter::kArea;
  const int begin = area ? in_source(2 * index) : in_source(2 * index + 1) - kOne / 2;
  const int end = area ? in_source(2 * index + 2) : begin + kOne;

  Taps taps;
  taps.first = begin / kOne;
  for (int given = 0; given < kOne; ++taps.count) {
    const int covered = std::min((taps.first + taps.count + 1) * kOne, end) - begin;
    const int share = (covered * kOne + (end - begin) / 2) / (end - begin);
    taps.weights[taps.count] = static_cast<uint16_t>(share - given);
    given = share;
  }
  return taps;
}

SEBU_CLONES void AddWeightedRow(const uint8_t* __restrict row, uint16_t weight, uint16_t* __restrict sums, int count) {
  for (int x = 0; x < count; ++x) sums[x] = static_cast<uint16_t>(sums[x] + row[x] * weight);
}

SEBU_CLONES void HalveRow(const uint8_t* __restrict upper, const uint8_t* __restrict lower, uint8_t* __restrict to,
                          int count) {
  for (int x = 0; x < count; ++x) {
    to[x] = static_cast<uint8_t>((upper[2 * x] + upper[2 * x + 1] + lower[2 * x] + lower[2 * x + 1] + 2) >> 2);
  }
}

// The mean of 4x4 pixels: what the low-resolution optical flow asks for with every frame.
SEBU_CLONES void QuarterRow(const uint8_t* __restrict from, ptrdiff_t stride, uint8_t* __restrict to, int count) {
  for (int x = 0; x < count; ++x) {
    uint16_t sum = 8;
    for (int y = 0; y < 4; ++y) {
      for (int i = 0; i < 4; ++i) sum += from[y * stride + 4 * x + i];
    }
    to[x] = static_cast<uint8_t>(sum >> 4);
  }
}

}  // namespace

void Halve(Plane<const uint8_t> from, Plane<uint8_t> to, RowRange rows) {
  for (int y = rows.begin; y < rows.end; ++y) HalveRow(from.Row(2 * y), from.Row(2 * y + 1), to.Row(y), to.cols);
}

void Shrink(Plane<const uint8_t> from, Plane<uint8_t> to, ShrinkFilter filter, RowRange rows) {
  if (from.cols == 2 * to.cols && from.rows == 2 * to.rows) return Halve(from, to, rows);
  if (from.cols == 4 * to.cols && from.rows == 4 * to.rows && filter == ShrinkFilter::kArea) {
    for (int y = rows.begin; y < rows.end; ++y) QuarterRow(from.Row(4 * y), from.stride, to.Row(y), to.cols);
    return;
  }
  assert(from.cols <= to.cols * kMaxShrinkFactor && from.rows <= to.rows * kMaxShrinkFactor);

  // In strips, so that the taps of a column are worked out once for all rows.
  constexpr int kStrip = 256;
  Taps across[kStrip];
  uint16_t column_sums[kStrip * kMaxShrinkFactor + 2];
  for (int left = 0; left < to.cols; left += kStrip) {
    const int count = std::min(kStrip, to.cols - left);
    for (int x = 0; x < count; ++x) across[x] = TapsOf(left + x, from.cols, to.cols, filter);
    const int first = across[0].first, span = across[count - 1].first + across[count - 1].count - first;

    for (int y = rows.begin; y < rows.end; ++y) {
      const Taps down = TapsOf(y, from.rows, to.rows, filter);
      std::fill_n(column_sums, span, 0);
      for (int i = 0; i < down.count; ++i) {
        AddWeightedRow(from.Row(down.first + i) + first, down.weights[i], column_sums, span);
      }
      for (int x = 0; x < count; ++x) {
        const Taps& taps = across[x];
        int sum = kOne * kOne / 2;
        for (int i = 0; i < taps.count; ++i) sum += column_sums[taps.first - first + i] * taps.weights[i];
        to.At(y, left + x) = static_cast<uint8_t>(sum / (kOne * kOne));
      }
    }
  }
}

}  // namespace mc
