// The three phases of crosshair detection, for its plain and its vector forms.
//
// Games draw a fixed mark in the middle of the screen. A square of 8x8-pixel patches around the centre is searched for
// edges that match better in place than along the vectors.
#pragma once

#include "algo/refine/refine.h"

namespace zod::algo::crosshair {

constexpr int kPatchesPerSide = 11;
constexpr mc::RowRange kAllPatchRows = {0, kPatchesPerSide};

// The first two phases need a frame of at least 120 x 120.
bool FitsFrame(const FrameBufDim& dim);

struct VectorPair {
  const MvArrDesc_s& bwd;
  const MvArrDesc_s& fwd;
};

// Marks the blocks of the patches that hold a part of a crosshair.
void MarkPatches(const FramePair& frames, VectorPair now, VectorPair before, bool first_frame, const MvArrDesc_s& info,
                 mc::RowRange patch_rows);
// Zeroes the vectors of the patches with a mark on or beside them.
void ZeroMarkedPatches(const FrameBufDim& dim, VectorPair now, const MvArrDesc_s& info, mc::RowRange patch_rows);
// Clears the marks in `rows`, but not in the first and last of the `cols` columns.
void ClearMarks(const MvArrDesc_s& info, mc::RowRange rows, int cols);

}  // namespace zod::algo::crosshair
