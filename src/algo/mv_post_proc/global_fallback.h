// The global fallback (algo/fallback/global_fallback.h) on the working context: it keeps gfb_state and decides `gfb`.
#pragma once

#include <cstdint>

#include "algo/mv_post_proc/ctx.h"
#include "zox/types.h"

// Starts gfb_state afresh; returns 0.
ZOX_API int32_t GlobalFBKSetup(zod_mv_post_proc_ctx_t* ctx);

// All steps of one pair. They begin with GlobalFBKSetup when SCENE_FB_EN and scene_gfb_reset are set.
ZOX_API void GlobalFallback(zod_mv_post_proc_ctx_t* ctx);
ZOX_API void SEBU_GlobalFallback(zod_mv_post_proc_ctx_t* ctx, void* vtcm, uint32_t vtcm_size);

// ---- The steps, in their order ----

// The statistics: all, or in three parts that may run side by side (SADs; mean luma; vectors). Half-resolution vectors
// are counted only with a work area of this size; without it the rest is done, and the result is 1.
constexpr uint32_t kGlobalStatsAreaBytes = 61696;
ZOX_API int32_t SEBU_compute_stats(zod_mv_post_proc_ctx_t* ctx, void* vtcm, uint32_t vtcm_size);
ZOX_API int32_t SEBU_compute_stats_1(zod_mv_post_proc_ctx_t* ctx, void* vtcm, uint32_t vtcm_size);
ZOX_API int32_t SEBU_compute_stats_2(zod_mv_post_proc_ctx_t* ctx, void* vtcm, uint32_t vtcm_size);
ZOX_API int32_t SEBU_compute_stats_3(zod_mv_post_proc_ctx_t* ctx, void* vtcm, uint32_t vtcm_size);

// The changes of brightness in a band (algo/kernels/band.h) of groups and their blocks. Or apart: first all bands of
// blocks, then those of groups.
ZOX_API void SEBU_compute_colocated_mean_change(zod_mv_post_proc_ctx_t* ctx, int32_t quota, int32_t no_threads);
ZOX_API void SEBU_compute_colocated_mean_change_part1(zod_mv_post_proc_ctx_t* ctx, int32_t quota, int32_t no_threads);
ZOX_API void SEBU_compute_colocated_mean_change_part2(zod_mv_post_proc_ctx_t* ctx, int32_t quota, int32_t no_threads);

ZOX_API void SEBU_analyze_history(zod_mv_post_proc_ctx_t* ctx);
ZOX_API void fallback_decision(zod_mv_post_proc_ctx_t* ctx);
ZOX_API void rotate_history(zod_mv_post_proc_ctx_t* ctx);
// The last three in one.
ZOX_API void SEBU_GlobalFallback_m(zod_mv_post_proc_ctx_t* ctx);
