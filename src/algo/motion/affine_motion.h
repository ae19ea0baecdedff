// Global motion: up to three affine models of the whole frame, fitted to the low-resolution vectors one after the
// other. Each takes the blocks that it explains away from the next, so a background and two large objects can have one
// each.
#pragma once

#include "algo/motion/me_ctrl.h"
#include "algo/motion/me_fields.h"
#include "zox/types.h"

// Fits the blocks with kMeBothWays (all, without me_fw_lowres_en) and writes the models, the best supported first; a
// place that none earns gets the identity. `pred` receives each block's vector by the last model that was tried on it.
// hist2d (4096 bytes) and hist64 (128 bytes) are working memory.
ZOX_API void gme_ver3(const Mv16ArrDesc_s* mv, const MeInfoArrDesc_s* info, float aff1[6], float aff2[6], float aff3[6],
                      const Mv16ArrDesc_s* pred, int frame_h, int frame_w, uint16_t* hist2d, uint16_t* hist64,
                      const me_ctrl_t* ctrl);
ZOX_API void SEBU_gme_ver3(const Mv16ArrDesc_s* mv, const MeInfoArrDesc_s* info, float aff1[6], float aff2[6],
                           float aff3[6], const Mv16ArrDesc_s* pred, int frame_h, int frame_w, uint16_t* hist2d,
                           uint16_t* hist64, const me_ctrl_t* ctrl);

// Both become 0, 1 for a model that moves the centre by more than 8 pixels, or 2 for more than 16.
ZOX_API void compute_global_refinement_srch_range(const float aff[6], int* srch_ht, int* srch_wid);

// Fills a global field with a model's vectors, limited by me_gme_blk_mv_clamp_x and _y.
ZOX_API void gme_affine_mv_to_block_mv(const float aff[6], const Mv16ArrDesc_s* out, int frame_h, int frame_w,
                                       const me_ctrl_t* ctrl);
ZOX_API void SEBU_gme_affine_mv_to_block_mv(const float aff[6], const Mv16ArrDesc_s* out, int frame_h, int frame_w,
                                            const me_ctrl_t* ctrl);

namespace zod::algo {

constexpr int kAffineModels = 3;

// In pixels from the frame's centre, y first: y' = a[0] y + a[1] x + a[2], x' = a[3] y + a[4] x + a[5].
struct AffineModel {
  float a[6] = {1, 0, 0, 0, 1, 0};
};

struct SearchRange {
  int32_t height;
  int32_t width;
};

struct FrameSize {
  int height;
  int width;
};

// The vector histogram has 32 rows of 64 counters, of which 32 are used.
constexpr int kVectorHistogramPitch = 64;
constexpr int kVectorHistogramSize = 32 * kVectorHistogramPitch;
constexpr int kErrorHistogramSize = 64;

struct AffineFit {
  const Mv16ArrDesc_s& mv;
  const MeInfoArrDesc_s& info;
  const Mv16ArrDesc_s* pred;  // may be null
  FrameSize frame;
  uint16_t* vector_histogram;
  uint16_t* error_histogram;
  const me_ctrl_t& ctrl;
};

// Each of the models has six floats.
void FitAffine(const AffineFit& fit, float* first, float* second, float* third);

// A model's vector for entry (row, col) of a global field, not limited.
mv16_t_ GlobalVectorOf(const float model[6], FrameSize frame, int row, int col);

}  // namespace zod::algo
