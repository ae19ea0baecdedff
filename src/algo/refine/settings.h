// Turns the algorithm's records into what the searches of mc/refine.h take. Tuning stores whatever the host sends, so
// every value that could do harm is held to its range here.
#pragma once

#include <algorithm>

#include "algo/core/views.h"
#include "algo/refine/refine.h"
#include "mc/refine.h"

namespace zod::algo {

constexpr int kMinWindow = mc::WindowSearch::kSadSize;
constexpr int kMaxWindow = 16;  // the largest whose sums fit 16 bits
constexpr int kMaxPitch = 63;

inline mc::CrossCheckSettings SettingsOf(const CrossCheckConfig& config) {
  return {.length_scale = std::min<int>(config.L1_NORM_SCALE, 16),
          .offset = std::min<int>(config.THR_OFFSET, 63),
          .block_log2 = std::clamp<int>(config.BLK_SIZE_LOG2, 1, 5)};
}

// Any cost is safe, and one preset has scales above the range that tuning publishes.
inline mc::CandidateCosts CostsOf(const RefineConfig& config) {
  return {.failed = config.UNREL_FIXED_COST,
          .failed_at_border = config.BORDER_FIXED_COST,
          .length_scale = config.MV_MAG_COST_SCALE,
          .deviation_scale = config.MV_BIAS_COST_SCALE};
}

inline int WindowOf(const RefineConfig& config) { return std::clamp<int>(config.BLK_SIZE, kMinWindow, kMaxWindow); }

inline mc::Verdicts VerdictsOf(const MvArrDesc_s& info, uint32_t dir) {
  return {FieldView<const blk_info_t>(info), BitsOf(dir).passed};
}

inline mc::Search SearchOf(const MvArrDesc_s& field32, const MvArrDesc_s& info32, const FramePair& frames,
                           const RefineConfig& config, uint32_t dir) {
  return {.block_frame = LumaView(dir == kBackward ? frames.next : frames.prev, frames.dims),
          .search_frame = LumaView(dir == kBackward ? frames.prev : frames.next, frames.dims),
          .coarse = MvView(field32),
          .coarse_verdicts = VerdictsOf(info32, dir),
          .costs = CostsOf(config),
          .pitch = std::min<int>(config.BLK_STRIDE, kMaxPitch),
          .window = WindowOf(config)};
}

inline mc::FineOptions OptionsOf(const RefineConfig& config, const FallbackConfig& fallback, Refine8Form form,
                                 bool temporal_measures) {
  const bool plain = form == Refine8Form::kPlain;
  const bool temporal = temporal_measures && config.EN_COMPUTE_TEMP != 0;
  return {.full_size = config.EN_MVR_FULLRES_NO_OVERLAP != 0,
          .match_self_sad = !plain || fallback.FBK_SMALL_OBJ_FB_EN != 0,
          .zero_sad = temporal,
          .shift_sads = temporal && plain,
          .measure_window = plain ? WindowOf(config) : kMinWindow};
}

}  // namespace zod::algo
