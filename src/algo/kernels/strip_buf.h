// Two-dimensional buffers of any element size, optionally cut into horizontal strips of equal height.
// A broken precondition stops the program; a refused allocation gives null and leaves the record as it was.
#pragma once

#include <cstdint>

#include "zox/types.h"

enum mirtBufferFlags : uint16_t {
  kMirtContiguous = 0x01,  // no gap between the rows
  kMirtAligned = 0x02,     // data and stride are multiples of 16
  kMirtWholeUnits = 0x04,  // and rows may be worked on in whole units of 16 bytes
  kMirtOneRun = 0x08,      // stride * height bytes may be worked on as one run
  kMirtOwnsMemory = 0x10,
  kMirtStripSet = 0x20,
  kMirtInterleaved = 0x40,  // row r of strip k is row r * strips + k of the buffer
};

struct mirtGenBuffer {
  uint8_t* data;
  uint32_t width;  // elements
  uint32_t height;
  uint32_t stride;  // bytes
  uint16_t elBytes;
  uint16_t flags;
};

struct mirtGenBufferSet : mirtGenBuffer {
  uint32_t stripHeight;
  int32_t strips;
  uint32_t stripStride;  // bytes from one strip's start to the next one's
};

ZOX_API void* mirtMemAlloc(uint32_t size, uint32_t alignment);
ZOX_API void mirtMemFree(void* block);

// `alignment`, of the data and the stride, is a power of two; 0 means that of an element, but at most 16.
ZOX_API void* mirtGenBufferAllocate(mirtGenBuffer* buffer, uint32_t width, uint32_t height, uint32_t elbytes,
                                    uint32_t alignment);
// Frees the data if the buffer owns it.
ZOX_API void mirtGenBufferDeAllocate(mirtGenBuffer* buffer);

// Describes memory of the caller.
ZOX_API void mirtGenBufferSetup(mirtGenBuffer* buffer, void* data, uint32_t width, uint32_t height, uint32_t stride,
                                uint32_t elbytes);
// Works the four low flags out from the other fields.
ZOX_API void mirtGenBufferSetAlignFlags(mirtGenBuffer* buffer);
// Narrows the buffer to `width` columns from `offset` on. It then no longer owns its memory: use it on a copy.
ZOX_API void mirtGenBufferViewH(mirtGenBuffer* buffer, uint32_t offset, uint32_t width);

ZOX_API void mirtGenBufferZero(const mirtGenBuffer* buffer);
// Both have the same height and bytes a row. A source without data copies nothing.
ZOX_API void mirtGenBufferCopy(const mirtGenBuffer* bufDst, const mirtGenBuffer* bufSrc);

ZOX_API void* mirtGenBufferSetAllocate(mirtGenBufferSet* set, uint32_t width, uint32_t strip_height, uint32_t strips,
                                       uint32_t elbytes, uint32_t alignment);
ZOX_API void* mirtGenBufferSetAllocateIntlv(mirtGenBufferSet* set, uint32_t width, uint32_t strip_height,
                                            uint32_t strips, uint32_t elbytes, uint32_t alignment);
ZOX_API void mirtGenBufferSetSetup(mirtGenBufferSet* set, void* data, uint32_t width, uint32_t strip_height,
                                   uint32_t strips, uint32_t stride, uint32_t elbytes);

// Makes `strip` a view of one strip; returns its flags.
ZOX_API uint16_t mirtBufferGetStrip(const mirtGenBufferSet* set, mirtGenBuffer* strip, int index);
// `nStrip` -1: as many as both sets have from their first strips on.
ZOX_API void mirtGenBufferSetCopy(const mirtGenBufferSet* bufDst, const mirtGenBufferSet* bufSrc, int nStrip,
                                  int iStripSrc, int iStripDst);

// ScaleDownx4_smooth on each pair of strips; `work` is not needed. Returns 0, or -1 when there is nothing to scale or
// a strip lies outside its set.
ZOX_API int ScaleDownSetx4_smooth(const mirtGenBufferSet* src, const mirtGenBufferSet* dst, uint8_t* work);
ZOX_API int ScaleDownSetx4_smooth_planes(const mirtGenBufferSet* src, const mirtGenBufferSet* dst, int first_src,
                                         int first_dst, int strips, uint8_t* work);
