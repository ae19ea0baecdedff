// The way of one frame pair through post-processing. The order of steps is written once; a PairFlow decides whether a
// step runs on the caller or on the workers (algo/runtime/flow.h).
//
//   RunPair      pair.cpp          incoming vectors, block statistics, the gate (gate.h) that may skip the rest
//   Pyramid      pyramid.cpp       the reduced frames
//   MeStage      me_stage.cpp      motion estimation
//   RefineStage  refine_stage.cpp  black borders, refinement by the engine or in software, overlays, fallbacks
//
// Handing a batch to the workers costs as much as a whole step on the block grid, so only what touches pixels is split.
// The forms give the same result, but for two details of the software refinement (Refine8Form in refine.h).
#pragma once

#include <initializer_list>

#include "algo/mv_post_proc/ctx.h"
#include "algo/refine/refine.h"
#include "algo/runtime/flow.h"

namespace zod::algo::mv_post_proc::impl {

using Ctx = zod_mv_post_proc_ctx_t;
using PairFlow = Flow<Ctx>;

// One pair in each form.
int MvPostProcSequentialRef(Ctx* ctx);
int MvPostProcSequential(Ctx* ctx);
int MvPostProcParallel(zod::utils::ZodWorkers<Ctx>& workers);

int RunPair(PairFlow& flow);

// Without `both`, the last call has built the images of what is now the previous frame.
void Pyramid(PairFlow& flow, bool both);

// A stage returns the status with which it ended early, or 0. What fails without ending it goes to flow.status.
int MeStage(PairFlow& flow);  // leaves levels 0 and 2 of mv_out filled
int RefineStage(PairFlow& flow);

// ---- Steps that the stages share or hand to a worker ----

// Resets motion estimation's controls, search ranges and models.
void MeSetConfigControls(Ctx& c);
// Decides gfb_en_x2 for a sequence.
void FeaturesConfig(Ctx& c);

// The metadata of a sequence that has had no pair yet.
void ResetMetadata(Ctx& c);

// Fills level 2 of a direction's output with the medians of level 0.
void load_mvecs_block_median_filter(Ctx& c, uint32_t direction);

// What lpf and the sub-pixel images really hold.
FrameBufDim HalfHeightDim(const Ctx& c);

// The frames on which the 8x8 vectors are refined.
FramePair Refine8Frames(const Ctx& c);

// Whether the engine's limits admit the frames of this call.
bool MvrTakesFrames(const Ctx& c);

// Has the MVR engine refine mv_out into mvr_mv, mvr_xchk2 and mvr_results. After a failure those are worthless.
int RunMvr(Ctx& c);

// Upscales the frames that have both their images. Only the first run of a call does anything, even if it fails.
int RunSuperRes(Ctx& c);

// Traces steps that ran as one: the first line gets the cycles since the last lap, the others 0.
inline void LapFused(PairFlow& flow, std::initializer_list<Label> steps) {
  uint32_t cycles = flow.cycles();
  for (const Label& step : steps) flow.trace(step, std::exchange(cycles, 0));
}

constexpr Label SeqOnly(const char* text) { return {nullptr, text, nullptr}; }
constexpr Label ParOnly(const char* text) { return {nullptr, nullptr, text}; }
constexpr Label RefAndSeq(const char* text) { return {text, text, nullptr}; }
constexpr Label OrParallel(const char* text, const char* par) { return {text, text, par}; }

}  // namespace zod::algo::mv_post_proc::impl
