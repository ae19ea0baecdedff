#include "engine_pool/work_plane.h"

#include <sys/mman.h>

#include <cstring>
#include <new>

#include "map_aligned.h"

namespace engine_pool {

namespace {

constexpr size_t kHugePage = 2 << 20;

size_t RoundUp(size_t value, size_t unit) { return (value + unit - 1) / unit * unit; }

// A window touches a new small page with every other row, and each first touch is a fault: so ask for huge pages.
WorkMemory MapHugePages(size_t bytes) {
  bytes = RoundUp(bytes, kHugePage);
  void* const memory = MapAligned(bytes, kHugePage);
  if (memory == nullptr) throw std::bad_alloc();
  madvise(memory, bytes, MADV_HUGEPAGE);  // only advice: it may be refused
  return {memory, {bytes}};
}

}  // namespace

void FreeMemory::operator()(void* memory) const {
  if (mapped_bytes != 0) {
    munmap(memory, mapped_bytes);
  } else {
    std::free(memory);
  }
}

WorkMemory AllocateWorkMemory(size_t bytes, size_t alignment) {
  if (bytes >= kHugePage / 2) return MapHugePages(bytes);
  bytes = RoundUp(bytes, alignment);
  WorkMemory memory(std::aligned_alloc(alignment, bytes));
  if (memory == nullptr) throw std::bad_alloc();
  std::memset(memory.get(), 0, bytes);
  return memory;
}

}  // namespace engine_pool
