// Pieces of the host's scratch, as the driver describes them.
#pragma once

#include <cstdint>
#include <optional>

#include "algo/core/scratch.h"
#include "zod_algo_desc.h"
#include "zox/buf_desc.h"

namespace zod::driver::impl {

// What the engines demand of a buffer's address.
constexpr uint32_t kPageSize = 4096;
// Every piece of the arena is at least this well aligned.
constexpr uint32_t kArenaMinAlign = 8;

// The next piece of the arena, without a file descriptor; none when the arena is used up.
inline std::optional<zod_buf_desc_t> Carve(zod::utils::ScratchArena& arena, uint32_t bytes, uint32_t alignment) {
  void* piece;
  if (arena.Alloc(bytes, alignment, &piece) != ZOX_OK) return std::nullopt;
  return zod_buf_desc_t{BUF_DESC_NO_FD, reinterpret_cast<uintptr_t>(piece), bytes, 0};
}

inline int ToBufDesc(const zod_buf_desc_t& buf, buf_desc_t& out) {
  return buf_desc_init(&out, buf.fd, buf.address, buf.size, buf.offset, 0);
}

}  // namespace zod::driver::impl
