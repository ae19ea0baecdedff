// What all engine objects share: the checks against the open use case.
#include "zox/pixel_pipe/engine.h"

#include "zox/os/log.h"

namespace zox::pixel_pipe {

// Tests format, then size, then the engine's limits, and reports the first mismatch. It reads
// `usecase`, so that must be filled in beforehand.
Status PixelPipeEngineImpl::CheckImage(const image_t& image, const ImageLimits& limits) const {
  const image_fmt_desc_t& desc = image.fmt_desc;
  const bool compressed = image_fmt_is_brel(desc.fmt);
  const image_fmt_t expected = compressed ? usecase.brel_format() : usecase.linear_format();
  // An image of the luma plane alone is accepted too: an NV12 use case takes NV12 or the luma
  // format derived from it.
  if (desc.fmt != expected && desc.fmt != image_fmt_to_luma_(expected)) {
    return ZOX_FAIL(ZOX_FAILED,
                    compressed ? "%s: Provided brel image format %ld, does not match usecase image format %d\n"
                               : "%s: Provided linear image format %ld, does not match usecase image format %d\n",
                    desc.fmt, expected);
  }
  // Smaller images pass. A 1920x1080 use case takes 1280x720 but refuses 1080x1920, because each
  // side is compared by itself.
  if (desc.width > usecase.width || desc.height > usecase.height) {
    return ZOX_FAIL(ZOX_FAILED,
                    "%s: Provided image resolution %lux%lu exceeds max specified during usecase initialization %dx%d\n",
                    desc.width, desc.height, usecase.width, usecase.height);
  }
  if (!limits.ImageCompatible(image)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Provided image not compatible with the image limits\n");
  }
  return ZOX_OK;
}

// Both values must exist for the plane, otherwise the caller gets nothing and has to stop.
std::optional<PlaneUnits> PixelPipeEngineImpl::UnitsOfPlane(const char* caller, uint32_t plane) const {
  const std::optional<uint32_t> bpp = get_lin_image_bpp(plane);
  if (!bpp) {
    ZOX_LOG(ZOX_LOG_ERROR, "%s: Unable to determine linear image bpp for plane %d\n", caller, plane);
    return std::nullopt;
  }
  const std::optional<uint32_t> shift = get_roi_loc_shift(plane);
  if (!shift) {
    ZOX_LOG(ZOX_LOG_ERROR, "%s: Unable to determine roi location shift for plane %d\n", caller, plane);
    return std::nullopt;
  }
  return PlaneUnits{*bpp, *shift};
}

std::optional<uint32_t> PixelPipeEngineImpl::get_lin_image_bpp(uint32_t plane) const {
  // The table has one entry per plane, so its size is the bound. While it is empty, every plane is
  // refused.
  if (plane >= plane_bpp.size()) return ZOX_FAIL(std::nullopt, "%s: Invalid image plane index %d\n", plane);
  return plane_bpp[plane];
}

std::optional<uint32_t> PixelPipeEngineImpl::get_roi_loc_shift(uint32_t plane) const {
  if (plane >= plane_shift.size()) return ZOX_FAIL(std::nullopt, "%s: Invalid image plane index %d\n", plane);
  return plane_shift[plane];
}

}  // namespace zox::pixel_pipe
