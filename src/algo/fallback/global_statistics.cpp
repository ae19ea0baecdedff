// What the global fallback measures on a frame pair.
#include <algorithm>
#include <cassert>
#include <cstdlib>

#include "algo/fallback/global_fallback.h"
#include "algo/fallback/measures.h"
#include "algo/kernels/column_loop.h"
#include "zox/memory/align.h"

namespace zod::algo {
namespace {

// Reduces the block statistics, vectors and marks of a pair to the histograms, means and counts in
// GlobalFbkState. SADs and forward vectors take the same path: a row becomes byte keys, BinPairs
// counts them, and two or more histograms are read from its table. Flicker is a chain over the
// whole picture: FindBlockChanges, then ShiftInGroupChanges, then FindPatterns, which also reads
// the rows above and below and so needs the history of all groups shifted first. The vector
// histograms and region counts are added to, and must be zero before a new pair.
constexpr int kBins = GlobalFbkState::kBins;
constexpr int kSadBinLog2 = 7;
constexpr int kVectorBinLog2 = 3;
constexpr int kConsistentBinLog2 = 2;
constexpr float kFullHdBlocks = 240 * 135;
constexpr int NUM_REGIONS_DIM = 4;
static_assert(NUM_REGIONS_DIM * NUM_REGIONS_DIM == GlobalFbkState::kRegions);

uint32_t Blocks(const GlobalFbkState& state) { return state.grid_rows * state.grid_cols; }

// Counts blocks by two bins at once; the histograms are its sums along either side.
class BinPairs {
 public:
  // Sixteen bins by sixteen just fill a byte. SADs of 300 and 5000 fall in bins 2 and 39; the
  // second is cut to 15, and the key is 2 * 16 + 15 = 47.
  static SEBU_INLINE uint8_t Key(uint16_t first, uint16_t second) {
    return static_cast<uint8_t>(std::min<uint16_t>(first, kBins - 1) * kBins + std::min<uint16_t>(second, kBins - 1));
  }

  void Add(const uint8_t* keys, int count) {
    int i = 0;
    for (; i + kTables <= count; i += kTables) {
      for (int table = 0; table < kTables; ++table) ++counts_[table][keys[i + table]];
    }
    for (; i < count; ++i) ++counts_[0][keys[i]];
  }

  // Calls visit(first bin, second bin, count).
  template <class Visit>
  void ForEach(Visit visit) const {
    for (int key = 0; key < kBins * kBins; ++key) {
      int32_t count = 0;
      for (const auto& table : counts_) count += table[key];
      visit(key / kBins, key % kBins, count);
    }
  }

 private:
  static constexpr int kTables = 4;  // neighbours mostly share a key, and would wait for each other's increment

