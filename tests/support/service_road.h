// Pictures through the whole library, as a host gets them. It is the gauge of all that the algorithm adds to the
// engines (support/engine_road.h), and of the harm that it does. Link host_session.
//
//   const test::Remade remade = test::RemakeOddFrames(clip, test::With(host::Fallbacks::kAll));
//   remade.Psnr();
#pragma once

#include <functional>
#include <vector>

#include "host/session.h"
#include "support/pictures.h"

namespace test {

// Unless said, it sees a session before that starts.
using SessionSetup = std::function<void(host::Session&)>;

inline SessionSetup With(host::Fallbacks fallbacks) {
  return [=](host::Session& session) { session.fallbacks = fallbacks; };
}

// All outputs; unless `setup` says otherwise, at twice the rate. `tune` sees the session once it has started. The
// program ends if the library fails.
std::vector<Picture> ConvertClip(const std::vector<Picture>& clip, const SessionSetup& setup = {},
                                 const SessionSetup& tune = {});

// The pairs of `clip`, counted from 0, whose new frame at twice the rate is a copy of the first of two that differ.
std::vector<int> RepeatedPairs(const std::vector<Picture>& clip, const std::vector<Picture>& doubled);

struct Remade {
  std::vector<double> luma_errors;  // mean squared, for each pair
  std::vector<int> repeated;

  // Of the mean error over all pairs but those.
  double Psnr(const std::vector<int>& without = {}) const;
};

// Drops every second frame, has it made again, and compares.
Remade RemakeOddFrames(const std::vector<Picture>& clip, const SessionSetup& setup = {});

}  // namespace test
