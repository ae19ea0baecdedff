/*
 * Holds alternative entry points to motion estimation. The low-resolution search does its own
 * matching here: it walks the blocks in order, and each one leaves a Lead that pulls the blocks to
 * its right and below towards its shift. The normal equations are also summed here, in one
 * template for float and integer input. The model fit and the full-resolution searches only pack
 * their arguments and pass them on to FitAffine, SearchBlocks or SearchBlocksInTwoPasses.
 */
#include "algo/motion/variants.h"

#include <algorithm>
#include <cassert>

#include "algo/kernels/block_metrics.h"
#include "algo/kernels/vtcm_checks.h"
#include "algo/motion/affine_motion.h"
#include "algo/motion/block_search.h"
#include "algo/motion/lowres_search.h"

namespace zod::algo {
namespace {

// ---- The low-resolution search that leans on its neighbours ----

// What a block leaves for the ones to its right and below.
struct Lead {
  mv16_t_ shift;
  bool distinct;   // its own match is
  bool following;  // it lies near a neighbour that is either

  // A cost in SAD units. With the default weights a distinct neighbour adds 120 to a shift 3 away
  // from its own, a following one 60, and one that is neither adds nothing.
  int Penalty(mv16_t_ other, const me_ctrl_t& ctrl) const {
    const int weight = distinct ? ctrl.me_lk_penalty_strong : following ? ctrl.me_lk_penalty_weak : 0;
    return weight * std::min(Distance(shift, other), 118);
  }
  // A following block can guide the next one in turn, so agreement spreads from a distinct block
  // across its surroundings.
  bool Guides(mv16_t_ other) const { return (distinct || following) && Distance(shift, other) <= 2; }
};

// A block's pixels, as offsets from the picture's first one.
struct LeaningBlock {
  int Sad(LumaPlane picture, int offset) const {
    return calc_mean_removed_sad(source.data + in_Yposn_bm, picture.data + offset, frm_pitch, kMeBlock);
  }

  // The largest SAD between the block and itself moved by one pixel left, up, or diagonally up.
  // Change in one of these directions is enough: a vertical edge scores nothing when moved up, but
  // does when moved left. The block needs a row above it and a column on both sides.
  int SelfSad() const {
    const int pos_blk_m1h = in_Yposn_bm - 1, pos_blk_m1v = in_Yposn_bm - frm_pitch, pos_blk_m1d = pos_blk_m1v - 1;
    assert((in_Yposn_bm >= 0) && (in_Yposn_bm < (frm_pitch * frm_ht)));
    assert((pos_blk_m1h >= 0) && (pos_blk_m1h < (frm_pitch * frm_ht)));
    assert((pos_blk_m1v >= 0) && (pos_blk_m1v < (frm_pitch * frm_ht)));
    assert((pos_blk_m1d >= 0) && (pos_blk_m1d < (frm_pitch * frm_ht)));
    return std::max(
        {Sad(source, pos_blk_m1h), Sad(source, pos_blk_m1v), Sad(source, pos_blk_m1d), Sad(source, pos_blk_m1v + 1)});
  }

  // The caller must have checked the shift with IsSearchable. With a pitch of 128, a shift of (-3,
  // 2) moves the offset by 253.
  int SadAt(LumaPlane target, mv16_t_ shift) const {
    const int ref_Yposn = in_Yposn_bm + shift.y * frm_pitch + shift.x;
    assert((ref_Yposn >= 0) && (ref_Yposn < (frm_pitch * frm_ht)));
    return Sad(target, ref_Yposn);
  }

