#include "engine_pool/work_plane.h"

#include <sys/mman.h>

#include <cstring>
#include <new>

namespace engine_pool {

// A window touches a new small page with every other row, so large planes ask for huge pages.
WorkMemory AllocateWorkMemory(size_t bytes) {
  constexpr size_t kHugePage = 2 << 20;
  const size_t unit = bytes >= kHugePage / 2 ? kHugePage : kCacheLine;
  bytes = (bytes + unit - 1) / unit * unit;
  WorkMemory memory(std::aligned_alloc(unit, bytes));
  if (memory == nullptr) throw std::bad_alloc();
  if (unit == kHugePage) madvise(memory.get(), bytes, MADV_HUGEPAGE);  // only advice: it may be refused
  std::memset(memory.get(), 0, bytes);
  return memory;
}

}  // namespace engine_pool
