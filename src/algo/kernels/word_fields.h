// Small operations on per-block arrays of 16-bit elements: info words, vectors and the two maps of an output.
#pragma once

#include <cstdint>
#include <cstring>

#include "mc/plane.h"
#include "sebu.h"
#include "zod_mv.h"

namespace zod::algo {

inline mc::RowRange AllRows(const MvArrDesc_s& field) { return {0, field.rows}; }

// Copying and clearing cover whole rows, with what lies behind the last column.
void CopyWordField(const MvArrDesc_s& from, const MvArrDesc_s& to);

// For elements of any size.
template <class Element>
void ClearField(const MvArrDesc_s& field, mc::RowRange rows) {
  std::memset(field.row<Element>(rows.begin), 0, sizeof(Element) * kMvRowElements * (rows.end - rows.begin));
}

template <class Element>
void ClearField(const MvArrDesc_s& field) {
  ClearField<Element>(field, AllRows(field));
}

// Clears `bits` in the columns from `col_begin` up to, but without, `col_end`.
void ClearBits(const MvArrDesc_s& field, uint16_t bits, mc::RowRange rows, int col_begin, int col_end);

// `word` with its bits `mask` taken from `bits`.
SEBU_INLINE uint16_t WithBits(uint16_t word, uint16_t mask, uint16_t bits) {
  return static_cast<uint16_t>((word & ~mask) | (bits & mask));
}

// Calls visit(col) for each word of a row whose bits `mask` are not `usual`. Quick where such words are rare.
// `visit` may change the visited word. The row has room for a multiple of 8 words.
template <class Visit>
SEBU_INLINE void ForEachUnusual(const uint16_t* words, int cols, uint16_t mask, uint16_t usual, Visit&& visit) {
  constexpr int kGroup = 8;
  constexpr unsigned kBitPerWord = 0x5555;  // of the two that _mm_movemask_epi8 gives
  for (int first = 0; first < cols; first += kGroup) {
    const __m128i group = sebu::Load16(reinterpret_cast<const uint8_t*>(words + first));
    const __m128i is_usual = _mm_cmpeq_epi16(_mm_and_si128(group, _mm_set1_epi16(mask)), _mm_set1_epi16(usual));
    for (unsigned left = ~_mm_movemask_epi8(is_usual) & kBitPerWord; left != 0; left &= left - 1) {
      const int col = first + __builtin_ctz(left) / 2;
      if (col < cols) visit(col);
    }
  }
}

}  // namespace zod::algo
