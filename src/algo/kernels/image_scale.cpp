// The reference names of image_scale.h.
#include "algo/kernels/image_scale.h"

#include <cstring>

#include "algo/core/views.h"
#include "algo/kernels/scale_rows.h"
#include "zox/os/log.h"

namespace scale = zod::algo::scale;
using zod::algo::LumaView;

namespace {

// The smallest source that ScaleDownx4_smooth_reference and downscale_x4_ver1 accept; it reduces
// to 2 x 1 pixels.
constexpr uint32_t kMinSmoothWidth = 8;
constexpr uint32_t kMinSmoothHeight = 4;

// The plane of `dst` with the size that the source gives it.
scale::Target Sized(const FrameBuf& dst, const FrameBufDim& dst_dim, uint32_t width, uint32_t height) {
  // Only the address and stride come from the destination. Its own width and height are not
  // consulted, so the buffer must have room for the size passed in.
  return {dst.luma, static_cast<ptrdiff_t>(dst_dim.stride), static_cast<int>(height), static_cast<int>(width)};
}

// Output `index` of `count` along a row or a column of `length` pixels that lie `step` bytes apart.
uint8_t SevenTaps(const uint8_t* line, ptrdiff_t step, int length, int index, int count) {
  // The taps add up to 64, which the shift by 6 divides out again, so a flat area keeps its value.
  constexpr int kTaps[7] = {4, 8, 12, 16, 12, 8, 4};
  const auto pixel = [&](int place) { return line[std::min(place, length - 1) * step]; };
  // Filtering starts at index 1, whose first tap is pixel 1, so `pixel` needs a clamp at the far
  // end only. Index 5 reads pixels 17 to 23, centred on 20.
  if (index == 0 || index >= count - 2) return pixel(4 * index);
  uint32_t sum = 0;
  for (int tap = 0; tap < 7; ++tap) sum += kTaps[tap] * pixel(4 * index - 3 + tap);
  return static_cast<uint8_t>(scale::RoundedShift(sum, 6));
}

}  // namespace

void downscale_x2(const FrameBuf* src, const FrameBufDim* src_dim, const FrameBuf* dst, const FrameBufDim* dst_dim) {
  // Odd sizes round up: a source of 5 x 5 gives 3 x 3.
  const scale::Target target = Sized(*dst, *dst_dim, (src_dim->width + 1) / 2, (src_dim->height + 1) / 2);
  scale::Halve(LumaView(*src, *src_dim), target, {0, target.rows});
}

void downscale_x2_vrt(const FrameBuf* src, const FrameBufDim* src_dim, const FrameBuf* dst,
                      const FrameBufDim* dst_dim) {
  const scale::Target target = Sized(*dst, *dst_dim, src_dim->width, src_dim->height / 2);
  scale::HalveHeight(LumaView(*src, *src_dim), target, {0, target.rows});
}

void downscale_x4x2(const FrameBuf* src, const FrameBufDim* src_dim, const FrameBuf* dst, const FrameBufDim* dst_dim,
                    const FrameBuf*) {
  const scale::Target target = Sized(*dst, *dst_dim, src_dim->width / 4, src_dim->height / 2);
  scale::QuarterWidthHalveHeight(LumaView(*src, *src_dim), target);
  // The second view has the destination's full height, so the rows from target.rows down are the
  // surplus that gets filled.
  scale::RepeatLastRow(Sized(*dst, *dst_dim, target.cols, dst_dim->height), target.rows);
}

int ScaleDownx4_smooth_reference(const mirtGenBuffer* src, const mirtGenBuffer* dst, uint8_t* work,
                                 uint32_t work_size) {
  // The destination must match exactly, not merely be large enough: a source 1923 wide needs one
  // 480 wide.
  if (src->width < kMinSmoothWidth || dst->width != src->width / 4) return -1;
  if (src->height < kMinSmoothHeight || dst->height != src->height / 4) return -1;
  return ScaleDownx4_smooth(src, dst, work, work_size);
}

void downscale_x4_ver1(const FrameBuf* src, const FrameBufDim* src_dim, const FrameBuf* dst, const FrameBufDim* dst_dim,
                       const FrameBuf*, const FrameBufDim*) {
  // downscale_x4_ver2 does not check the size itself, so a small source has to be turned away
  // here.
  if (src_dim->width < kMinSmoothWidth || src_dim->height < kMinSmoothHeight) {
    ZOX_ERROR("%s failed with error code %d\n", -1);
    return;
  }
  downscale_x4_ver2(src, src_dim, dst, dst_dim);
}

void downscale_x4_ver2(const FrameBuf* src, const FrameBufDim* src_dim, const FrameBuf* dst,
                       const FrameBufDim* dst_dim) {
  const scale::Target target = Sized(*dst, *dst_dim, src_dim->width / 4, src_dim->height / 4);
  scale::Quarter(LumaView(*src, *src_dim), target);
  scale::RepeatLastRow(Sized(*dst, *dst_dim, target.cols, dst_dim->height), target.rows);
}

void downscale_x4(const FrameBuf* src, const FrameBufDim* src_dim, const FrameBuf* dst, const FrameBufDim* dst_dim,
                  const FrameBuf* work) {
  const scale::Source source = LumaView(*src, *src_dim);
  // The first pass narrows every source row into `work`, which therefore needs src_dim->height
  // rows at the destination's stride. The second pass reads down the columns of that plane, so it
  // can start only when the rows it reaches are done. Both passes round to 8 bits.
  const scale::Target narrow = Sized(*work, *dst_dim, dst_dim->width, src_dim->height);
  const scale::Target target = LumaView(*dst, *dst_dim);
  for (int y = 0; y < narrow.rows; ++y) {
    for (int x = 0; x < narrow.cols; ++x) narrow.At(y, x) = SevenTaps(source.Row(y), 1, source.cols, x, narrow.cols);
  }
  for (int y = 0; y < target.rows; ++y) {
    for (int x = 0; x < target.cols; ++x) {
      // The step from one pixel to the next is a whole stride here, which turns the row filter
      // into a column filter.
      target.At(y, x) = SevenTaps(narrow.data + x, narrow.stride, narrow.rows, y, target.rows);
    }
  }
}

void lpf_3x3(const FrameBuf* src, const FrameBuf* work, const FrameBuf* dst, const FrameBufDim* dim,
             const int8_t* coefficients) {
  // Filtering straight into the source would feed already smoothed pixels to the neighbours still
  // to come, so the result is built in `work` and copied back. Only equal luma addresses are
  // recognised as in place; planes that partly overlap are not. Otherwise `work` is not read at
  // all.
  const bool in_place = src->luma == dst->luma;
  const scale::Target filtered = LumaView(in_place ? *work : *dst, *dim);
  scale::LowPass(LumaView(*src, *dim), filtered, coefficients, {0, filtered.rows});
  if (!in_place) return;
  for (int y = 0; y < filtered.rows; ++y) std::memcpy(LumaView(*dst, *dim).Row(y), filtered.Row(y), filtered.cols);
}
