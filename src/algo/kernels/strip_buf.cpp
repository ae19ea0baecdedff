/*
 * Allocates, describes, clears and copies two-dimensional buffers, and cuts them into strips that
 * are either stacked or interleaved row by row. Allocation and setup fill the record and its
 * layout flags; zeroing and copying read these flags in ForEachRun to choose between one long run
 * and a run for each row, so the flags must match the other fields. A set is built as one plain
 * buffer first and cut afterwards. Work on strips goes through views from mirtBufferGetStrip,
 * which hide the layout from the copy and scale loops.
 */
#include "algo/kernels/strip_buf.h"

#include <algorithm>
#include <cassert>
#include <cstdlib>
#include <cstring>

#include "algo/kernels/image_scale.h"
#include "zox/memory/align.h"

namespace {

constexpr uint32_t kUnit = 16;
constexpr uint16_t kLayoutFlags = kMirtContiguous | kMirtAligned | kMirtWholeUnits | kMirtOneRun;

size_t RowBytes(const mirtGenBuffer& buffer) { return size_t{buffer.width} * buffer.elBytes; }

// The gaps of a fresh block belong to the buffer, so a run may cover them. With rows of 100 bytes
// and alignment 16, the stride is 112 and `excess` 4: not contiguous, but kMirtOneRun is set. With
// alignment 64, `excess` is 36 and the rows are worked on one by one.
uint16_t AllocatedFlags(uint64_t row_bytes, uint32_t alignment) {
  const uint64_t excess = row_bytes % alignment;
  uint16_t flags = kMirtOwnsMemory;
  if (excess == 0) flags |= kMirtContiguous;
  if (alignment >= kUnit) flags |= kMirtAligned | kMirtWholeUnits | (excess < kUnit ? kMirtOneRun : 0);
  return flags;
}

// Calls run(row, bytes) for as few runs as `flags` allow.
template <class Run>
void ForEachRun(const mirtGenBuffer& buffer, uint16_t flags, Run run) {
  if (flags & kMirtContiguous) return run(0, RowBytes(buffer) * buffer.height);
  if (flags & kMirtOneRun) return run(0, size_t{buffer.stride} * buffer.height);
  for (size_t row = 0; row < buffer.height; ++row) run(row, RowBytes(buffer));
}

// Reads height, stride and flags, so the buffer must be set up before, and `strips` must not be 0.
// For 12 rows of stride 64 in 3 strips, stripHeight is 4 and stripStride 256, or 64 when
// interleaved.
void CutIntoStrips(mirtGenBufferSet* set, uint32_t strips, bool interleaved) {
  set->strips = strips;
  set->stripHeight = set->height / strips;
  set->stripStride = interleaved ? set->stride : set->stride * set->stripHeight;
  set->flags |= kMirtStripSet | (interleaved ? kMirtInterleaved : 0);
}

void* AllocateSet(mirtGenBufferSet* set, uint32_t width, uint32_t strip_height, uint32_t strips, uint32_t elbytes,
                  uint32_t alignment, bool interleaved) {
  // Checked in 64 bits because the product on the next line is taken in 32 and would wrap to a
  // small height.
  if (!zox::FitsU32(uint64_t{strip_height} * strips)) return nullptr;
  void* data = mirtGenBufferAllocate(set, width, strip_height * strips, elbytes, alignment);
  if (data != nullptr) CutIntoStrips(set, strips, interleaved);
  return data;
}

mirtGenBuffer StripOf(const mirtGenBufferSet* set, int index) {
  mirtGenBuffer strip;
  mirtBufferGetStrip(set, &strip, index);
  return strip;
}

}  // namespace

void* mirtMemAlloc(uint32_t size, uint32_t alignment) {
  void* block = nullptr;
  // posix_memalign takes no alignment below the size of a pointer, so smaller ones are raised to
  // it.
  return posix_memalign(&block, std::max<size_t>(alignment, sizeof(void*)), size) == 0 ? block : nullptr;
}

void mirtMemFree(void* block) { std::free(block); }

