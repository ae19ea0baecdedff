// Adds the network's residual to the bilinear luma.
#pragma once

#include <cstdint>

#include "zox/types.h"

struct super_res_post_proc_ctrls_t {
  float residual_gain;
  float residual_clip_lower;
  float residual_clip_upper;
};

ZOX_API int32_t super_res_post_proc_get_default_ctrls(super_res_post_proc_ctrls_t* ctrls);
ZOX_API uint32_t super_res_post_proc_get_scratch_size(uint32_t width, uint32_t d2s, uint32_t bpp, uint32_t num_threads);
