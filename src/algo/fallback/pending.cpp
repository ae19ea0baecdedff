// Neutral bodies for the frame analysis that is not built yet: nothing ever falls back.
// When a real one comes, the linker reports the double definition; delete the one here.
#include "algo/core/frame_box.h"
#include "algo/fallback/fallback.h"
#include "algo/fallback/scene_detect.h"

// The box depends on the frame's dimensions alone, so no border is ever cut off; the context, the
// frames and the statistics are not read.
void black_border_detect_seq(black_border_coords_t* box, black_border_ctx_t*, uint32_t, const FrameBuf*,
                             const MvArrDesc_s*, const FrameBuf*, const MvArrDesc_s*, const FrameBufDim* dims,
                             const McConfig*) {
  *box = WholeFrameBox(*dims);
}

// All three results are written, so the caller reads defined zeros whatever the fields hold.
void smart_fallback_compute_mv_stats(const MvArrDesc_s*, const MvArrDesc_s*, const SmartFallbackConfig*, uint8_t,
                                     uint32_t* n_reliable, uint32_t* n_moving, uint32_t* sum_mag) {
  *n_reliable = *n_moving = *sum_mag = 0;
}

// The statistics are ignored, so the zeros from smart_fallback_compute_mv_stats are not mistaken
// for a bad frame.
uint32_t smart_fallback_compute_interp_factor(const SmartFallbackConfig*, uint32_t, uint32_t, uint32_t, uint32_t,
                                              uint32_t) {
  return kFullInterpolation;
}

// Hands back the factor it was given, so a value the caller already holds passes through
// unchanged.
uint16_t smart_fallback_update_gfb_factor(uint16_t gfb_factor, uint8_t, uint8_t) { return gfb_factor; }

bool FallbackScrollMotion(const MvArrDesc_s*, const MvArrDesc_s*) { return false; }

void LocalFallback(MvArrDesc_s*, const MvArrDesc_s*, const MvArrDesc_s*, const MvArrDesc_s*, const McConfig*,
                   const zod::algo::GlobalFallbackResult*) {}

// Reports no edge blocks and writes none of its outputs: edge flags, means and large_motion keep
// what the caller put there.
int32_t AnalyzeStatsForUpdateLocalFbk(const MvArrDesc_s*, const MvArrDesc_s*, const MvArrDesc_s*, const MvArrDesc_s*,
                                      const McConfig*, MvArrDesc_s*, int32_t*, int32_t*, int32_t*, int32_t*, int32_t*) {
  return 0;
}

// Without a context the other four are never called.
int32_t zod_scene_detect_init(zod_scene_detect_ctx_t**) { return ZOX_FAILED; }

// The size is not written, so the return value is the only sign of failure.
int32_t zod_scene_detect_get_scratch_requirements(zod_scene_detect_ctx_t*, int32_t, int32_t, uint32_t*) {
  return ZOX_FAILED;
}

int32_t zod_scene_detect_config(zod_scene_detect_ctx_t*, int32_t, int32_t, void*, uint32_t) { return ZOX_FAILED; }

int32_t zod_scene_detect_process(zod_scene_detect_ctx_t*, const uint8_t*, uint32_t, uint8_t*) { return ZOX_FAILED; }

int32_t zod_scene_detect_term(zod_scene_detect_ctx_t*) { return ZOX_FAILED; }

// Writes nothing: marks, vectors and factor stay as passed, and an escalate flag that was set on
// entry is still set afterwards.
void UpdateLocalFbk(MvArrDesc_s*, const MvArrDesc_s*, const MvArrDesc_s*, MvArrDesc_s*, MvArrDesc_s*, MvArrDesc_s*,
                    MvArrDesc_s*, MvArrDesc_s*, MvArrDesc_s*, const McConfig*, int32_t*, int32_t*, int32_t, int32_t,
                    int32_t, int32_t, int32_t, int32_t, int32_t) {}

// The map keeps the zeros with which each output begins.
void FallbackFactorComputation(const MvArrDesc_s*, MvArrDesc_s*, const black_border_coords_t*, const McConfig*,
                               int32_t) {}

// Leaves every field it is handed as it was, so no block is marked for small objects.
void ComputeSmallObjFB(const black_border_coords_t*, MvArrDesc_s*, const MvArrDesc_s*, const McConfig*, int32_t,
                       const MvArrDesc_s*, const MvArrDesc_s*, MvArrDesc_s*) {}
