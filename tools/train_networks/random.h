// The trainer's random numbers. The standard library's distributions differ from one version to the next; these do not.
#pragma once

#include <cmath>
#include <cstdint>

namespace train {

class Random {
 public:
  explicit Random(uint64_t seed) : state_(seed) {}

  double Between(double low, double high) { return low + (high - low) * (Next() / 4294967296.0); }
  int Below(int limit) { return Next() % limit; }
  bool OneIn(int cases) { return Below(cases) == 0; }
  double Normal(double sigma) {
    const double radius = std::sqrt(-2 * std::log(1 - Between(0, 1)));
    return sigma * radius * std::cos(Between(0, 2 * M_PI));
  }

 private:
  uint32_t Next() {
    state_ = state_ * 6364136223846793005 + 1442695040888963407;
    return state_ >> 32;
  }

  uint64_t state_;
};

}  // namespace train
