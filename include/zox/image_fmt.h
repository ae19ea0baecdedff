// Image formats, and the descriptors that say how the planes of a frame lie in its buffer.
//
// A descriptor is a plain value. Its planes follow one another, each stride x scanlines bytes long.
// A BREL-compressed frame is described as one opaque plane of one row; brel_layout.h knows its inside.
//
// Every builder returns 0, or 1 without a message and with the descriptor as it was, for: a NULL descriptor,
// an unknown format, an odd size where an even one is needed, a stride below the row, a height above the
// scanlines, a row or a compressed frame of 4 GiB or more.
#pragma once

#include <cstdint>

#include "zox/types.h"

enum image_fmt_t : uint32_t {
  IMAGE_FMT_NULL = 0,     // no planes
  IMAGE_FMT_NV12 = 1,     // 8-bit luma; interleaved Cb Cr at half resolution
  IMAGE_FMT_NV12_Y = 2,   // its luma plane alone
  IMAGE_FMT_NV12_UV = 3,  // its chroma plane alone; the size counts chroma pairs
  IMAGE_FMT_NV21 = 4,     // as NV12, chroma interleaved Cr Cb
  IMAGE_FMT_NV21_Y = 5,
  IMAGE_FMT_NV21_VU = 6,
  IMAGE_FMT_NV12_BREL = 7,
  IMAGE_FMT_NV12_Y_BREL = 8,
  IMAGE_FMT_NV21_BREL = 9,
  IMAGE_FMT_NV21_Y_BREL = 10,
  IMAGE_FMT_YUV444_PLANAR = 11,  // three full 8-bit planes
  IMAGE_FMT_YUV444_PACKED = 12,  // one plane; like all packed formats it counts one byte a pixel
  IMAGE_FMT_RGB8_PLANAR = 13,
  IMAGE_FMT_RGB888 = 14,
  IMAGE_FMT_BGR8_PLANAR = 15,
  IMAGE_FMT_BGR888 = 16,
  IMAGE_FMT_P010 = 17,  // as NV12 with 16-bit samples, ten high bits used
  IMAGE_FMT_P010_Y = 18,
  IMAGE_FMT_P010_UV = 19,
  IMAGE_FMT_P010_BREL = 20,
  IMAGE_FMT_P010_Y_BREL = 21,
  IMAGE_FMT_TP10_BREL = 22,  // three 10-bit samples in four bytes
  IMAGE_FMT_TP10_Y_BREL = 23,
};

inline constexpr uint32_t kNumImageFmts = 24;
inline constexpr uint32_t kMaxImagePlanes = 4;

constexpr bool image_fmt_is_brel(image_fmt_t fmt) {
  return (fmt >= IMAGE_FMT_NV12_BREL && fmt <= IMAGE_FMT_NV21_Y_BREL) ||
         (fmt >= IMAGE_FMT_P010_BREL && fmt <= IMAGE_FMT_TP10_Y_BREL);
}

struct image_plane_desc_t {
  uint32_t width;    // elements in a row; an interleaved chroma pair is one element
  uint32_t height;   // rows
  uint32_t bpp_num;  // bytes per element = bpp_num / bpp_denom
  uint32_t bpp_denom;
  uint32_t stride;     // bytes from a row to the next
  uint32_t scanlines;  // rows allocated
};

struct image_fmt_desc_t {
  image_fmt_t fmt;
  uint32_t width;  // pixels
  uint32_t height;
  image_plane_desc_t planes[kMaxImagePlanes];
  uint32_t num_planes;
};

static_assert(sizeof(image_plane_desc_t) == 24);
static_assert(sizeof(image_fmt_desc_t) == 112);

// The general builder. `stride` and `scanlines` are those of plane 0; BREL formats ignore them.
// With `chroma_from_height` the last plane of a 4:2:0 or planar 4:4:4 frame is allocated from the height,
// without it from the scanlines. Whole 4:2:0 frames and linear luma planes need an even width and height.
ZOX_API int32_t image_fmt_get_desc_(image_fmt_t fmt, uint32_t width, uint32_t height, uint32_t stride,
                                    uint32_t scanlines, bool chroma_from_height, image_fmt_desc_t* desc);
