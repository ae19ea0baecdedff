// The sub-pixel shift image: at each pixel, the largest difference to its neighbours. The full-resolution search
// takes it for the error that a shift by less than a pixel can cause.
//
// Not built yet: pending.cpp has bodies that write nothing.
#pragma once

#include "algo/motion/me_ctrl.h"
#include "zod_mv.h"

// The upper and the lower half of the rows; they may run at the same time. `dim` holds for both planes.
int SEBU_calc_sub_pixel_shift_image_top(const FrameBuf* src, const FrameBuf* dst, const FrameBufDim* dim,
                                        const me_ctrl_t* ctrl);
int SEBU_calc_sub_pixel_shift_image_bottom(const FrameBuf* src, const FrameBuf* dst, const FrameBufDim* dim,
                                           const me_ctrl_t* ctrl);
