// Logos, captions and menus stand still while the picture moves behind them, and its vectors would drag them along.
//
//   1 candidates  textured blocks that match well without motion
//   2 confirmed   candidates with zero vectors around them, now or in the pair before
//   3 zeroed      confirmed blocks, and their neighbours if those match about as well without motion
//   4 the two scratch marks are cleared
//
// All but phase 3 leave the outermost ring of the grid alone.
#include <algorithm>

#include "algo/kernels/window_sums.h"
#include "algo/kernels/word_fields.h"
#include "algo/refine/refine.h"
#include "mc/mv_lanes.h"

using namespace zod::algo;
using mc::MaskIf;
using mc::Mv;
using mc::Packed;

namespace {

using OverlayConfig = small_object_controls_t;

// Both bits are borrowed: whatever they held inside the ring is lost once the phases have run.
// Phase 3 also reads the ring, where no phase sets or clears them, so a kConfirmed bit found there
// on entry counts as confirmed.
constexpr blk_info_t kCandidate = kInfoLocalFallback;
constexpr blk_info_t kConfirmed = kInfoOcclusionFallback;

// The window in which zero vectors are counted.
constexpr int kZeroWindowHeight = 5;
// 5 x 9 blocks give a count of 45 at most. That fits a byte, so two counts packed in one 16-bit
// word can be summed together without a carry from the low into the high one.
constexpr int kZeroWindowWidth = 9;

// One row of the three SAD fields.
struct SadRow {
  SadRow(const MvArrDesc_s& stats_prev, const MvArrDesc_s& stats_next, const MvArrDesc_s& zero_field, int row)
      : fwd(stats_prev.row<sad_comps_t>(row)),
        bwd(stats_next.row<sad_comps_t>(row)),
        zero(zero_field.row<sad_comps_t>(row)) {}

  SEBU_INLINE uint16_t Still(int col) const { return zero[col].c1; }
  // A smaller SAD is a better match, hence the minimum here and the maximum for the worse one.
  SEBU_INLINE uint16_t BetterMatch(int col) const { return std::min(fwd[col].c2, bwd[col].c2); }
  SEBU_INLINE uint16_t WorseMatch(int col) const { return std::max(fwd[col].c2, bwd[col].c2); }
  SEBU_INLINE uint16_t LesserTexture(int col) const { return std::min(fwd[col].c3, bwd[col].c3); }

  const sad_comps_t* fwd;
  const sad_comps_t* bwd;
  const sad_comps_t* zero;
};

// One row of both vector fields of a pair.
struct VectorRow {
  VectorRow(const MvArrDesc_s& bwd_field, const MvArrDesc_s& fwd_field, int row)
      : bwd(bwd_field.row<Mv>(row)), fwd(fwd_field.row<Mv>(row)) {}

  // The OR is zero only if both components of both vectors are zero.
  SEBU_INLINE bool BothZero(int col) const { return (Packed(bwd[col]) | Packed(fwd[col])) == 0; }

