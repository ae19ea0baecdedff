// Optical flow: where is each 4x4 block of one picture in another? The search runs down a pyramid of halved pictures.
//
// | Pass              | On which levels | What it does                                                     |
// |-------------------|-----------------|------------------------------------------------------------------|
// | SearchEverywhere  | the coarsest    | tries all vectors up to 7 pixels                                 |
// | InheritVectors    | the others      | takes the best of the coarser level's vectors, and steps around  |
// | FindLostThings    | the middle ones | searches widely for blocks that still match badly                |
// | SmoothVectors     | all             | lets a block take a neighbour's vector; deviating has a price    |
// | RefineToHalfPixel | the finest      | tries the places between the pixels                              |
//
// A pass writes the given block rows and reads, of other rows, only what earlier passes wrote.
// Vectors count pixels of their level. Errors are scaled to 192 pixels: 192 is one grey level per pixel.
#pragma once

#include <cstdint>

#include "mc/plane.h"
#include "mc/vec.h"

namespace mc {

inline constexpr int kFlowBlockSize = 4;

// One level of the pyramid, in one direction. Both pictures have kPixelMargin.
struct FlowLevel {
  Plane<const uint8_t> from;
  Plane<const uint8_t> to;
  bool finest;  // compares 16x12 pixels, which is sure in plain regions; the others 8x8, where small things survive
  int gain;     // of all errors: above 1 in dim pictures, where the prices would outweigh them otherwise
};

void SearchEverywhere(const FlowLevel& level, MatchField out, RowRange rows);

// Returns how many of the blocks are lost: they match too badly to have found their thing.
int InheritVectors(const FlowLevel& level, Plane<const Vec> coarser, MatchField out, RowRange rows);

// Things that are smaller than a coarse block and faster than the finer levels' steps get lost on the way down.
void FindLostThings(const FlowLevel& level, Plane<const Vec> coarser, MatchField field, RowRange rows);

void SmoothVectors(const FlowLevel& level, MatchField in, MatchField out, RowRange rows);

// Afterwards the vectors count half pixels.
void RefineToHalfPixel(const FlowLevel& level, MatchField field, RowRange rows);

}  // namespace mc
