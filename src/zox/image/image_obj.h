// An image with a lifetime, over a buffer that somebody else owns:
//
//   Image<BufNoAllocPolicy> frame(desc, host_buffer);
//   if (frame.init_status != ZOX_OK || buf_desc_map_get(&frame.buffer, false) != ZOX_OK) ...
//   Use(frame.image);
//
// A mapping made through `buffer` ends with the object; one that the caller's descriptor held stays the caller's.
// The object points into itself and cannot be copied or moved: keep it in std::optional or behind a pointer.
#pragma once

#include "zox/buf_desc.h"
#include "zox/image.h"

// The image lies in its caller's buffer; nothing is allocated or freed.
struct BufNoAllocPolicy;

template <typename BufPolicy>
struct Image;

template <>
struct Image<BufNoAllocPolicy> {
  Image(const image_fmt_desc_t& desc, const buf_desc_t& buf);
  ~Image();
  Image(const Image&) = delete;
  Image& operator=(const Image&) = delete;

  image_t image{};
  buf_desc_t buffer{};
  // As image_init; also 1 for a buffer with a size but neither a file descriptor nor an address.
  int32_t init_status = ZOX_FAILED;
};
