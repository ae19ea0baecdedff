/*
 * Replaces the analysis functions and the scene classifier with versions whose answers a test sets
 * in a Script and whose inputs it can read back there. Being free functions with fixed signatures,
 * they find the Script through one file-wide pointer, which its constructor sets and its
 * destructor clears. A Script therefore has to be alive during each call, including the
 * classifier's termination. Two at once would compete for the pointer, so a test keeps one at a
 * time.
 */
#include "algo/scripted_analysis/script.h"

#include <algorithm>
#include <cstring>

#include "algo/mv_post_proc/ctx.h"

using test::Script;

namespace {

Script* script = nullptr;

}  // namespace

Script::Script() { script = this; }
Script::~Script() { script = nullptr; }

// ---- The classifier, which wants a byte of scratch for each pixel ----

int32_t zod_scene_detect_init(zod_scene_detect_ctx_t** ctx_out) {
  *ctx_out = reinterpret_cast<zod_scene_detect_ctx_t*>(&script->classifier);
  // The handle is the record's address under an opaque type; the other calls ignore it. The count
  // goes up here and down in the term call, so it gives the number of live handles.
  ++script->classifier.open;
  return ZOX_OK;
}

int32_t zod_scene_detect_get_scratch_requirements(zod_scene_detect_ctx_t*, int32_t width, int32_t height,
                                                  uint32_t* size_out) {
  *size_out = width * height;
  return ZOX_OK;
}

int32_t zod_scene_detect_config(zod_scene_detect_ctx_t*, int32_t, int32_t, void* scratch, uint32_t scratch_size) {
  // memset returns its first argument, so this fills the scratch and records its address in one
  // step; the pattern later reveals any foreign write.
  script->classifier.scratch = static_cast<uint8_t*>(std::memset(scratch, 0xEE, scratch_size));
  script->classifier.scratch_size = scratch_size;
  return script->classifier_config_status;
}

int32_t zod_scene_detect_process(zod_scene_detect_ctx_t*, const uint8_t* frame, uint32_t frame_size,
                                 uint8_t* scene_flag) {
  // Counted before the outcome is chosen, so failed runs count too. A failure returns without
  // writing scene_flag.
  ++script->classifier.runs;
  script->classifier.frame = frame;
  script->classifier.frame_size = frame_size;
  Script::Scene scene = Script::Scene::kSame;
  if (!script->scenes.empty()) {
    scene = script->scenes.front();
    script->scenes.pop_front();
  }
  if (scene == Script::Scene::kFailure) return ZOX_FAILED;
  *scene_flag = scene == Script::Scene::kChange;
  return ZOX_OK;
}

int32_t zod_scene_detect_term(zod_scene_detect_ctx_t*) {
  --script->classifier.open;
  return ZOX_OK;
}

// ---- For each frame pair ----

void black_border_detect_seq(black_border_coords_t* box, black_border_ctx_t*, uint32_t, const FrameBuf*,
                             const MvArrDesc_s*, const FrameBuf*, const MvArrDesc_s*, const FrameBufDim*,
                             const McConfig*) {
  *box = script->picture;
}

uint32_t smart_fallback_compute_interp_factor(const SmartFallbackConfig*, uint32_t, uint32_t, uint32_t, uint32_t,
                                              uint32_t) {
  // Lets a test show that the measurement was not asked for.
  ++script->measurements;
  return script->interp_factor;
}

// What is not interpolated falls back.
uint16_t smart_fallback_update_gfb_factor(uint16_t gfb_factor, uint8_t interp_factor, uint8_t) {
  // The larger value wins: 64 - 48 raises a factor of 0 to 16 but leaves one of 20 alone.
  return std::max<uint16_t>(gfb_factor, kFullInterpolation - interp_factor);
}

bool FallbackScrollMotion(const MvArrDesc_s*, const MvArrDesc_s*) { return script->scrolls; }

void GlobalFallback(zod_mv_post_proc_ctx_t* ctx) {
  // Adds one entry per call, so the length of the history is also the number of pairs that got
  // this far.
  script->fresh_history.push_back(ctx->scene_gfb_reset);
  ctx->gfb = script->global;
}

void LocalFallback(MvArrDesc_s*, const MvArrDesc_s*, const MvArrDesc_s*, const MvArrDesc_s*, const McConfig*,
                   const zod::algo::GlobalFallbackResult* gfb_result) {
  script->local_factor = gfb_result->factor;
}

// The first vectors stand for the means, and every block has an edge.
int32_t AnalyzeStatsForUpdateLocalFbk(const MvArrDesc_s*, const MvArrDesc_s*, const MvArrDesc_s* mv_fwd,
                                      const MvArrDesc_s* mv_bwd, const McConfig*, MvArrDesc_s*, int32_t* mean_fwd_x,
                                      int32_t* mean_fwd_y, int32_t* mean_bwd_x, int32_t* mean_bwd_y,
                                      int32_t* large_motion) {
  *mean_fwd_x = mv_fwd->at<mv_t_>(0, 0).x;
  *mean_fwd_y = mv_fwd->at<mv_t_>(0, 0).y;
  *mean_bwd_x = mv_bwd->at<mv_t_>(0, 0).x;
  *mean_bwd_y = mv_bwd->at<mv_t_>(0, 0).y;
  *large_motion = 1;
  return mv_fwd->rows * mv_fwd->cols;
}

// ---- For each output ----

void UpdateLocalFbk(MvArrDesc_s*, const MvArrDesc_s*, const MvArrDesc_s*, MvArrDesc_s*, MvArrDesc_s*, MvArrDesc_s*,
                    MvArrDesc_s*, MvArrDesc_s*, MvArrDesc_s*, const McConfig*, int32_t* gfb_factor, int32_t* escalate,
                    int32_t large_motion, int32_t edge_count, int32_t mean_fwd_x, int32_t mean_fwd_y,
                    int32_t mean_bwd_x, int32_t mean_bwd_y, int32_t t) {
  // Recorded before the two in-out arguments are changed, so update_args keeps what the caller
  // passed in.
  script->update_args = {*gfb_factor, *escalate,  large_motion, edge_count, mean_fwd_x,
                         mean_fwd_y,  mean_bwd_x, mean_bwd_y,   t};
  *escalate = script->escalates;
  // Without escalation the caller's factor stays as it was.
  if (script->escalates) *gfb_factor = zod::algo::kFullFallback;
}

void FallbackFactorComputation(const MvArrDesc_s*, MvArrDesc_s*, const black_border_coords_t*, const McConfig*,
                               int32_t gfb_factor) {
  // Holds the factor that reached the map, so an escalation made by the update before it shows up
  // here as 64.
  script->map_factor = gfb_factor;
}
