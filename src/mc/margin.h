// A plane with a margin has memory all around it in which its edge is repeated, so that kernels need no cases for
// edges.
#pragma once

#include <algorithm>

#include "mc/plane.h"

namespace mc {

struct Margin {
  int rows = 0;
  int cols = 0;
};

// Of pixel planes. It is wider than any window: one that lies farther out is moved in, and sees the same pixels.
inline constexpr Margin kPixelMargin = {24, 64};
// Of vector fields: a block's neighbours can always be read.
inline constexpr Margin kFieldMargin = {1, 2};

// Fills the margin beside `rows`, and above or below them where they touch the plane's first or last row.
// `kChannels` samples make one pixel: 2 in interleaved chroma.
template <int kChannels = 1, class T>
void RepeatEdges(Plane<T> plane, RowRange rows, Margin margin) {
  for (int y = rows.begin; y < rows.end; ++y) {
    T* const left = plane.Row(y);
    T* const right = left + plane.cols;
    for (int channel = 0; channel < kChannels; ++channel) {
      const T first = left[channel], last = right[channel - kChannels];
      for (int x = channel; x < margin.cols; x += kChannels) left[x - margin.cols] = first;
      for (int x = channel; x < margin.cols; x += kChannels) right[x] = last;
    }
  }
  const auto copy_row = [&](int from, int to) {
    std::copy_n(plane.Row(from) - margin.cols, plane.cols + 2 * margin.cols, plane.Row(to) - margin.cols);
  };
  for (int y = 1; y <= margin.rows; ++y) {
    if (rows.begin == 0) copy_row(0, -y);
    if (rows.end == plane.rows) copy_row(plane.rows - 1, plane.rows - 1 + y);
  }
}

}  // namespace mc
