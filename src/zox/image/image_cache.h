// Data-cache maintenance for an image that an engine is about to read or write.
#pragma once

#include "zox/image.h"
#include "zox/os/cache.h"

namespace zox {

// All planes, with their padding.
inline int FlushCache(const image_t& image) {
  return FlushCache(reinterpret_cast<uintptr_t>(image_get_plane_ptr(&image, 0)),
                    image_fmt_desc_get_total_plane_size(&image.fmt_desc));
}

}  // namespace zox
