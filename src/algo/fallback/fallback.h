// Frame analysis: how far interpolation may be trusted, and the retreat to the input frames where it may not.
// Factors run from 0 (interpolate) to 64 (show an input frame); fields and maps are those of algo/core/blk_info.h.
//
// What is defined in pending.cpp is not built yet and has a neutral body there.
#pragma once

#include <cstdint>

#include "zod_mc_config.h"
#include "zod_mv.h"
#include "zox/types.h"

// ---- For each output ----

// Moves the phase `t` towards the nearer input frame by twice the global factor; 64 reaches it.
ZOX_API int32_t update_interp_point(int32_t t, uint32_t step);
// The phase of blocks that fell back: one step from the nearer input frame, 1 or 255.
ZOX_API int32_t update_interp_point_localfallback(int32_t t);

// Grows the local fallback marks of `info`. It may zero projected vectors and raise *gfb_factor to 64; *escalate
// carries its decision to the pair's next output. `backup`, `snapshot` and the two copies are its working fields.
ZOX_API void UpdateLocalFbk(MvArrDesc_s* info, const MvArrDesc_s* prj_flags, const MvArrDesc_s* info_aux,
                            MvArrDesc_s* backup, MvArrDesc_s* snapshot, MvArrDesc_s* mv_fwd, MvArrDesc_s* mv_bwd,
                            MvArrDesc_s* mv_fwd_copy, MvArrDesc_s* mv_bwd_copy, const McConfig* config,
                            int32_t* gfb_factor, int32_t* escalate, int32_t large_motion, int32_t edge_count,
                            int32_t mean_fwd_x, int32_t mean_fwd_y, int32_t mean_bwd_x, int32_t mean_bwd_y, int32_t t);

// Gives each block a factor by the fallback marks around it. The box is in blocks.
ZOX_API void FallbackFactorComputation(const MvArrDesc_s* info, MvArrDesc_s* fb_map, const black_border_coords_t* box,
                                       const McConfig* config, int32_t gfb_factor);

// Lets small fast objects fall back, by changing both maps around their marks. The box is in blocks.
ZOX_API void ComputeSmallObjFB(const black_border_coords_t* box, MvArrDesc_s* blend_map, const MvArrDesc_s* info,
                               const McConfig* config, int32_t t, const MvArrDesc_s* mv_bwd, const MvArrDesc_s* mv_fwd,
                               MvArrDesc_s* fb_map);
