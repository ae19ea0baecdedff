// Three things make this fast. Where a block and its neighbours have one vector, the weights add up to the whole and
// the prediction is one shifted picture: such blocks are taken in runs. Elsewhere, candidates with the same vector are
// fetched once, with their weights added. And windows are gathered into flat arrays before any is computed, so that
// a whole block is one loop without a branch.
#include "algo/interp/prediction.h"

#include <algorithm>
#include <array>
#include <cstring>

#include "algo/kernels/column_loop.h"
#include "mc/mv_lanes.h"

namespace zod::algo::interp {
namespace {

using Pixels = mc::Plane<const uint8_t>;

// ---- Where candidates come from, and where they point ----

SEBU_INLINE Block Neighbour(Block block, int candidate) {
  // Candidate 5 is the right neighbour: 5 / 3 - 1 = 0 rows down, 5 % 3 - 1 = 1 column across. The
  // result may lie outside the field, which the caller has to rule out.
  return {block.row + candidate / 3 - 1, block.col + candidate % 3 - 1};
}

// A column cut by the right edge does not count: at width 1916 this is column 238, although column
// 239 still has 4 visible pixels.
SEBU_INLINE bool IsLastWholeColumn(int col, FrameSize frame) { return col == frame.width / kBlockSize - 1; }

SEBU_INLINE FrameSize SizeOf(Pixels luma) { return {luma.cols, luma.rows}; }

// How many blocks to the right, this one included, have every tap inside the frame; 0 or less if this one has not.
// No edge rule changes their windows.
SEBU_INLINE int BlocksInside(Window window, FrameSize frame) {
  if (window.x < 0 || window.y < 0 || window.y + kBlockSize + (window.y_fraction != 0) > frame.height) return 0;
  // A fraction needs one more pixel on the right. At width 1920, x = 1900 with a fraction leaves
  // 19 pixels, so 2 blocks.
  return (frame.width - (window.x_fraction != 0) - window.x) >> 3;
}

// ---- One window ----

// `fraction` 64ths of the way, rounded.
SEBU_INLINE uint16_t Between(uint16_t from, uint16_t to, uint16_t fraction) {
  // The sum is never negative and at most 255 * 64 + 32, so 16 bits hold it even when `to` is the
  // smaller. From 10 to 20 with fraction 16 it is 640 + 160 + 32 = 832, and 832 / 64 gives 13.
  // Fraction 0 returns `from` exactly.
  return static_cast<uint16_t>(from * 64 + (to - from) * fraction + 32) / 64;
}

// Down first, then across.
SEBU_INLINE uint16_t Bilinear(const uint8_t* left, const uint8_t* right, ptrdiff_t below, uint16_t x_fraction,
                              uint16_t y_fraction) {
  // Each step rounds to a whole number, so going across first could give a different sample.
  return Between(Between(left[0], left[below], y_fraction), Between(right[0], right[below], y_fraction), x_fraction);
}

// Nine rows of a window, and the same one pixel to the right: the tap below a sample lies 8 bytes further on.
struct LumaTaps {
  uint8_t left[kLumaSamples + kBlockSize];
  uint8_t right[kLumaSamples + kBlockSize];
  uint16_t x_fraction, y_fraction;

