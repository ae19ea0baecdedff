#include "engine_pool/work_plane.h"

#include <sys/mman.h>

#include <cstring>
#include <new>

namespace engine_pool {

namespace {

constexpr size_t kHugePage = 2 << 20;

size_t RoundUp(size_t value, size_t unit) { return (value + unit - 1) / unit * unit; }

// A window touches a new small page with every other row, and each first touch is a fault: so ask for huge pages.
WorkMemory MapHugePages(size_t bytes) {
  bytes = RoundUp(bytes, kHugePage);
  void* const wider = mmap(nullptr, bytes + kHugePage, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  if (wider == MAP_FAILED) throw std::bad_alloc();
  const size_t lead = -reinterpret_cast<uintptr_t>(wider) % kHugePage;
  uint8_t* const memory = static_cast<uint8_t*>(wider) + lead;
  if (lead != 0) munmap(wider, lead);
  munmap(memory + bytes, kHugePage - lead);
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
