// Neutral bodies for the motion estimation that is not built yet.
// When a real one comes, the linker reports the double definition; delete the one here.
#include "algo/motion/subpel.h"

int SEBU_calc_sub_pixel_shift_image_top(const FrameBuf*, const FrameBuf*, const FrameBufDim*, const me_ctrl_t*) {
  return 0;
}

int SEBU_calc_sub_pixel_shift_image_bottom(const FrameBuf*, const FrameBuf*, const FrameBufDim*, const me_ctrl_t*) {
  return 0;
}
