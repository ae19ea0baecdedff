// What the configuration works from: the frames of a verified use case and the limits of every module, and the rules
// that make of them the layout of each driver image. Only the files of the configuration include this.
#pragma once

#include "driver/config/config.h"
#include "super_res.h"

namespace zod::driver::impl {

using FrameDesc = super_res_frame_desc_t;  // {fmt, width, height}

// A compressed format is its own BREL form.
image_fmt_t BrelForm(image_fmt_t fmt);
inline FrameDesc image_fmt_to_linear(FrameDesc frame) {
  return {image_fmt_to_linear(frame.fmt), frame.width, frame.height};
}

// A module that is absent accepts everything.
struct ModulesLimits {
  ImageLimits downscaler;
  ImageLimits breldma_app;
  ImageLimits optical_flow;
  ImageLimits algo_top;
  ImageLimits fint;
  ImageLimits super_res;
  ImageLimits mvr;
};

struct ConfigurationContext {
  // Fails, with the rule's message, for a use case that cannot be served.
  int Init(const zod_driver_params_t& driver_params, const zod_driver_usecase_params_t& driver_usecase,
           bool is_flexible);

  // Super resolution takes part, or must be provided for.
  bool SuperResEnabled() const { return (scaling || flexible) && !usecase.scale_mode_disable; }

  zod_driver_params_t params{};
  zod_driver_usecase_params_t usecase{};  // as EffectiveUsecase gives it
  bool flexible = false;
  FrameDesc in_frame{};
  FrameDesc out_frame{};
  FrameDesc proc_frame{};  // what the motion stages work on
  // The same, NV12 in place of a 10-bit format.
  FrameDesc in_frame_8bit{};
  FrameDesc out_frame_8bit{};
  FrameDesc proc_frame_8bit{};
  bool half_res = false;
  bool is_10bit = false;
  bool scaling = false;
  ModulesLimits limits;
};

bool InternalDownscaleEnabled(const ConfigurationContext& ctx);

// The layout that takes more memory; `first` when they take the same.
inline image_fmt_desc_t Larger(const image_fmt_desc_t& first, const image_fmt_desc_t& second) {
  return image_fmt_desc_get_total_plane_size(&second) > image_fmt_desc_get_total_plane_size(&first) ? second : first;
}

// Which other frames a layout must have room for. Without `variants`, none.
struct ResolveOpts {
  bool variants = false;
  bool swap = true;            // the frame turned on its side
  bool square = false;         // a square of its longer side
  bool linear_variant = true;  // its linear form
};

// The layout that `limits` demand of `frame`, or of its largest variant.
int ResolveImageFmtDesc(const ImageLimits& limits, ResolveOpts opts, const FrameDesc& frame, image_fmt_desc_t& out);

// The layout of an input's copy, and of its decoded or downscaled form, that suits every module that reads it.
// `worst`: suit every module that might, for every shape of frame.
int GetInCopyImageFmtDesc(const ConfigurationContext& ctx, const FrameDesc& frame, bool worst, image_fmt_desc_t& out);
int GetInLinearImageFmtDesc(const ConfigurationContext& ctx, const FrameDesc& frame, bool worst, image_fmt_desc_t& out);

// In config_data.cpp.
int GetInCopyImageBatchConfig(const ConfigurationContext& ctx, bool worst, ImageBatch::Desc& out);
int GetInLinearImageBatchConfig(const ConfigurationContext& ctx, bool worst, ImageBatch::Desc& out);
OpticalFlowMbi::Desc GetOpticalFlowMbiDesc(const ConfigurationContext& ctx);

// In config_modules.cpp.
int GetAlgoTopUsecaseParams(const ConfigurationContext& ctx, zod_algo_top_usecase_params_t& out);

}  // namespace zod::driver::impl
