// A plane or field that an engine owns, with room for a margin (see mc/margin.h). It is allocated at the first run of a
// size and kept; the engines turn std::bad_alloc into a status.
#pragma once

#include <cstdint>
#include <cstdlib>
#include <memory>

#include "mc/margin.h"
#include "mc/plane.h"
#include "mc/vec.h"

namespace engine_pool {

inline constexpr size_t kCacheLine = 64;

struct FreeMemory {
  size_t mapped_bytes = 0;  // 0: from the heap
  void operator()(void* memory) const;
};
using WorkMemory = std::unique_ptr<void, FreeMemory>;

// Zeroed, and aligned to `alignment`, at most a page. Large pieces cost nothing until they are used.
WorkMemory AllocateWorkMemory(size_t bytes, size_t alignment = kCacheLine);

// `kLayers` planes of one size in one piece of memory.
template <class T, int kLayers = 1>
class WorkPlane {
 public:
  // Returns whether the size changed; the content is then zero.
  bool Resize(int rows, int cols, mc::Margin margin = {}) {
    if (rows == first_.rows && cols == first_.cols) return false;
    // Rows are an odd number of cache lines apart: at a stride such as 2048 those of a block would evict each other.
    static_assert(kCacheLine % sizeof(T) == 0);
    const size_t lines_per_row = ((cols + 2 * margin.cols) * sizeof(T) + kCacheLine - 1) / kCacheLine | 1;
    const ptrdiff_t stride = lines_per_row * kCacheLine / sizeof(T), layer_size = stride * (rows + 2 * margin.rows);
    memory_ = AllocateWorkMemory(kLayers * layer_size * sizeof(T));
    layer_size_ = layer_size;
    first_ = {static_cast<T*>(memory_.get()) + margin.rows * stride + margin.cols, stride, rows, cols};
    return true;
  }

  mc::Plane<T> view(int layer = 0) const {
    return {first_.data + layer * layer_size_, first_.stride, first_.rows, first_.cols};
  }

 private:
  WorkMemory memory_;
  mc::Plane<T> first_;
  ptrdiff_t layer_size_ = 0;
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
