// The global fallback: one factor for a whole frame pair, against cuts, flicker and motion beyond the vectors' range.
// These are its steps in their order; algo/mv_post_proc/global_fallback.h runs them on the working context.
#pragma once

#include <cstdint>

#include "algo/core/blk_info.h"
#include "algo/fallback/global_state.h"
#include "mc/plane.h"
#include "zod_mc_config.h"
#include "zod_mv.h"

namespace zod::algo {

constexpr int kGroupSize = 4;  // blocks along the side of a group

// One element of the change map.
struct BlockChange {
  int16_t code;  // the block grew brighter (1), darker (-1) or neither
  uint16_t unused;
};

// One element of the group history.
struct GroupHistory {
  static constexpr uint8_t kPeriod2 = 1 << 0;
  static constexpr uint8_t kPeriod4 = 1 << 1;

  uint16_t codes;  // two bits for each of the last eight pairs, the newest lowest: 1 brighter, 2 darker, 0 neither
  uint8_t unused;
  uint8_t patterns;  // found by the latest analysis
};

// What the steps work on.
struct GlobalFbkPair {
  GlobalFbkState& state;
  const McConfig& config;
  const MvArrDesc_s& stats_prev;
  const MvArrDesc_s& stats_next;
  const MvArrDesc_s& info;
  const MvArrDesc_s& mv_fwd;
  const MvArrDesc_s& mv_x2_fwd;  // half-resolution vectors; read by CountConsistentVectors only
  const MvArrDesc_s& mv_x2_bwd;
  const MvArrDesc_s& changes;  // of BlockChange
  const MvArrDesc_s& history;  // of GroupHistory
  int32_t en_x2;               // which motion rules hold: 0 flicker and range, 1 consistent motion, 2 that and range
  int32_t in_frame_rate;       // frames/s, or -1
};

// The state before the first pair. Sizes are in pixels.
GlobalFbkState FreshGlobalState(int32_t width, int32_t height);

// The statistics. Each writes members of the state that no other touches, so they may run side by side.
void MeasureSads(const GlobalFbkPair& pair);  // histograms, their distances to the last ones, means
void MeasureLuma(const GlobalFbkPair& pair);
void CountReliable(const GlobalFbkPair& pair);
void CountConsistentVectors(const GlobalFbkPair& pair);  // adds to cons_hist_x and _y
void CountVectors(const GlobalFbkPair& pair);            // adds to mv_hist_x and _y

// Flicker: the change of each block, that of each group as the newest code of its history, and the groups whose
// history repeats itself. The last adds to the region counts.
void FindBlockChanges(const GlobalFbkPair& pair, mc::RowRange block_rows);
void ShiftInGroupChanges(const GlobalFbkPair& pair, mc::RowRange group_rows);
void FindPatterns(const GlobalFbkPair& pair);

GlobalFallbackResult DecideGlobalFactor(const GlobalFbkPair& pair);

// Makes this pair's measurements the last ones, and clears those that are added to.
void RotateGlobalState(const GlobalFbkPair& pair);

}  // namespace zod::algo
