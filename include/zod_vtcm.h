// Borrowing the fast memory (VTCM) from the platform's compute-resource manager.
//
// Once per use case: zod_vtcm_get_info, merge the modules' wishes, zod_vtcm_init. Around each
// processing call: zod_vtcm_acquire and zod_vtcm_release. heap_tab.h shares the block out.
// One thread at a time uses a context. Where the platform lacks a call, the step that needs it fails.
#pragma once

#include <cstdint>

#include "zox/types.h"

// How long the algorithm waits for the block.
constexpr uint32_t kVtcmTimeoutUs = 6000;

// The largest run of equal pages that the device has.
struct zod_vtcm_info {
  uint32_t size;
  uint32_t max_page_size;
  uint32_t page_count;
};

struct zod_vtcm_req {
  uint32_t size;
  uint32_t min_size;  // 0: nothing less than `size` will do
  uint32_t min_page_size;
};

struct zod_vtcm_params {
  uint32_t size;  // 0: no fast memory is needed
  uint32_t min_size;
  uint32_t min_page_size;
  uint32_t persistent;     // reserve the resource once, so that the block keeps its address
  uint32_t timeout_valid;  // for that reservation; 500 microseconds otherwise
  uint32_t timeout_us;
};

struct zod_vtcm_ctx {
  void* address;  // of the block, while it is held
  uint32_t size;
  uint32_t acquired;
  uint32_t no_vtcm;   // nothing was asked for: acquiring succeeds and yields no memory
  uint32_t attr[16];  // room for the manager's record of the request
  uint32_t handle;
  uint32_t persistent;
};

ZOX_API int32_t zod_vtcm_get_info(zod_vtcm_info* info);

// The request that satisfies both; all zero when one is null. `out` may be one of the two.
ZOX_API void zod_vtcm_combine_req(zod_vtcm_req* out, const zod_vtcm_req* a, const zod_vtcm_req* b);
// The same; persistent when either is, and without a timeout.
ZOX_API void zod_vtcm_combine_params(zod_vtcm_params* out, const zod_vtcm_params* a, const zod_vtcm_params* b);

ZOX_API int32_t zod_vtcm_init(zod_vtcm_ctx* ctx, const zod_vtcm_params* params);
// Leaves the context cleared, so that a second call does nothing.
ZOX_API void zod_vtcm_destroy(zod_vtcm_ctx* ctx);

// Acquisitions are not counted: a second one does nothing, and one release gives the block back.
ZOX_API int32_t zod_vtcm_acquire(zod_vtcm_ctx* ctx, uint32_t timeout_us);
ZOX_API void zod_vtcm_release(zod_vtcm_ctx* ctx);
ZOX_API uint32_t zod_vtcm_acquired(const zod_vtcm_ctx* ctx);

// The block that is held; null and 0 when there is none.
ZOX_API void* zod_vtcm_get_ptr(zod_vtcm_ctx* ctx);
ZOX_API const void* zod_vtcm_get_const_ptr(const zod_vtcm_ctx* ctx);
ZOX_API uint32_t zod_vtcm_get_size(const zod_vtcm_ctx* ctx);
