/*
 * Checks row ranges, thread shares and buffer sizes, then hands the work to the plain kernels or
 * to the cores they share. Several analyses can be run whole or in phases, where the caller
 * carries the results from one phase to the next. Work is split either by an explicit row range
 * with an exclusive end, or by `quota` and `no_threads`, from which a band of rows is derived.
 * Counts and sums from such a band cover that band alone, so the caller has to add them up before
 * the deciding phase. Nothing here waits for other threads: all bands of a phase must be done
 * before a phase that reads their results begins.
 */
#include "algo/fallback/fallback_sebu.h"

#include <optional>

#include "algo/fallback/cores.h"
#include "algo/kernels/band.h"
#include "algo/kernels/word_fields.h"
#include "zox/memory/align.h"
#include "zox/os/log.h"

using namespace zod::algo;

namespace {

// Splits the rows of the area, not of the grid, and shifts the share back into grid rows: for an
// area of rows 10 to 30, a share of 5 to 10 becomes 15 to 20. The columns stay whole. Without a
// share the result is empty, and the callers then return before writing anything.
std::optional<BlockArea> BandOf(const char* kernel, BlockArea area, int quota, int no_threads) {
  const auto band = QuotaBand(kernel, area.rows.end - area.rows.begin, quota, no_threads);
  if (!band) return std::nullopt;
  return BlockArea{{area.rows.begin + band->begin, area.rows.begin + band->end}, area.left, area.right};
}

// The end is exclusive and an empty range is refused: in a grid of 60 rows, 0 to 60 passes but 60
// to 60 does not.
bool IsBand(const MvArrDesc_s& grid, int start, int end) { return start >= 0 && start < end && end <= grid.rows; }

bool IsUpdateDue(const char* kernel, int32_t gfb_factor, const MvArrDesc_s& grid, int start, int end) {
  // At the full factor the whole picture falls back anyway, so local marks no longer matter. This
  // comes before the range check, so that even a bad range then returns without a message.
  if (gfb_factor == kFullFallback) return false;
  return IsBand(grid, start, end) || ZOX_FAIL_AS(kernel, false, "%s: Invalid iblk_start to iblk_start range.\n");
}

// Tests that `count` values starting at `first` fit into the features, adding in 64 bits so that
// the sum cannot wrap. With N = 68, eight values from 60 on fit and nine do not. `others_hold`
// lets a caller join its own conditions to the same error message.
bool RequireFeatures(const char* kernel, const black_border_features_t& features, int64_t first, int64_t count,
                     bool others_hold = true) {
  return (others_hold && first >= 0 && first + count <= features.N) ||
         ZOX_FAIL_AS(kernel, false, "ERROR %s invalid input parameters!\n");
}

}  // namespace

int32_t SEBU_get_luma_blk_avg(const MvArrDesc_s* stats) { return get_luma_blk_avg(stats); }

void SEBU_get_blk_row_features(const MvArrDesc_s* stats, int32_t start, int32_t end, black_border_features_t* features,
                               int32_t feature_start_index) {
  // The rows need end - start places from feature_start_index on. If they do not fit, the features
  // are left untouched, and as nothing is returned, the log is the only sign of it.
  if (!RequireFeatures(__func__, *features, feature_start_index, end - start)) return;
  get_blk_row_features(stats, start, end, features, feature_start_index);
}

void SEBU_get_blk_row_temp_features(const MvArrDesc_s* stats_prev, const MvArrDesc_s* stats_next, int32_t start,
                                    int32_t end, black_border_features_t* features, int32_t feature_start_index) {
  if (!RequireFeatures(__func__, *features, feature_start_index, end - start)) return;
  get_blk_row_temp_features(stats_prev, stats_next, start, end, features, feature_start_index);
}

void SEBU_get_blk_all_col_features(const MvArrDesc_s* stats, black_border_features_t* features) {
  // Takes no range: all columns go to the front of the features, which therefore need room for the
  // full width of the grid.
  if (!RequireFeatures(__func__, *features, 0, stats->cols)) return;
  get_blk_col_features(stats, 0, stats->cols, features, 0);
}

void SEBU_get_blk_all_col_temp_features(const MvArrDesc_s* stats_prev, const MvArrDesc_s* stats_next,
                                        black_border_features_t* features) {
  // The width is taken from the later field, for the check and for the work alike.
  if (!RequireFeatures(__func__, *features, 0, stats_next->cols)) return;
  get_blk_col_temp_features(stats_prev, stats_next, 0, stats_next->cols, features, 0);
}

