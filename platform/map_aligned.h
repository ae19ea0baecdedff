// Fresh, zeroed pages at a larger alignment than mmap gives. munmap(memory, bytes) gives them back.
#pragma once

#include <sys/mman.h>

#include <cstddef>
#include <cstdint>

// Both arguments are whole pages. Null when memory is short.
inline void* MapAligned(size_t bytes, size_t alignment) {
  void* const wider = mmap(nullptr, bytes + alignment, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  if (wider == MAP_FAILED) return nullptr;
  const size_t lead = -reinterpret_cast<uintptr_t>(wider) % alignment;
  uint8_t* const memory = static_cast<uint8_t*>(wider) + lead;
  if (lead != 0) munmap(wider, lead);
  munmap(memory + bytes, alignment - lead);
  return memory;
}
