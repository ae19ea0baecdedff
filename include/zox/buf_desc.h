// Buffer descriptors: one small record for every buffer, wherever its memory comes from.
//
//   memory               made by                                 given back by
//   somebody else's      buf_desc_init, _init_from_desc          nobody
//   the heap             buf_desc_heap_[aligned_]alloc_init      buf_desc_heap_alloc_destroy
//   contiguous memory    buf_desc_contig_alloc_[uncached_]init   buf_desc_contig_alloc_destroy
//   a file descriptor    buf_desc_init, then buf_desc_map_get    buf_desc_unmap
//
// A descriptor is a plain value and frees nothing by itself. Functions with a status return 0 for
// success; for a failure 1 (a null argument too) or the platform's status, without a message.
#pragma once

#include <cstdint>

#include "zox/types.h"

// `map_mode`: what buf_desc_unmap has to do.
constexpr uint32_t BUF_DESC_MAP_NONE = 0;       // nothing: the owner gave the address, or buf_desc_map made it
constexpr uint32_t BUF_DESC_MAP_GET = 1;        // release the mapping
constexpr uint32_t BUF_DESC_MAP_GET_CLEAN = 2;  // write the data cache back, then release the mapping

constexpr int32_t BUF_DESC_NO_FD = -1;

struct buf_desc_t {
  int32_t fd;        // of a shared buffer; negative = none
  uintptr_t addr;    // 0 = not mapped
  uint32_t size;     // bytes
  uint32_t offset;   // of the data inside the buffer
  uint64_t value64;  // the owner's; carried along, never read
  uint32_t map_mode;
};

// A null descriptor has no file descriptor, and 0 in all other fields.
ZOX_API void buf_desc_nullify(buf_desc_t* desc);
ZOX_API bool buf_desc_is_null(const buf_desc_t* desc);

ZOX_API int buf_desc_init(buf_desc_t* desc, int32_t fd, uintptr_t addr, uint32_t size, uint32_t offset,
                          uint64_t value64);
// A copy that does not own the mapping: unmapping it releases nothing. `dst` may be `src`.
ZOX_API int buf_desc_init_from_desc(buf_desc_t* dst, const buf_desc_t* src);

// These leave a null descriptor when they fail. The heap forms refuse a size of 0, and an alignment
// that is neither 0 nor a power of two.
ZOX_API int buf_desc_heap_alloc_init(buf_desc_t* desc, uint32_t size);
ZOX_API int buf_desc_heap_aligned_alloc_init(buf_desc_t* desc, uint32_t size, uint32_t alignment);
ZOX_API int buf_desc_contig_alloc_init(buf_desc_t* desc, uint32_t size);
ZOX_API int buf_desc_contig_alloc_uncached_init(buf_desc_t* desc, uint32_t size);

ZOX_API void buf_desc_heap_alloc_destroy(buf_desc_t* desc);
ZOX_API int buf_desc_contig_alloc_destroy(buf_desc_t* desc);

// Give the buffer an address; they do nothing when it has one, or has no file descriptor. What
// buf_desc_map maps is never released.
ZOX_API int buf_desc_map(buf_desc_t* desc);
ZOX_API int buf_desc_map_get(buf_desc_t* desc, bool clean_on_unmap);
// Undoes buf_desc_map_get, and does nothing to any other descriptor.
ZOX_API int buf_desc_unmap(buf_desc_t* desc);

// ---- Groups: the operations above, on each element of an array ----
// An initialiser that fails undoes the elements before, and leaves a null group (both fields 0); so
// does a count of 0, with success.

struct buf_desc_grp_t {
  buf_desc_t* descs;  // the array is owned by the group
  uint32_t num_descs;
};

using buf_desc_init_cb_t = int (*)(buf_desc_t* desc, uint32_t index, void* ctx);
using buf_desc_destroy_cb_t = void (*)(buf_desc_t* desc, uint32_t index, void* ctx);

ZOX_API int buf_desc_grp_init(buf_desc_grp_t* grp, const buf_desc_t* src, uint32_t count);
ZOX_API int buf_desc_grp_init_from_desc_grp(buf_desc_grp_t* grp, const buf_desc_grp_t* src);
// `destroy_cb` may be null.
ZOX_API int buf_desc_grp_init_using_cb(buf_desc_grp_t* grp, uint32_t count, buf_desc_init_cb_t init_cb,
                                       buf_desc_destroy_cb_t destroy_cb, void* ctx);
ZOX_API int buf_desc_grp_heap_alloc_init(buf_desc_grp_t* grp, const uint32_t* sizes, uint32_t count);
ZOX_API int buf_desc_grp_heap_aligned_alloc_init(buf_desc_grp_t* grp, const uint32_t* sizes, uint32_t alignment,
                                                 uint32_t count);
ZOX_API int buf_desc_grp_contig_alloc_init(buf_desc_grp_t* grp, const uint32_t* sizes, uint32_t count);

// All free the array and leave a null group. buf_desc_grp_destroy does not touch the buffers.
ZOX_API void buf_desc_grp_destroy(buf_desc_grp_t* grp);
ZOX_API void buf_desc_grp_destroy_using_cb(buf_desc_grp_t* grp, buf_desc_destroy_cb_t destroy_cb, void* ctx);
ZOX_API void buf_desc_grp_heap_alloc_destroy(buf_desc_grp_t* grp);
ZOX_API void buf_desc_grp_contig_alloc_destroy(buf_desc_grp_t* grp);

// When an element fails, those before it are unmapped.
ZOX_API int buf_desc_grp_map(buf_desc_grp_t* grp);
ZOX_API int buf_desc_grp_map_get(buf_desc_grp_t* grp, bool clean_on_unmap);
// These stop at the first element that fails. The range is [first, end), and must end inside the group.
ZOX_API int buf_desc_grp_unmap(buf_desc_grp_t* grp);
ZOX_API int buf_desc_grp_unmap_range(buf_desc_grp_t* grp, uint32_t first, uint32_t end);

// ---- Physically contiguous memory, always on a 4096-byte boundary ----

// Nothing needs setting up; both return 0.
ZOX_API int contig_alloc_init();
ZOX_API int contig_alloc_deinit();
// Null, with a message, on failure. The two allocate alike.
ZOX_API void* contig_alloc(uint32_t size);
ZOX_API void* contig_alloc_uncached(uint32_t size);
ZOX_API int contig_free(void* address);
// BUF_DESC_NO_FD: contiguous buffers have no file descriptor.
ZOX_API int32_t contig_alloc_to_fd();
