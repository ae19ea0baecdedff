// Data-cache maintenance for memory that an engine reads or writes behind the processor's back.
#pragma once

#include <cstdint>

#include "mosk.h"

namespace zox {

// Writes the range's dirty lines back and drops all its lines. Returns the status of the OS.
inline int FlushCache(uintptr_t address, uint32_t size) {
  return mosk_mem_cache_clean(address, size, MOSK_MEM_CACHE_FLUSH_INVALIDATE, MOSK_MEM_DCACHE);
}

}  // namespace zox
