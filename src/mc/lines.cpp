/*
 * Turns a coarse map of weights into one weight per pixel, mixes lines by them, and blends border
 * bands of two frames. For each block row a caller fills a MapCorners with LoadMapCorners, then
 * gets each line's weights from SpreadMapLine, passes them through ToChromaWeights if the line is
 * chroma, and hands them to MixLine or MixWithBlendLine. The overloads for 8-bit and ten-bit
 * samples share templates that shift a sample down to its value, calculate, and shift back.
 * BorderBand only works out rectangles; BlendArea fills them through BlendLine.
 */
#include "mc/lines.h"

#include <algorithm>
#include <cassert>
#include <cstring>

#include "sebu.h"

namespace mc {
namespace {

template <class Sample>
constexpr int kUnusedBits = sizeof(Sample) == 1 ? 0 : 6;

template <class Sample>
SEBU_INLINE uint16_t ValueOf(Sample sample) {
  return static_cast<uint16_t>(sample >> kUnusedBits<Sample>);
}

template <class Sample>
SEBU_INLINE Sample SampleOf(uint16_t value) {
  return static_cast<Sample>(value << kUnusedBits<Sample>);
}

// The casts tell the compiler that 16-bit lanes are enough.
SEBU_INLINE uint16_t Mix(uint16_t a, uint16_t b, uint16_t weight_of_b) {
  // (b - a) may be negative, but with a weight of at most 64 the sum stays between 0 and 1023 * 64
  // + 32 = 65504. With a = 100, b = 200 and weight 16 it is (6400 + 1600 + 32) / 64 = 125.
  return static_cast<uint16_t>(a * kFullWeight + (b - a) * weight_of_b + kFullWeight / 2) / kFullWeight;
}

template <class Sample>
SEBU_INLINE uint16_t Blend(Sample previous, Sample next, uint16_t phase) {
  using Sum = std::conditional_t<sizeof(Sample) == 1, uint16_t, uint32_t>;
  const uint16_t rest = static_cast<uint16_t>(kFullPhase - phase);
  // No half is added, so results are truncated: 10 and 21 at phase 128 give 3968 / 256 = 15.
  // Eight-bit sums reach 255 * 256 = 65280 and fit 16 bits; ten-bit ones reach 261888 and need 32.
  return static_cast<uint16_t>(static_cast<Sum>(ValueOf(previous) * rest + ValueOf(next) * phase) / kFullPhase);
}

template <class Sample>
SEBU_INLINE void MixSamples(const Sample* __restrict a, const Sample* __restrict b, const uint8_t* __restrict weights,
                            Sample* __restrict out, int width) {
  for (int x = 0; x < width; ++x) out[x] = SampleOf<Sample>(Mix(ValueOf(a[x]), ValueOf(b[x]), weights[x]));
}

template <class Sample>
SEBU_INLINE void BlendSamples(const Sample* __restrict previous, const Sample* __restrict next, int phase,
                              Sample* __restrict out, int width) {
  for (int x = 0; x < width; ++x) out[x] = SampleOf<Sample>(Blend(previous[x], next[x], phase));
}

template <class Sample>
SEBU_INLINE void MixWithBlend(const Sample* __restrict previous, const Sample* __restrict next, int phase,
                              const uint8_t* __restrict weights, Sample* __restrict line, int width) {
  for (int x = 0; x < width; ++x) {
    line[x] = SampleOf<Sample>(Mix(ValueOf(line[x]), Blend(previous[x], next[x], phase), weights[x]));
  }
}

template <class Sample>
void BlendRows(Plane<const Sample> previous, Plane<const Sample> next, int phase, Plane<Sample> out, Area area) {
  if (area.Empty()) return;
  const int x = area.col_begin;
  for (int y = area.row_begin; y < area.row_end; ++y) {
    BlendLine(previous.Row(y) + x, next.Row(y) + x, phase, out.Row(y) + x, area.col_end - x);
  }
}

// Returns the OR of the weights.
template <int kBytesPerBlock>
SEBU_INLINE uint8_t LoadWeights(const uint8_t* __restrict map_row, int blocks, uint8_t* __restrict weights) {
  uint8_t any = 0;
  for (int block = 0; block < blocks; ++block) {
    // Mix relies on weights of at most 64: a larger one would carry it past b and could overflow
    // its 16 bits.
    weights[block] = std::min<uint8_t>(map_row[block * kBytesPerBlock], kFullWeight);
    any |= weights[block];
  }
  return any;
}

// `step` eighths of the way.
SEBU_INLINE uint16_t Between(uint16_t from, uint16_t to, uint16_t step) {
  return static_cast<uint16_t>(from * kMapBlockSize + (to - from) * step) / kMapBlockSize;
}

// The box cut to the frame.
Area LumaAreaOf(const Box& box, int width, int height) {
  // Box edges are inclusive and Area ends are not, hence the + 1 after clamping: in 1080 rows a
  // bottom of 1079 or more gives 1080, and a negative one gives 0.
  return {.row_begin = std::clamp(box.top, 0, height),
          .row_end = std::clamp(box.bottom, -1, height - 1) + 1,
          .col_begin = std::clamp(box.left, 0, width),
          .col_end = std::clamp(box.right, -1, width - 1) + 1};
}

// The chroma samples that cover any pixel of the luma area.
Area ChromaAreaOf(const Area& luma, int width, int height) {
  // Begins round down and ends round up, so luma rows 5 to 11 become chroma rows 2 to 6. Columns
  // are not halved, because U and V alternate, but they snap to whole pairs: 5 to 11 becomes 4 to
  // 12.
  return {.row_begin = luma.row_begin / 2,
          .row_end = std::min((luma.row_end + 1) / 2, height / 2),
          .col_begin = luma.col_begin / 2 * 2,
          .col_end = std::min((luma.col_end + 1) / 2 * 2, width)};
}

}  // namespace

SEBU_CLONES void LoadMapCorners(Plane<const uint8_t> map, int bytes_per_block, int block_row, MapCorners* corners) {
  const int blocks = map.cols;
  assert(blocks > 0 && blocks <= MapCorners::kMaxBlocks);
  assert(bytes_per_block == 1 || bytes_per_block == 2);
  const uint8_t* own = map.Row(block_row);
  const uint8_t* above = map.Row(std::max(block_row - 1, 0));
  const uint8_t any =
      bytes_per_block == 1
          ? LoadWeights<1>(own, blocks, corners->lower_right) | LoadWeights<1>(above, blocks, corners->upper_right)
          : LoadWeights<2>(own, blocks, corners->lower_right) | LoadWeights<2>(above, blocks, corners->upper_right);
  corners->blocks = blocks;
  // The left corners are copied from these same two rows, so testing the right ones covers all
  // four.
  corners->all_zero = any == 0;

  corners->lower_left[0] = corners->upper_left[0] = corners->lower_right[0];
  std::memcpy(corners->lower_left + 1, corners->lower_right, blocks - 1);
  // The first block row has no diagonal neighbour, so there the upper left corner takes the
  // block's own value, not that of the block to its left.
  std::memcpy(corners->upper_left + 1, block_row > 0 ? corners->upper_right : corners->lower_right + 1, blocks - 1);
}

SEBU_CLONES void SpreadMapLine(const MapCorners& __restrict corners, int line, uint8_t* __restrict weights) {
  const int blocks = corners.blocks;
  for (int block = 0; block < blocks; ++block) {
    // First down the two sides of the block, then across between them. With left 32 and right 64,
    // pixels 2 and 3 get 320 / 8 = 40 and 352 / 8 = 44.
    const uint16_t left = Between(corners.upper_left[block], corners.lower_left[block], line);
    const uint16_t right = Between(corners.upper_right[block], corners.lower_right[block], line);
    // Two pixels to a 16-bit lane: half as many vectors to interleave.
    for (int x = 0; x < kMapBlockSize; x += 2) {
      // Pixel x goes into the low byte, which a little-endian machine stores first. Weights are at
      // most 64, so neither byte spills into the other.
      const uint16_t pair = static_cast<uint16_t>(Between(left, right, x) | Between(left, right, x + 1) << 8);
      std::memcpy(weights + block * kMapBlockSize + x, &pair, sizeof(pair));
    }
  }
}

SEBU_CLONES void ToChromaWeights(uint8_t* weights, int width) {
  for (int x = 0; x < width; x += 2) {
    uint16_t pair;
    std::memcpy(&pair, weights + x, sizeof(pair));
    // The low byte is the even pixel on a little-endian machine, and its copy replaces the odd
    // one: 10, 20 becomes 10, 10. An odd width would touch one byte past the end.
    pair = static_cast<uint16_t>((pair & 0xFF) | pair << 8);
    std::memcpy(weights + x, &pair, sizeof(pair));
  }
}

SEBU_CLONES void MixLine(const uint8_t* a, const uint8_t* b, const uint8_t* weights_of_b, uint8_t* out, int width) {
  MixSamples(a, b, weights_of_b, out, width);
}

SEBU_CLONES void MixLine(const uint16_t* a, const uint16_t* b, const uint8_t* weights_of_b, uint16_t* out, int width) {
  MixSamples(a, b, weights_of_b, out, width);
}

SEBU_CLONES void BlendLine(const uint8_t* previous, const uint8_t* next, int phase, uint8_t* out, int width) {
  BlendSamples(previous, next, phase, out, width);
}

SEBU_CLONES void BlendLine(const uint16_t* previous, const uint16_t* next, int phase, uint16_t* out, int width) {
  BlendSamples(previous, next, phase, out, width);
}

SEBU_CLONES void MixWithBlendLine(const uint8_t* previous, const uint8_t* next, int phase,
                                  const uint8_t* weights_of_blend, uint8_t* line, int width) {
  MixWithBlend(previous, next, phase, weights_of_blend, line, width);
}

SEBU_CLONES void MixWithBlendLine(const uint16_t* previous, const uint16_t* next, int phase,
                                  const uint8_t* weights_of_blend, uint16_t* line, int width) {
  MixWithBlend(previous, next, phase, weights_of_blend, line, width);
}

Area BorderBand(const Border& border, Side side, Component component) {
  Area inner = LumaAreaOf(border.inner, border.width, border.height);
  Area outer = LumaAreaOf(border.outer, border.width, border.height);
  if (component == Component::kChroma) {
    inner = ChromaAreaOf(inner, border.width, border.height);
    outer = ChromaAreaOf(outer, border.width, border.height);
  }
  // An all-black frame has an inverted inner box; opposite bands then meet instead of crossing.
  inner.row_end = std::max(inner.row_end, inner.row_begin);
  inner.col_end = std::max(inner.col_end, inner.col_begin);

  switch (side) {
    case Side::kTop:
      // The top and bottom bands take the corners, so the left and right ones keep to the inner
      // rows. With inner rows 140 to 939 and outer rows 132 to 947, the top band is rows 132 to
      // 139 and the bottom band 940 to 947.
      return {outer.row_begin, inner.row_begin, 0, border.width};
    case Side::kBottom:
      return {inner.row_end, outer.row_end, 0, border.width};
    case Side::kLeft:
      return {inner.row_begin, inner.row_end, outer.col_begin, inner.col_begin};
    case Side::kRight:
      return {inner.row_begin, inner.row_end, inner.col_end, outer.col_end};
  }
  // Reached only for a value outside the enum; BlendArea does nothing with the empty area.
  return {};
}

void BlendArea(Plane<const uint8_t> previous, Plane<const uint8_t> next, int phase, Plane<uint8_t> out, Area area) {
  BlendRows(previous, next, phase, out, area);
}

void BlendArea(Plane<const uint16_t> previous, Plane<const uint16_t> next, int phase, Plane<uint16_t> out, Area area) {
  BlendRows(previous, next, phase, out, area);
}

}  // namespace mc