void SEBU_get_pix_row_features(const FrameBuf* frame, const FrameBufDim* dims, int32_t start, int32_t end,
                               black_border_features_t* features, int32_t feature_start_index) {
  // Beyond the room for the features, each line of the frame must span a whole number of vectors.
  if (!RequireFeatures(__func__, *features, feature_start_index, end - start, dims->stride % sebu::kVectorBytes == 0))
    return;
  get_pix_row_features(frame, dims, start, end, features, feature_start_index);
}

void SEBU_get_pix_col_features(const FrameBuf* frame, const FrameBufDim* dims, int32_t start, int32_t end,
                               black_border_features_t* features, int32_t feature_start_index) {
  // Takes exactly one column of blocks per call, starting on a block boundary, in a frame whose
  // height is a multiple of 4. A wider strip needs one call for each block column, with
  // feature_start_index moved along.
  const bool one_block = end - start == kBlockSize && start % kBlockSize == 0 && dims->height % 4 == 0;
  if (!RequireFeatures(__func__, *features, feature_start_index, end - start, one_block)) return;
  get_pix_col_features(frame, dims, start, end, features, feature_start_index);
}

// Does in one call what the four counters and the decision below do in parts.
bool SEBU_FallbackScrollMotion(const MvArrDesc_s* mv_bwd, const MvArrDesc_s* mv_fwd) {
  return DetectScrolling("SEBU_FallbackScrollMotion_Decision", *mv_bwd, *mv_fwd);  // the phase that traces
}

// This and the next three each fill only their own struct, so they need no order among themselves.
// The decision needs all four.
void SEBU_FallbackScrollMotion_SidebarTop(const MvArrDesc_s* mv_bwd, const MvArrDesc_s* mv_fwd,
                                          scroll_sidebar_stats_t* stats) {
  *stats = CountSidebar(*mv_bwd, *mv_fwd, End::kTop);
}

void SEBU_FallbackScrollMotion_ScrollTop(const MvArrDesc_s* mv_bwd, const MvArrDesc_s* mv_fwd,
                                         scroll_band_stats_t* stats) {
  *stats = CountScrollBand(*mv_bwd, *mv_fwd, End::kTop);
}

void SEBU_FallbackScrollMotion_SidebarBot(const MvArrDesc_s* mv_bwd, const MvArrDesc_s* mv_fwd,
                                          scroll_sidebar_stats_t* stats) {
  *stats = CountSidebar(*mv_bwd, *mv_fwd, End::kBot);
}

void SEBU_FallbackScrollMotion_ScrollBot(const MvArrDesc_s* mv_bwd, const MvArrDesc_s* mv_fwd,
                                         scroll_band_stats_t* stats) {
  *stats = CountScrollBand(*mv_bwd, *mv_fwd, End::kBot);
}

bool SEBU_FallbackScrollMotion_Decision(const MvArrDesc_s* mv_bwd, const MvArrDesc_s*,
                                        scroll_sidebar_stats_t sidebar_top, scroll_band_stats_t scroll_top,
                                        scroll_sidebar_stats_t sidebar_bot, scroll_band_stats_t scroll_bot) {
  // The counts already hold what both vector fields had to say, so the backward field serves only
  // as the description of the grid, and the forward one is not used.
  return DecideScrolling(__func__, *mv_bwd, sidebar_top, scroll_top, sidebar_bot, scroll_bot);
}

int32_t SEBU_fallback_for_large_motion_on_still_background(const MvArrDesc_s* a, const MvArrDesc_s* b) {
  return DetectStillBackground(__func__, *a, *b);
}

// Has to run before the phases that count the side strip and the moving region, since both take
// this answer as `top_still`.
void SEBU_fallback_for_large_motion_on_still_background_K1(const MvArrDesc_s* a, const MvArrDesc_s* b,
                                                           uint8_t* top_still) {
  *top_still = IsQuarterStill(*a, *b, /*top=*/true);
}

// The answer goes back to the caller; none of the later phases takes it as an argument.
void SEBU_fallback_for_large_motion_on_still_background_K2(const MvArrDesc_s* a, const MvArrDesc_s* b,
                                                           uint8_t* bottom_still) {
  *bottom_still = IsQuarterStill(*a, *b, /*top=*/false);
}

