// The algorithm part of a session: the arithmetic of one frame, on linear images whose planes and strides are aligned
// to a vector. algo_context.cpp holds its life cycle and its memory, algo_frame.cpp a frame's steps.
//
//   init;  prepare;  open;  process or pad_and_process ...;  close;  unprepare;  destroy
//
// Queries, limits, the scratch size and the controls work in every state. A query returns 1 or 0.
#pragma once

#include <cstdint>

#include "super_res.h"
#include "super_res/nn_stage.h"
#include "super_res/post_proc.h"
#include "super_res/state.h"
#include "zox/image.h"
#include "zox/image_tensor.h"
#include "zox/plane_kernels.h"
#include "zox/thread_group.h"

// The longest row that the U and V planes hold, and so the largest luma stride of an 8-bit input that is scaled.
constexpr uint32_t kSuperResMaxInStride = 2432;

// Whether an image has the format and the size of a frame of the use case.
inline bool IsImageOf(const image_fmt_desc_t& image, const super_res_frame_desc_t& frame) {
  return image.width == frame.width && image.height == frame.height && image.fmt == frame.fmt;
}

// The session's open parameters, with linear formats.
struct super_res_algo_open_params_t {
  bool Scales() const { return in.width != out.width || in.height != out.height; }

  uint32_t active_en;
  super_res_frame_desc_t active;
  super_res_frame_desc_t in;
  super_res_frame_desc_t out;
};

// The workers and all buffers exist while a use case that scales is open; they lie in its scratch.
struct super_res_algo_ctx_t {
  super_res_state_t state;
  super_res_algo_open_params_t open_params;
  super_res_limits_t in_limits;
  super_res_limits_t out_limits;
  image_plane_scratch_info_t upscale_scratch;
  zox_thread_group_t thread_group;  // a worker for each vector context
  super_res_nn_ctx_t nn;
  image_plane_desc_t uv444_plane_desc;  // of U, V and the luma that is packed with them, whose stride it takes
  uint8_t* uv444_planes[2];             // U, V at the size of the input
  uint32_t uv444_max_stride;
  image_t input_downshifted;  // the 8-bit copy of a 10-bit input
  image_tensor_t nn_in_tensor;
  image_tensor_tile_t nn_in_tile;
  image_tensor_t nn_out_tensor;
  image_tensor_tile_t nn_out_tile;
  image_t y_up_bilinear;
  image_plane_scratch_info_t post_proc_scratch;
  super_res_post_proc_ctrls_t post_proc_ctrls;
};

ZOX_API int32_t super_res_algo_init(super_res_algo_ctx_t* ctx);
// From any state.
ZOX_API void super_res_algo_destroy(super_res_algo_ctx_t* ctx);
// These load and unload the networks.
ZOX_API int32_t super_res_algo_prepare(super_res_algo_ctx_t* ctx);
ZOX_API int32_t super_res_algo_unprepare(super_res_algo_ctx_t* ctx);

// NV12, NV21 and P010. The limits of any other format are nullified.
ZOX_API uint32_t super_res_algo_query_in_fmt_supported(const super_res_algo_ctx_t* ctx, image_fmt_t fmt);
ZOX_API uint32_t super_res_algo_query_out_fmt_supported(const super_res_algo_ctx_t* ctx, image_fmt_t fmt);
ZOX_API void super_res_algo_get_in_limits(const super_res_algo_ctx_t* ctx, image_fmt_t fmt, super_res_limits_t* limits);
ZOX_API void super_res_algo_get_out_limits(const super_res_algo_ctx_t* ctx, image_fmt_t fmt,
                                           super_res_limits_t* limits);
ZOX_API void super_res_algo_get_worst_case_in_limits(const super_res_algo_ctx_t* ctx, super_res_limits_t* limits);
ZOX_API void super_res_algo_get_worst_case_out_limits(const super_res_algo_ctx_t* ctx, super_res_limits_t* limits);
// Enough for every use case.
ZOX_API int32_t super_res_algo_get_scratch_size(const super_res_algo_ctx_t* ctx, uint32_t* size);
ZOX_API uint32_t super_res_algo_query_open_params_supported(const super_res_algo_ctx_t* ctx,
                                                            const super_res_algo_open_params_t* params);

// The quality is the network stage's, the others are post-processing's.
ZOX_API int32_t super_res_algo_get_default_ctrls(const super_res_algo_ctx_t* ctx, super_res_ctrls_t* ctrls);
ZOX_API int32_t super_res_algo_ctrls_get_limits(const super_res_algo_ctx_t* ctx, super_res_ctrls_limits_t* limits);
ZOX_API int32_t super_res_algo_get_ctrls(const super_res_algo_ctx_t* ctx, super_res_ctrls_t* ctrls);
ZOX_API int32_t super_res_algo_set_ctrls(super_res_algo_ctx_t* ctx, const super_res_ctrls_t* ctrls);

// Of `scratch`, the address and the size are read; a use case that keeps the size needs none.
ZOX_API int32_t super_res_algo_open(super_res_algo_ctx_t* ctx, const super_res_algo_open_params_t* params,
                                    const buf_desc_t* scratch);
ZOX_API int32_t super_res_algo_close(super_res_algo_ctx_t* ctx);
// Releases what open acquired for a use case that scales, and leaves the state alone.
ZOX_API void super_res_algo_close_main(super_res_algo_ctx_t* ctx);

// `frame_index` is not read. After a failure the output is partly written.
ZOX_API int32_t super_res_algo_process(super_res_algo_ctx_t* ctx, uint32_t frame_index, const image_t* in,
                                       image_t* out);
ZOX_API int32_t super_res_algo_pad_and_process(super_res_algo_ctx_t* ctx, uint32_t frame_index, image_t* in,
                                               image_t* out);
// Both images are those of the open use case, and their first planes are aligned.
ZOX_API int32_t super_res_algo_check_process_params(const super_res_algo_ctx_t* ctx, const image_t* in,
                                                    const image_t* out);
// Repeats the last column and row of the active region up to the input's size.
ZOX_API int32_t super_res_algo_pad_input_image(super_res_algo_ctx_t* ctx, image_t* in);
