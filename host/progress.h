// What a conversion has done so far, and the lines that tell the user.
#pragma once

#include <chrono>
#include <cstdint>
#include <string>

namespace host {

struct Tally {
  uint64_t frames_in = 0;
  uint64_t copied = 0;        // outputs that coincide with an input
  uint64_t interpolated = 0;  // outputs between two inputs, also where the engine chose to repeat one
  double out_rate = 1.0;      // frames/s of the output clip
  double seconds = 0.0;       // spent

  uint64_t frames_out() const { return copied + interpolated; }
};

// "90 frames in, 179 out (90 copied, 89 interpolated) in 1.5 s: 119 frames/s, 2.0 x real time"
std::string Summary(const Tally& tally);

// Keeps the time from its construction, and one line up to date if standard error is a terminal.
class Progress {
 public:
  Progress();
  ~Progress();  // wipes the line

  // Sets `tally.seconds`.
  void Update(Tally& tally);

 private:
  const std::chrono::steady_clock::time_point start_ = std::chrono::steady_clock::now();
  const bool on_terminal_;
  double shown_at_ = 0.0;  // seconds; 0: not yet
};

}  // namespace host
