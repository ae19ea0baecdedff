// The arithmetic of frame interpolation, on plain views. For each block row:
//
//   1. predict it from the next and from the previous frame (prediction.h);
//   2. spread the blend map to pixels, and move each weight away from the prediction with the stronger edges;
//   3. mix the two predictions by those weights;
//   4. where the fallback map asks for it, mix in the plain blend of the two frames.
//
// A block row reads nothing that another one writes, so any number of threads may share a frame without meeting.
#pragma once

#include <cstdint>

#include "algo/interp/prediction.h"
#include "mc/lines.h"

namespace zod::algo::interp {

// What the reference path and the vector route do differently. None of it shows with clipped vectors, weights that add
// up to 64 and a width that is a multiple of 8.
struct Rules {
  bool line_edge_rules;  // inner blocks follow EdgeRule::kLine and its kin, not kBlock
  ChromaRounding chroma_rounding;
  bool lift_zero_weights;       // see PlainWeights
  bool gradients_end_at_width;  // and not at the last column of blocks
};

constexpr Rules kReferenceRules = {false, ChromaRounding::kTowardsZero, false, false};
constexpr Rules kVectorRules = {true, ChromaRounding::kDown, true, true};

// How strongly gradients move a weight; either at 0 switches the correction off.
struct Gains {
  uint8_t weight;
  uint8_t gradient;
};

struct Interpolation {
  Source next;      // with the backward vectors, whose rows and columns hold for all fields
  Source previous;  // with the forward vectors
  // Two bytes a block, with strides in bytes: {weight of next, weight of previous} and {fallback factor, unused}.
  mc::Plane<const uint8_t> blend_map;
  mc::Plane<const uint8_t> fallback_map;
  int fallback_phase;
  Gains gains;
  Rules rules;
  mc::Plane<uint8_t> out_luma;  // at most kMaxWidth wide
  mc::Plane<uint8_t> out_chroma;
};

// The work memory of one thread; nothing in it outlives a row.
struct Strips {
  PredictedRow next, previous;
  uint8_t next_weights[kStripPitch], previous_weights[kStripPitch];
  uint8_t next_gradients[kStripPitch], previous_gradients[kStripPitch];
  uint8_t weights[kStripPitch];  // of next, after the correction
  uint8_t factors[kStripPitch];
  mc::MapCorners next_corners, previous_corners, factor_corners;
};

// The OutsideBits of the candidates in each source frame.
struct Outside {
  uint32_t next = 0;
  uint32_t previous = 0;
};

// Draws the luma and chroma lines of one block row.
Outside InterpolateBlockRow(const Interpolation& job, int row, Strips* strips);

// ---- The steps on one line ----

// The vector route's last column without a gradient: the frame's, unless that opens a 128-byte vector.
constexpr int VectorGradientEnd(int width) { return (width - 1) % 128 == 0 ? width + 127 : width - 1; }

// out[x], for x below `width`, is half the sum of the nine gradients |line[u + 1] - line[u - 1]| around x, at most 255.
// Only those with first < u < last count. `width` and `last` are at most kMaxWidth.
void GradientLine(const uint8_t* line, int first, int last, uint8_t* out, int width);

// The weights of next as they are. With `lift_zero`, 1 where both weights are 0.
void PlainWeights(const uint8_t* next, const uint8_t* previous, bool lift_zero, uint8_t* out, int width);

struct WeightsAndGradients {
  const uint8_t* weights;
  const uint8_t* gradients;
};

// The weights of next, moved away from the side with the larger gradient, within 0 and the sum of both weights.
void CorrectWeights(WeightsAndGradients next, WeightsAndGradients previous, Gains gains, uint8_t* out, int width);

}  // namespace zod::algo::interp
