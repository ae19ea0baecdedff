// The block statistics of algo/kernels/image_stats.h, on the context's frames and sets.
#include "algo/core/mv_array.h"
#include "algo/kernels/band.h"
#include "algo/kernels/image_stats.h"
#include "algo/mv_post_proc/ctx.h"
#include "zox/mem.h"

using namespace zod::algo;
using mv_post_proc::impl::NEXT;
using mv_post_proc::impl::PREV;

// The order matters: the preamble saves the last result before the main step overwrites it, and
// the outer blocks are cleared once the bands are done.
void ZOD_find_image_stats(zod_mv_post_proc_ctx_t* ctx, int frame_selector) {
  ZOD_find_image_stats_preamble(ctx);
  ZOD_find_image_stats_main(ctx, frame_selector, 0, 1);
  ZOD_find_image_stats_prologue(ctx);
}

// The other levels of the two sets are never written.
void ZOD_find_image_stats_preamble(zod_mv_post_proc_ctx_t* ctx) {
  const MvArrDesc_s& next = ctx->stats[NEXT].level[0];
  zox_opt_memcpy(ctx->stats[PREV].level[0].data, next.data, MvArrDescGetSize(sizeof(BlockStats), next.cols, next.rows));
}

void ZOD_find_image_stats_main(zod_mv_post_proc_ctx_t* ctx, int frame_selector, int quota, int no_threads) {
  // The selector picks only the picture that is read. The result goes to the NEXT set in both
  // cases, and a value other than kStatsOfNextFrame means the previous frame.
  const FrameBuf& frame = ctx->frame[frame_selector == kStatsOfNextFrame ? NEXT : PREV];
  // With several threads, the preamble must have ended before the first band starts.
  if (const auto band = QuotaBand(__func__, static_cast<int>(ctx->dim.block_rows), quota, no_threads)) {
    ComputeBlockStats(frame.luma, ctx->dim, ctx->stats[NEXT].level[0], *band);
  }
}

void ZOD_find_image_stats_prologue(zod_mv_post_proc_ctx_t* ctx) {
  ClearOuterBlockStats(ctx->dim, ctx->stats[NEXT].level[0]);
}