void SEBU_fallback_for_large_motion_on_still_background_K3(const MvArrDesc_s* a, const MvArrDesc_s* b,
                                                           uint8_t top_still, uint32_t* strip_total,
                                                           uint32_t* strip_still) {
  // Only the lowest bit of the flag counts: 2 reads as false and 3 as true. The next phase masks
  // it the same way, so both make the same choice when given the same byte.
  const StillCounts counts = CountSideStrip(*a, *b, top_still & 1);
  *strip_total = counts.total;
  *strip_still = counts.still;
}

void SEBU_fallback_for_large_motion_on_still_background_K4(const MvArrDesc_s* a, const MvArrDesc_s* b,
                                                           uint8_t top_still, uint32_t* total, uint32_t* still,
                                                           uint32_t* medium, uint32_t* large, uint32_t* horizontal_a,
                                                           uint32_t* horizontal_b) {
  const MotionCounts counts = CountMovingRegion(*a, *b, top_still & 1);
  *total = counts.total;
  *still = counts.still;
  *medium = counts.medium;
  *large = counts.large;
  *horizontal_a = counts.horizontal_a;
  *horizontal_b = counts.horizontal_b;
}

int32_t SEBU_fallback_for_large_motion_on_still_background_K5(uint32_t strip_total, uint32_t strip_still,
                                                              uint32_t total, uint32_t still, uint32_t medium,
                                                              uint32_t large, uint32_t horizontal_a,
                                                              uint32_t horizontal_b) {
  // Works on the numbers alone. The braces fill StillCounts and MotionCounts by position, and all
  // their fields have the same type, so a swapped pair would still compile and quietly change the
  // decision.
  return DecideStillBackground(__func__, {strip_total, strip_still},
                               {total, still, medium, large, horizontal_a, horizontal_b});
}

void SEBU_LocalFallback(MvArrDesc_s* info_field, const MvArrDesc_s* stats_prev_x1, const MvArrDesc_s* stats_next_x1,
                        const MvArrDesc_s* unused, const McConfig* cfg,
                        const zod::algo::GlobalFallbackResult* gfb_result) {
  LocalFallback(info_field, stats_prev_x1, stats_next_x1, unused, cfg, gfb_result);
}

int32_t SEBU_AnalyzeStatsForUpdateLocalFbk(const MvArrDesc_s* stats_prev_x1, const MvArrDesc_s* stats_next_x1,
                                           const MvArrDesc_s* mv_fwd, const MvArrDesc_s* mv_bwd, const McConfig* config,
                                           MvArrDesc_s* info_aux, int32_t line_start, int32_t line_end,
                                           int32_t* edge_count, int32_t* sum_fwd_x, int32_t* sum_fwd_y,
                                           int32_t* sum_bwd_x, int32_t* sum_bwd_y) {
  // A refused range leaves all outputs as they were, so they may be used only after ZOX_OK.
  if (!IsBand(*stats_prev_x1, line_start, line_end)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Invalid line_start to line_end range.\n");
  }
  const mc::RowRange rows = {line_start, line_end};
  *edge_count = MarkEdges(*stats_prev_x1, *stats_next_x1, *info_aux, config->local, rows);
  // Without the vector statistics the four sums are not written, and only edge_count is valid.
  if (config->local.lfb_mv_stats_en) {
    // These are sums, not means, because bands may differ in size. Two bands of 10 and 30 blocks
    // that each sum to 40 have a mean of 80 / 40 = 2, while averaging their own means, 4 and 1.33,
    // would give 2.67. The caller divides once all bands are added, and passes the means on to the
    // counting phase of the update.
    const VectorSum forward = SumVectors(*mv_fwd, rows), backward = SumVectors(*mv_bwd, rows);
    *sum_fwd_x = forward.x;
    *sum_fwd_y = forward.y;
    *sum_bwd_x = backward.x;
    *sum_bwd_y = backward.y;
  }
  return ZOX_OK;
}

void SEBU_UpdateLocalFbk(MvArrDesc_s* info, const MvArrDesc_s* prj_flags, const MvArrDesc_s* info_aux,
                         MvArrDesc_s* backup, MvArrDesc_s* snapshot, MvArrDesc_s* mv_fwd, MvArrDesc_s* mv_bwd,
                         MvArrDesc_s* mv_fwd_copy, MvArrDesc_s* mv_bwd_copy, const McConfig* config,
                         int32_t* gfb_factor, int32_t* escalate, int32_t large_motion, int32_t edge_count,
                         int32_t mean_fwd_x, int32_t mean_fwd_y, int32_t mean_bwd_x, int32_t mean_bwd_y, int32_t t) {
  UpdateLocalFbk(info, prj_flags, info_aux, backup, snapshot, mv_fwd, mv_bwd, mv_fwd_copy, mv_bwd_copy, config,
                 gfb_factor, escalate, large_motion, edge_count, mean_fwd_x, mean_fwd_y, mean_bwd_x, mean_bwd_y, t);
}

