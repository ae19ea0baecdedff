// The module that works out, for each output between two input frames, the vectors, blend weights and fallback
// factors at its moment, from what post-processing found for the pair.
//
//   init, config, then process for each output of each pair, in order; destroy. config may be repeated.
//   The two requirement queries need no instance.
//
// All large memory comes from the scratch given to config. An instance serves one caller at a time.
// The functions return ZOX_OK, ZOX_FAILED or ZOX_NULL_ARG.
#pragma once

#include <cstdint>

#include "zod_algo_desc.h"
#include "zod_mc_config.h"
#include "zox/types.h"

struct zod_vtcm_info;
struct zod_vtcm_params;

namespace zod::algo::mv_interp::impl {
class MvInterpImpl;
}
using zod_algo_mv_interp_t = zod::algo::mv_interp::impl::MvInterpImpl*;

// Every grid is the frame's size in 8x8 blocks, rounded up.
struct zod_algo_mv_interp_usecase_params_t {
  zod_algo_mv_desc_t out_mv_desc;
  zod_algo_mv_desc_t out_blend_desc;
  zod_algo_mv_desc_t out_fb_desc;
  zod_algo_img_desc_t img_desc;  // 256 x 128 to 1920 x 1920, the height a multiple of 8
  zod_algo_mv_desc_t in_mv_desc;
  zod_algo_mv_desc_t in_info_desc;
  zod_algo_mv_desc_t in_info_aux_desc;  // the only one whose format is not 0
  int32_t no_threads;                   // workers: 1, 2, 4, 5 or 6; 3 means 2, and 0 or more than 6 mean 6
};
static_assert(sizeof(zod_algo_mv_interp_usecase_params_t) == 26 * 4);

struct zod_algo_mv_interp_in_params_t {
  McConfigParams top_in;  // only num_interp_frames is read
  const zod_algo_mv_post_proc_out_t* mv_post_proc_out;
  int32_t interp_idx;  // 0 for the first output of a pair
  int32_t interp_pos;  // the phase, 0 to 256, or -1 to spread the pair's outputs evenly
  const McConfig* mc_config;
  uint32_t pass_word;  // the frame number; not read
  uint32_t use_ref;    // non-zero: the reference form, whatever the number of workers
};

struct zod_algo_mv_interp_out_params_t {
  zod_algo_mv_interp_out_t* mv_interp_out;
};

ZOX_API int32_t zod_algo_mv_interp_init(zod_algo_mv_interp_t* handle);
// Leaves *handle as it is.
ZOX_API void zod_algo_mv_interp_destroy(zod_algo_mv_interp_t* handle);

// Both give all zeros for a null input.
ZOX_API void zod_algo_mv_interp_get_scratch_req(zod_buf_prop_t* out,
                                                const zod_algo_mv_interp_usecase_params_t* usecase);
ZOX_API void zod_algo_mv_interp_get_vtcm_req(zod_vtcm_params* out, const zod_algo_mv_interp_usecase_params_t* usecase,
                                             const zod_vtcm_info* available);

// A refused use case or scratch keeps the last configuration. After any other failure there is none.
ZOX_API int32_t zod_algo_mv_interp_config(zod_algo_mv_interp_t* handle,
                                          const zod_algo_mv_interp_usecase_params_t* usecase,
                                          const zod_buf_desc_t* scratch);

// Fills the record of one output. The caller holds at least 256 KiB of fast memory. A refusal leaves the record alone.
ZOX_API int32_t zod_algo_mv_interp_process(zod_algo_mv_interp_t* handle, const zod_algo_resource_desc_t* resource,
                                           const zod_algo_mv_interp_in_params_t* in,
                                           const zod_algo_mv_interp_out_params_t* out);

// Makes `out` the record of an output that equals the previous frame.
ZOX_API int32_t zod_algo_mv_interp_get_left_equiv_map(zod_algo_mv_interp_out_t* out);
