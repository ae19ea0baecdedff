// A plane or field that an engine owns, with room for a margin (see mc/margin.h). It is allocated at the first run of a
// size and kept; the engines turn std::bad_alloc into a status.
#pragma once

#include <cstdint>
#include <vector>

#include "mc/margin.h"
#include "mc/plane.h"
#include "mc/vec.h"

namespace engine_pool {

template <class T>
class WorkPlane {
 public:
  // Returns whether the size changed; the content is then zero.
  bool Resize(int rows, int cols, mc::Margin margin = {}) {
    if (rows == view_.rows && cols == view_.cols) return false;
    // Rows are an odd number of cache lines apart: at a stride such as 2048 those of a block would evict each other.
    const size_t lines_per_row = ((cols + 2 * margin.cols) * sizeof(T) + sizeof(CacheLine) - 1) / sizeof(CacheLine) | 1;
    lines_ = std::vector<CacheLine>(lines_per_row * (rows + 2 * margin.rows));
    const ptrdiff_t stride = lines_per_row * sizeof(CacheLine) / sizeof(T);
    view_ = {reinterpret_cast<T*>(lines_.data()) + margin.rows * stride + margin.cols, stride, rows, cols};
    return true;
  }

  mc::Plane<T> view() const { return view_; }

 private:
  struct alignas(64) CacheLine {
    uint8_t bytes[64];
  };
  static_assert(sizeof(CacheLine) % sizeof(T) == 0);

  std::vector<CacheLine> lines_;
  mc::Plane<T> view_;
};

class WorkMatchField {
 public:
  void Resize(int rows, int cols) {
    vectors_.Resize(rows, cols, mc::kFieldMargin);
    errors_.Resize(rows, cols);
  }

  mc::MatchField view() const { return {vectors_.view(), errors_.view()}; }

 private:
  WorkPlane<mc::Vec> vectors_;
  WorkPlane<uint16_t> errors_;
};

}  // namespace engine_pool
