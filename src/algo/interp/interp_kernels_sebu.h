// The steps of the vector route in the shapes of 128-byte vectors. Like those of interp_kernels.h they are thin forms
// over the one arithmetic, and frames are not drawn through them. None reports anything. Their buffers:
//
// | Buffer     | Holds                                        | Layout                                          |
// |------------|----------------------------------------------|-------------------------------------------------|
// | group      | 16 blocks; block column c takes slot c % 16  | slots of 64 (chroma 32) bytes; once transposed, |
// |            |                                              | 8 (4) lines of 128 bytes                        |
// | candidates | the nine chroma windows of a group's blocks  | nine chroma groups, 512 bytes apart             |
// | chunk      | the weights of up to 128 blocks of one row   | 8 lines, 1024 bytes apart                       |
// | slots      | the predictions of block rows r and r + 1    | 16 (8) lines of 8 bytes for each block column   |
// | strip      | whole lines                                  | 2048 bytes apart                                |
#pragma once

#include <array>
#include <cstdint>

#include "zod_mc_config.h"
#include "zod_mv.h"
#include "zox/types.h"

// The chroma predictions of a group from its candidates, which lie `candidate_step` bytes apart.
ZOX_API void SEBU_unidir_blend9(const uint8_t* candidates, const uint8_t* blend_table, int candidate_step,
                                uint8_t* group);

// From slots to lines, in place.
ZOX_API void SEBU_transpose_to_128x8b(uint8_t* luma_group);
ZOX_API void SEBU_transpose_to_128x4b(uint8_t* chroma_group);

// Draws the group that holds block (r, c) from transposed groups: all 128 bytes of each line, or its first 8 blocks.
using GroupBlend = void(const uint8_t* weights, const uint8_t* factors, const uint8_t* next_group,
                        const uint8_t* prev_group, int r, int c, int stride, int weight_pitch, int t_lfb,
                        const uint8_t* prev, const uint8_t* next, uint8_t* out);
ZOX_API GroupBlend SEBU_bidir_blend_Y;
ZOX_API GroupBlend SEBU_bidir_blend_UV;
ZOX_API GroupBlend SEBU_bidir_blend_first8_Y;
ZOX_API GroupBlend SEBU_bidir_blend_first8_UV;

