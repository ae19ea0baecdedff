// What the tests of interpolation compare frames with.
#pragma once

#include <string>
#include <vector>

#include "algo/interp/frame_interpolation.h"
#include "algo/interp/interp_case.h"

namespace test {

// "" when the visible samples are what the makers say, else the first that is not.
inline std::string Mismatch(const AlgoFrame& frame, const PixelMaker& luma, const PixelMaker& chroma) {
  const auto describe = [](const char* plane, int x, int y, int got, int wanted) {
    using std::to_string;
    return plane +
           (" (" + to_string(x) + ", " + to_string(y) + ") is " + to_string(got) + ", not " + to_string(wanted));
  };
  for (int y = 0; y < frame.height(); ++y) {
    for (int x = 0; x < frame.width(); ++x) {
      if (frame.luma(x, y) != luma(x, y)) return describe("luma", x, y, frame.luma(x, y), luma(x, y));
      // Two rows of luma share one row of chroma, so a chroma row is compared once for each of
      // them; x runs over the full width in both planes.
      const int line = y / 2;
      if (frame.chroma(x, line) != chroma(x, line)) {
        return describe("chroma", x, line, frame.chroma(x, line), chroma(x, line));
      }
    }
  }
  return "";
}

inline std::string Mismatch(const AlgoFrame& frame, const AlgoFrame& wanted) {
  // The size comes from `frame` alone, so `wanted` must be at least as large.
  return Mismatch(
      frame, [&](int x, int y) { return wanted.luma(x, y); }, [&](int x, int y) { return wanted.chroma(x, y); });
}

inline PixelMaker Flat(int value) {
  return [=](int, int) { return value; };
}

inline bool IsUnwritten(const AlgoFrame& frame) { return Mismatch(frame, Flat(kUnwritten), Flat(kUnwritten)).empty(); }

// Widened to int so that a failed match prints plain numbers, not characters.
inline std::vector<int> Samples(const uint8_t* first, int count) { return {first, first + count}; }

// The result points into `given`, which must outlive it, and drawing with it writes to given.out.
// The dimensions are those of `prev`, so `next` and `out` must match them.
inline FrameInterpolationParams ParamsOf(const InterpCase& given) {
  return {given.t,
          given.t_lfb,
          8,
          given.backward.desc(),
          given.forward.desc(),
          given.blend.desc(),
          given.fallback.desc(),
          given.prev.dim(),
          given.prev.buf(),
          given.next.buf(),
          &given.config.interp,
          given.out.buf()};
}

}  // namespace test
