// Copies and fills that work in whole 128-byte vectors, and so change bytes behind the range they are given. For
// exact ones take zox_opt_memcpy and zox_opt_memset.
#pragma once

#include <cstdint>

// Zeroes the bytes from `width` to `stride`, a multiple of 128, in every row.
void SEBU_BufferClearPadding(uint8_t* plane, int width, int rows, int stride);

// Any alignment; they go on to the end of the last vector of `dst` that the range touches. The buffers must reach as
// far.
void Vmemcpy_ext(void* dst, const void* src, uint32_t size);
void Vmemset_ext(void* dst, uint8_t value, uint32_t size);
