// Scratch memory. A component first reports what it needs with a ScratchReq, and later carves its
// pieces out of the buffer it is handed with a ScratchArena. With the same minimum alignment, the
// same pieces in the same order, and a buffer aligned to `max_align`, the two agree byte for byte.
//
//   zox::ScratchReq req;                  zox::ScratchArena arena;
//   req.Init(128);                        arena.Init(buffer, req.size, 128);
//   req.Add(bytes, 4);                    int16_t* rows;
//                                         if (arena.Alloc(bytes, 4, &rows) != ZOX_OK) ...
#pragma once

#include <cstdint>

#include "zox/types.h"

namespace zox {

struct ScratchReq {
  // ZOX_FAILED, and nothing changes, unless the alignment is a power of two. Leaves `size` alone.
  int Init(uint32_t minimum_alignment);

  // Appends a piece. A sum beyond 32 bits stays at UINT32_MAX, which no buffer satisfies.
  void Add(uint64_t bytes, uint32_t alignment);

  uint32_t size = 0;       // bytes needed so far
  uint32_t min_align = 0;  // applied to every piece
  uint32_t max_align = 0;  // the largest applied so far: what the whole buffer must have
};

// A bump allocator over a buffer that it does not own. Nothing is ever freed.
struct ScratchArena {
  // ZOX_NULL_ARG for a size without a base, ZOX_FAILED unless the alignment is a power of two.
  // The arguments are stored in every case.
  int Init(void* base, uint32_t size, uint32_t minimum_alignment);

  // Carves the next piece. When it does not fit, or its alignment is no power of two, the piece is
  // null, the arena is unchanged, and the result is ZOX_FAILED; but a piece of 0 bytes never fails.
  template <typename T>
  [[nodiscard]] int Alloc(uint64_t bytes, uint32_t alignment, T** piece) {
    *piece = static_cast<T*>(Carve(bytes, alignment));
    return *piece != nullptr || bytes == 0 ? ZOX_OK : ZOX_FAILED;
  }

  uint8_t* ptr = nullptr;  // the next free byte
  uint32_t remaining = 0;
  uint32_t min_align = 0;

 private:
  void* Carve(uint64_t bytes, uint32_t alignment);
};

// For alignments. Gcd(0, n) is n; Lcm(0, n) is 0.
uint32_t Gcd(uint32_t a, uint32_t b);
uint32_t Lcm(uint32_t a, uint32_t b);

}  // namespace zox