  const Mv* bwd;
  const Mv* fwd;
};

// By how much `a` exceeds `b`, or 0. It keeps comparisons with a margin within 16 bits.
SEBU_INLINE uint16_t Excess(uint16_t a, uint16_t b) { return static_cast<uint16_t>(std::max(a, b) - b); }

// The ring is cut off the whole grid, not off each band: with 135 rows, the bands 0 to 68 and 68
// to 135 become 1 to 68 and 68 to 134. A grid of fewer than 3 columns has no inside; the end 0
// lies below the smallest begin, 1, so the loops do not run.
mc::RowRange InnerRows(const MvArrDesc_s& grid, int row_begin, int row_end) {
  return {std::max(row_begin, 1), grid.cols < 3 ? 0 : std::min(row_end, grid.rows - 1)};
}

// The match gets clearly worse with a shift of one pixel.
SEBU_CLONES void MarkSharpMinima(SadRow sads, int cols, OverlayConfig config, blk_info_t* __restrict info) {
  for (int col = 1; col < cols - 1; ++col) {
    const int still = sads.Still(col);
    const int worse_shift = std::max(sads.zero[col].c2, sads.zero[col].c3);
    const int better_shift = std::min(sads.zero[col].c2, sads.zero[col].c3);
    // One shift must hurt a lot, and the other at least a little. With margins of 100 and 10 and a
    // still SAD of 40, shifts of 90 and 55 pass, as 90 > 80 and 40 <= 45. Shifts of 90 and 45
    // fail, as 40 > 35: a straight edge that slides along itself is no sharp minimum.
    const bool sharp = ((worse_shift > 2 * still) | (worse_shift - config.osd_shift_margin_max > still)) &
                       (still <= better_shift - config.osd_shift_margin_min);
    // A block whose backward vector already matches closely is left out, however sharp its minimum
    // is.
    const bool candidate = sharp & (still < config.osd_zero_sad_max) & (sads.bwd[col].c2 > config.osd_best_sad_min);
    info[col] = WithBits(info[col], kCandidate, MaskIf(candidate));
  }
}

// The block has texture; less will do if it stood still in the pair before.
SEBU_CLONES void MarkTextured(SadRow sads, VectorRow before, int cols, OverlayConfig config,
                              blk_info_t* __restrict info) {
  for (int col = 1; col < cols - 1; ++col) {
    const uint16_t texture = sads.LesserTexture(col);
    const bool textured = (texture > config.osd_self_sad_min) & (sads.WorseMatch(col) > config.osd_best_sad_min);
    // The lower texture limit applies only where both vectors of the pair before were zero, and
    // then the backward match alone must exceed osd_best_sad_min.
    const bool stood_still =
        before.BothZero(col) & (texture > config.osd_still_self_sad_min) & (sads.bwd[col].c2 > config.osd_best_sad_min);
    const bool candidate = (textured | stood_still) & (sads.Still(col) < config.osd_zero_sad_max);
    // The bit is written for failing blocks too, which removes a mark left in the word from
    // before.
    info[col] = WithBits(info[col], kCandidate, MaskIf(candidate));
  }
}

// Two counts in a word: the backward field's in the low byte, the forward field's in the high byte.
SEBU_CLONES void CountZeroVectors(VectorRow vectors, int cols, uint16_t* __restrict counts) {
  for (int col = 0; col < cols; ++col) {
    // A window with 45 backward and 3 forward zeros sums to 0x032D, from which LesserCount takes
    // 3.
    counts[col] = (Packed(vectors.bwd[col]) == 0 ? 0x0001 : 0) | (Packed(vectors.fwd[col]) == 0 ? 0x0100 : 0);
  }
}

// Taking the lesser count means that a limit has to be reached in both fields, not in one of them.
SEBU_INLINE uint16_t LesserCount(uint16_t counts) { return std::min<uint16_t>(counts & 0xFF, counts >> 8); }

SEBU_CLONES void Confirm(SadRow sads, VectorRow now, VectorRow before, const uint16_t* zeros_now,
                         const uint16_t* zeros_before, int cols, OverlayConfig config, blk_info_t* __restrict info) {
  for (int col = 1; col < cols - 1; ++col) {
    const uint16_t still = sads.Still(col);
    // What standing still costs against the better of the two vectors; 0 means that it matches at
    // least as well as both.
    const uint16_t loss = Excess(still, sads.BetterMatch(col));
    // With a margin of 100, a still SAD of 50 against matches of 60 and 200 passes: the loss is 0,
    // and the worse match exceeds it by 150.
    const bool better_still = (loss == 0) & (Excess(sads.WorseMatch(col), still) > config.osd_confirm_margin);
    const bool among_zeros = (LesserCount(zeros_before[col]) >= config.osd_prev_zero_cnt) |
                             (LesserCount(zeros_now[col]) >= config.osd_zero_cnt);
    // Here a small loss is tolerated, but the block must have stood still before and have enough
    // zeros around it now.
    const bool stays_still = before.BothZero(col) & (LesserCount(zeros_now[col]) >= config.osd_still_zero_cnt) &
                             (loss <= config.osd_still_margin);
    // Two zero vectors now are enough for a candidate, without any look at its surroundings. A
    // block that phase 1 did not mark is never confirmed here.
    const bool confirmed = (better_still & among_zeros) | now.BothZero(col) | stays_still;
    info[col] = WithBits(info[col], kConfirmed, MaskIf(confirmed & ((info[col] & kCandidate) != 0)));
  }
}

SEBU_CLONES void CountConfirmed(const blk_info_t* info, int cols, uint16_t* __restrict counts) {
  for (int col = 0; col < cols; ++col) counts[col] = (info[col] & kConfirmed) != 0;
}

// |x + y|, not |x| + |y|: a vector along the anti-diagonal never counts as large.
SEBU_INLINE uint16_t DiagonalSpeed(const Mv& vector) {
  const mc::WideMv v = mc::Widen(vector);
  return mc::Magnitude(static_cast<int16_t>(v.x + v.y));
}

SEBU_CLONES void ZeroVectors(SadRow sads, const uint16_t* confirmed_around, int cols, OverlayConfig config,
                             Mv* __restrict bwd, Mv* __restrict fwd, blk_info_t* __restrict info) {
  // The outermost columns are included: a block of the ring can lose its vectors as the neighbour
  // of a confirmed block.
  for (int col = 0; col < cols; ++col) {
    const uint16_t loss = Excess(sads.Still(col), sads.BetterMatch(col));
    // Must be read before the vectors are overwritten below.
    const bool fast = std::max(DiagonalSpeed(bwd[col]), DiagonalSpeed(fwd[col])) > config.osd_mv_mag_max;
    // Fast vectors are given up more readily. With margins of 20 and 60, a loss of 40 zeroes a
    // neighbour only if one of its vectors is fast.
    const bool small_loss = (loss <= config.osd_clear_margin) | (fast & (loss <= config.osd_clear_margin_moving));
    // A confirmed block is zeroed whatever its loss; the margins decide for its neighbours.
    const uint16_t zeroed = MaskIf(((info[col] & kConfirmed) != 0) | (small_loss & (confirmed_around[col] != 0)));
    mc::StorePacked(bwd[col], Packed(bwd[col]) & ~zeroed);
    mc::StorePacked(fwd[col], Packed(fwd[col]) & ~zeroed);
    // A zeroed vector counts as having passed the cross check, in both directions. The kConfirmed
    // bit stays as it is, so the counts for the rows that follow do not depend on rows already
    // zeroed.
    info[col] |= zeroed & (kInfoBwdPassed | kInfoFwdPassed);
  }
}

// The zero vectors of both fields of a pair around each block.
class ZeroCounts {
 public:
  // The fields are kept by reference and must outlive the object. `grid` gives the size for both,
  // so the fields of the pair before are read with the size of the present one.
  ZeroCounts(const MvArrDesc_s& bwd, const MvArrDesc_s& fwd, const MvArrDesc_s& grid)
      : bwd_(bwd),
        fwd_(fwd),
        cols_(grid.cols),
        sums_(grid.rows, grid.cols, kZeroWindowHeight, kZeroWindowWidth, WindowSums::Outside::kRepeated) {}

