// What both pipelines must decide alike, so that they write the same bytes. Order and ownership are each one's own.
#pragma once

#include "driver/inputs/proc_ops.h"
#include "driver/outputs/output_ops.h"
#include "driver/records.h"

namespace zod::driver::impl {

// What the driver writes, an engine reads next.
constexpr ImageCacheFlushOpts kFlushForEngines{.flush_dst = true};

// The end of the stream counts as an input.
inline int NumInputs(const synchronous::InParams& in) { return in.in_frame != nullptr || in.eos ? 1 : 0; }

// Whether a process call brings what `pipeline` asks for; reports under the name of Process.
int CheckCounts(const synchronous::PipelineIntf& pipeline, const synchronous::InParams& in,
                const synchronous::OutParams& out);

// The engine takes only frames of whole blocks.
bool FintNeedsWholeBlocks();
// The input copy is compressed, and has to be padded for that engine.
bool InputNeedsBrelPadding(const zod_driver_params_t& params, const zod_driver_usecase_params_t& usecase);

zod::ocra::downscaler_alpha::InParams GetDownScaleInParams(const image_t& src);

struct AlgoTopScalingParams {
  AlgoTopProcScalingInParams in;
  AlgoTopProcScalingOutParams out;
};

// What super resolution does along with the interval that ends with input `frame`, given both inputs and both upscaled
// frames. Past the first interval the previous input has been upscaled already; without a session nothing is.
AlgoTopScalingParams GetAlgoTopScalingParams(AlgoTopScalingParams both, uint32_t frame);

// `interp.frame_num` counts the intervals in a row before this one whose motion has been worked out.
AlgoTopProcInParams GetAlgoTopProcInParams(const InterpInParams& interp, const zod_driver_mbi_in_params_t& mbi,
                                           const QuantInterpPoints& points, const AlgoTopProcScalingInParams& scaling,
                                           Mvr* mvr);

}  // namespace zod::driver::impl
