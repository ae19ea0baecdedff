/*
 * Decides for a pair of frames how far the whole picture falls back, and leaves the result in
 * ctx->gfb. The steps hand a GlobalFbkPair, a view of the context's block arrays and settings, to
 * the functions of algo/fallback. SADs, luma and vectors are measured first, then the changes of
 * brightness, then the patterns in the history; the decision follows, and the rotation of the
 * state closes the pair. Two functions run this chain whole, while the exported steps let a caller
 * split it, who must then keep the same order.
 */
#include "algo/mv_post_proc/global_fallback.h"

#include "algo/fallback/global_fallback.h"
#include "algo/kernels/band.h"
#include "algo/kernels/vtcm_checks.h"
#include "algo/runtime/flow.h"

using namespace zod::algo;
using namespace zod::algo::mv_post_proc::impl;

namespace {

using Ctx = zod_mv_post_proc_ctx_t;

// Two levels of one set are in use: level 0 of gfb_change has the changes of the blocks, level 2
// the history of the groups, whose row count is what the group steps divide into bands.
GlobalFbkPair PairOf(Ctx* c) {
  return {.state = c->gfb_state,
          .config = *c->mc_config,
          .stats_prev = c->stats[PREV].level[0],
          .stats_next = c->stats[NEXT].level[0],
          .info = c->info.level[0],
          .mv_fwd = c->mv_out[FW].level[0],
          .mv_x2_fwd = c->mv_x2[FW].level[0],
          .mv_x2_bwd = c->mv_x2[BW].level[0],
          .changes = c->gfb_change.level[0],
          .history = c->gfb_change.level[2],
          .en_x2 = c->gfb_en_x2,
          .in_frame_rate = c->in_frame_rate};
}

// gfb_en_x2 holds for a whole sequence, but not each of its pairs need bring such vectors.
bool HasHalfResolutionVectors(const Ctx* c) { return c->gfb_en_x2 > 0 && c->has_mv_x2; }

void MeasureVectors(const GlobalFbkPair& pair, bool half_resolution_too) {
  CountReliable(pair);
  if (half_resolution_too) CountConsistentVectors(pair);
  CountVectors(pair);
}

int32_t MeasureVectorsWithArea(const char* kernel, Ctx* c, const void* vtcm, uint32_t vtcm_size) {
  // The area is checked but not passed on. Without half-resolution vectors it is not even looked
  // at, so a null area is then no failure.
  const bool refused = HasHalfResolutionVectors(c) && !IsWorkArea(vtcm, vtcm_size, kGlobalStatsAreaBytes);
  MeasureVectors(PairOf(c), HasHalfResolutionVectors(c) && !refused);
  return refused ? ZOX_FAIL_AS(kernel, ZOX_FAILED, "%s Error: Invalid VTCM parameters!Aborting...\n") : ZOX_OK;
}

void RestartIfAsked(Ctx* c) {
  // scene_gfb_reset is read here but not cleared, so while it stays set, each pair starts from a
  // fresh state.
  if (c->mc_config->interp.SCENE_FB_EN && c->scene_gfb_reset) GlobalFBKSetup(c);
}

void RunStepsAfterStatistics(Flow<Ctx>& flow) {
  flow.lap({"compute_stats: cycles=%u\n", "SEBU_compute_stats: cycles=%u\n", nullptr});
  // Quota 0 of 1 stands for the whole picture.
  SEBU_compute_colocated_mean_change(&flow.c, 0, 1);
  flow.lap({"compute_colocated_mean_change: cycles=%u\n", "SEBU_compute_colocated_mean_change: cycles=%u\n", nullptr});
  SEBU_analyze_history(&flow.c);
  flow.lap({"analyze_history: cycles=%u\n", "SEBU_analyze_history: cycles=%u\n", nullptr});
  fallback_decision(&flow.c);
  flow.lap("fallback_decision: cycles=%u\n");
  rotate_history(&flow.c);
  flow.lap("rotate_history: cycles=%u\n");
}

}  // namespace

