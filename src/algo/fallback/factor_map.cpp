// What the fallback factors do to one output.
#include <algorithm>

#include "algo/core/blk_info.h"
#include "algo/fallback/fallback.h"

using zod::algo::kPhaseNext;

int32_t update_interp_point(int32_t t, uint32_t step) {
  const int64_t distance = 2 * int64_t{step};
  return static_cast<int32_t>(t > kPhaseNext / 2 ? std::min<int64_t>(t + distance, kPhaseNext)
                                                 : std::max<int64_t>(t - distance, 0));
}

int32_t update_interp_point_localfallback(int32_t t) { return t > kPhaseNext / 2 ? kPhaseNext - 1 : 1; }
