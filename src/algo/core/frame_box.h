// The box of a picture without black borders.
#pragma once

#include <cstdint>

#include "zod_mv.h"

constexpr black_border_coords_t WholeFrameBox(uint32_t width, uint32_t height) {
  return {0, static_cast<int32_t>(height) - 1, 0, static_cast<int32_t>(width) - 1};
}

constexpr black_border_coords_t WholeFrameBox(const FrameBufDim& dim) { return WholeFrameBox(dim.width, dim.height); }
