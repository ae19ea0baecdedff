// What a SEBU_ kernel asks of its arguments before it runs: a work area in the fast memory, and data staged there.
#pragma once

#include <cstdint>

#include "zox/os/log.h"

namespace zod::algo {

inline bool IsWorkArea(const void* vtcm, uint32_t size, uint32_t needed) { return vtcm != nullptr && size >= needed; }

// Takes any MvArrDesc_s and FrameBuf.
template <class... Data>
bool AreStaged(const Data*... data) {
  return ((data->staged == 1) && ...);
}

// The same, with a message in the name of `kernel` when the answer is no.
template <class... Data>
bool RequireStaged(const char* kernel, const Data*... data) {
  if (AreStaged(data...)) return true;
  ZOX_LOG(ZOX_LOG_ERROR, "%s: Error: Data is not in VTCM! Aborting... \n", kernel);
  return false;
}

}  // namespace zod::algo
