// Sizes, layout and whole-plane operations of the algorithm's frames.
#include <algorithm>
#include <cstdlib>
#include <utility>

#include "algo/core/blk_info.h"
#include "algo/core/frame_buf.h"
#include "zox/mem.h"
#include "zox/memory/align.h"
#include "zox/os/log.h"

namespace {

constexpr int kRefused = -1;
// By default 1080 rows become 1088 scanlines.
constexpr uint32_t kDefaultScanlineAlign = 32;
// A multiple of kFrameAlign, so frames from the heap also meet the alignment asked of frames laid
// over a caller's buffer.
constexpr uint32_t kHeapAlign = 256;
constexpr uint8_t kNeutralChroma = 128;

// In 4:2:0 the chroma takes half the bytes of the luma. The sum stays in 64 bits so that callers
// can test whether it fits 32.
uint64_t WithChroma(uint64_t luma_size) { return luma_size + luma_size / 2; }

bool Holds(const void* buffer, uint32_t length, uint64_t bytes) {
  return (buffer != nullptr || length == 0) && bytes <= length;
}

bool HasBothPlanes(const FrameBuf& frame) { return frame.luma != nullptr && frame.chroma != nullptr; }

}  // namespace

// Everything is worked out and tested in 64 bits before `dim` is written. The rows of 8x8 blocks
// are rounded up to an even number: 1080 scanlines give 135 rows, stored as 136. Width and stride
// are not compared here; that is up to the caller.
int FrameBufDimSetup(FrameBufDim* dim, uint32_t width, uint32_t stride, uint32_t height, uint32_t scanlines) {
  if (dim == nullptr) return kRefused;
  if (!zox::IsAligned(stride, kFrameAlign)) return ZOX_FAIL(kRefused, "%s(): invalid stride %d \n", stride);
  const uint64_t lines = scanlines != 0 ? scanlines : zox::AlignUp(uint64_t{height}, kDefaultScanlineAlign);
  const uint64_t luma_size = stride * lines;
  // Testing the size with chroma here means that FrameBufGetSize does not overflow for dimensions
  // made by this function.
  if (!zox::FitsU32(lines) || !zox::FitsU32(luma_size) || !zox::FitsU32(WithChroma(luma_size))) return kRefused;

  *dim = {.stride = stride,
          .width = width,
          .height = height,
          .scanlines = static_cast<uint32_t>(lines),
          .block_rows = static_cast<uint32_t>(zox::AlignUp(zox::DivUp(lines, zod::algo::kBlockSize), 2)),
          .luma_size = static_cast<uint32_t>(luma_size)};
  return 0;
}

uint32_t FrameBufLumaGetSize(const FrameBufDim* dim) { return dim != nullptr ? dim->luma_size : 0; }

uint32_t FrameBufGetSize(const FrameBufDim* dim) {
  const uint64_t size = WithChroma(FrameBufLumaGetSize(dim));
  return zox::FitsU32(size) ? static_cast<uint32_t>(size) : 0;
}

// Places the chroma directly after luma_size bytes and takes no ownership of the buffer. `base`
// remembers its start.
int FrameBufConfig(FrameBuf* frame, const FrameBufDim* dim, void* buffer, uint32_t length) {
  if (frame == nullptr || dim == nullptr || !Holds(buffer, length, WithChroma(dim->luma_size))) return kRefused;
  auto* const bytes = static_cast<uint8_t*>(buffer);
  *frame = {.luma = bytes, .chroma = bytes + dim->luma_size, .base = bytes};
  return 0;
}

// The chroma pointer stays null, which makes FrameBufClear refuse such a frame and FrameBufCopy
// skip it.
int FrameBufLumaConfig(FrameBuf* frame, const FrameBufDim* dim, void* buffer, uint32_t length) {
  if (frame == nullptr || dim == nullptr || !Holds(buffer, length, dim->luma_size)) return kRefused;
  auto* const bytes = static_cast<uint8_t*>(buffer);
  *frame = {.luma = bytes, .base = bytes};
  return 0;
}

// Empties the frame before anything can fail, so memory it still holds has to be released first or
// its address is lost.
int FrameBufAllocate(const FrameBufDim* dim, FrameBuf* frame) {
  if (frame == nullptr) return kRefused;
  *frame = {};
  const uint32_t size = FrameBufGetSize(dim);
  // The size is rounded up because aligned_alloc expects a multiple of the alignment. Size 0, from
  // null or overflowing dimensions, counts as a failure.
  void* const buffer = size == 0 ? nullptr : std::aligned_alloc(kHeapAlign, zox::AlignUp(size_t{size}, kHeapAlign));
  if (buffer == nullptr) return kRefused;
  FrameBufConfig(frame, dim, buffer, size);
  FrameBufClear(dim, frame);
  return 0;
}

// Only for frames from FrameBufAllocate, since `base` of a configured frame is the caller's
// memory. The pointers are cleared, so a second call merely frees null.
void FrameBufDeallocate(const FrameBufDim* /*dim*/, FrameBuf* frame) {
  if (frame == nullptr) return;
  std::free(frame->base);
  frame->luma = frame->chroma = frame->base = nullptr;
}

void FrameBufClear(const FrameBufDim* dim, const FrameBuf* frame) {
  if (!HasBothPlanes(*frame)) {
    ZOX_ERROR("%s(): invalid pointers \n");
    return;
  }
  zox_opt_memset(frame->luma, 0, dim->luma_size);
  zox_opt_memset(frame->chroma, kNeutralChroma, dim->luma_size / 2);
}

void FrameBufCopy(const FrameBufDim* dst_dim, const FrameBuf* dst, const FrameBufDim* src_dim, const FrameBuf* src) {
  if (!HasBothPlanes(*dst) || !HasBothPlanes(*src)) return;
  // Half of the smaller luma size bounds the chroma too, so neither plane is read or written past
  // the end of the smaller frame.
  const uint32_t luma_size = std::min(dst_dim->luma_size, src_dim->luma_size);
  zox_opt_memcpy(dst->luma, src->luma, luma_size);
  zox_opt_memcpy(dst->chroma, src->chroma, luma_size / 2);
}

// Only pointers change hands, no pixels. Both frames must have the same dimensions, because the
// caller's FrameBufDim records are not exchanged with them.
void FrameBufSwap(const FrameBufDim* /*dim*/, FrameBuf* a, FrameBuf* b) {
  std::swap(a->luma, b->luma);
  std::swap(a->chroma, b->chroma);
  std::swap(a->base, b->base);
}
