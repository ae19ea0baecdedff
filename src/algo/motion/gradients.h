// The gradient images of one frame, on which the low-resolution search refines its matches.
#pragma once

#include <cstdint>

#include "zod_mv.h"
#include "zox/types.h"

// Every plane has `height` rows of `stride` elements.
struct me_grad_t {
  uint32_t width;
  uint32_t height;
  uint32_t stride;  // a multiple of 128
  uint16_t* image;  // the luma, widened
  int32_t* gxx;
  int32_t* gyy;
  int32_t* gxy;
  int16_t* gx;
  int16_t* gy;
};

// Fills all planes. gx and gy are Sobel's sums, left minus right and upper minus lower, and 0 on the picture's border;
// the other three are their products.
ZOX_API void calc_gradients(const FrameBuf* image, const FrameBufDim* dim, const me_grad_t* grad);
ZOX_API void SEBU_calc_gradients(const FrameBuf* image, const FrameBufDim* dim, const me_grad_t* grad);
