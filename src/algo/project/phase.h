// Where a vector is at an output's phase.
#pragma once

#include <cstdint>

#include "algo/core/blk_info.h"
#include "mc/mv_lanes.h"

namespace zod::algo {

// The share of a direction's vectors, in 256ths, that lies between their own frame and phase `t`.
inline int16_t WeightOf(uint32_t t, uint32_t dir) {
  return static_cast<int16_t>(dir == kBackward ? kPhaseNext - t : t);
}

// How many blocks further a block's centre lies after a move of so many pixels.
SEBU_INLINE int16_t BlocksFor(int16_t pixels) {
  return static_cast<int16_t>(static_cast<int16_t>(pixels + kBlockSize / 2) >> kBlockLog2);
}

}  // namespace zod::algo
