/*
 * Plain loops for the window sizes that the 8x8 register code does not take.
 */
#include "mc/window_search.h"

#include <cstdlib>

namespace mc {

int WindowSad(const uint8_t* a, ptrdiff_t a_stride, const uint8_t* b, ptrdiff_t b_stride, int size) {
  int sum = 0;
  for (int y = 0; y < size; ++y) {
    for (int x = 0; x < size; ++x) sum += std::abs(a[y * a_stride + x] - b[y * b_stride + x]);
  }
  return sum;
}

int SelfSad(const uint8_t* window, ptrdiff_t stride, int size) {
  // Leaving out one row and one column keeps the moved window inside the original one.
  const auto moved_by = [&](ptrdiff_t offset) { return WindowSad(window, stride, window + offset, stride, size - 1); };
  return std::max({moved_by(stride), moved_by(1), moved_by(stride + 1)});
}

}  // namespace mc
