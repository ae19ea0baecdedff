#include "algo/mv_post_proc/pair.h"

#include "algo/core/frame_box.h"
#include "algo/kernels/mv_kernels.h"
#include "algo/motion/mbi_load.h"
#include "algo/mv_post_proc/cmds.h"
#include "algo/mv_post_proc/gate.h"
#include "algo/mv_post_proc/global_fallback.h"
#include "algo/mv_post_proc/memory.h"
#include "zox/mem.h"

namespace zod::algo::mv_post_proc::impl {
namespace {

using zod::utils::kMaxWorkers;

// Nothing of an earlier sequence may show in this one.
void StartSequence(Ctx& c) {
  FeaturesConfig(c);
  GlobalFBKSetup(&c);
  if (c.me_enable) zox_opt_memset(c.me_buf.base, 0, c.me_buf.size);
  zox_opt_memset(c.mc_buf.base, 0, c.mc_buf.size);
  for (MeSide& side : c.me) side.dominant_translation[0] = side.dominant_translation[1] = 0;
  ResetMetadata(c);
  c.scene_change = c.scene_hold = c.scene_gfb_reset = c.scene_classify_armed = c.scene_fb_active = false;
  c.scene_fb_frame_counter = 0;
  c.sf_prev_factor = kFullInterpolation;
  c.last_call = {};
  c.sequence_started = true;
}

// The block statistics of one frame in bands, with `beside` in the same batch.
void FindImageStats(PairFlow& flow, int frame_selector, std::initializer_list<CmdFn<Ctx>> beside = {}) {
  ImageStatsArg bands[kMaxWorkers];
  Lane<Ctx> lanes[2 * kMaxWorkers];
  int count = 0;
  for (; count < flow.workers(); ++count) {
    bands[count] = {frame_selector, count + 1, flow.workers()};
    lanes[count] = {count, find_image_stats_cmd, &bands[count]};
  }
  for (const CmdFn<Ctx> cmd : beside) {
    lanes[count] = {count, cmd};
    ++count;
  }
  ZOD_find_image_stats_preamble(&flow.c);
  flow.batch(lanes, count);
  ZOD_find_image_stats_prologue(&flow.c);
}

// Fills mv_out, mv_x2 and stats, and clears the info words.
void LoadPair(PairFlow& flow) {
  flow.cycles();
  if (!flow.c.last_call.stats) {
    FindImageStats(flow, kStatsOfPrevFrame);
    flow.lap(ParOnly("Find stats Prev: cycles=%u\n"));
  }
  FindImageStats(flow, kStatsOfNextFrame, {LoadVectors_cmd, LoadVectors_x2_cmd, ClearInfo_cmd});
  flow.lap(ParOnly("Find stats Next: cycles=%u\n"));
  flow.c.this_call.stats = true;
}

void MergeHalfResolutionVectors(Ctx& c) {
  if (c.gfb_en_x2 == 0 || !c.has_mv_x2 || !c.merge_2x_enable) return;
  MV_2x_into_1x(&c.mv_out[BW].level[0], &c.mv_x2[BW].level[0], &c.mv_out[FW].level[0], &c.mv_x2[FW].level[0],
                c.mc_config->interp.MV2X_DIFF_THR);
}

// Returns the status with which a stage ended early.
int RunStages(PairFlow& flow) {
  Ctx& c = flow.c;
  c.skip = c.mc_config->smart.SMART_FB_EN && c.sf_skip;
  // A transition is refined although it is skipped: the pairs after it need its history.
  if (c.skip && !c.sf_transition) return ZOX_OK;

  Pyramid(flow, flow.form != Form::par || !c.last_call.pyramid);
  int status = ZOX_OK;
  if (c.skip) {
    for (const uint32_t direction : {BW, FW}) load_mvecs_block_median_filter(c, direction);
  } else if (c.me_enable) {
    MeZeroBuffers(c);
    status = MeStage(flow);
  }
  return status | RefineStage(flow);
}

// All that is done while the VTCM is held.
void MvPostProcessing(PairFlow& flow) {
  Ctx& c = flow.c;
  flow.trace(RefAndSeq("%s: FrameSeqNo=%d"), __func__, c.frame_seq_no);
  LoadPair(flow);
  RunGate(c);
  if (c.mc_config->smart.SMART_FB_EN) flow.lap(ParOnly("SmartFallback cycles: %lld\n"));
  MergeHalfResolutionVectors(c);
  flow.status |= RunStages(flow);
  flow.trace(RefAndSeq("%s exited\n"), __func__);
}

int MvPostProcTask(Ctx* ctx, Form form, zod::utils::ZodWorkers<Ctx>* workers) {
  if (ctx == nullptr) return ZOX_FAIL(ZOX_FAILED, "%s: Received NULL mv_post_proc context\n");
  utils::HeapTabMgr vtcm(&ctx->heap, ctx->vtcm);
  PairFlow flow{*ctx, form, workers, &vtcm};
  return RunPair(flow);
}

}  // namespace

int MvPostProcSequentialRef(Ctx* ctx) { return MvPostProcTask(ctx, Form::ref, nullptr); }

int MvPostProcSequential(Ctx* ctx) { return MvPostProcTask(ctx, Form::seq, nullptr); }

int MvPostProcParallel(zod::utils::ZodWorkers<Ctx>& workers) {
  return MvPostProcTask(workers.ctx(), Form::par, &workers);
}

// The networks, the scene classifier's and super resolution's, get the VTCM lent while they run.
int RunPair(PairFlow& flow) {
  Ctx& c = flow.c;
  if (c.frame_seq_no == 0) c.sequence_started = false;
  if (c.super_res_only && flow.form != Form::par) return RunSuperRes(c);

  if (const int status = flow.vtcm->HeapTabSetup()) return status;
  flow.vtcm->Release();
  if (c.super_res_only) return RunSuperRes(c);

  c.first_frame = !c.sequence_started;
  if (c.first_frame) StartSequence(c);
  PreSceneFallback(c);

  if (const int status = flow.vtcm->HeapTabSetup(/*release_on_failure=*/true)) return status;
  MvPostProcessing(flow);
  flow.vtcm->Release();

  c.scene_hold = false;  // it lasts for one pair
  RunSceneClassification(c);
  return flow.status | RunSuperRes(c);
}

void ResetMetadata(Ctx& c) {
  c.bb_box = c.bb_outer = WholeFrameBox(c.dim);
  c.bb_block = {};
  c.bb_ctx = {};
  c.gfb = {};
  c.lfb_edge_count = 0;
  for (MeanVector& mean : c.lfb_mean_mv) mean = {};
}

void load_mvecs_block_median_filter(Ctx& c, uint32_t direction) {
  CalculateBlockMedianx2x4(&c.mv_out[direction].level[0], &c.mv_out[direction].level[2]);
}

}  // namespace zod::algo::mv_post_proc::impl
