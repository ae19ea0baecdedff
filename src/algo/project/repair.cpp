// Repairs the projected fields where projection could not know better: in occlusions, in holes and beside overlays.
// Each step changes only the visited block, and reads elsewhere only what none of them changes.
//
// PRJ_BLK_SIZE is not read: the grid's blocks have 8 pixels.
#include <algorithm>

#include "algo/core/views.h"
#include "algo/kernels/word_fields.h"
#include "algo/project/phase.h"
#include "algo/project/project.h"

using namespace zod::algo;
using mc::Mv;
using mc::WideMv;

namespace {

// Caps PRJ_L1_NORM_SHIFT, so the threshold for a fallback always grows by at least about an eighth
// of the vector's length.
constexpr int kMaxLengthShift = 3;
// Caps the fixed part of the same threshold, whatever PRJ_L1_NORM_OFFSET says.
constexpr int kMaxLengthOffset = 64;
constexpr int kMaxHarmlessLength = 8;  // a vector up to this long drags no overlay visibly

struct BlockPosition {
  int row;
  int col;
};

// The block from which a projected vector has come.
BlockPosition OriginOf(const Mv& vector, int row, int col, int16_t weight) {
  // The vector is scaled to the phase first and then followed backwards. It is widened before that
  // because a scaled or negated component need not fit the 8 bits of an Mv. The result may lie
  // outside the grid, so callers test it with Contains.
  const WideMv way = mc::Scaled(mc::Widen(vector), weight);
  return {row + BlocksFor(-way.y), col + BlocksFor(-way.x)};
}

// -128 stays -128.
Mv Reversed(Mv v) { return {static_cast<int8_t>(-v.x), static_cast<int8_t>(-v.y)}; }

// Works without a branch so that a whole row can be handled as vectors: the mask is all ones for a
// hole and zero otherwise, and every block is written back, either changed or as it was.
SEBU_CLONES void FillHolesInRow(const Mv* source, const blk_info_t* info, int cols, DirectionBits bits,
                                Mv* __restrict projected, uint16_t* __restrict flags) {
  for (int col = 0; col < cols; ++col) {
    const uint16_t hole = mc::MaskIf((info[col] & bits.occupied) == 0);
    mc::StorePacked(projected[col], WithBits(mc::Packed(projected[col]), hole, mc::Packed(source[col])));
    // Only the large_sad bit of this direction is copied, and only in a hole, because the block
    // now uses the source vector and should carry that vector's verdict. The other flags survive.
    flags[col] = WithBits(flags[col], hole & bits.large_sad, info[col]);
  }
}

// Whether a zero vector that passed the cross check lies on or beside the block.
bool IsNearStillBlock(mc::Plane<const Mv> source, mc::Plane<const blk_info_t> info, BlockPosition block,
                      blk_info_t passed) {
  // The 3x3 neighbourhood is cut off at the edges of the grid, so a block in the corner of a
  // larger grid looks at 4 blocks instead of 9.
  for (int row = std::max(block.row - 1, 0); row <= std::min(block.row + 1, source.rows - 1); ++row) {
    for (int col = std::max(block.col - 1, 0); col <= std::min(block.col + 1, source.cols - 1); ++col) {
      if (mc::Packed(source.At(row, col)) == 0 && (info.At(row, col) & passed) != 0) return true;
    }
  }
  return false;
}

}  // namespace

// Gives an unmatched block the reversed vector of the other direction. Decisions are taken from
// the snapshot while results go to `info`, so a block repaired earlier does not influence a later
// one.
void FixOccludedAreas(const MvArrDesc_s* source, const MvArrDesc_s* other_source, MvArrDesc_s* projected,
                      const MvArrDesc_s* other_projected, const MvArrDesc_s* info_snap, MvArrDesc_s* info,
                      uint32_t /*t*/, uint32_t dir, const ProjectionConfig* /*projection*/) {
  const DirectionBits bits = BitsOf(dir);
  const blk_info_t other_occupied = BitsOf(Opposite(dir)).occupied;
  const mc::Plane<const Mv> others = MvView(*other_source);
  for (int row = 0; row < source->rows; ++row) {
    const blk_info_t* snapshot = info_snap->row<blk_info_t>(row);
    ForEachUnusual(snapshot, source->cols, bits.unmatched, 0, [&](int col) {
      // Leaves this block alone if its projection already passed; the return ends only the visit
      // to this block, not the row.
      if ((snapshot[col] & bits.projected_pass) != 0) return;
      Mv opposite = other_projected->at<Mv>(row, col);
      // With no vector of the other direction projected here, the block's own source vector is
      // followed at full length and the other field is read where it lands. If that is outside the
      // grid, neither the vector nor the info word changes.
      if ((snapshot[col] & other_occupied) == 0) {
        const Mv own = source->at<Mv>(row, col);
        const BlockPosition target = {row + BlocksFor(own.y), col + BlocksFor(own.x)};
        if (!others.Contains(target.row, target.col)) return;
        opposite = others.At(target.row, target.col);
      }
      projected->at<Mv>(row, col) = Reversed(opposite);
      // Marks the block as filled, or a later FillHoles on the same info words would overwrite the
      // repaired vector with the source vector.
      info->at<blk_info_t>(row, col) |= bits.occupied;
    });
  }
}

