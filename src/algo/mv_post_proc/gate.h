// Which frame pairs are worth interpolating. Two optional mechanisms decide, before the stages run (the gate) and after
// the global fallback (the Post functions).
//
// The smart fallback skips a pair in which too little moves. The pair that ends such a run is a transition.
//
// The scene fallback asks a classifier network about the next frame, but only while it is armed:
//
//   armed     the next classification point, before or after the stages, runs the network
//   counting  it has seen a scene change: up to SCENE_FB_FRAME_COUNTER pairs are skipped, but only with the smart
//             fallback on; then active and armed
//   active    another scene change starts the count again; else one more pair falls back fully, the global
//             fallback forgets its history, and it is idle
//   idle      a cut that the global fallback finds, or a transition, arms it
#pragma once

#include <cstdint>

#include "algo/mv_post_proc/ctx.h"

namespace zod::algo::mv_post_proc::impl {

// The two classification points. They run while the VTCM is lent out.
void PreSceneFallback(zod_mv_post_proc_ctx_t& c);
void RunSceneClassification(zod_mv_post_proc_ctx_t& c);

// Counts the pair, and decides scene_hold.
void SceneFallback(zod_mv_post_proc_ctx_t& c);

// SceneFallback, then the smart fallback's judgement of mv_out: sets the sf_ fields.
void RunGate(zod_mv_post_proc_ctx_t& c);

// Raise the global factor where the gate asks for it.
void PostSmartFallback(zod_mv_post_proc_ctx_t& c);
void PostSceneFallback(zod_mv_post_proc_ctx_t& c);

}  // namespace zod::algo::mv_post_proc::impl
