#include "zox/image_fmt.h"

#include <algorithm>
#include <iterator>

#include "brel_layout.h"
#include "zox/image/plane_sizes.h"
#include "zox/memory/align.h"

namespace {

enum class Planes : uint8_t {
  kNone,
  kSingle,      // one plane of any size
  kLuma,        // one plane of an even size
  kSemiPlanar,  // luma, then chroma pairs at half resolution
  kThree,       // three planes alike
  kCompressed,
};

struct FormatRow {
  Planes planes;
  uint32_t element_bytes;  // of plane 0
  image_fmt_t brel_inverse;
  image_fmt_t luma;
};

// In the order of image_fmt_t.
// clang-format off
constexpr FormatRow kFormats[] = {
    {Planes::kNone,       0, IMAGE_FMT_NULL,          IMAGE_FMT_NULL},
    {Planes::kSemiPlanar, 1, IMAGE_FMT_NV12_BREL,     IMAGE_FMT_NV12_Y},         // NV12
    {Planes::kLuma,       1, IMAGE_FMT_NV12_Y_BREL,   IMAGE_FMT_NV12_Y},         // NV12_Y
    {Planes::kSingle,     2, IMAGE_FMT_NV12_UV,       IMAGE_FMT_NV12_Y},         // NV12_UV
    {Planes::kSemiPlanar, 1, IMAGE_FMT_NV21_BREL,     IMAGE_FMT_NV21_Y},         // NV21
    {Planes::kLuma,       1, IMAGE_FMT_NV21_Y_BREL,   IMAGE_FMT_NV21_Y},         // NV21_Y
    {Planes::kSingle,     2, IMAGE_FMT_NV21_VU,       IMAGE_FMT_NV21_Y},         // NV21_VU
    {Planes::kCompressed, 0, IMAGE_FMT_NV12,          IMAGE_FMT_NV12_Y_BREL},    // NV12_BREL
    {Planes::kCompressed, 0, IMAGE_FMT_NV12_Y,        IMAGE_FMT_NV12_Y_BREL},    // NV12_Y_BREL
    {Planes::kCompressed, 0, IMAGE_FMT_NV21,          IMAGE_FMT_NV21_Y_BREL},    // NV21_BREL
    {Planes::kCompressed, 0, IMAGE_FMT_NV21_Y,        IMAGE_FMT_NV21_Y_BREL},    // NV21_Y_BREL
    {Planes::kThree,      1, IMAGE_FMT_YUV444_PLANAR, IMAGE_FMT_YUV444_PLANAR},
    {Planes::kSingle,     1, IMAGE_FMT_YUV444_PACKED, IMAGE_FMT_YUV444_PACKED},
    {Planes::kThree,      1, IMAGE_FMT_RGB8_PLANAR,   IMAGE_FMT_RGB8_PLANAR},
    {Planes::kSingle,     1, IMAGE_FMT_RGB888,        IMAGE_FMT_RGB888},
    {Planes::kThree,      1, IMAGE_FMT_BGR8_PLANAR,   IMAGE_FMT_BGR8_PLANAR},
    {Planes::kSingle,     1, IMAGE_FMT_BGR888,        IMAGE_FMT_BGR888},
    {Planes::kSemiPlanar, 2, IMAGE_FMT_P010_BREL,     IMAGE_FMT_P010_Y},         // P010
    {Planes::kLuma,       2, IMAGE_FMT_P010_Y_BREL,   IMAGE_FMT_P010_Y},         // P010_Y
    {Planes::kSingle,     4, IMAGE_FMT_P010_UV,       IMAGE_FMT_P010_UV},        // P010_UV
    {Planes::kCompressed, 0, IMAGE_FMT_P010,          IMAGE_FMT_P010_Y_BREL},    // P010_BREL
    {Planes::kCompressed, 0, IMAGE_FMT_P010_Y,        IMAGE_FMT_P010_Y_BREL},    // P010_Y_BREL
    {Planes::kCompressed, 0, IMAGE_FMT_P010,          IMAGE_FMT_TP10_Y_BREL},    // TP10_BREL
    {Planes::kCompressed, 0, IMAGE_FMT_P010_Y,        IMAGE_FMT_TP10_Y_BREL},    // TP10_Y_BREL
};
// clang-format on
static_assert(std::size(kFormats) == kNumImageFmts);

bool IsEvenSize(uint32_t width, uint32_t height) { return width % 2 == 0 && height % 2 == 0; }

}  // namespace

