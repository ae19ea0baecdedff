/*
 * Words the counts and speed of a conversion, and redraws one line on standard error while it
 * runs. Summary and Update share Speed, which takes the time from the tally, so Update has to set
 * `seconds` before it.
 */
#include "host/progress.h"

#include <unistd.h>

#include <cinttypes>
#include <cstdio>
#include <iomanip>
#include <sstream>

namespace host {
namespace {

constexpr double kSecondsBetweenUpdates = 0.25;
constexpr char kWipeLine[] = "\r\033[K";

std::string Speed(const Tally& tally) {
  // Before any time has passed the speed is 0 instead of a division by zero.
  const double frames_per_second = tally.seconds > 0 ? tally.frames_out() / tally.seconds : 0.0;
  std::ostringstream text;
  text << std::fixed << std::setprecision(0) << frames_per_second << " frames/s, ";
  text << std::setprecision(1) << frames_per_second / tally.out_rate << " x real time";
  return text.str();
}

}  // namespace

std::string Summary(const Tally& tally) {
  std::ostringstream text;
  text << tally.frames_in << (tally.frames_in == 1 ? " frame" : " frames") << " in, " << tally.frames_out() << " out (";
  text << tally.copied << " copied, " << tally.interpolated << " interpolated) in ";
  text << std::fixed << std::setprecision(1) << tally.seconds << " s: " << Speed(tally);
  return text.str();
}

Progress::Progress() : on_terminal_(isatty(STDERR_FILENO)) {}

Progress::~Progress() {
  // Still 0 if no line was ever drawn, so there is nothing to wipe.
  if (shown_at_ > 0) std::fputs(kWipeLine, stderr);
}

void Progress::Update(Tally& tally) {
  tally.seconds = std::chrono::duration<double>(std::chrono::steady_clock::now() - start_).count();
  // The time is already stored by now, so the tally is current even without a terminal. The first
  // line appears after 0.25 s.
  if (!on_terminal_ || tally.seconds - shown_at_ < kSecondsBetweenUpdates) return;
  shown_at_ = tally.seconds;
  std::fprintf(stderr, "%s%" PRIu64 " frames, %s", kWipeLine, tally.frames_out(), Speed(tally).c_str());
}

}  // namespace host
