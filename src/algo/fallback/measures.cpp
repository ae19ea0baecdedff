/*
 * Counts flagged blocks and averages luma over a frame's block records.
 */
#include "algo/fallback/measures.h"

namespace zod::algo {

SEBU_CLONES uint32_t CountMarked(const MvArrDesc_s& words, uint16_t bit, BlockArea area) {
  return SumOver(area,
                 [&](int row, int col) SEBU_LAMBDA { return Counts((words.at<uint16_t>(row, col) & bit) != 0); })[0];
}

SEBU_CLONES int32_t MeanLuma(const MvArrDesc_s& stats) {
  constexpr int kShift = 16;
  uint64_t sum = 0;
  for (int row = 0; row < stats.rows; ++row) {
    const uint64_t* records = stats.row<uint64_t>(row);
    // The mask is 0xFF0000, because the shift binds before the AND; the luma is summed in place
    // and shifted down once at the end.
    for (int col = 0; col < stats.cols; ++col) sum += records[col] & 0xFF << kShift;
  }
  return static_cast<int32_t>((sum >> kShift) / (stats.rows * stats.cols));
}

}  // namespace zod::algo
