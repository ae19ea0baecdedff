// The small measures in which the fallback rules are stated, in the forms that the compiler vectorises.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>

#include "algo/kernels/column_loop.h"
#include "mc/mv_lanes.h"
#include "mc/plane.h"
#include "sebu.h"
#include "zod_mv.h"

namespace zod::algo {

// ---- Elements that are read as one word, so that loops over them need no shuffles ----

// Of a vector's components.
struct Magnitudes {
  SEBU_INLINE explicit Magnitudes(const mc::Mv& v)
      : x(mc::Magnitude(mc::Widen(v).x)), y(mc::Magnitude(mc::Widen(v).y)) {}
  SEBU_INLINE int16_t Length() const { return x + y; }

  int16_t x;  // 0 to 128
  int16_t y;
};

// A record of stats_prev_x1 or stats_next_x1 (algo/core/blk_info.h).
SEBU_INLINE uint32_t MeanLumaOf(uint64_t record) { return static_cast<uint32_t>(record) >> 16 & 0xFF; }
SEBU_INLINE uint16_t SadOf(uint64_t record) { return static_cast<uint16_t>(record >> 32); }
SEBU_INLINE uint16_t SelfSadOf(uint64_t record) { return static_cast<uint16_t>(record >> 48); }

// An info word: 1 or 0.
SEBU_INLINE uint16_t Has(uint16_t word, uint16_t bit) { return (word & bit) / bit; }
SEBU_INLINE uint16_t Lacks(uint16_t word, uint16_t bit) { return Has(~word, bit); }

// Two counts below 256, for WindowSums.
SEBU_INLINE uint16_t TwoCounts(uint16_t first, uint16_t second) { return first | second << 8; }
SEBU_INLINE int16_t First(uint16_t counts) { return counts & 0xFF; }
SEBU_INLINE int16_t Second(uint16_t counts) { return counts >> 8; }

// ---- Numbers ----

// Comparisons of numbers from 0 on, as 1 or 0. Of several bools that depend on each other the compiler makes branches,
// and then leaves the loop scalar.
SEBU_INLINE uint16_t IsAbove(int16_t value, int16_t limit) { return static_cast<uint16_t>(limit - value) >> 15; }
SEBU_INLINE uint16_t Not(uint16_t flag) { return flag ^ 1; }
SEBU_INLINE uint16_t IsIn(int16_t value, int16_t low, int16_t high) {
  return Not(IsAbove(low, value) | IsAbove(value, high));
}

// 0 of nothing.
inline float Share(uint32_t part, uint32_t whole) {
  return whole == 0 ? 0 : static_cast<float>(part) / static_cast<float>(whole);
}

// A tuned threshold as a count: truncated, and held to 0..INT32_MAX. A NaN gives 0.
inline int32_t CountOf(float threshold) {
  if (!(threshold > 0)) return 0;
  return threshold < 0x1p31f ? static_cast<int32_t>(threshold) : INT32_MAX;
}

// ---- Sums over blocks ----

// The blocks of some rows from column `left` up to, but without, `right`.
struct BlockArea {
  mc::RowRange rows;
  int left;
  int right;

  uint32_t size() const { return (rows.end - rows.begin) * (right - left); }
};

// What one block adds to each of several sums: at most 256.
template <class... Values>
SEBU_INLINE std::array<uint16_t, sizeof...(Values)> Counts(Values... values) {
  return {static_cast<uint16_t>(values)...};
}

// The sums of the Counts that of_block(row, col) returns. It goes down strips of whole vectors, so it also asks about
// columns beside the area, though none beyond a row's kMvRowElements.
template <class OfBlock>
SEBU_INLINE auto SumOver(BlockArea area, OfBlock of_block) {
  constexpr int kStrip = 32;
  constexpr size_t kSums = std::tuple_size_v<decltype(of_block(0, 0))>;
  static_assert(MAX_MV_ROWS * 256 <= UINT16_MAX);

  std::array<uint32_t, kSums> sums = {};
  for (int first = area.left / kStrip * kStrip; first < area.right; first += kStrip) {
    uint16_t columns[kSums][kStrip] = {};
    for (int row = area.rows.begin; row < area.rows.end; ++row) {
#pragma GCC unroll 1
      for (int i = 0; i < kStrip; ++i) {
        const auto counts = of_block(row, first + i);
#pragma GCC unroll 8
        for (size_t k = 0; k < kSums; ++k) columns[k][i] += counts[k];
      }
    }
    for (size_t k = 0; k < kSums; ++k) {
      for (int i = std::max(area.left - first, 0); i < std::min(area.right - first, kStrip); ++i)
        sums[k] += columns[k][i];
    }
  }
  return sums;
}

// The blocks of `area` whose word has `bit`.
uint32_t CountMarked(const MvArrDesc_s& words, uint16_t bit, BlockArea area);

// The mean of all blocks' mean luma, truncated.
int32_t MeanLuma(const MvArrDesc_s& stats);

}  // namespace zod::algo
