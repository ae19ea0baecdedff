// Arithmetic on motion vectors for loops over a row of blocks. Everything here stays within 16 bits and has no
// branch, so that the compiler gives each block one 16-bit lane.
//
// A loop that looks up another block would stay scalar as a whole. Write it as three: one that works out the places
// (PlaceOf), Gather, and one that judges what was found.
#pragma once

#include <cstdint>
#include <cstring>

#include "mc/plane.h"
#include "sebu.h"

namespace mc {

// The most blocks that a field has in a row, in a column, and in all.
constexpr int kMaxFieldCols = 256;
constexpr int kMaxFieldRows = 256;
constexpr int kMaxFieldBlocks = kMaxFieldCols * kMaxFieldRows;
static_assert(kMaxFieldBlocks - 1 <= UINT16_MAX, "PlaceOf counts in 16 bits");

// A vector as one word, x in the low byte; 0 is the zero vector.
SEBU_INLINE uint16_t Packed(const Mv& v) {
  uint16_t word;
  std::memcpy(&word, &v, sizeof word);
  return word;
}

SEBU_INLINE void StorePacked(Mv& v, uint16_t word) { std::memcpy(static_cast<void*>(&v), &word, sizeof word); }

struct WideMv {
  int16_t x;
  int16_t y;
};

SEBU_INLINE WideMv Widen(const Mv& v) {
  const uint16_t word = Packed(v);
  return {static_cast<int16_t>(static_cast<int16_t>(word << 8) >> 8),
          static_cast<int16_t>(static_cast<int16_t>(word) >> 8)};
}

SEBU_INLINE WideMv operator+(WideMv a, WideMv b) {
  return {static_cast<int16_t>(a.x + b.x), static_cast<int16_t>(a.y + b.y)};
}

SEBU_INLINE WideMv operator-(WideMv a, WideMv b) {
  return {static_cast<int16_t>(a.x - b.x), static_cast<int16_t>(a.y - b.y)};
}

SEBU_INLINE int16_t Magnitude(int16_t value) { return static_cast<int16_t>(value < 0 ? -value : value); }

// |x| + |y|
SEBU_INLINE int16_t Length(WideMv v) { return static_cast<int16_t>(Magnitude(v.x) + Magnitude(v.y)); }

// v * weight / 256, halves rounded up. The weight is 0 to 256.
SEBU_INLINE WideMv Scaled(WideMv v, int16_t weight) {
  return {static_cast<int16_t>(static_cast<int16_t>(v.x * weight + 128) >> 8),
          static_cast<int16_t>(static_cast<int16_t>(v.y * weight + 128) >> 8)};
}

// 0 <= value < limit
SEBU_INLINE bool IsIndex(int16_t value, int16_t limit) {
  return static_cast<uint16_t>(value) < static_cast<uint16_t>(limit);
}

// A block's distance from the first block of its field, in elements.
SEBU_INLINE uint16_t PlaceOf(int16_t row, int16_t col, ptrdiff_t stride) {
  return static_cast<uint16_t>(row * static_cast<uint16_t>(stride) + col);
}

// All bits set, or none: selects without a branch.
SEBU_INLINE uint16_t MaskIf(bool condition) { return condition ? 0xFFFF : 0; }

// found[i] = field[places[i]]
template <class T>
SEBU_INLINE void Gather(const T* field, const uint16_t* places, int count, T* __restrict found) {
#pragma GCC unroll 8
  for (int i = 0; i < count; ++i) found[i] = field[places[i]];
}

}  // namespace mc
