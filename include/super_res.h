// Super resolution: a session that upscales one frame at a time with a neural network.
//
//   init;  get_scratch_req, set_scratch;  open;  frames, low power ...;  close;  unset_scratch;  term
//
// Every function returns 0 or a failure status, unless it says otherwise.
#pragma once

#include <cstdint>

#include "zox/image_fmt.h"
#include "zox/types.h"

struct buf_desc_t;
struct image_t;
struct super_res_ctx_impl;

constexpr uint32_t kSuperResNumScratch = 3;

struct super_res_frame_desc_t {
  image_fmt_t fmt;
  uint32_t width;
  uint32_t height;
};

struct super_res_open_params_t {
  uint32_t active_en;  // the input is padded: only `active`, at its top left, carries the picture
  super_res_frame_desc_t active;
  super_res_frame_desc_t in;
  super_res_frame_desc_t out;
  uint32_t shared_dma;  // join the process-wide BREL DMA session
};
static_assert(sizeof(super_res_open_params_t) == 44);

struct super_res_ctrls_t {
  uint32_t quality;  // of the input
  // What the network adds to a plain upscale is multiplied by the gain and held between the two limits.
  float residual_gain;
  float residual_clip_lower;
  float residual_clip_upper;
};

// The session lives in `memory`, or on the heap when that is null. `flags` is not read.
ZOX_API int32_t super_res_init(super_res_ctx_impl** session, uint32_t flags, void* memory);
// Refused while the session holds scratch.
ZOX_API int32_t super_res_term(super_res_ctx_impl* session);

// Returns kSuperResNumScratch.
ZOX_API uint32_t super_res_get_num_scratch_req(const super_res_ctx_impl* session);
ZOX_API int32_t super_res_get_scratch_req(const super_res_ctx_impl* session, uint32_t* sizes, uint32_t count);
// Also loads the networks.
ZOX_API int32_t super_res_set_scratch_from_buf_desc_arr(super_res_ctx_impl* session, const buf_desc_t* bufs,
                                                        uint32_t count);
ZOX_API int32_t super_res_unset_scratch(super_res_ctx_impl* session);

// The parameters that scale `in` to `out`. An input that is no multiple of the scale's granule is padded up to one,
// and the output grows with it.
ZOX_API int32_t super_res_get_aligned_open_params(const super_res_frame_desc_t* in, const super_res_frame_desc_t* out,
                                                  super_res_open_params_t* params);
ZOX_API int32_t super_res_open(super_res_ctx_impl* session, const super_res_open_params_t* params);
ZOX_API int32_t super_res_close(super_res_ctx_impl* session);

// The controls hold until they are set again.
ZOX_API int32_t super_res_set_ctrls(super_res_ctx_impl* session, const super_res_ctrls_t* ctrls);
// With `latency` 0, `out` is the upscaled `in` when the call returns.
ZOX_API int32_t super_res_process(super_res_ctx_impl* session, const image_t* in, image_t* out, uint32_t latency);

// Low power, while open.
ZOX_API int32_t super_res_enter_lpm(super_res_ctx_impl* session);
ZOX_API int32_t super_res_exit_lpm(super_res_ctx_impl* session);
