// Overlapped motion compensation from one source frame.
//
// Each 8x8 block has nine candidates: the vectors of its 3x3 neighbourhood, numbered 3 * (dy + 1) + (dx + 1). Each
// fetches a window of the source, and the block is their weighted sum; a neighbour weighs most at its own side, so no
// block edges show. Luma is sampled bilinearly, chroma at whole pairs. Outside a plane lies its nearest sample.
#pragma once

#include <cstdint>

#include "mc/plane.h"
#include "zod_mv.h"

namespace zod::algo::interp {

constexpr int kBlockSize = 8;
constexpr int kChromaLines = 4;  // of a block; each has 8 bytes, too
constexpr int kLumaSamples = kBlockSize * kBlockSize;
constexpr int kChromaSamples = kChromaLines * kBlockSize;
constexpr int kCandidates = 9;
constexpr int kMaxWidth = kMvRowElements * kBlockSize;

// The nine weights of a sample add up to 256 in luma and to 64 in chroma.
constexpr int kLumaWeightBits = 8;
constexpr int kChromaWeightBits = 6;

// The weight of a candidate at one pixel of a block of size x size.
constexpr int CandidateWeight(int size, int candidate, int line, int pixel) {
  const int down[] = {size - line, size, line};
  const int across[] = {size - pixel, size, pixel};
  return down[candidate / 3] * across[candidate % 3];
}

// What happens to windows at the frame's edges. Clipped vectors never get there, so the rules then agree.
enum class EdgeRule {
  // A window that reaches the last line or column loses that fraction. A missing neighbour is the block itself.
  kBlock,
  // The rules of the line kernels. A window from the last whole column of vectors that crosses the right edge is
  // replaced by the block's own place, and one that touches it loses the fraction. Missing rows repeat the nearest.
  kLine,
  kLineAtTop,     // the same, and a window that crosses the top edge is replaced
  kLineAtBottom,  // the same, with the bottom edge treated like the right one for all vectors
};

struct Block {
  int row, col;
};

// The block whose vector is `candidate` of `block`, in a field of rows x cols.
Block CandidateBlock(Block block, int candidate, int rows, int cols, EdgeRule rule);

// How far a vector moves the window, in 1/256 pixel. `scale` is the distance to the source frame, 0 to 256.
constexpr mv16_t_ ScaledVector(mc::Mv vector, int scale) {
  return {static_cast<int16_t>(-vector.x * scale), static_cast<int16_t>(-vector.y * scale)};
}

// Where a block is fetched from.
struct Window {
  int x, y;                    // luma pixels
  int x_fraction, y_fraction;  // 1/64 pixel
};

constexpr Window WindowOf(Block block, mv16_t_ scaled) {
  return {block.col * kBlockSize + (scaled.x >> 8), block.row * kBlockSize + (scaled.y >> 8), (scaled.x >> 2) & 63,
          (scaled.y >> 2) & 63};
}

struct FrameSize {
  int width, height;
};

// `source` is the block that the window's vector belongs to.
Window ApplyEdgeRule(Window window, EdgeRule rule, Block block, Block source, FrameSize frame);

// How a window leaves the frame, as bits.
constexpr uint32_t kVisiblePartOutside = 1;  // the part that gives visible pixels
constexpr uint32_t kWindowOutside = 2;       // any part of its 8x8 pixels
uint32_t OutsideBits(Window window, Block block, FrameSize frame);

// The chroma line of an odd luma line above the frame.
enum class ChromaRounding { kTowardsZero, kDown };

// The samples of one window, row by row. The chroma plane's columns count bytes.
void SampleLuma(mc::Plane<const uint8_t> luma, Window window, uint8_t (&samples)[kLumaSamples]);
void SampleChroma(mc::Plane<const uint8_t> chroma, Window window, ChromaRounding rounding,
                  uint8_t (&samples)[kChromaSamples]);

// One side of an interpolation.
struct Source {
  mc::Plane<const uint8_t> luma;
  mc::Plane<const uint8_t> chroma;
  mc::Plane<const mc::Mv> vectors;  // at most kMvRowElements columns
  int scale;
};

// The blocks of a row left of this column always follow EdgeRule::kBlock.
constexpr int kFirstInnerColumn = 2;

// Not a power of two, so that the lines of a strip do not compete for the same places in the cache.
constexpr int kStripPitch = kMaxWidth + 64;

struct PredictedRow {
  uint8_t luma[kBlockSize][kStripPitch];
  uint8_t chroma[kChromaLines][kStripPitch];
};

// Predicts all blocks of a block row. Returns the OutsideBits of all their candidates.
uint32_t PredictBlockRow(const Source& source, int row, EdgeRule rule, ChromaRounding rounding, PredictedRow* out);

}  // namespace zod::algo::interp