namespace ZODInterp {

// The candidates' weights as the kernels take them.
extern ZOX_CXX_API const std::array<uint8_t, 576> kLumaWeightsByCandidate;  // nine blocks of 8x8
// Those of candidates 0, 1 and 3, times 4, for four blocks each.
extern ZOX_CXX_API const std::array<uint8_t, 384> kChromaBlendTable;
// What one vector weighs in the 3x3 blocks that use it: rows of 32 bytes, the block row below it first.
extern ZOX_CXX_API const std::array<uint8_t, 768> kLumaWindowTable;
extern ZOX_CXX_API const std::array<uint8_t, 384> kChromaWindowTable;

// ---- Prediction of one block ----

// The nine candidates in whole and in 1/256 pixels. The unnamed arguments, the frame's size, are not read.
ZOX_CXX_API void SEBU_get_mv_9candidates(const MvArrDesc_s* backward, const MvArrDesc_s* forward, int r, int c,
                                         int rows, int cols, int, int, int backward_scale, int forward_scale,
                                         mv_t_* backward_whole, mv_t_* forward_whole, mv16_t_* backward_scaled,
                                         mv16_t_* forward_scaled);
ZOX_CXX_API void SEBU_get_mv_9candidates_bw(const MvArrDesc_s* field, int r, int c, int rows, int cols, int, int,
                                            int scale, mv_t_* whole, mv16_t_* scaled);
ZOX_CXX_API void SEBU_get_mv_9candidates_fw(const MvArrDesc_s* field, int r, int c, int rows, int cols, int, int,
                                            int scale, mv_t_* whole, mv16_t_* scaled);

ZOX_CXX_API void SEBU_unidir_blend_y(const uint8_t* luma, int stride, int width, int height, const mv16_t_* scaled,
                                     int r, int c, const uint8_t* weights_by_candidate, uint8_t* group);
// `width` and `height`, of the frame, keep the reads inside the plane.
ZOX_CXX_API void SEBU_unidir_get_UV8x4blocks_prefetch(const uint8_t* chroma, int stride, const mv_t_* whole, int r,
                                                      int c, uint8_t* candidates, int width, int height);

// ---- Prediction of block rows r and r + 1, from column `first_col` (2 or more) on, into slots ----

enum edge_type_y_t { EDGE_TOP = 0, EDGE_BOTTOM = 1, EDGE_NONE = 2 };  // see EdgeRule

// The three work areas are not needed.
template <edge_type_y_t kEdge>
ZOX_CXX_API void SEBU_process_line_y_main(const uint8_t* luma, int stride, int height, int width, int r, int first_col,
                                          int cols, const MvArrDesc_s* field, int scale, const uint8_t* window_table,
                                          uint8_t* slots, uint32_t*, uint32_t*, uint16_t*);
template <edge_type_y_t kEdge>
ZOX_CXX_API void SEBU_process_line_uv_main(const uint8_t* chroma, int stride, int height, int width, int r,
                                           int first_col, int cols, const MvArrDesc_s* field, int scale,
                                           const uint8_t* window_table, uint8_t* slots);

// From slots to a strip. Here and below, `cols` is rounded up to whole groups.
ZOX_CXX_API void SEBU_transpose_line_y(int cols, const uint8_t* slots, uint8_t* strip);
ZOX_CXX_API void SEBU_transpose_line_uv(int cols, const uint8_t* slots, uint8_t* strip);

// ---- Weights ----

// `count` blocks from column `first_col` on: `part` 0 is all their groups, 1 the first half of them, 2 the rest.
// The weight of next is 1 where both weights are 0.
ZOX_CXX_API void SEBU_compute_weights_bw(const MvArrDesc_s* blend_map, int r, int first_col, int count, uint8_t* chunk,
                                         int part);
ZOX_CXX_API void SEBU_compute_lf_weights(const MvArrDesc_s* fb_map, int r, int first_col, int count, uint8_t* chunk,
                                         int part);

// All 256 columns. A missing neighbour above or to the left is the nearest block, not the block itself.
ZOX_CXX_API void SEBU_compute_lf_weights_line(const MvArrDesc_s* fb_map, int r, uint8_t* strip);

// GradientLine from `first_x` on, over the vectors from the one that holds it to the one that holds the last pixel.
ZOX_CXX_API void SEBU_compute_grad_line(const uint8_t* src, int src_pitch, uint8_t* dst, int dst_pitch, int first_x,
                                        int width, int lines);

// The weights of next after the correction by the gradients.
ZOX_CXX_API void SEBU_compute_weights_line_bw(const MvArrDesc_s* blend_map, int r, int cols,
                                              const uint8_t* next_gradients, const uint8_t* prev_gradients,
                                              const small_object_controls_t* settings, uint8_t* strip);

// ---- Drawing block rows r and r + 1 from strips, but for their first two blocks ----

// There is one instance of each: _Y<true, true> and _UV<true, false>.
template <bool, bool>
ZOX_CXX_API void SEBU_bidir_blend_line_Y(const uint8_t* weights, const uint8_t* factors, const uint8_t* next_strip,
                                         const uint8_t* prev_strip, int cols, int r, int stride, int t_lfb,
                                         const uint8_t* prev, const uint8_t* next, uint8_t* out);
template <bool, bool>
ZOX_CXX_API void SEBU_bidir_blend_line_UV(const uint8_t* weights, const uint8_t* factors, const uint8_t* next_strip,
                                          const uint8_t* prev_strip, int cols, int r, int stride, int t_lfb,
                                          const uint8_t* prev, const uint8_t* next, uint8_t* out);

}  // namespace ZODInterp
