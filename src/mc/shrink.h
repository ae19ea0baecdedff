// Making a luma plane smaller. Each function writes the given rows of `to`.
#pragma once

#include <cstdint>

#include "mc/plane.h"

namespace mc {

// The mean of 2x2 pixels, (a + b + c + d + 2) >> 2. `from` is at least twice as large as `to`.
void Halve(Plane<const uint8_t> from, Plane<uint8_t> to, RowRange rows);

inline constexpr int kMaxShrinkFactor = 8;

enum class ShrinkFilter {
  kArea,      // the mean of what a pixel covers
  kBilinear,  // the value at a pixel's centre
};

// Any factor from 1 to kMaxShrinkFactor, for each axis on its own.
void Shrink(Plane<const uint8_t> from, Plane<uint8_t> to, ShrinkFilter filter, RowRange rows);

}  // namespace mc
