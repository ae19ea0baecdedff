// The vector forms of fallback.h, with the same results. Most work on a band of rows or are one phase of the whole, for
// callers who split the work; the modules do not, since handing a piece to a worker takes longer than the piece.
// (quota, no_threads) is explained in algo/kernels/band.h. A refused band is logged, and nothing is written.
#pragma once

#include <cstdint>

#include "algo/fallback/border_rules.h"
#include "algo/fallback/fallback.h"
#include "zox/types.h"

// ---- For each frame pair ----

// The vector forms of the features in border_rules.h. They log what those assert, and then write nothing.
ZOX_API int32_t SEBU_get_luma_blk_avg(const MvArrDesc_s* stats);
ZOX_API void SEBU_get_blk_row_features(const MvArrDesc_s* stats, int32_t start, int32_t end,
                                       black_border_features_t* features, int32_t feature_start_index);
ZOX_API void SEBU_get_blk_row_temp_features(const MvArrDesc_s* stats_prev, const MvArrDesc_s* stats_next, int32_t start,
                                            int32_t end, black_border_features_t* features,
                                            int32_t feature_start_index);
ZOX_API void SEBU_get_blk_all_col_features(const MvArrDesc_s* stats, black_border_features_t* features);
ZOX_API void SEBU_get_blk_all_col_temp_features(const MvArrDesc_s* stats_prev, const MvArrDesc_s* stats_next,
                                                black_border_features_t* features);
// The stride is a multiple of 128.
ZOX_API void SEBU_get_pix_row_features(const FrameBuf* frame, const FrameBufDim* dims, int32_t start, int32_t end,
                                       black_border_features_t* features, int32_t feature_start_index);
// Exactly the eight columns of one block, in a frame whose height is a multiple of 4.
ZOX_API void SEBU_get_pix_col_features(const FrameBuf* frame, const FrameBufDim* dims, int32_t start, int32_t end,
                                       black_border_features_t* features, int32_t feature_start_index);

ZOX_API bool SEBU_FallbackScrollMotion(const MvArrDesc_s* mv_bwd, const MvArrDesc_s* mv_fwd);
// Its four counts, in any order, and the decision.
ZOX_API void SEBU_FallbackScrollMotion_SidebarTop(const MvArrDesc_s* mv_bwd, const MvArrDesc_s* mv_fwd,
                                                  scroll_sidebar_stats_t* stats);
ZOX_API void SEBU_FallbackScrollMotion_ScrollTop(const MvArrDesc_s* mv_bwd, const MvArrDesc_s* mv_fwd,
                                                 scroll_band_stats_t* stats);
ZOX_API void SEBU_FallbackScrollMotion_SidebarBot(const MvArrDesc_s* mv_bwd, const MvArrDesc_s* mv_fwd,
                                                  scroll_sidebar_stats_t* stats);
ZOX_API void SEBU_FallbackScrollMotion_ScrollBot(const MvArrDesc_s* mv_bwd, const MvArrDesc_s* mv_fwd,
                                                 scroll_band_stats_t* stats);
ZOX_API bool SEBU_FallbackScrollMotion_Decision(const MvArrDesc_s* mv_bwd, const MvArrDesc_s* mv_fwd,
                                                scroll_sidebar_stats_t sidebar_top, scroll_band_stats_t scroll_top,
                                                scroll_sidebar_stats_t sidebar_bot, scroll_band_stats_t scroll_bot);

ZOX_API int32_t SEBU_fallback_for_large_motion_on_still_background(const MvArrDesc_s* a, const MvArrDesc_s* b);
// Its phases. Unless K1 and K2 find exactly one of the two quarters still, the answer is 0 without the others.
ZOX_API void SEBU_fallback_for_large_motion_on_still_background_K1(const MvArrDesc_s* a, const MvArrDesc_s* b,
                                                                   uint8_t* top_still);
ZOX_API void SEBU_fallback_for_large_motion_on_still_background_K2(const MvArrDesc_s* a, const MvArrDesc_s* b,
                                                                   uint8_t* bottom_still);
ZOX_API void SEBU_fallback_for_large_motion_on_still_background_K3(const MvArrDesc_s* a, const MvArrDesc_s* b,
                                                                   uint8_t top_still, uint32_t* strip_total,
                                                                   uint32_t* strip_still);
ZOX_API void SEBU_fallback_for_large_motion_on_still_background_K4(const MvArrDesc_s* a, const MvArrDesc_s* b,
                                                                   uint8_t top_still, uint32_t* total, uint32_t* still,
                                                                   uint32_t* medium, uint32_t* large,
                                                                   uint32_t* horizontal_a, uint32_t* horizontal_b);
ZOX_API int32_t SEBU_fallback_for_large_motion_on_still_background_K5(uint32_t strip_total, uint32_t strip_still,
                                                                      uint32_t total, uint32_t still, uint32_t medium,
                                                                      uint32_t large, uint32_t horizontal_a,
                                                                      uint32_t horizontal_b);

ZOX_API void SEBU_LocalFallback(MvArrDesc_s* info_field, const MvArrDesc_s* stats_prev_x1,
                                const MvArrDesc_s* stats_next_x1, const MvArrDesc_s* unused, const McConfig* cfg,
                                const zod::algo::GlobalFallbackResult* gfb_result);

