// The gradient images of one frame, on which the low-resolution search refines its matches.
#pragma once

#include <cstdint>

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
