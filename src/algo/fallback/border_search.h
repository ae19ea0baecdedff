// Finds the picture inside the black borders of a pair's next frame. From each side, lines of blocks are passed while
// they are border (border_rules.h), and then some lines of pixels.
//
// Only whole blocks count, since those that the frame's edge cuts have no statistics. `frame_prev` is never read.
#pragma once

#include <cstdint>

#include "algo/fallback/border_rules.h"
#include "zox/types.h"

// The sequence state of the detection, which so far needs none.
struct black_border_ctx_t {
  uint32_t words[4];
};

// The box is in pixels; a frame that is all border gives one whose sides have crossed. The first needs a context, or
// `first`.
ZOX_API void black_border_detect_seq(black_border_coords_t* box, black_border_ctx_t* black_border_ctx, uint32_t first,
                                     const FrameBuf* frame_prev, const MvArrDesc_s* stats_prev_x1,
                                     const FrameBuf* frame_next, const MvArrDesc_s* stats_next_x1,
                                     const FrameBufDim* dims, const McConfig* settings);
ZOX_API void black_border_detect_frame(black_border_coords_t* box, black_border_ctx_t* black_border_ctx,
                                       const FrameBufDim* dims, const MvArrDesc_s* stats_prev_x1,
                                       const FrameBuf* frame_next, const MvArrDesc_s* stats_next_x1,
                                       const McConfig* settings);

// One search over the block lines from `start` up to `end`. With `dir` 1 it goes up from `start` and returns the
// picture's first pixel line; with -1 it comes down from `end` and returns its last.
ZOX_API int32_t black_border_detect_frame_row_border(const FrameBuf* frame_prev, const FrameBufDim* dims,
                                                     const MvArrDesc_s* stats_prev_x1, const FrameBuf* frame_next,
                                                     const MvArrDesc_s* stats_next_x1,
                                                     blk_border_decision_rule_t* blk_rule,
                                                     pix_border_decision_rule_t* pix_rule, int32_t start, int32_t end,
                                                     int32_t dir);
ZOX_API int32_t black_border_detect_frame_col_border(const FrameBuf* frame_prev, const FrameBufDim* dims,
                                                     const MvArrDesc_s* stats_prev_x1, const FrameBuf* frame_next,
                                                     const MvArrDesc_s* stats_next_x1,
                                                     blk_border_decision_rule_t* blk_rule,
                                                     pix_border_decision_rule_t* pix_rule, int32_t start, int32_t end,
                                                     int32_t dir);

// The same from one side to the middle.
ZOX_API int32_t black_border_detect_frame_top_border(const FrameBuf* frame_prev, const FrameBufDim* dims,
                                                     const MvArrDesc_s* stats_prev_x1, const FrameBuf* frame_next,
                                                     const MvArrDesc_s* stats_next_x1,
                                                     blk_border_decision_rule_t* blk_rule,
                                                     pix_border_decision_rule_t* pix_rule);
ZOX_API int32_t black_border_detect_frame_bot_border(const FrameBuf* frame_prev, const FrameBufDim* dims,
                                                     const MvArrDesc_s* stats_prev_x1, const FrameBuf* frame_next,
                                                     const MvArrDesc_s* stats_next_x1,
                                                     blk_border_decision_rule_t* blk_rule,
                                                     pix_border_decision_rule_t* pix_rule);
ZOX_API int32_t black_border_detect_frame_left_border(const FrameBuf* frame_prev, const FrameBufDim* dims,
                                                      const MvArrDesc_s* stats_prev_x1, const FrameBuf* frame_next,
                                                      const MvArrDesc_s* stats_next_x1,
                                                      blk_border_decision_rule_t* blk_rule,
                                                      pix_border_decision_rule_t* pix_rule);
