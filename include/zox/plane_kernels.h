// Four operations on picture planes: fill the margins around one, interleave several, enlarge, cut bits off.
//
// An operation returns 0, or 1 and then has written no output. It allocates nothing, keeps no state and touches no
// byte beside the rows that it is given. Descriptors count whole bytes per element (`bpp_denom` 1); their scanlines are
// not read. A `_ref` form checks as its namesake does and gives the same bytes, always on the caller's thread.
// Queries answer 1 or 0. A size that does not fit 32 bits is given as UINT32_MAX.
#pragma once

#include <cstdint>

#include "zox/image_fmt.h"
#include "zox/image_tensor.h"
#include "zox/thread_group.h"
#include "zox/types.h"

// The threads that an operation may use and waits for; NULL: the caller's own. The group must have workers and be idle,
// also for a picture so small that the caller's thread does the work.
struct image_plane_thread_info_t {
  zox_thread_group_t* thread_group;
  uint32_t num_threads;  // at least 1
};

// Always optional. Scratch that is given must have the size that the operation's size function names.
using image_plane_scratch_info_t = image_tensor_buf_t;

// ---- Edge fill: margin rows repeat the nearest row, side margins the nearest unit of their row.
//
// | Form       | Fills                                                                       |
// |------------|-----------------------------------------------------------------------------|
// | apply      | the margins asked for; the caller vouches for the memory                    |
// | apply_safe | as much of them as lies in an outer plane of the same stride and elements   |
//
// `flag` is not read.

enum image_plane_edge_condition_t : uint8_t { IMAGE_PLANE_EDGE_CLAMP = 0 };

struct image_plane_edge_config_t {
  image_plane_edge_condition_t condition;
  uint32_t top;  // rows
  uint32_t bottom;
  uint32_t left;  // elements
  uint32_t right;
  uint32_t unit_elems;  // elements that repeat together, such as the channels of a pixel; at most 4 bytes
};

// Where the inner plane starts in the outer one, in elements and rows.
struct image_plane_edge_origin_t {
  uint32_t x;
  uint32_t y;
};

ZOX_API uint32_t image_plane_edge_query_bpp_supported(const image_plane_edge_config_t* config, uint32_t bpp);
ZOX_API uint32_t image_plane_edge_query_res_supported(const image_plane_edge_config_t* config, uint32_t width,
                                                      uint32_t height);
ZOX_API uint32_t image_plane_edge_get_scratch_size();
ZOX_API int32_t image_plane_edge_apply(const image_plane_desc_t* desc, uint8_t* ptr,
                                       const image_plane_edge_config_t* config, uint32_t flag,
                                       const image_plane_thread_info_t* thread_info);
ZOX_API int32_t image_plane_edge_apply_ref(const image_plane_desc_t* desc, uint8_t* ptr,
                                           const image_plane_edge_config_t* config, uint32_t flag,
                                           const image_plane_thread_info_t* thread_info);
ZOX_API int32_t image_plane_edge_apply_safe(const image_plane_desc_t* inner_desc, uint8_t* inner_ptr,
                                            const image_plane_desc_t* outer_desc, uint8_t* outer_ptr,
                                            const image_plane_edge_config_t* config,
                                            const image_plane_edge_origin_t* origin, uint32_t flag,
                                            const image_plane_thread_info_t* thread_info);
ZOX_API int32_t image_plane_edge_apply_safe_ref(const image_plane_desc_t* inner_desc, uint8_t* inner_ptr,
                                                const image_plane_desc_t* outer_desc, uint8_t* outer_ptr,
                                                const image_plane_edge_config_t* config,
                                                const image_plane_edge_origin_t* origin, uint32_t flag,
                                                const image_plane_thread_info_t* thread_info);

// ---- Packing: out[row][i * num_planes + k] = plane k [row][i].
//
// | Argument   | Takes                                                                                  |
// |------------|----------------------------------------------------------------------------------------|
// | in_desc    | all input planes: elements of 1 or 2 bytes, to which pointers and stride are aligned   |
// | in_ptrs    | 1, 2, 3, 4, 8, 16 or 32 planes; the last ones may be NULL and count as zeros           |
// | out_desc   | the same height and num_planes times the byte width                                    |
// | scratch    | aligned to 128 bytes; it is cleared, also by a call that is then refused               |

ZOX_API uint32_t image_plane_pack_query_num_planes_supported(uint32_t num_planes);
ZOX_API uint32_t image_plane_pack_query_bpp_in_supported(uint32_t bpp);
ZOX_API uint32_t image_plane_pack_get_scratch_size(uint32_t width, uint32_t bpp);
ZOX_API int32_t image_plane_pack(const image_plane_desc_t* in_desc, const void* const* in_ptrs, uint32_t num_planes,
                                 const image_plane_desc_t* out_desc, void* out_ptr,
                                 const image_plane_scratch_info_t* scratch_info,
                                 const image_plane_thread_info_t* thread_info);
