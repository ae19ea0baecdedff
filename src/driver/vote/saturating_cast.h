// From a host's frame rate or a vote's field to an integer, whatever the value.
#pragma once

#include <cmath>
#include <limits>

namespace zod::driver::impl::vote {

// Truncates toward zero. What does not fit gives the nearest end of the type's range; a NaN gives 0.
template <typename Int>
Int SaturatingCast(double value) {
  using Limits = std::numeric_limits<Int>;
  if (std::isnan(value)) return 0;
  if (value <= static_cast<double>(Limits::min())) return Limits::min();
  if (value >= static_cast<double>(Limits::max())) return Limits::max();
  return static_cast<Int>(value);
}

}  // namespace zod::driver::impl::vote
