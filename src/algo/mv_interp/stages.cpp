// The kernels of one output, in their order.
#include <algorithm>

#include "algo/fallback/fallback.h"
#include "algo/kernels/mv_kernels.h"
#include "algo/kernels/word_fields.h"
#include "algo/mv_interp/output.h"
#include "algo/project/project.h"

namespace zod::algo::mv_interp::impl {
namespace {

// What belongs to one direction. It is also the record of the command.
struct Side {
  uint32_t dir;
  int32_t t;
  // Level 0 of the pair's own field, which outlives this output; projected is the caller's field
  // and holds the vectors of this output alone.
  MvArrDesc_s* source;
  MvArrDesc_s* projected;
  MvArrDesc_s* copy;
  // Two byte planes, in the halves of a field of words that is free until the next stage.
  uint8_t* arrivals;
  uint8_t* divergence;
};

// The batch gets the addresses of these two records, so the object has to stay where it is until
// both commands are done. MVProjection keeps it on its stack through all its steps.
struct Sides {
  Side bwd;
  Side fwd;

  // Compares the direction and not the address, because the loops below run over copies of the two
  // sides. The reference returned is to the member itself.
  const Side& OppositeOf(const Side& side) const { return side.dir == kBackward ? fwd : bwd; }
};

// Bytes of one plane. It counts a full row of kMvRowElements whatever the number of columns in
// use, so the second plane of a side starts at the same offset for each frame width.
size_t BytePlaneSize(const MvInterpCtx& c) { return size_t{kMvRowElements} * c.info_prj.rows; }

// The two working fields of the local fallback update are lent out here, one to each direction, so
// that the two commands write to separate memory. UpdateLocalFbk gets the same fields in the
// processing stage, so no step may use arrivals or divergence once that stage has begun.
Sides SidesOf(MvInterpCtx& c, int32_t t) {
  uint8_t* bwd_planes = c.info_lfb_backup.row<uint8_t>(0);
  uint8_t* fwd_planes = c.info_lfb_scratch.row<uint8_t>(0);
  return {
      {kBackward, t, &c.mv_bwd.level[0], &c.out_mv_bwd, &c.mv_bwd_prj_copy, bwd_planes, bwd_planes + BytePlaneSize(c)},
      {kForward, t, &c.mv_fwd.level[0], &c.out_mv_fwd, &c.mv_fwd_prj_copy, fwd_planes, fwd_planes + BytePlaneSize(c)}};
}

// Projection and divergence search, into the side's own planes. It is the only work that goes to the workers: every
// other step is over sooner than they could wake up and fetch its fields into their caches.
int MV8Projection_cmd(MvInterpCtx* c, void* rec) {
  if (rec == nullptr) return ZOX_FAIL(ZOX_FAILED, "%s: Invalid arguments.\n");
  const Side& side = *static_cast<Side*>(rec);
  // The borrowed memory still holds what its last user left there, so both planes have to start
  // from zero.
  std::fill_n(side.arrivals, BytePlaneSize(*c), 0);
  std::fill_n(side.divergence, BytePlaneSize(*c), 0);
  ProjectVectors(*side.source, c->info_prj, side.t, side.dir, *side.projected, side.arrivals);
  find_divergence_areas(side.source, &c->info_prj, c->frame_dim.width, c->frame_dim.height, side.divergence, side.dir,
                        side.t, &c->bb_box, &c->mc_config->occlusion);
  return ZOX_OK;
}

// ---- The steps of the projection stage ----

void Project(OutputFlow& flow, Sides& sides) {
  flow.batch({{0, MV8Projection_cmd, &sides.bwd}, {1, MV8Projection_cmd, &sides.fwd}});
  // Both directions go into the one field prj_flags. That is why the arrivals are recorded here,
  // one direction after the other, and not inside commands that may run at the same time.
  for (const Side& side : {sides.bwd, sides.fwd}) {
    RecordArrivals(side.arrivals, side.dir, flow.c.info_prj, flow.c.prj_flags);
  }
  flow.lap({"2 x Project_mv8=%u\n", "2 x SEBU_Project_mv8=%u\n", "2 x Project_mv8=%u\n"});
}

void MarkOcclusions(OutputFlow& flow, Sides& sides) {
  MvInterpCtx& c = flow.c;
  // The merge brings the marks of both directions together in the backward plane, the only one
  // that the next kernel gets.
  SEBU_Divergence_Merge(sides.bwd.divergence, sides.fwd.divergence, c.info_prj.cols, c.info_prj.rows);
  SEBU_CoverUncoverMap_border_nodiv_vtcm(sides.bwd.divergence, &c.info_prj, sides.bwd.t, &c.mc_config->occlusion,
                                         /*quota=*/0, /*no_threads=*/1);
  flow.lap("CoverUncoverMap=%u\n");
  flow.trace({nullptr, "SEBU_CoverUncoverMap=%u\n", nullptr}, 0);
  // Frozen after the marking and before the fixes. Both directions of FixOcclusions, and later
  // FixOverlays, get this snapshot beside info_prj, so what the backward pass writes to info_prj
  // does not reach the forward pass through it.
  CopyWordField(c.info_prj, c.info_snap.level[0]);
}

// The parallel form traces a step of both directions as one, with the index of its last row.
void LapBothSides(OutputFlow& flow, const char* text) {
  if (flow.form == Form::par) flow.lap(text, flow.c.info_prj.rows - 1);
}

void LapOneSide(OutputFlow& flow, const char* ref, const char* seq) {
  if (flow.form != Form::par) flow.lap({ref, seq, nullptr});
}

void FixOcclusions(OutputFlow& flow, Sides& sides) {
  MvInterpCtx& c = flow.c;
  // The order counts: the forward pass gets the backward vectors as the first pass has left them,
  // while the backward pass gets forward vectors that are not fixed yet.
  for (const Side& own : {sides.bwd, sides.fwd}) {
    const Side& other = sides.OppositeOf(own);
    FixOccludedAreas(own.source, other.source, own.projected, other.projected, &c.info_snap.level[0], &c.info_prj,
                     own.t, own.dir, &c.mc_config->projection);
    LapOneSide(flow, "FixOccludedAreas=%u\n", "SEBU_FixOccludedAreas=%u\n");
  }
  LapBothSides(flow, "FixOccludedAreas=%u, loop_cnt=%d\n");
}

void FillHolesAndMark(OutputFlow& flow, Sides& sides) {
  MvInterpCtx& c = flow.c;
  // Both directions are filled before either is marked. The two kernels share info_prj, so in a
  // single loop the forward filling would run on an info_prj that the backward marking has already
  // been through.
  for (const Side& side : {sides.bwd, sides.fwd}) {
    FillHoles(side.source, side.projected, &c.info_prj, &c.prj_flags, side.dir);
  }
  // Only the reference form gives the filling a lap of its own. In the other two it falls into the
  // next lap, whose text therefore names both steps.
  if (flow.form == Form::ref) flow.lap("2 x FillHoles=%u\n");
  for (const Side& side : {sides.bwd, sides.fwd}) {
    MarkCoverUncoverFallback(side.source, side.projected, &c.info_prj, side.t, side.dir, &c.mc_config->projection);
    LapOneSide(flow, "MarkCoverUncoverFallback=%u\n", "SEBU_MarkCoverUncoverFallback_FillHoles=%u\n");
  }
  LapBothSides(flow, "MarkCoverUncoverFallback_FillHoles=%u, loop_cnt=%d\n");
}

void FilterByMedian(OutputFlow& flow, Sides& sides) {
  MvInterpCtx& c = flow.c;
  for (const Side& side : {sides.bwd, sides.fwd}) {
    // The filter looks at neighbouring vectors, so it reads from a copy; in place it would take in
    // neighbours that are already filtered. The copy is used once more: UpdateLocalFbk gets it as
    // the vectors before filtering.
    CopyWordField(*side.projected, *side.copy);
    WeightedMedianFilter(side.copy, side.projected, &c.info_prj, side.dir, &c.mc_config->projection);
  }
  flow.lap(
      {"2 x WeightedMedianFilter=%u\n", "2 x SEBU_weighted_median_filter=%u\n", "2 x weighted_median_filter=%u\n"});
}

void FixOverlays(OutputFlow& flow, Sides& sides) {
  MvInterpCtx& c = flow.c;
  // Runs behind the median filter, so the vectors set here are not smoothed again, and the copies
  // that the filter read from do not have them.
  for (const Side& own : {sides.bwd, sides.fwd}) {
    const Side& other = sides.OppositeOf(own);
    FixOSDAreas(own.source, other.source, own.projected, other.projected, &c.info_snap.level[0], &c.info_prj,
                &c.prj_flags, own.dir, own.t, &c.mc_config->projection);
  }
  flow.lap({nullptr, "2 x FixOSDAreas=%u\n", "2 x FixOSDAreas=%u\n"});
}

// ---- The steps of the processing stage ----

void UpdateLocalFallback(OutputFlow& flow, int32_t t_prj) {
  MvInterpCtx& c = flow.c;
  if (flow.form == Form::par && c.gfb_factor == kFullFallback) return;  // it would change nothing
  // Has to run before MakeFallbackMap, which reads the gfb_factor that this call may raise. The
  // forward fields come before the backward ones in this argument list, unlike in most calls here.
  UpdateLocalFbk(&c.info_work, &c.prj_flags, &c.info_aux.level[0], &c.info_lfb_backup, &c.info_lfb_scratch,
                 &c.out_mv_fwd, &c.out_mv_bwd, &c.mv_fwd_prj_copy, &c.mv_bwd_prj_copy, c.mc_config, &c.gfb_factor,
                 &c.lfb_escalate, c.lfb_large_motion, c.lfb_edge_count, c.lfb_mean_fwd_x, c.lfb_mean_fwd_y,
                 c.lfb_mean_bwd_x, c.lfb_mean_bwd_y, t_prj);
  // The update runs as one piece, so its first pass is traced with the cycles of all.
  const uint32_t cycles = flow.cycles();
  flow.trace({nullptr, nullptr, "MvBufCopy1: cycles=%u\n"}, cycles);
  // The remaining passes are traced with 0 cycles, so that the lines of all passes still add up to
  // the total.
  for (const char* pass : {"K1", "MvBufCopy2", "K2", "MvBufCopy3", "K3", "K4"}) {
    flow.trace({nullptr, nullptr, "%s: cycles=%u\n"}, pass, 0);
  }
  flow.trace("UpdateLocalFbk: cycles=%u\n", cycles);
}

// Runs behind the local fallback update, which gets the vectors unclipped, and ahead of
// MakeFallbackMap, whose small-object step gets them clipped.
void ClipVectors(OutputFlow& flow) {
  MvInterpCtx& c = flow.c;
  const auto clip = flow.form == Form::ref ? ClipMVs : SEBU_ClipMVs_border;
  clip(&c.out_mv_bwd, c.frame_dim.width, c.frame_dim.height, &c.bb_box);
  clip(&c.out_mv_fwd, c.frame_dim.width, c.frame_dim.height, &c.bb_box);
  flow.lap("2 x ClipMVs: cycles=%u\n");
}

void MakeBlendMap(OutputFlow& flow) {
  MvInterpCtx& c = flow.c;
  // Overwrites the projection stage's snapshot, which no later step of this output needs.
  CopyWordField(c.info_work, c.info_snap.level[0]);
  // out_fb_map goes in here as well as in MakeFallbackMap. With EN_FB at 0 this is the only kernel
  // of the stage that gets it.
  CoverUncoverFactorComputation(&c.info_snap.level[0], &c.info_work, &c.blend_raw.level[0], &c.out_fb_map.level[0],
                                c.mc_config);
  constexpr const char* kFactors = "CoverUncoverFactorComputation: cycles=%u\n";
  flow.lap({kFactors, "SEBU_CoverUncoverFactorComputation: cycles=%u\n", kFactors});

  // The weights follow the phase that was asked for, not the one that the vectors were carried to.
  constexpr const char* kModulated = "ModulateBlendWeights: cycles=%u\n";
  if (c.mc_config->blend.BLENDWGT_EN_MODULATION != 0) {
    ModulateBlendWeights(&c.blend_raw.level[0], &c.out_blend_map.level[0], c.interp_pos, c.mc_config);
    flow.lap(kModulated);
  } else {
    // Without modulation the raw weights are the result, and they still have to reach the caller's
    // map.
    CopyWordField(c.blend_raw.level[0], c.out_blend_map.level[0]);
    flow.lap({nullptr, nullptr, kModulated});
  }
}

void MakeFallbackMap(OutputFlow& flow) {
  MvInterpCtx& c = flow.c;
  FallbackFactorComputation(&c.info_work, &c.out_fb_map.level[0], &c.bb_blk_box, c.mc_config, c.gfb_factor);
  constexpr const char* kFactors = "FallbackFactorComputation: cycles=%u\n";
  flow.lap({kFactors, "SEBU_FallbackFactorComputation: cycles=%u\n", kFactors});

  if (c.mc_config->fallback.FBK_SMALL_OBJ_FB_EN == 0) return;
  // Comes last because it takes finished results: the blend map, the clipped vectors and the
  // fallback map that the call above has worked on.
  ComputeSmallObjFB(&c.bb_blk_box, &c.out_blend_map.level[0], &c.info_work, c.mc_config, c.interp_pos, &c.out_mv_bwd,
                    &c.out_mv_fwd, &c.out_fb_map.level[0]);
  flow.lap("ComputeSmallObjFB: cycles=%u\n");
}

// ---- Work areas ----

// Bytes of fast memory that a step holds while it runs.
struct WorkArea {
  uint32_t sequential;
  uint32_t parallel;
};

// One text for each form, in the order ref, seq, par.
constexpr Label kProjectionStage = {nullptr, "SEBU_MVProjection", "MVProjection_task"};
constexpr Label kProcessingStage = {nullptr, "SEBU_MVInterpolationProcessing", "MVInterpolationProcessing_task"};

// Every form but the parallel one asks for the sequential size. The caller keeps the Block in
// scope while its step runs, since the reservation lasts only as long as that object.
Block Reserve(OutputFlow& flow, WorkArea area, const Label& stage) {
  Block block = flow.block(flow.form == Form::par ? area.parallel : area.sequential, /*one_page=*/true);
  if (!block) ZOX_LOG(ZOX_LOG_ERROR, "%s: VTCM Request failure...Aborting.\n", stage[flow.form]);
  return block;
}

}  // namespace

bool MVProjection(OutputFlow& flow, int32_t t_prj) {
  Sides sides = SidesOf(flow.c, t_prj);
  // Reserves, runs one step and releases on return, so the areas are never held together. The
  // parallel form gives back the 2 * kOcclusionFixArea of one step before it asks for the 2 *
  // kHoleFillingArea of the next, and the peak is the largest area, not the sum.
  const auto run = [&](void (*step)(OutputFlow&, Sides&), WorkArea area) {
    const Block block = Reserve(flow, area, kProjectionStage);
    if (block) step(flow, sides);
    return static_cast<bool>(block);
  };
  const bool fix_overlays = flow.c.mc_config->projection.fix_osd_areas_en != 0;
  return run(Project, {kProjectionArea, kProjectionArea}) &&
         run(MarkOcclusions, {2 * kDivergenceArea, 2 * kDivergenceArea}) &&
         run(FixOcclusions, {kOcclusionFixArea, 2 * kOcclusionFixArea}) &&
         run(FillHolesAndMark, {kHoleFillingArea, 2 * kHoleFillingArea}) &&
         run(FilterByMedian, {kMedianArea, 2 * kMedianArea}) &&
         (!fix_overlays || run(FixOverlays, {kOverlayFixArea, zod::utils::kMaxWorkers * kOverlayFixArea}));
}

bool MVInterpolationProcessing(OutputFlow& flow, int32_t t_prj) {
  MvInterpCtx& c = flow.c;
  const bool fallbacks = c.mc_config->fallback.EN_FB != 0;
  // The steps below change the copy. info_prj has to stay as the projection left it, because its
  // marks can be carried on to a later output.
  CopyWordField(c.info_prj, c.info_work);
  if (fallbacks && c.mc_config->local.LOCAL_FB_EN_UPDATELFBK != 0) UpdateLocalFallback(flow, t_prj);
  ClipVectors(flow);
  {
    // By now the vectors have been updated and clipped in the caller's fields, so a refusal here
    // leaves those changed but the maps not made.
    const Block block = Reserve(flow, {kBlendArea, 8 * kBlendArea}, kProcessingStage);
    if (!block) return false;
    MakeBlendMap(flow);
  }
  if (fallbacks) MakeFallbackMap(flow);
  return true;
}

}  // namespace zod::algo::mv_interp::impl
