// The records that the driver, the engines and the algorithm's modules hand to each other.
//
// Each is laid over a buffer that somebody else owns: ask the size for a descriptor, get that many
// bytes (at any address), call the initialiser. No record owns memory, so the destroy functions
// have nothing to free. Initialisers return ZOX_OK, ZOX_FAILED, ZOX_NULL_ARG or, for frames,
// ZOX_UNSUPPORTED_FORMAT; size queries return 0 for a null or impossible descriptor.
#pragma once

#include <cstdint>

#include "zod_mv.h"
#include "zox/types.h"

struct image_fmt_desc_t;
struct image_t;
struct zod_vtcm_ctx;
namespace zod::utils {
class ZodThreadGroup;
}
using zod_thread_group_t = zod::utils::ZodThreadGroup;

// ---- Scratch and resources ----

// What a buffer must be like.
struct zod_buf_prop_t {
  uint32_t size;
  uint32_t alignment;
  uint32_t needs_fd;
};

struct zod_buf_desc_t {
  int32_t fd;  // -1: none
  uintptr_t address;
  uint32_t size;
  uint32_t offset;
};

// What a module may use during one call.
struct zod_algo_resource_desc_t {
  zod_thread_group_t* thread_group;
  zod_vtcm_ctx* vtcm;
};

// ---- Frames ----

// 8-bit 4:2:0 with interleaved chroma in either order. Format 1 is accepted and laid out the same.
constexpr uint32_t kAlgoImgFormat420 = 0;

struct zod_algo_img_desc_t {
  uint32_t format;
  FrameBufDim dim;
};

struct zod_algo_img_t {
  zod_algo_img_desc_t desc;
  FrameBuf frame;
  uintptr_t buf_address;  // as given; the frame starts at the next multiple of 128
  uint32_t buf_size;
};

// `stride` 0 means the width rounded up to 128, `scanlines` 0 the height rounded up to 32.
ZOX_API int32_t zod_algo_get_img_desc(uint32_t format, uint32_t width, uint32_t height, uint32_t stride,
                                      uint32_t scanlines, zod_algo_img_desc_t* out);
// For NV12 and NV21.
ZOX_API int32_t zod_algo_get_img_desc_from_ext_img_fmt_desc(const image_fmt_desc_t* fmt_desc, zod_algo_img_desc_t* out);

ZOX_API uint32_t zod_algo_img_desc_get_size(const zod_algo_img_desc_t* desc);
ZOX_API int32_t zod_algo_img_init(zod_algo_img_t* img, const zod_algo_img_desc_t* desc, void* buffer, uint32_t size);
// A frame over the image's own pixels, whose address must be a multiple of 128.
ZOX_API int32_t zod_algo_img_init_from_ext_img(zod_algo_img_t* img, const image_t* image);
ZOX_API void zod_algo_img_destroy(zod_algo_img_t* img);

// ---- Per-block fields ----
//
//   zod_algo_...  | elements                           | levels
//   mv            | mv_t_ or mv16_t_, by the format    | 1
//   mv_set        | the same                           | 3
//   mv_info       | 16-bit words in both formats       | 1
//   mv_info_set   | the same                           | 3

constexpr uint32_t kMvFormat8 = 0;      // mv_t_; also the maps of byte pairs
constexpr uint32_t kMvFormat16 = 1;     // mv16_t_
constexpr uint32_t kInfoFormat = 0;     // `info` of the post-processing output
constexpr uint32_t kInfoFormatAux = 1;  // its `info2`

struct zod_algo_mv_desc_t {
  uint32_t format;
  uint32_t width;  // in 8x8 blocks
  uint32_t height;
};

constexpr bool operator==(const zod_algo_mv_desc_t& a, const zod_algo_mv_desc_t& b) {
  return a.format == b.format && a.width == b.width && a.height == b.height;
}
constexpr bool operator!=(const zod_algo_mv_desc_t& a, const zod_algo_mv_desc_t& b) { return !(a == b); }

struct zod_algo_mv_t {
  MvArrSetDesc_s arrays;
  zod_algo_mv_desc_t desc;
  uintptr_t buf_address;  // as given; the arrays start at the next multiple of 256
  uint32_t buf_size;
};

ZOX_API uint32_t zod_algo_mv_desc_get_size(const zod_algo_mv_desc_t* desc);
ZOX_API int32_t zod_algo_mv_init(zod_algo_mv_t* field, const zod_algo_mv_desc_t* desc, void* buffer, uint32_t size);
ZOX_API void zod_algo_mv_destroy(zod_algo_mv_t* field);

ZOX_API uint32_t zod_algo_mv_set_desc_get_size(const zod_algo_mv_desc_t* desc);
ZOX_API int32_t zod_algo_mv_set_init(zod_algo_mv_t* field, const zod_algo_mv_desc_t* desc, void* buffer, uint32_t size);
ZOX_API void zod_algo_mv_set_destroy(zod_algo_mv_t* field);

