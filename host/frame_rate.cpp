/*
 * Turns a pair of whole numbers or a text into a reduced fraction, and answers nothing where that
 * fails. Text that is not a short form goes through ParseFraction to MakeFrameRate, which upholds
 * the rules of FrameRate.
 */
#include "host/frame_rate.h"

#include <numeric>
#include <string>

#include "host/numbers.h"

namespace host {
namespace {

struct ShortForm {
  std::string_view text;
  FrameRate rate;
};

constexpr ShortForm kShortForms[] = {
    {"23.976", {24000, 1001}}, {"29.97", {30000, 1001}},   {"47.952", {48000, 1001}},
    {"59.94", {60000, 1001}},  {"119.88", {120000, 1001}}, {"239.76", {240000, 1001}},
};

std::optional<FrameRate> ParseFraction(std::string_view frames_text, std::string_view seconds_text) {
  const std::optional<uint32_t> frames = ParseNumber(frames_text);
  const std::optional<uint32_t> seconds = ParseNumber(seconds_text);
  return frames && seconds ? MakeFrameRate(*frames, *seconds) : std::nullopt;
}

}  // namespace

std::optional<FrameRate> MakeFrameRate(uint64_t frames, uint64_t seconds) {
  if (frames == 0 || seconds == 0) return std::nullopt;
  const uint64_t common = std::gcd(frames, seconds);
  frames /= common;
  seconds /= common;
  // Tested after reducing, so 4000000000/2 passes as 2000000000/1.
  if (frames > INT32_MAX || seconds > INT32_MAX) return std::nullopt;
  return FrameRate{static_cast<uint32_t>(frames), static_cast<uint32_t>(seconds)};
}

std::optional<FrameRate> ParseFrameRate(std::string_view text) {
  // These come first, because 59.94 read as a decimal would give 2997/50 instead of 60000/1001.
  for (const ShortForm& form : kShortForms) {
    if (form.text == text) return form.rate;
  }
  const size_t mark = text.find_first_of("/:.");
  if (mark == text.npos) return ParseFraction(text, "1");

  const std::string before(text.substr(0, mark));
  const std::string after(text.substr(mark + 1));
  if (text[mark] != '.') return ParseFraction(before, after);
  // Drops the point and divides by a power of ten: 12.5 becomes 125/10, then 25/2. Ten or more
  // decimals fail, as the divisor no longer fits 32 bits.
  return ParseFraction(before + after, "1" + std::string(after.size(), '0'));
}

}  // namespace host
