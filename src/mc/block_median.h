// Makes a field of 32x32-block vectors from one of 8x8-block vectors.
#pragma once

#include "mc/mv_lanes.h"
#include "mc/plane.h"

namespace mc {

constexpr int kMedianGroupSize = 4;

// Each vector of `coarse` becomes the lower median (the 8th smallest of 16), x and y apart, of the 4x4 vectors of
// `fine` that it covers. Places outside `fine` count as (0, 0) and are not read.
void BlockMedian(Plane<const Mv> fine, Plane<Mv> coarse);
void WideBlockMedian(Plane<const WideMv> fine, Plane<WideMv> coarse);

}  // namespace mc