ZOX_API uint32_t zod_algo_mv_info_desc_get_size(const zod_algo_mv_desc_t* desc);
ZOX_API int32_t zod_algo_mv_info_init(zod_algo_mv_t* field, const zod_algo_mv_desc_t* desc, void* buffer,
                                      uint32_t size);
ZOX_API void zod_algo_mv_info_destroy(zod_algo_mv_t* field);

ZOX_API uint32_t zod_algo_mv_info_set_desc_get_size(const zod_algo_mv_desc_t* desc);
ZOX_API int32_t zod_algo_mv_info_set_init(zod_algo_mv_t* field, const zod_algo_mv_desc_t* desc, void* buffer,
                                          uint32_t size);
ZOX_API void zod_algo_mv_info_set_destroy(zod_algo_mv_t* field);

// Which motion metadata comes with a pair. The vectors of a missing direction are the negated other ones.
constexpr uint32_t kMvDirectionBoth = 0;
constexpr uint32_t kMvDirectionForward = 1;
constexpr uint32_t kMvDirectionBackward = 2;

// The vectors of both directions, in a buffer of twice the size of one field (or set).
struct zod_algo_mv_bidir_t {
  zod_algo_mv_t backward;  // where each block of the next frame was; second half of the buffer
  zod_algo_mv_t forward;   // where each block of the previous frame goes; first half
  uintptr_t buf_address;
};

ZOX_API int32_t zod_algo_mv_bidir_init(zod_algo_mv_bidir_t* pair, const zod_algo_mv_desc_t* desc, void* buffer,
                                       uint32_t size);
ZOX_API void zod_algo_mv_bidir_destroy(zod_algo_mv_bidir_t* pair);

ZOX_API int32_t zod_algo_mv_bidir_set_init(zod_algo_mv_bidir_t* pair, const zod_algo_mv_desc_t* desc, void* buffer,
                                           uint32_t size);
ZOX_API void zod_algo_mv_bidir_set_destroy(zod_algo_mv_bidir_t* pair);

// ---- What post-processing knows about a frame pair ----

// The part that travels on with every output of the pair.
struct zod_algo_pair_meta_t {
  uint32_t valid;                      // 1 after a successful run
  black_border_coords_t bb_box;        // the picture inside its black borders, in pixels
  black_border_coords_t bb_outer_box;  // the same with a margin
  black_border_coords_t bb_blk_box;    // bb_box in 8x8 blocks
  uint32_t grad_filter_mode;
};

struct zod_algo_mv_post_proc_out_desc_t {
  zod_algo_mv_desc_t mv;
  zod_algo_mv_desc_t info;
  zod_algo_mv_desc_t info2;
};

struct zod_algo_mv_post_proc_out_t {
  zod_algo_mv_bidir_t mv;  // all three are sets
  zod_algo_mv_t info;
  zod_algo_mv_t info2;
  uint32_t gfb_factor;  // global fallback, 0 (none) to 64 (full)
  int32_t lfb_large_motion;
  int32_t lfb_edge_count;
  int32_t lfb_mean_bwd_x;
  int32_t lfb_mean_bwd_y;
  int32_t lfb_mean_fwd_x;
  int32_t lfb_mean_fwd_y;
  uint32_t skip;  // 1: the pair is not to be interpolated, its outputs repeat a frame
  zod_algo_pair_meta_t meta;
};

// The buffer is as large as its four sets together: `mv` twice, `info` and `info2`.
ZOX_API int32_t zod_algo_mv_post_proc_out_init(zod_algo_mv_post_proc_out_t* out,
                                               const zod_algo_mv_post_proc_out_desc_t* desc, void* buffer,
                                               uint32_t size);
ZOX_API void zod_algo_mv_post_proc_out_destroy(zod_algo_mv_post_proc_out_t* out);

// ---- The motion at the moment of one output frame ----

struct zod_algo_mv_interp_out_desc_t {
  zod_algo_mv_desc_t mv;
  zod_algo_mv_desc_t blend_map;
  zod_algo_mv_desc_t fb_map;
};

struct zod_algo_mv_interp_out_t {
  uint32_t left_equiv;      // non-zero: the output equals the previous frame
  uint32_t right_equiv;     // non-zero: it equals the next frame
  zod_algo_mv_bidir_t mv;   // single-level fields
  zod_algo_mv_t blend_map;  // a set; two byte weights per block, 64 = all
  zod_algo_mv_t fb_map;     // a set of the same shape with the fallback factors
  zod_algo_pair_meta_t meta;
  int32_t interp_pos;      // the phase that was used, 0 (previous frame) to 256 (next frame)
  int32_t interp_pos_lfb;  // the phase of blocks that fell back locally
  int32_t interp_idx;      // 0 for the first output of the pair
};

// The buffer is as large as its parts together: two fields of `mv`, and a set for each map.
ZOX_API int32_t zod_algo_mv_interp_out_init(zod_algo_mv_interp_out_t* out, const zod_algo_mv_interp_out_desc_t* desc,
                                            void* buffer, uint32_t size);
ZOX_API void zod_algo_mv_interp_out_destroy(zod_algo_mv_interp_out_t* out);
