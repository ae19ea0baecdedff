// The checks that operations on planes have in common. Each answers true, or logs why not under the name that callers
// know from the messages.
#pragma once

#include <cstdint>

#include "zox/os/log.h"
#include "zox/plane_kernels.h"

namespace zox::plane {

template <class... Pointers>
bool CheckPresent(const char* reporter, Pointers... pointers) {
  return (... && (pointers != nullptr)) || ZOX_FAIL_AS(reporter, false, "%s: Received NULL args\n");
}

inline constexpr char kDescCheck[] = "check_valid_plane_desc";

// The descriptor is there, and its elements are whole bytes.
inline bool CheckDesc(const image_plane_desc_t* desc) {
  if (!CheckPresent(kDescCheck, desc)) return false;
  return desc->bpp_denom == 1 ||
         ZOX_FAIL_AS(kDescCheck, false, "%s: Unsupported bpp, denom must be 1 but got %lu\n", desc->bpp_denom);
}

// The stride has no bit of `mask`.
inline bool CheckStride(const image_plane_desc_t& desc, uint32_t mask) {
  return (desc.stride & mask) == 0 ||
         ZOX_FAIL_AS(kDescCheck, false, "%s: Received unaligned stride %lu\n", desc.stride);
}

// All planes are there, and then: no address has a bit of `mask`.
template <class Byte>
bool CheckPlanes(const char* reporter, Byte* const* planes, uint32_t count, uint32_t mask) {
  for (uint32_t i = 0; i < count; ++i) {
    if (planes[i] == nullptr) return ZOX_FAIL_AS(reporter, false, "%s: Received NULL plane ptr in index %d\n", i);
  }
  for (uint32_t i = 0; i < count; ++i) {
    if ((reinterpret_cast<uintptr_t>(planes[i]) & mask) == 0) continue;
    return ZOX_FAIL_AS(reporter, false, "%s: Received unaligned plane ptr %p in index %d\n", planes[i], i);
  }
  return true;
}

inline bool CheckThreadCount(const image_plane_thread_info_t* threads) {
  return threads == nullptr || threads->num_threads != 0 ||
         ZOX_FAIL_AS("check_thread_info_valid", false, "%s: Invalid thread info, num_threads must be at least 1.\n");
}

inline bool CheckThreadInfo(const image_plane_thread_info_t* threads) {
  if (!CheckThreadCount(threads)) return false;
  return threads == nullptr || threads->thread_group != nullptr ||
         ZOX_FAIL_AS("check_thread_info_valid", false, "%s: Invalid thread info, thread_group may not be NULL.\n");
}

// No scratch passes too.
inline bool CheckScratch(const image_plane_scratch_info_t* scratch, uint64_t needed,
                         const char* reporter = "check_scratch_info_valid") {
  if (scratch == nullptr) return true;
  if (scratch->ptr == nullptr) return ZOX_FAIL_AS(reporter, false, "%s: Received NULL scratch buffer\n");
  return scratch->size >= needed ||
         ZOX_FAIL_AS(reporter, false, "%s: Incorrect scratch size, expected at least: %lu, got: %lu\n", needed,
                     scratch->size);
}

}  // namespace zox::plane
