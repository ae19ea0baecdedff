// Reading a picture between its pixels. Three planes beside the picture hold its values at the half-pixel places,
// by the filter (1, -5, 20, 20, -5, 1) / 32; a quarter-pixel sample is the rounded mean of two half-pixel samples.
// A sample is a uint8_t, or a uint16_t whose high ten bits count.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>

#include "mc/margin.h"
#include "mc/plane.h"
#include "mc/vec.h"

namespace mc {

enum HalfPixelPlane { kWhole, kHalfRight, kHalfDown, kHalfBoth, kNumHalfPixelPlanes };

// All of one size and stride, with kPixelMargin.
template <class Sample>
using HalfPixelPlanes = std::array<Plane<Sample>, kNumHalfPixelPlanes>;

// Fills rows of the other three planes, and their margins, from the whole plane, which is complete with its margin.
// `channels` samples make one pixel: 1, or 2 in interleaved chroma.
void FillHalfPixels(const HalfPixelPlanes<uint8_t>& planes, int channels, RowRange rows);
void FillHalfPixels(const HalfPixelPlanes<uint16_t>& planes, int channels, RowRange rows);

// A window of up to 16x16 samples at a quarter-pixel place: the mean of two windows, which may be the same.
template <class Sample>
struct Tap {
  const Sample* first;
  const Sample* second;

  // A row of blocks reads too many lines at once for the processor to foresee. Eight blocks share a cache line of
  // bytes, so it is enough that each asks for one line in eight of those that its right neighbours will need.
  SEBU_INLINE void FetchAhead(ptrdiff_t line_offset) const {
    constexpr int kAhead = 128;
    __builtin_prefetch(first + line_offset + kAhead);
    __builtin_prefetch(second + line_offset + kAhead);
  }
};

template <class Sample>
class SubPixelView {
 public:
  SubPixelView() = default;

  SubPixelView(const HalfPixelPlanes<Sample>& planes, int channels)
      : whole_(planes[kWhole]), channels_(channels), min_x_(-16 / channels - 3), max_x_(whole_.cols / channels + 2) {
    // The place (x, y) in half pixels, 0 to 2 each.
    const auto at = [&](int x, int y) { return &planes[x % 2 + y % 2 * 2].At(y / 2, x / 2 * channels); };
    for (int y = 0; y < 4; ++y) {
      for (int x = 0; x < 4; ++x) {
        // Between four half-pixel places, the two that were filtered once are taken.
        const bool diagonal = x % 2 != 0 && y % 2 != 0;
        origins_[y][x] = diagonal ? Tap<Sample>{at(1, y / 2 * 2), at(x / 2 * 2, 1)}
                                  : Tap<Sample>{at(x / 2, y / 2), at((x + 1) / 2, (y + 1) / 2)};
      }
    }
  }

  Plane<const Sample> whole() const { return whole_; }
  ptrdiff_t stride() const { return whole_.stride; }

  // The window whose upper left corner is at (x, y) quarter pixels, however far outside the picture.
  SEBU_INLINE Tap<Sample> At(int x, int y) const {
    const ptrdiff_t offset =
        std::clamp(y >> 2, -16 - 3, whole_.rows + 2) * whole_.stride + std::clamp(x >> 2, min_x_, max_x_) * channels_;
    const Tap<Sample>& origin = origins_[y & 3][x & 3];
    return {origin.first + offset, origin.second + offset};
  }

 private:
  Plane<const Sample> whole_;
  int channels_ = 1;
  int min_x_ = 0;
  int max_x_ = 0;
  Tap<Sample> origins_[4][4] = {};
};

// Where a point of the output frame lies in the two input frames, relative to itself, in quarter pixels.
struct Path {
  Vec to_previous;
  Vec to_next;

  // Of something that moves evenly by v from frame to frame, seen at `phase`, 0 to 256. The ends are exactly v apart.
  static Path Along(Vec v, int phase) {
    const Vec back = {-((v.x * phase + 128) >> 8), -((v.y * phase + 128) >> 8)};
    return {back, back + v};
  }
};

}  // namespace mc
