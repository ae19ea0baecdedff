/*
 * Finds small still shapes, such as a crosshair, around the middle of the frame and stops the
 * motion vectors from dragging them along. A square of patches is tested by comparing gradients in
 * place with gradients moved by the block's vectors. MarkPatches records the hits in the info
 * words, ZeroMarkedPatches then zeroes the vectors on and beside them, and ClearMarks removes the
 * marks. The steps must run in that order, each complete over all patch rows before the next,
 * because zeroing looks at marks in neighbouring rows.
 */
#include "algo/refine/crosshair.h"

#include <algorithm>
#include <cstdlib>

#include "algo/core/views.h"
#include "algo/kernels/word_fields.h"

namespace zod::algo::crosshair {
namespace {

// A borrowed bit, which MarkCoverUncoverFallback also sets. One that is already set beforehand
// counts as a mark here and is cleared with the others.
constexpr blk_info_t kMark = kInfoOcclusionFallback;
constexpr uint32_t kMinFrameSide = 120;
constexpr int kPatchSize = 8;
constexpr int kMinEdge = 10;  // a pixel's gradient must exceed it in both frames

// A pixel counts when the vectors make its match worse by more than `min_loss`, and it differs by less than
// `max_still` in place. A patch is marked when more than `limit` pixels count under one of its two rules.
struct Rule {
  int min_loss;
  int max_still;
  int limit;
};

struct Rules {
  Rule strict;
  Rule lenient;
};

// Central patches have the lowest limits: 4 pixels with a loss above 25 are enough for the strict
// rule, or 8 with a loss above 10 for the lenient one. Elsewhere, a block that stood still before
// needs less evidence than one that moved.
Rules RulesFor(bool stood_still, bool central) {
  const int lenient_still = stood_still ? 50 : 30;
  if (central) return {{25, 50, 3}, {10, lenient_still, 7}};
  if (stood_still) return {{35, 50, 7}, {12, lenient_still, 7}};
  return {{45, 50, 8}, {15, lenient_still, 8}};
}

struct Gradient {
  int x;
  int y;
};

// Reads the pixel to the right and the one below, so a patch of 8 touches 9 columns and 9 rows. A
// pixel of 100 with 80 beside it and 130 below gives {20, -30}.
SEBU_INLINE Gradient GradientAt(const uint8_t* pixel, ptrdiff_t stride) {
  return {pixel[0] - pixel[1], pixel[0] - pixel[stride]};
}

// Against an empty gradient this is the strength of the edge itself, such as 50 for {20, -30}.
SEBU_INLINE int Distance(Gradient a, Gradient b) { return std::abs(a.x - b.x) + std::abs(a.y - b.y); }

// The top-left pixels of a patch in both frames, in place and moved by the block's vectors.
struct Patches {
  const uint8_t* next;
  const uint8_t* prev;
  const uint8_t* next_moved;
  const uint8_t* prev_moved;
  ptrdiff_t stride;
};

struct Counts {
  int strict;
  int lenient;
};

SEBU_INLINE Counts CountStillEdges(const Patches& patches, int size, const Rules& rules) {
  Counts counts = {};
  for (int y = 0; y < size; ++y) {
#pragma GCC unroll 1  // unrolled, a row would not become one vector
    for (int x = 0; x < size; ++x) {
      const ptrdiff_t at = y * patches.stride + x;
      const Gradient next = GradientAt(patches.next + at, patches.stride);
      const Gradient prev = GradientAt(patches.prev + at, patches.stride);
      const int still = Distance(next, prev);
      // Takes the better of the two moved matches, so a loss counts only when both vectors spoil
      // the match.
      const int moved = std::min(Distance(next, GradientAt(patches.prev_moved + at, patches.stride)),
                                 Distance(prev, GradientAt(patches.next_moved + at, patches.stride)));
      const bool edge = std::min(Distance(next, {}), Distance(prev, {})) > kMinEdge;
      // Joined with & instead of && to keep the loop free of branches. With gradients {20, -30}
      // and {18, -28}, `still` is 4 and both edges exceed 10; a `moved` of 45 is a loss of 41,
      // which counts under both rules.
      counts.strict += edge & (moved - still > rules.strict.min_loss) & (still < rules.strict.max_still);
      counts.lenient += edge & (moved - still > rules.lenient.min_loss) & (still < rules.lenient.max_still);
    }
  }
  return counts;
}

SEBU_CLONES bool ShowsCrosshair(const Patches& patches, const Rules& rules) {
  const Counts counts = CountStillEdges(patches, kPatchSize, rules);
  return counts.strict > rules.strict.limit || counts.lenient > rules.lenient.limit;
}

// The first pixel of the patch with this index, along a side of the frame.
int PatchStart(uint32_t side, int index) {
  // The square of patches is centred on the frame and need not line up with the blocks, hence the
  // lookup by centre in PatchBlock. A patch that starts at 500 begins in block 62, but its centre
  // at 504 is in block 63.
  return static_cast<int>(side / 2) - kPatchesPerSide * kPatchSize / 2 + index * kPatchSize;
}

// The block that holds the patch's centre.
int PatchBlock(uint32_t side, int index) { return (PatchStart(side, index) + kPatchSize / 2) / kBlockSize; }

bool IsCentral(int index) { return std::abs(index - kPatchesPerSide / 2) <= 1; }

// The gradients read one more row and column, and all of it must lie in the plane.
const uint8_t* MovedPatch(mc::Plane<const uint8_t> frame, int y, int x, mv_t_ vector) {
  // In a plane of 720 rows the last start is 711: the patch ends at row 718 and its gradients read
  // row 719.
  return &frame.At(std::clamp(y + vector.y, 0, frame.rows - kPatchSize - 1),
                   std::clamp(x + vector.x, 0, frame.cols - kPatchSize - 1));
}

bool HasMarkAround(mc::Plane<const blk_info_t> info, int row, int col) {
  for (int r = row - 1; r <= row + 1; ++r) {
    for (int c = col - 1; c <= col + 1; ++c) {
      if (info.Contains(r, c) && (info.At(r, c) & kMark) != 0) return true;
    }
  }
  return false;
}

}  // namespace

bool FitsFrame(const FrameBufDim& dim) { return dim.width >= kMinFrameSide && dim.height >= kMinFrameSide; }

// Patches are 8 pixels apart, as are blocks, so each patch has a block of its own and separate
// bands of patch rows never write the same info word.
void MarkPatches(const FramePair& frames, VectorPair now, VectorPair before, bool first_frame, const MvArrDesc_s& info,
                 mc::RowRange patch_rows) {
  const mc::Plane<const uint8_t> prev = LumaView(frames.prev, frames.dims);
  const mc::Plane<const uint8_t> next = LumaView(frames.next, frames.dims);
  for (int j = patch_rows.begin; j < patch_rows.end; ++j) {
    const int y = PatchStart(frames.dims.height, j);
    const int row = PatchBlock(frames.dims.height, j);
    for (int i = 0; i < kPatchesPerSide; ++i) {
      const int x = PatchStart(frames.dims.width, i);
      const int col = PatchBlock(frames.dims.width, i);
      // On the first frame the earlier vectors are not read, and the patch gets the stricter
      // demands of a block that has moved.
      const bool stood_still =
          !first_frame && before.bwd.at<mv_t_>(row, col) == mv_t_{} && before.fwd.at<mv_t_>(row, col) == mv_t_{};
      const Patches patches = {&next.At(y, x), &prev.At(y, x), MovedPatch(next, y, x, now.fwd.at<mv_t_>(row, col)),
                               MovedPatch(prev, y, x, now.bwd.at<mv_t_>(row, col)), prev.stride};
      if (ShowsCrosshair(patches, RulesFor(stood_still, IsCentral(i) && IsCentral(j)))) {
        info.at<blk_info_t>(row, col) |= kMark;
      }
    }
  }
}

// No marks are added here, so the zeroed area reaches one block beyond a hit and does not spread
// from patch to patch.
void ZeroMarkedPatches(const FrameBufDim& dim, VectorPair now, const MvArrDesc_s& info, mc::RowRange patch_rows) {
  for (int j = patch_rows.begin; j < patch_rows.end; ++j) {
    const int row = PatchBlock(dim.height, j);
    for (int i = 0; i < kPatchesPerSide; ++i) {
      const int col = PatchBlock(dim.width, i);
      if (!HasMarkAround(FieldView<const blk_info_t>(info), row, col)) continue;
      now.bwd.at<mv_t_>(row, col) = {};
      now.fwd.at<mv_t_>(row, col) = {};
      // The zero vectors count as cross-checked in both directions, so later steps that ask for
      // the passed bits accept them.
      info.at<blk_info_t>(row, col) |= kInfoBwdPassed | kInfoFwdPassed;
    }
  }
}

// Leaves out the first and last column; the caller below leaves out the first and last row as
// well.
void ClearMarks(const MvArrDesc_s& info, mc::RowRange rows, int cols) { ClearBits(info, kMark, rows, 1, cols - 1); }

}  // namespace zod::algo::crosshair