void* mirtGenBufferAllocate(mirtGenBuffer* buffer, uint32_t width, uint32_t height, uint32_t elbytes,
                            uint32_t alignment) {
  assert(width > 0 && height > 0 && elbytes > 0 && (alignment & (alignment - 1)) == 0);
  // The lowest set bit of elbytes | 16 is the largest power of two that divides the element,
  // capped at 16: 12 gives 4, 3 gives 1, 64 gives 16.
  if (alignment == 0) alignment = 1u << __builtin_ctz(elbytes | kUnit);
  const uint64_t row_bytes = uint64_t{width} * elbytes;
  const uint64_t stride = zox::AlignUp(row_bytes, alignment);
  // The stride is tested first: once it fits 32 bits, its product with the height cannot overflow
  // 64.
  if (!zox::FitsU32(stride) || !zox::FitsU32(stride * height)) return nullptr;

  void* data = mirtMemAlloc(static_cast<uint32_t>(stride * height), alignment);
  if (data == nullptr) return nullptr;
  mirtGenBufferSetup(buffer, data, width, height, static_cast<uint32_t>(stride), elbytes);
  buffer->flags = AllocatedFlags(row_bytes, alignment);
  return data;
}

// A second call on the same record frees null, which does nothing. A plain copy of the record,
// though, would keep both the old pointer and the ownership flag.
void mirtGenBufferDeAllocate(mirtGenBuffer* buffer) {
  if (!(buffer->flags & kMirtOwnsMemory)) return;
  mirtMemFree(buffer->data);
  buffer->data = nullptr;
}

void mirtGenBufferSetup(mirtGenBuffer* buffer, void* data, uint32_t width, uint32_t height, uint32_t stride,
                        uint32_t elbytes) {
  assert(width > 0 && height > 0 && elbytes > 0);
  *buffer = {static_cast<uint8_t*>(data), width, height, stride, static_cast<uint16_t>(elbytes), 0};
  mirtGenBufferSetAlignFlags(buffer);
}

// The gaps may hold data of the caller here, so kMirtWholeUnits needs rows of a multiple of 16
// bytes: rows of 20 bytes at stride 32 get kMirtAligned at most.
void mirtGenBufferSetAlignFlags(mirtGenBuffer* buffer) {
  const bool contiguous = RowBytes(*buffer) == buffer->stride;
  buffer->flags &= ~kLayoutFlags;
  if (contiguous) buffer->flags |= kMirtContiguous;
  if (!zox::IsPointerAligned(buffer->data, kUnit) || buffer->stride % kUnit != 0) return;
  buffer->flags |= kMirtAligned;
  if (RowBytes(*buffer) % kUnit == 0) buffer->flags |= kMirtWholeUnits | (contiguous ? kMirtOneRun : 0);
}

void mirtGenBufferViewH(mirtGenBuffer* buffer, uint32_t offset, uint32_t width) {
  const bool was_contiguous = buffer->flags & kMirtContiguous;
  buffer->data += size_t{offset} * buffer->elBytes;
  buffer->width = width;
  buffer->flags &= ~(kLayoutFlags | kMirtOwnsMemory);
  // A narrower view has gaps: one run over it would hit the columns beside it and miss its own last rows.
  if (was_contiguous && RowBytes(*buffer) == buffer->stride) buffer->flags |= kMirtContiguous;
  if (was_contiguous && offset != 0 && zox::IsPointerAligned(buffer->data, kUnit) && buffer->stride % kUnit == 0) {
    buffer->flags |= kMirtAligned;
  }
}

void mirtGenBufferZero(const mirtGenBuffer* buffer) {
  uint8_t* p = buffer->data;
  [[maybe_unused]] const size_t h = buffer->height, wbytes = RowBytes(*buffer);
  assert(p != NULL && h > 0 && wbytes > 0);
  ForEachRun(*buffer, buffer->flags,
             [&](size_t row, size_t bytes) { std::memset(p + row * buffer->stride, 0, bytes); });
}

void mirtGenBufferCopy(const mirtGenBuffer* bufDst, const mirtGenBuffer* bufSrc) {
  uint8_t* pd = bufDst->data;
  [[maybe_unused]] const size_t h = bufDst->height, wbytes = RowBytes(*bufDst);
  assert(pd != NULL && h > 0 && wbytes > 0);
  if (bufSrc->data == nullptr) return;
  assert(h == bufSrc->height && wbytes == bufSrc->width * bufSrc->elBytes);
  // One run is right only if both sides place their rows alike: rows of 100 bytes at strides 112
  // and 128 must go one by one, even if each buffer alone allows one run.
  const uint16_t shared_flags = bufDst->stride == bufSrc->stride ? bufDst->flags & bufSrc->flags : 0;
  ForEachRun(*bufDst, shared_flags, [&](size_t row, size_t bytes) {
    std::memcpy(pd + row * bufDst->stride, bufSrc->data + row * bufSrc->stride, bytes);
  });
}

