// The refinement of the algorithm's 32x32 fields.
#include <algorithm>
#include <cassert>

#include "algo/kernels/word_fields.h"
#include "algo/refine/settings.h"
#include "zox/os/log.h"

using namespace zod::algo;

// Both the vectors and the verdicts that steer the search come from the caller's fields, while the
// results go to a local plane first. Only mv_field changes; info32 is read alone.
void zod::algo::Refine32Direction(const MvArrDesc_s& mv_field, const MvArrDesc_s& info32, const FramePair& frames,
                                  const McConfig& cfg, uint32_t dir) {
  constexpr int kMaxSide = 64;
  // new_vectors has room for 64 by 64 vectors, so a larger field must not come in.
  assert(mv_field.rows <= kMaxSide && mv_field.cols <= kMaxSide);

  // No block may see a neighbour's new vector.
  mc::Mv new_vectors[kMaxSide * kMaxSide];
  const mc::Plane<mc::Mv> refined = {new_vectors, kMaxSide, mv_field.rows, mv_field.cols};
  mc::RefineCoarse(SearchOf(mv_field, info32, frames, cfg.ref32, dir), AllRows(mv_field), refined);
  // Copying waits until the whole field is searched, because SearchOf hands out a view of mv_field
  // itself.
  for (int row = 0; row < refined.rows; ++row) std::copy_n(refined.Row(row), refined.cols, mv_field.row<mc::Mv>(row));
}

bool zod::algo::RequireRefine32Pitch(const char* caller, const RefineConfig& config) {
  // A 32-pixel block spans 8 pixels in a quarter-size frame, so only a BLK_STRIDE of 8 is
  // accepted.
  constexpr int kQuarterSizePitch = 32 / 4;
  if (config.BLK_STRIDE == kQuarterSizePitch) return true;
  return ZOX_FAIL_AS(caller, false, "%s: Error: Unsupported refinement configuration (BLK_STRIDE=%d)\n",
                     config.BLK_STRIDE);
}

void Refinement32x32(MvArrDesc_s* bwd32, MvArrDesc_s* fwd32, const MvArrDesc_s* info32, const FrameBuf* prev4,
                     const FrameBuf* next4, const FrameBufDim* dims4, const McConfig* cfg) {
  const FramePair frames = {*prev4, *next4, *dims4};
  Refine32Direction(*bwd32, *info32, frames, *cfg, kBackward);
  Refine32Direction(*fwd32, *info32, frames, *cfg, kForward);
}
