// Scratch memory in the terms of the algorithm and the driver: the utility library's requirement
// and arena, with the requirement as a zod_buf_prop_t.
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

// Whether `buf` is what `req` asks for: size, alignment and file descriptor.
bool IsScratchValid(const zod_buf_prop_t& req, const zod_buf_desc_t& buf);

}  // namespace zod::utils
