// The arithmetic of the bilinear upscale: one output row from the two input rows around it.
//
// At the factor num / denom, output column X lies at X x denom / num in the input: between columns i and i + 1, which
// weigh num - f and f, with i and f the quotient and the remainder. Rows likewise. The weighted sum is exact, and a row
// depends on the input alone, so it does not matter how rows are shared among threads.
#pragma once

#include <cstddef>
#include <cstdint>

namespace zox::plane {

struct UpscaleRows {
  const uint8_t* above[2];  // [1] is null unless each component has a plane of its own
  const uint8_t* below[2];
  uint32_t below_weight;  // 0 to num - 1
  size_t width;           // of the input, in pixels; a multiple of denom
  uint8_t* joined;        // the output with its components interleaved, or null
  uint8_t* split[2];      // the output of two components, a plane each, or null
};

struct UpscaleFactor {
  uint32_t num;
  uint32_t denom;
  void (*row[2][2])(const UpscaleRows&);  // [bytes per sample - 1][components - 1]; null where there is none
};

extern const UpscaleFactor upscale_scale_factors[3];

}  // namespace zox::plane
