// The steps that bring a new input into the forms the engines need: copied or decoded, padded, downscaled, and paired
// with motion metadata. A pipeline decides which of them run.
//
// They keep no state and allocate nothing. After a failure the destination may be partly written.
#pragma once

#include "driver/data/data.h"
#include "driver/modules.h"
#include "driver/records.h"

namespace zod::driver::impl {

// For a copy: clean and invalidate the source's data cache before it, the destination's after it.
// A BREL transfer reads `flush_src` only, and always cleans its destination.
struct ImageCacheFlushOpts {
  bool flush_src = false;
  bool flush_dst = false;
};

// Copies the planes of a frame into another of the same format.
int CopySrcToDst(const image_t& src, image_t& dst, const ImageCacheFlushOpts& opts);
// Copies, decodes or encodes, whichever the two formats ask for. Only a copy works without `app`.
int TranslateImage(const image_t& src, image_t& dst, BreldmaApp* app, const ImageCacheFlushOpts& opts);
// The same for the luma alone.
int TranslateDownScaleImage(const image_t* src, image_t* dst, BreldmaApp* app, const ImageCacheFlushOpts& opts);

// The engines and the algorithm see frames rounded up to whole blocks, and motion draws what lies in that rim into the
// picture. These two fill it with the frame's last pixels. PadLinearImage leaves a compressed frame alone.
void PadLinearImage(image_t& frame, int block_size);
int PadBrelImage(BreldmaApp& app, image_t& frame, bool align16);

// Downscales the luma.
int RunDownScaleOcra(DownScaler& downscaler, zod::ocra::downscaler_alpha::InParams in,
                     zod::ocra::downscaler_alpha::OutParams out);

// An element's four fields: for the algorithm to read, and for the optical flow to write.
zod_driver_mbi_in_params_t GetMbiInParams(const OpticalFlowMbi& element);
zod::optical_flow_ocra::OutParams GetOpticalFlowOcraOutParams(OpticalFlowMbi& element);

// Copies the host's metadata: the directions that `mv_dir` names, with `low_res` in both resolutions.
int TranslateMbi(const zod_driver_mbi_in_params_t& src, uint32_t mv_dir, bool low_res, OpticalFlowMbi& dst);
// With `align8` the flow sees the frames rounded up to whole blocks.
int RunOpticalFlowOcra(OpticalFlow& optical_flow, zod::optical_flow_ocra::InParams in,
                       zod::optical_flow_ocra::OutParams out, bool align8);

void CopyMcConfig(const McConfig& src, McConfig& dst);

}  // namespace zod::driver::impl
