// The first look at a pair's motion, on pictures reduced by 16 (by 8 in the pre-pass of a full search).
//
// Entry (r, c) of a field belongs to the 8x8 block that starts at (4c - 2, 4r - 2). The search finds its best match
// within 8 columns and 4 rows by mean-removed SAD, refines it to 1/16 pixel by one Lucas-Kanade step, and sets or
// clears kMeReliable. Entries whose block would touch the picture's border are not written.
#pragma once

#include "algo/motion/me_ctrl.h"
#include "algo/motion/me_fields.h"
#include "zox/types.h"

// `grad_cur` are the gradients of `cur`, whose blocks are searched in `ref`.
ZOX_API void LowResSearch_ver1(const FrameBuf* cur, const FrameBuf* ref, const FrameBufDim* dim,
                               const me_grad_t* grad_cur, const me_ctrl_t* ctrl, const Mv16ArrDesc_s* mv,
                               const MeInfoArrDesc_s* info);
// The same for a band of the rows, with the means of SEBU_calc_mean_8x8: 128 a row for ver1, 256 for ver3.
ZOX_API void SEBU_LowResSearch_ver1(const FrameBuf* cur, const FrameBuf* ref, const FrameBufDim* dim,
                                    const me_grad_t* grad_cur, const uint8_t* means_cur, const uint8_t* means_ref,
                                    const me_ctrl_t* ctrl, const Mv16ArrDesc_s* mv, const MeInfoArrDesc_s* info,
                                    int quota, int no_threads);
ZOX_API void SEBU_LowResSearch_ver3(const FrameBuf* cur, const FrameBuf* ref, const FrameBufDim* dim,
                                    const me_grad_t* grad_cur, const uint8_t* means_cur, const uint8_t* means_ref,
                                    const me_ctrl_t* ctrl, const Mv16ArrDesc_s* mv, const MeInfoArrDesc_s* info,
                                    int quota, int no_threads);

// Sets or clears kMeBothWays in the inner words of `info_a`.
ZOX_API void motion_vector_cross_check(const Mv16ArrDesc_s* mv_a, const Mv16ArrDesc_s* mv_b,
                                       const MeInfoArrDesc_s* info_a, const me_ctrl_t* ctrl);
ZOX_API void SEBU_motion_vector_cross_check(const Mv16ArrDesc_s* mv_a, const Mv16ArrDesc_s* mv_b,
                                            const MeInfoArrDesc_s* info_a, const me_ctrl_t* ctrl);

namespace zod::algo {

// Bytes from row to row of the box means at each level.
constexpr int kMeansPitchX16 = 128;
constexpr int kMeansPitchX8 = 256;

// Searches band `quota` of `no_threads`, which must be valid (see band.h).
void SearchLowRes(const MeLevel& source, const MeLevel& target, const me_ctrl_t& ctrl, const Mv16ArrDesc_s& mv,
                  const MeInfoArrDesc_s& info, int quota, int no_threads);

// ---- The pieces that the search shares with its variant (variants.h) ----

constexpr int kLowResStep = 4;   // pixels from block to block
constexpr int kLowResUnit = 16;  // of a vector in a pixel
constexpr int kMaxRivals = 30;   // the first so many count

// The entries along a side of `pixels` run from 1 up to, but without, this.
constexpr int LowResGridEnd(int pixels) { return (pixels - 3) / kLowResStep; }
constexpr int LowResBlockStart(int entry) { return entry * kLowResStep - 2; }

struct LowResMatch {
  mv16_t_ shift;  // whole pixels
  int sad;
  int self_sad;  // the largest SAD of the block against itself, moved by a pixel
  int spread;    // how far the rivals, whose SADs are below half of that, lie from `shift`: in x plus in y

  bool IsDistinct(int spread_limit, const me_ctrl_t& ctrl) const {
    return spread < spread_limit && sad < (ctrl.me_lowres_sad_ratio * self_sad) >> 3;
  }
  bool IsReliable(const me_ctrl_t& ctrl) const {
    return IsDistinct(ctrl.me_lowres_spread_thr, ctrl) && self_sad > 8 * ctrl.me_lowres_texture_thr;
  }
};

// The vector of the block that starts at (x, y) and matches at `shift`, refined on all its pixels or, with sums that
// are rounded toward zero, on the middle 4x4.
mv16_t_ RefineOnBlock(const MeLevel& source, LumaPlane target, int x, int y, mv16_t_ shift, const me_ctrl_t& ctrl);
mv16_t_ RefineOnMiddle(const MeLevel& source, LumaPlane target, int x, int y, mv16_t_ shift, const me_ctrl_t& ctrl);

}  // namespace zod::algo
