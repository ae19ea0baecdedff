// Turns the occlusion marks into the weights with which the two frames are blended.
#include <algorithm>
#include <cstdlib>
#include <iterator>

#include "algo/kernels/window_sums.h"
#include "algo/kernels/word_fields.h"
#include "algo/project/project.h"
#include "mc/mv_lanes.h"

using namespace zod::algo;
using mc::MaskIf;

namespace {

constexpr int kSpreadWindow = 3;
// 5 x 5 blocks give counts up to 25, which fit in a byte. Packed counts can therefore be summed as
// whole words without a carry from the low byte into the high one: 25 of both is 0x1919.
constexpr int kWeightWindow = 5;
constexpr int kWeightTableSide = std::size(BlendConfig{}.blend_wgt_table);
constexpr int kNormTableSide = std::size(BlendConfig{}.blend_norm_table);

// Two counts in a word: uncover marks in the low byte, cover marks in the high byte.
SEBU_CLONES void CountMarks(const blk_info_t* info, int cols, uint16_t* __restrict counts) {
  for (int col = 0; col < cols; ++col) {
    // MaskIf turns a condition into a bit mask, which keeps the loop free of branches. A block
    // with both kinds of mark adds 0x0101 and counts on both sides.
    counts[col] =
        (MaskIf((info[col] & kInfoAnyUncover) != 0) & 0x0001) | (MaskIf((info[col] & kInfoAnyCover) != 0) & 0x0100);
  }
}

SEBU_INLINE uint16_t UncoverCount(uint16_t counts) { return counts & 0xFF; }
SEBU_INLINE uint16_t CoverCount(uint16_t counts) { return counts >> 8; }

const uint16_t* MarksAround(WindowSums& sums, const MvArrDesc_s& info, int row) {
  // `sums` has to be created with the dimensions of `info`; the callback supplies the counts of
  // whichever row the window asks for.
  return sums.Around(row, [&](int r, uint16_t* counts) { CountMarks(info.row<blk_info_t>(r), info.cols, counts); });
}

// Gives an unmarked block the mark that prevails around it. With a threshold of 3, counts of 4
// uncover and 1 cover set kInfoUncoverAtPhase; 4 and 4 set nothing, because a tie leaves `mark` at
// 0. `info` must not overlap the snapshot or the counts.
SEBU_CLONES void SpreadMarksInRow(const blk_info_t* snapshot, const uint16_t* counts, int cols, uint16_t threshold,
                                  blk_info_t* __restrict info) {
  for (int col = 0; col < cols; ++col) {
    const uint16_t uncover = UncoverCount(counts[col]);
    const uint16_t cover = CoverCount(counts[col]);
    const uint16_t mark =
        (MaskIf(uncover > cover) & kInfoUncoverAtPhase) | (MaskIf(cover > uncover) & kInfoCoverAtPhase);
    const bool unmarked = (snapshot[col] & (kInfoAnyUncover | kInfoAnyCover)) == 0;
    info[col] |= mark & MaskIf(unmarked & (std::max(uncover, cover) >= threshold));
  }
}

SEBU_CLONES void WeighRow(const uint16_t* counts, int cols, const BlendPair* table, BlendPair* pairs) {
  uint16_t places[kMvRowElements];
  for (int col = 0; col < cols; ++col) {
    // Halving maps counts of 0 to 25 to 0 to 12, so 2 and 3 share a table entry and a single mark
    // counts as none. `places` limits a row to kMvRowElements columns.
    places[col] = mc::PlaceOf(UncoverCount(counts[col]) / 2, CoverCount(counts[col]) / 2, kWeightTableSide);
  }
  mc::Gather(table, places, cols, pairs);
}

// weight * share / 256, rounded, in steps of 4.
SEBU_INLINE uint16_t NormIndex(uint16_t weight, uint16_t share) {
  // For weight 255 and share 128: (32640 + 128) >> 10 = 32. Even a share of 256 gives 65408, which
  // still fits in 16 bits; a larger share could wrap before the limit is applied.
  return std::min<uint16_t>(static_cast<uint16_t>(weight * share + 128) >> 10, kNormTableSide - 1);
}

SEBU_CLONES void ModulateRow(const BlendPair* raw, int cols, uint16_t t, const BlendPair* table, BlendPair* pairs) {
  const uint16_t* words = reinterpret_cast<const uint16_t*>(raw);  // the cover weight is the low byte
  uint16_t places[kMvRowElements];
  for (int col = 0; col < cols; ++col) {
    // The cover weight is scaled by t and the other weight by the rest of the phase, so t must not
    // exceed kPhaseNext. At t = 0 the cover index is 0 whatever the weight.
    places[col] =
        mc::PlaceOf(NormIndex(words[col] & 0xFF, t), NormIndex(words[col] >> 8, kPhaseNext - t), kNormTableSide);
  }
  mc::Gather(table, places, cols, pairs);
}

// The two weights add up to kFullWeight, so `cover` has to lie between 0 and that.
BlendPair WithCoverWeight(int cover) {
  return {static_cast<uint8_t>(cover), static_cast<uint8_t>(kFullWeight - cover)};
}

// |x| + |y| of the mean vector, each rounded towards zero.
SEBU_CLONES int MeanMotion(const MvArrDesc_s& field) {
  const int blocks = field.rows * field.cols;
  // An empty field counts as still and must not reach the divisions.
  if (blocks == 0) return 0;
  int sum_x = 0;
  int sum_y = 0;
  for (int row = 0; row < field.rows; ++row) {
    const mc::Mv* vectors = field.row<mc::Mv>(row);
    for (int col = 0; col < field.cols; ++col) {
      const mc::WideMv v = mc::Widen(vectors[col]);
      sum_x += v.x;
      sum_y += v.y;
    }
  }
  // Opposite vectors cancel out: (8, 0) and (-8, 0) give 0. A sum of -7 over 4 blocks becomes -1
  // and adds 1.
  return std::abs(sum_x / blocks) + std::abs(sum_y / blocks);
}

}  // namespace