// Tightly packed: no padding behind rows or planes.
ZOX_API int32_t image_fmt_get_desc_tp_(image_fmt_t fmt, uint32_t width, uint32_t height, image_fmt_desc_t* desc);
// BREL formats only.
ZOX_API int32_t image_fmt_brel_get_desc_(image_fmt_t fmt, uint32_t width, uint32_t height, image_fmt_desc_t* desc);

// Bytes of a row without padding, and of all planes with it. Both saturate at 2^32 - 1 and give 0 for NULL.
ZOX_API uint32_t image_plane_desc_get_byte_width(const image_plane_desc_t* plane);
ZOX_API uint32_t image_fmt_desc_get_total_plane_size(const image_fmt_desc_t* desc);

// The compressed form of a linear format and the reverse (TP10 gives P010). Other values come back unchanged.
ZOX_API image_fmt_t image_fmt_to_brel_inv_(image_fmt_t fmt);
// The same, but a linear format stays as it is.
inline image_fmt_t image_fmt_to_linear(image_fmt_t fmt) {
  return image_fmt_is_brel(fmt) ? image_fmt_to_brel_inv_(fmt) : fmt;
}
// The luma-only form of a 4:2:0 format. Other values, IMAGE_FMT_P010_UV among them, come back unchanged.
ZOX_API image_fmt_t image_fmt_to_luma_(image_fmt_t fmt);

// One builder for each format, equal to the general ones above. `_tp` is tightly packed.
// NV12 and NV21 imply `chroma_from_height`; their `_padded` forms clear it.
ZOX_API int32_t image_fmt_null_get_desc(image_fmt_desc_t* desc);

ZOX_API int32_t image_fmt_nv12_get_desc(uint32_t width, uint32_t height, uint32_t stride, uint32_t scanlines,
                                        image_fmt_desc_t* desc);
ZOX_API int32_t image_fmt_nv12_get_desc_padded(uint32_t width, uint32_t height, uint32_t stride, uint32_t scanlines,
                                               image_fmt_desc_t* desc);
ZOX_API int32_t image_fmt_nv12_get_desc_tp(uint32_t width, uint32_t height, image_fmt_desc_t* desc);
ZOX_API int32_t image_fmt_nv12_y_get_desc(uint32_t width, uint32_t height, uint32_t stride, uint32_t scanlines,
                                          image_fmt_desc_t* desc);
ZOX_API int32_t image_fmt_nv12_y_get_desc_tp(uint32_t width, uint32_t height, image_fmt_desc_t* desc);
ZOX_API int32_t image_fmt_nv12_uv_get_desc(uint32_t width, uint32_t height, uint32_t stride, uint32_t scanlines,
                                           image_fmt_desc_t* desc);
ZOX_API int32_t image_fmt_nv12_uv_get_desc_tp(uint32_t width, uint32_t height, image_fmt_desc_t* desc);

ZOX_API int32_t image_fmt_nv21_get_desc(uint32_t width, uint32_t height, uint32_t stride, uint32_t scanlines,
                                        image_fmt_desc_t* desc);
ZOX_API int32_t image_fmt_nv21_get_desc_padded(uint32_t width, uint32_t height, uint32_t stride, uint32_t scanlines,
                                               image_fmt_desc_t* desc);
ZOX_API int32_t image_fmt_nv21_get_desc_tp(uint32_t width, uint32_t height, image_fmt_desc_t* desc);
ZOX_API int32_t image_fmt_nv21_y_get_desc(uint32_t width, uint32_t height, uint32_t stride, uint32_t scanlines,
                                          image_fmt_desc_t* desc);
ZOX_API int32_t image_fmt_nv21_y_get_desc_tp(uint32_t width, uint32_t height, image_fmt_desc_t* desc);
ZOX_API int32_t image_fmt_nv21_vu_get_desc(uint32_t width, uint32_t height, uint32_t stride, uint32_t scanlines,
                                           image_fmt_desc_t* desc);
ZOX_API int32_t image_fmt_nv21_vu_get_desc_tp(uint32_t width, uint32_t height, image_fmt_desc_t* desc);

ZOX_API int32_t image_fmt_p010_get_desc(uint32_t width, uint32_t height, uint32_t stride, uint32_t scanlines,
                                        bool chroma_from_height, image_fmt_desc_t* desc);