  uint32_t counts_[kTables][kBins * kBins] = {};
};

// Returns the row's two sums of SADs, that of `next` in the upper half.
SEBU_CLONES uint64_t SadKeys(const uint64_t* prev, const uint64_t* next, int cols, uint8_t* __restrict keys) {
  uint32_t sum_prev = 0, sum_next = 0;
  for (int col = 0; col < cols; ++col) {
    const uint16_t sad_prev = SadOf(prev[col]), sad_next = SadOf(next[col]);
    keys[col] = BinPairs::Key(sad_prev >> kSadBinLog2, sad_next >> kSadBinLog2);
    sum_prev += sad_prev;
    sum_next += sad_next;
  }
  return uint64_t{sum_next} << 32 | sum_prev;
}

SEBU_CLONES void VectorKeys(const mc::Mv* vectors, int cols, uint8_t* keys) {
  ForEachColumn(0, cols, [=](ptrdiff_t col) SEBU_LAMBDA {
    const Magnitudes v(vectors[col]);
    keys[col] = BinPairs::Key(v.x >> kVectorBinLog2, v.y >> kVectorBinLog2);
  });
}

float Distance(const int32_t (&now)[kBins], const int32_t (&last)[kBins]) {
  float sum = 0;
  for (int bin = 0; bin < kBins; ++bin) {
    const double difference = now[bin] - last[bin];
    // The + 1 keeps the divisor above 0 when a bin is empty in both. A bin going from 10 to 30
    // adds 400 / 31, about 12.9. Before the first pair the last histogram is all 0, so the
    // distance comes close to the number of blocks.
    sum = static_cast<float>(sum + difference * difference / std::max(now[bin] + 1, last[bin]));
  }
  return sum;
}

// The entries are BlockChange.
SEBU_CLONES void ChangeRow(const uint64_t* prev, const uint64_t* next, int cols, int threshold, uint32_t* entries) {
  ForEachColumn<16>(0, cols, [=](ptrdiff_t col) SEBU_LAMBDA {
    const int rise = static_cast<int>(MeanLumaOf(next[col]) - MeanLumaOf(prev[col]));
    // Both comparisons are strict: with a threshold of 3, a rise of 3 gives 0, 4 gives 1 and -4
    // gives 0xFFFF, which is -1 in the low half. The upper half is kept.
    entries[col] = (entries[col] & 0xFFFF0000) | static_cast<uint16_t>((rise > threshold) - (rise < -threshold));
  });
}

// Adds up whole entries, which leaves the sum of the codes in the low half.
SEBU_CLONES void SumGroups(const MvArrDesc_s& changes, int group_row, int groups, int16_t* __restrict sums) {
  uint32_t columns[kMvRowElements] = {};
  const int cols = changes.cols;
  for (int row = group_row * kGroupSize; row < std::min<int>((group_row + 1) * kGroupSize, changes.rows); ++row) {
    const uint32_t* entries = changes.row<uint32_t>(row);
    for (int col = 0; col < cols; ++col) columns[col] += entries[col];
  }
  for (int group = 0; group < groups; ++group) {
    const uint32_t* first = columns + group * kGroupSize;
    // A carry out of the low half, as in 0xFFFF + 1 for -1 and 1, is cut off by the cast, and the
    // 16 codes sum to -16 to 16. Columns past the right edge are still 0, so a partial group adds
    // nothing for them.
    sums[group] = static_cast<int16_t>(first[0] + first[1] + first[2] + first[3]);
  }
}

// Whether at least four of the 3x3 groups around one, itself included, have its codes `mask`.
bool NeighboursAgree(const MvArrDesc_s& history, int row, int col, uint16_t mask) {
  const uint16_t own = history.at<GroupHistory>(row, col).codes;
  int count = 0;
  for (int r = std::max(row - 1, 0); r < std::min<int>(row + 2, history.rows); ++r) {
    for (int c = std::max(col - 1, 0); c < std::min<int>(col + 2, history.cols); ++c) {
      count += ((history.at<GroupHistory>(r, c).codes ^ own) & mask) == 0;
    }
  }
  // A group agrees with itself, so three neighbours must agree too. A corner has just three, and
  // needs them all.
  return count >= 4;
}

// A steady rise or fall has both periods.
uint8_t PatternsOf(const MvArrDesc_s& history, int row, int col) {
  const uint16_t codes = history.at<GroupHistory>(row, col).codes;
  // Compares the newest two codes with the two before: darker after brighter, over and over, is
  // 0x66 = 0x6 * 0x11. Neither code may be 0. The period of 4 compares the halves of all eight
  // instead, as in 0x5A5A for two rises and two falls, and is content with one code that is not 0.
  const bool period2 = (codes & 0x3) != 0 && (codes & 0xC) != 0 && (codes & 0xFF) == (codes & 0xF) * 0x11;
  const bool period4 = codes != 0 && codes == (codes & 0xFF) * 0x101;
  return (period2 && NeighboursAgree(history, row, col, 0xFF) ? GroupHistory::kPeriod2 : 0) |
         (period4 && NeighboursAgree(history, row, col, 0xFFFF) ? GroupHistory::kPeriod4 : 0);
}

}  // namespace

GlobalFbkState FreshGlobalState(int32_t width, int32_t height) {
  GlobalFbkState state = {.grid_cols = zox::DivUp(width, kBlockSize), .grid_rows = zox::DivUp(height, kBlockSize)};
  // A 1280 x 720 frame has 160 x 90 blocks, so its counts are scaled by 32400 / 14400 = 2.25.
  state.norm = kFullHdBlocks / static_cast<float>(Blocks(state));
  return state;
}

void MeasureSads(const GlobalFbkPair& pair) {
  GlobalFbkState& s = pair.state;
  BinPairs bins;
  uint64_t sums = 0;
  for (int row = 0; row < s.grid_rows; ++row) {
    uint8_t keys[kMvRowElements];
    // Adds both halves at once. The total for the previous frame must stay below 2^32, or it would
    // carry into that of the next.
    sums += SadKeys(pair.stats_prev.row<uint64_t>(row), pair.stats_next.row<uint64_t>(row), s.grid_cols, keys);
    bins.Add(keys, s.grid_cols);
  }
  s.mean_sad_prev = static_cast<uint32_t>(sums) / Blocks(s);
  s.mean_sad_next = static_cast<uint32_t>(sums >> 32) / Blocks(s);

  for (int32_t* histogram : {s.sad_hist_prev, s.sad_hist_next, s.sad_hist_min}) std::fill_n(histogram, kBins, 0);
  bins.ForEach([&](int prev, int next, int32_t count) {
    s.sad_hist_prev[prev] += count;
    s.sad_hist_next[next] += count;
    // The lower of two bins is the bin of the lower SAD, so the third histogram needs no pass of
    // its own.
    s.sad_hist_min[std::min(prev, next)] += count;
  });
  s.hist_dist_prev = Distance(s.sad_hist_prev, s.sad_hist_prev_last);
  s.hist_dist_next = Distance(s.sad_hist_next, s.sad_hist_next_last);
  s.hist_dist_min = s.norm * Distance(s.sad_hist_min, s.sad_hist_min_last);
}

void MeasureLuma(const GlobalFbkPair& pair) {
  pair.state.mean_luma_prev = MeanLuma(pair.stats_prev);
  pair.state.mean_luma_next = MeanLuma(pair.stats_next);
}

void CountReliable(const GlobalFbkPair& pair) {
  GlobalFbkState& s = pair.state;
  s.reliable_count = CountMarked(pair.info, kInfoFwdPassed, {{0, s.grid_rows}, 0, s.grid_cols});
  s.unreliable_count = Blocks(s) - s.reliable_count;
}

void CountConsistentVectors(const GlobalFbkPair& pair) {
  GlobalFbkState& s = pair.state;
  const FallbackConfig& config = pair.config.fallback;
  const int log2 = config.gfb_xchk_blk_size_log2;
  const int half = (1 << log2) / 2;
  for (int row = 0; row < s.grid_rows / 2; ++row) {
    for (int col = 0; col < s.grid_cols / 2; ++col) {
      const mv_t_ there = pair.mv_x2_fwd.at<mv_t_>(row, col);
      // Rounds to the nearest block: with a log2 of 3, an x of 13 leads two columns to the right
      // and -13 two to the left. Targets outside the grid are skipped.
      const int to_row = row + ((half + there.y) >> log2), to_col = col + ((half + there.x) >> log2);
      if (to_row < 0 || to_row >= pair.mv_x2_bwd.rows || to_col < 0 || to_col >= pair.mv_x2_bwd.cols) continue;

      const mv_t_ back = pair.mv_x2_bwd.at<mv_t_>(to_row, to_col);
      const int x = std::abs(there.x), y = std::abs(there.y);
      // The scale is in sixteenths. With an offset of 2 and a scale of 4, the vector (24, 8) may
      // miss by 2 + (32 * 4 >> 4) = 10, so a way back of (-20, -3), off by 4 + 5 = 9, passes.
      const int tolerance = config.gfb_xchk_thr_offset + ((x + y) * config.gfb_xchk_l1_norm_scale >> 4);
      if (std::abs(there.x + back.x) + std::abs(there.y + back.y) > tolerance) continue;
      // The extra bin, 16, takes components of 64 and more.
      ++s.cons_hist_x[std::min(x >> kConsistentBinLog2, kBins)];
      ++s.cons_hist_y[std::min(y >> kConsistentBinLog2, kBins)];
    }
  }
}

void CountVectors(const GlobalFbkPair& pair) {
  GlobalFbkState& s = pair.state;
  BinPairs bins;
  for (int row = 0; row < s.grid_rows; ++row) {
    uint8_t keys[kMvRowElements];
    VectorKeys(pair.mv_fwd.row<mc::Mv>(row), s.grid_cols, keys);
    bins.Add(keys, s.grid_cols);
  }
  bins.ForEach([&](int x, int y, int32_t count) {
    s.mv_hist_x[x] += count;
    s.mv_hist_y[y] += count;
  });
}

void FindBlockChanges(const GlobalFbkPair& pair, mc::RowRange block_rows) {
  for (int row = block_rows.begin; row < block_rows.end; ++row) {
    ChangeRow(pair.stats_prev.row<uint64_t>(row), pair.stats_next.row<uint64_t>(row), pair.state.grid_cols,
              pair.config.fallback.FBK_COLOCATED_MEAN_DIFF_THR, pair.changes.row<uint32_t>(row));
  }
}

void ShiftInGroupChanges(const GlobalFbkPair& pair, mc::RowRange group_rows) {
  const int majority = pair.config.fallback.FBK_MAJORITY_DIFF_THR;
  const int cols = pair.history.cols;
  for (int row = group_rows.begin; row < group_rows.end; ++row) {
    int16_t sums[kMvRowElements / kGroupSize];
    SumGroups(pair.changes, row, cols, sums);
    GroupHistory* groups = pair.history.row<GroupHistory>(row);
    for (int col = 0; col < cols; ++col) {
      const int code = sums[col] >= majority ? 1 : 2 * (sums[col] <= -majority);
      // The cast drops the oldest code: 0x6666 followed by a rise becomes 0x9999. A row must be
      // shifted once for each pair, or the periods no longer fit.
      groups[col].codes = static_cast<uint16_t>(groups[col].codes << 2 | code);
    }
  }
}

void FindPatterns(const GlobalFbkPair& pair) {
  GlobalFbkState& s = pair.state;
  const MvArrDesc_s& history = pair.history;
  // Rounding up keeps the index below 4: 34 rows make regions of 9, 9, 9 and 7. With 60 columns,
  // the group at row 20, column 50 lies in region 2 * 4 + 3 = 11.
  const int region_rows = zox::DivUp(history.rows, NUM_REGIONS_DIM);
  const int region_cols = zox::DivUp(history.cols, NUM_REGIONS_DIM);
  s.total_a = s.total_b = 0;
  for (int row = 0; row < history.rows; ++row) {
    for (int col = 0; col < history.cols; ++col) {
      // Writing in place does not disturb the groups still to come, as their tests read `codes`
      // alone.
      const uint8_t patterns = history.at<GroupHistory>(row, col).patterns = PatternsOf(history, row, col);
      if (patterns == 0) continue;
      const int region_idx = row / region_rows * NUM_REGIONS_DIM + col / region_cols;
      assert(region_idx < NUM_REGIONS_DIM * NUM_REGIONS_DIM);
      if (patterns & GroupHistory::kPeriod2) ++s.region_count_a[region_idx], ++s.total_a;
      if (patterns & GroupHistory::kPeriod4) ++s.region_count_b[region_idx], ++s.total_b;
    }
  }
}

}  // namespace zod::algo
