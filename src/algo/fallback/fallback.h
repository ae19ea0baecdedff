// Frame analysis: how far interpolation may be trusted, and the retreat to the input frames where it may not.
// Factors run from 0 (interpolate) to 64 (show an input frame); fields and maps are those of algo/core/blk_info.h.
//
// What is defined in pending.cpp is not built yet and has a neutral body there.
#pragma once

#include <cstdint>

#include "algo/core/blk_info.h"
#include "zod_mc_config.h"
#include "zod_mv.h"
#include "zox/types.h"

// ---- For each frame pair ----
// The global fallback works on post-processing's context and is declared with it.

// The sequence state of the black-border detection, which so far needs none.
struct black_border_ctx_t {
  uint32_t words[4];
};

// Finds the picture inside the black borders of the next frame, in pixels.
void black_border_detect_seq(black_border_coords_t* box, black_border_ctx_t* black_border_ctx, uint32_t first,
                             const FrameBuf* frame_prev, const MvArrDesc_s* stats_prev_x1, const FrameBuf* frame_next,
                             const MvArrDesc_s* stats_next_x1, const FrameBufDim* dims, const McConfig* settings);

// The smart fallback, which repeats frames where too little moves to be worth interpolating. First the counts of
// reliable blocks and of those among them that move, with their summed vector length. `part` 0 and 1 are the halves of
// the rows, anything else is all.
constexpr uint8_t kSmartFallbackAllRows = 2;
void smart_fallback_compute_mv_stats(const MvArrDesc_s* mv_bwd, const MvArrDesc_s* mv_fwd,
                                     const SmartFallbackConfig* sfb, uint8_t part, uint32_t* n_reliable,
                                     uint32_t* n_moving, uint32_t* sum_mag);
// From those an interpolation factor, which runs the other way: 0 (repeat) to kFullInterpolation.
constexpr uint32_t kFullInterpolation = 64;
uint32_t smart_fallback_compute_interp_factor(const SmartFallbackConfig* sfb, uint32_t n_reliable, uint32_t n_moving,
                                              uint32_t sum_mag, uint32_t width, uint32_t height);
// The global factor with the interpolation factor worked in. `changed`: the pair is skipped.
uint16_t smart_fallback_update_gfb_factor(uint16_t gfb_factor, uint8_t interp_factor, uint8_t changed);

// Whether the picture scrolls between still sidebars, which calls for a full fallback.
bool FallbackScrollMotion(const MvArrDesc_s* mv_bwd, const MvArrDesc_s* mv_fwd);

// Sets the large-SAD bits of poor matches, and kInfoLocalFallback where they gather. `unused` is not read.
void LocalFallback(MvArrDesc_s* info_field, const MvArrDesc_s* stats_prev_x1, const MvArrDesc_s* stats_next_x1,
                   const MvArrDesc_s* unused, const McConfig* cfg, const zod::algo::GlobalFallbackResult* gfb_result);

// Sets kAuxEdge on textured blocks and returns their number. The mean vectors and *large_motion are written only with
// lfb_mv_stats_en, and come from the grid alone, not from what lies right of it.
int32_t AnalyzeStatsForUpdateLocalFbk(const MvArrDesc_s* stats_prev_x1, const MvArrDesc_s* stats_next_x1,
                                      const MvArrDesc_s* mv_fwd, const MvArrDesc_s* mv_bwd, const McConfig* config,
                                      MvArrDesc_s* info_aux, int32_t* mean_fwd_x, int32_t* mean_fwd_y,
                                      int32_t* mean_bwd_x, int32_t* mean_bwd_y, int32_t* large_motion);

// ---- For each output ----

// Moves the phase `t` towards the nearer input frame by twice the global factor; 64 reaches it.
int32_t update_interp_point(int32_t t, uint32_t step);
// The phase of blocks that fell back: one step from the nearer input frame, 1 or 255.
int32_t update_interp_point_localfallback(int32_t t);

// Grows the local fallback marks of `info`. It may zero projected vectors and raise *gfb_factor to 64; *escalate
// carries its decision to the pair's next output. `backup`, `snapshot` and the two copies are its working fields.
void UpdateLocalFbk(MvArrDesc_s* info, const MvArrDesc_s* prj_flags, const MvArrDesc_s* info_aux, MvArrDesc_s* backup,
                    MvArrDesc_s* snapshot, MvArrDesc_s* mv_fwd, MvArrDesc_s* mv_bwd, MvArrDesc_s* mv_fwd_copy,
                    MvArrDesc_s* mv_bwd_copy, const McConfig* config, int32_t* gfb_factor, int32_t* escalate,
                    int32_t large_motion, int32_t edge_count, int32_t mean_fwd_x, int32_t mean_fwd_y,
                    int32_t mean_bwd_x, int32_t mean_bwd_y, int32_t t);

// Gives each block a factor by the fallback marks around it. The box is in blocks.
void FallbackFactorComputation(const MvArrDesc_s* info, MvArrDesc_s* fb_map, const black_border_coords_t* box,
                               const McConfig* config, int32_t gfb_factor);

// Lets small fast objects fall back, by changing both maps around their marks. The box is in blocks.
void ComputeSmallObjFB(const black_border_coords_t* box, MvArrDesc_s* blend_map, const MvArrDesc_s* info,
                       const McConfig* config, int32_t t, const MvArrDesc_s* mv_bwd, const MvArrDesc_s* mv_fwd,
                       MvArrDesc_s* fb_map);
