// The three regions of the module's scratch: how large they are, and how the context's buffers are laid over them.
#pragma once

#include <cstdint>

#include "algo/mv_post_proc/ctx.h"

namespace zod::algo::mv_post_proc::impl {

// Bytes that hold the region from any address on; 0, after a message, for a frame beyond 2048 x 1920.
uint32_t GetMeRequiredMemorySize(uint32_t width, uint32_t height, uint32_t stride);
uint32_t GetMcRequiredMemorySize(uint32_t width, uint32_t height);
uint32_t GetMvrBufRequiredMemorySize(uint32_t width, uint32_t height);

// Set up the descriptors, and note in me_buf, mc_buf or mvr_buf how much of `buffer` they cover. They fail when it is
// too small and for a frame beyond 1920 x 1920.
int MeConfigCtx(zod_mv_post_proc_ctx_t& c, uint32_t width, uint32_t height, uint32_t stride, Region buffer);
int McConfigCtx(zod_mv_post_proc_ctx_t& c, uint32_t width, uint32_t height, Region buffer);
int MvrBufConfigCtx(zod_mv_post_proc_ctx_t& c, uint32_t width, uint32_t height, Region buffer);

// Clears the fields that motion estimation reads, in part, before it writes them.
void MeZeroBuffers(zod_mv_post_proc_ctx_t& c);

}  // namespace zod::algo::mv_post_proc::impl