using namespace zod::algo::crosshair;

void CrosshairDetection(const FrameBuf* prev_frame, const FrameBuf* next_frame, const FrameBufDim* frame_dim,
                        MvArrDesc_s* mv_bwd, MvArrDesc_s* mv_fwd, const MvArrDesc_s* prev_mv_bwd,
                        const MvArrDesc_s* prev_mv_fwd, MvArrDesc_s* info_field, const McConfig* /*mc_config*/,
                        uint32_t first_frame) {
  // A frame that is too small leaves vectors and info words untouched, including any marks already
  // there.
  if (!FitsFrame(*frame_dim)) return;
  MarkPatches({*prev_frame, *next_frame, *frame_dim}, {*mv_bwd, *mv_fwd}, {*prev_mv_bwd, *prev_mv_fwd},
              first_frame != 0, *info_field, kAllPatchRows);
  ZeroMarkedPatches(*frame_dim, {*mv_bwd, *mv_fwd}, *info_field, kAllPatchRows);
  ClearMarks(*info_field, {1, mv_bwd->rows - 1}, mv_bwd->cols);
}

void calc_num_0_match(const uint8_t* p_next, const uint8_t* p_prev, const uint8_t* p_next_mc, const uint8_t* p_prev_mc,
                      int32_t t1, int32_t t2, int32_t t3, int32_t t4, int32_t stride, int32_t n, int32_t* count1,
                      int32_t* count2) {
  // t1 and t3 are the smallest losses and t2 and t4 the largest differences in place, for the
  // strict and the lenient count. The limits stay 0 because counting does not use them. One stride
  // serves all four pictures.
  const Counts counts = CountStillEdges({p_next, p_prev, p_next_mc, p_prev_mc, stride}, n, {{t1, t2}, {t3, t4}});
  *count1 = counts.strict;
  *count2 = counts.lenient;
}
