#include "zox/brel/checks.h"

#include <algorithm>
#include <iterator>

#include "brel_layout.h"
#include "zox/memory/align.h"
#include "zox/os/log.h"

namespace zox::breldma_app {
namespace {

constexpr FmtDesc kPlainPairs[] = {
    {IMAGE_FMT_NV12, IMAGE_FMT_NV12_BREL}, {IMAGE_FMT_NV12_Y, IMAGE_FMT_NV12_Y_BREL},
    {IMAGE_FMT_NV21, IMAGE_FMT_NV21_BREL}, {IMAGE_FMT_NV21_Y, IMAGE_FMT_NV21_Y_BREL},
    {IMAGE_FMT_P010, IMAGE_FMT_P010_BREL}, {IMAGE_FMT_P010_Y, IMAGE_FMT_P010_Y_BREL},
    {IMAGE_FMT_P010, IMAGE_FMT_TP10_BREL}, {IMAGE_FMT_P010_Y, IMAGE_FMT_TP10_Y_BREL},
};

constexpr FmtDesc kCrossDepthPairs[] = {
    {IMAGE_FMT_NV12, IMAGE_FMT_P010_BREL},
    {IMAGE_FMT_NV12_Y, IMAGE_FMT_P010_Y_BREL},
    {IMAGE_FMT_NV12, IMAGE_FMT_TP10_BREL},
    {IMAGE_FMT_NV12_Y, IMAGE_FMT_TP10_Y_BREL},
};

constexpr uint32_t kMaxSize = 4096;

template <typename Pairs>
bool Contains(const Pairs& pairs, FmtDesc fmt) {
  return std::find(std::begin(pairs), std::end(pairs), fmt) != std::end(pairs);
}

// The 8-bit format that may stand in for a 10-bit one; any other comes back unchanged.
image_fmt_t EightBitFormOf(image_fmt_t fmt) {
  return fmt == IMAGE_FMT_P010 ? IMAGE_FMT_NV12 : fmt == IMAGE_FMT_P010_Y ? IMAGE_FMT_NV12_Y : fmt;
}

bool IsSameOrLumaOf(image_fmt_t fmt, image_fmt_t whole) { return fmt == whole || fmt == image_fmt_to_luma_(whole); }

bool Exceeds(const image_fmt_desc_t& desc, const UsecaseParams& usecase) {
  return desc.width > usecase.width || desc.height > usecase.height;
}

Status CheckImageLin(const UsecaseParams& usecase, const ImageLimits& limits, const image_t& image) {
  const image_fmt_desc_t& desc = image.fmt_desc;
  const image_fmt_t expected = usecase.fmt.linear();
  if (!IsSameOrLumaOf(desc.fmt, expected) && !IsSameOrLumaOf(desc.fmt, EightBitFormOf(expected))) {
    return ZOX_FAIL(ZOX_FAILED,
                    "%s: Provided linear image format %ld is not consistent with the usecase image format %d\n",
                    desc.fmt, expected);
  }
  if (Exceeds(desc, usecase)) {
    return ZOX_FAIL(
        ZOX_FAILED,
        "%s: Provided linear image resolution %lux%lu exceeds max specified during usecase initialization %lux%lu\n",
        desc.width, desc.height, usecase.width, usecase.height);
  }
  if (!limits.ImageCompatible(image)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Provided linear image not compatible with the image limits\n");
  }
  return ZOX_OK;
}

Status CheckImageBrel(const UsecaseParams& usecase, const ImageLimits& limits, const image_t& image) {
  const image_fmt_desc_t& desc = image.fmt_desc;
  if (!IsSameOrLumaOf(desc.fmt, usecase.fmt.brel())) {
    return ZOX_FAIL(ZOX_FAILED,
                    "%s: Provided BREL image format %ld is not consistent with  the usecase image format %d\n",
                    desc.fmt, usecase.fmt.brel());
  }
  if (Exceeds(desc, usecase)) {
    return ZOX_FAIL(
        ZOX_FAILED,
        "%s: Provided BREL image resolution %lux%lu exceeds max specified during usecase initialization %lux%lu\n",
        desc.width, desc.height, usecase.width, usecase.height);
  }
  if (!limits.ImageCompatible(image)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Provided BREL image not compatible with the image limits\n");
  }
  return ZOX_OK;
}

Status CheckImagesBrelLinConsistent(const image_fmt_desc_t& brel, const image_fmt_desc_t& linear) {
  if (brel.width == linear.width && brel.height == linear.height) return ZOX_OK;
  return ZOX_FAIL(ZOX_FAILED,
                  "%s: Provided BREL image resolution %lux%lu mismatches aligned linear image resolution %lux%lu\n",
                  brel.width, brel.height, linear.width, linear.height);
}

}  // namespace

bool IsSupportedPair(FmtDesc fmt) { return Contains(kPlainPairs, fmt) || IsCrossDepthPair(fmt); }

bool IsCrossDepthPair(FmtDesc fmt) { return Contains(kCrossDepthPairs, fmt); }

std::pair<Status, ImageLimits> GetImageLimitsImpl(FmtDesc fmt, bool relaxed_dims) {
  ImageLimits limits;
  if (!IsSupportedPair(fmt)) return {ZOX_FAIL(ZOX_FAILED, "%s: Unsupported format\n"), limits};

  const brel::Tile tile = brel::TileOf(brel::FormatOf(fmt.brel())->coding);
  const uint32_t sample_bytes = IsSameOrLumaOf(fmt.linear(), IMAGE_FMT_P010) ? 2 : 1;
  limits.min_width = tile.width;
  limits.min_height = 2 * tile.height;  // one tile of chroma
  limits.max_width = limits.max_height = kMaxSize;
  limits.addr_align = brel::kPlaneAlign;
  if (relaxed_dims) {
    limits.width_align = limits.height_align = 2;
    limits.stride_align = tile.width * sample_bytes;
    limits.scanline_align = tile.height;
  } else {
    limits.width_align = tile.width;
    limits.height_align = tile.height;
    limits.stride_align = 2 * sample_bytes;
  }
  return {ZOX_OK, limits};
}

Status CheckUsecaseParams(const UsecaseParams& usecase, const ImageLimits& limits) {
  if (!IsSupportedPair(usecase.fmt)) return ZOX_FAIL(ZOX_FAILED, "%s: Unsupported image format used\n");
  if (!limits.ImageResCompatible(usecase.width, usecase.height)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Provided resolution %lux%lu not compatible with the image format limits\n",
                    usecase.width, usecase.height);
  }
  return ZOX_OK;
}

