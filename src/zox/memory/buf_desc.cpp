/*
 * Creates, maps and releases buffer descriptors, which pair a file descriptor with an address.
 * map_mode records whether the address came from buf_desc_map_get, and buf_desc_unmap undoes only
 * such a mapping; an address given by a caller or an allocator is left alone. Allocated memory
 * goes back through the destroy function that matches its allocator, which also resets the
 * descriptor.
 */
#include "zox/buf_desc.h"

#include <malloc.h>

#include <cstdlib>

#include "mosk.h"
#include "plon.h"
#include "zox/memory/align.h"

namespace {

constexpr buf_desc_t kNullDesc = {BUF_DESC_NO_FD, 0, 0, 0, 0, BUF_DESC_MAP_NONE};
constexpr uintptr_t kMapFailed = UINTPTR_MAX;

// Describes what `allocate` returns, or nothing when that is null.
template <typename Allocate>
int InitAllocated(buf_desc_t* desc, int32_t fd, uint32_t size, Allocate allocate) {
  if (desc == nullptr) return ZOX_FAILED;
  *desc = kNullDesc;
  // The descriptor is already null here, so a failed allocation leaves nothing stale in it.
  void* memory = allocate(size);
  if (memory == nullptr) return ZOX_FAILED;
  return buf_desc_init(desc, fd, reinterpret_cast<uintptr_t>(memory), size, 0, 0);
}

bool NeedsMapping(const buf_desc_t& desc) { return desc.fd >= 0 && desc.addr == 0; }

}  // namespace

void buf_desc_nullify(buf_desc_t* desc) {
  if (desc != nullptr) *desc = kNullDesc;
}

bool buf_desc_is_null(const buf_desc_t* desc) {
  return desc == nullptr || (desc->fd < 0 && desc->addr == 0 && desc->size == 0);
}

int buf_desc_init(buf_desc_t* desc, int32_t fd, uintptr_t addr, uint32_t size, uint32_t offset, uint64_t value64) {
  if (desc == nullptr) return ZOX_FAILED;
  *desc = {fd, addr, size, offset, value64, BUF_DESC_MAP_NONE};
  return ZOX_OK;
}

int buf_desc_init_from_desc(buf_desc_t* dst, const buf_desc_t* src) {
  if (src == nullptr) {
    buf_desc_nullify(dst);
    return ZOX_FAILED;
  }
  // map_mode is not copied, so a mapping is undone through src alone and not a second time through
  // dst.
  return buf_desc_init(dst, src->fd, src->addr, src->size, src->offset, src->value64);
}

int buf_desc_heap_alloc_init(buf_desc_t* desc, uint32_t size) {
  // malloc(0) may return a pointer, so a size of 0 is refused explicitly.
  return InitAllocated(desc, BUF_DESC_NO_FD, size,
                       [](uint32_t bytes) { return bytes != 0 ? std::malloc(bytes) : nullptr; });
}

int buf_desc_heap_aligned_alloc_init(buf_desc_t* desc, uint32_t size, uint32_t alignment) {
  if (alignment == 0) return buf_desc_heap_alloc_init(desc, size);
  return InitAllocated(desc, BUF_DESC_NO_FD, size, [alignment](uint32_t bytes) {
    // An alignment of 48 fails here, since memalign needs a power of two.
    return bytes != 0 && zox::IsPowerOfTwo(alignment) ? memalign(alignment, bytes) : nullptr;
  });
}

int buf_desc_contig_alloc_init(buf_desc_t* desc, uint32_t size) {
  return InitAllocated(desc, contig_alloc_to_fd(), size, contig_alloc);
}

int buf_desc_contig_alloc_uncached_init(buf_desc_t* desc, uint32_t size) {
  return InitAllocated(desc, contig_alloc_to_fd(), size, contig_alloc_uncached);
}

void buf_desc_heap_alloc_destroy(buf_desc_t* desc) {
  if (desc == nullptr) return;
  // free accepts null, and the reset after it makes a second call harmless.
  std::free(reinterpret_cast<void*>(desc->addr));
  *desc = kNullDesc;
}

int buf_desc_contig_alloc_destroy(buf_desc_t* desc) {
  if (desc == nullptr) return ZOX_FAILED;
  // The descriptor is reset whatever contig_free returns, so the address is gone even after a
  // failure.
  const int status = desc->addr != 0 ? contig_free(reinterpret_cast<void*>(desc->addr)) : ZOX_OK;
  *desc = kNullDesc;
  return status;
}

int buf_desc_map(buf_desc_t* desc) {
  if (desc == nullptr) return ZOX_FAILED;
  if (!NeedsMapping(*desc)) return ZOX_OK;
  if (plon.mmap == nullptr) return ZOX_FAILED;

  const auto address = reinterpret_cast<uintptr_t>(
      plon.mmap(nullptr, desc->size, PLON_PROT_READ | PLON_PROT_WRITE, /*flags=*/0, desc->fd, /*offset=*/0));
  if (address == 0 || address == kMapFailed) return ZOX_FAILED;
  desc->addr = address;
  // With this mode buf_desc_unmap leaves the mapping in place.
  desc->map_mode = BUF_DESC_MAP_NONE;
  return ZOX_OK;
}

int buf_desc_map_get(buf_desc_t* desc, bool clean_on_unmap) {
  if (desc == nullptr) return ZOX_FAILED;
  // An address already present is kept, and clean_on_unmap then has no effect.
  if (!NeedsMapping(*desc)) return ZOX_OK;
  if (plon.mmap_get == nullptr) return ZOX_FAILED;

  void* address = nullptr;
  if (const int status = plon.mmap_get(desc->fd, &address, nullptr)) return status;
  desc->addr = reinterpret_cast<uintptr_t>(address);
  desc->map_mode = clean_on_unmap ? BUF_DESC_MAP_GET_CLEAN : BUF_DESC_MAP_GET;
  return ZOX_OK;
}

int buf_desc_unmap(buf_desc_t* desc) {
  if (desc == nullptr) return ZOX_FAILED;
  if (desc->fd < 0 || desc->addr == 0 || desc->map_mode == BUF_DESC_MAP_NONE) return ZOX_OK;
  if (plon.mmap_put == nullptr || desc->map_mode > BUF_DESC_MAP_GET_CLEAN) return ZOX_FAILED;

  // The flush works on the address, so it has to come before the mapping is given back.
  if (desc->map_mode == BUF_DESC_MAP_GET_CLEAN) {
    mosk_mem_cache_clean(desc->addr, desc->size, MOSK_MEM_CACHE_FLUSH, MOSK_MEM_DCACHE);
  }
  // On failure addr and map_mode remain, so the descriptor still describes the mapping.
  if (const int status = plon.mmap_put(desc->fd)) return status;
  desc->addr = 0;
  desc->map_mode = BUF_DESC_MAP_NONE;
  return ZOX_OK;
}
