#include "driver/data/frame_view.h"

#include "zox/memory/align.h"
#include "zox/os/log.h"
#include "zox/types.h"

namespace zod::driver::impl {
namespace {

// Another format or size in the memory layout of `desc`.
int Reshape(const image_fmt_desc_t& desc, image_fmt_t fmt, uint32_t width, uint32_t height, image_fmt_desc_t& out) {
  const image_plane_desc_t& luma = desc.planes[0];
  return image_fmt_get_desc_(fmt, width, height, luma.stride, luma.scanlines, /*chroma_from_height=*/false, &out);
}

int InitView(const image_t& frame, const image_fmt_desc_t& desc, FrameView& view) {
  const int status = view.emplace(desc, *frame.buf).init_status;
  if (status != ZOX_OK) view.reset();
  return status;
}

}  // namespace

int GetResAlignedImageFmtDesc(const image_fmt_desc_t& desc, int width_align, int height_align, image_fmt_desc_t& out) {
  const auto align = [](uint32_t size, int unit) { return unit == 0 ? 0 : zox::AlignUp(size, unit); };
  return Reshape(desc, desc.fmt, align(desc.width, width_align), align(desc.height, height_align), out);
}

int InitResAlignedImage(const image_t* frame, int w_align, int h_align, FrameView& view) {
  view.reset();
  if (frame == nullptr) return ZOX_OK;
  image_fmt_desc_t desc;
  if (const int status = GetResAlignedImageFmtDesc(frame->fmt_desc, w_align, h_align, desc)) {
    return ZOX_FAIL(status, "%s: Failed to get aligned image format descriptor\n");
  }
  if (const int status = InitView(*frame, desc, view)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Failed to initialize aligned image, ret: %d\n", status);
  }
  return ZOX_OK;
}

int InitLumaImg(const image_t& frame, FrameView& view) {
  const image_fmt_desc_t& whole = frame.fmt_desc;
  image_fmt_desc_t desc;
  if (const int status = Reshape(whole, image_fmt_to_luma_(whole.fmt), whole.width, whole.height, desc)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Failed to initialize luma format descriptor, ret: %d\n", status);
  }
  if (const int status = InitView(frame, desc, view)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Failed to initialize luma image, ret: %d\n", status);
  }
  return ZOX_OK;
}

}  // namespace zod::driver::impl
