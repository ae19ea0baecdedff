// Carves blocks out of a scratch buffer, by address. Nothing is given back, and there is nothing to release.
#pragma once

#include <cstdint>

#include "zox/memory/scratch.h"

using scratch_mgr_t = zox::ScratchArena;

// Returns 1, and leaves the manager, for a size without an address.
inline int32_t scratch_mgr_init(scratch_mgr_t* mgr, uintptr_t address, uint32_t size) {
  if (mgr == nullptr || (address == 0 && size != 0)) return ZOX_FAILED;
  return mgr->Init(reinterpret_cast<void*>(address), size, 1);
}

// 0 when the block does not fit. The alignment is a power of two.
inline uintptr_t scratch_mgr_alloc(scratch_mgr_t* mgr, uint32_t size, uint32_t alignment) {
  void* block = nullptr;
  return mgr != nullptr && mgr->Alloc(size, alignment, &block) == ZOX_OK ? reinterpret_cast<uintptr_t>(block) : 0;
}

inline void scratch_mgr_destroy(scratch_mgr_t* mgr) {
  if (mgr != nullptr) *mgr = {};
}
