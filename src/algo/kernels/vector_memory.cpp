#include "algo/kernels/vector_memory.h"

#include <algorithm>
#include <cstring>

#include "sebu.h"
#include "zox/memory/align.h"

namespace {

// From `start` to the end of the last vector that `size` bytes touch.
size_t BytesToVectorEnd(const void* start, uint32_t size) {
  const auto address = reinterpret_cast<uintptr_t>(start);
  return zox::AlignUp(address + size, sebu::kVectorBytes) - address;
}

}  // namespace

void SEBU_BufferClearPadding(uint8_t* plane, int width, int rows, int stride) {
  const ptrdiff_t row_bytes = zox::AlignDown(stride, sebu::kVectorBytes);
  if (row_bytes <= width) return;
  for (int y = 0; y < rows; ++y) std::memset(plane + y * row_bytes + width, 0, row_bytes - width);
}

void Vmemcpy_ext(void* dst, const void* src, uint32_t size) {
  if (size == 0) return;
  // The source is only known to reach the end of its own last vector.
  std::memmove(dst, src, std::min(BytesToVectorEnd(dst, size), BytesToVectorEnd(src, size)));
}

void Vmemset_ext(void* dst, uint8_t value, uint32_t size) {
  if (size > 0) std::memset(dst, value, BytesToVectorEnd(dst, size));
}

namespace zod::algo {

void ClearVectorTail(void* row, ptrdiff_t used, ptrdiff_t stride) {
  const ptrdiff_t end = std::min(zox::AlignUp(used, sebu::kVectorBytes), stride);
  if (end > used) std::memset(static_cast<uint8_t*>(row) + used, 0, end - used);
}

}  // namespace zod::algo
