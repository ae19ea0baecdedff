// Black borders: what is measured along a line of blocks or pixels, the two rules that call such a line border, and the
// three boxes that describe the picture inside. border_search.h walks the lines.
#pragma once

#include <cstdint>

#include "zod_mc_config.h"
#include "zod_mv.h"
#include "zox/types.h"

// ---- Features ----

// For each of a run of lines, the sum of its samples and of their squares. A sample is a pixel's luma (pix) or a
// block's mean luma (blk), or (temp) how far that lies apart in two frames. The caller owns the arrays.
struct black_border_features_t {
  uint32_t* sum;
  uint32_t* sum_sq;
  int32_t N;  // entries of each
};

// The lines from `start` up to `end` go to the entries from `feature_start_index` on, which must exist.
ZOX_API void get_blk_row_features(const MvArrDesc_s* stats, int32_t start, int32_t end,
                                  black_border_features_t* features, int32_t feature_start_index);
ZOX_API void get_blk_col_features(const MvArrDesc_s* stats, int32_t start, int32_t end,
                                  black_border_features_t* features, int32_t feature_start_index);
ZOX_API void get_blk_row_temp_features(const MvArrDesc_s* stats_prev, const MvArrDesc_s* stats_next, int32_t start,
                                       int32_t end, black_border_features_t* features, int32_t feature_start_index);
ZOX_API void get_blk_col_temp_features(const MvArrDesc_s* stats_prev, const MvArrDesc_s* stats_next, int32_t start,
                                       int32_t end, black_border_features_t* features, int32_t feature_start_index);
ZOX_API void get_pix_row_features(const FrameBuf* frame, const FrameBufDim* dims, int32_t start, int32_t end,
                                  black_border_features_t* features, int32_t feature_start_index);
ZOX_API void get_pix_col_features(const FrameBuf* frame, const FrameBufDim* dims, int32_t start, int32_t end,
                                  black_border_features_t* features, int32_t feature_start_index);
ZOX_API void get_pix_row_temp_features(const FrameBuf* first, const FrameBuf* second, const FrameBufDim* dims,
                                       int32_t start, int32_t end, black_border_features_t* features,
                                       int32_t feature_start_index);
ZOX_API void get_pix_col_temp_features(const FrameBuf* first, const FrameBuf* second, const FrameBufDim* dims,
                                       int32_t start, int32_t end, black_border_features_t* features,
                                       int32_t feature_start_index);

// The frame's mean luma, from its blocks.
ZOX_API int32_t get_luma_blk_avg(const MvArrDesc_s* stats);
ZOX_API float get_avg(uint32_t sum, float inv_len);
ZOX_API float get_var(uint32_t sum, uint32_t sum_sq, float mean, float inv_len);
// Rises from `min` with the square of `value`, and reaches `max` at `norm`: in a dark frame a border must be flatter.
ZOX_API float get_dynamic_var_thr(float min, float max, float value, float norm);

// ---- The rules. A search writes into them, so searches that run side by side need their own. ----

// A line of blocks is border when it is dark, flat, and alike in both frames.
struct blk_border_decision_rule_t {
  int32_t log2_blk_size;
  float mean_thr;
  float var_thr;
  float inv_strip_len;
  float temp_mean_thr;
  float temp_var_thr;
};

ZOX_API void blk_border_decision_rule_setup(blk_border_decision_rule_t* rule, const McConfig* settings,
                                            float mean_luma);
ZOX_API void blk_border_decision_rule_set_strip_dim(blk_border_decision_rule_t* rule, int32_t blocks);
ZOX_API int32_t blk_border_decision_rule_get_blk_size(const blk_border_decision_rule_t* rule);
ZOX_API int32_t blk_border_decision_rule_get_log2_blk_size(const blk_border_decision_rule_t* rule);
ZOX_API int32_t blk_border_decision_rule_is_border(const blk_border_decision_rule_t* rule,
                                                   const black_border_features_t* spatial,
                                                   const black_border_features_t* temporal, int32_t index);

// A line of pixels is border when it is dark and flat, or a little brighter but flat for its line of blocks.
struct pix_border_decision_rule_t {
  int32_t refine_range;  // pixel lines that are looked at behind the border's blocks
  float mean_thr;
  float var_thr;
  float mean_thr2;
  float curr_blk_var_thr;
  float blk_var_scale;
  float blk_var_cap;
  float inv_line_len;
  float inv_blk_strip_len;
};

ZOX_API void pix_border_decision_rule_setup(pix_border_decision_rule_t* rule, const McConfig* settings,
                                            float mean_luma);
ZOX_API void pix_border_decision_rule_set_strip_dim(pix_border_decision_rule_t* rule, int32_t pixels, int32_t blocks);
ZOX_API int32_t pix_border_decision_rule_get_pix_refine_range(const pix_border_decision_rule_t* rule);
// Names the line of blocks in which the following pixel lines lie.
ZOX_API void pix_border_decision_rule_set_curr_blk_stats(pix_border_decision_rule_t* rule,
                                                         const black_border_features_t* blocks, int32_t index);
ZOX_API int32_t pix_border_decision_rule_is_border(const pix_border_decision_rule_t* rule,
                                                   const black_border_features_t* pixels,
                                                   const black_border_features_t* unused, int32_t index);

// ---- The boxes ----

// The first and last blocks that hold pixels of `content`.
ZOX_API void black_border_detect_get_blk_border(black_border_coords_t* blocks, const black_border_coords_t* content,
                                                const McConfig* settings);

// `blocks` grown by bb_outer_margin_blks on every side, in pixels and inside the frame.
ZOX_API void get_black_border_outer(black_border_coords_t* outer, const black_border_coords_t* blocks,
                                    const McConfig* settings, int32_t width, int32_t height);

// Whether x or y, each by itself, lies between the picture's box and the outer one.
ZOX_API int32_t in_black_border(int32_t x, int32_t y, int32_t left, int32_t right, int32_t top, int32_t bottom,
                                int32_t outer_left, int32_t outer_right, int32_t outer_top, int32_t outer_bottom);
