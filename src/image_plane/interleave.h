// Rows as arrays of units of 1, 2, 4 or 8 bytes, and the two ways between several such rows and one. All of it is for
// the inside of SEBU_CLONES functions.
#pragma once

#include <cstddef>
#include <cstdint>
#include <tuple>

#include "sebu.h"

namespace zox::plane {

template <size_t kBytes>
struct UnitOf {
  using Number = std::tuple_element_t<__builtin_ctz(kBytes), std::tuple<uint8_t, uint16_t, uint32_t, uint64_t>>;
  typedef Number Unaligned __attribute__((aligned(1)));
};

// An unsigned number that may lie at any address. `auto` and template arguments forget that: spell the type out.
template <size_t kBytes>
using Unit = typename UnitOf<kBytes>::Unaligned;

// Samples of 2 bytes hold their 10 bits at the top.
template <size_t kBytes>
inline constexpr int kSampleShift = kBytes == 1 ? 0 : 6;
template <size_t kBytes>
inline constexpr int kSampleMax = kBytes == 1 ? 255 : 1023;

// out[i * kRows + k] = rows[k][i]. The output overlaps no row.
template <size_t kRows, size_t kBytes>
SEBU_INLINE void Interleave(const void* const* rows, void* out, size_t count) {
  const Unit<kBytes>* from[kRows];
  for (size_t k = 0; k < kRows; ++k) from[k] = static_cast<const Unit<kBytes>*>(rows[k]);
  Unit<kBytes>* const to = static_cast<Unit<kBytes>*>(out);
#pragma GCC ivdep
  for (size_t i = 0; i < count; ++i) {
    for (size_t k = 0; k < kRows; ++k) to[i * kRows + k] = from[k][i];
  }
}

// even[i] = pairs[2 i], odd[i] = pairs[2 i + 1].
template <size_t kBytes>
SEBU_INLINE void SplitPairs(const void* pairs, void* even, void* odd, size_t count) {
#pragma GCC ivdep
  for (size_t i = 0; i < count; ++i) {
    static_cast<Unit<kBytes>*>(even)[i] = static_cast<const Unit<kBytes>*>(pairs)[2 * i];
    static_cast<Unit<kBytes>*>(odd)[i] = static_cast<const Unit<kBytes>*>(pairs)[2 * i + 1];
  }
}

}  // namespace zox::plane
