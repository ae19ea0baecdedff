#include "mc/subpixel.h"

#include <type_traits>

#include "sebu.h"

namespace mc {
namespace {

// How far into the margin the half-pixel planes are filled: beyond every window of SubPixelView, short of the margin by
// the filter's taps.
constexpr Margin kFilled = {20, 32};
constexpr int kTapsAhead = 3;
static_assert(kFilled.rows + kTapsAhead <= kPixelMargin.rows && kFilled.cols + 2 * kTapsAhead <= kPixelMargin.cols);

// out[x] lies halfway between in[x] and in[x + step].
template <class Sample>
SEBU_CLONES void FilterRow(const Sample* __restrict in, ptrdiff_t step, Sample* __restrict out, int count) {
  // For bytes the sum, -2550 to 10710, fits 16 bits: twice as many to a vector.
  using Sum = std::conditional_t<sizeof(Sample) == 1, int16_t, int32_t>;
  constexpr Sum kMax = sizeof(Sample) == 1 ? 0xFF : 0xFFC0;
  for (int x = 0; x < count; ++x) {
    const Sum near = in[x] + in[x + step], middle = in[x - step] + in[x + 2 * step];
    const Sum far = in[x - 2 * step] + in[x + 3 * step];
    const Sum sum = static_cast<Sum>(20 * near - 5 * middle + far + 16);
    out[x] = static_cast<Sample>(std::min(std::max(static_cast<Sum>(sum >> 5), Sum{0}), kMax));
  }
}

template <class Sample>
void Fill(const HalfPixelPlanes<Sample>& planes, int channels, RowRange rows) {
  const Plane<Sample> whole = planes[kWhole];
  const int begin = rows.begin == 0 ? -kFilled.rows : rows.begin;
  const int end = rows.end == whole.rows ? whole.rows + kFilled.rows : rows.end;
  const auto filter = [&](HalfPixelPlane from, ptrdiff_t step, HalfPixelPlane to, int y, int beyond) {
    FilterRow(planes[from].Row(y) - beyond, step, planes[to].Row(y) - beyond, whole.cols + 2 * beyond);
  };
  for (int y = begin; y < end; ++y) {
    filter(kWhole, channels, kHalfRight, y, kFilled.cols);
    filter(kWhole, whole.stride, kHalfDown, y, kPixelMargin.cols);
    filter(kHalfDown, channels, kHalfBoth, y, kFilled.cols);
  }
}

}  // namespace

void FillHalfPixels(const HalfPixelPlanes<uint8_t>& planes, int channels, RowRange rows) {
  Fill(planes, channels, rows);
}

void FillHalfPixels(const HalfPixelPlanes<uint16_t>& planes, int channels, RowRange rows) {
  Fill(planes, channels, rows);
}

}  // namespace mc
