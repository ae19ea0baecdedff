#include "zox/memory/scratch.h"

#include <algorithm>
#include <numeric>

#include "zox/memory/align.h"
#include "zox/os/log.h"

namespace zox {
namespace {

int CheckMinimumAlignment(uint32_t alignment) {
  if (IsPowerOfTwo(alignment)) return ZOX_OK;
  ZOX_LOG(ZOX_LOG_ERROR, "%s: Invalid minimum alignment specified\n", "Init");
  return ZOX_FAILED;
}

}  // namespace

int ScratchReq::Init(uint32_t minimum_alignment) {
  if (const int status = CheckMinimumAlignment(minimum_alignment)) return status;
  min_align = minimum_alignment;
  max_align = minimum_alignment;
  return ZOX_OK;
}

void ScratchReq::Add(uint64_t bytes, uint32_t alignment) {
  const uint32_t applied = std::max({alignment, min_align, 1u});
  size = Saturate(AlignUp(uint64_t{size}, uint64_t{applied}) + Saturate(bytes));
  max_align = std::max(max_align, applied);
}

int ScratchArena::Init(void* base, uint32_t size, uint32_t minimum_alignment) {
  ptr = static_cast<uint8_t*>(base);
  remaining = size;
  min_align = minimum_alignment;
  if (base == nullptr && size != 0) return ZOX_NULL_ARG;
  return CheckMinimumAlignment(minimum_alignment);
}

void* ScratchArena::Carve(uint64_t bytes, uint32_t alignment) {
  const uint32_t applied = std::max(alignment, min_align);
  if (ptr == nullptr || !IsPowerOfTwo(applied)) return nullptr;
  const auto address = reinterpret_cast<uintptr_t>(ptr);
  const uintptr_t gap = AlignUp(address, uintptr_t{applied}) - address;
  if (gap > remaining || bytes > remaining - gap) return nullptr;

  uint8_t* piece = ptr + gap;
  ptr = piece + bytes;
  remaining -= static_cast<uint32_t>(gap + bytes);
  return piece;
}

uint32_t Gcd(uint32_t a, uint32_t b) { return std::gcd(a, b); }

uint32_t Lcm(uint32_t a, uint32_t b) { return a == 0 || b == 0 ? 0 : a / Gcd(a, b) * b; }

}  // namespace zox