  LumaPlane source;
  int x;
  int y;
  // Callers set only the three members above; the rest follow from them in order of declaration,
  // so the offset must stay after the pitch.
  int frm_pitch = static_cast<int>(source.stride);
  int frm_ht = source.rows;
  int in_Yposn_bm = y * frm_pitch + x;
};

struct LeaningMatch {
  LowResMatch plain;
  mv16_t_ leaning;  // the best shift when the neighbours' penalties count
};

// Scans 27 by 11 shifts once and keeps two winners, one by SAD alone and one by SAD plus both
// penalties. Of equal values the first in the scan stays. If no shift can be searched, the SAD
// stays kNoMatch and the leaning shift (0, 0).
LeaningMatch MatchLeaning(const LeaningBlock& block, LumaPlane target, const Lead& left, const Lead& upper,
                          const me_ctrl_t& ctrl) {
  LeaningMatch best = {.plain = {.sad = kNoMatch, .self_sad = block.SelfSad()}};
  int least_cost = kNoMatch, rival_count = 0;
  mv16_t_ rivals[kMaxRivals];
  for (int dy = -5; dy <= 5; ++dy) {
    for (int dx = -13; dx <= 13; ++dx) {
      if (!IsSearchable(target, block.x + dx, block.y + dy)) continue;
      const mv16_t_ shift = Mv16(dx, dy);
      const int sad = block.SadAt(target, shift), cost = sad + left.Penalty(shift, ctrl) + upper.Penalty(shift, ctrl);
      if (sad < best.plain.sad) best.plain = {shift, sad, best.plain.self_sad};
      // Has to come before the next line, which lowers the cost it compares with.
      if (cost < least_cost) best.leaning = shift;
      least_cost = std::min(cost, least_cost);
      // Rivals match better than half the self-similarity: with 900, a SAD below 450. The first
      // kMaxRivals in scan order are kept, and their spread has to wait until the best shift is
      // final.
      if (sad < best.plain.self_sad / 2 && rival_count < kMaxRivals) rivals[rival_count++] = shift;
    }
  }
  int spread_x = 0, spread_y = 0;
  for (int i = 0; i < rival_count; ++i) {
    spread_x = std::max(spread_x, std::abs(rivals[i].x - best.plain.shift.x));
    spread_y = std::max(spread_y, std::abs(rivals[i].y - best.plain.shift.y));
  }
  // The two maxima may come from different rivals. Around a best shift of (2, 1), the rivals (5,
  // 1) and (2, -1) give 3 + 2 = 5.
  best.plain.spread = spread_x + spread_y;
  return best;
}

// ---- Normal equations ----

template <class Sum, class Number>
float NormalEquations(int n, Sum s, const Number* rows, const Number* b1, const Number* b2, float* matrix, float* r1,
                      float* r2) {
  Sum products[3][5] = {};  // of (p, q, s) with (p, q, s, b1, b2)
  for (int point = 0; point < n; ++point) {
    // The third number of each row is skipped and s takes its place. A point with p = 2, q = 3, s
    // = 1 and b1 = 5 adds (4, 6, 2), (6, 9, 3) and (2, 3, 1) to the matrix and (10, 15, 5) to r1.
    const Sum terms[5] = {rows[3 * point], rows[3 * point + 1], s, b1[point], b2[point]};
    for (int i = 0; i < 3; ++i) {
      for (int j = 0; j < 5; ++j) products[i][j] += terms[i] * terms[j];
    }
  }
  for (int i = 0; i < 3; ++i) {
    std::copy_n(products[i], 3, matrix + 3 * i);
    r1[i] = static_cast<float>(products[i][3]);
    r2[i] = static_cast<float>(products[i][4]);
  }
  return static_cast<float>(n);
}

}  // namespace
}  // namespace zod::algo

using namespace zod::algo;

void optical_flow_Lucas_block_4x4_gme(const FrameBuf* cur, const FrameBuf* ref, const FrameBufDim* dim,
                                      const me_grad_t* grad_cur, const me_ctrl_t* ctrl, const Mv16ArrDesc_s* mv,
                                      const MeInfoArrDesc_s* info) {
  const MeLevel source = {.luma = LumaView(*cur, *dim), .grad = grad_cur};
  const LumaPlane target = LumaView(*ref, *dim);
  Lead leads[kMvRowElements] = {};  // of this row up to the block, and of the row above from there on
  // Row 0 and column 0 are not written. Their leads stay zero and weigh nothing, so the first
  // blocks search without a pull from there.
  for (int row = 1; row < LowResGridEnd(target.rows); ++row) {
    for (int col = 1; col < LowResGridEnd(target.cols); ++col) {
      const LeaningBlock block = {source.luma, LowResBlockStart(col), LowResBlockStart(row)};
      // At this point leads[col] still belongs to the row above, while leads[col - 1] was already
      // replaced in this row.
      const Lead left = leads[col - 1], upper = leads[col];
      const LeaningMatch match = MatchLeaning(block, target, left, upper, *ctrl);
      const bool reliable = match.plain.IsReliable(*ctrl);
      const mv16_t_ shift = reliable ? match.plain.shift : match.leaning;
      // The lead keeps the shift from before the refinement, in the unit that the next search
      // compares. Being distinct is judged with me_lk_spread_thr, apart from the reliable bit.
      leads[col] = {shift, match.plain.IsDistinct(ctrl->me_lk_spread_thr, *ctrl),
                    left.Guides(shift) || upper.Guides(shift)};
      mv->at<mv16_t_>(row, col) = RefineOnMiddle(source, target, block.x, block.y, shift, *ctrl);
      SetBits(info->at<me_info_t>(row, col), kMeReliable, reliable);
    }
  }
}

void gme_ver1(const Mv16ArrDesc_s* mv, const MeInfoArrDesc_s* info, float aff1[6], float aff2[6], float aff3[6],
              int frame_h, int frame_w, const me_ctrl_t* ctrl) {
  // Scratch space for this one call, handed over without being cleared.
  uint16_t vector_histogram[kVectorHistogramSize], error_histogram[kErrorHistogramSize];
  FitAffine({*mv, *info, nullptr, {frame_h, frame_w}, vector_histogram, error_histogram, *ctrl}, aff1, aff2, aff3);
}

