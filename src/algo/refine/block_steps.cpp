/*
 * Offers candidate scoring and block refinement for single blocks. A caller with its own
 * candidates collects vectors and costs with AddRefinementCandidate, then passes both arrays to
 * EvalRefinementCandidates, which searches a window for the lowest total of difference and cost.
 * The two RefineBlock functions gather candidates through a search on the coarse field and write
 * the winner into the field they refine. None of them keeps state between calls, so the caller
 * decides the order of the blocks.
 */
#include "algo/refine/block_steps.h"

#include <algorithm>

#include "algo/refine/settings.h"

using namespace zod::algo;

// A result that was never filled in must look like a search without a match, since
// EvalRefinementCandidates returns early with these defaults.
static_assert(refine_eval_t{}.best_total == mc::kNoMatch);

void AddRefinementCandidate(const MvArrDesc_s* cand_field, const MvArrDesc_s* cand_info, uint16_t ref_mv,
                            uint32_t ref_pass, uint32_t dir, int32_t cy, int32_t cx, mv_t_* cands, uint16_t* costs,
                            uint16_t* count, const RefineConfig* params) {
  const mc::Plane<const mc::Mv> field = MvView(*cand_field);
  // A neighbour beyond the edge adds nothing and leaves *count alone, so callers need not test the
  // edges.
  if (!field.Contains(cy, cx)) return;
  mc::Mv reference;
  mc::StorePacked(reference, ref_mv);
  const int cost =
      mc::CandidateCost(field, VerdictsOf(*cand_info, dir), cy, cx, CostsOf(*params), reference, ref_pass != 0);
  cands[*count] = cand_field->at<mv_t_>(cy, cx);
  // Capped because a larger cost would wrap around in 16 bits and make a bad candidate look cheap.
  costs[*count] = std::min(cost, UINT16_MAX);
  ++*count;
}

void EvalRefinementCandidates(refine_eval_t* res, const FrameBuf* img_blk, const FrameBuf* img_cand,
                              const FrameBufDim* dims, int32_t row0, int32_t col0, uint32_t win, const mv_t_* cands,
                              const uint16_t* costs, uint32_t count, uint32_t want_best_self_sad,
                              uint32_t want_temporal) {
  *res = {};
  const int size = std::clamp<uint32_t>(win, kMinWindow, kMaxWindow);
  // The window is tested before it is built; one that does not fit leaves every measure at its
  // default.
  if (!mc::WindowSearch::Fits(LumaView(*img_blk, *dims), row0, col0, size)) return;
  mc::WindowSearch window(LumaView(*img_blk, *dims), LumaView(*img_cand, *dims), row0, col0, size);

  res->self_sad = window.BlockSelfSad(size);
  if (want_temporal != 0) {
    res->zero_sad = window.ZeroSad(size);
    // Shifted differences stay 0 where the window has no room to move.
    res->shift_sad_h = window.CanShift() ? window.HorizontalShiftSad(size) : 0;
    res->shift_sad_v = window.CanShift() ? window.VerticalShiftSad(size) : 0;
  }
  for (uint32_t i = 0; i < count; ++i) window.Try({cands[i].x, cands[i].y}, costs[i], i);
  if (!window.found()) return;

  const int best = window.best_position();
  res->best_idx = best;
  res->best_total = window.best_total();
  // The total includes the candidate's cost: a total of 900 with a cost of 120 gives a difference
  // of 780.
  res->best_sad = window.best_total() - costs[best];
  if (want_best_self_sad != 0) res->best_self_sad = window.MatchSelfSad({cands[best].x, cands[best].y}, size);
}

void RefineBlock32x32(const MvArrDesc_s* snapshot, MvArrDesc_s* field, const MvArrDesc_s* info32, const FrameBuf* prev4,
                      const FrameBuf* next4, const FrameBufDim* dims4, int32_t y, int32_t x, uint32_t dir,
                      const RefineConfig* params) {
  const mc::Search search = SearchOf(*snapshot, *info32, {*prev4, *next4, *dims4}, *params, dir);
  field->at<mc::Mv>(y, x) = mc::RefineCoarseBlock(search, y, x);
}

void RefineBlock8x8(refine_eval_t* res, const MvArrDesc_s* field32, MvArrDesc_s* field8, const blk_info_t* info8,
                    const MvArrDesc_s* info32, const FrameBuf* prev, const FrameBuf* next, const FrameBufDim* dims,
                    int32_t y, int32_t x, uint32_t dir, const RefineConfig* params, const FallbackConfig* fallback,
                    uint32_t* moved) {
  const mc::FineRefiner refiner(SearchOf(*field32, *info32, {*prev, *next, *dims}, *params, dir),
                                OptionsOf(*params, *fallback, Refine8Form::kPlain, /*temporal_measures=*/true));
  // The current vector is both the input of the search and the place of its result.
  mc::Mv& vector = field8->at<mc::Mv>(y, x);
  // Rows are kMvRowElements words apart whatever the field's width; with 256, block (2, 5) is word
  // 517.
  const bool passed = (info8[y * kMvRowElements + x] & BitsOf(dir).passed) != 0;
  const mc::FineBlock found = refiner.RefineBlock(vector, passed, y, x);
  vector = found.vector;
  *res = {.self_sad = found.self_sad,
          .best_self_sad = found.match_self_sad,
          .zero_sad = found.zero_sad,
          .shift_sad_h = found.shift_sad_h,
          .shift_sad_v = found.shift_sad_v,
          .best_sad = found.best_sad,
          .best_total = found.best_total,
          .best_idx = found.winner};
  if (fallback->FBK_SMALL_OBJ_FB_EN != 0) *moved = found.moved;
}
