// Super resolution: a session that upscales one frame at a time by 2, 3 or 3/2, or copies it at the same size. The luma
// is a bilinear picture plus the detail that a neural network computes; the chroma is bilinear, and lies up and left of
// the luma by 1 output pixel at factor 2, 2 at 3 and 0.5 at 3/2.
//
//   init;  get_scratch_req, set_scratch;  open;  frames, low power ...;  close;  unset_scratch;  term
//
// Frames are NV12, NV21 or P010 (not at 3/2), the same on both sides, and each side is linear or compressed: BREL NV12,
// NV21, P010 or TP10. Where both are compressed, the format is the same; a compressed frame is refused below one tile
// of chroma. Queries and controls work at any time between init and term. One thread at a time calls into a session.
//
// Every function returns 0 or a status of zox/types.h, unless it says otherwise; a query returns 1 or 0.
// Init and process can also return the neural runtime's own result.
#pragma once

#include <cstdint>

#include "zox/image_fmt.h"
#include "zox/types.h"

struct buf_desc_t;
struct buf_desc_grp_t;
struct image_t;
struct super_res_ctx_impl;

constexpr uint32_t kSuperResNumScratch = 3;

// Which images are accepted. An alignment of 0 accepts none.
struct super_res_limits_t {
  uint32_t min_width;
  uint32_t min_height;
  uint32_t max_width;
  uint32_t max_height;
  uint32_t width_alignment;
  uint32_t height_alignment;
  uint32_t addr_alignment;    // of the first plane; a power of two
  uint32_t stride_alignment;  // of every plane
};
static_assert(sizeof(super_res_limits_t) == 32);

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
  uint32_t quality;  // of the input; 0 to 2 give the same picture, 3 smooths it
  // What the network adds to a plain upscale is multiplied by the gain and held between the two limits.
  float residual_gain;
  float residual_clip_lower;  // 1.0 is the whole range of a sample
  float residual_clip_upper;
};
static_assert(sizeof(super_res_ctrls_t) == 16);

struct super_res_ctrls_limits_t {
  uint32_t quality_min;
  uint32_t quality_max;
  float residual_gain_min;
  float residual_gain_max;
  float residual_clip_min;  // of both clip controls
  float residual_clip_max;
};
static_assert(sizeof(super_res_ctrls_limits_t) == 24);

// The whole frame is processed either way.
struct super_res_roi_split_t {
  uint32_t roi_en;
  const void* params;  // never read, but not null with `roi_en`
};

// ---- The session ----

// Returns the bytes of a session.
ZOX_API uint32_t super_res_get_ctx_size();
// The session lives in `memory`, aligned as by malloc, or on the heap when that is null. `flags` is not read.
// Opens the neural runtime.
ZOX_API int32_t super_res_init(super_res_ctx_impl** session, uint32_t flags, void* memory);
// Refused while the session holds scratch.
ZOX_API int32_t super_res_term(super_res_ctx_impl* session);

// ---- Queries and controls ----

// A format that is not supported gets limits that no image meets.
ZOX_API void super_res_get_in_limits(const super_res_ctx_impl* session, image_fmt_t fmt, super_res_limits_t* limits);
ZOX_API void super_res_get_out_limits(const super_res_ctx_impl* session, image_fmt_t fmt, super_res_limits_t* limits);
ZOX_API uint32_t super_res_query_in_fmt_supported(const super_res_ctx_impl* session, image_fmt_t fmt);
ZOX_API uint32_t super_res_query_out_fmt_supported(const super_res_ctx_impl* session, image_fmt_t fmt);
ZOX_API uint32_t super_res_query_brel_supported();
// A use case that scales needs a network, and those are loaded with the scratch.
ZOX_API uint32_t super_res_query_open_params_supported(const super_res_ctx_impl* session,
                                                       const super_res_open_params_t* params);

ZOX_API int32_t super_res_get_default_ctrls(const super_res_ctx_impl* session, super_res_ctrls_t* ctrls);
ZOX_API int32_t super_res_ctrls_get_limits(const super_res_ctx_impl* session, super_res_ctrls_limits_t* limits);
ZOX_API int32_t super_res_get_ctrls(const super_res_ctx_impl* session, super_res_ctrls_t* ctrls);
// The controls hold until they are set again. A valid quality is taken even when the others are refused.
ZOX_API int32_t super_res_set_ctrls(super_res_ctx_impl* session, const super_res_ctrls_t* ctrls);

// ---- Scratch: sized for the largest use case; a smaller one touches only what it needs ----

// Returns kSuperResNumScratch.
ZOX_API uint32_t super_res_get_num_scratch_req(const super_res_ctx_impl* session);
ZOX_API int32_t super_res_get_scratch_req(const super_res_ctx_impl* session, uint32_t* sizes, uint32_t count);
// Each buffer is used from its offset on. In the third buffer, address plus offset must be a multiple of 4096, or
// compressed use cases do not open. Both also load the networks.
ZOX_API int32_t super_res_set_scratch_from_buf_desc_arr(super_res_ctx_impl* session, const buf_desc_t* bufs,
                                                        uint32_t count);
ZOX_API int32_t super_res_set_scratch_from_buf_desc_grp(super_res_ctx_impl* session, const buf_desc_grp_t* group,
                                                        uint32_t first);
ZOX_API int32_t super_res_unset_scratch(super_res_ctx_impl* session);

// ---- A use case ----

// The parameters that scale `in` to `out`. An input that is no multiple of the scale's granule is padded up to one,
// and the output grows with it; what it gains is cleared to 0, for the caller to crop. Clear `params` first:
// `shared_dma` is never written, and `active` only with padding.
ZOX_API int32_t super_res_get_aligned_open_params(const super_res_frame_desc_t* in, const super_res_frame_desc_t* out,
                                                  super_res_open_params_t* params);
// Widths and heights are even, as those of every 4:2:0 image; an odd one passes the query, and fails here with 1.
ZOX_API int32_t super_res_open(super_res_ctx_impl* session, const super_res_open_params_t* params);
ZOX_API int32_t super_res_close(super_res_ctx_impl* session);

// With `latency` 0, `out` is the upscaled `in` when the call returns. With 1 it is the upscaled input of the call
// before, and may be null in the first call; a null `in` then fetches the last frame. A null `in` with no frame left
// ends the stream, and the next one may choose its latency anew. A call that failed can be repeated.
ZOX_API int32_t super_res_process(super_res_ctx_impl* session, const image_t* in, image_t* out, uint32_t latency);
ZOX_API int32_t super_res_process_roi_split(super_res_ctx_impl* session, const image_t* in, super_res_roi_split_t split,
                                            image_t* out, uint32_t latency);
// Ends the stream, and drops a frame that is still due.
ZOX_API void super_res_reset(super_res_ctx_impl* session);
// Decodes a frame with the engine of a use case that has a compressed side.
ZOX_API int32_t super_res_decode_image(super_res_ctx_impl* session, const image_t* brel, image_t* linear);

// Low power, while open. Frames are refused meanwhile.
ZOX_API int32_t super_res_enter_lpm(super_res_ctx_impl* session);
ZOX_API int32_t super_res_exit_lpm(super_res_ctx_impl* session);
