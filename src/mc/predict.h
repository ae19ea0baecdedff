// Draws a new frame by overlapped motion compensation. Each 8x8 block's path predicts the 16x16 pixels around it from
// both frames; the weights fall off as 15, 13 ... 3, 1 towards all sides, so that four blocks share every pixel and no
// block's edge shows. What a block's confidence leaves open is filled by the plain blend of the two frames.
#pragma once

#include <cstdint>

#include "mc/lines.h"
#include "mc/plane.h"
#include "mc/subpixel.h"

namespace mc {

struct alignas(16) BlockPlan {
  Path path;            // in quarter pixels of the luma
  uint8_t confidence;   // 0 to kFullWeight
  uint8_t next_weight;  // of the next frame's prediction against the previous frame's, 0 to kFullWeight
};

// One component of both frames and of the output. A sample is a uint8_t, or a uint16_t whose high ten bits count.
template <class Sample>
struct Canvas {
  Component component;
  SubPixelView<Sample> previous;
  SubPixelView<Sample> next;
  Plane<Sample> out;
};

// Strip s is the lines between the centres of the block rows s - 1 and s, so there are plan.rows + 1 strips.
// `phase`, 0 to 256, is that of the plain blend.
void DrawStrips(const Canvas<uint8_t>& canvas, Plane<const BlockPlan> plan, int phase, RowRange strips);
void DrawStrips(const Canvas<uint16_t>& canvas, Plane<const BlockPlan> plan, int phase, RowRange strips);

}  // namespace mc
