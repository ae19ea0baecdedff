// Sizes of planes in 64 bits, where a size of 4 GiB or more cannot pass for a small one.
#pragma once

#include <algorithm>
#include <cstdint>

#include "zox/image_fmt.h"

namespace zox {

// Stands for every size that no buffer can hold. Sums of a few such sizes still fit 64 bits.
inline constexpr uint64_t kTooLarge = uint64_t{1} << 32;

// a x b / divisor, or kTooLarge when that is more. A divisor of 0 counts as none.
constexpr uint64_t CappedProduct(uint64_t a, uint64_t b, uint32_t divisor = 1) {
  uint64_t product = 0;
  return __builtin_mul_overflow(a, b, &product) ? kTooLarge : std::min(product / std::max(divisor, 1u), kTooLarge);
}

constexpr uint64_t RowBytes(const image_plane_desc_t& plane) {
  return CappedProduct(plane.width, plane.bpp_num, plane.bpp_denom);
}

constexpr uint64_t TotalPlaneBytes(const image_fmt_desc_t& desc) {
  uint64_t total = 0;
  for (uint32_t i = 0; i < std::min(desc.num_planes, kMaxImagePlanes); ++i) {
    total += CappedProduct(desc.planes[i].stride, desc.planes[i].scanlines);
  }
  return total;
}

}  // namespace zox
