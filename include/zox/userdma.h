// Copies by the user-DMA engine, which runs beside the processor.
//
//   zox_userdma_desc_t holder;
//   zox_userdma_desc_init_2d(&holder, &params);   // before every submission
//   zox_userdma_desc_submit(&holder);
//   ...
//   zox_userdma_desc_poll(&holder);               // or zox_userdma_wait_for_idle()
//
// Each thread submits to an engine of its own. The zox_userdma_* functions return 0, 1 for a failure, or 2 for a null
// argument, and leave all cache maintenance to the caller.
#pragma once

#include <cstdint>

#include "zox/types.h"
#include "zox/userdma_desc.h"

// Holds one descriptor. A submitted holder must live until its thread has seen it done, or it is done and the thread
// has submitted another behind it.
struct zox_userdma_desc_t {
  uint8_t storage[48 + 4 * sizeof(uintptr_t)];  // a 2-D descriptor at the first 32-byte boundary
  dma_desc_2d_t* desc;
  [[no_unique_address]] zox::Pinned pinned;
};

// A bypassed side is read or written around the cache.
struct zox_userdma_1d_params_t {
  const void* src;
  void* dst;
  uint32_t length;  // bytes, below 2^24
  uint8_t bypass_src;
  uint8_t bypass_dst;
};

// Width, height and strides are below 2^16, and the width is at most either stride.
struct zox_userdma_2d_params_t {
  const void* src;
  void* dst;
  uint32_t width;  // bytes
  uint32_t height;
  uint32_t src_stride;
  uint32_t dst_stride;
  uint8_t bypass_src;
  uint8_t bypass_dst;
};

ZOX_API int zox_userdma_desc_init_1d(zox_userdma_desc_t* holder, const zox_userdma_1d_params_t* params);
ZOX_API int zox_userdma_desc_init_2d(zox_userdma_desc_t* holder, const zox_userdma_2d_params_t* params);

// Runs the holders in order, behind what this thread has submitted before. When one is refused, none is started.
ZOX_API int zox_userdma_desc_batch_submit(zox_userdma_desc_t* holders, int32_t count);
ZOX_API int zox_userdma_desc_submit(zox_userdma_desc_t* holder);

ZOX_API int zox_userdma_desc_is_done(const zox_userdma_desc_t* holder, bool* done);
// Spins until the submitted holder is done. Fails when the engine stops with an error.
ZOX_API int zox_userdma_desc_poll(const zox_userdma_desc_t* holder);
// Blocks until all that this thread has submitted is done.
ZOX_API int zox_userdma_wait_for_idle();

// Submit and wait. The run may have any size.
ZOX_API int zox_userdma_memcpy(void* dst, const void* src, uint32_t size);
ZOX_API int zox_userdma_memcpy_rect(void* dst, uint32_t width, uint32_t height, uint32_t dst_stride, const void* src,
                                    uint32_t src_stride);

// ---- For callers that drive the engine themselves, with descriptors of their own ----

// Sets the engine's guest and monitor mode stalls.
ZOX_API void DMA_Init();
// Copies a run of any size and waits; returns the engine's state. No cache maintenance.
ZOX_API uint32_t DMA_memcopy(void* dst, const void* src, uint32_t length);
// These fill `desc` without starting it, and flush a bypassed side from the data cache. They return 0, or 1 with a
// message for a size that the descriptor cannot hold.
ZOX_API int DMA_memcopy_ex(void* dst, const void* src, uint32_t length, dma_desc_t* desc, uint32_t order,
                           uint32_t bypass_dst, uint32_t bypass_src);
ZOX_API int DMA_memcopy_2D_ex(void* dst, const void* src, dma_desc_2d_t* desc, uint32_t roi_width, uint32_t roi_height,
                              uint32_t dst_stride, uint32_t src_stride, uint32_t dst_width_offset,
                              uint32_t src_width_offset, uint32_t order, uint32_t bypass_dst, uint32_t bypass_src);
// Starts the chain that begins at `head`, once this thread's earlier work is done. zox_userdma_wait_for_idle waits for
// it; no holder can be submitted while it runs.
ZOX_API int zox_userdma_start(dma_desc_t* head);
