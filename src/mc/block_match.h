// How well two frames agree along a vector, seen from one 8x8 block of the frame between them.
// Vectors count quarter pixels and lead from the previous to the next frame.
// Errors are scaled to a window of 16x16 pixels around the block: 256 is one grey level per pixel.
#pragma once

#include <algorithm>
#include <cstdint>

#include "mc/subpixel.h"
#include "mc/vec.h"
#include "sebu.h"

namespace mc {

inline constexpr int kBlockSize = 8;
inline constexpr int kQuartersPerBlock = 4 * kBlockSize;

// The lumas of two frames, and a moment between them.
struct Moment {
  SubPixelView<uint8_t> previous;
  SubPixelView<uint8_t> next;
  int phase;  // 0 (previous) to 256 (next)
};

class BlockMatcher {
 public:
  static constexpr int kGreyLevel = 256;

  BlockMatcher(const Moment& moment, int row, int col)
      : moment_(moment), x_(col * kQuartersPerBlock - kRim * 4), y_(row * kQuartersPerBlock - kRim * 4) {}

  // The block's own 8x8 counts as much as its whole window: without it the surroundings outvote small things, without
  // them a plain block knows nothing.
  SEBU_INLINE int operator()(Vec v) const {
    const Path corners = WindowCorners(v);
    const Tap<uint8_t> a = Previous(corners.to_previous), b = Next(corners.to_next);
    const ptrdiff_t stride = Stride(), line = x_ / kQuartersPerBlock & 7;
    for (ptrdiff_t offset : {line * stride, (line + 8) * stride}) {
      a.FetchAhead(offset);
      b.FetchAhead(offset);
    }
    const Sums sums = a.first == a.second && b.first == b.second ? Compare<false>(a, b) : Compare<true>(a, b);
    return (sums.window + 4 * sums.core) / 2;
  }

  // The difference of the two windows' sums: as much of the error may be a change of light.
  int BrightnessChange(Vec v) const {
    const Path corners = WindowCorners(v);
    const auto sum = [&](Tap<uint8_t> tap) {
      const ptrdiff_t stride = Stride();
      __m128i sums = _mm_setzero_si128();
      for (int y = 0; y < kWindow; ++y)
        sums = _mm_add_epi32(sums, _mm_sad_epu8(Row<false>(tap, y * stride), __m128i{}));
      return sebu::SumOfHalves(sums);
    };
    return std::abs(sum(Previous(corners.to_previous)) - sum(Next(corners.to_next)));
  }

  // Takes the two patches that v brings to this block and follows each along u into the other frame.
  // Does u explain one of them with an error of at most `limit`?
  SEBU_INLINE bool IsExplainedBy(Vec v, Vec u, int limit) const {
    const auto [in_previous, in_next] = WindowCorners(v);
    return 4 * Compare<true>(Previous(in_previous), Next(in_previous + u)).core <= limit ||
           4 * Compare<true>(Next(in_next), Previous(in_next - u)).core <= limit;
  }

 private:
  static constexpr int kWindow = 16;
  static constexpr int kRim = (kWindow - kBlockSize) / 2;

  struct Sums {
    int window;
    int core;
  };

  // The window moves inward until both of its images lie inside their frames. Without this, pans lose 6 to 20 dB.
  SEBU_INLINE Path WindowCorners(Vec v) const {
    const Path path = Path::Along(v, moment_.phase);
    const auto inward = [](int corner, int a, int b, int size) {
      return std::min(std::max(corner, -std::min(a, b)), (size - kWindow) * 4 - std::max(a, b));
    };
    const Plane<const uint8_t> frame = moment_.previous.whole();
    const Vec corner = {inward(x_, path.to_previous.x, path.to_next.x, frame.cols),
                        inward(y_, path.to_previous.y, path.to_next.y, frame.rows)};
    return {corner + path.to_previous, corner + path.to_next};
  }

  SEBU_INLINE ptrdiff_t Stride() const { return sebu::Afresh(moment_.previous.stride()); }
  SEBU_INLINE Tap<uint8_t> Previous(Vec corner) const { return moment_.previous.At(corner.x, corner.y); }
  SEBU_INLINE Tap<uint8_t> Next(Vec corner) const { return moment_.next.At(corner.x, corner.y); }

  template <bool kQuarter>
  SEBU_INLINE static __m128i Row(Tap<uint8_t> tap, ptrdiff_t offset) {
    const __m128i first = sebu::Load16(tap.first + offset);
    return kQuarter ? _mm_avg_epu8(first, sebu::Load16(tap.second + offset)) : first;
  }

  template <bool kQuarter>
  SEBU_INLINE Sums Compare(Tap<uint8_t> a, Tap<uint8_t> b) const {
    // With the block's own eight columns moved to the lower half, one instruction gives both sums of a row.
    const auto core_first = [](__m128i row) { return _mm_shuffle_epi32(row, _MM_SHUFFLE(3, 0, 2, 1)); };
    const ptrdiff_t stride = Stride();
    __m128i core_rows = _mm_setzero_si128(), rim_rows = _mm_setzero_si128();
#pragma GCC unroll 16
    for (int y = 0; y < kWindow; ++y) {
      const __m128i from_a = Row<kQuarter>(a, y * stride), from_b = Row<kQuarter>(b, y * stride);
      if (y >= kRim && y < kRim + kBlockSize) {
        core_rows = _mm_add_epi32(core_rows, _mm_sad_epu8(core_first(from_a), core_first(from_b)));
      } else {
        rim_rows = _mm_add_epi32(rim_rows, _mm_sad_epu8(from_a, from_b));
      }
    }
    return {sebu::SumOfHalves(_mm_add_epi32(core_rows, rim_rows)), _mm_cvtsi128_si32(core_rows)};
  }

  const Moment& moment_;
  int x_;  // the window's corner, in quarter pixels
  int y_;
};

}  // namespace mc