  // The window asks for the rows it needs, so `r` can be a row outside the caller's band.
  const uint16_t* Around(int row) {
    return sums_.Around(row, [&](int r, uint16_t* counts) { CountZeroVectors({bwd_, fwd_, r}, cols_, counts); });
  }

 private:
  const MvArrDesc_s& bwd_;
  const MvArrDesc_s& fwd_;
  int cols_;
  WindowSums sums_;
};

}  // namespace

void SEBU_OSD_handling_K1(const MvArrDesc_s* mv_bwd, const MvArrDesc_s* prev_mv_bwd, const MvArrDesc_s* prev_mv_fwd,
                          MvArrDesc_s* info_field, const McConfig* mc_config, const MvArrDesc_s* stats_prev_x1,
                          const MvArrDesc_s* stats_next_x1, const MvArrDesc_s* sad_comps_zero, int32_t row_begin,
                          int32_t row_end) {
  const mc::RowRange rows = InnerRows(*mv_bwd, row_begin, row_end);
  for (int row = rows.begin; row < rows.end; ++row) {
    const SadRow sads(*stats_prev_x1, *stats_next_x1, *sad_comps_zero, row);
    blk_info_t* info = info_field->row<blk_info_t>(row);
    // The choice holds for the whole grid. Only the second test reads the fields of the pair
    // before.
    if (mc_config->interp.osd_sel == 0) {
      MarkSharpMinima(sads, mv_bwd->cols, mc_config->interp, info);
    } else {
      MarkTextured(sads, {*prev_mv_bwd, *prev_mv_fwd, row}, mv_bwd->cols, mc_config->interp, info);
    }
  }
}

