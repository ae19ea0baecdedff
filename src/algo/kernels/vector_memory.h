// Copies and fills that work in whole 128-byte vectors, and so change bytes behind the range they are given. For
// exact ones take zox_opt_memcpy and zox_opt_memset.
#pragma once

#include <cstddef>
#include <cstdint>

#include "zox/types.h"

// Zeroes the bytes from `width` to `stride`, a multiple of 128, in every row.
ZOX_API void SEBU_BufferClearPadding(uint8_t* plane, int width, int rows, int stride);

// Any alignment; they go on to the end of the last vector of `dst` that the range touches. The buffers must reach as
// far.
ZOX_API void Vmemcpy_ext(void* dst, const void* src, uint32_t size);
ZOX_API void Vmemset_ext(void* dst, uint8_t value, uint32_t size);

namespace zod::algo {

// What a SEBU_ kernel leaves behind a row's `used` bytes: zeros up to the end of that vector, but not beyond `stride`.
void ClearVectorTail(void* row, ptrdiff_t used, ptrdiff_t stride);

}  // namespace zod::algo