// Gives sums in place of means, and those only with lfb_mv_stats_en. Returns 0, or 1 for a refused band.
ZOX_API int32_t SEBU_AnalyzeStatsForUpdateLocalFbk(const MvArrDesc_s* stats_prev_x1, const MvArrDesc_s* stats_next_x1,
                                                   const MvArrDesc_s* mv_fwd, const MvArrDesc_s* mv_bwd,
                                                   const McConfig* config, MvArrDesc_s* info_aux, int32_t line_start,
                                                   int32_t line_end, int32_t* edge_count, int32_t* sum_fwd_x,
                                                   int32_t* sum_fwd_y, int32_t* sum_bwd_x, int32_t* sum_bwd_y);

// ---- For each output ----

ZOX_API void SEBU_UpdateLocalFbk(MvArrDesc_s* info, const MvArrDesc_s* prj_flags, const MvArrDesc_s* info_aux,
                                 MvArrDesc_s* backup, MvArrDesc_s* snapshot, MvArrDesc_s* mv_fwd, MvArrDesc_s* mv_bwd,
                                 MvArrDesc_s* mv_fwd_copy, MvArrDesc_s* mv_bwd_copy, const McConfig* config,
                                 int32_t* gfb_factor, int32_t* escalate, int32_t large_motion, int32_t edge_count,
                                 int32_t mean_fwd_x, int32_t mean_fwd_y, int32_t mean_bwd_x, int32_t mean_bwd_y,
                                 int32_t t);
// Its phases, each on all bands before the next begins. The caller fills the backup and the vectors' copies first, and
// copies `info` into `snapshot` before each of K1 to K3. It adds up the counts of K4, and divides the deviations' sum
// by their number. With *gfb_factor at 64 none does anything.
ZOX_API void SEBU_UpdateLocalFbk_K1(MvArrDesc_s* info, const MvArrDesc_s* prj_flags, const MvArrDesc_s* snapshot,
                                    MvArrDesc_s* mv_fwd, MvArrDesc_s* mv_bwd, const McConfig* config,
                                    const int32_t* gfb_factor, int32_t large_motion, int32_t iblk_start,
                                    int32_t iblk_end);
ZOX_API void SEBU_UpdateLocalFbk_K2(MvArrDesc_s* info, const MvArrDesc_s* snapshot, const McConfig* config,
                                    const int32_t* gfb_factor, int32_t large_motion, int32_t iblk_start,
                                    int32_t iblk_end);
ZOX_API void SEBU_UpdateLocalFbk_K3(MvArrDesc_s* info, const MvArrDesc_s* snapshot, const McConfig* config,
                                    const int32_t* gfb_factor, int32_t large_motion, int32_t iblk_start,
                                    int32_t iblk_end);
// Writes the last three counts only with lfb_mv_stats_en.
ZOX_API void SEBU_UpdateLocalFbk_K4(const MvArrDesc_s* info, const MvArrDesc_s* info_aux, const McConfig* config,
                                    const int32_t* gfb_factor, int32_t* marked, int32_t* marked_edge,
                                    int32_t* deviating, int32_t* saturated, int32_t* deviation_sum,
                                    int32_t large_motion, const MvArrDesc_s* mv_fwd_copy,
                                    const MvArrDesc_s* mv_bwd_copy, int32_t mean_fwd_x, int32_t mean_fwd_y,
                                    int32_t mean_bwd_x, int32_t mean_bwd_y, int32_t iblk_start, int32_t iblk_end);
ZOX_API void SEBU_UpdateLocalFbk_final(MvArrDesc_s* info, const MvArrDesc_s* backup, const McConfig* config,
                                       int32_t* gfb_factor, int32_t* escalate, int32_t marked, int32_t marked_edge,
                                       int32_t deviating, int32_t saturated, int32_t large_motion,
                                       int32_t mean_deviation, int32_t edge_count);

// Writes whole vectors of 64 elements: in the picture's rows all but the grid's factors become 0.
ZOX_API void SEBU_FallbackFactorComputation_border(const MvArrDesc_s* info, MvArrDesc_s* fb_map,
                                                   const black_border_coords_t* box, const McConfig* config,
                                                   int32_t gfb_factor, int32_t quota, int32_t no_threads);

// ComputeSmallObjFB in three steps: counts the small-object marks of a band, backward and forward; answers 1 if the
// totals allow the fallback; applies it to a band.
ZOX_API void SEBU_GetNoLargeMotionNum(const black_border_coords_t* box, const MvArrDesc_s* info, uint32_t* count13,
                                      uint32_t* count14, int32_t quota, int32_t no_threads);
ZOX_API uint32_t SEBU_CheckNoLargeMotionNum(const MvArrDesc_s* info, const FallbackConfig* config, int32_t count13,
                                            uint32_t count14);
ZOX_API void SEBU_ComputeSmallObjFB(const black_border_coords_t* box, const MvArrDesc_s* blend_map,
                                    const MvArrDesc_s* info, int32_t t, const McConfig* config,
                                    const MvArrDesc_s* mv_bwd, const MvArrDesc_s* mv_fwd, MvArrDesc_s* fb_map,
                                    int32_t quota, int32_t no_threads);