void SEBU_UpdateLocalFbk_K1(MvArrDesc_s* info, const MvArrDesc_s* prj_flags, const MvArrDesc_s* snapshot,
                            MvArrDesc_s* mv_fwd, MvArrDesc_s* mv_bwd, const McConfig* config, const int32_t* gfb_factor,
                            int32_t large_motion, int32_t iblk_start, int32_t iblk_end) {
  // First of the marking passes. It counts in `snapshot` and marks in `info`; when the grid is
  // worked in bands the two must be separate fields, or a band could count marks that another has
  // just set, and the result would depend on timing.
  if (!IsUpdateDue(__func__, *gfb_factor, *info, iblk_start, iblk_end)) return;
  // The braces build a LocalUpdate for this call. Any nonzero large_motion becomes true, and
  // either that or a factor above 0 makes the update tolerate more: large_motion 0 with factor 12
  // already does. All phases of one update should therefore be given the same two values.
  MarkUnexplained({config->local, *gfb_factor, large_motion != 0}, *snapshot, *prj_flags, *info, *mv_fwd, *mv_bwd,
                  {iblk_start, iblk_end});
}

void SEBU_UpdateLocalFbk_K2(MvArrDesc_s* info, const MvArrDesc_s* snapshot, const McConfig* config,
                            const int32_t* gfb_factor, int32_t large_motion, int32_t iblk_start, int32_t iblk_end) {
  if (!IsUpdateDue(__func__, *gfb_factor, *info, iblk_start, iblk_end)) return;
  // Marks from the first pass count here only once the caller has brought them from `info` into
  // `snapshot`, which it can do when every band of that pass is finished.
  ExtendMarks({config->local, *gfb_factor, large_motion != 0}, Extension::kFirst, *snapshot, *info,
              {iblk_start, iblk_end});
}

void SEBU_UpdateLocalFbk_K3(MvArrDesc_s* info, const MvArrDesc_s* snapshot, const McConfig* config,
                            const int32_t* gfb_factor, int32_t large_motion, int32_t iblk_start, int32_t iblk_end) {
  if (!IsUpdateDue(__func__, *gfb_factor, *info, iblk_start, iblk_end)) return;
  // The same step as before with the second extension's rule. It again needs `snapshot` brought up
  // to date, now with the marks of the first extension.
  ExtendMarks({config->local, *gfb_factor, large_motion != 0}, Extension::kSecond, *snapshot, *info,
              {iblk_start, iblk_end});
}

void SEBU_UpdateLocalFbk_K4(const MvArrDesc_s* info, const MvArrDesc_s* info_aux, const McConfig* config,
                            const int32_t* gfb_factor, int32_t* marked, int32_t* marked_edge, int32_t* deviating,
                            int32_t* saturated, int32_t* deviation_sum, int32_t large_motion,
                            const MvArrDesc_s* mv_fwd_copy, const MvArrDesc_s* mv_bwd_copy, int32_t mean_fwd_x,
                            int32_t mean_fwd_y, int32_t mean_bwd_x, int32_t mean_bwd_y, int32_t iblk_start,
                            int32_t iblk_end) {
  // On an early return none of the counters is written. A caller that adds up bands should set
  // them to 0 beforehand.
  if (!IsUpdateDue(__func__, *gfb_factor, *info, iblk_start, iblk_end)) return;
  // The marks must be final by now, as they are counted in `info` itself. Each field goes with its
  // own mean, forward first; the means are those of the whole grid, not of this band.
  const MarkCounts counts = CountMarks({config->local, *gfb_factor, large_motion != 0}, *info, *info_aux,
                                       {*mv_fwd_copy, mean_fwd_x, mean_fwd_y}, {*mv_bwd_copy, mean_bwd_x, mean_bwd_y},
                                       {iblk_start, iblk_end});
  *marked = counts.marked;
  *marked_edge = counts.marked_edge;
  // The last three counters stay untouched without the vector statistics. With them, deviation_sum
  // is this band's part of the total behind the mean_deviation that the final phase expects.
  if (!config->local.lfb_mv_stats_en) return;
  *deviating = counts.deviating;
  *saturated = counts.saturated;
  *deviation_sum = counts.deviation_sum;
}

