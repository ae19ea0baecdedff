// The refinement one block at a time, for a caller that walks the grid itself or brings its own candidates.
// These are the searches of refine.h, which is much quicker for a whole field.
#pragma once

#include <cstdint>

#include "algo/core/blk_info.h"
#include "zod_mc_config.h"
#include "zod_mv.h"
#include "zox/types.h"

// The outcome for one window; a measure that was not taken keeps its value from here. See mc::FineBlock.
struct refine_eval_t {
  uint16_t self_sad = 60000;
  uint16_t best_self_sad = 60000;
  uint16_t unused = 60000;
  uint16_t zero_sad = 0;
  uint16_t shift_sad_h = 0;
  uint16_t shift_sad_v = 0;
  uint16_t best_sad = 0;
  uint16_t best_total = 60000;
  int8_t best_idx = -1;  // no candidate stayed below 60000
};

// Appends the vector at (cy, cx) and its cost, at most 65535, if there is such a block. `ref_mv` has x in the low byte.
ZOX_API void AddRefinementCandidate(const MvArrDesc_s* cand_field, const MvArrDesc_s* cand_info, uint16_t ref_mv,
                                    uint32_t ref_pass, uint32_t dir, int32_t cy, int32_t cx, mv_t_* cands,
                                    uint16_t* costs, uint16_t* count, const RefineConfig* params);

// Scores up to 127 candidates, in pixels of these frames, for the window at (row0, col0). `win` is held to 8..16.
ZOX_API void EvalRefinementCandidates(refine_eval_t* res, const FrameBuf* img_blk, const FrameBuf* img_cand,
                                      const FrameBufDim* dims, int32_t row0, int32_t col0, uint32_t win,
                                      const mv_t_* cands, const uint16_t* costs, uint32_t count,
                                      uint32_t want_best_self_sad, uint32_t want_temporal);

// Takes the candidates from `snapshot` and writes block (y, x) of `field`.
ZOX_API void RefineBlock32x32(const MvArrDesc_s* snapshot, MvArrDesc_s* field, const MvArrDesc_s* info32,
                              const FrameBuf* prev4, const FrameBuf* next4, const FrameBufDim* dims4, int32_t y,
                              int32_t x, uint32_t dir, const RefineConfig* params);

// `info8` points at the first word of the field. *moved is written only with FBK_SMALL_OBJ_FB_EN.
ZOX_API void RefineBlock8x8(refine_eval_t* res, const MvArrDesc_s* field32, MvArrDesc_s* field8,
                            const blk_info_t* info8, const MvArrDesc_s* info32, const FrameBuf* prev,
                            const FrameBuf* next, const FrameBufDim* dims, int32_t y, int32_t x, uint32_t dir,
                            const RefineConfig* params, const FallbackConfig* fallback, uint32_t* moved);