Status CheckWorstUsecaseParams(const UsecaseParams& worst, const UsecaseParams& requested) {
  const auto [limits_status, limits] = GetImageLimitsImpl(worst.fmt, worst.relaxed_dims);
  if (limits_status != ZOX_OK) return ZOX_FAIL(limits_status, "%s: Failed to get image limits for the worst usecase\n");
  if (const Status status = CheckUsecaseParams(worst, limits)) return ZOX_FAIL(status, "%s: Invalid worst usecase\n");
  if (requested.width > worst.width || requested.height > worst.height) {
    return ZOX_FAIL(ZOX_FAILED,
                    "%s: Requested usecase resolution is larger than what is specified in the worst usecase\n");
  }
  return ZOX_OK;
}

Status CheckImages(const UsecaseParams& usecase, const image_t& linear, const image_t& brel) {
  const auto [limits_status, limits] =
      GetImageLimitsImpl({linear.fmt_desc.fmt, brel.fmt_desc.fmt}, usecase.relaxed_dims);
  if (limits_status != ZOX_OK) return ZOX_FAIL(limits_status, "%s: Failed to get image limits\n");
  if (const Status status = CheckImageLin(usecase, limits, linear)) {
    return ZOX_FAIL(status, "%s: Invalid linear image\n");
  }
  if (const Status status = CheckImageBrel(usecase, limits, brel)) return ZOX_FAIL(status, "%s: Invalid BREL image\n");
  if (const Status status = CheckImagesBrelLinConsistent(brel.fmt_desc, linear.fmt_desc)) {
    return ZOX_FAIL(status, "%s: Inconsistent BREL and linear images\n");
  }
  return ZOX_OK;
}

Status CheckPadParams(const UsecaseParams& usecase, const image_t& brel, const PaddingParams& padding) {
  if (!IsPowerOfTwo(padding.height_alignment)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Specified padding height alignment %lu is not a power of 2\n",
                    padding.height_alignment);
  }
  const image_fmt_t fmt = brel.fmt_desc.fmt;
  if (!image_fmt_is_brel(fmt)) return ZOX_FAIL(ZOX_FAILED, "%s: Only BREL images may be padded\n");
  const image_fmt_t inverse = image_fmt_to_brel_inv_(fmt);
  if (inverse != usecase.fmt.linear()) {
    return ZOX_FAIL(
        ZOX_FAILED,
        "%s: The linear format specified in the usecase %d must exactly match the BREL inverse format %lu\n",
        usecase.fmt.linear(), inverse);
  }
  if (fmt == image_fmt_to_luma_(fmt)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Only full color formats may currently be padded\n");
  }
  const auto [limits_status, limits] = GetImageLimitsImpl({inverse, fmt}, usecase.relaxed_dims);
  if (limits_status != ZOX_OK) return ZOX_FAIL(limits_status, "%s: Failed to get image limits\n");
  if (const Status status = CheckImageBrel(usecase, limits, brel)) return ZOX_FAIL(status, "%s: Invalid BREL image\n");
  return ZOX_OK;
}

}  // namespace zox::breldma_app
