// The work that the plain names (fallback.h) and the SEBU_ names (fallback_sebu.h) share, on some rows or an area.
// Nothing here checks its arguments.
#pragma once

#include <cstdint>

#include "algo/fallback/fallback.h"
#include "algo/fallback/measures.h"
#include "zod_mc_config.h"
#include "zod_mv.h"

namespace zod::algo {

// ---- factor_map.cpp, small_object_fallback.cpp ----

// A box of blocks grown by one on every side, and held `margin` blocks inside the grid. It may be empty.
BlockArea ActiveArea(const black_border_coords_t& box, const MvArrDesc_s& grid, int margin = 0);

// Writes the factors of the area's rows: by the marks inside it, kFullFallback left and right of it.
void MapFactors(const MvArrDesc_s& info, const MvArrDesc_s& fb_map, BlockArea area, const McConfig& config,
                int32_t gfb_factor);
// Writes kFullFallback into the first `cols` elements of those `rows` that are not `active`.
void MapBorderRows(const MvArrDesc_s& fb_map, mc::RowRange rows, mc::RowRange active, int cols);

constexpr int kSmallObjectReach = 4;  // blocks around a small object that must be free of occlusions
bool SmallObjectsAreRare(const MvArrDesc_s& grid, const FallbackConfig& config, uint32_t backward, uint32_t forward);
// `area` lies kSmallObjectReach inside the grid.
void MapSmallObjects(const MvArrDesc_s& info, const MvArrDesc_s& blend_map, const MvArrDesc_s& fb_map, BlockArea area,
                     const BlendConfig& config, int32_t t);

// ---- local_statistics.cpp ----

struct VectorSum {
  int32_t x;
  int32_t y;
};

// Returns the number of edge blocks.
int32_t MarkEdges(const MvArrDesc_s& stats_a, const MvArrDesc_s& stats_b, const MvArrDesc_s& info_aux,
                  const LocalFallbackConfig& config, mc::RowRange rows);
VectorSum SumVectors(const MvArrDesc_s& vectors, mc::RowRange rows);

// ---- local_update.cpp ----

struct LocalUpdate {
  const LocalFallbackConfig& config;
  int32_t gfb_factor;
  bool large_motion;

  // More is tolerated then.
  bool Agitated() const { return large_motion || gfb_factor > 0; }
};

// The three passes count in `snapshot` and mark in `info`. For the first on the whole grid the two may be one.
void MarkUnexplained(const LocalUpdate& update, const MvArrDesc_s& snapshot, const MvArrDesc_s& prj_flags,
                     const MvArrDesc_s& info, const MvArrDesc_s& mv_fwd, const MvArrDesc_s& mv_bwd, mc::RowRange rows);
enum class Extension { kFirst, kSecond };
void ExtendMarks(const LocalUpdate& update, Extension which, const MvArrDesc_s& snapshot, const MvArrDesc_s& info,
                 mc::RowRange rows);

struct MarkCounts {
  int32_t marked;
  int32_t marked_edge;
  // Of those on edges, and only with lfb_mv_stats_en:
  int32_t deviating;  // a vector is long and far from its field's mean
  int32_t saturated;  // else: it is at the end of the range
  int32_t deviation_sum;
};

struct FieldAndMean {
  const MvArrDesc_s& field;
  int32_t mean_x;
  int32_t mean_y;
};

MarkCounts CountMarks(const LocalUpdate& update, const MvArrDesc_s& info, const MvArrDesc_s& info_aux,
                      const FieldAndMean& forward, const FieldAndMean& backward, mc::RowRange rows);
// If *escalate allows it and too much is marked: takes the marks back, and sets *gfb_factor to 64.
void EscalateIfDue(const LocalUpdate& update, const MarkCounts& counts, int32_t mean_deviation, int32_t edge_count,
                   const MvArrDesc_s& info, const MvArrDesc_s& backup, int32_t* gfb_factor, int32_t* escalate);

// ---- scroll.cpp ----

// The ends of the grid's long side: left and right, or top and bottom.
enum class End { kTop, kBot };
scroll_sidebar_stats_t CountSidebar(const MvArrDesc_s& mv_bwd, const MvArrDesc_s& mv_fwd, End end);
scroll_band_stats_t CountScrollBand(const MvArrDesc_s& mv_bwd, const MvArrDesc_s& mv_fwd, End end);
// Traces its answer in the name of `kernel`.
bool DecideScrolling(const char* kernel, const MvArrDesc_s& grid, const scroll_sidebar_stats_t& sidebar_top,
                     const scroll_band_stats_t& band_top, const scroll_sidebar_stats_t& sidebar_bot,
                     const scroll_band_stats_t& band_bot);
// Counts and decides.
bool DetectScrolling(const char* kernel, const MvArrDesc_s& mv_bwd, const MvArrDesc_s& mv_fwd);

// ---- still_background.cpp ----

struct StillCounts {
  uint32_t total;
  uint32_t still;
};

struct MotionCounts {
  uint32_t total;
  uint32_t still;
  uint32_t medium;
  uint32_t large;
  uint32_t horizontal_a;
  uint32_t horizontal_b;
};

// Of the top or the bottom quarter of the rows.
bool IsQuarterStill(const MvArrDesc_s& a, const MvArrDesc_s& b, bool top);
StillCounts CountSideStrip(const MvArrDesc_s& a, const MvArrDesc_s& b, bool top_still);
MotionCounts CountMovingRegion(const MvArrDesc_s& a, const MvArrDesc_s& b, bool top_still);
// Traces its answer in the name of `kernel`.
bool DecideStillBackground(const char* kernel, const StillCounts& strip, const MotionCounts& region);
// All four.
bool DetectStillBackground(const char* kernel, const MvArrDesc_s& a, const MvArrDesc_s& b);

}  // namespace zod::algo
