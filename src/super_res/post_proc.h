// The last step of an upscaled frame: adds the network's residual to the bilinear luma.
//
// For each pixel of the small picture the tensor holds d2s x d2s values, one for each output pixel that it covers, row
// by row. This depth-to-space factor, 1 to 3, is the tensor's width over the output's. With q such a value:
//
//   out = bilinear + floor(2^bitwidth x clip(gain x quant_scale x (q + quant_offset))), held to the sample's range
//
// Statuses are 0, or 1 with a message; a refused call has written nothing.
#pragma once

#include <cstdint>

#include "zox/plane_kernels.h"
#include "zox/types.h"

struct super_res_post_proc_ctrls_t {
  float residual_gain;
  float residual_clip_lower;  // 1.0 is the samples' whole range
  float residual_clip_upper;
};

struct super_res_post_proc_ctrls_limits_t {
  float residual_gain_min;
  float residual_gain_max;
  float residual_clip_min;
  float residual_clip_max;
};

struct super_res_post_proc_params_t {
  float quant_scale;     // 0 to 0.04
  int32_t quant_offset;  // -255 to 255
  super_res_post_proc_ctrls_t ctrls;
  uint32_t smooth;    // not 0: filter the result, over 2 x 2 pixels at d2s 2 and 3 x 3 at d2s 3
  uint32_t bitwidth;  // of bilinear and output: 8, or 10 in the upper bits of 16
};

ZOX_API int32_t super_res_post_proc_get_default_ctrls(super_res_post_proc_ctrls_t* ctrls);
ZOX_API int32_t super_res_post_proc_ctrls_get_limits(super_res_post_proc_ctrls_limits_t* limits);
ZOX_API int32_t super_res_post_proc_validate_ctrls(const super_res_post_proc_ctrls_t* ctrls);

// 1 or 0.
ZOX_API uint32_t super_res_post_proc_query_d2s_factor_supported(uint32_t d2s);
ZOX_API uint32_t super_res_post_proc_query_bpp_supported(uint32_t bpp);

// For an output of `width` samples of `bpp` bytes.
ZOX_API uint32_t super_res_post_proc_get_scratch_size(uint32_t width, uint32_t d2s, uint32_t bpp, uint32_t num_threads);

// Scratch and threads are optional, as for the plane kernels; smoothing without scratch allocates. The output overlaps
// neither input.
ZOX_API int32_t super_res_post_proc(const image_plane_desc_t* tensor_desc, const void* tensor,
                                    const image_plane_desc_t* bilinear_desc, const void* bilinear,
                                    const image_plane_desc_t* out_desc, void* out,
                                    const super_res_post_proc_params_t* params,
                                    const image_plane_scratch_info_t* scratch_info,
                                    const image_plane_thread_info_t* thread_info);
// Checks scratch and threads, and uses neither. Only this form takes a tensor of 16-bit values.
ZOX_API int32_t super_res_post_proc_ref(const image_plane_desc_t* tensor_desc, const void* tensor,
                                        const image_plane_desc_t* bilinear_desc, const void* bilinear,
                                        const image_plane_desc_t* out_desc, void* out,
                                        const super_res_post_proc_params_t* params,
                                        const image_plane_scratch_info_t* scratch_info,
                                        const image_plane_thread_info_t* thread_info);
