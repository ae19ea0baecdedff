// Frame interpolation in software: draws one output frame from the previous and the next input frame and the motion at
// the output's phase.
//
//   init, get_scratch_req, config, then process once for each output frame, destroy
//
// The functions return ZOX_OK, ZOX_FAILED or ZOX_NULL_ARG. One thread at a time may use a handle.
#pragma once

#include <cstdint>

#include "zod_algo_desc.h"
#include "zox/types.h"

struct McConfig;
struct zod_vtcm_info;
struct zod_vtcm_params;

namespace zod::algo::interp::impl {
class InterpImpl;
}
using zod_algo_interp_t = zod::algo::interp::impl::InterpImpl*;

struct zod_algo_interp_usecase_params_t {
  zod_algo_img_desc_t img_desc;                      // format 0, at least 256 x 128, the height a multiple of 8
  zod_algo_mv_interp_out_desc_t mv_interp_out_desc;  // all format 0, on the frame's grid of 8x8 blocks
  uint32_t num_threads;                              // 3 counts as 2, more than 4 as 4; with 0 no frame is drawn
};

struct zod_algo_interp_in_params_t {
  uint32_t reserved;
  const zod_algo_img_t* prev_img;
  const zod_algo_img_t* next_img;  // laid out like prev_img
  const zod_algo_mv_interp_out_t* mv_interp_out;
  const McConfig* mc_config;
  uint32_t frame_num;  // not read
  uint32_t use_ref;    // non-zero: the reference path, on the calling thread
};

struct zod_algo_interp_out_params_t {
  zod_algo_img_t* out_img;  // with the stride of prev_img
};

ZOX_API int32_t zod_algo_interp_init(zod_algo_interp_t* handle);

// All zero for a null use case, which is not checked otherwise.
ZOX_API void zod_algo_interp_get_scratch_req(zod_buf_prop_t* out, const zod_algo_interp_usecase_params_t* usecase);

// Always all zero: the module needs no fast memory.
ZOX_API void zod_algo_interp_get_vtcm_req(zod_vtcm_params* out, const zod_algo_interp_usecase_params_t* usecase,
                                          const zod_vtcm_info* info);

// The module uses `scratch` until it is configured again. A refused use case or buffer leaves the former configuration.
ZOX_API int32_t zod_algo_interp_config(zod_algo_interp_t* handle, const zod_algo_interp_usecase_params_t* usecase,
                                       const zod_buf_desc_t* scratch);

// With more than one thread, the resources' thread group must have at least three.
ZOX_API int32_t zod_algo_interp_process(zod_algo_interp_t* handle, const zod_algo_resource_desc_t* resources,
                                        const zod_algo_interp_in_params_t* in, const zod_algo_interp_out_params_t* out);

ZOX_API void zod_algo_interp_destroy(zod_algo_interp_t* handle);