void FillHoles(const MvArrDesc_s* source, MvArrDesc_s* projected, const MvArrDesc_s* info, MvArrDesc_s* prj_flags,
               uint32_t dir) {
  for (int row = 0; row < source->rows; ++row) {
    FillHolesInRow(source->row<Mv>(row), info->row<blk_info_t>(row), source->cols, BitsOf(dir), projected->row<Mv>(row),
                   prj_flags->row<uint16_t>(row));
  }
}

void MarkCoverUncoverFallback(const MvArrDesc_s* source, const MvArrDesc_s* projected, MvArrDesc_s* info, uint32_t t,
                              uint32_t dir, const ProjectionConfig* projection) {
  const DirectionBits bits = BitsOf(dir);
  // Example with a shift of 2 and an offset of 16: a vector of length 40 gives a threshold of 16 +
  // 10 = 26. A difference of 26 then sets the mark and one of 25 does not.
  const int length_shift = std::min<int>(projection->PRJ_L1_NORM_SHIFT, kMaxLengthShift);
  const int offset = std::min<int>(projection->PRJ_L1_NORM_OFFSET, kMaxLengthOffset);
  const mc::Plane<const Mv> sources = MvView(*source);
  const mc::Plane<blk_info_t> words = FieldView<blk_info_t>(*info);
  for (int row = 0; row < sources.rows; ++row) {
    ForEachUnusual(words.Row(row), sources.cols, bits.unmatched, 0, [&](int col) {
      const Mv& vector = projected->at<Mv>(row, col);
      const BlockPosition origin = OriginOf(vector, row, col, WeightOf(t, dir));
      // Without a cross-checked vector at the origin there is nothing reliable to compare with, so
      // the block keeps its word.
      if (!sources.Contains(origin.row, origin.col) || (words.At(origin.row, origin.col) & bits.passed) == 0) return;
      const int difference = mc::Length(mc::Widen(vector) - mc::Widen(sources.At(origin.row, origin.col)));
      const int threshold = offset + (mc::Length(mc::Widen(vector)) >> length_shift);
      // The mark is only added, never cleared. The loop reads the passed bit of other blocks but
      // changes only this one, so the order of the rows does not matter.
      words.At(row, col) |= difference >= threshold ? kInfoOcclusionFallback : 0;
    });
  }
}

// Looks for vectors dragged away from a still overlay. The backward pass must come before the
// forward pass over the same flags, because it leaves kPrjBwdOverlayHit for the forward pass to
// find.
void zod::algo::FixOverlayRows(const MvArrDesc_s& source, const MvArrDesc_s& projected,
                               const MvArrDesc_s& other_projected, const MvArrDesc_s& info_snap,
                               const MvArrDesc_s& info, const MvArrDesc_s& prj_flags, uint32_t dir, uint32_t t,
                               mc::RowRange rows) {
  if (dir != kBackward && dir != kForward) return;
  const DirectionBits bits = BitsOf(dir);
  const blk_info_t own_marks = bits.unmatched | bits.unmatched_at_phase;
  const blk_info_t sound = bits.occupied | bits.projected_pass;
  const mc::Plane<const Mv> sources = MvView(source);
  for (int row = rows.begin; row < rows.end; ++row) {
    // Skips a block only if it is occupied, its projection passed and it has neither unmatched
    // mark of this direction.
    ForEachUnusual(info_snap.row<blk_info_t>(row), sources.cols, own_marks | sound, sound, [&](int col) {
      Mv& vector = projected.at<Mv>(row, col);
      const BlockPosition origin = OriginOf(vector, row, col, WeightOf(t, dir));
      // The cheap test on the length comes first: a vector of length 8 is left alone, while one of
      // length 9 has its origin examined. Contains must precede the search around the origin,
      // which expects a block of the grid.
      if (mc::Length(mc::Widen(vector)) <= kMaxHarmlessLength || !sources.Contains(origin.row, origin.col) ||
          !IsNearStillBlock(sources, FieldView<const blk_info_t>(info_snap), origin, bits.passed)) {
        return;
      }
      blk_info_t& word = info.at<blk_info_t>(row, col);
      uint16_t& flags = prj_flags.at<uint16_t>(row, col);
      // Both directions came from beside a still block, so this block is taken for overlay too:
      // both vectors become zero and both count as passed.
      if (dir == kForward && (flags & kPrjBwdOverlayHit) != 0) {
        vector = other_projected.at<Mv>(row, col) = Mv{};
        word |= kInfoBwdProjectedPass | kInfoFwdProjectedPass;
      } else {
        // With a hit in one direction, the unmatched mark moves to the opposite direction and the
        // vector itself stays.
        word = (word & ~own_marks) | BitsOf(Opposite(dir)).unmatched;
        if (dir == kBackward) flags |= kPrjBwdOverlayHit;
      }
    });
  }
}

// Runs the whole field as one band, without the checks of the SEBU form.
int32_t FixOSDAreas(const MvArrDesc_s* source, const MvArrDesc_s* /*other_source*/, MvArrDesc_s* projected,
                    MvArrDesc_s* other_projected, const MvArrDesc_s* info_snap, MvArrDesc_s* info,
                    MvArrDesc_s* prj_flags, uint32_t dir, uint32_t t, const ProjectionConfig* /*projection*/) {
  FixOverlayRows(*source, *projected, *other_projected, *info_snap, *info, *prj_flags, dir, t, AllRows(*source));
  return ZOX_OK;
}