int32_t GlobalFBKSetup(Ctx* ctx) {
  ctx->gfb_state = FreshGlobalState(ctx->dim.width, ctx->dim.height);
  return ZOX_OK;
}

void GlobalFallback(Ctx* ctx) {
  Flow<Ctx> flow{*ctx, Form::ref};
  // This comes before the first measurement, so that the whole pair works on the fresh state.
  RestartIfAsked(ctx);
  const GlobalFbkPair pair = PairOf(ctx);
  ZOX_LOG(ZOX_LOG_LOW, "GlobalBFK height %d, stats height %d\n", pair.state.grid_rows, pair.stats_prev.rows);
  MeasureSads(pair);
  MeasureLuma(pair);
  MeasureVectors(pair, HasHalfResolutionVectors(ctx));
  RunStepsAfterStatistics(flow);
}

void SEBU_GlobalFallback(Ctx* ctx, void* vtcm, uint32_t vtcm_size) {
  Flow<Ctx> flow{*ctx, Form::seq};
  RestartIfAsked(ctx);
  // The status is dropped: a refused work area costs the half-resolution counts, and the pair is
  // still decided.
  SEBU_compute_stats(ctx, vtcm, vtcm_size);
  RunStepsAfterStatistics(flow);
}

int32_t SEBU_compute_stats(Ctx* ctx, void* vtcm, uint32_t vtcm_size) {
  MeasureSads(PairOf(ctx));
  MeasureLuma(PairOf(ctx));
  return MeasureVectorsWithArea(__func__, ctx, vtcm, vtcm_size);
}

int32_t SEBU_compute_stats_1(Ctx* ctx, void*, uint32_t) {
  MeasureSads(PairOf(ctx));
  return ZOX_OK;
}

int32_t SEBU_compute_stats_2(Ctx* ctx, void*, uint32_t) {
  MeasureLuma(PairOf(ctx));
  return ZOX_OK;
}

int32_t SEBU_compute_stats_3(Ctx* ctx, void* vtcm, uint32_t vtcm_size) {
  return MeasureVectorsWithArea(__func__, ctx, vtcm, vtcm_size);
}

void SEBU_compute_colocated_mean_change(Ctx* ctx, int32_t quota, int32_t no_threads) {
  const GlobalFbkPair pair = PairOf(ctx);
  // The quota is cut in rows of groups and then turned into rows of blocks, so a band covers the
  // blocks of its own groups.
  const auto groups = QuotaBand(__func__, pair.history.rows, quota, no_threads);
  if (!groups) return;
  // The last group row may be short of blocks, or leave one row of them over.
  const int end = groups->end == pair.history.rows ? pair.state.grid_rows : groups->end * kGroupSize;
  FindBlockChanges(pair, {groups->begin * kGroupSize, end});
  ShiftInGroupChanges(pair, *groups);
}

void SEBU_compute_colocated_mean_change_part1(Ctx* ctx, int32_t quota, int32_t no_threads) {
  const GlobalFbkPair pair = PairOf(ctx);
  if (const auto band = QuotaBand(__func__, pair.state.grid_rows, quota, no_threads)) FindBlockChanges(pair, *band);
}

void SEBU_compute_colocated_mean_change_part2(Ctx* ctx, int32_t quota, int32_t no_threads) {
  const GlobalFbkPair pair = PairOf(ctx);
  if (const auto band = QuotaBand(__func__, pair.history.rows, quota, no_threads)) ShiftInGroupChanges(pair, *band);
}

void SEBU_analyze_history(Ctx* ctx) { FindPatterns(PairOf(ctx)); }

void fallback_decision(Ctx* ctx) { ctx->gfb = DecideGlobalFactor(PairOf(ctx)); }

void rotate_history(Ctx* ctx) { RotateGlobalState(PairOf(ctx)); }

void SEBU_GlobalFallback_m(Ctx* ctx) {
  SEBU_analyze_history(ctx);
  fallback_decision(ctx);
  rotate_history(ctx);
}
