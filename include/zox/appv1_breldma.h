// A small function interface to the BREL DMA engine, for 8-bit NV12 and NV21 frames.
//
//   init -> open or open_dual_desc -> decode, encode ... (enter_lpm, exit_lpm) ... -> close -> destroy
//
// `ctx` is the address of the caller's context pointer. Descriptors are those of the linear frames. Operations
// return 0 or 1; a NULL `ctx` or context gives 1 without a message. One thread at a time uses a context.
#pragma once

#include <cstdint>

#include "zox/buf_desc.h"
#include "zox/image_fmt.h"
#include "zox/types.h"

struct zox_appv1_breldma_ctx;
using zox_appv1_breldma_t = zox_appv1_breldma_ctx*;

ZOX_API int32_t zox_appv1_breldma_supported();
ZOX_API uint32_t zox_appv1_breldma_get_width_alignment();
ZOX_API uint32_t zox_appv1_breldma_get_stride_alignment();
ZOX_API uint32_t zox_appv1_breldma_get_height_alignment();
ZOX_API uint32_t zox_appv1_breldma_get_min_width();
ZOX_API uint32_t zox_appv1_breldma_get_min_height();

ZOX_API int32_t zox_appv1_breldma_init(zox_appv1_breldma_t* ctx);
// Opening, like the end of low power, first closes a session that the context still has.
ZOX_API int32_t zox_appv1_breldma_open(zox_appv1_breldma_t* ctx, const image_fmt_desc_t* desc);
// One geometry for each direction.
ZOX_API int32_t zox_appv1_breldma_open_dual_desc(zox_appv1_breldma_t* ctx, const image_fmt_desc_t* decode_desc,
                                                 const image_fmt_desc_t* encode_desc);

// Both buffers must be mapped and hold their whole frame; otherwise nothing is written.
ZOX_API int32_t zox_appv1_breldma_decode(zox_appv1_breldma_t* ctx, const buf_desc_t* src, const buf_desc_t* dst);
ZOX_API int32_t zox_appv1_breldma_encode(zox_appv1_breldma_t* ctx, const buf_desc_t* src, const buf_desc_t* dst);

// Give the engine session up for a low-power period, and take it again.
ZOX_API int32_t zox_appv1_breldma_enter_lpm(zox_appv1_breldma_t* ctx);
ZOX_API int32_t zox_appv1_breldma_exit_lpm(zox_appv1_breldma_t* ctx);

ZOX_API int32_t zox_appv1_breldma_close(zox_appv1_breldma_t* ctx);
// Frees the context. It neither closes the session nor clears the caller's pointer.
ZOX_API void zox_appv1_breldma_destroy(zox_appv1_breldma_t* ctx);
