// The sizes that the optical flow works at, and the KOVA configuration that follows from them.
#pragma once

#include <cstdint>
#include <utility>

#include "engine/ocra/kova_config.h"
#include "engine/ocra/optical_flow.h"

namespace zod::optical_flow_ocra::impl {

// For luma-only and BREL frames, and so for the downscaled ones too.
inline constexpr ImageLimits kFlowLimits = {.min_width = kKovaFlowMinSize,
                                            .min_height = kKovaFlowMinSize,
                                            .max_width = 2304,
                                            .max_height = 2304,
                                            .max_area = 2304 * 1296,
                                            .width_align = 8,
                                            .height_align = 8,
                                            .stride_align = 128,
                                            .scanline_align = 32,
                                            .addr_align = 4096};

struct Size {
  uint32_t width;
  uint32_t height;
};

// What the scaler writes, and the slightly larger view through which the optical flow reads it.
Size DownscaledSize(const image_fmt_desc_t& frame, uint32_t factor);
Size FlowImageSize(const image_fmt_desc_t& frame, uint32_t factor);

// {status, the layout of a downscaled luma image}
std::pair<int32_t, image_fmt_desc_t> GetOFImageFmtDesc(Size size);

// A linear frame is declared as its luma alone, which is all that the scaler reads.
constexpr kovaColorFormat WithoutLinearChroma(kovaColorFormat color) {
  return color == KOVA_COLOR_NV12 ? KOVA_COLOR_LUMA : color;
}

// The lists for one scaler and one optical flow, and the values that they point to. The library copies
// a list when an instance is initialised, so one object serves both resolutions in turn.
class UsecaseConfigMgr {
 public:
  int32_t Init();
  int32_t SetUsecaseParams(const UsecaseParams& params, uint32_t factor);
  const kovaConfigList* scaler_list() const { return scaler_.get(); }
  const kovaConfigList* flow_list() const { return flow_.get(); }

 private:
  enum class FlowKey {
    kActualFps,
    kOperationalFps,
    kRefImageInfo,
    kCurImageInfo,
    kAmFilter,
    kConfidenceOutput,
    kSlicOutput,
    kMvPackFormat,
    kDirection,
    kCount,
  };

  void SetScalerValues(const UsecaseParams& params, uint32_t factor);
  void SetFlowValues(const UsecaseParams& params);

  ocra::utils::ConfigList<ocra::utils::ScalerKey> scaler_;
  ocra::utils::ConfigList<FlowKey> flow_;
  kovaColorFormat src_format_ = KOVA_COLOR_LUMA;
  _kovaImageInfo flow_image_ = {};
  uint8_t both_directions_ = 1;
};

}  // namespace zod::optical_flow_ocra::impl
