// Scratch memory in the terms of the algorithm and the driver: the utility library's requirement
// and arena, with the requirement as a zod_buf_prop_t. IsScratchValid is in zod_algo_desc.h.
#pragma once

#include <algorithm>
#include <cstdint>

#include "zod_algo_desc.h"
#include "zox/memory/scratch.h"

namespace zod::utils {

// The least alignment of everything that the algorithm and its modules carve.
constexpr uint32_t kAlgoScratchAlign = 128;

struct ScratchReq : zox::ScratchReq {
  bool needs_fd = false;

  zod_buf_prop_t get_prop() const { return {size, std::max(min_align, max_align), needs_fd}; }
};

using ScratchArena = zox::ScratchArena;

}  // namespace zod::utils
