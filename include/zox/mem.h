// Copies and fills of runs and rectangles. They write the requested bytes and no others, so rows may
// be followed by live padding. Source and destination must not overlap. With nothing to do, the
// pointers may be null.
#pragma once

#include <cstdint>

#include "zox/types.h"

// Any alignment. Both return `dst`.
ZOX_API void* zox_opt_memcpy(void* dst, const void* src, uint32_t size);
ZOX_API void* zox_opt_memset(void* dst, uint8_t value, uint32_t size);

// `height` rows of `width` bytes; strides in bytes.
ZOX_API void zox_opt_memcpy_rect(void* dst, uint32_t width, uint32_t height, uint32_t dst_stride, const void* src,
                                 uint32_t src_stride);
ZOX_API void zox_opt_memset_rect(void* dst, uint32_t width, uint32_t height, uint32_t stride, uint8_t value);

// Whole 128-byte vectors only, in buffers aligned to a vector: the last size % 128 bytes are left out.
ZOX_API void Vmemcpy(void* dst, const void* src, uint32_t size);
ZOX_API void Vmemset(void* dst, uint8_t value, uint32_t size);
