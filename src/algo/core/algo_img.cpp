// The frames of zod_algo_desc.h.
#include "algo/core/algo_desc.h"
#include "algo/core/frame_buf.h"
#include "zod_algo_desc.h"
#include "zox/image.h"
#include "zox/memory/align.h"
#include "zox/os/log.h"

namespace {

// Formats 0 and 1 are accepted, and both are sized as a luma plane plus half as much chroma.
constexpr uint32_t kLastImgFormat = 1;

// `slack` is the room kept for moving the frame to an aligned address; without it the address must be aligned.
int32_t AlgoImgInit(zod_algo_img_t* img, const zod_algo_img_desc_t* desc, uintptr_t address, uint32_t size,
                    uint32_t slack) {
  if (img == nullptr || desc == nullptr || (address == 0 && size != 0)) return ZOX_NULL_ARG;
  if (desc->format > kLastImgFormat) return ZOX_FAIL(ZOX_UNSUPPORTED_FORMAT, "%s: Invalid image format specified");
  const FrameBufDim& dim = desc->dim;
  // The descriptor may have been filled in by hand, so its dimensions are tested here again. One
  // made by zod_algo_get_img_desc passes.
  if (dim.width > dim.stride || dim.height > dim.scanlines) {
    return ZOX_FAIL(ZOX_UNSUPPORTED_FORMAT, "%s: Invalid image resolution");
  }
  // Summed in 64 bits so that a large luma size cannot wrap and pass as small. A stride of 1920
  // and 1088 scanlines give 2088960 + 1044480 = 3133440 bytes, plus the slack.
  const uint64_t required = uint64_t{dim.luma_size} + dim.luma_size / 2 + slack;
  if (size < required) return ZOX_FAIL(ZOX_FAILED, "%s: required size: %d, size: %d\n", required, size);
  const uintptr_t start = zox::AlignUp(address, kFrameAlign);
  // With kFrameAlign of slack the distance is always smaller than the slack, so this refuses only
  // callers that pass 0. Address 1000 would move to 1024, a distance of 24, and is refused without
  // slack.
  if (start - address > slack) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Invalid address %p, address must be aligned to %d\n",
                    reinterpret_cast<void*>(address), kFrameAlign);
  }

  *img = zod_algo_img_t{.desc = *desc, .buf_address = address, .buf_size = size};
  // The result is not looked at because the tests above already cover what FrameBufConfig can
  // refuse. The address and size kept in the record are the caller's, the planes start at the
  // aligned address.
  FrameBufConfig(&img->frame, &img->desc.dim, reinterpret_cast<void*>(start), size - (start - address));
  return ZOX_OK;
}

}  // namespace

// A stride or scanline count of 0 asks for the default. `out` is written only on success.
int32_t zod_algo_get_img_desc(uint32_t format, uint32_t width, uint32_t height, uint32_t stride, uint32_t scanlines,
                              zod_algo_img_desc_t* out) {
  if (out == nullptr) return ZOX_NULL_ARG;
  if (format > kLastImgFormat) return ZOX_FAIL(ZOX_UNSUPPORTED_FORMAT, "%s: Invalid image format specified");
  if ((stride != 0 && stride < width) || (scanlines != 0 && scanlines < height)) {
    return ZOX_FAIL(ZOX_UNSUPPORTED_FORMAT, "%s: Invalid image resolution");
  }
  // A width of 1080 gets a stride of 1152. A stride given by the caller is not rounded, and
  // FrameBufDimSetup refuses it if it is unaligned. The 64-bit rounding keeps a width close to the
  // 32-bit limit from wrapping to 0.
  const uint64_t row_bytes = stride != 0 ? stride : zox::AlignUp(uint64_t{width}, kFrameAlign);
  if (!zox::FitsU32(row_bytes) ||
      FrameBufDimSetup(&out->dim, width, static_cast<uint32_t>(row_bytes), height, scanlines) != 0) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Invalid image parameters specified");
  }
  out->format = format;
  return ZOX_OK;
}

int32_t zod_algo_get_img_desc_from_ext_img_fmt_desc(const image_fmt_desc_t* fmt_desc, zod_algo_img_desc_t* out) {
  if (fmt_desc == nullptr || out == nullptr) return ZOX_NULL_ARG;
  // The two formats differ only in the order of the chroma bytes, which the descriptor does not
  // record, so both become the same 4:2:0 format.
  if (fmt_desc->fmt != IMAGE_FMT_NV12 && fmt_desc->fmt != IMAGE_FMT_NV21) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Failed to translate image format to algo image\n");
  }
  const image_plane_desc_t& luma = fmt_desc->planes[0];
  // Only the luma layout is passed on. The frame's chroma is later placed luma_size bytes after
  // the luma, so the image has to keep it there.
  return zod_algo_get_img_desc(kAlgoImgFormat420, fmt_desc->width, fmt_desc->height, luma.stride, luma.scanlines, out);
}

uint32_t zod_algo_img_desc_get_size(const zod_algo_img_desc_t* desc) {
  if (desc == nullptr) return 0;
  if (desc->format > kLastImgFormat) return ZOX_FAIL(0, "%s: Unsupported image format");
  // Includes the slack that zod_algo_img_init demands, so a buffer of this size is enough at any
  // address. A sum beyond 32 bits gives 0, as null and an unknown format do.
  const uint64_t size = uint64_t{desc->dim.luma_size} + desc->dim.luma_size / 2 + kFrameAlign;
  return zox::FitsU32(size) ? static_cast<uint32_t>(size) : 0;
}

int32_t zod_algo_img_init(zod_algo_img_t* img, const zod_algo_img_desc_t* desc, void* buffer, uint32_t size) {
  return AlgoImgInit(img, desc, reinterpret_cast<uintptr_t>(buffer), size, kFrameAlign);
}

int32_t zod_algo_img_init_from_ext_img(zod_algo_img_t* img, const image_t* image) {
  if (img == nullptr || image == nullptr || image->buf == nullptr) return ZOX_NULL_ARG;
  zod_algo_img_desc_t desc;
  if (const int32_t status = zod_algo_get_img_desc_from_ext_img_fmt_desc(&image->fmt_desc, &desc)) {
    return ZOX_FAIL(status, "%s: Failed to get algo image descriptor from image format descriptor\n");
  }
  // The frame has to lie exactly where the image's pixels are, so there is no slack to move it,
  // and an unaligned image is refused.
  return AlgoImgInit(img, &desc, image->buf->addr, image->buf->size, 0);
}

void zod_algo_img_destroy(zod_algo_img_t* /*img*/) {}

bool zod::algo::ImgDescEq(const zod_algo_img_desc_t& a, const zod_algo_img_desc_t& b, bool strict) {
  const bool same_picture = a.format == b.format && a.dim.width == b.dim.width && a.dim.height == b.dim.height;
  const bool same_layout = a.dim.stride == b.dim.stride && a.dim.scanlines == b.dim.scanlines &&
                           a.dim.block_rows == b.dim.block_rows && a.dim.luma_size == b.dim.luma_size;
  // Two 1080x1080 descriptors with strides of 1152 and 1280 are equal unless `strict` is set.
  return same_picture && (same_layout || !strict);
}