void zod::algo::SpreadOcclusionMarks(const MvArrDesc_s& info_snap, const MvArrDesc_s& info, const BlendConfig& config,
                                     mc::RowRange rows) {
  // Marks are counted in the snapshot and written to `info`, so a new mark cannot spread further
  // within the same pass, and separate row ranges can be worked on independently.
  WindowSums marks(info_snap.rows, info_snap.cols, kSpreadWindow, kSpreadWindow);
  for (int row = rows.begin; row < rows.end; ++row) {
    SpreadMarksInRow(info_snap.row<blk_info_t>(row), MarksAround(marks, info_snap, row), info_snap.cols,
                     config.BLENDWGT_OCCL_THR, info.row<blk_info_t>(row));
  }
}

void zod::algo::WeighOcclusionMarks(const MvArrDesc_s& info, const MvArrDesc_s& blend_map, const BlendConfig& config,
                                    mc::RowRange rows) {
  BlendPair table[kWeightTableSide * kWeightTableSide];
  for (int i = 0; i < kWeightTableSide * kWeightTableSide; ++i) {
    // blend_wgt_table holds the weight of the other side, hence the subtraction; blend_norm_table
    // in ModulateBlendWeights holds the cover weight itself.
    table[i] = WithCoverWeight(kFullWeight - config.blend_wgt_table[i / kWeightTableSide][i % kWeightTableSide]);
  }
  // The window reaches two rows beyond the range, so spreading has to be finished in those rows as
  // well before weighing starts.
  WindowSums marks(info.rows, info.cols, kWeightWindow, kWeightWindow);
  for (int row = rows.begin; row < rows.end; ++row) {
    WeighRow(MarksAround(marks, info, row), info.cols, table, blend_map.row<BlendPair>(row));
  }
}

void CoverUncoverFactorComputation(const MvArrDesc_s* info_snap, MvArrDesc_s* info, MvArrDesc_s* blend_map,
                                   const MvArrDesc_s* /*fb_map*/, const McConfig* config) {
  SpreadOcclusionMarks(*info_snap, *info, config->blend, AllRows(*info));
  WeighOcclusionMarks(*info, *blend_map, config->blend, AllRows(*info));
}

void ModulateBlendWeights(const MvArrDesc_s* raw_map, MvArrDesc_s* blend_map, uint32_t t, const McConfig* config) {
  BlendPair table[kNormTableSide * kNormTableSide];
  for (int i = 0; i < kNormTableSide * kNormTableSide; ++i) {
    table[i] = WithCoverWeight(config->blend.blend_norm_table[i / kNormTableSide][i % kNormTableSide]);
  }
  for (int row = 0; row < raw_map->rows; ++row) {
    ModulateRow(raw_map->row<BlendPair>(row), raw_map->cols, t, table, blend_map->row<BlendPair>(row));
  }
}

uint32_t AnalyzeMVandEnableGradFilter(const MvArrDesc_s* mv, const McConfig* config) {
  const uint32_t mode = config->interp.grad_filter_mode;
  // Modes 0 to 2 are taken as they are, and 3 and 4 stand for 1 and 2 if there is enough motion.
  // With mode 4 and a threshold of 8, a mean of (5, -4) measures 9 and gives 2, while (3, -4)
  // measures 7 and gives 0.
  if (mode <= 2) return mode;
  if (mode > 4) return 0;
  return MeanMotion(*mv) < config->interp.grad_filter_mv_thr ? 0 : mode - 2;
}
