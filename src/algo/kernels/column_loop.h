// A loop over the columns of a row that the compiler turns into whole vectors only. An ordinary loop ends with up to
// 31 single columns, which take as long as a thousand in vectors.
#pragma once

#include <algorithm>

#include "sebu.h"

// For the lambda that ForEachColumn is given; it follows the parameter list.
#define SEBU_LAMBDA __attribute__((always_inline))

namespace zod::algo {

// Calls body(x) for each x from `begin` up to `end`. The last chunk overlaps the one before, so some columns are done
// twice: that must change nothing (`|=` is fine, `+=` is not), and no column may read what another writes.
template <int kChunk = 64, class Body>
SEBU_INLINE void ForEachColumn(ptrdiff_t begin, ptrdiff_t end, Body body) {
  if (end - begin < kChunk) {
#pragma GCC ivdep
    for (ptrdiff_t x = begin; x < end; ++x) body(x);
    return;
  }
  for (ptrdiff_t next = begin; next < end; next += kChunk) {
    const ptrdiff_t first = std::min(next, end - kChunk);
#pragma GCC ivdep
#pragma GCC unroll 1
    for (ptrdiff_t i = 0; i < kChunk; ++i) body(first + i);
  }
}

// Two neighbouring pixels in one 16-bit lane, the left one low: every second pixel costs a mask, not a shuffle.
SEBU_INLINE uint16_t LoadPixelPair(const uint8_t* pixels) {
  uint16_t pair;
  __builtin_memcpy(&pair, pixels, sizeof(pair));
  return pair;
}

}  // namespace zod::algo