ZOX_API int32_t image_plane_pack_ref(const image_plane_desc_t* in_desc, const void* const* in_ptrs, uint32_t num_planes,
                                     const image_plane_desc_t* out_desc, void* out_ptr,
                                     const image_plane_scratch_info_t* scratch_info,
                                     const image_plane_thread_info_t* thread_info);

// ---- Bilinear upscale, on at most three threads. The sizes say by how much:
//
// | Factor | Bits  | Input       | Weighted sum to sample  |
// |--------|-------|-------------|-------------------------|
// | 2      | 8, 10 | any size    | / 4, cut                |
// | 3      | 8, 10 | any size    | x 114 / 1024, cut       |
// | 3/2    | 8     | even sides  | x 114 / 1024, cut       |
//
// Output pixel 0 is input pixel 0, and the last column and row repeat. The networks of super resolution are trained on
// exactly this picture. Planes and strides are aligned to 128 bytes.

// An element of the descriptor that goes with it is one pixel of one plane.
struct image_plane_upscale_pix_layout_t {
  uint8_t* planes[4];
  uint32_t num_planes;          // 1, or one for each component
  uint32_t bitwidth;            // 8, or 10 in the upper bits of 16
  uint32_t components_per_pix;  // 1 for luma, 2 for chroma
};

// The height and the second factor do not count. 0 for a denominator of 0.
ZOX_API uint32_t image_plane_upscale_bilinear_get_scratch_size(uint32_t in_width, uint32_t in_height, uint32_t num,
                                                               uint32_t denom, uint32_t second_num,
                                                               uint32_t second_denom, uint32_t components_per_pix,
                                                               uint32_t num_threads);
// Rounds down, so it admits odd sides at 3/2, which the upscale refuses.
ZOX_API uint32_t image_plane_upscale_bilinear_query_in_out_res_supported(uint32_t in_width, uint32_t in_height,
                                                                         uint32_t out_width, uint32_t out_height);
ZOX_API uint32_t image_plane_upscale_bilinear_get_max_components_per_pix();
ZOX_API int32_t image_plane_upscale_bilinear(const image_plane_desc_t* in_desc,
                                             const image_plane_upscale_pix_layout_t* in_layout,
                                             const image_plane_desc_t* out_desc,
                                             const image_plane_upscale_pix_layout_t* out_layout,
                                             const image_plane_scratch_info_t* scratch_info,
                                             const image_plane_thread_info_t* thread_info);
ZOX_API int32_t image_plane_upscale_bilinear_ref(const image_plane_desc_t* in_desc,
                                                 const image_plane_upscale_pix_layout_t* in_layout,
                                                 const image_plane_desc_t* out_desc,
                                                 const image_plane_upscale_pix_layout_t* out_layout,
                                                 const image_plane_scratch_info_t* scratch_info,
                                                 const image_plane_thread_info_t* thread_info);
// One input into two outputs, such as interleaved and planar chroma. Only the `_ref` form takes 10 bits into two
// outputs of the same size.
ZOX_API int32_t image_plane_upscale_bilinear_dual(
    const image_plane_desc_t* in_desc, const image_plane_upscale_pix_layout_t* in_layout,
    const image_plane_desc_t* a_desc, const image_plane_upscale_pix_layout_t* a_layout,
    const image_plane_desc_t* b_desc, const image_plane_upscale_pix_layout_t* b_layout,
    const image_plane_scratch_info_t* scratch_info, const image_plane_thread_info_t* thread_info);
ZOX_API int32_t image_plane_upscale_bilinear_dual_ref(
    const image_plane_desc_t* in_desc, const image_plane_upscale_pix_layout_t* in_layout,
    const image_plane_desc_t* a_desc, const image_plane_upscale_pix_layout_t* a_layout,
    const image_plane_desc_t* b_desc, const image_plane_upscale_pix_layout_t* b_layout,
    const image_plane_scratch_info_t* scratch_info, const image_plane_thread_info_t* thread_info);

// ---- Downshift of every sample v, by at most its own bits. Nothing rounds or saturates.
//
// | Bytes in, out       | Result                       |
// |---------------------|------------------------------|
// | 1, 1 or 2, 2        | v >> shift                   |
// | 2, 1                | the high byte of v >> shift  |
// | 2, 1, `lsb_aligned` | the low byte of v >> shift   |
//
// It refuses more threads than the group has workers. With one thread, or more than rows, it ignores the group.

ZOX_API uint32_t image_plane_downshift(const image_plane_desc_t* in_desc, const uint8_t* in,
                                       const image_plane_desc_t* out_desc, uint8_t* out, uint32_t shift,
                                       bool lsb_aligned, const image_plane_thread_info_t* thread_info);
ZOX_API uint32_t image_plane_downshift_ref(const image_plane_desc_t* in_desc, const uint8_t* in,
                                           const image_plane_desc_t* out_desc, uint8_t* out, uint32_t shift,
                                           bool lsb_aligned);