int32_t image_fmt_get_desc_(image_fmt_t fmt, uint32_t width, uint32_t height, uint32_t stride, uint32_t scanlines,
                            bool chroma_from_height, image_fmt_desc_t* desc) {
  if (desc == nullptr || fmt >= kNumImageFmts) return ZOX_FAILED;
  const FormatRow& format = kFormats[fmt];
  if (format.planes == Planes::kNone) return image_fmt_null_get_desc(desc);
  if (format.planes == Planes::kCompressed) return image_fmt_brel_get_desc_(fmt, width, height, desc);

  const bool needs_even_size = format.planes == Planes::kLuma || format.planes == Planes::kSemiPlanar;
  if (needs_even_size && !IsEvenSize(width, height)) return ZOX_FAILED;
  const image_plane_desc_t first{width, height, format.element_bytes, 1, stride, scanlines};
  if (stride < zox::RowBytes(first) || scanlines < height) return ZOX_FAILED;

  const uint32_t last_scanlines = chroma_from_height ? height : scanlines;
  if (format.planes == Planes::kSemiPlanar) {
    const image_plane_desc_t chroma{width / 2, height / 2, 2 * format.element_bytes, 1, stride, last_scanlines / 2};
    *desc = {fmt, width, height, {first, chroma}, 2};
  } else if (format.planes == Planes::kThree) {
    *desc = {fmt, width, height, {first, first, first}, 3};
    desc->planes[2].scanlines = last_scanlines;
  } else {
    *desc = {fmt, width, height, {first}, 1};
  }
  return ZOX_OK;
}

int32_t image_fmt_get_desc_tp_(image_fmt_t fmt, uint32_t width, uint32_t height, image_fmt_desc_t* desc) {
  if (fmt >= kNumImageFmts) return ZOX_FAILED;
  const uint32_t stride = zox::Saturate(uint64_t{width} * kFormats[fmt].element_bytes);
  return image_fmt_get_desc_(fmt, width, height, stride, height, true, desc);
}

int32_t image_fmt_brel_get_desc_(image_fmt_t fmt, uint32_t width, uint32_t height, image_fmt_desc_t* desc) {
  const std::optional<brel::Format> format = brel::FormatOf(fmt);
  if (desc == nullptr || !format || std::max(width, height) > brel::kMaxExtent) return ZOX_FAILED;
  if (format->has_chroma && !IsEvenSize(width, height)) return ZOX_FAILED;
  const uint64_t size = brel::LayoutOf(*format, width, height).size;
  if (!zox::FitsU32(size)) return ZOX_FAILED;

  const auto bytes = static_cast<uint32_t>(size);
  *desc = {fmt, width, height, {{bytes, 1, 1, 1, bytes, 1}}, 1};
  return ZOX_OK;
}

int32_t image_fmt_null_get_desc(image_fmt_desc_t* desc) {
  if (desc == nullptr) return ZOX_FAILED;
  *desc = {};
  return ZOX_OK;
}

uint32_t image_plane_desc_get_byte_width(const image_plane_desc_t* plane) {
  return plane != nullptr ? zox::Saturate(zox::RowBytes(*plane)) : 0;
}

uint32_t image_fmt_desc_get_total_plane_size(const image_fmt_desc_t* desc) {
  return desc != nullptr ? zox::Saturate(zox::TotalPlaneBytes(*desc)) : 0;
}

image_fmt_t image_fmt_to_brel_inv_(image_fmt_t fmt) { return fmt < kNumImageFmts ? kFormats[fmt].brel_inverse : fmt; }

image_fmt_t image_fmt_to_luma_(image_fmt_t fmt) { return fmt < kNumImageFmts ? kFormats[fmt].luma : fmt; }
