/*
 * Validates metadata buffers and frames before a run and packs a frame's layout into a JorvFrame.
 * The fields of that entry are narrow, so EngineAccepts must have passed an image before
 * FrameEntry casts its stride and extra rows to 16 bits.
 */
#include "engine/jorv/run_buffers.h"

#include "zox/memory/align.h"
#include "zox/os/log.h"
#include "zox/types.h"

namespace zod::hw {
namespace {

constexpr uint32_t kMetaAddrAlign = 128;
constexpr uint32_t kMetaStrideAlign = 32;

uint32_t StrideInSamples(const image_plane_desc_t& luma) { return luma.stride / luma.bpp_num; }

bool LayoutFitsBlock(const image_fmt_desc_t& desc) {
  // For these formats FrameEntry leaves stride and extra rows at 0, so nothing has to fit.
  if (image_fmt_is_brel(desc.fmt)) return true;
  const image_plane_desc_t& luma = desc.planes[0];
  // The test for 0 comes first because StrideInSamples divides by bpp_num.
  return luma.bpp_num != 0 && StrideInSamples(luma) <= UINT16_MAX && luma.scanlines - luma.height <= UINT16_MAX;
}

// Takes the caller's name, since the message should show the check that was asked for and not this
// helper.
int32_t Refuse(const char* caller, const char* reason) {
  ZOX_LOG(ZOX_LOG_ERROR, "%s: %s\n", caller, reason);
  return ZOX_FAILED;
}

}  // namespace

int32_t CheckMetaDataBuf(const MetaBuf& buf, uint64_t row_bytes, uint32_t rows, uint32_t size_align) {
  if (buf.addr == 0) return ZOX_FAIL(ZOX_FAILED, "%s: Null metadata buffer\n");
  if (!zox::IsAligned(buf.addr, kMetaAddrAlign) || !zox::IsAligned(buf.stride, kMetaStrideAlign)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Unaligned metadata buffer parameters\n");
  }
  // The engines take only 16 bits of a stride.
  if (buf.stride < row_bytes || buf.stride > UINT16_MAX) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Invalid metadata buffer stride\n");
  }
  // Computed in 64 bits so the product cannot wrap. A stride of 416 with 135 rows gives 56160
  // bytes, which a size_align of 256 raises to 56320; the default of 1 adds nothing.
  if (zox::AlignUp(uint64_t{buf.stride} * rows, size_align) > buf.size) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Invalid metadata buffer size\n");
  }
  return ZOX_OK;
}

int32_t CheckImagesAlike(const char* caller, const image_t& prev, const image_t& next) {
  if (prev.fmt_desc.width != next.fmt_desc.width) return Refuse(caller, "Image widths mismatch");
  if (prev.fmt_desc.height != next.fmt_desc.height) return Refuse(caller, "Image heights mismatch");
  if (prev.fmt_desc.fmt != next.fmt_desc.fmt) return Refuse(caller, "Image formats mismatch");
  return ZOX_OK;
}

bool EngineAccepts(const ImageLimits& limits, const image_t& image) {
  return limits.ImageCompatible(image) && LayoutFitsBlock(image.fmt_desc);
}

int32_t CheckImagesAccepted(const char* caller, const ImageLimits& limits, const image_t& prev, const image_t& next) {
  if (!EngineAccepts(limits, prev))
    return Refuse(caller, "Provided previous frame not compatible with the image limits");
  if (!EngineAccepts(limits, next)) return Refuse(caller, "Provided next frame not compatible with the image limits");
  return ZOX_OK;
}

JorvFrame FrameEntry(const image_t& image) {
  JorvFrame entry = {static_cast<uint32_t>(PlanesAddr(image)), PlanesSize(image), 0, 0};
  if (!image_fmt_is_brel(image.fmt_desc.fmt)) {
    const image_plane_desc_t& luma = image.fmt_desc.planes[0];
    // The entry counts samples, not bytes: 4096 bytes at a bpp_num of 2 become 2048.
    entry.stride = static_cast<uint16_t>(StrideInSamples(luma));
    entry.extra_rows = static_cast<uint16_t>(luma.scanlines - luma.height);
  }
  return entry;
}

}  // namespace zod::hw
