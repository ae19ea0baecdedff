// The front of the interpolation kernels: from the algorithm's records to the pixels of one output frame.
//
//   FrameInterpolation_SetupArgs(&args, n, &scratch);        // for each frame; n is 1, 2 or 4
//   FrameInterpolation(&params, &args.common, index);        // once for each index below n, in any order or at once
//   FrameInterpolation_Ref(&params, &args, 0);               // or the reference path, on one thread
//
// Both routes run the arithmetic of interpolate_rows.h and write nothing outside the frame's width and height.
// The functions return ZOX_OK or ZOX_FAILED; one that fails has written no pixel.
#pragma once

#include <cstdint>

#include "algo/interp/interpolate_rows.h"
#include "zod_mc_config.h"
#include "zod_mv.h"
#include "zox/types.h"

struct FrameInterpolationParams {
  int32_t t;      // the output's phase, 0 (previous frame) to 256 (next frame)
  int32_t t_lfb;  // the phase of the plain blend that the fallback map mixes in
  int32_t block_size;
  const MvArrDesc_s* mv_backward;  // fetches from the next frame; its rows and columns hold for all four fields
  const MvArrDesc_s* mv_forward;   // fetches from the previous frame
  const MvArrDesc_s* blend_map;
  const MvArrDesc_s* fb_map;
  const FrameBufDim* dim;  // of all three frames
  const FrameBuf* prev;
  const FrameBuf* next;
  const small_object_controls_t* settings;
  const FrameBuf* out;
};

constexpr uint32_t kMaxInterpThreads = 4;
constexpr uint32_t kInterpScratchAlign = 128;

struct FrameInterpolationScratch {
  uintptr_t address;
  uint32_t size;
};

struct FrameInterpolationCommonThreadArgs {
  uint8_t* scratch;
};

struct FrameInterpolationCommonArgs {
  uint32_t num_threads;
  FrameInterpolationCommonThreadArgs thread[kMaxInterpThreads];
};

struct FrameInterpolationRefArgs {
  uint8_t* scratch;
};

struct FrameInterpolationArgs {
  FrameInterpolationCommonArgs common;
  FrameInterpolationRefArgs ref;
};

// Enough for either route; 0 unless `num_threads` is 1, 2 or 4.
ZOX_API uint32_t FrameInterpolation_GetScratchSize(uint32_t num_threads);
ZOX_API uint32_t FrameInterpolationCommon_GetScratchSize(uint32_t num_threads);
ZOX_API uint32_t FrameInterpolationRef_GetScratchSize();

// Checks the scratch, clears it and shares it out. The two halves of that check nothing.
ZOX_API int FrameInterpolation_SetupArgs(FrameInterpolationArgs* args, uint32_t num_threads,
                                         const FrameInterpolationScratch* scratch);
ZOX_API int FrameInterpolationCommon_SetupArgs(FrameInterpolationCommonArgs* args, uint32_t num_threads,
                                               const FrameInterpolationScratch* scratch);
ZOX_API int FrameInterpolationRef_SetupArgs(FrameInterpolationRefArgs* args, const FrameInterpolationScratch* scratch);

// The vector route. Index i of n draws the block rows i, i + n, ...: the threads never wait for each other, and share
// the load evenly when only a part of the picture moves. Both phases are clipped to 1..255.
ZOX_API int FrameInterpolation(const FrameInterpolationParams* params, const FrameInterpolationCommonArgs* args,
                               int32_t thread_index);

// Index 0 draws the whole frame, the others nothing. Candidates that leave the frame are reported, once a frame.
ZOX_API int FrameInterpolation_Ref(const FrameInterpolationParams* params, const FrameInterpolationArgs* args,
                                   uint32_t thread_index);
ZOX_API int ZOD_FrameInterpolationCommon(const FrameInterpolationParams* params, const FrameInterpolationRefArgs* args);

namespace zod::algo::interp {

// The two bytes of each block of a blend or fallback map.
mc::Plane<const uint8_t> MapView(const MvArrDesc_s& map);

// Draws every `row_step`-th block row from `first_row` on.
Outside DrawBlockRows(const FrameInterpolationParams& params, Rules rules, int first_row, int row_step,
                      uint8_t* scratch);

// The error lines for the OutsideBits of candidates.
void ReportCandidatesOutOfRange(Outside outside);
void ReportWindowOutside();

}  // namespace zod::algo::interp
