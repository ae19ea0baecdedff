/*
 * Works out the image sizes of one level from the full frame and the downscale factor, and fills
 * the two configuration lists from them. Init has to succeed first, because it queries the
 * library's indices for the named entries; SetUsecaseParams then writes the values, and may run
 * again for another factor. Several entries point into the object itself, so it must stay at its
 * address while a list is read.
 */
#include "engine/ocra/optical_flow_config.h"

#include <algorithm>

#include "engine/ocra/translate_image.h"
#include "zox/memory/align.h"
#include "zox/os/log.h"
#include "zox/types.h"

namespace zod::optical_flow_ocra::impl {
namespace {

using ocra::utils::kIgnoreChromaOrder;
using ocra::utils::ScalerKey;

constexpr uint32_t kFlowWidthAlign = 4;
constexpr uint32_t kFlowHeightAlign = 8;

// These two mean something to the library alone.
constexpr uint32_t kAmFilterConfig[5] = {128, 2, 1, 0, 0};
constexpr uint8_t kMvPackFormat = 1;

}  // namespace

// Integer division drops the remainder: a width of 1366 at factor 4 gives 341.
Size DownscaledSize(const image_fmt_desc_t& frame, uint32_t factor) {
  return {frame.width / factor, frame.height / factor};
}

// The result is never smaller than DownscaledSize, so the view covers all that the scaler writes.
// At factor 4, 1920x1080 is 480x270 there and, unless the minimum size is larger, 480x272 here.
Size FlowImageSize(const image_fmt_desc_t& frame, uint32_t factor) {
  const Size size = DownscaledSize(frame, factor);
  return {std::max(zox::AlignUp(size.width, kFlowWidthAlign), kKovaFlowMinSize),
          std::max(zox::AlignUp(size.height, kFlowHeightAlign), kKovaFlowMinSize)};
}

// The descriptor is returned on failure too, so callers must check the status before they use it.
std::pair<int32_t, image_fmt_desc_t> GetOFImageFmtDesc(Size size) {
  image_fmt_desc_t desc = {};
  if (kFlowLimits.GetAlignedImageFmtDesc(IMAGE_FMT_NV12_Y, size.width, size.height, desc)) {
    return {ZOX_FAIL(ZOX_FAILED, "%s: Failed to get image descriptor\n"), desc};
  }
  return {ZOX_OK, desc};
}

int32_t UsecaseConfigMgr::Init() {
  // The names stand in the order of FlowKey's enumerators, nine of each before kCount; a change to
  // one list needs the same change to the other.
  static constexpr ocra::utils::ConfigList<FlowKey>::Names kFlowConfigNames = {
      "ICONFIG_ACTUAL_FPS",         "ICONFIG_OPERATIONAL_FPS",  "ICONFIG_REF_IMAGE_INFO",
      "ICONFIG_CUR_IMAGE_INFO",     "ICONFIG_AM_FILTER_CONFIG", "ICONFIG_CONF_OUTPUT_ENABLE",
      "ICONFIG_SLIC_OUTPUT_ENABLE", "ICONFIG_MV_PACK_FORMAT",   "ICONFIG_OF_DIRECTION",
  };
  if (const int32_t ret = scaler_.Query(kovaScaledownQueryConfigIndices, ocra::utils::kScalerConfigNames)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Failed to query KOVA scaler configuration indices, ret: %d\n", ret);
  }
  if (const int32_t ret = flow_.Query(kovaOFQueryConfigIndices, kFlowConfigNames)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Failed to query KOVA optical flow configuration indices, ret: %d\n", ret);
  }
  return ZOX_OK;
}

int32_t UsecaseConfigMgr::SetUsecaseParams(const UsecaseParams& params, uint32_t factor) {
  const auto [status, flow_desc] = GetOFImageFmtDesc(FlowImageSize(params.fmt_desc, factor));
  if (status != ZOX_OK) return ZOX_FAIL(status, "%s: Failed to get optical flow image descriptor\n");
  if (ocra::utils::TranslateImageFmtDesc(flow_desc, flow_image_, kIgnoreChromaOrder)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Failed to translate image info\n");
  }
  if (ocra::utils::TranslateImageFmt(params.fmt_desc.fmt, src_format_, kIgnoreChromaOrder)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Failed to translate image format\n");
  }
  // TranslateFrame reduces each submitted frame in the same way, so the format declared here
  // agrees with the one in the records.
  src_format_ = WithoutLinearChroma(src_format_);
  SetScalerValues(params, factor);
  SetFlowValues(params);
  return ZOX_OK;
}

void UsecaseConfigMgr::SetScalerValues(const UsecaseParams& params, uint32_t factor) {
  const Size downscaled = DownscaledSize(params.fmt_desc, factor);
  scaler_[ScalerKey::kActualFps].number = params.actual_fps;
  scaler_[ScalerKey::kOperationalFps].number = params.operational_fps;
  scaler_[ScalerKey::kMaxSrcWidth].number = params.fmt_desc.width;
  scaler_[ScalerKey::kMaxSrcHeight].number = params.fmt_desc.height;
  // The minimum is the scaler's own output size, not the rounded flow view: 270 rows rather than
  // 272 in the example of FlowImageSize.
  scaler_[ScalerKey::kMinDstWidth].number = downscaled.width;
  scaler_[ScalerKey::kMinDstHeight].number = downscaled.height;
  scaler_[ScalerKey::kSrcFormat].pointer = &src_format_;
  scaler_[ScalerKey::kDstFormat].pointer = &flow_image_.format;
}

void UsecaseConfigMgr::SetFlowValues(const UsecaseParams& params) {
  // Backward motion alone also gives 0, because Level::Submit then swaps the frames and asks for a
  // single direction.
  both_directions_ = params.direction == Direction::kBoth;
  flow_[FlowKey::kActualFps].number = params.actual_fps;
  flow_[FlowKey::kOperationalFps].number = params.operational_fps;
  flow_[FlowKey::kRefImageInfo].pointer = &flow_image_;
  flow_[FlowKey::kCurImageInfo].pointer = &flow_image_;
  flow_[FlowKey::kAmFilter].pointer = kAmFilterConfig;
  flow_[FlowKey::kConfidenceOutput].byte = 0;
  flow_[FlowKey::kSlicOutput].byte = 0;
  flow_[FlowKey::kMvPackFormat].pointer = &kMvPackFormat;
  flow_[FlowKey::kDirection].pointer = &both_directions_;
}

}  // namespace zod::optical_flow_ocra::impl