void* mirtGenBufferSetAllocate(mirtGenBufferSet* set, uint32_t width, uint32_t strip_height, uint32_t strips,
                               uint32_t elbytes, uint32_t alignment) {
  return AllocateSet(set, width, strip_height, strips, elbytes, alignment, /*interleaved=*/false);
}

void* mirtGenBufferSetAllocateIntlv(mirtGenBufferSet* set, uint32_t width, uint32_t strip_height, uint32_t strips,
                                    uint32_t elbytes, uint32_t alignment) {
  return AllocateSet(set, width, strip_height, strips, elbytes, alignment, /*interleaved=*/true);
}

void mirtGenBufferSetSetup(mirtGenBufferSet* set, void* data, uint32_t width, uint32_t strip_height, uint32_t strips,
                           uint32_t stride, uint32_t elbytes) {
  mirtGenBufferSetup(set, data, width, strip_height * strips, stride, elbytes);
  CutIntoStrips(set, strips, /*interleaved=*/false);
}

// An interleaved strip steps over the rows of the others: in a set of 3 strips with stride 64,
// strip 1 starts at byte 64 and has stride 192. One run would overwrite its neighbours, so both
// run flags go, while the alignment still holds.
uint16_t mirtBufferGetStrip(const mirtGenBufferSet* set, mirtGenBuffer* strip, int index) {
  *strip = *set;
  strip->height = set->stripHeight;
  if (strip->data != nullptr) strip->data += ptrdiff_t{set->stripStride} * index;
  strip->flags &= ~(kMirtOwnsMemory | kMirtStripSet | kMirtInterleaved);
  if (set->flags & kMirtInterleaved) {
    strip->stride *= set->strips;
    strip->flags &= ~(kMirtContiguous | kMirtOneRun);
  }
  return strip->flags;
}

void mirtGenBufferSetCopy(const mirtGenBufferSet* bufDst, const mirtGenBufferSet* bufSrc, int nStrip, int iStripSrc,
                          int iStripDst) {
  assert(iStripSrc >= 0 && iStripDst >= 0);
  // Takes what the shorter side has left: 5 strips from 1 on and 3 from 0 on give min(4, 3) = 3. A
  // start beyond the end gives a negative count, which the next assert catches.
  if (nStrip == -1) nStrip = std::min(bufSrc->strips - iStripSrc, bufDst->strips - iStripDst);
  assert(nStrip >= 0);
  assert(iStripSrc + nStrip <= bufSrc->strips && iStripDst + nStrip <= bufDst->strips);
  for (int i = 0; i < nStrip; ++i) {
    const mirtGenBuffer from = StripOf(bufSrc, iStripSrc + i), to = StripOf(bufDst, iStripDst + i);
    mirtGenBufferCopy(&to, &from);
  }
}

int ScaleDownSetx4_smooth(const mirtGenBufferSet* src, const mirtGenBufferSet* dst, uint8_t* work) {
  return ScaleDownSetx4_smooth_planes(src, dst, 0, 0, std::min(src->strips, dst->strips), work);
}

int ScaleDownSetx4_smooth_planes(const mirtGenBufferSet* src, const mirtGenBufferSet* dst, int first_src, int first_dst,
                                 int strips, uint8_t* work) {
  if (strips <= 0 || first_src < 0 || first_dst < 0) return -1;
  // The sums are taken in 64 bits so that a large first index cannot wrap past the test.
  if (int64_t{first_src} + strips > src->strips || int64_t{first_dst} + strips > dst->strips) return -1;
  if (work == nullptr && src->width < 2) return -1;
  for (int i = 0; i < strips; ++i) {
    const mirtGenBuffer from = StripOf(src, first_src + i), to = StripOf(dst, first_dst + i);
    ScaleDownx4_smooth(&from, &to, work, 0);
  }
  return 0;
}