void SEBU_OSD_handling_K2(const MvArrDesc_s* mv_bwd, const MvArrDesc_s* mv_fwd, const MvArrDesc_s* prev_mv_bwd,
                          const MvArrDesc_s* prev_mv_fwd, MvArrDesc_s* info_field, const McConfig* mc_config,
                          const MvArrDesc_s* stats_prev_x1, const MvArrDesc_s* stats_next_x1,
                          const MvArrDesc_s* sad_comps_zero, uint32_t first_frame, int32_t row_begin, int32_t row_end) {
  // Stands in for the counts of the pair before when there was none. Zeros fail any
  // osd_prev_zero_cnt above 0, so the surroundings are then judged by the present pair.
  static constexpr uint16_t kNoZeros[kMvRowElements] = {};
  // The window reaches two rows beyond the band, into vectors that phase 3 overwrites. Every band
  // of this phase must be done before phase 3 starts. The bands themselves touch only the info
  // words of their own rows.
  ZeroCounts zeros_now(*mv_bwd, *mv_fwd, *mv_bwd);
  ZeroCounts zeros_before(*prev_mv_bwd, *prev_mv_fwd, *mv_bwd);
  const mc::RowRange rows = InnerRows(*mv_bwd, row_begin, row_end);
  for (int row = rows.begin; row < rows.end; ++row) {
    Confirm({*stats_prev_x1, *stats_next_x1, *sad_comps_zero, row}, {*mv_bwd, *mv_fwd, row},
            {*prev_mv_bwd, *prev_mv_fwd, row}, zeros_now.Around(row),
            first_frame != 0 ? kNoZeros : zeros_before.Around(row), mv_bwd->cols, mc_config->interp,
            info_field->row<blk_info_t>(row));
  }
}

void SEBU_OSD_handling_K3(MvArrDesc_s* mv_bwd, MvArrDesc_s* mv_fwd, MvArrDesc_s* info_field, const McConfig* mc_config,
                          const MvArrDesc_s* stats_prev_x1, const MvArrDesc_s* stats_next_x1,
                          const MvArrDesc_s* sad_comps_zero, int32_t row_begin, int32_t row_end) {
  const int cols = mv_bwd->cols;
  WindowSums confirmed(mv_bwd->rows, cols, 3, 3);
  // Reads the marks of the rows above and below too, so they must be final there, and phase 4 must
  // not have cleared them yet.
  const auto count = [&](int r, uint16_t* counts) { CountConfirmed(info_field->row<blk_info_t>(r), cols, counts); };
  // The band is only clipped to the grid, without InnerRows, so that the ring can be zeroed as
  // well.
  for (int row = std::max(row_begin, 0); row < std::min<int>(row_end, mv_bwd->rows); ++row) {
    ZeroVectors({*stats_prev_x1, *stats_next_x1, *sad_comps_zero, row}, confirmed.Around(row, count), cols,
                mc_config->interp, mv_bwd->row<Mv>(row), mv_fwd->row<Mv>(row), info_field->row<blk_info_t>(row));
  }
}

void SEBU_OSD_handling_K4(const MvArrDesc_s* mv_bwd, MvArrDesc_s* info_field, int32_t row_begin, int32_t row_end) {
  // Covers the same inner area in which phases 1 and 2 write the marks, so none of theirs is left
  // behind.
  ClearBits(*info_field, kCandidate | kConfirmed, InnerRows(*mv_bwd, row_begin, row_end), 1, mv_bwd->cols - 1);
}

void OSD_handling(MvArrDesc_s* mv_bwd, MvArrDesc_s* mv_fwd, const MvArrDesc_s* prev_mv_bwd,
                  const MvArrDesc_s* prev_mv_fwd, MvArrDesc_s* info_field, const McConfig* mc_config,
                  const MvArrDesc_s* stats_prev_x1, const MvArrDesc_s* stats_next_x1, const MvArrDesc_s* sad_comps_zero,
                  uint32_t first_frame) {
  // Each phase finishes the whole grid before the next begins. That is what lets phase 2 count
  // untouched vectors and phase 3 see the confirmed marks of all neighbours.
  const int rows = mv_bwd->rows;
  SEBU_OSD_handling_K1(mv_bwd, prev_mv_bwd, prev_mv_fwd, info_field, mc_config, stats_prev_x1, stats_next_x1,
                       sad_comps_zero, 0, rows);
  SEBU_OSD_handling_K2(mv_bwd, mv_fwd, prev_mv_bwd, prev_mv_fwd, info_field, mc_config, stats_prev_x1, stats_next_x1,
                       sad_comps_zero, first_frame, 0, rows);
  SEBU_OSD_handling_K3(mv_bwd, mv_fwd, info_field, mc_config, stats_prev_x1, stats_next_x1, sad_comps_zero, 0, rows);
  SEBU_OSD_handling_K4(mv_bwd, info_field, 0, rows);
}
