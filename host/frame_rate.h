// Frame rates as exact fractions, as clips state them.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

namespace host {

// Both terms are above 0, fit a signed 32-bit number and have no common factor.
struct FrameRate {
  uint32_t frames = 1;
  uint32_t seconds = 1;

  double PerSecond() const { return static_cast<double>(frames) / seconds; }
};

// Nothing for a rate of 0, an infinite one, or one whose terms are too large.
std::optional<FrameRate> MakeFrameRate(uint64_t frames, uint64_t seconds);

// "60", "12.5", "60000/1001" or "60000:1001". The usual short forms of the rates with 1001, such as
// "59.94" and "23.976", stand for the exact ones.
std::optional<FrameRate> ParseFrameRate(std::string_view text);

}  // namespace host
