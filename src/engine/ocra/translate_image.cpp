#include "engine/ocra/translate_image.h"

#include "engine/engine_image.h"
#include "zox/os/log.h"
#include "zox/types.h"

namespace zod::ocra::utils {
namespace {

static_assert(kMaxImagePlanes == kKovaMaxPlanes);

constexpr struct {
  image_fmt_t fmt;
  kovaColorFormat color;
} kColorFormats[] = {
    {IMAGE_FMT_NV12, KOVA_COLOR_NV12},
    {IMAGE_FMT_NV12_BREL, KOVA_COLOR_BREL_NV12},
    {IMAGE_FMT_NV12_Y, KOVA_COLOR_LUMA},
    {IMAGE_FMT_NV21_Y, KOVA_COLOR_LUMA},
    {IMAGE_FMT_NV12_Y_BREL, KOVA_COLOR_BREL_LUMA},
    {IMAGE_FMT_NV21_Y_BREL, KOVA_COLOR_BREL_LUMA},
};

}  // namespace

int32_t TranslateImageFmt(image_fmt_t fmt, kovaColorFormat& color, const TranslateImageOpts& opts) {
  if (opts.nv21_as_nv12 && fmt == IMAGE_FMT_NV21) fmt = IMAGE_FMT_NV12;
  if (opts.nv21_as_nv12 && fmt == IMAGE_FMT_NV21_BREL) fmt = IMAGE_FMT_NV12_BREL;
  for (const auto& row : kColorFormats) {
    if (row.fmt == fmt) {
      color = row.color;
      return ZOX_OK;
    }
  }
  return ZOX_FAIL(ZOX_FAILED, "%s: Failed to translate image format %d to KOVA format\n", fmt);
}

int32_t TranslateImageFmtDesc(const image_fmt_desc_t& desc, _kovaImageInfo& info, const TranslateImageOpts& opts) {
  kovaColorFormat color;
  if (const int32_t status = TranslateImageFmt(desc.fmt, color, opts)) return status;
  const uint32_t total_size = image_fmt_desc_get_total_plane_size(&desc);
  info = {.format = color, .width = desc.width, .height = desc.height};

  if (image_fmt_is_brel(desc.fmt)) {
    if (const int32_t ret = kovaQueryImageInfo(color, desc.width, desc.height, &info)) {
      return ZOX_FAIL(ZOX_FAILED, "%s: Failed to get Brel image info, ret: %d\n", ret);
    }
    if (info.total_size > total_size) {
      return ZOX_FAIL(ZOX_FAILED, "%s: Detected internal inconsistency between given image and kova image info\n");
    }
    return ZOX_OK;
  }

  info.num_planes = desc.num_planes;
  info.total_size = total_size;
  for (uint32_t i = 0; i < desc.num_planes && i < kKovaMaxPlanes; ++i) {
    info.stride[i] = desc.planes[i].stride;
    info.plane_size[i] = desc.planes[i].stride * desc.planes[i].scanlines;
  }
  return ZOX_OK;
}

int32_t TranslateImage(const image_t& image, _kovaImage& record, const BufQueue& bufs, const TranslateImageOpts& opts) {
  if (const int32_t status = TranslateImageFmtDesc(image.fmt_desc, record.info, opts)) {
    return ZOX_FAIL(status, "%s: Failed to translate source format descriptor\n");
  }
  const SessionBuf* buf = bufs.Find(PlanesAddr(image), PlanesSize(image));
  if (buf == nullptr) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Failed to find registered buffer corresponding to the given image\n");
  }
  record.buffer = buf->native_handle();
  return ZOX_OK;
}

}  // namespace zod::ocra::utils
