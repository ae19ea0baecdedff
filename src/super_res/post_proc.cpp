#include "super_res/post_proc.h"

#include "zox/memory/align.h"
#include "zox/os/log.h"

int32_t super_res_post_proc_get_default_ctrls(super_res_post_proc_ctrls_t* ctrls) {
  if (ctrls == nullptr) return ZOX_FAIL(ZOX_FAILED, "%s: Received NULL args\n");
  *ctrls = {1.0f, -1.0f, 1.0f};
  return ZOX_OK;
}

uint32_t super_res_post_proc_get_scratch_size(uint32_t width, uint32_t d2s, uint32_t bpp, uint32_t num_threads) {
  return zox::Saturate((zox::AlignUp(uint64_t{width} * bpp, 128) * (2 * d2s - 1) + 128) * num_threads);
}
