#include "algo/motion/gradients.h"

#include <algorithm>

#include "algo/core/views.h"
#include "algo/kernels/column_loop.h"

namespace zod::algo {
namespace {

SEBU_CLONES void FindGradients(mc::Plane<const uint8_t> luma, const me_grad_t& grad) {
  if (luma.cols == 0) return;
  for (int y = 0; y < luma.rows; ++y) {
    const ptrdiff_t first = ptrdiff_t{y} * grad.stride;
    const uint8_t* row = luma.Row(y);
    int16_t *gx = grad.gx + first, *gy = grad.gy + first;
    if (y == 0 || y == luma.rows - 1) {
      std::fill_n(gx, luma.cols, 0);
      std::fill_n(gy, luma.cols, 0);
    } else {
      const uint8_t *up = luma.Row(y - 1), *down = luma.Row(y + 1);
      gx[0] = gy[0] = gx[luma.cols - 1] = gy[luma.cols - 1] = 0;
      ForEachColumn(1, luma.cols - 1, [=](ptrdiff_t x) SEBU_LAMBDA {
        gx[x] =
            static_cast<int16_t>(up[x - 1] + 2 * row[x - 1] + down[x - 1] - up[x + 1] - 2 * row[x + 1] - down[x + 1]);
        gy[x] = static_cast<int16_t>(up[x - 1] + 2 * up[x] + up[x + 1] - down[x - 1] - 2 * down[x] - down[x + 1]);
      });
    }

    uint16_t* image = grad.image + first;
    int32_t *gxx = grad.gxx + first, *gyy = grad.gyy + first, *gxy = grad.gxy + first;
    ForEachColumn(0, luma.cols, [=](ptrdiff_t x) SEBU_LAMBDA {
      const int16_t across = gx[x], along = gy[x];
      image[x] = row[x];
      gxx[x] = across * across;
      gyy[x] = along * along;
      gxy[x] = across * along;
    });
  }
}

}  // namespace
}  // namespace zod::algo

void calc_gradients(const FrameBuf* image, const FrameBufDim* dim, const me_grad_t* grad) {
  zod::algo::FindGradients(zod::algo::LumaView(*image, *dim), *grad);
}

void SEBU_calc_gradients(const FrameBuf* image, const FrameBufDim* dim, const me_grad_t* grad) {
  calc_gradients(image, dim, grad);
}
