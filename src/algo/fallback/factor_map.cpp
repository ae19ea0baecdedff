// What the fallback factors do to one output.
#include <algorithm>
#include <cassert>
#include <iterator>

#include "algo/core/blk_info.h"
#include "algo/fallback/cores.h"
#include "algo/fallback/fallback.h"
#include "algo/kernels/column_loop.h"
#include "algo/kernels/window_sums.h"
#include "algo/kernels/word_fields.h"

namespace zod::algo {
namespace {

// Seven blocks each way. No block weighs more than 3, so a full window sums to at most 49 * 3 =
// 147, well within uint16_t.
constexpr int kWindow = 7;
constexpr int kFactors = std::size(BlendConfig{}.fbk_local_factor_lut);

SEBU_CLONES void WeighMarks(const blk_info_t* info, int cols, uint16_t* weights) {
  ForEachColumn(0, cols, [=](ptrdiff_t col) SEBU_LAMBDA {
    // The weights are or-ed, not added: a block with both marks counts 3 | 1 = 3, the same as an
    // occlusion alone.
    weights[col] = (info[col] & kInfoOcclusionFallback ? 3 : 0) | (info[col] & kInfoLocalFallback ? 1 : 0);
  });
}

// The entries are FallbackEntry.
SEBU_CLONES void SetFactors(uint16_t* entries, int begin, int end, uint8_t factor) {
  // Only the bits under 0xFF are replaced; the rest of the entry stays as it was.
  ForEachColumn(begin, end, [=](ptrdiff_t col) SEBU_LAMBDA { entries[col] = WithBits(entries[col], 0xFF, factor); });
}

SEBU_CLONES bool AnyMarks(const uint16_t* counts, int cols) {
  uint16_t any = 0;
  ForEachColumn(0, cols, [&](ptrdiff_t col) SEBU_LAMBDA { any |= counts[col]; });
  return any != 0;
}

}  // namespace

BlockArea ActiveArea(const black_border_coords_t& box, const MvArrDesc_s& grid, int margin) {
  // `last` is inclusive and the returned end is not, hence + 2: blocks 10 to 20 in a grid of 100
  // give 9 up to, not including, 22.
  const auto span = [&](int64_t first, int64_t last, int size) {
    // Keeps the bounds of the clamp in order on a tiny grid: size 6 with margin 4 gives limit 4,
    // and so the empty range 4 to 4.
    const int64_t limit = std::max(size - margin, margin);
    const int64_t begin = std::clamp<int64_t>(first - 1, margin, limit);
    // The end is clamped from `begin` up, so a reversed box gives an empty range, not a negative
    // one.
    return mc::RowRange{static_cast<int>(begin), static_cast<int>(std::clamp(last + 2, begin, limit))};
  };
  const mc::RowRange cols = span(box.left, box.right, grid.cols);
  return {span(box.top, box.bottom, grid.rows), cols.begin, cols.end};
}

void MapFactors(const MvArrDesc_s& info, const MvArrDesc_s& fb_map, BlockArea area, const McConfig& config,
                int32_t gfb_factor) {
  // Outside the partial mode the global factor is a floor: with 20, a table entry of 8 becomes 20
  // and one of 40 stays.
  const int32_t least = config.fallback.FBK_PARTIAL_FB_MODE ? 0 : gfb_factor;
  uint8_t factors[kFactors];
  for (int i = 0; i < kFactors; ++i) factors[i] = std::max<int32_t>(config.blend.fbk_local_factor_lut[i], least);

  // The sums cover the whole grid, so marks just outside the area still count for blocks at its
  // edge.
  WindowSums marks(info.rows, info.cols, kWindow, kWindow);
  for (int row = area.rows.begin; row < area.rows.end; ++row) {
    const uint16_t* counts =
        marks.Around(row, [&](int r, uint16_t* weights) { WeighMarks(info.row<blk_info_t>(r), info.cols, weights); });
    uint16_t* words = fb_map.row<uint16_t>(row);
    // Every block first gets the factor for no marks, and those with a count are then corrected.
    // Counts past the table use its last entry.
    SetFactors(words, 0, info.cols, factors[0]);
    if (AnyMarks(counts, info.cols)) {
      FallbackEntry* entries = fb_map.row<FallbackEntry>(row);
      ForEachUnusual(counts, info.cols, UINT16_MAX, 0,
                     [&](int col) { entries[col].factor = factors[std::min<int>(counts[col], kFactors - 1)]; });
    }
    // This must follow the lookup, which also wrote factors outside the area's columns.
    if (area.left > 0) SetFactors(words, 0, area.left, kFullFallback);
    if (area.right < info.cols) SetFactors(words, area.right, info.cols, kFullFallback);
  }
}

void MapBorderRows(const MvArrDesc_s& fb_map, mc::RowRange rows, mc::RowRange active, int cols) {
  for (int row = rows.begin; row < rows.end; ++row) {
    if (row < active.begin || row >= active.end) SetFactors(fb_map.row<uint16_t>(row), 0, cols, kFullFallback);
  }
}

}  // namespace zod::algo

using namespace zod::algo;

void FallbackFactorComputation(const MvArrDesc_s* info, MvArrDesc_s* fb_map, const black_border_coords_t* box,
                               const McConfig* config, int32_t global_fallback_factor) {
  assert(global_fallback_factor >= 0 && global_fallback_factor <= 64);
  const BlockArea area = ActiveArea(*box, *info);
  MapFactors(*info, *fb_map, area, *config, global_fallback_factor);
  // Together the two calls write each row once. With an empty area, everything gets kFullFallback.
  MapBorderRows(*fb_map, AllRows(*info), area.rows, info->cols);
}

int32_t update_interp_point(int32_t t, uint32_t step) {
  // Doubled in 64 bits, so a large step cannot wrap. Phase 100 with step 10 gives 80, and 200
  // gives 220; the exact middle goes down.
  const int64_t distance = 2 * int64_t{step};
  return static_cast<int32_t>(t > kPhaseNext / 2 ? std::min<int64_t>(t + distance, kPhaseNext)
                                                 : std::max<int64_t>(t - distance, 0));
}

int32_t update_interp_point_localfallback(int32_t t) { return t > kPhaseNext / 2 ? kPhaseNext - 1 : 1; }
