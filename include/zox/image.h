// An image: a format descriptor bound to a buffer. It is a view, owns no pixels and is valid while its buffer is.
//
// An image_t points into itself (`plane_intf.ctx`, and `buf` after image_init), so it cannot be copied or moved:
// build a second image over the same buffer instead.
#pragma once

#include <cstdint>

#include "zox/buf_desc.h"
#include "zox/image_fmt.h"
#include "zox/types.h"

// Access to the planes of an image, a tensor or a tile, for code that need not know which it is.
struct image_plane_intf_t {
  void* ctx;
  // The caller presets *out to `scratch`; the implementer either points *out at a descriptor of its own or
  // fills `scratch`. `previous_index` is the plane asked for just before with the same scratch, or -1: where
  // all planes are alike, the scratch is only filled the first time.
  void (*get_plane_desc)(void* ctx, uint32_t index, image_plane_desc_t* scratch, const image_plane_desc_t** out,
                         int32_t previous_index);
  const uint8_t* (*get_const_plane_ptr)(void* ctx, uint32_t index);
  uint8_t* (*get_plane_ptr)(void* ctx, uint32_t index);
  uint32_t (*get_num_planes)(void* ctx);
};

struct image_t {
  image_fmt_desc_t fmt_desc;
  uint32_t plane_offsets[kMaxImagePlanes];  // bytes from the start of the buffer
  buf_desc_t* buf;                          // not owned
  image_plane_intf_t plane_intf;
  buf_desc_t own_buf;  // image_init's copy of the caller's descriptor
  [[no_unique_address]] zox::Pinned pinned;
};

// Builds `img` over a copy of `buf`. Returns 0, or 1 for a NULL argument, a buffer with an offset (logged),
// more than four planes, or planes that do not fit the buffer. A refusal leaves an earlier image usable.
ZOX_API int32_t image_init(image_t* img, const image_fmt_desc_t* desc, const buf_desc_t* buf);
// The same over `buf` itself, which must outlive the image; the image follows a later mapping of it.
ZOX_API int32_t image_init_internal(image_t* img, const image_fmt_desc_t* desc, buf_desc_t* buf);
ZOX_API void image_destroy(image_t* img);

// The first byte of a plane; NULL for a NULL image, an unmapped buffer or a plane that is not there.
ZOX_API uint8_t* image_get_plane_ptr(const image_t* img, uint32_t index);
// Fills the whole buffer, not only the planes. Does nothing when it is not mapped.
ZOX_API void image_mem_fill(image_t* img, uint8_t value);
