// The C library's memcpy and memset are the fastest vector loops this machine has.
#include <cstring>

#include "sebu.h"
#include "zox/mem.h"

namespace {

uint32_t WholeVectors(uint32_t size) { return size - size % sebu::kVectorBytes; }

}  // namespace

void* zox_opt_memcpy(void* dst, const void* src, uint32_t size) {
  return size != 0 ? std::memcpy(dst, src, size) : dst;
}

void* zox_opt_memset(void* dst, uint8_t value, uint32_t size) {
  return size != 0 ? std::memset(dst, value, size) : dst;
}

void zox_opt_memcpy_rect(void* dst, uint32_t width, uint32_t height, uint32_t dst_stride, const void* src,
                         uint32_t src_stride) {
  if (width == 0 || height == 0) return;
  if (width == dst_stride && width == src_stride) {
    std::memcpy(dst, src, size_t{width} * height);
    return;
  }
  for (size_t y = 0; y < height; ++y) {
    std::memcpy(static_cast<uint8_t*>(dst) + y * dst_stride, static_cast<const uint8_t*>(src) + y * src_stride, width);
  }
}

void zox_opt_memset_rect(void* dst, uint32_t width, uint32_t height, uint32_t stride, uint8_t value) {
  if (width == 0 || height == 0) return;
  if (width == stride) {
    std::memset(dst, value, size_t{width} * height);
    return;
  }
  for (size_t y = 0; y < height; ++y) std::memset(static_cast<uint8_t*>(dst) + y * stride, value, width);
}

void Vmemcpy(void* dst, const void* src, uint32_t size) { zox_opt_memcpy(dst, src, WholeVectors(size)); }

void Vmemset(void* dst, uint8_t value, uint32_t size) { zox_opt_memset(dst, value, WholeVectors(size)); }
