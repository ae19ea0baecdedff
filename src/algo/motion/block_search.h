// The last search: one vector for each 32x32 block of the frame, spread over its 8x8 blocks.
//
// A block starts from its seed, the median of its incoming vectors. A candidate (the global vector, or the
// low-resolution one) is refined within 2 pixels, and wins if its SAD plus its distance from the results above and to
// the left is less than the seed's, or at once if nearly all its pixels match. The winner replaces those incoming
// vectors that lie more than 2 pixels from it. With me_full_search_en there are no incoming vectors: the low-resolution
// and the pre-pass vector take the seed's place.
//
// The stage gives pictures of half the height ("hr_vrt"), in which a block has 16 rows. Vectors count full rows all
// the same. Two passes run from the middle row of blocks down, then from the top to the middle; each may search
// frme_sad_budget + 1 times. `out32` is read where a neighbour is missing or not yet done: clear it first.
#pragma once

#include "algo/motion/me_ctrl.h"
#include "algo/motion/me_fields.h"
#include "zox/types.h"

// Both passes on half-height pictures. `map` is the source's texture (subpel.h); `out8` decides the grid; `mode` 1
// allows winning at once.
ZOX_API void full_res_motion_estimation_DRUSKGME_3_hr_vrt_multi(
    const FrameBuf* source, const FrameBuf* target, const FrameBufDim* dim, const FrameBuf* map,
    const Mv16ArrDesc_s* global, const Mv16ArrDesc_s*, const Mv16ArrDesc_s* out8, const Mv16ArrDesc_s* out32,
    const Mv16ArrDesc_s* in8, const Mv16ArrDesc_s* seed32, const MeInfoArrDesc_s*, const Mv16ArrDesc_s* lowres,
    const MeInfoArrDesc_s* lowres_info, const Mv16ArrDesc_s* prepass, const me_ctrl_t* ctrl, int mode);
// One pass: 2 the lower, 1 the upper, any other all rows. Without a work area of 455 KB it only logs.
ZOX_API void SEBU_full_res_motion_estimation_DRUSKGME_3_hr_vrt_vtcm_all(
    const FrameBuf* source, const FrameBuf* target, const FrameBufDim* dim, const FrameBuf* map,
    const Mv16ArrDesc_s* global, const Mv16ArrDesc_s*, const Mv16ArrDesc_s* out8, const Mv16ArrDesc_s* out32,
    const Mv16ArrDesc_s* in8, const Mv16ArrDesc_s* seed32, const MeInfoArrDesc_s*, const Mv16ArrDesc_s* lowres,
    const MeInfoArrDesc_s* lowres_info, const Mv16ArrDesc_s* prepass, const me_ctrl_t* ctrl, int mode, void* vtcm,
    uint32_t vtcm_size, int pass);

// ---- The steps for block (r, c) ----

// Appends at most two candidates, with a flag of 1 for those that may win at once. Returns the new count.
ZOX_API int AddFullResCandidate(const Mv16ArrDesc_s* global, const Mv16ArrDesc_s* lowres,
                                const MeInfoArrDesc_s* lowres_info, int r, int c, const me_ctrl_t* ctrl, mv16_t_* cand,
                                int32_t* flags, int* count);
// From the seed, on whole and on half-height pictures. `searches` counts toward the budget.
ZOX_API void FullResSearch32x32(const FrameBuf* source, const FrameBuf* target, const FrameBufDim* dim,
                                const FrameBuf* map, const Mv16ArrDesc_s* out8, const Mv16ArrDesc_s* out32,
                                const Mv16ArrDesc_s* in8, const Mv16ArrDesc_s* seed32, int r, int c,
                                const me_ctrl_t* ctrl, const mv16_t_* cand, const int32_t* flags, int count, int mode,
                                int* searches);
ZOX_API void FullResSearch16x32(const FrameBuf* source, const FrameBuf* target, const FrameBufDim* dim,
                                const FrameBuf* map, const Mv16ArrDesc_s* out8, const Mv16ArrDesc_s* out32,
                                const Mv16ArrDesc_s* in8, const Mv16ArrDesc_s* seed32, int r, int c,
                                const me_ctrl_t* ctrl, const mv16_t_* cand, const int32_t* flags, int count, int mode,
                                int* searches);
// The step of a full search, on half-height pictures.
ZOX_API void FullResSearch_hr_vrt(const FrameBuf* source, const FrameBuf* target, const FrameBufDim* dim,
                                  const Mv16ArrDesc_s* out8, const Mv16ArrDesc_s* out32, const Mv16ArrDesc_s* lowres,
                                  const Mv16ArrDesc_s* prepass, int r, int c, const me_ctrl_t* ctrl,
                                  const mv16_t_* cand, const int32_t*, int count);

namespace zod::algo {

constexpr uint32_t kBlockSearchWorkArea = 455 << 10;

// What a step does not use may be null.
struct BlockSearch {
  const FrameBuf* source;
  const FrameBuf* target;
  const FrameBufDim* dim;
  const FrameBuf* map;
  const Mv16ArrDesc_s* out8;
  const Mv16ArrDesc_s* out32;
  const Mv16ArrDesc_s* in8;
  const Mv16ArrDesc_s* seed32;
  const me_ctrl_t* ctrl;
  int mode;
  int budget;
  bool half_height;
  const Mv16ArrDesc_s* global;
  const Mv16ArrDesc_s* lowres;
  const MeInfoArrDesc_s* lowres_info;
  const Mv16ArrDesc_s* prepass;
};

constexpr int kOnlyPass = 0;
constexpr int kUpperPass = 1;
constexpr int kLowerPass = 2;

void SearchBlocks(const BlockSearch& search, int pass);

// The passes share the middle row, so they cannot run at the same time.
inline void SearchBlocksInTwoPasses(const BlockSearch& search) {
  SearchBlocks(search, kLowerPass);
  SearchBlocks(search, kUpperPass);
}

}  // namespace zod::algo
