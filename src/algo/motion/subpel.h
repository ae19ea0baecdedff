// The sub-pixel shift image, a map of texture: at each pixel, the largest difference to its four neighbours and, with
// me_texture_dist2_en, to the four behind those; 255 on the border. The full-resolution search takes it for the error
// that a shift by less than a pixel can cause.
//
// `dim` holds for both planes. All return 0, or -1 after a message when an argument is null.
#pragma once

#include "algo/motion/me_ctrl.h"
#include "zod_mv.h"
#include "zox/types.h"

ZOX_API int calc_sub_pixel_shift_image(const FrameBuf* src, const FrameBuf* dst, const FrameBufDim* dim,
                                       const me_ctrl_t* ctrl);
ZOX_API int SEBU_calc_sub_pixel_shift_image(const FrameBuf* src, const FrameBuf* dst, const FrameBufDim* dim,
                                            const me_ctrl_t* ctrl);

// The upper and the lower half of the rows; they may run at the same time.
ZOX_API int SEBU_calc_sub_pixel_shift_image_top(const FrameBuf* src, const FrameBuf* dst, const FrameBufDim* dim,
                                                const me_ctrl_t* ctrl);
ZOX_API int SEBU_calc_sub_pixel_shift_image_bottom(const FrameBuf* src, const FrameBuf* dst, const FrameBufDim* dim,
                                                   const me_ctrl_t* ctrl);
