/*
 * Checks image sizes, format descriptors and buffers against a set of bounds and alignments, the
 * check of a buffer building on that of its format and size. Two sets are narrowed into one with
 * &=, and GetAlignedImageFmtDesc makes a descriptor rounded up to the set. Stride and scanlines
 * are tested or rounded only for formats with linear planes.
 */
#include "zox/image_limits.h"

#include <algorithm>

#include "zox/memory/align.h"
#include "zox/memory/scratch.h"

using zox::IsAligned;

namespace {

bool HasLinearPlanes(const image_fmt_desc_t& desc) { return !image_fmt_is_brel(desc.fmt) && desc.num_planes != 0; }

}  // namespace

ImageLimits& ImageLimits::operator&=(const ImageLimits& other) {
  min_width = std::max(min_width, other.min_width);
  min_height = std::max(min_height, other.min_height);
  max_width = std::min(max_width, other.max_width);
  max_height = std::min(max_height, other.max_height);
  max_area = std::min(max_area, other.max_area);
  // A multiple of both alignments satisfies both sets: 64 and 48 become 192.
  width_align = zox::Lcm(width_align, other.width_align);
  height_align = zox::Lcm(height_align, other.height_align);
  stride_align = zox::Lcm(stride_align, other.stride_align);
  scanline_align = zox::Lcm(scanline_align, other.scanline_align);
  addr_align = zox::Lcm(addr_align, other.addr_align);
  size_align = zox::Lcm(size_align, other.size_align);
  return *this;
}

bool ImageLimits::ImageResCompatible(uint32_t width, uint32_t height) const {
  // The area is taken in 64 bits, since 65536 x 65536 would wrap to 0 in 32. An alignment of 0
  // refuses every size.
  return width >= min_width && width <= max_width && height >= min_height && height <= max_height &&
         uint64_t{width} * height <= max_area && IsAligned(width, width_align) && IsAligned(height, height_align);
}

bool ImageLimits::ImageFmtDescCompatible(const image_fmt_desc_t& desc) const {
  if (!ImageResCompatible(desc.width, desc.height)) return false;
  if (!HasLinearPlanes(desc)) return true;
  for (uint32_t i = 0; i < std::min(desc.num_planes, kMaxImagePlanes); ++i) {
    if (!IsAligned(desc.planes[i].stride, stride_align)) return false;
  }
  return IsAligned(desc.planes[0].scanlines, scanline_align);
}

bool ImageLimits::ImageCompatible(const image_t& image) const {
  // The null test comes first because the later terms read through buf.
  return image.buf != nullptr && ImageFmtDescCompatible(image.fmt_desc) && IsAligned(image.buf->addr, addr_align) &&
         IsAligned(image.buf->size, size_align);
}

int32_t ImageLimits::GetAlignedImageFmtDesc(image_fmt_t fmt, uint32_t width, uint32_t height,
                                            image_fmt_desc_t& out) const {
  // The first call finds the format's own stride; the second lays the image out again with plane
  // 0's stride rounded up, so 1000 at an alignment of 64 asks for 1024.
  if (const int32_t status = image_fmt_get_desc_tp_(fmt, width, height, &out)) return status;
  if (!HasLinearPlanes(out)) return ZOX_OK;
  const uint32_t stride = zox::AlignUpOrZero(out.planes[0].stride, stride_align);
  return image_fmt_get_desc_(fmt, width, height, stride, zox::AlignUpOrZero(height, scanline_align), false, &out);
}
