// The scaler of the vision engine.
#pragma once

#include <cstdint>

#include "kova.h"

namespace kova {

// Shrinks the luma of `src` into that of `dst`, and repeats the edge up to the stride and the scanlines of a linear
// `dst`: the optical flow reads the same buffer through a slightly larger view. The caller has checked both images.
int32_t Scaledown(const _kovaImage& src, const _kovaImage& dst, bool bilinear);

}  // namespace kova
