/*
 * Builds the texture map row by row in MapTexture, which takes LargestDifference at the inner
 * pixels and a fixed value on the border. The exported functions differ only in the rows they
 * cover and the names they report; all go through MapHalf, which checks the arguments and picks
 * the band of rows. No state is kept between calls.
 */
#include "algo/motion/subpel.h"

#include <algorithm>

#include "algo/core/views.h"
#include "algo/kernels/band.h"
#include "algo/kernels/column_loop.h"
#include "algo/kernels/mv_kernels.h"

namespace zod::algo {
namespace {

constexpr uint8_t kBorder = 255;

// Both extremes start at the pixel itself, so neither subtraction can wrap in 8 bits. A pixel of
// 100 with neighbours from 90 to 120 gives 20 above and 10 below, hence 20. The caller must leave
// kReach pixels on all four sides.
template <int kReach>
SEBU_INLINE uint8_t LargestDifference(const uint8_t* pixel, ptrdiff_t stride) {
  uint8_t low = *pixel, high = *pixel;
  const auto include = [&](uint8_t neighbour) SEBU_LAMBDA {
    low = neighbour < low ? neighbour : low;
    high = neighbour > high ? neighbour : high;
  };
  for (int step = 1; step <= kReach; ++step) {
    include(pixel[-step]);
    include(pixel[step]);
    include(pixel[-step * stride]);
    include(pixel[step * stride]);
  }
  const uint8_t above = high - *pixel, below = *pixel - low;
  return above > below ? above : below;
}

// Border tests use the row number in the whole picture, so the two halves join without a seam. The
// map must not be the picture itself, as later pixels would then read results as neighbours.
SEBU_CLONES void MapTexture(mc::Plane<const uint8_t> luma, mc::Plane<uint8_t> map, bool far, mc::RowRange rows) {
  const int last = luma.cols - 1;
  const ptrdiff_t stride = luma.stride;
  for (int y = rows.begin; y < rows.end; ++y) {
    const uint8_t* in = luma.Row(y);
    uint8_t* out = map.Row(y);
    if (y == 0 || y == luma.rows - 1 || luma.cols <= 2) {
      std::fill_n(out, luma.cols, kBorder);
      continue;
    }
    out[0] = out[last] = kBorder;
    // Two pixels of margin are needed for the far reach. In a picture of 6 columns, columns 1 and
    // 4 therefore look one pixel away, and only 2 and 3 look two away.
    if (far && y >= 2 && y < luma.rows - 2) {
      for (const int x : {1, last - 1}) out[x] = LargestDifference<1>(in + x, stride);
      ForEachColumn(2, last - 1, [=](ptrdiff_t x) SEBU_LAMBDA { out[x] = LargestDifference<2>(in + x, stride); });
    } else {
      ForEachColumn(1, last, [=](ptrdiff_t x) SEBU_LAMBDA { out[x] = LargestDifference<1>(in + x, stride); });
    }
  }
}

// `half` is 1 or 2, or 0 for both. A missing plane is reported in the name of `family`.
int MapHalf(const char* kernel, const char* family, const FrameBuf* src, const FrameBuf* dst, const FrameBufDim* dim,
            const me_ctrl_t* ctrl, int half) {
  if (ctrl == nullptr) return mv_core::RefuseNull(kernel);
  if (src == nullptr || dst == nullptr || dim == nullptr) return mv_core::RefuseNull(family);
  MapTexture(LumaView(*src, *dim), LumaView(*dst, *dim), ctrl->me_texture_dist2_en != 0,
             *QuotaBand(kernel, static_cast<int>(dim->height), half, 2));
  return 0;
}

constexpr char kVectorFamily[] = "SEBU_calc_sub_pixel_shift_image";

}  // namespace
}  // namespace zod::algo

using namespace zod::algo;

int calc_sub_pixel_shift_image(const FrameBuf* src, const FrameBuf* dst, const FrameBufDim* dim,
                               const me_ctrl_t* ctrl) {
  return MapHalf(__func__, __func__, src, dst, dim, ctrl, 0);
}

int SEBU_calc_sub_pixel_shift_image(const FrameBuf* src, const FrameBuf* dst, const FrameBufDim* dim,
                                    const me_ctrl_t* ctrl) {
  return MapHalf(__func__, kVectorFamily, src, dst, dim, ctrl, 0);
}

int SEBU_calc_sub_pixel_shift_image_top(const FrameBuf* src, const FrameBuf* dst, const FrameBufDim* dim,
                                        const me_ctrl_t* ctrl) {
  return MapHalf(__func__, kVectorFamily, src, dst, dim, ctrl, 1);
}

int SEBU_calc_sub_pixel_shift_image_bottom(const FrameBuf* src, const FrameBuf* dst, const FrameBufDim* dim,
                                           const me_ctrl_t* ctrl) {
  return MapHalf(__func__, kVectorFamily, src, dst, dim, ctrl, 2);
}
