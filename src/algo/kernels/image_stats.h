// The mean and the standard deviation of each 8x8 block of a luma plane, from its 16 pixels at even rows and columns.
// For one frame: ComputeBlockStats over all block rows, in as many bands as there are workers, then
// ClearOuterBlockStats.
#pragma once

#include <cstdint>

#include "mc/plane.h"
#include "zod_mv.h"
#include "zox/types.h"

namespace zod::algo {

// The element of a statistics array.
struct BlockStats {
  uint16_t deviation;       // 0 to 127, truncated
  uint8_t mean;             // rounded
  uint8_t other_stages[5];  // never written here
};
static_assert(sizeof(BlockStats) == 8);

// Fills the records of the block rows `band`, as far as `stats` has them. Bands are cut from dim.block_rows.
void ComputeBlockStats(const uint8_t* luma, const FrameBufDim& dim, const MvArrDesc_s& stats, mc::RowRange band);

// Sets mean and deviation to 0 for the blocks that are not wholly inside the frame.
void ClearOuterBlockStats(const FrameBufDim& dim, const MvArrDesc_s& stats);

}  // namespace zod::algo

// The two halves of that work for one block row. `sums` has two words a block: the sum of its samples and of their
// squares. A word of `mean_deviation` has the mean in its low half and the deviation in its high half.
ZOX_API void findBlockSums8x8(int blocks, const uint8_t* luma, int stride, uint32_t* sums);
ZOX_API void findBlockSums16x16(int blocks, const uint8_t* luma, int stride, uint32_t* sums);
ZOX_API void CalculateBlockMeanVar(int blocks, const uint32_t* sums, uint32_t* mean_deviation);
