// Sizes and buffers of the frames of zod_mv.h. A status is 0 or -1, and a failure changes nothing.
#pragma once

#include <cstdint>

#include "zod_mv.h"

// Mind the order: width before stride. `scanlines` 0 means the height rounded up to 32. Fails for
// a stride that is no multiple of 128 and for a frame whose bytes do not fit 32 bits.
int FrameBufDimSetup(FrameBufDim* dim, uint32_t width, uint32_t stride, uint32_t height, uint32_t scanlines);

// Bytes of the luma plane, and of both planes; 0 for null.
uint32_t FrameBufLumaGetSize(const FrameBufDim* dim);
uint32_t FrameBufGetSize(const FrameBufDim* dim);

// Lay a frame, or a luma-only frame, over `buffer`.
int FrameBufConfig(FrameBuf* frame, const FrameBufDim* dim, void* buffer, uint32_t length);
int FrameBufLumaConfig(FrameBuf* frame, const FrameBufDim* dim, void* buffer, uint32_t length);

// A black frame on the heap.
int FrameBufAllocate(const FrameBufDim* dim, FrameBuf* frame);
void FrameBufDeallocate(const FrameBufDim* dim, FrameBuf* frame);

// Luma 0, chroma 128.
void FrameBufClear(const FrameBufDim* dim, const FrameBuf* frame);
// Copies the planes as runs of bytes, as many as the smaller frame has; strides are not looked at.
void FrameBufCopy(const FrameBufDim* dst_dim, const FrameBuf* dst, const FrameBufDim* src_dim, const FrameBuf* src);
// Exchanges the memory of two frames; what belongs to staging stays.
void FrameBufSwap(const FrameBufDim* dim, FrameBuf* a, FrameBuf* b);
