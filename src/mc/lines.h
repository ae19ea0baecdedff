// The last steps of drawing a frame, line by line: per-block maps are spread to pixels, lines are mixed by those
// weights, and the rim around black bars is blended. The software interpolation and the interpolation engine share
// them.
//
// | Function         | Result                                                      |
// |------------------|-------------------------------------------------------------|
// | SpreadMapLine    | a weight for each pixel, from one for each 8x8 block        |
// | ToChromaWeights  | the weights of a chroma line, from those of its luma line   |
// | MixLine          | (a * (64 - weight) + b * weight + 32) / 64                  |
// | BlendLine        | (previous * (256 - phase) + next * phase) / 256             |
// | MixWithBlendLine | MixLine of a line and the BlendLine of the frames, in place |
// | BlendArea        | BlendLine over a rectangle, such as a BorderBand            |
//
// A sample is a uint8_t, or a uint16_t whose high ten bits count: its low six bits are ignored, and 0 in results.
// Widths count samples. Lines may be unaligned; an output overlaps no input.
#pragma once

#include <cstdint>

#include "mc/plane.h"

namespace mc {

constexpr int kMaxLineWidth = 4096;
constexpr int kMapBlockSize = 8;
constexpr int kFullWeight = 64;
constexpr int kFullPhase = 256;

// The map's values at the four corners of each block of one block row. A block's own value lies at its lower right
// corner; the others come from its neighbours to the left and above, or from itself where it has none.
struct MapCorners {
  static constexpr int kMaxBlocks = kMaxLineWidth / kMapBlockSize;

  int blocks;
  bool all_zero;  // then every line is 0, and the caller may skip what it wanted the weights for
  uint8_t upper_left[kMaxBlocks];
  uint8_t upper_right[kMaxBlocks];
  uint8_t lower_left[kMaxBlocks];
  uint8_t lower_right[kMaxBlocks];
};

// `map` has map.cols blocks a row, `bytes_per_block` (1 or 2) apart; its stride counts bytes. To read the second byte
// of each block, start the view one byte later. Values above kFullWeight count as kFullWeight.
void LoadMapCorners(Plane<const uint8_t> map, int bytes_per_block, int block_row, MapCorners* corners);

// Writes the 8 * corners.blocks weights of line 0 to 7 of the block row: bilinear, truncated after each direction.
void SpreadMapLine(const MapCorners& corners, int line, uint8_t* weights);

// In place: both samples of a U,V pair take the weight of the even luma pixel. `width` is even.
void ToChromaWeights(uint8_t* weights, int width);

void MixLine(const uint8_t* a, const uint8_t* b, const uint8_t* weights_of_b, uint8_t* out, int width);
void MixLine(const uint16_t* a, const uint16_t* b, const uint8_t* weights_of_b, uint16_t* out, int width);

// `phase` is 0 (previous) to 256 (next).
void BlendLine(const uint8_t* previous, const uint8_t* next, int phase, uint8_t* out, int width);
void BlendLine(const uint16_t* previous, const uint16_t* next, int phase, uint16_t* out, int width);

void MixWithBlendLine(const uint8_t* previous, const uint8_t* next, int phase, const uint8_t* weights_of_blend,
                      uint8_t* line, int width);
void MixWithBlendLine(const uint16_t* previous, const uint16_t* next, int phase, const uint8_t* weights_of_blend,
                      uint16_t* line, int width);

// A rectangle of luma pixels, all four edges included.
struct Box {
  int top, bottom, left, right;
};

// A rectangle of samples, without its ends.
struct Area {
  int row_begin, row_end, col_begin, col_end;

  bool Empty() const { return row_begin >= row_end || col_begin >= col_end; }
};

// The rim between the picture inside black bars and a box around it. The top and bottom bands span the frame's width.
struct Border {
  Box inner;
  Box outer;
  int width;  // of the frame, in luma pixels
  int height;
};

enum class Side { kTop, kBottom, kLeft, kRight };
constexpr Side kAllSides[] = {Side::kTop, Side::kBottom, Side::kLeft, Side::kRight};

enum class Component { kLuma, kChroma };

// One band of the rim, in samples of the luma or the interleaved 4:2:0 chroma plane. Whatever the boxes, the four bands
// lie inside the plane and do not overlap. A chroma pair that covers any pixel of the inner box belongs to none.
Area BorderBand(const Border& border, Side side, Component component);

void BlendArea(Plane<const uint8_t> previous, Plane<const uint8_t> next, int phase, Plane<uint8_t> out, Area area);
void BlendArea(Plane<const uint16_t> previous, Plane<const uint16_t> next, int phase, Plane<uint16_t> out, Area area);

}  // namespace mc
