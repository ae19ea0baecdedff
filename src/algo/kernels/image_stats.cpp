#include "algo/kernels/image_stats.h"

#include <algorithm>
#include <array>
#include <cstring>

#include "algo/core/blk_info.h"
#include "algo/kernels/column_loop.h"

namespace {

using zod::algo::kBlockSize;

constexpr int kSamplesAcross = 4;  // of a block, and as many down
constexpr int kSamples = kSamplesAcross * kSamplesAcross;

struct SampleSums {
  uint32_t sum;
  uint32_t squares;
};

SEBU_INLINE uint8_t RoundedMean(uint32_t sum) {
  return static_cast<uint8_t>(std::min((sum + kSamples / 2) / kSamples, 255u));
}

// The square root of the variance, bit by bit: exact, and in 16-bit lanes.
SEBU_INLINE uint16_t Deviation(SampleSums sums) {
  const uint32_t variance = (kSamples * sums.squares - sums.sum * sums.sum) / (kSamples * kSamples);
  const uint16_t limit = static_cast<uint16_t>(std::min(variance, 0xFFFFu));
  uint16_t root = 0;
#pragma GCC unroll 7
  for (int bit = 6; bit >= 0; --bit) {
    const uint16_t larger = static_cast<uint16_t>(root | 1 << bit);
    root = static_cast<uint16_t>(larger * larger) <= limit ? larger : root;
  }
  return root;
}

// Over the pixels at even rows and columns of each block of `size`.
void SumBlocks(int blocks, int size, const uint8_t* luma, ptrdiff_t stride, uint32_t* sums) {
  for (int block = 0; block < blocks; ++block) {
    SampleSums total = {};
    for (int y = 0; y < size; y += 2) {
      for (int x = 0; x < size; x += 2) {
        const uint32_t sample = luma[y * stride + block * size + x];
        total.sum += sample;
        total.squares += sample * sample;
      }
    }
    sums[2 * block] = total.sum;
    sums[2 * block + 1] = total.squares;
  }
}

// The sum of the four 16-bit lanes that a block has in a row, which must fit one lane.
SEBU_INLINE uint32_t SumOfLanes(const uint16_t* lanes) {
  uint32_t left, right;
  std::memcpy(&left, lanes, sizeof(left));
  std::memcpy(&right, lanes + 2, sizeof(right));
  const uint32_t pair = left + right;
  return (pair & 0xFFFF) + (pair >> 16);
}

// The same sums for 8x8 blocks, first down and then across. To stay within 16-bit lanes, the high and the low bytes of
// the squares are added up apart.
SEBU_CLONES void ComputeStatsRow(const uint8_t* const (&lines)[kSamplesAcross], int blocks,
                                 zod::algo::BlockStats* stats) {
  using zod::algo::ForEachColumn;
  constexpr int kMaxColumns = kSamplesAcross * kMvRowElements;
  const std::array<const uint8_t*, kSamplesAcross> rows = {lines[0], lines[1], lines[2], lines[3]};
  alignas(64) uint16_t sums[kMaxColumns], squares_high[kMaxColumns], squares_low[kMaxColumns];
  ForEachColumn<32>(0, kSamplesAcross * blocks, [&, rows](ptrdiff_t column) SEBU_LAMBDA {
    uint16_t sum = 0, high = 0, low = 0;
#pragma GCC unroll 4
    for (int y = 0; y < kSamplesAcross; ++y) {
      const uint16_t sample = zod::algo::LoadPixelPair(rows[y] + 2 * column) & 0xFF;
      const uint16_t square = sample * sample;
      sum += sample;
      high += square >> 8;
      low += square & 0xFF;
    }
    sums[column] = sum;
    squares_high[column] = high;
    squares_low[column] = low;
  });

  alignas(64) uint32_t words[kMvRowElements];  // the first four bytes of each record
  ForEachColumn<32>(0, blocks, [&](ptrdiff_t block) SEBU_LAMBDA {
    const ptrdiff_t first = kSamplesAcross * block;
    const SampleSums total = {SumOfLanes(sums + first),
                              (SumOfLanes(squares_high + first) << 8) + SumOfLanes(squares_low + first)};
    words[block] = Deviation(total) | RoundedMean(total.sum) << 16;
  });
  constexpr uint64_t kOwnBytes = 0xFFFFFF;
  for (int block = 0; block < blocks; ++block) {
    uint64_t record;
    std::memcpy(&record, stats + block, sizeof(record));
    record = (record & ~kOwnBytes) | words[block];
    std::memcpy(stats + block, &record, sizeof(record));
  }
}

}  // namespace

namespace zod::algo {

void ComputeBlockStats(const uint8_t* luma, const FrameBufDim& dim, const MvArrDesc_s& stats, mc::RowRange band) {
  const int blocks = std::min<int>({stats.cols, kMvRowElements, static_cast<int>(dim.stride / kBlockSize)});
  const int last_line = static_cast<int>(std::max(dim.scanlines, dim.height)) - 1;
  // The frame's block rows are rounded up to an even number, so there may be one more than the array has.
  for (int row = band.begin; row < std::min<int>(band.end, stats.rows); ++row) {
    const uint8_t* lines[kSamplesAcross];
    for (int i = 0; i < kSamplesAcross; ++i) {
      lines[i] = luma + size_t{dim.stride} * std::min(row * kBlockSize + 2 * i, last_line);
    }
    ComputeStatsRow(lines, blocks, stats.row<BlockStats>(row));
  }
}

void ClearOuterBlockStats(const FrameBufDim& dim, const MvArrDesc_s& stats) {
  const int whole_rows = static_cast<int>(dim.height / kBlockSize);
  const int whole_cols = static_cast<int>(dim.width / kBlockSize);
  for (int row = 0; row < std::min<int>(dim.block_rows, stats.rows); ++row) {
    for (int col = row < whole_rows ? whole_cols : 0; col < stats.cols; ++col) {
      BlockStats& block = stats.at<BlockStats>(row, col);
      block.deviation = 0;
      block.mean = 0;
    }
  }
}

}  // namespace zod::algo

void findBlockSums8x8(int blocks, const uint8_t* luma, int stride, uint32_t* sums) {
  SumBlocks(blocks, kBlockSize, luma, stride, sums);
}

void findBlockSums16x16(int blocks, const uint8_t* luma, int stride, uint32_t* sums) {
  SumBlocks(blocks, 2 * kBlockSize, luma, stride, sums);
}

void CalculateBlockMeanVar(int blocks, const uint32_t* sums, uint32_t* mean_deviation) {
  for (int block = 0; block < blocks; ++block) {
    const SampleSums total = {sums[2 * block], sums[2 * block + 1]};
    mean_deviation[block] = RoundedMean(total.sum) | uint32_t{Deviation(total)} << 16;
  }
}
