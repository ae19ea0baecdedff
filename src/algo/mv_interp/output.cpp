// The decisions around the two stages: whether an output needs them at all, at which phase, and whether it repeats
// an input frame after all.
#include "algo/mv_interp/output.h"

#include <algorithm>
#include <optional>

#include "algo/core/blk_info.h"
#include "algo/core/mv_array.h"
#include "algo/fallback/fallback.h"
#include "algo/kernels/word_fields.h"
#include "algo/project/project.h"

namespace zod::algo::mv_interp::impl {
namespace {

constexpr const char* kTask = "MvInterpTask";
constexpr int32_t kLastPhase = kPhaseNext - 1;

template <class Element>
void FillSet(const MvArrSetDesc_s& set, Element value) {
  std::fill_n(reinterpret_cast<Element*>(set.base), set.length / sizeof(Element), value);
}

void SetLeftEquivState(MvInterpCtx& c) {
  c.left_equiv = 1;
  c.interp_pos_lfb = 0;
  FillSet(c.out_fb_map, FallbackEntry{kFullFallback, 0});
}

// No flag says so: interpolating without motion and with all weight on the next frame reproduces it exactly.
void SetRightEquivState(MvInterpCtx& c) {
  c.interp_pos = kLastPhase;
  c.interp_pos_lfb = kLastPhase;
  MvArrayBufClear(&c.out_fb_map);
  FillSet(c.out_blend_map, BlendPair{kFullWeight, 0});
  ClearField<uint16_t>(c.out_mv_bwd);
  ClearField<uint16_t>(c.out_mv_fwd);
}

// The outputs of a pair lie at equal distances. One beyond their number is the next frame.
int32_t EvenPhase(uint32_t index, uint32_t outputs) {
  return std::min<uint64_t>(kPhaseNext * (uint64_t{index} + 1) / (uint64_t{outputs} + 1), kPhaseNext);
}

// Returns whether the output needs the stages; if not, it is complete.
bool Enter(MvInterpCtx& c) {
  c.left_equiv = 0;
  c.right_equiv = 0;
  if (c.interp_pos < 0) c.interp_pos = EvenPhase(c.interp_idx, c.top_in.num_interp_frames);
  c.interp_pos_lfb = c.interp_pos;

  if (c.interp_pos > kLastPhase) {
    SetRightEquivState(c);
    return false;
  }
  if (c.smart_fb_repeat != 0) {
    ZOX_LOG(ZOX_LOG_MEDIUM, "%s: Frame repeat smart fallback", kTask);
    c.left_equiv = 1;
    return false;
  }
  return true;
}

void LoadPair(MvInterpCtx& c) {
  CopyWordField(c.in_mv_bwd.level[0], c.mv_bwd.level[0]);
  CopyWordField(c.in_mv_fwd.level[0], c.mv_fwd.level[0]);
  CopyWordField(c.in_info.level[0], c.info.level[0]);
  CopyWordField(c.in_info_aux.level[0], c.info_aux.level[0]);
  CopyWordField(c.info.level[0], c.info_prj);
  c.gfb_factor_saved = c.gfb_factor;
  c.lfb_escalate = 1;
  c.pair_due = false;
}

// In partial mode the global fallback pulls the whole output towards the nearer input frame.
int32_t PulledPhase(const MvInterpCtx& c) {
  const FallbackConfig& fallback = c.mc_config->fallback;
  const bool partial = fallback.FBK_PARTIAL_FB_MODE != 0 && fallback.EN_GFB != 0;
  return partial ? update_interp_point(c.interp_pos, c.gfb_factor) : c.interp_pos;
}

// Returns whether both stages ran to their end.
bool RunStages(OutputFlow& flow) {
  MvInterpCtx& c = flow.c;
  if (c.pair_due) LoadPair(c);
  c.gfb_factor = c.gfb_factor_saved;
  constexpr const char* kLoaded = "Load MV B, F, Info: cycles=%u\n";
  flow.lap({nullptr, kLoaded, kLoaded});

  const auto reset = flow.form == Form::ref ? ResetIntBuffers : SEBU_ResetIntBuffers;
  reset(&c.out_mv_bwd, &c.out_mv_fwd, &c.out_fb_map, &c.info_prj, &c.prj_flags);
  flow.lap("ResetIntBuffers: cycles=%u\n");

  const int32_t t_prj = PulledPhase(c);
  const bool projected = MVProjection(flow, t_prj);
  const bool processed = MVInterpolationProcessing(flow, t_prj);
  c.gfb_factor_saved = c.gfb_factor;
  return projected && processed;
}

// The factor may have been raised since the projection.
void Leave(OutputFlow& flow) {
  MvInterpCtx& c = flow.c;
  const FallbackConfig& fallback = c.mc_config->fallback;
  c.interp_pos = PulledPhase(c);

  const bool small_motion = c.mc_config->local.LOCAL_FB_EN_UPDATELFBK != 0 && c.lfb_large_motion == 0;
  if (fallback.EN_FB != 0 && (fallback.lfb_phase_gated == 0 || small_motion)) {
    c.interp_pos_lfb = update_interp_point_localfallback(c.interp_pos);
  }

  const bool full_fallback = fallback.FBK_FULL_FB_MODE == 1 && fallback.EN_GFB != 0 && c.gfb_factor == kFullFallback;
  if (c.interp_pos > 0 && c.interp_pos < kPhaseNext && !full_fallback) return;
  ZOX_LOG(ZOX_LOG_MEDIUM, "%s: Frame repeat\n", kTask);
  if (c.interp_pos > kPhaseNext / 2) {
    ZOX_LOG(ZOX_LOG_MEDIUM, "%s: Frame repeat next\n", kTask);
    flow.trace({"SetRightEquivState\n", "SetRightEquivState\n", nullptr});
    SetRightEquivState(c);
  } else {
    flow.trace({"SetLeftEquivState\n", "SetLeftEquivState\n", nullptr});
    SetLeftEquivState(c);
  }
}

int32_t MakeOutput(MvInterpCtx* ctx, Form form, zod::utils::ZodWorkers<MvInterpCtx>* workers) {
  if (ctx == nullptr) {
    ZOX_LOG(ZOX_LOG_ERROR, "%s: Received NULL mv_interp context\n", kTask);
    return ZOX_FAILED;
  }
  if (form != Form::par) ZOX_LOG(ZOX_LOG_LOW, "%s: interpCnt=%d\n", kTask, ctx->interp_idx);
  if (!Enter(*ctx)) return ZOX_OK;

  std::optional<utils::HeapTabMgr> scope;
  if (form != Form::ref) {
    if (const int32_t status = scope.emplace(&ctx->heap, ctx->vtcm).HeapTabSetup()) return status;
  }
  OutputFlow flow{*ctx, form, workers, scope ? &*scope : nullptr};
  const bool complete = RunStages(flow);
  Leave(flow);
  return complete ? flow.status : flow.status | ZOX_FAILED;
}

}  // namespace

int32_t MvInterpSequentialRef(MvInterpCtx* ctx) { return MakeOutput(ctx, Form::ref, nullptr); }

int32_t MvInterpSequential(MvInterpCtx* ctx) { return MakeOutput(ctx, Form::seq, nullptr); }

int32_t MvInterpParallel(zod::utils::ZodWorkers<MvInterpCtx>& workers) {
  return MakeOutput(workers.ctx(), Form::par, &workers);
}

}  // namespace zod::algo::mv_interp::impl