ZOX_API int32_t image_fmt_p010_get_desc_tp(uint32_t width, uint32_t height, image_fmt_desc_t* desc);
ZOX_API int32_t image_fmt_p010_y_get_desc(uint32_t width, uint32_t height, uint32_t stride, uint32_t scanlines,
                                          image_fmt_desc_t* desc);
ZOX_API int32_t image_fmt_p010_y_get_desc_tp(uint32_t width, uint32_t height, image_fmt_desc_t* desc);
ZOX_API int32_t image_fmt_p010_uv_get_desc(uint32_t width, uint32_t height, uint32_t stride, uint32_t scanlines,
                                           image_fmt_desc_t* desc);
ZOX_API int32_t image_fmt_p010_uv_get_desc_tp(uint32_t width, uint32_t height, image_fmt_desc_t* desc);

ZOX_API int32_t image_fmt_yuv444_planar_get_desc(uint32_t width, uint32_t height, uint32_t stride, uint32_t scanlines,
                                                 bool chroma_from_height, image_fmt_desc_t* desc);
ZOX_API int32_t image_fmt_yuv444_planar_get_desc_tp(uint32_t width, uint32_t height, image_fmt_desc_t* desc);
ZOX_API int32_t image_fmt_yuv444_packed_get_desc(uint32_t width, uint32_t height, uint32_t stride, uint32_t scanlines,
                                                 image_fmt_desc_t* desc);
ZOX_API int32_t image_fmt_yuv444_packed_get_desc_tp(uint32_t width, uint32_t height, image_fmt_desc_t* desc);
ZOX_API int32_t image_fmt_rgb8_planar_get_desc(uint32_t width, uint32_t height, uint32_t stride, uint32_t scanlines,
                                               bool chroma_from_height, image_fmt_desc_t* desc);
ZOX_API int32_t image_fmt_rgb8_planar_get_desc_tp(uint32_t width, uint32_t height, image_fmt_desc_t* desc);
ZOX_API int32_t image_fmt_rgb888_get_desc(uint32_t width, uint32_t height, uint32_t stride, uint32_t scanlines,
                                          image_fmt_desc_t* desc);
ZOX_API int32_t image_fmt_rgb888_get_desc_tp(uint32_t width, uint32_t height, image_fmt_desc_t* desc);
ZOX_API int32_t image_fmt_bgr8_planar_get_desc(uint32_t width, uint32_t height, uint32_t stride, uint32_t scanlines,
                                               bool chroma_from_height, image_fmt_desc_t* desc);
ZOX_API int32_t image_fmt_bgr8_planar_get_desc_tp(uint32_t width, uint32_t height, image_fmt_desc_t* desc);
ZOX_API int32_t image_fmt_bgr888_get_desc(uint32_t width, uint32_t height, uint32_t stride, uint32_t scanlines,
                                          image_fmt_desc_t* desc);
ZOX_API int32_t image_fmt_bgr888_get_desc_tp(uint32_t width, uint32_t height, image_fmt_desc_t* desc);

ZOX_API int32_t image_fmt_nv12_brel_get_desc(uint32_t width, uint32_t height, image_fmt_desc_t* desc);
ZOX_API int32_t image_fmt_nv12_y_brel_get_desc(uint32_t width, uint32_t height, image_fmt_desc_t* desc);
ZOX_API int32_t image_fmt_nv21_brel_get_desc(uint32_t width, uint32_t height, image_fmt_desc_t* desc);
ZOX_API int32_t image_fmt_nv21_y_brel_get_desc(uint32_t width, uint32_t height, image_fmt_desc_t* desc);
ZOX_API int32_t image_fmt_p010_brel_get_desc(uint32_t width, uint32_t height, image_fmt_desc_t* desc);
ZOX_API int32_t image_fmt_p010_y_brel_get_desc(uint32_t width, uint32_t height, image_fmt_desc_t* desc);
ZOX_API int32_t image_fmt_tp10_brel_get_desc(uint32_t width, uint32_t height, image_fmt_desc_t* desc);
ZOX_API int32_t image_fmt_tp10_y_brel_get_desc(uint32_t width, uint32_t height, image_fmt_desc_t* desc);