  SEBU_INLINE uint16_t Sample(int i) const { return Bilinear(left + i, right + i, kBlockSize, x_fraction, y_fraction); }
};

// A tap without weight is the sample itself, so that nothing behind the frame's edge is read.
SEBU_INLINE void GatherLumaInside(Pixels luma, Window window, LumaTaps& taps) {
  const uint8_t* first = &luma.At(window.y, window.x);
  const int to_right = window.x_fraction != 0;
#pragma GCC unroll 9
  for (int line = 0; line <= kBlockSize; ++line) {
    // With no vertical fraction the ninth row repeats the eighth, because the row below may
    // already be outside the plane.
    const uint8_t* row = first + (line - (line == kBlockSize && window.y_fraction == 0)) * luma.stride;
    std::memcpy(taps.left + line * kBlockSize, row, kBlockSize);
    std::memcpy(taps.right + line * kBlockSize, row + to_right, kBlockSize);
  }
  taps.x_fraction = static_cast<uint16_t>(window.x_fraction);
  taps.y_fraction = static_cast<uint16_t>(window.y_fraction);
}

// Copies the 9x9 pixels that a window can touch, with each coordinate clamped to the plane, and
// then gathers from that patch as if it were a small frame. This works for a window at any
// distance from the frame, but costs a clamp per pixel.
void GatherLumaAnywhere(Pixels luma, Window window, LumaTaps& taps) {
  constexpr int kSide = kBlockSize + 1;
  uint8_t patch[kSide][kSide];
  for (int y = 0; y < kSide; ++y) {
    const uint8_t* row = luma.Row(std::clamp(window.y + y, 0, luma.rows - 1));
    for (int x = 0; x < kSide; ++x) patch[y][x] = row[std::clamp(window.x + x, 0, luma.cols - 1)];
  }
  GatherLumaInside({&patch[0][0], kSide, kSide, kSide}, {0, 0, window.x_fraction, window.y_fraction}, taps);
}

SEBU_INLINE const uint8_t* ChromaInside(Pixels chroma, Window window) {
  // Chroma has half the lines, and its bytes come in pairs, one pair for two luma columns. Luma
  // column 7 thus maps to byte 6, the start of its pair. The horizontal fraction is ignored.
  return &chroma.At(window.y >> 1, window.x & ~1);
}

SEBU_INLINE void GatherChromaInside(Pixels chroma, Window window, uint8_t* samples) {
  const uint8_t* first = ChromaInside(chroma, window);
  for (int line = 0; line < kChromaLines; ++line) {
    std::memcpy(samples + line * kBlockSize, first + line * chroma.stride, kBlockSize);
  }
}

// ---- One block ----

struct Weights {
  uint16_t luma[kLumaSamples];  // merged weights reach 256
  uint16_t chroma[kChromaSamples];
};

// Tabulates CandidateWeight at compile time. At luma sample 0 the candidates 0, 1, 3 and 4 have 8
// * 8 = 64 each and the others 0, together 256. In chroma both bytes of a pair share one weight,
// hence the column i % 8 / 2.
constexpr std::array<Weights, kCandidates> MakeWeights() {
  std::array<Weights, kCandidates> weights{};
  for (int k = 0; k < kCandidates; ++k) {
    for (int i = 0; i < kLumaSamples; ++i) {
      weights[k].luma[i] = CandidateWeight(kBlockSize, k, i / kBlockSize, i % kBlockSize);
    }
    for (int i = 0; i < kChromaSamples; ++i) {
      weights[k].chroma[i] = CandidateWeight(kChromaLines, k, i / kBlockSize, i % kBlockSize / 2);
    }
  }
  return weights;
}
alignas(64) constexpr auto kWeights = MakeWeights();

// `sum` may be `a`.
SEBU_INLINE void AddWeights(const Weights& a, const Weights& b, Weights& sum) {
#pragma GCC ivdep
  // Each element depends only on its own index, so the loop stays right when `sum` is `a`, as it
  // is from the third equal candidate on.
  for (int i = 0; i < kLumaSamples; ++i) sum.luma[i] = a.luma[i] + b.luma[i];
#pragma GCC ivdep
  for (int i = 0; i < kChromaSamples; ++i) sum.chroma[i] = a.chroma[i] + b.chroma[i];
}

// The different candidates of one block, and their samples.
struct Fetched {
  // Only the first `count` slots are valid; the rest keep what an earlier block left. As `weights`
  // can point into `merged` of the same object, a copy would still refer to the first one.
  int count;
  Block from[kCandidates];
  const Weights* weights[kCandidates];  // in kWeights, or in `merged`
  alignas(64) Weights merged[kCandidates];
  alignas(64) uint8_t chroma[kCandidates][kChromaSamples];
  LumaTaps luma[kCandidates];
};

SEBU_INLINE void MergeCandidates(const Source& source, Block block, EdgeRule rule, Fetched& fetched) {
  const mc::Plane<const mc::Mv> vectors = source.vectors;
  // Two opposite corners inside the field prove the whole 3x3 neighbourhood inside, which spares
  // inner blocks the edge cases of CandidateBlock.
  const bool has_all_neighbours =
      vectors.Contains(block.row - 1, block.col - 1) && vectors.Contains(block.row + 1, block.col + 1);
  uint32_t keys[kCandidates];  // equal for candidates that end at the same place
  int count = 0;
#pragma GCC unroll 9
  for (int k = 0; k < kCandidates; ++k) {
    const Block from =
        has_all_neighbours ? Neighbour(block, k) : CandidateBlock(block, k, vectors.rows, vectors.cols, rule);
    // The vector fills the low 16 bits. Bit 16 keeps vectors of the last whole column apart, since
    // the line rules may move their windows where an equal vector from another column stays put.
    const uint32_t key =
        mc::Packed(vectors.At(from.row, from.col)) | uint32_t{IsLastWholeColumn(from.col, SizeOf(source.luma))} << 16;
    int slot = 0;
    while (slot < count && keys[slot] != key) ++slot;
    if (slot < count) {
      // The first match reads the constant table and writes to `merged`; later ones add to
      // `merged` in place. The table itself is never changed.
      AddWeights(*fetched.weights[slot], kWeights[k], fetched.merged[slot]);
      fetched.weights[slot] = &fetched.merged[slot];
    } else {
      keys[count] = key;
      fetched.from[count] = from;
      fetched.weights[count++] = &kWeights[k];
    }
  }
  fetched.count = count;
}

// Returns the OutsideBits of the candidates.
SEBU_INLINE uint32_t GatherCandidates(const Source& source, Block block, EdgeRule rule, ChromaRounding rounding,
                                      Fetched& fetched) {
  const FrameSize frame = SizeOf(source.luma);
  uint32_t outside_bits = 0;
  for (int slot = 0; slot < fetched.count; ++slot) {
    const Block from = fetched.from[slot];
    // The vector is the neighbour's, but the window starts from the place of the block being
    // predicted.
    const Window window = WindowOf(block, ScaledVector(source.vectors.At(from.row, from.col), source.scale));
    if (BlocksInside(window, frame) > 0) {
      GatherLumaInside(source.luma, window, fetched.luma[slot]);
      GatherChromaInside(source.chroma, window, fetched.chroma[slot]);
    } else {
      // Must be taken before the edge rule, which can replace the window by the block's own place
      // and so hide that it left the frame. The bits are 0 when only the extra tap for a fraction
      // is outside.
      outside_bits |= OutsideBits(window, block, frame);
      const Window ruled = ApplyEdgeRule(window, rule, block, from, frame);
      GatherLumaAnywhere(source.luma, ruled, fetched.luma[slot]);
      SampleChroma(source.chroma, ruled, rounding, fetched.chroma[slot]);
    }
  }
  return outside_bits;
}

template <int kLines>
SEBU_INLINE void StoreBlock(const uint16_t* sums, int weight_bits, uint8_t (&strip)[kLines][kStripPitch], int x) {
  uint8_t samples[kLines * kBlockSize];
  // Drops the remainder without rounding. As the weights add up to 1 << weight_bits, the result
  // cannot exceed 255.
  for (int i = 0; i < kLines * kBlockSize; ++i) samples[i] = static_cast<uint8_t>(sums[i] >> weight_bits);
  for (int line = 0; line < kLines; ++line) std::memcpy(strip[line] + x, samples + line * kBlockSize, kBlockSize);
}

// Needs the slots filled by MergeCandidates and then GatherCandidates. Over all slots the weights
// of a luma sample add up to 256, so its sum is at most 255 * 256 = 65280 and fits 16 bits.
SEBU_INLINE void SumCandidates(const Fetched& fetched, int x, PredictedRow& out) {
  alignas(64) uint16_t luma[kLumaSamples] = {};
  alignas(64) uint16_t chroma[kChromaSamples] = {};
  for (int slot = 0; slot < fetched.count; ++slot) {
    const Weights& weights = *fetched.weights[slot];
    for (int i = 0; i < kLumaSamples; ++i) luma[i] += fetched.luma[slot].Sample(i) * weights.luma[i];
    for (int i = 0; i < kChromaSamples; ++i) chroma[i] += fetched.chroma[slot][i] * weights.chroma[i];
  }
  StoreBlock(luma, kLumaWeightBits, out.luma, x);
  StoreBlock(chroma, kChromaWeightBits, out.chroma, x);
}

// ---- Runs ----

// The windows of a row jump about too much for the processor to see them coming.
SEBU_INLINE void PrefetchRow(const Source& source, int row) {
  constexpr int kBlocksPerCacheLine = 64 / kBlockSize;
  // Looks at one block in eight and takes its window as a guess for the blocks beside it. A wrong
  // guess costs time but changes no pixel.
  for (int col = 0; col < source.vectors.cols; col += kBlocksPerCacheLine) {
    const Window window = WindowOf({row, col}, ScaledVector(source.vectors.At(row, col), source.scale));
    // Windows that leave the frame are skipped, so no address outside the planes is formed.
    if (BlocksInside(window, SizeOf(source.luma)) <= 0) continue;
    for (int line = 0; line < kBlockSize; ++line) __builtin_prefetch(&source.luma.At(window.y + line, window.x));
    for (int line = 0; line < kChromaLines; ++line) {
      __builtin_prefetch(ChromaInside(source.chroma, window) + line * source.chroma.stride);
    }
  }
}

// uniform[col]: all candidates of the block are its own vector.
SEBU_INLINE void FindUniformBlocks(mc::Plane<const mc::Mv> vectors, int row, uint8_t* uniform) {
  // At the top and bottom the missing row is replaced by the block's own row, which is compared
  // anyway. The answer therefore holds under each edge rule.
  const mc::Mv* above = vectors.Row(std::max(row - 1, 0));
  const mc::Mv* own = vectors.Row(row);
  const mc::Mv* below = vectors.Row(std::min(row + 1, vectors.rows - 1));
  const auto all_equal = [=](ptrdiff_t left, ptrdiff_t col, ptrdiff_t right) SEBU_LAMBDA {
    const uint16_t vector = mc::Packed(own[col]);
    // Collects the differing bits of all nine vectors instead of stopping at the first mismatch,
    // which keeps the loop free of branches.
    uint16_t difference = 0;
    for (const mc::Mv* line : {above, own, below}) {
      difference |=
          (mc::Packed(line[left]) ^ vector) | (mc::Packed(line[col]) ^ vector) | (mc::Packed(line[right]) ^ vector);
    }
    return difference == 0;
  };
  const int last = vectors.cols - 1;
  ForEachColumn<32>(1, last, [=](ptrdiff_t col) SEBU_LAMBDA { uniform[col] = all_equal(col - 1, col, col + 1); });
  // The end columns stand in for their missing neighbours. In a field of one column, `last` is 0
  // and both lines write the same entry.
  uniform[0] = all_equal(0, 0, std::min(1, last));
  uniform[last] = all_equal(std::max(last - 1, 0), last, last);
}

// Columns `x` to `x + width` of the row, from the window of the first block; `width` is at least kChunk.
template <int kChunk>
SEBU_INLINE void ShiftRun(const Source& source, Window window, int x, int width, PredictedRow& out) {
  const auto copy = [=](const uint8_t* from, uint8_t* to) SEBU_LAMBDA {
    for (int i = 0; i < width - kChunk; i += kChunk) std::memcpy(to + i, from + i, kChunk);
    // The last chunk is aligned to the end of the run and may overlap the one before. With width
    // 72 and chunks of 64, bytes 0 to 63 are copied, then 8 to 71. A width below kChunk would
    // start before the run.
    std::memcpy(to + width - kChunk, from + width - kChunk, kChunk);
  };
  const auto x_fraction = static_cast<uint16_t>(window.x_fraction);
  const auto y_fraction = static_cast<uint16_t>(window.y_fraction);
  const ptrdiff_t to_right = x_fraction != 0;
  // An offset of 0 makes a tap without weight read the sample itself, so a run may touch the right
  // or lower edge.
  const ptrdiff_t below = y_fraction != 0 ? source.luma.stride : 0;
  for (int line = 0; line < kBlockSize; ++line) {
    const uint8_t* from = &source.luma.At(window.y + line, window.x);
    uint8_t* to = out.luma[line] + x;
    if (x_fraction == 0 && y_fraction == 0) {
      copy(from, to);
    } else {
      ForEachColumn<kChunk>(0, width, [=](ptrdiff_t i) SEBU_LAMBDA {
        to[i] = static_cast<uint8_t>(Bilinear(from + i, from + i + to_right, below, x_fraction, y_fraction));
      });
    }
  }
  const uint8_t* chroma = ChromaInside(source.chroma, window);
  // Half as many pairs of two bytes each make the chroma run as wide in bytes as the luma run.
  for (int line = 0; line < kChromaLines; ++line) copy(chroma + line * source.chroma.stride, out.chroma[line] + x);
}

}  // namespace

Block CandidateBlock(Block block, int candidate, int rows, int cols, EdgeRule rule) {
  const auto [row, col] = Neighbour(block, candidate);
  const bool has_col = col >= 0 && col < cols;
  if (rule == EdgeRule::kBlock) return has_col && row >= 0 && row < rows ? Block{row, col} : block;
  // For block (0, 5) and candidate 2, the place is (-1, 6). Here that becomes (0, 6), while kBlock
  // falls back to (0, 5). A missing column gives the block itself under either rule.
  return {std::clamp(has_col ? row : block.row, 0, rows - 1), has_col ? col : block.col};
}

Window ApplyEdgeRule(Window window, EdgeRule rule, Block block, Block source, FrameSize frame) {
  const Window own_place = WindowOf(block, {});
  // The room is what remains between the window's 8 pixels and the edge: 0 when it touches,
  // negative when it crosses. At width 1920, x = 1912 leaves 0.
  const int room_right = frame.width - kBlockSize - window.x;
  const int room_below = frame.height - kBlockSize - window.y;
  if (rule == EdgeRule::kBlock) {
    if (room_right <= 0) window.x_fraction = 0;
    if (room_below <= 0) window.y_fraction = 0;
    // The position stays even when the window crosses an edge; the samplers then clamp each
    // coordinate.
    return window;
  }
  if (IsLastWholeColumn(source.col, frame)) {
    if (room_right < 0) return own_place;
    if (room_right == 0) window.x_fraction = 0;
  }
  // Comes after the right edge, and unlike it applies to vectors from any column.
  if (rule == EdgeRule::kLineAtBottom) {
    if (room_below < 0) return own_place;
    if (room_below == 0) window.y_fraction = 0;
  }
  return rule == EdgeRule::kLineAtTop && window.y < 0 ? own_place : window;
}

uint32_t OutsideBits(Window window, Block block, FrameSize frame) {
  const auto outside = [&](int width, int height) {
    return window.x < 0 || window.y < 0 || window.x + width > frame.width || window.y + height > frame.height;
  };
  // At width 1916, column 239 starts at 1912 and shows 4 pixels. Unmoved, its window ends at 1920,
  // so it sets kWindowOutside but not kVisiblePartOutside. The visible part is never larger than
  // the block, so the first bit always brings the second.
  const int visible_width = std::min(frame.width - block.col * kBlockSize, kBlockSize);
  const int visible_height = std::min(frame.height - block.row * kBlockSize, kBlockSize);
  return (outside(visible_width, visible_height) ? kVisiblePartOutside : 0) |
         (outside(kBlockSize, kBlockSize) ? kWindowOutside : 0);
}

void SampleLuma(Pixels luma, Window window, uint8_t (&samples)[kLumaSamples]) {
  LumaTaps taps;
  // Takes the clamped route for any window, and inside the frame gives the samples that
  // GatherLumaInside would.
  GatherLumaAnywhere(luma, window, taps);
  for (int i = 0; i < kLumaSamples; ++i) samples[i] = static_cast<uint8_t>(taps.Sample(i));
}

void SampleChroma(Pixels chroma, Window window, ChromaRounding rounding, uint8_t (&samples)[kChromaSamples]) {
  // The two differ for odd negative lines: y = -3 gives -2 rounded down and -1 towards zero.
  const int first_line = rounding == ChromaRounding::kDown ? window.y >> 1 : window.y / 2;
  const int last_pair = (chroma.cols - 1) / 2;
  for (int line = 0; line < kChromaLines; ++line) {
    const uint8_t* row = chroma.Row(std::clamp(first_line + line, 0, chroma.rows - 1));
    for (int pair = 0; pair < kBlockSize / 2; ++pair) {
      // Clamping whole pairs rather than bytes keeps the two bytes of a pair from being mixed up
      // at the edges.
      std::memcpy(samples + line * kBlockSize + 2 * pair, row + 2 * std::clamp((window.x >> 1) + pair, 0, last_pair),
                  2);
    }
  }
}

SEBU_CLONES uint32_t PredictBlockRow(const Source& given, int row, EdgeRule rule, ChromaRounding rounding,
                                     PredictedRow* out) {
  const Source source = given;  // a copy, which the stores into `out` cannot change
  const int cols = source.vectors.cols;
  PrefetchRow(source, row);
  uint8_t uniform[kMvRowElements];
  FindUniformBlocks(source.vectors, row, uniform);

  Fetched fetched;
  uint32_t outside_bits = 0;
  // Walks the row from left to right, taking either a run of uniform blocks or a single block.
  // Runs lie wholly inside the frame, so they add nothing to `outside_bits`.
  for (int col = 0; col < cols;) {
    const Window window = WindowOf({row, col}, ScaledVector(source.vectors.At(row, col), source.scale));
    // This is 0 or less when the first window leaves the frame. The run then stays 0 and the block
    // takes the full route below.
    const int longest = std::min(BlocksInside(window, SizeOf(source.luma)), cols - col);
    int run = 0;  // uniform neighbours have the same vector
    while (run < longest && uniform[col + run]) ++run;

    const int x = col * kBlockSize, width = run * kBlockSize;
    // Eight blocks or more go in chunks of 64, two to seven in chunks of 16. A single uniform
    // block is too short for either and takes the general route, which gives the same pixels.
    if (width >= 64) {
      ShiftRun<64>(source, window, x, width, *out);
    } else if (width >= 16) {
      ShiftRun<16>(source, window, x, width, *out);
    } else {
      const EdgeRule block_rule = col < kFirstInnerColumn ? EdgeRule::kBlock : rule;
      MergeCandidates(source, {row, col}, block_rule, fetched);
      outside_bits |= GatherCandidates(source, {row, col}, block_rule, rounding, fetched);
      SumCandidates(fetched, x, *out);
      // Without this, a block that started no run would leave `run` at 0 and the loop would not
      // advance.
      run = 1;
    }
    col += run;
  }
  return outside_bits;
}

}  // namespace zod::algo::interp
