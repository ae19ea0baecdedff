// Whole numbers: read from headers and the command line, and rounded.
#pragma once

#include <charconv>
#include <cstdint>
#include <optional>
#include <string_view>

namespace host {

// Nothing unless all of `text` is decimal digits whose value fits.
inline std::optional<uint32_t> ParseNumber(std::string_view text) {
  uint32_t value = 0;
  const char* end = text.data() + text.size();
  const std::from_chars_result result = std::from_chars(text.data(), end, value);
  if (result.ec != std::errc() || result.ptr != end) return std::nullopt;
  return value;
}

constexpr uint32_t RoundUp(uint32_t value, uint32_t unit) { return (value + unit - 1) / unit * unit; }

}  // namespace host
