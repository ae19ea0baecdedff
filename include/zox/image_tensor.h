// Tensors: height x width x depth samples in a caller's buffer, with margins on all four sides so that filters can
// read past the edges. A tile is a rectangular window into a tensor. Both carry the plane interface of image.h,
// point into themselves like an image_t, and cannot be copied or moved.
//
// Neighbouring rows and planes share their margins:
//   stride     = bytes of (width + max(left, right)) pixels, rounded up to stride_align
//   plane size = (height + max(top, bottom)) x stride, rounded up to plane_align
// Pixel (0, 0) of every plane lies on a multiple of plane_align. Sizes of 4 GiB or more are reported as 2^32 - 1.
#pragma once

#include <cstdint>

#include "zox/image.h"
#include "zox/types.h"

enum image_tensor_depth_layout_t : uint8_t {
  IMAGE_TENSOR_INTERLEAVED = 0,  // one plane, `depth` samples a pixel
  IMAGE_TENSOR_PLANAR = 1,       // `depth` planes
};

struct image_tensor_desc_t {
  uint32_t height;
  uint32_t width;  // a multiple of bpp_denom
  uint32_t depth;
  uint32_t bpp_num;  // bytes per sample = bpp_num / bpp_denom
  uint32_t bpp_denom;
  uint32_t pad_left;  // pixels
  uint32_t pad_top;
  uint32_t pad_right;
  uint32_t pad_bottom;
  image_tensor_depth_layout_t depth_layout;
  uint32_t stride_align;      // a power of two
  uint32_t plane_align;       // a power of two
  uint32_t manual_stride;     // 0: derived
  uint32_t manual_scanlines;  // 0: derived
};

struct image_tensor_buf_t {
  void* ptr;
  uint32_t size;
};

struct image_tensor_t {
  image_tensor_desc_t desc;
  void* buf_ptr;
  uint32_t buf_size;
  uint8_t* plane_ptr;  // pixel (0, 0) of plane 0
  uint32_t plane_size;
  uint32_t stride;
  image_plane_intf_t plane_intf;
  [[no_unique_address]] zox::Pinned pinned;
};

struct image_tensor_tile_desc_t {
  uint32_t x;
  uint32_t y;
  uint32_t width;
  uint32_t height;
};

struct image_tensor_tile_t {
  uint32_t x;
  uint32_t y;
  uint32_t height;
  uint32_t width;
  uint32_t depth;
  uint32_t bpp_num;
  uint32_t bpp_denom;
  image_tensor_depth_layout_t depth_layout;
  uint8_t* plane_ptr;   // the tile's pixel (0, 0) in plane 0
  uint32_t plane_size;  // the tensor's
  uint32_t stride;      // the tensor's
  image_plane_intf_t plane_intf;
  [[no_unique_address]] zox::Pinned pinned;
};

// Statuses are 0, or 1 with a message. Queries give 0 or NULL for a NULL argument or a plane that is not there.
ZOX_API int32_t image_tensor_desc_get_plane_desc(const image_tensor_desc_t* desc, image_plane_desc_t* out);
ZOX_API uint32_t image_tensor_desc_get_num_planes(const image_tensor_desc_t* desc);
ZOX_API uint32_t image_tensor_desc_get_stride(const image_tensor_desc_t* desc);
// Enough for the tensor, wherever the buffer starts.
ZOX_API uint32_t image_tensor_desc_get_recommended_buf_size(const image_tensor_desc_t* desc);

ZOX_API int32_t image_tensor_init(image_tensor_t* tensor, const image_tensor_desc_t* desc,
                                  const image_tensor_buf_t* buf);
ZOX_API void image_tensor_destroy(image_tensor_t* tensor);
ZOX_API const uint8_t* image_tensor_get_const_plane_ptr(const image_tensor_t* tensor, uint32_t index);
ZOX_API uint8_t* image_tensor_get_plane_ptr(const image_tensor_t* tensor, uint32_t index);
// Fills the whole buffer, margins included.
ZOX_API void image_tensor_mem_fill(image_tensor_t* tensor, uint8_t value);

// The rectangle must lie inside the tensor, margins not counted.
ZOX_API int32_t image_tensor_tile_create(image_tensor_tile_t* tile, const image_tensor_t* tensor,
                                         const image_tensor_tile_desc_t* rect);
// The tile that covers the whole tensor.
ZOX_API int32_t image_tensor_to_tile(const image_tensor_t* tensor, image_tensor_tile_t* tile);
ZOX_API int32_t image_tensor_tile_get_plane_desc(const image_tensor_tile_t* tile, image_plane_desc_t* out);
ZOX_API uint32_t image_tensor_tile_get_num_planes(const image_tensor_tile_t* tile);
ZOX_API const uint8_t* image_tensor_tile_get_const_plane_ptr(const image_tensor_tile_t* tile, uint32_t index);
ZOX_API uint8_t* image_tensor_tile_get_plane_ptr(const image_tensor_tile_t* tile, uint32_t index);
