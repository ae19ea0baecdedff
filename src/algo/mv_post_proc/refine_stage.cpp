// The last stage of a frame pair: makes the vectors in mv_out trustworthy, and works out the info words and the
// metadata. kSteps at the end of the file is the order.
//
// Fields and frames stay where they are. A step takes the fast memory that its vector kernel is entitled to, so that
// the stage's demand on the heap is right, and calls the kernel's core.
#include "algo/core/frame_box.h"
#include "algo/core/word_fields.h"
#include "algo/fallback/border_rules.h"
#include "algo/mv_post_proc/cmds.h"
#include "algo/mv_post_proc/gate.h"
#include "algo/mv_post_proc/pair.h"
#include "algo/project/project.h"

namespace zod::algo::mv_post_proc::impl {
namespace {

// Bytes of fast memory in the sequential form, and for all workers together in the parallel one.
struct WorkAreaSize {
  uint32_t seq;
  uint32_t par;
};

constexpr WorkAreaSize kFirstCrossCheckArea = {128, 4 * 128};
constexpr WorkAreaSize kCrossCheckArea = {128, 2 * 128};
constexpr WorkAreaSize kRefine32Area = {10240, 2 * 10240};
constexpr WorkAreaSize kRefine8Area = {2048, 2 * 4096};
constexpr WorkAreaSize kCrosshairArea = {512, 3072};
constexpr WorkAreaSize kGlobalFallbackArea = {62464, 61696};
constexpr WorkAreaSize kCoverMapArea = {512, 512};

// Runs `work` while the area is held; fails without running it when the area is refused.
template <class Work>
int WithWorkArea(PairFlow& flow, WorkAreaSize size, Work work) {
  const bool parallel = flow.form == Form::par;
  const Block area = flow.block(parallel ? size.par : size.seq, /*one_page=*/true);
  if (!area) {
    ZOX_LOG(ZOX_LOG_ERROR, "%s: VTCM Request failure...Aborting.\n",
            parallel ? "McMVOriginalProcessing_task" : "SEBU_McMVOriginalProcessing");
    return ZOX_FAILED;
  }
  work();
  return ZOX_OK;
}

// ---- Black borders ----

void TraceBorderSettings(const Ctx& c) {
  const BlackBorderConfig& s = c.mc_config->border;
  ZOX_LOG(ZOX_LOG_LOW, "is_first_black_border=%d\n", c.is_first_black_border);
  const int whole[] = {s.BLACK_BORDER_DETECT_EN, s.bb_log2_blk_size,    s.bb_outer_margin_blks, s.bb_guard_en,
                       s.bb_blk_count,           s.bb_blk_temp_var_thr, s.bb_pix_refine_pct,    s.bb_guard_pix};
  const float real[] = {s.bb_blk_mean_thr,      s.bb_blk_var_thr_min,   s.bb_blk_var_thr_max, s.bb_blk_var_luma_norm,
                        s.bb_blk_temp_mean_thr, s.bb_pix_mean_thr,      s.bb_pix_var_thr_min, s.bb_pix_var_thr_max,
                        s.bb_pix_var_luma_norm, s.bb_pix_blk_var_scale, s.bb_pix_blk_var_cap, s.bb_pix_mean_thr2};
  for (const int value : whole) ZOX_LOG(ZOX_LOG_LOW, "%d\n", value);
  for (const float value : real) ZOX_LOG(ZOX_LOG_LOW, "%.4f\n", value);
}

void TraceBox(const char* kind, const black_border_coords_t& box) {
  ZOX_LOG(ZOX_LOG_LOW, "Coordinates: Top border %s%d Bottom border %s%d\n", kind, box.top, kind, box.bottom);
  ZOX_LOG(ZOX_LOG_LOW, "Coordinates: Left border %s%d Right border %s%d\n", kind, box.left, kind, box.right);
}

int FindBlackBorders(PairFlow& flow) {
  Ctx& c = flow.c;
  c.is_first_black_border = c.first_frame;
  if (flow.form == Form::ref) TraceBorderSettings(c);

  c.bb_box = WholeFrameBox(c.dim);
  if (c.mc_config->border.BLACK_BORDER_DETECT_EN) {
    black_border_detect_seq(&c.bb_box, &c.bb_ctx, c.is_first_black_border, &c.frame[PREV], &c.stats[PREV].level[0],
                            &c.frame[NEXT], &c.stats[NEXT].level[0], &c.dim, c.mc_config);
  }
  black_border_detect_get_blk_border(&c.bb_block, &c.bb_box, c.mc_config);
  get_black_border_outer(&c.bb_outer, &c.bb_block, c.mc_config, c.dim.width, c.dim.height);
  flow.lap("black_border_detect: cycles=%u\n");

  if (flow.form == Form::ref) {
    TraceBox("", c.bb_box);
    TraceBox("blk ", c.bb_block);
    TraceBox("outer ", c.bb_outer);
  }
  return ZOX_OK;
}

// ---- Refinement by the engine ----

// Runs the engine and, in the parallel form, super resolution. Returns whether the engine has delivered.
bool RunEngines(PairFlow& flow) {
  Ctx& c = flow.c;
  if (flow.form != Form::par) return c.use_hw_mvr && RunMvr(c) == ZOX_OK;
  if (!c.use_hw_mvr) {
    flow.status |= RunSuperRes(c);
    return false;
  }

  ZOX_LOG(ZOX_LOG_LOW, "Using HW MVR\n");
  int status = ZOX_FAILED;
  if (c.super_res != nullptr) {
    flow.batch({{0, RunMvr_cmd, &status}, {1, RunSuperRes_cmd}});
  } else {
    flow.status |= RunMvr_cmd(&c, &status);
  }
  flow.trace("MVR: SuperRes: %d cycles=%u\n", c.super_res != nullptr, flow.cycles());
  return status == ZOX_OK;
}

void TakeEngineResults(PairFlow& flow) {
  uint32_t quarters[] = {1, 2, 3, 4};
  uint32_t directions[] = {BW, FW};
  flow.batch({{0, TranslateMvrResults_cmd, &quarters[0]},
              {1, TranslateMvrResults_cmd, &quarters[1]},
              {2, TranslateMvrResults_cmd, &quarters[2]},
              {3, TranslateMvrResults_cmd, &quarters[3]},
              {4, CopyRefinedMV_cmd, &directions[BW]},
              {5, CopyRefinedMV_cmd, &directions[FW]}});
  LapFused(flow, {ParOnly("Copy MVR refined mv: cycles=%u\n"), ParOnly("TranslateMvrMetadata: cycles=%u\n")});
}

// ---- Refinement in software ----

void CrossCheck8x8(Ctx& c) {
  MVCrossCheck(&c.mv_out[BW].level[0], &c.mv_out[FW].level[0], &c.info.level[0], &c.mc_config->xchk8);
}

void CrossCheck32x32(Ctx& c) {
  MVCrossCheck(&c.mv_out[BW].level[2], &c.mv_out[FW].level[2], &c.info.level[2], &c.mc_config->xchk32);
}

int CheckBothLevels(PairFlow& flow) {
  return WithWorkArea(flow, kFirstCrossCheckArea, [&flow, &c = flow.c] {
    CrossCheck8x8(c);
    if (flow.form != Form::par) flow.lap("MVCrossCheck info_x1: cycles=%u\n");
    if (!c.me_enable) {
      for (const uint32_t direction : {BW, FW}) load_mvecs_block_median_filter(c, direction);
      flow.lap("Generate32x32MVs: cycles=%u\n");
    }
    CrossCheck32x32(c);
    const char* text = "MVCrossCheck info_x4: cycles=%u\n";
    flow.lap({text, text, c.me_enable ? "MVCrossCheck info_x1_x4: cycles=%u\n" : text});
  });
}

int Refine32x32(PairFlow& flow) {
  const RefineConfig& config = flow.c.mc_config->ref32;
  if (!config.EN_REF || !RequireRefine32Pitch(__func__, config)) return ZOX_OK;
  const int status = WithWorkArea(flow, kRefine32Area, [&] {
    uint32_t directions[] = {BW, FW};
    flow.batch({{0, Refinement32x32Dir_cmd, &directions[BW]}, {1, Refinement32x32Dir_cmd, &directions[FW]}});
    flow.lap("OutlierCorrectionByCandidateSearch32x32: cycles=%u\n");
  });
  if (status != ZOX_OK) return status;
  return WithWorkArea(flow, kCrossCheckArea, [&] {
    CrossCheck32x32(flow.c);
    flow.lap("MVCrossCheck2 info_x4: cycles=%u\n");
  });
}

int Refine8x8(PairFlow& flow) {
  const RefineConfig& config = flow.c.mc_config->ref8;
  if (!config.EN_REF || !RequireRefine8Pitch(__func__, config)) return ZOX_OK;
  const int status = WithWorkArea(flow, kRefine8Area, [&] {
    Refine8Form form = flow.form == Form::ref ? Refine8Form::kPlain : Refine8Form::kVector;
    if (form == Refine8Form::kPlain) TraceRefine8Settings(*flow.c.mc_config);
    flow.bands(Refinement8x8_cmd, flow.workers(), &form);
    const char* text = "OutlierCorrectionByCandidateSearch8x8: cycles=%u\n";
    flow.lap({text, text,
              flow.workers() > 2 ? "OutlierCorrectionByCandidateSearch8x8_ver1: cycles=%u\n"
                                 : "OutlierCorrectionByCandidateSearch8x8_ver2: cycles=%u\n"});
  });
  if (status != ZOX_OK) return status;
  return WithWorkArea(flow, kCrossCheckArea, [&] {
    CrossCheck8x8(flow.c);
    flow.lap("MVCrossCheck2 info_x1: cycles=%u\n");
  });
}

using Step = int (*)(PairFlow&);

// Until one fails. Each step's cycles are its own.
template <size_t kCount>
int RunSteps(PairFlow& flow, const Step (&steps)[kCount]) {
  for (const Step step : steps) {
    flow.cycles();
    if (const int status = step(flow)) return status;
  }
  return ZOX_OK;
}

// Software also steps in when the engine fails.
int Refine(PairFlow& flow) {
  const bool lend_vtcm = flow.form == Form::par;
  if (lend_vtcm) flow.vtcm->Release();
  const bool engine_delivered = RunEngines(flow);
  if (engine_delivered) TakeEngineResults(flow);
  if (lend_vtcm) {
    if (const int status = flow.vtcm->HeapTabSetup(/*release_on_failure=*/true)) return status;
  }
  if (engine_delivered) return ZOX_OK;

  flow.trace(ParOnly("Using SW Refinement\n"));
  return RunSteps(flow, {CheckBothLevels, Refine32x32, Refine8x8});
}

// ---- What motion compensation handles badly ----

int MarkSmallObjects(PairFlow& flow) {
  Ctx& c = flow.c;
  const MvArrDesc_s* const matches = &c.sad_match[BW];
  if (flow.form == Form::ref) {
    SmallObjectHandling(&c.stats[PREV].level[0], &c.stats[NEXT].level[0], matches, c.mc_config, &c.info.level[0]);
  } else {
    SEBU_SmallObjectHandling(&c.stats[NEXT].level[0], matches, c.mc_config, &c.info.level[0], BW, /*part=*/0);
    SEBU_SmallObjectHandling(&c.stats[PREV].level[0], matches, c.mc_config, &c.info.level[0], FW, /*part=*/0);
  }
  flow.lap(ParOnly("SmallObjHandling: cycles=%u\n"));
  return ZOX_OK;
}

// Before the overlay step changes the vectors.
int DetectScrolling(PairFlow& flow) {
  Ctx& c = flow.c;
  c.scroll = false;
  if (c.mc_config->fallback.EN_FB && c.mc_config->fallback.SCROLL_FB_EN) {
    c.scroll = FallbackScrollMotion(&c.mv_out[BW].level[0], &c.mv_out[FW].level[0]);
    flow.lap("FallbackForLargeMotionStillBackground: cycles=%u\n");
  }
  return ZOX_OK;
}

int HoldOverlaysStill(PairFlow& flow) {
  Ctx& c = flow.c;
  if (!c.mc_config->interp.osd_en) return ZOX_OK;
  MvArrDesc_s* const backward = &c.mv_out[BW].level[0];
  MvArrDesc_s* const forward = &c.mv_out[FW].level[0];
  OSD_handling(backward, forward, &c.mv_last[BW], &c.mv_last[FW], &c.info.level[0], c.mc_config,
               &c.stats[PREV].level[0], &c.stats[NEXT].level[0], &c.sad_zero, c.first_frame);
  flow.lap("OSD_handling: cycles=%u\n");

  if (c.mc_config->interp.xhair_en) {
    const int status = WithWorkArea(flow, kCrosshairArea, [&] {
      CrosshairDetection(&c.frame[PREV], &c.frame[NEXT], &c.dim, backward, forward, &c.mv_last[BW], &c.mv_last[FW],
                         &c.info.level[0], c.mc_config, c.first_frame);
    });
    if (status != ZOX_OK) return status;
  }
  flow.lap("CrosshairDetection: cycles=%u\n");

  for (const uint32_t direction : {BW, FW}) CopyWordField(c.mv_out[direction].level[0], c.mv_last[direction]);
  return ZOX_OK;
}

int DecideGlobalFallback(PairFlow& flow) {
  Ctx& c = flow.c;
  if (!c.mc_config->fallback.EN_FB || !c.mc_config->fallback.EN_GFB) return ZOX_OK;
  return WithWorkArea(flow, kGlobalFallbackArea, [&] {
    GlobalFallback(&c);
    c.scene_gfb_reset = false;
    flow.lap({nullptr, "SEBU_GlobalFallback: cycles=%u\n", "GlobalFallback cycles=%u\n"});
    if (c.scroll) c.gfb.factor = kFullFallback;
    PostSmartFallback(c);
    PostSceneFallback(c);
  });
}

int MarkLocalFallback(PairFlow& flow) {
  Ctx& c = flow.c;
  if (!c.mc_config->fallback.EN_FB) return ZOX_OK;
  LocalFallback(&c.info.level[0], &c.stats[PREV].level[0], &c.stats[NEXT].level[0], &c.gfb_change.level[0], c.mc_config,
                &c.gfb);
  flow.lap({"LocalFallback: cycles=%u\n", "SEBU_LocalFallback: cycles=%u\n", "LocalFallback: cycles=%u\n"});
  return ZOX_OK;
}

int MeasureForLocalFallback(PairFlow& flow) {
  Ctx& c = flow.c;
  if (!c.mc_config->local.LOCAL_FB_EN_UPDATELFBK) return ZOX_OK;
  MeanVector& backward = c.lfb_mean_mv[BW];
  MeanVector& forward = c.lfb_mean_mv[FW];
  c.lfb_edge_count = AnalyzeStatsForUpdateLocalFbk(
      &c.stats[PREV].level[0], &c.stats[NEXT].level[0], &c.mv_out[FW].level[0], &c.mv_out[BW].level[0], c.mc_config,
      &c.info_aux.level[0], &forward.x, &forward.y, &backward.x, &backward.y, &c.gfb_state.large_motion);
  const char* text = "SEBU_AnalyzeStatsForUpdateLocalFbk: cycles=%u\n";
  flow.lap({"AnalyzeStatsForUpdateLocalFbk: cycles=%u\n", text, text});
  flow.trace(SeqOnly("mv_bw_avg_x=%d, mv_bw_avg_y=%d, mv_fw_avg_x=%d, mv_fw_avg_y=%d\n"), backward.x, backward.y,
             forward.x, forward.y);
  return ZOX_OK;
}

int MarkOcclusions(PairFlow& flow) {
  return WithWorkArea(flow, kCoverMapArea, [&flow, &c = flow.c] {
    CoverUncoverMap(&c.mv_out[BW].level[0], &c.mv_out[FW].level[0], c.dim.width, c.dim.height, &c.info.level[0],
                    /*t=*/0, &c.bb_box, &c.mc_config->occlusion);
    flow.lap({"CoverUncoverMap: cycles=%u\n", "CoverUncoverMap=%u\n", "CoverUncoverMap: cycles=%u\n"});
  });
}

int ChooseGradientFilter(PairFlow& flow) {
  Ctx& c = flow.c;
  c.gradient_filter_mode = static_cast<uint8_t>(AnalyzeMVandEnableGradFilter(&c.mv_out[FW].level[0], c.mc_config));
  flow.trace("gradient_filter_mode=%d\n", c.gradient_filter_mode);
  return ZOX_OK;
}

constexpr Step kSteps[] = {
    FindBlackBorders,         // the three boxes
    Refine,                   // vectors, cross-check bits, SAD fields
    MarkSmallObjects,         // info bits
    DetectScrolling,          // scroll
    HoldOverlaysStill,        // vectors, mv_last
    DecideGlobalFallback,     // gfb
    MarkLocalFallback,        // info bits, by gfb
    MeasureForLocalFallback,  // info_aux and the lfb_ fields
    MarkOcclusions,           // info bits
    ChooseGradientFilter,     // gradient_filter_mode
};

}  // namespace

int RefineStage(PairFlow& flow) { return RunSteps(flow, kSteps); }

FramePair Refine8Frames(const Ctx& c) {
  if (c.mc_config->ref8.EN_MVR_FULLRES_NO_OVERLAP) return {c.frame[PREV], c.frame[NEXT], c.dim};
  return {c.mc_x2[PREV], c.mc_x2[NEXT], c.mc_x2_dim};
}

}  // namespace zod::algo::mv_post_proc::impl
