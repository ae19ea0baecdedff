// The three ways to make one output frame. Each either repeats an input frame, or interpolates (frame_interpolation.h),
// blends the rim around black bars (frame_border.h) and, on the vector route, zeroes the bytes right of the width.
// A failed interpolation does not stop the later steps; its status is the result.
#pragma once

#include <cstdint>

#include "algo/interp/frame_interpolation.h"
#include "algo/runtime/zod_workers.h"
#include "zod_mc_config.h"
#include "zod_mv.h"

namespace zod::algo::interp::impl {

// All that a driver knows about one output. It owns nothing, and is read-only while commands run.
struct InterpCtx {
  uint8_t* scratch;  // of the kernels; the only field that lasts from call to call
  const McConfig* mc_config;
  int32_t t;
  int32_t t_lfb;
  int32_t block_size;
  int32_t num_threads;  // 1, 2 or 4
  MvArrDesc_s mv_backward;
  MvArrDesc_s mv_forward;
  MvArrSetDesc_s blend_map;
  MvArrSetDesc_s fb_map;
  FrameBufDim prev_dim;  // of the next frame, too
  FrameBufDim out_dim;
  FrameBuf prev;
  FrameBuf next;
  FrameBuf out;
  bool left_equiv;
  bool right_equiv;
  black_border_coords_t bb_box;
  black_border_coords_t bb_outer_box;
};

using InterpWorkers = utils::ZodWorkers<InterpCtx>;

// Whatever the thread count: each border band has a worker of its own.
constexpr int kInterpWorkers = 4;

int FrameInterpParallel(InterpWorkers& workers);
int FrameInterpSequential(InterpCtx* ctx);
int FrameInterpSequentialRef(InterpCtx* ctx);

}  // namespace zod::algo::interp::impl
