// The last stage of a frame pair: makes the vectors in mv_out trustworthy, and works out the info words and the
// metadata. RefineStage at the end of the file is the order.
//
// A step is a row of a table: when it runs, its kernel calls, its trace line, and the fast memory that its vector
// kernel is entitled to. RunSteps holds that memory, so that the stage's demand on the heap is right; fields and frames
// stay where they are.
#include "algo/core/frame_box.h"
#include "algo/fallback/border_rules.h"
#include "algo/kernels/word_fields.h"
#include "algo/mv_post_proc/cmds.h"
#include "algo/mv_post_proc/gate.h"
#include "algo/mv_post_proc/global_fallback.h"
#include "algo/mv_post_proc/pair.h"
#include "algo/project/project.h"

namespace zod::algo::mv_post_proc::impl {
namespace {

// Bytes of fast memory in the sequential form, and for all workers together in the parallel one.
struct WorkAreaSize {
  // The reference form takes this size too, since RunSteps asks only whether the form is parallel.
  uint32_t seq = 0;
  uint32_t par = 0;
};

// A null text in the label means no trace line for that form, and an area of 0 bytes means that no
// block is requested. The function pointers carry no state, so whatever a step needs has to come
// from the flow.
struct Step {
  bool (*runs)(const PairFlow&);
  void (*work)(PairFlow&);
  Label label = nullptr;
  WorkAreaSize area = {};
};

// Until a work area is refused.
template <size_t kCount>
int RunSteps(PairFlow& flow, const Step (&steps)[kCount]) {
  const bool parallel = flow.form == Form::par;
  for (const Step& step : steps) {
    // Asked when the step's turn comes, so a condition sees what earlier steps have changed.
    if (!step.runs(flow)) continue;
    // Drops the cycles since the last lap, so that the line of this step covers its memory request
    // and its work but nothing before them.
    flow.cycles();
    const uint32_t bytes = parallel ? step.area.par : step.area.seq;
    // The block lives to the end of this iteration, so it outlasts the work, and the areas of two
    // steps are not held together. A step without bytes gets a default Block, which has to test
    // true or the run would end here.
    const Block area = bytes != 0 ? flow.block(bytes, /*one_page=*/true) : Block();
    if (!area) {
      // Steps already done keep their effect; the rest of the table is dropped and the status ends
      // the stage.
      return ZOX_FAIL_AS(parallel ? "McMVOriginalProcessing_task" : "SEBU_McMVOriginalProcessing", ZOX_FAILED,
                         "%s: VTCM Request failure...Aborting.\n");
    }
    step.work(flow);
    flow.lap(step.label);
  }
  return ZOX_OK;
}

bool Always(const PairFlow&) { return true; }
bool InReferenceForm(const PairFlow& flow) { return flow.form == Form::ref; }
// The condition is a template argument so that the result is still a plain function and fits
// Step::runs, which a capturing lambda would not.
template <bool (*kRuns)(const PairFlow&)>
bool Not(const PairFlow& flow) {
  return !kRuns(flow);
}

// ---- Black borders ----

void TraceBorderSettings(PairFlow& flow) {
  const Ctx& c = flow.c;
  const BlackBorderConfig& s = c.mc_config->border;
  // Logs first_frame itself, because is_first_black_border gets its value for this pair only in
  // the next step.
  ZOX_LOG(ZOX_LOG_LOW, "is_first_black_border=%d\n", c.first_frame);
  // The values are logged without names, one to a line, so their order in these two lists is what
  // tells them apart.
  const int whole[] = {s.BLACK_BORDER_DETECT_EN, s.bb_log2_blk_size,    s.bb_outer_margin_blks, s.bb_guard_en,
                       s.bb_blk_count,           s.bb_blk_temp_var_thr, s.bb_pix_refine_pct,    s.bb_guard_pix};
  const float real[] = {s.bb_blk_mean_thr,      s.bb_blk_var_thr_min,   s.bb_blk_var_thr_max, s.bb_blk_var_luma_norm,
                        s.bb_blk_temp_mean_thr, s.bb_pix_mean_thr,      s.bb_pix_var_thr_min, s.bb_pix_var_thr_max,
                        s.bb_pix_var_luma_norm, s.bb_pix_blk_var_scale, s.bb_pix_blk_var_cap, s.bb_pix_mean_thr2};
  for (const int value : whole) ZOX_LOG(ZOX_LOG_LOW, "%d\n", value);
  for (const float value : real) ZOX_LOG(ZOX_LOG_LOW, "%.4f\n", value);
}

// `kind` goes in front of the numbers: with "blk " and a top of 2 the text reads "Top border blk
// 2".
void TraceBox(const char* kind, const black_border_coords_t& box) {
  ZOX_LOG(ZOX_LOG_LOW, "Coordinates: Top border %s%d Bottom border %s%d\n", kind, box.top, kind, box.bottom);
  ZOX_LOG(ZOX_LOG_LOW, "Coordinates: Left border %s%d Right border %s%d\n", kind, box.left, kind, box.right);
}

void TraceBoxes(PairFlow& flow) {
  TraceBox("", flow.c.bb_box);
  TraceBox("blk ", flow.c.bb_block);
  TraceBox("outer ", flow.c.bb_outer);
}

void FindBlackBorders(PairFlow& flow) {
  Ctx& c = flow.c;
  c.is_first_black_border = c.first_frame;
  // The default for a pair without detection: the block box, the outer box and later the occlusion
  // map then work from the whole frame.
  c.bb_box = WholeFrameBox(c.dim);
  if (c.mc_config->border.BLACK_BORDER_DETECT_EN) {
    black_border_detect_seq(&c.bb_box, &c.bb_ctx, c.is_first_black_border, &c.frame[PREV], &c.stats[PREV].level[0],
                            &c.frame[NEXT], &c.stats[NEXT].level[0], &c.dim, c.mc_config);
  }
  // The order matters: the block box comes from the pixel box, and the outer box from the block
  // box.
  black_border_detect_get_blk_border(&c.bb_block, &c.bb_box, c.mc_config);
  get_black_border_outer(&c.bb_outer, &c.bb_block, c.mc_config, c.dim.width, c.dim.height);
}

constexpr Step kBorderSteps[] = {
    {InReferenceForm, TraceBorderSettings},
    {Always, FindBlackBorders, "black_border_detect: cycles=%u\n"},
    {InReferenceForm, TraceBoxes},
};

// ---- Refinement by the engine ----

// Runs the engine and, in the parallel form, super resolution. Returns whether the engine has delivered.
bool RunEngines(PairFlow& flow) {
  Ctx& c = flow.c;
  // A failure here is not added to flow.status; returning false is enough to send Refine to the
  // software path. These forms do not start super resolution here.
  if (flow.form != Form::par) return c.use_hw_mvr && RunMvr(c) == ZOX_OK;
  if (!c.use_hw_mvr) {
    // No engine run to pair it with, so the caller does the upscaling itself. Without a session
    // this returns at once, and a failure is noted but does not end the stage.
    flow.status |= RunSuperRes(c);
    return false;
  }

  ZOX_LOG(ZOX_LOG_LOW, "Using HW MVR\n");
  // Starts as a failure, so that software takes over if the command ends without reporting a
  // result.
  int status = ZOX_FAILED;
  // With a session the two engines run as separate lanes, so neither may depend on the other's
  // results.
  if (c.super_res != nullptr) {
    flow.batch({{0, RunMvr_cmd, &status}, {1, RunSuperRes_cmd}});
  } else {
    // Two outcomes: the engine's own arrives in `status` and decides about the software path,
    // while the command's return value goes to flow.status.
    flow.status |= RunMvr_cmd(&c, &status);
  }
  flow.trace("MVR: SuperRes: %d cycles=%u\n", c.super_res != nullptr, flow.cycles());
  return status == ZOX_OK;
}

// Call this only after a successful run. Until then the engine's vectors lie apart from mv_out,
// which is why software can still start from the unrefined vectors when the engine fails.
void TakeEngineResults(PairFlow& flow) {
  uint32_t quarters[] = {1, 2, 3, 4};
  uint32_t directions[] = {BW, FW};
  // The lanes point into the two local arrays, so the batch has to be finished when this call
  // returns. Metadata quarters and vector directions are independent and need no order among
  // themselves.
  flow.batch({{0, TranslateMvrResults_cmd, &quarters[0]},
              {1, TranslateMvrResults_cmd, &quarters[1]},
              {2, TranslateMvrResults_cmd, &quarters[2]},
              {3, TranslateMvrResults_cmd, &quarters[3]},
              {4, CopyRefinedMV_cmd, &directions[BW]},
              {5, CopyRefinedMV_cmd, &directions[FW]}});
  LapFused(flow, {ParOnly("Copy MVR refined mv: cycles=%u\n"), ParOnly("TranslateMvrMetadata: cycles=%u\n")});
}

// ---- Refinement in software ----

void CrossCheck8x8(PairFlow& flow) {
  // Level 0 holds the 8x8 vectors and level 2 the 32x32 ones (8 << 2 = 32), each with its own info
  // words and thresholds.
  Ctx& c = flow.c;
  MVCrossCheck(&c.mv_out[BW].level[0], &c.mv_out[FW].level[0], &c.info.level[0], &c.mc_config->xchk8);
}

void CrossCheck32x32(PairFlow& flow) {
  Ctx& c = flow.c;
  MVCrossCheck(&c.mv_out[BW].level[2], &c.mv_out[FW].level[2], &c.info.level[2], &c.mc_config->xchk32);
}

void CrossCheckBoth(PairFlow& flow) {
  CrossCheck8x8(flow);
  CrossCheck32x32(flow);
}

// For pairs without motion estimation, whose level 2 has to be derived from level 0 before it can
// be cross-checked.
void Make32x32Vectors(PairFlow& flow) {
  for (const uint32_t direction : {BW, FW}) load_mvecs_block_median_filter(flow.c, direction);
}

void Refine32x32(PairFlow& flow) {
  uint32_t directions[] = {BW, FW};
  // One lane for a direction, so more than two workers bring no gain here.
  flow.batch({{0, Refinement32x32Dir_cmd, &directions[BW]}, {1, Refinement32x32Dir_cmd, &directions[FW]}});
}

void Refine8x8(PairFlow& flow) {
  // The sequential and the parallel form share the vector kernel; the plain one serves as the
  // reference. `form` is handed over by address and has to outlive the bands.
  Refine8Form form = flow.form == Form::ref ? Refine8Form::kPlain : Refine8Form::kVector;
  if (form == Refine8Form::kPlain) TraceRefine8Settings(*flow.c.mc_config);
  flow.bands(Refinement8x8_cmd, flow.workers(), &form);
}

bool Estimated(const PairFlow& flow) { return flow.c.me_enable; }  // which has left 32x32 vectors
bool ChecksBothAtOnce(const PairFlow& flow) { return flow.form == Form::par && Estimated(flow); }
bool HasManyWorkers(const PairFlow& flow) { return flow.workers() > 2; }

// In the parallel form the first checks get 512 bytes and the repeated ones 256; the sequential
// forms need 128 for either.
constexpr WorkAreaSize kFirstCheckArea = {128, 4 * 128};
constexpr WorkAreaSize kSecondCheckArea = {128, 2 * 128};
constexpr WorkAreaSize kRefine8Area = {2048, 2 * 4096};

// With estimation in the parallel form just the last row runs. Otherwise the first and third run,
// with the second between them if level 2 is still to be made. In the parallel form without
// estimation the 8x8 check therefore runs without a trace line.
constexpr Step kCheckSteps[] = {
    {Not<ChecksBothAtOnce>, CrossCheck8x8, RefAndSeq("MVCrossCheck info_x1: cycles=%u\n"), kFirstCheckArea},
    {Not<Estimated>, Make32x32Vectors, "Generate32x32MVs: cycles=%u\n"},
    {Not<ChecksBothAtOnce>, CrossCheck32x32, "MVCrossCheck info_x4: cycles=%u\n", kFirstCheckArea},
    {ChecksBothAtOnce, CrossCheckBoth, "MVCrossCheck info_x1_x4: cycles=%u\n", kFirstCheckArea},
};

// Refinement changes the vectors, which makes the info words of the first check stale, so the
// check is repeated. The parallel area is 10240 bytes for each of the two direction lanes.
constexpr Step kRefine32Steps[] = {
    {Always, Refine32x32, "OutlierCorrectionByCandidateSearch32x32: cycles=%u\n", {10240, 2 * 10240}},
    {Always, CrossCheck32x32, "MVCrossCheck2 info_x4: cycles=%u\n", kSecondCheckArea},
};

// The first two rows exclude each other and do the same work with the same area; they differ in
// the trace text alone. In the parallel form 3 workers trace ver1 and 2 workers trace ver2.
constexpr Step kRefine8Steps[] = {
    {HasManyWorkers, Refine8x8, "OutlierCorrectionByCandidateSearch8x8_ver1: cycles=%u\n", kRefine8Area},
    {Not<HasManyWorkers>, Refine8x8,
     OrParallel("OutlierCorrectionByCandidateSearch8x8: cycles=%u\n",
                "OutlierCorrectionByCandidateSearch8x8_ver2: cycles=%u\n"),
     kRefine8Area},
    {Always, CrossCheck8x8, "MVCrossCheck2 info_x1: cycles=%u\n", kSecondCheckArea},
};

int RefineInSoftware(PairFlow& flow) {
  const McConfig& config = *flow.c.mc_config;
  flow.trace(ParOnly("Using SW Refinement\n"));
  // Runs even if both refinements are off, so that the info words exist for the later steps.
  if (const int status = RunSteps(flow, kCheckSteps)) return status;
  // A level that is switched off or whose pitch is refused is skipped without an error; the other
  // level is still tried.
  if (config.ref32.EN_REF && RequireRefine32Pitch("Refine32x32", config.ref32)) {
    if (const int status = RunSteps(flow, kRefine32Steps)) return status;
  }
  return config.ref8.EN_REF && RequireRefine8Pitch("Refine8x8", config.ref8) ? RunSteps(flow, kRefine8Steps) : ZOX_OK;
}

// Software also steps in when the engine fails.
int Refine(PairFlow& flow) {
  // The parallel form gives up its fast memory while the engines run. Nothing between Release and
  // HeapTabSetup may ask the flow for a block, and that includes TakeEngineResults.
  const bool lend_vtcm = flow.form == Form::par;
  flow.cycles();
  if (lend_vtcm) flow.vtcm->Release();
  const bool engine_delivered = RunEngines(flow);
  if (engine_delivered) TakeEngineResults(flow);
  if (lend_vtcm) {
    // The later steps request their areas from this heap, so a failure ends the stage even if the
    // engine has delivered.
    if (const int status = flow.vtcm->HeapTabSetup(/*release_on_failure=*/true)) return status;
  }
  return engine_delivered ? ZOX_OK : RefineInSoftware(flow);
}

// ---- What motion compensation handles badly ----

void MarkSmallObjects(PairFlow& flow) {
  Ctx& c = flow.c;
  // Both directions are judged by the backward matches.
  const MvArrDesc_s* const matches = &c.sad_match[BW];
  if (flow.form == Form::ref) {
    SmallObjectHandling(&c.stats[PREV].level[0], &c.stats[NEXT].level[0], matches, c.mc_config, &c.info.level[0]);
  } else {
    // The backward pass goes with the statistics of the next frame, the forward pass with those of
    // the previous one. Both work on the same info words, so they run one after the other.
    SEBU_SmallObjectHandling(&c.stats[NEXT].level[0], matches, c.mc_config, &c.info.level[0], BW, /*part=*/0);
    SEBU_SmallObjectHandling(&c.stats[PREV].level[0], matches, c.mc_config, &c.info.level[0], FW, /*part=*/0);
  }
}

// Before the overlay step changes the vectors.
void DetectScrolling(PairFlow& flow) {
  Ctx& c = flow.c;
  c.scroll = FallbackScrollMotion(&c.mv_out[BW].level[0], &c.mv_out[FW].level[0]);
}

void HoldOverlaysStill(PairFlow& flow) {
  Ctx& c = flow.c;
  // Works with the vectors of the last pair in mv_last. first_frame tells the kernel that there
  // has been no such pair yet.
  OSD_handling(&c.mv_out[BW].level[0], &c.mv_out[FW].level[0], &c.mv_last[BW], &c.mv_last[FW], &c.info.level[0],
               c.mc_config, &c.stats[PREV].level[0], &c.stats[NEXT].level[0], &c.sad_zero, c.first_frame);
}

void HoldCrosshairStill(PairFlow& flow) {
  Ctx& c = flow.c;
  CrosshairDetection(&c.frame[PREV], &c.frame[NEXT], &c.dim, &c.mv_out[BW].level[0], &c.mv_out[FW].level[0],
                     &c.mv_last[BW], &c.mv_last[FW], &c.info.level[0], c.mc_config, c.first_frame);
}

// Has to follow both overlay steps: they still need the last pair's vectors, and the next pair is
// to see the vectors as corrected here.
void KeepVectorsForNextPair(PairFlow& flow) {
  for (const uint32_t direction : {BW, FW}) CopyWordField(flow.c.mv_out[direction].level[0], flow.c.mv_last[direction]);
}

void DecideGlobalFallback(PairFlow& flow) {
  Ctx& c = flow.c;
  GlobalFallback(&c);
  // Cleared between the decision and the two steps that follow it, so a flag set by those steps
  // survives this function.
  c.scene_gfb_reset = false;
  // Detected scrolling overrides the computed factor. It comes before the two Post steps, so they
  // start from the override.
  if (c.scroll) c.gfb.factor = kFullFallback;
  PostSmartFallback(c);
  PostSceneFallback(c);
}

// What an earlier pair's decision has left does not hold for this one.
void DropGlobalDecision(PairFlow& flow) {
  // Local fallback can be on while global fallback is off, and it reads c.gfb; it then has to find
  // zeros.
  flow.c.gfb = {};
  flow.c.gfb_state.large_motion = 0;
}

void MarkLocalFallback(PairFlow& flow) {
  Ctx& c = flow.c;
  LocalFallback(&c.info.level[0], &c.stats[PREV].level[0], &c.stats[NEXT].level[0], &c.gfb_change.level[0], c.mc_config,
                &c.gfb);
}

void MeasureForLocalFallback(PairFlow& flow) {
  Ctx& c = flow.c;
  // The names rest on the order of the two elements in lfb_mean_mv; TraceMeanVectors unpacks it
  // the same way. The kernel takes forward before backward, so watch the argument order.
  auto& [backward, forward] = c.lfb_mean_mv;
  c.lfb_edge_count = AnalyzeStatsForUpdateLocalFbk(
      &c.stats[PREV].level[0], &c.stats[NEXT].level[0], &c.mv_out[FW].level[0], &c.mv_out[BW].level[0], c.mc_config,
      &c.info_aux.level[0], &forward.x, &forward.y, &backward.x, &backward.y, &c.gfb_state.large_motion);
}

void TraceMeanVectors(PairFlow& flow) {
  const auto& [backward, forward] = flow.c.lfb_mean_mv;
  flow.trace(SeqOnly("mv_bw_avg_x=%d, mv_bw_avg_y=%d, mv_fw_avg_x=%d, mv_fw_avg_y=%d\n"), backward.x, backward.y,
             forward.x, forward.y);
}

void MarkOcclusions(PairFlow& flow) {
  Ctx& c = flow.c;
  // Needs bb_box from the border steps, and comes after the overlay steps so that it judges the
  // vectors as they will be used.
  CoverUncoverMap(&c.mv_out[BW].level[0], &c.mv_out[FW].level[0], c.dim.width, c.dim.height, &c.info.level[0],
                  /*t=*/0, &c.bb_box, &c.mc_config->occlusion);
}

void ChooseGradientFilter(PairFlow& flow) {
  Ctx& c = flow.c;
  // The result is 0, 1 or 2, so the cast loses nothing.
  c.gradient_filter_mode = static_cast<uint8_t>(AnalyzeMVandEnableGradFilter(&c.mv_out[FW].level[0], c.mc_config));
  flow.trace("gradient_filter_mode=%d\n", c.gradient_filter_mode);
}

bool WithOverlays(const PairFlow& flow) { return flow.c.mc_config->interp.osd_en; }
// xhair_en has no effect without osd_en; in the same way EN_FB gates scrolling and global
// fallback, but not the local update.
bool WithCrosshair(const PairFlow& flow) { return WithOverlays(flow) && flow.c.mc_config->interp.xhair_en; }
bool WithOverlaysOnly(const PairFlow& flow) { return WithOverlays(flow) && !WithCrosshair(flow); }
bool WithFallbacks(const PairFlow& flow) { return flow.c.mc_config->fallback.EN_FB; }
bool WithScrolling(const PairFlow& flow) { return WithFallbacks(flow) && flow.c.mc_config->fallback.SCROLL_FB_EN; }
bool WithGlobalFallback(const PairFlow& flow) { return WithFallbacks(flow) && flow.c.mc_config->fallback.EN_GFB; }
bool WithLocalUpdate(const PairFlow& flow) { return flow.c.mc_config->local.LOCAL_FB_EN_UPDATELFBK; }

constexpr Label kCrosshairLabel = "CrosshairDetection: cycles=%u\n";
constexpr Label kGlobalLabel = {nullptr, "SEBU_GlobalFallback: cycles=%u\n", "GlobalFallback cycles=%u\n"};
constexpr Label kLocalLabel = {"LocalFallback: cycles=%u\n", "SEBU_LocalFallback: cycles=%u\n",
                               "LocalFallback: cycles=%u\n"};
constexpr Label kMeasureLabel = {"AnalyzeStatsForUpdateLocalFbk: cycles=%u\n",
                                 "SEBU_AnalyzeStatsForUpdateLocalFbk: cycles=%u\n",
                                 "SEBU_AnalyzeStatsForUpdateLocalFbk: cycles=%u\n"};
constexpr Label kOcclusionLabel = {"CoverUncoverMap: cycles=%u\n", "CoverUncoverMap=%u\n",
                                   "CoverUncoverMap: cycles=%u\n"};

// Order carries meaning: scrolling is detected on vectors that overlays have not touched, mv_last
// is refreshed after its last reader, and the global decision, made or dropped, precedes local
// fallback. The empty step only keeps the crosshair line in the trace when overlays run without
// crosshair detection.
constexpr Step kSteps[] = {
    {Always, MarkSmallObjects, ParOnly("SmallObjHandling: cycles=%u\n")},
    {WithScrolling, DetectScrolling, "FallbackForLargeMotionStillBackground: cycles=%u\n"},
    {WithOverlays, HoldOverlaysStill, "OSD_handling: cycles=%u\n"},
    {WithCrosshair, HoldCrosshairStill, kCrosshairLabel, {512, 3072}},
    {WithOverlaysOnly, [](PairFlow&) {}, kCrosshairLabel},
    {WithOverlays, KeepVectorsForNextPair},
    {WithGlobalFallback, DecideGlobalFallback, kGlobalLabel, {62464, kGlobalStatsAreaBytes}},
    {Not<WithGlobalFallback>, DropGlobalDecision},
    {WithFallbacks, MarkLocalFallback, kLocalLabel},
    {WithLocalUpdate, MeasureForLocalFallback, kMeasureLabel},
    {WithLocalUpdate, TraceMeanVectors},
    {Always, MarkOcclusions, kOcclusionLabel, {512, 512}},
    {Always, ChooseGradientFilter},
};

}  // namespace

int RefineStage(PairFlow& flow) {
  // Scroll detection may be switched off, and DecideGlobalFallback would then act on the answer of
  // an earlier pair.
  flow.c.scroll = false;
  if (const int status = RunSteps(flow, kBorderSteps)) return status;
  if (const int status = Refine(flow)) return status;
  return RunSteps(flow, kSteps);
}

FramePair Refine8Frames(const Ctx& c) {
  // The size travels with the images it belongs to. The reduced images have to be built for this
  // pair before the second form is of use.
  if (c.mc_config->ref8.EN_MVR_FULLRES_NO_OVERLAP) return {c.frame[PREV], c.frame[NEXT], c.dim};
  return {c.mc_x2[PREV], c.mc_x2[NEXT], c.mc_x2_dim};
}

}  // namespace zod::algo::mv_post_proc::impl