float Find_MatProd(int n, const float* rows, const float* b1, const float* b2, float M[9], float r1[3], float r2[3]) {
  return NormalEquations<float>(n, 1, rows, b1, b2, M, r1, r2);
}

// Sums in 64 bits, since three products of large 16-bit values can already exceed 32, and turns to
// float only at the end. M[8] becomes n * s * s: 2560 for 10 points with s = 16.
float Find_MatProd_ints(int n, int s, const int16_t* rows, const int16_t* b1, const int16_t* b2, float M[9],
                        float r1[3], float r2[3]) {
  return NormalEquations<int64_t>(n, s, rows, b1, b2, M, r1, r2);
}

void full_res_motion_estimation_DRUSKGME_3_hr_vrt(
    const FrameBuf* source, const FrameBuf* target, const FrameBufDim* dim, const FrameBuf* map,
    const Mv16ArrDesc_s* global, const Mv16ArrDesc_s*, const Mv16ArrDesc_s* out8, const Mv16ArrDesc_s* out32,
    const Mv16ArrDesc_s* in8, const Mv16ArrDesc_s* seed32, const MeInfoArrDesc_s*, const Mv16ArrDesc_s* lowres,
    const MeInfoArrDesc_s* lowres_info, const Mv16ArrDesc_s* prepass, const me_ctrl_t* ctrl, int mode) {
  // Unlike the full-height searches below, this one takes the pre-pass vectors and a budget of its
  // own.
  SearchBlocks({source, target, dim, map, out8, out32, in8, seed32, ctrl, mode, ctrl->frme_sad_budget_vrt,
                /*half_height=*/true, global, lowres, lowres_info, prepass},
               kOnlyPass);
}

void full_res_motion_estimation_DRUSKGME_3(const FrameBuf* source, const FrameBuf* target, const FrameBufDim* dim,
                                           const FrameBuf* map, const Mv16ArrDesc_s* global, const Mv16ArrDesc_s*,
                                           const Mv16ArrDesc_s* out8, const Mv16ArrDesc_s* out32,
                                           const Mv16ArrDesc_s* in8, const Mv16ArrDesc_s* seed32,
                                           const MeInfoArrDesc_s*, const Mv16ArrDesc_s* lowres,
                                           const MeInfoArrDesc_s* lowres_info, const me_ctrl_t* ctrl, int mode) {
  SearchBlocks({source, target, dim, map, out8, out32, in8, seed32, ctrl, mode, ctrl->frme_sad_budget,
                /*half_height=*/false, global, lowres, lowres_info},
               kOnlyPass);
}

void full_res_motion_estimation_DRUSKGME_3_multi(const FrameBuf* source, const FrameBuf* target, const FrameBufDim* dim,
                                                 const FrameBuf* map, const Mv16ArrDesc_s* global, const Mv16ArrDesc_s*,
                                                 const Mv16ArrDesc_s* out8, const Mv16ArrDesc_s* out32,
                                                 const Mv16ArrDesc_s* in8, const Mv16ArrDesc_s* seed32,
                                                 const MeInfoArrDesc_s*, const Mv16ArrDesc_s* lowres,
                                                 const MeInfoArrDesc_s* lowres_info, const me_ctrl_t* ctrl, int mode) {
  SearchBlocksInTwoPasses({source, target, dim, map, out8, out32, in8, seed32, ctrl, mode, ctrl->frme_sad_budget,
                           /*half_height=*/false, global, lowres, lowres_info});
}

void SEBU_full_res_motion_estimation_DRUSKGME_3_vtcm_all(
    const FrameBuf* source, const FrameBuf* target, const FrameBufDim* dim, const FrameBuf* map,
    const Mv16ArrDesc_s* global, const Mv16ArrDesc_s*, const Mv16ArrDesc_s* out8, const Mv16ArrDesc_s* out32,
    const Mv16ArrDesc_s* in8, const Mv16ArrDesc_s* seed32, const MeInfoArrDesc_s*, const Mv16ArrDesc_s* lowres,
    const MeInfoArrDesc_s* lowres_info, const me_ctrl_t* ctrl, int mode, void* vtcm, uint32_t vtcm_size, int pass) {
  // The limit is 658432 bytes. The area is only checked, not passed on. On failure the outputs
  // stay untouched, and as nothing is returned, the message is the only sign.
  if (!IsWorkArea(vtcm, vtcm_size, 643 << 10)) return ZOX_ERROR("%s Error: Min 643KB VTCM needed!Aborting...\n");
  SearchBlocks({source, target, dim, map, out8, out32, in8, seed32, ctrl, mode, ctrl->frme_sad_budget,
                /*half_height=*/false, global, lowres, lowres_info},
               pass);
}
