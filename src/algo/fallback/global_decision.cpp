// From the measurements of a frame pair to its global factor. A cut acts at once; motion and flicker act through a
// filter, so that they must last for some pairs.
#include <algorithm>
#include <numeric>

#include "algo/fallback/global_fallback.h"
#include "algo/fallback/measures.h"
#include "zox/os/log.h"

namespace zod::algo {
namespace {

// Weighs the statistics in GlobalFbkState into two candidate factors, one that acts at once and
// one that passes a recursive filter, and returns the larger, snapped to the ends of its range.
// DecideGlobalFactor needs the pair's statistics to be complete. RotateGlobalState must follow it,
// since it overwrites the `_last` values that the test for a cut compares with and clears the
// histograms that the motion tests read.
constexpr int kBins = GlobalFbkState::kBins;
constexpr int kRegions = GlobalFbkState::kRegions;
constexpr int kFilterLog2 = 4;

// A jump needs all three of its conditions, so high SADs alone do not make one. With
// FBK_REL_TO_UNREL_RATIO at 4, the third holds once more than a fifth of the vectors are
// unreliable.
bool IsSceneChange(const GlobalFbkState& s, const FallbackConfig& config) {
  const bool sads_jump =
      s.hist_dist_min > config.FBK_HIST_BASED_DIFF_THR &&
      (s.mean_sad_prev > config.FBK_HIGH_SAD_THR || s.mean_sad_prev > s.mean_sad_prev_last + config.FBK_SAD_DIFF) &&
      s.unreliable_count * config.FBK_REL_TO_UNREL_RATIO > s.reliable_count;
  const bool little_matches =
      Share(s.unreliable_count, s.reliable_count + s.unreliable_count) > config.FBK_UNREL_RATIO_THR &&
      s.mean_sad_prev > config.FBK_LOW_SAD_THR;
  return sads_jump || little_matches;
}

// Sorts the counts.
int32_t SumOfTop4(int32_t (&counts)[kRegions]) {
  // Ascending, so the four largest come last. Afterwards an index no longer stands for a region.
  std::sort(counts, counts + kRegions);
  return std::accumulate(counts + kRegions - 4, counts + kRegions, 0);
}

// Looks at one bin, not at the tail above it: bin 10 holds components of 80 to 87, but the last
// one, 15, holds everything from 120 up.
bool IsOutOfSearchRange(const GlobalFbkState& s, const FallbackConfig& config) {
  const auto crowded = [&](const int32_t* histogram, int bin) {
    return s.norm * static_cast<float>(histogram[std::min(bin, kBins - 1)]) > config.FBK_OSR_LAST_BIN_THR;
  };
  return crowded(s.mv_hist_x, config.gfb_osr_bin_x) || crowded(s.mv_hist_y, config.gfb_osr_bin_y);
}

bool IsConsistentlyFast(const GlobalFbkState& s, const FallbackConfig& config) {
  const auto crowded = [&](const int32_t* histogram, int first_bin) {
    const int32_t count = std::accumulate(histogram + std::min(first_bin, kBins + 1), histogram + kBins + 1, 0);
    return s.norm * static_cast<float>(count) > config.gfb_cons_count_thr;
  };
  return crowded(s.cons_hist_x, config.gfb_cons_bin_x) || crowded(s.cons_hist_y, config.gfb_cons_bin_y);
}

bool FewBlocksAreSlow(const GlobalFbkState& s, const LocalFallbackConfig& config) {
  const int32_t few = CountOf(config.LOCAL_FB_FIRST_BIN_MOTION_THR * s.grid_cols * s.grid_rows);
  return s.mv_hist_x[0] < few || s.mv_hist_y[0] < few;
}

void FilterMotionFactor(GlobalFbkState& s, const FallbackConfig& config, int32_t factor, bool consistently_fast) {
  // The weights add up to 16. With 12 for the past, a steady factor of 64 takes iir from 0 to 16,
  // 28, 37 and, as the shift rounds down, no further than 61; SnapToEnds can lift that to the full
  // factor.
  const int past = std::min<int>(config.FBK_IIR_HISTORY_FACTOR, 1 << kFilterLog2);
  s.iir = (s.iir * past + factor * ((1 << kFilterLog2) - past)) >> kFilterLog2;

  if (!consistently_fast) {
    if (s.motion_counter > config.gfb_motion_ctr_thr) s.motion_counter -= config.gfb_motion_ctr_step;
    return;
  }
  if (s.motion_counter < config.gfb_motion_ctr_max) s.motion_counter += config.gfb_motion_ctr_step;
  if (s.motion_counter > config.gfb_motion_ctr_thr) {
    // Binds iir from both sides, so a higher value from the filter is lowered too, and the next
    // pair filters on from here.
    s.iir = std::clamp<int32_t>(s.iir, config.gfb_motion_iir_floor, config.gfb_motion_iir_floor + 1);
  }
}

uint16_t SnapToEnds(int32_t factor, const FallbackConfig& config) {
  if (factor < config.FBK_NO_FB_THR) return 0;
  return factor > config.FBK_FULL_FB_THR ? kFullFallback : std::min(factor, kFullFallback);
}

template <size_t kCount>
void Clear(int32_t (&counts)[kCount]) {
  std::fill_n(counts, kCount, 0);
}

}  // namespace

GlobalFallbackResult DecideGlobalFactor(const GlobalFbkPair& pair) {
  GlobalFbkState& s = pair.state;
  const FallbackConfig& config = pair.config.fallback;
  if (pair.config.local.LOCAL_FB_EN_UPDATELFBK) s.large_motion = FewBlocksAreSlow(s, pair.config.local);

  // The larger sum, not both together, because a group can have both periods and would count
  // twice. In a history of 34 x 60 groups, 510 in the four fullest regions give 0.25.
  const double top4 = static_cast<double>(std::max(SumOfTop4(s.region_count_a), SumOfTop4(s.region_count_b))) /
                      (pair.history.rows * pair.history.cols);
  const bool flickers = pair.en_x2 == 0 && top4 > config.FBK_TOP4_THR;
  const bool consistently_fast = pair.en_x2 != 0 && IsConsistentlyFast(s, config);
  const bool too_fast = consistently_fast || (pair.en_x2 != 1 && IsOutOfSearchRange(s, config));
  const bool low_rate = pair.in_frame_rate >= 0 && pair.in_frame_rate < config.FBK_FRAME_RATE_THR;

  const int32_t fallback_factor1 = IsSceneChange(s, config) || (too_fast && low_rate) ? kFullFallback : 0;
  const int32_t fallback_factor2 = too_fast || flickers ? kFullFallback : 0;
  // Names the cause found in this pair. It can be kNone while the factor is not 0, as iir takes
  // several pairs to fade.
  const GlobalFallbackType type = fallback_factor1 != 0   ? GlobalFallbackType::kSceneChange
                                  : fallback_factor2 != 0 ? GlobalFallbackType::kMotion
                                                          : GlobalFallbackType::kNone;
  s.fallback_type = static_cast<int32_t>(type);
  ZOX_LOG(ZOX_LOG_LOW, "++++top4 ratio %f, fallback_factor2 %d, fallback_factor1 %d, iir %d, \n", top4,
          fallback_factor2, fallback_factor1, s.iir);

  // A cut is not fed to the filter, so its factor does not linger in iir.
  FilterMotionFactor(s, config, fallback_factor2, consistently_fast);
  s.combined_factor = std::max(fallback_factor1, s.iir);
  if (s.combined_factor > kFullFallback) {
    ZOX_LOG(ZOX_LOG_ERROR, "%s: Warning Algo Assert failed!\n", "fallback_decision");
  }
  return {type, SnapToEnds(s.combined_factor, config)};
}

void RotateGlobalState(const GlobalFbkPair& pair) {
  GlobalFbkState& s = pair.state;
  std::copy_n(s.sad_hist_prev, kBins, s.sad_hist_prev_last);
  std::copy_n(s.sad_hist_next, kBins, s.sad_hist_next_last);
  std::copy_n(s.sad_hist_min, kBins, s.sad_hist_min_last);
  s.mean_luma_prev_last = s.mean_luma_prev;
  s.mean_luma_next_last = s.mean_luma_next;
  s.mean_sad_prev_last = s.mean_sad_prev;
  s.mean_sad_next_last = s.mean_sad_next;

  Clear(s.region_count_a);
  Clear(s.region_count_b);
  // CountVectors and CountConsistentVectors add to these, so the sets that this en_x2 uses must
  // start the next pair at 0.
  if (pair.en_x2 == 0 || pair.en_x2 >= 2) {
    Clear(s.mv_hist_x);
    Clear(s.mv_hist_y);
  }
  if (pair.en_x2 >= 1) {
    Clear(s.cons_hist_x);
    Clear(s.cons_hist_y);
  }
}

}  // namespace zod::algo
