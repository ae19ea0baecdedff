// Frame analysis: how far interpolation may be trusted, and the retreat to the input frames where it may not.
// Factors run from 0 (interpolate) to 64 (show an input frame); fields and maps are those of algo/core/blk_info.h.
//
//   here               the plain kernels; fallback_sebu.h has their vector forms, cores.h what the two share
//   global_fallback.h  cuts, flicker, motion out of range: one factor for the whole pair
//   border_search.h    black borders, by the rules of border_rules.h
//   scene_detect.h     the scene classifier
#pragma once

#include <cstdint>

#include "algo/core/blk_info.h"
#include "zod_mc_config.h"
#include "zod_mv.h"
#include "zox/types.h"

// ---- For each frame pair ----

// The smart fallback, which repeats frames where too little moves to be worth interpolating. First the counts of
// reliable blocks and of those among them that move, with their summed vector length. `part` 0 and 1 are the halves of
// the rows, anything else is all.
constexpr uint8_t kSmartFallbackAllRows = 2;
ZOX_API void smart_fallback_compute_mv_stats(const MvArrDesc_s* mv_bwd, const MvArrDesc_s* mv_fwd,
                                             const SmartFallbackConfig* sfb, uint8_t part, uint32_t* n_reliable,
                                             uint32_t* n_moving, uint32_t* sum_mag);
// From those an interpolation factor, which runs the other way: 0 (repeat) to kFullInterpolation.
constexpr uint32_t kFullInterpolation = 64;
ZOX_API uint32_t smart_fallback_compute_interp_factor(const SmartFallbackConfig* sfb, uint32_t n_reliable,
                                                      uint32_t n_moving, uint32_t sum_mag, uint32_t width,
                                                      uint32_t height);
// The global factor with the interpolation factor worked in. `changed`: the pair is skipped.
ZOX_API uint16_t smart_fallback_update_gfb_factor(uint16_t gfb_factor, uint8_t interp_factor, uint8_t changed);

// What the scroll analysis counts in a strip at the grid's end, and in the band beside it: blocks by how far they move.
struct scroll_sidebar_stats_t {
  uint32_t total;
  uint32_t still;
  uint32_t small;
  uint32_t large;
};

struct scroll_band_stats_t {
  uint32_t total;
  uint32_t still;
  uint32_t small;
  uint32_t medium;
  uint32_t large;
  // The moving blocks whose backward (a) or forward (b) vector has such a component.
  uint32_t horiz_a;
  uint32_t vert_a;
  uint32_t horiz_b;
  uint32_t vert_b;
};

// Whether the picture scrolls between still sidebars, which calls for a full fallback.
ZOX_API bool FallbackScrollMotion(const MvArrDesc_s* mv_bwd, const MvArrDesc_s* mv_fwd);

// 1 for large horizontal motion in front of a still background. It is offered to callers; no module asks it.
ZOX_API int32_t fallback_for_large_motion_on_still_background(const MvArrDesc_s* a, const MvArrDesc_s* b);

// Sets the large-SAD bits of poor matches, and kInfoLocalFallback where they gather. `unused` is not read.
ZOX_API void LocalFallback(MvArrDesc_s* info_field, const MvArrDesc_s* stats_prev_x1, const MvArrDesc_s* stats_next_x1,
                           const MvArrDesc_s* unused, const McConfig* cfg,
                           const zod::algo::GlobalFallbackResult* gfb_result);

// Sets kAuxEdge on textured blocks and returns their number. The mean vectors and *large_motion are written only with
// lfb_mv_stats_en, and come from the grid alone, not from what lies right of it.
ZOX_API int32_t AnalyzeStatsForUpdateLocalFbk(const MvArrDesc_s* stats_prev_x1, const MvArrDesc_s* stats_next_x1,
                                              const MvArrDesc_s* mv_fwd, const MvArrDesc_s* mv_bwd,
                                              const McConfig* config, MvArrDesc_s* info_aux, int32_t* mean_fwd_x,
                                              int32_t* mean_fwd_y, int32_t* mean_bwd_x, int32_t* mean_bwd_y,
                                              int32_t* large_motion);

// ---- For each output ----

// Moves the phase `t` towards the nearer input frame by twice the global factor; 64 reaches it.
ZOX_API int32_t update_interp_point(int32_t t, uint32_t step);
// The phase of blocks that fell back: one step from the nearer input frame, 1 or 255.
ZOX_API int32_t update_interp_point_localfallback(int32_t t);

// Grows the local fallback marks of `info`, and may zero projected vectors. When too much is marked and *escalate is
// not 0, it takes its marks back and raises *gfb_factor to 64; *escalate then tells whether it did. `backup`,
// `snapshot` and the two copies are its working fields. They may come with any contents: each is filled before it is
// read.
ZOX_API void UpdateLocalFbk(MvArrDesc_s* info, const MvArrDesc_s* prj_flags, const MvArrDesc_s* info_aux,
                            MvArrDesc_s* backup, MvArrDesc_s* snapshot, MvArrDesc_s* mv_fwd, MvArrDesc_s* mv_bwd,
                            MvArrDesc_s* mv_fwd_copy, MvArrDesc_s* mv_bwd_copy, const McConfig* config,
                            int32_t* gfb_factor, int32_t* escalate, int32_t large_motion, int32_t edge_count,
                            int32_t mean_fwd_x, int32_t mean_fwd_y, int32_t mean_bwd_x, int32_t mean_bwd_y, int32_t t);

// Gives each block a factor by the fallback marks around it. The box is in blocks.
ZOX_API void FallbackFactorComputation(const MvArrDesc_s* info, MvArrDesc_s* fb_map, const black_border_coords_t* box,
                                       const McConfig* config, int32_t gfb_factor);

// Lets small fast objects fall back, by the factors of their blocks. The box is in blocks.
ZOX_API void ComputeSmallObjFB(const black_border_coords_t* box, const MvArrDesc_s* blend_map, const MvArrDesc_s* info,
                               const McConfig* config, int32_t t, const MvArrDesc_s* mv_bwd, const MvArrDesc_s* mv_fwd,
                               MvArrDesc_s* fb_map);
// The same for one block and the marks of one direction, however many there are.
ZOX_API void SmallObjFbBlock(const MvArrDesc_s* info, const MvArrDesc_s* blend_map, int32_t row, int32_t col,
                             int32_t direction, int32_t t, const BlendConfig* config, MvArrDesc_s* fb_map);
