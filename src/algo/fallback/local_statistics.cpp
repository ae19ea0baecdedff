// What the local fallback update needs to know of a frame pair: where it has texture, and how it moves as a whole.
#include <algorithm>
#include <cstdlib>

#include "algo/core/blk_info.h"
#include "algo/fallback/cores.h"
#include "algo/fallback/fallback.h"
#include "algo/kernels/word_fields.h"

namespace zod::algo {

// Sets kAuxEdge in info_aux where a block's texture is strong in either frame, and returns how
// many blocks passed the test in this call. The flag is ORed in, so other bits of the word survive
// and an edge flag set earlier is not cleared.
SEBU_CLONES int32_t MarkEdges(const MvArrDesc_s& stats_a, const MvArrDesc_s& stats_b, const MvArrDesc_s& info_aux,
                              const LocalFallbackConfig& config, mc::RowRange rows) {
  const uint16_t threshold = config.LOCAL_FB_EDGE_SELF_SAD_THR;
  const int cols = stats_a.cols;
  uint16_t edges = 0;
  for (int row = rows.begin; row < rows.end; ++row) {
    const uint64_t *a = stats_a.row<uint64_t>(row), *b = stats_b.row<uint64_t>(row);
    uint16_t* __restrict aux = info_aux.row<uint16_t>(row);
    for (int col = 0; col < cols; ++col) {
      // The larger of the two self SADs decides and must lie strictly above the threshold: with
      // 100, the pair 40 and 100 is no edge, 40 and 101 is one.
      const bool edge = std::max(SelfSadOf(a[col]), SelfSadOf(b[col])) > threshold;
      aux[col] |= edge ? kAuxEdge : 0;
      edges += edge;
    }
  }
  return edges;
}

// Sums signed byte components through SumOver, whose sums are unsigned, by shifting each component
// up by 128 and taking the shift out at the end.
SEBU_CLONES VectorSum SumVectors(const MvArrDesc_s& vectors, mc::RowRange rows) {
  // Lanes count without sign.
  constexpr uint16_t kBias = 0x80;
  const BlockArea area = {rows, 0, vectors.cols};
  const auto [x, y] = SumOver(area, [&](int row, int col) SEBU_LAMBDA {
    // Flipping the top bit of each byte adds 128 to it: a component of -3 is 0xFD and becomes
    // 0x7D, or 125.
    const uint16_t biased = vectors.at<uint16_t>(row, col) ^ TwoCounts(kBias, kBias);
    return Counts(First(biased), Second(biased));
  });
  // The subtraction may wrap below zero in 32 unsigned bits, and the cast turns it back: 125 - 128
  // becomes -3.
  return {static_cast<int32_t>(x - kBias * area.size()), static_cast<int32_t>(y - kBias * area.size())};
}

}  // namespace zod::algo

using namespace zod::algo;

// Returns the edge count in any case. The means and large_motion are written only with
// lfb_mv_stats_en, so the caller must give them values beforehand.
int32_t AnalyzeStatsForUpdateLocalFbk(const MvArrDesc_s* stats_prev_x1, const MvArrDesc_s* stats_next_x1,
                                      const MvArrDesc_s* mv_fwd, const MvArrDesc_s* mv_bwd, const McConfig* config,
                                      MvArrDesc_s* info_aux, int32_t* mean_fwd_x, int32_t* mean_fwd_y,
                                      int32_t* mean_bwd_x, int32_t* mean_bwd_y, int32_t* large_motion) {
  constexpr int kLargeMotion = 32;  // pixels, |x| + |y|
  const mc::RowRange rows = AllRows(*stats_prev_x1);
  if (config->local.lfb_mv_stats_en) {
    // Signed, because the sums divided by it can be negative; the means truncate towards zero, so
    // -7 over 4 blocks gives -1. The field must not be empty.
    const int32_t blocks = stats_prev_x1->rows * stats_prev_x1->cols;
    const VectorSum forward = SumVectors(*mv_fwd, rows), backward = SumVectors(*mv_bwd, rows);
    *mean_fwd_x = forward.x / blocks;
    *mean_fwd_y = forward.y / blocks;
    *mean_bwd_x = backward.x / blocks;
    *mean_bwd_y = backward.y / blocks;
    *large_motion = std::abs(*mean_fwd_x) + std::abs(*mean_fwd_y) >= kLargeMotion;
  }
  return MarkEdges(*stats_prev_x1, *stats_next_x1, *info_aux, config->local, rows);
}
