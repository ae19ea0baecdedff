// The views on which everything in mc/ works: a plane of pixels, or a field with one element per block.
// A view owns nothing and is passed by value.
#pragma once

#include <cstddef>
#include <cstdint>
#include <type_traits>

namespace mc {

template <class T>
struct Plane {
  T* data = nullptr;
  ptrdiff_t stride = 0;  // elements from one row to the next
  int rows = 0;
  int cols = 0;

  T* Row(int row) const { return data + row * stride; }
  T& At(int row, int col) const { return Row(row)[col]; }
  bool Contains(int row, int col) const { return row >= 0 && row < rows && col >= 0 && col < cols; }

  template <class U = T, class = std::enable_if_t<!std::is_const_v<U>>>
  operator Plane<const U>() const {
    return {data, stride, rows, cols};
  }
};

// The rows from `begin` up to, but without, `end`: one thread's share of a plane.
struct RowRange {
  int begin = 0;
  int end = 0;
};

// A block's motion in whole pixels.
struct Mv {
  int8_t x = 0;
  int8_t y = 0;
};

constexpr bool operator==(Mv a, Mv b) { return a.x == b.x && a.y == b.y; }
constexpr bool operator!=(Mv a, Mv b) { return !(a == b); }

}  // namespace mc
