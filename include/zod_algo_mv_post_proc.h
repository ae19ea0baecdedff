// Motion-vector post-processing: turns the parsed vectors of a frame pair into vectors that can be trusted, with their
// info words, the black-border boxes and the pair's fallback decisions. It also upscales the pair where that is asked.
//
//   init, get_scratch_req, get_vtcm_req, config, then process once for each frame pair, destroy
//
// The functions return ZOX_OK, ZOX_FAILED or ZOX_NULL_ARG. One thread at a time may use a handle.
#pragma once

#include <cstdint>

#include "zod_algo_desc.h"
#include "zod_mc_config.h"
#include "zox/types.h"

struct super_res_ctx_impl;
struct zod_vtcm_info;
struct zod_vtcm_params;
namespace zod::hw::mvr {
class Mvr;
}

namespace zod::algo::mv_post_proc::impl {
class MvPostProcImpl;
}
using zod_algo_mv_post_proc_t = zod::algo::mv_post_proc::impl::MvPostProcImpl*;

struct zod_algo_mv_post_proc_usecase_params_t {
  zod_algo_mv_desc_t mv_desc;     // kMvFormat8, on the frame's grid of 8x8 blocks
  zod_algo_mv_desc_t info_desc;   // kInfoFormat, the same grid
  zod_algo_mv_desc_t info2_desc;  // kInfoFormatAux, the same grid
  zod_algo_img_desc_t img_desc;   // format 0, 256 x 128 to 1920 x 1920, the height a multiple of 8
  uint32_t mv_dir;                // a kMvDirection; any other value counts as both
  uint32_t reserved;              // 0
  uint32_t num_threads;           // 3 counts as 2; 0 and more than 6 as 6
  uint32_t me_enable;             // improve the vectors by motion estimation
  uint32_t hw_mvr_enable;         // allow the MVR engine
  uint32_t full_search_me;        // there is no motion metadata: what mv_in holds is not read
  uint32_t gpu_mbi;               // the motion metadata comes from a GPU
};
static_assert(sizeof(zod_algo_mv_post_proc_usecase_params_t) == 23 * sizeof(uint32_t));

struct zod_algo_mv_post_proc_in_params_t {
  McConfigParams in_ctrl;   // read: kMcFeatureCamera of the flags, and `scaling`
  uint32_t super_res_only;  // non-zero: upscale, and leave the vectors alone
  const zod_algo_img_t* frame_prev;
  const zod_algo_img_t* frame_next;    // laid out like frame_prev
  const image_t* frame_prev_full_res;  // what super resolution upscales; may be null
  const image_t* frame_next_full_res;  // needed with super_res
  const zod_algo_mv_bidir_t* mv_in;    // sets
  const void* reserved;
  const zod_algo_mv_bidir_t* mv_in_x2;  // sets on a grid of 16x16 blocks, or null
  const McConfig* mc_config;
  super_res_ctx_impl* const* super_res;  // an open session, or null
  uint32_t frame_seq_no;                 // 0 starts a new sequence
  uint32_t use_ref;                      // non-zero: the reference path, on the calling thread
  zod::hw::mvr::Mvr* hw_mvr;             // an acquired engine, or null: refine in software
};

struct zod_algo_mv_post_proc_out_params_t {
  zod_algo_mv_post_proc_out_t* out;
  image_t* frame_prev_upscaled;  // set exactly when frame_prev_full_res is
  image_t* frame_next_upscaled;
};

ZOX_API int32_t zod_algo_mv_post_proc_init(zod_algo_mv_post_proc_t* handle);

// Enough for the largest frame, whatever the use case says. All zero for a null handle or use case.
ZOX_API void zod_algo_mv_post_proc_get_scratch_req(zod_buf_prop_t* out, const zod_algo_mv_post_proc_t* handle,
                                                   const zod_algo_mv_post_proc_usecase_params_t* usecase);

// What is available, up to 4 MiB. All zero for a null use case or `info`.
ZOX_API void zod_algo_mv_post_proc_get_vtcm_req(zod_vtcm_params* out,
                                                const zod_algo_mv_post_proc_usecase_params_t* usecase,
                                                const zod_vtcm_info* info);

// The module uses `scratch` until it is configured again. A refused use case or buffer leaves the former configuration;
// after a failure in laying the buffers out there is none, and process fails.
ZOX_API int32_t zod_algo_mv_post_proc_config(zod_algo_mv_post_proc_t* handle,
                                             const zod_algo_mv_post_proc_usecase_params_t* usecase,
                                             const zod_buf_desc_t* scratch);

// The caller holds at least 256 KiB of VTCM; the module lends it out in between, so its address may change. With n
// workers the thread group has at least n - 1 threads. A failed call does not write the output's metadata.
ZOX_API int32_t zod_algo_mv_post_proc_process(zod_algo_mv_post_proc_t* handle,
                                              const zod_algo_resource_desc_t* resources,
                                              const zod_algo_mv_post_proc_in_params_t* in,
                                              const zod_algo_mv_post_proc_out_params_t* out);

// Leaves the caller's handle as it is.
ZOX_API void zod_algo_mv_post_proc_destroy(zod_algo_mv_post_proc_t* handle);
