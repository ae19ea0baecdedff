// The exported builders that name their format: a row each, all thin forms of the general builders.
#include "zox/image_fmt.h"

// clang-format off
#define SIZE_ONLY(function, fmt)                                              \
  int32_t function(uint32_t width, uint32_t height, image_fmt_desc_t* desc) { \
    return image_fmt_get_desc_tp_(fmt, width, height, desc);                  \
  }

#define WITH_STRIDE(function, fmt, chroma_from_height)                                                             \
  int32_t function(uint32_t width, uint32_t height, uint32_t stride, uint32_t scanlines, image_fmt_desc_t* desc) { \
    return image_fmt_get_desc_(fmt, width, height, stride, scanlines, chroma_from_height, desc);                   \
  }

#define WITH_STRIDE_AND_FLAG(function, fmt)                                                                       \
  int32_t function(uint32_t width, uint32_t height, uint32_t stride, uint32_t scanlines, bool chroma_from_height, \
                   image_fmt_desc_t* desc) {                                                                      \
    return image_fmt_get_desc_(fmt, width, height, stride, scanlines, chroma_from_height, desc);                  \
  }

WITH_STRIDE(image_fmt_nv12_get_desc, IMAGE_FMT_NV12, true)
WITH_STRIDE(image_fmt_nv12_get_desc_padded, IMAGE_FMT_NV12, false)
WITH_STRIDE(image_fmt_nv12_y_get_desc, IMAGE_FMT_NV12_Y, true)
WITH_STRIDE(image_fmt_nv12_uv_get_desc, IMAGE_FMT_NV12_UV, true)
WITH_STRIDE(image_fmt_nv21_get_desc, IMAGE_FMT_NV21, true)
WITH_STRIDE(image_fmt_nv21_get_desc_padded, IMAGE_FMT_NV21, false)
WITH_STRIDE(image_fmt_nv21_y_get_desc, IMAGE_FMT_NV21_Y, true)
WITH_STRIDE(image_fmt_nv21_vu_get_desc, IMAGE_FMT_NV21_VU, true)
WITH_STRIDE(image_fmt_p010_y_get_desc, IMAGE_FMT_P010_Y, true)
WITH_STRIDE(image_fmt_p010_uv_get_desc, IMAGE_FMT_P010_UV, true)
WITH_STRIDE(image_fmt_yuv444_packed_get_desc, IMAGE_FMT_YUV444_PACKED, true)
WITH_STRIDE(image_fmt_rgb888_get_desc, IMAGE_FMT_RGB888, true)
WITH_STRIDE(image_fmt_bgr888_get_desc, IMAGE_FMT_BGR888, true)

WITH_STRIDE_AND_FLAG(image_fmt_p010_get_desc, IMAGE_FMT_P010)
WITH_STRIDE_AND_FLAG(image_fmt_yuv444_planar_get_desc, IMAGE_FMT_YUV444_PLANAR)
WITH_STRIDE_AND_FLAG(image_fmt_rgb8_planar_get_desc, IMAGE_FMT_RGB8_PLANAR)
WITH_STRIDE_AND_FLAG(image_fmt_bgr8_planar_get_desc, IMAGE_FMT_BGR8_PLANAR)

SIZE_ONLY(image_fmt_nv12_get_desc_tp, IMAGE_FMT_NV12)
SIZE_ONLY(image_fmt_nv12_y_get_desc_tp, IMAGE_FMT_NV12_Y)
SIZE_ONLY(image_fmt_nv12_uv_get_desc_tp, IMAGE_FMT_NV12_UV)
SIZE_ONLY(image_fmt_nv21_get_desc_tp, IMAGE_FMT_NV21)
SIZE_ONLY(image_fmt_nv21_y_get_desc_tp, IMAGE_FMT_NV21_Y)
SIZE_ONLY(image_fmt_nv21_vu_get_desc_tp, IMAGE_FMT_NV21_VU)
SIZE_ONLY(image_fmt_p010_get_desc_tp, IMAGE_FMT_P010)
SIZE_ONLY(image_fmt_p010_y_get_desc_tp, IMAGE_FMT_P010_Y)
SIZE_ONLY(image_fmt_p010_uv_get_desc_tp, IMAGE_FMT_P010_UV)
SIZE_ONLY(image_fmt_yuv444_planar_get_desc_tp, IMAGE_FMT_YUV444_PLANAR)
SIZE_ONLY(image_fmt_yuv444_packed_get_desc_tp, IMAGE_FMT_YUV444_PACKED)
SIZE_ONLY(image_fmt_rgb8_planar_get_desc_tp, IMAGE_FMT_RGB8_PLANAR)
SIZE_ONLY(image_fmt_rgb888_get_desc_tp, IMAGE_FMT_RGB888)
SIZE_ONLY(image_fmt_bgr8_planar_get_desc_tp, IMAGE_FMT_BGR8_PLANAR)
SIZE_ONLY(image_fmt_bgr888_get_desc_tp, IMAGE_FMT_BGR888)

SIZE_ONLY(image_fmt_nv12_brel_get_desc, IMAGE_FMT_NV12_BREL)
SIZE_ONLY(image_fmt_nv12_y_brel_get_desc, IMAGE_FMT_NV12_Y_BREL)
SIZE_ONLY(image_fmt_nv21_brel_get_desc, IMAGE_FMT_NV21_BREL)
SIZE_ONLY(image_fmt_nv21_y_brel_get_desc, IMAGE_FMT_NV21_Y_BREL)
SIZE_ONLY(image_fmt_p010_brel_get_desc, IMAGE_FMT_P010_BREL)
SIZE_ONLY(image_fmt_p010_y_brel_get_desc, IMAGE_FMT_P010_Y_BREL)
SIZE_ONLY(image_fmt_tp10_brel_get_desc, IMAGE_FMT_TP10_BREL)
SIZE_ONLY(image_fmt_tp10_y_brel_get_desc, IMAGE_FMT_TP10_Y_BREL)
// clang-format on