ZOX_API int32_t black_border_detect_frame_right_border(const FrameBuf* frame_prev, const FrameBufDim* dims,
                                                       const MvArrDesc_s* stats_prev_x1, const FrameBuf* frame_next,
                                                       const MvArrDesc_s* stats_next_x1,
                                                       blk_border_decision_rule_t* blk_rule,
                                                       pix_border_decision_rule_t* pix_rule);

// ---- The vector forms, with the same results ----

// With neither a context nor `first`: a message, and a box of zeros.
ZOX_API void SEBU_black_border_detect_seq(black_border_coords_t* box, black_border_ctx_t* black_border_ctx,
                                          uint32_t first, const FrameBuf* frame_prev, const MvArrDesc_s* stats_prev_x1,
                                          const FrameBuf* frame_next, const MvArrDesc_s* stats_next_x1,
                                          const FrameBufDim* dims, const McConfig* settings);
ZOX_API void SEBU_black_border_detect_frame(black_border_coords_t* box, black_border_ctx_t* black_border_ctx,
                                            const FrameBufDim* dims, const MvArrDesc_s* stats_prev_x1,
                                            const FrameBuf* frame_next, const MvArrDesc_s* stats_next_x1,
                                            const McConfig* settings);
ZOX_API int32_t SEBU_black_border_detect_frame_row_border(const FrameBuf* frame_prev, const FrameBufDim* dims,
                                                          const MvArrDesc_s* stats_prev_x1, const FrameBuf* frame_next,
                                                          const MvArrDesc_s* stats_next_x1,
                                                          blk_border_decision_rule_t* blk_rule,
                                                          pix_border_decision_rule_t* pix_rule, int32_t start,
                                                          int32_t end, int32_t dir);
ZOX_API int32_t SEBU_black_border_detect_frame_top_border(const FrameBuf* frame_prev, const FrameBufDim* dims,
                                                          const MvArrDesc_s* stats_prev_x1, const FrameBuf* frame_next,
                                                          const MvArrDesc_s* stats_next_x1,
                                                          blk_border_decision_rule_t* blk_rule,
                                                          pix_border_decision_rule_t* pix_rule);
ZOX_API int32_t SEBU_black_border_detect_frame_bot_border(const FrameBuf* frame_prev, const FrameBufDim* dims,
                                                          const MvArrDesc_s* stats_prev_x1, const FrameBuf* frame_next,
                                                          const MvArrDesc_s* stats_next_x1,
                                                          blk_border_decision_rule_t* blk_rule,
                                                          pix_border_decision_rule_t* pix_rule);

// These are given the features of all block columns (SEBU_get_blk_all_col_features and its temporal twin).
ZOX_API int32_t SEBU_black_border_detect_frame_col_border(
    const FrameBuf* frame_prev, const FrameBufDim* dims, const MvArrDesc_s* stats_prev_x1, const FrameBuf* frame_next,
    const MvArrDesc_s* stats_next_x1, blk_border_decision_rule_t* blk_rule, pix_border_decision_rule_t* pix_rule,
    int32_t start, int32_t end, int32_t dir, const black_border_features_t* spatial,
    const black_border_features_t* temporal);
ZOX_API int32_t SEBU_black_border_detect_frame_left_border(
    const FrameBuf* frame_prev, const FrameBufDim* dims, const MvArrDesc_s* stats_prev_x1, const FrameBuf* frame_next,
    const MvArrDesc_s* stats_next_x1, blk_border_decision_rule_t* blk_rule, pix_border_decision_rule_t* pix_rule,
    const black_border_features_t* spatial, const black_border_features_t* temporal);
ZOX_API int32_t SEBU_black_border_detect_frame_right_border(
    const FrameBuf* frame_prev, const FrameBufDim* dims, const MvArrDesc_s* stats_prev_x1, const FrameBuf* frame_next,
    const MvArrDesc_s* stats_next_x1, blk_border_decision_rule_t* blk_rule, pix_border_decision_rule_t* pix_rule,
    const black_border_features_t* spatial, const black_border_features_t* temporal);
