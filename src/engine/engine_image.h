// What every adapter does with an image before it hands it to an engine.
#pragma once

#include <cstdint>

#include "zox/image.h"
#include "zox/image/image_cache.h"

namespace zod {

// NV12 or NV21, whole or luma alone, linear or BREL: what the engines that only look at luma accept.
inline bool Has8BitLuma(image_fmt_t fmt) {
  const image_fmt_t linear = image_fmt_to_linear(fmt);
  return linear == IMAGE_FMT_NV12 || linear == IMAGE_FMT_NV12_Y || linear == IMAGE_FMT_NV21 ||
         linear == IMAGE_FMT_NV21_Y;
}

inline uintptr_t PlanesAddr(const image_t& image) {
  return reinterpret_cast<uintptr_t>(image_get_plane_ptr(&image, 0));
}
inline uint32_t PlanesSize(const image_t& image) { return image_fmt_desc_get_total_plane_size(&image.fmt_desc); }

// The engines work past the processor's data cache: what they will read or write has to leave it.
using zox::FlushCache;

}  // namespace zod
