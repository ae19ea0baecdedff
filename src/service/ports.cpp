/*
 * Translates the host's port descriptors into image framework formats, and computes the strides
 * and sizes of a port's planes. One table decides which colour formats have a counterpart.
 * OpenUsecase first rounds a port with CopyPortFormat and then describes it with GetImageFmtDesc,
 * while kolo_get_buffer_attributes chooses between linear and BREL arithmetic. No state is kept
 * between calls.
 */
#include "service/ports.h"

#include <algorithm>

#include "brel_layout.h"
#include "zox/image/plane_sizes.h"
#include "zox/memory/align.h"
#include "zox/os/log.h"

namespace zod::service {
namespace {

struct ColorFormatRow {
  HostColorFormat color_format;
  image_fmt_t fmt;
};

constexpr ColorFormatRow kColorFormats[] = {
    {KOLO_COLOR_NV12, IMAGE_FMT_NV12},           {KOLO_COLOR_NV21, IMAGE_FMT_NV21},
    {KOLO_COLOR_P010, IMAGE_FMT_P010},           {KOLO_COLOR_NV12_BREL, IMAGE_FMT_NV12_BREL},
    {KOLO_COLOR_NV21_BREL, IMAGE_FMT_NV21_BREL}, {KOLO_COLOR_TP10_BREL, IMAGE_FMT_TP10_BREL},
    {KOLO_COLOR_P010_BREL, IMAGE_FMT_P010_BREL},
};

uint32_t BytesPerLinearSample(const HostPortDesc& port) { return port.color_format == KOLO_COLOR_P010 ? 2 : 1; }

// Two planes of equal stride, the second with half the rows. A P010 port of stride 1920 with 1080
// scanlines gives strides of 3840 and sizes of 4147200 and 2073600.
kolo_buffer_attributes LinearAttributes(const HostPortDesc& port) {
  const uint32_t stride = port.stride * BytesPerLinearSample(port);
  // The product is formed in 64 bits, so it cannot wrap before zox::Saturate sees it.
  const auto size_of = [&](uint32_t rows) { return zox::Saturate(uint64_t{stride} * rows); };
  return {.plane_stride = {stride, stride}, .plane_size = {size_of(port.scanlines), size_of(port.scanlines / 2)}};
}

// Needs a fmt that brel::FormatOf knows. The layout follows from width and height; the port's
// stride and scanlines play no part.
kolo_buffer_attributes BrelAttributes(const HostPortDesc& port, image_fmt_t fmt) {
  const brel::Layout layout = brel::LayoutOf(*brel::FormatOf(fmt), port.width, port.height);
  kolo_buffer_attributes attributes{};
  for (int i = 0; i < brel::kNumPlanes; ++i) {
    attributes.plane_stride[i] = layout.planes[i].stride;
    attributes.plane_size[i] = zox::Saturate(layout.planes[i].size);
  }
  return attributes;
}

}  // namespace

std::optional<image_fmt_t> ImageFmtOf(uint32_t color_format) {
  for (const ColorFormatRow& row : kColorFormats) {
    if (row.color_format == color_format) return row.fmt;
  }
  return std::nullopt;
}

HostPortDesc CopyPortFormat(const HostPortDesc& port) {
  const std::optional<image_fmt_t> fmt = ImageFmtOf(port.color_format);
  // An unknown format passes through unchanged; GetImageFmtDesc is where OpenUsecase then refuses
  // it.
  if (!fmt) return port;

  const uint32_t width = zox::AlignUp<uint32_t>(port.width, 2);
  const uint32_t height = zox::AlignUp<uint32_t>(port.height, 2);
  const bool has_room = width * BytesPerLinearSample(port) <= port.stride && height <= port.scanlines;
  HostPortDesc copy = port;
  // Both sizes are rounded or neither: an NV12 port of 1919x1079 with stride 1920 becomes
  // 1920x1080 if it has 1080 scanlines, but stays as it is with 1079. BREL formats are rounded
  // without regard to room.
  if (has_room || image_fmt_is_brel(*fmt)) {
    copy.width = static_cast<uint16_t>(width);
    copy.height = static_cast<uint16_t>(height);
  }
  return copy;
}

int GetImageFmtDesc(const HostPortDesc& port, image_fmt_desc_t& desc) {
  const std::optional<image_fmt_t> fmt = ImageFmtOf(port.color_format);
  if (!fmt) return ZOX_FAIL(ZOX_FAILED, "%s: Unsupported pixel format\n");
  return image_fmt_get_desc_(*fmt, port.width, port.height, port.stride, port.scanlines, false, &desc);
}

}  // namespace zod::service

int32_t kolo_get_buffer_attributes(kolo_buffer_attributes* attributes, HostPortDesc port) {
  using namespace zod::service;
  if (attributes == nullptr) return ZOX_FAIL(ZOX_FAILED, "%s: Null pointer recived\n");
  if (port.color_format <= KOLO_COLOR_P010) {
    *attributes = LinearAttributes(port);
    return ZOX_OK;
  }
  const std::optional<image_fmt_t> fmt = ImageFmtOf(port.color_format);
  if (!fmt) return ZOX_FAILED;
  *attributes = BrelAttributes(port, *fmt);
  return ZOX_OK;
}
