// What the global fallback measures on a frame pair, and remembers for the next one (`_last`).
#pragma once

#include <cstdint>

struct GlobalFbkState {
  static constexpr int kBins = 16;
  static constexpr int kRegions = 16;  // the picture cut 4 x 4, row by row

  int32_t grid_cols;  // 8x8 blocks
  int32_t grid_rows;

  // Block SADs in bins of 128: of the previous frame, of the next, and the lower of the two.
  int32_t sad_hist_prev[kBins];
  int32_t sad_hist_prev_last[kBins];
  int32_t sad_hist_next[kBins];
  int32_t sad_hist_next_last[kBins];
  int32_t sad_hist_min[kBins];
  int32_t sad_hist_min_last[kBins];

  // |x| and |y| of the forward vectors in bins of 8, and of the consistent half-resolution ones in bins of 4.
  int32_t mv_hist_x[kBins];
  int32_t mv_hist_y[kBins];
  int32_t cons_hist_x[kBins + 1];
  int32_t cons_hist_y[kBins + 1];

  int32_t mean_luma_prev;
  int32_t mean_luma_prev_last;
  int32_t mean_luma_next;
  int32_t mean_luma_next_last;
  int32_t mean_sad_prev;
  int32_t mean_sad_prev_last;
  int32_t mean_sad_next;
  int32_t mean_sad_next_last;

  // From each SAD histogram to its `_last`; the third is scaled by `norm`.
  float hist_dist_prev;
  float hist_dist_next;
  float hist_dist_min;

  // Forward vectors that passed and failed the cross check.
  int32_t reliable_count;
  int32_t unreliable_count;

  // The decision.
  int32_t combined_factor;
  int32_t fallback_type;   // a GlobalFallbackType
  int32_t iir;             // the motion factor, smoothed over pairs
  int32_t motion_counter;  // hysteresis of consistent large motion
  int32_t large_motion;

  float norm;  // scales a count of blocks to the grid of a 1920 x 1080 frame

  // Groups of 4x4 blocks whose brightness changes with a period of 2 (a) and of 4 (b) pairs.
  int32_t region_count_a[kRegions];
  int32_t region_count_b[kRegions];
  int32_t total_a;
  int32_t total_b;
};