void SEBU_UpdateLocalFbk_final(MvArrDesc_s* info, const MvArrDesc_s* backup, const McConfig* config,
                               int32_t* gfb_factor, int32_t* escalate, int32_t marked, int32_t marked_edge,
                               int32_t deviating, int32_t saturated, int32_t large_motion, int32_t mean_deviation,
                               int32_t edge_count) {
  // There is nothing left to raise, so the marks and *escalate stay as they are.
  if (*gfb_factor == kFullFallback) return;
  // Runs once, on counts added over all bands. The factor goes in twice: by value, so that the
  // rules see it as it was on entry, and by pointer, to be raised. The braces leave deviation_sum
  // at 0, since its mean comes as a separate argument. `backup` must still hold the marks from
  // before the first pass, as they are restored from it.
  EscalateIfDue({config->local, *gfb_factor, large_motion != 0}, {marked, marked_edge, deviating, saturated},
                mean_deviation, edge_count, *info, *backup, gfb_factor, escalate);
}

void SEBU_FallbackFactorComputation_border(const MvArrDesc_s* info, MvArrDesc_s* fb_map,
                                           const black_border_coords_t* box, const McConfig* config, int32_t gfb_factor,
                                           int32_t quota, int32_t no_threads) {
  const BlockArea active = ActiveArea(*box, *info);
  // Shares out the active rows only, so that the costly window sums are split among the threads
  // and border rows do not count as work.
  const std::optional<BlockArea> band = BandOf(__func__, active, quota, no_threads);
  if (!band) return;
  // Rounds the width up to whole vectors: if one holds 16 entries, 120 columns become 128. The
  // rows of the map must have storage that far.
  const int written = zox::AlignUp(info->cols, sebu::kVectorBytes / sizeof(FallbackEntry));
  // Has to come before the factors are mapped, because that step replaces only the factor bits and
  // would keep whatever else was in the entries. The padding right of the grid stays 0 in these
  // rows.
  ClearBits(*fb_map, UINT16_MAX, band->rows, 0, written);
  MapFactors(*info, *fb_map, *band, *config, gfb_factor);
  // The share here is of all rows in the grid, so it differs from the band above and may overlap
  // the active rows of another thread. Passing active.rows makes those be skipped: with rows 10 to
  // 50 active, a share of 0 to 30 writes only rows 0 to 9.
  MapBorderRows(*fb_map, *QuotaBand(__func__, info->rows, quota, no_threads), active.rows, written);
}

void SEBU_GetNoLargeMotionNum(const black_border_coords_t* box, const MvArrDesc_s* info, uint32_t* count13,
                              uint32_t* count14, int32_t quota, int32_t no_threads) {
  // Uses the area without a margin, so objects near the grid's edge are counted too, although the
  // mapping step below leaves them out. Without a share, both counts keep their old values.
  const std::optional<BlockArea> band = BandOf(__func__, ActiveArea(*box, *info), quota, no_threads);
  if (!band) return;
  *count13 = CountMarked(*info, kInfoBwdSmallObject, *band);
  *count14 = CountMarked(*info, kInfoFwdSmallObject, *band);
}

uint32_t SEBU_CheckNoLargeMotionNum(const MvArrDesc_s* info, const FallbackConfig* config, int32_t count13,
                                    uint32_t count14) {
  // Expects the totals of all bands. count13 holds the backward marks and count14 the forward
  // ones, in the order the core takes them.
  return SmallObjectsAreRare(*info, *config, count13, count14);
}

void SEBU_ComputeSmallObjFB(const black_border_coords_t* box, const MvArrDesc_s* blend_map, const MvArrDesc_s* info,
                            int32_t t, const McConfig* config, const MvArrDesc_s*, const MvArrDesc_s*,
                            MvArrDesc_s* fb_map, int32_t quota, int32_t no_threads) {
  // The margin keeps the neighbourhood examined around each object inside the grid, so the core
  // needs no bounds checks. In a grid of 60 rows whose box covers everything, rows 4 to 56 remain,
  // and those are shared out.
  const std::optional<BlockArea> band = BandOf(__func__, ActiveArea(*box, *info, kSmallObjectReach), quota, no_threads);
  // Must follow the factor computation for the same rows, which clears the entries and would wipe
  // out what is written here. Whether small objects are rare enough is not asked at this point;
  // that is for the caller to find out first.
  if (band) MapSmallObjects(*info, *blend_map, *fb_map, *band, config->blend, t);
}
