// The local fallback marks of one output: poor matches that no occlusion explains are marked, the marks grow twice, and
// when too much is marked the whole frame falls back instead.
#include <algorithm>
#include <cstdlib>

#include "algo/core/blk_info.h"
#include "algo/fallback/cores.h"
#include "algo/fallback/fallback.h"
#include "algo/kernels/column_loop.h"
#include "algo/kernels/window_sums.h"
#include "algo/kernels/word_fields.h"

namespace zod::algo {
namespace {

// No int16_t lies above it, so a strict comparison with it fails for every count, which switches a
// rule off without a branch of its own.
constexpr int16_t kNever = INT16_MAX;  // as a threshold

// ---- What is counted around a block, two counts to a word ----

// A poor backward match is explained by a cover mark, a poor forward one by an uncover mark.
SEBU_CLONES void CountUnexplained(const blk_info_t* info, const uint16_t* flags, int cols, uint16_t* counts) {
  ForEachColumn(0, cols, [=](ptrdiff_t col) SEBU_LAMBDA {
    // The backward count goes into the low byte and the forward one into the high byte. A block
    // can add to both.
    counts[col] = TwoCounts(Has(flags[col], kPrjBwdLargeSad) & Lacks(info[col], kInfoCover),
                            Has(flags[col], kPrjFwdLargeSad) & Lacks(info[col], kInfoUncover));
  });
}

// Like the next, backward first.
SEBU_CLONES void CountOccluded(const blk_info_t* info, int cols, uint16_t* counts) {
  ForEachColumn(0, cols, [=](ptrdiff_t col) SEBU_LAMBDA {
    // Uncover stands first so that it shares its place with the backward failures of CountFailed,
    // and cover with the forward ones. ExtendInLargeMotion relies on this pairing.
    counts[col] = TwoCounts(Has(info[col], kInfoUncover), Has(info[col], kInfoCover));
  });
}

// The directions are counted apart, so the smaller of the two sums says nothing about whether the
// same blocks failed both ways. CountMarkedAndFailedTwice answers that.
SEBU_CLONES void CountFailed(const blk_info_t* info, int cols, uint16_t* counts) {
  ForEachColumn(0, cols, [=](ptrdiff_t col) SEBU_LAMBDA {
    counts[col] = TwoCounts(Lacks(info[col], kInfoBwdPassed), Lacks(info[col], kInfoFwdPassed));
  });
}

// The second count takes only blocks in which both directions failed. The first reads the marks
// themselves, so the words it is given must not change while a pass sets new marks.
SEBU_CLONES void CountMarkedAndFailedTwice(const blk_info_t* info, int cols, uint16_t* counts) {
  ForEachColumn(0, cols, [=](ptrdiff_t col) SEBU_LAMBDA {
    counts[col] = TwoCounts(Has(info[col], kInfoLocalFallback),
                            Lacks(info[col], kInfoBwdPassed) & Lacks(info[col], kInfoFwdPassed));
  });
}

// One such pair of counts over a square window. Rows that are not asked for cost nothing.
class InfoCounts {
 public:
  using Count = void(const blk_info_t* info, int cols, uint16_t* counts);

  // The window is square and its area must stay below 256, or the low count would carry into the
  // high one. The windows used here are 7 and 9 wide, so a count reaches 49 or 81 at most.
  InfoCounts(const MvArrDesc_s& info, int window, Count* count)
      : info_(info), count_(count), sums_(info.rows, info.cols, window, window) {}

  // Gives one word per column with both sums of the window around that block. The chosen counter
  // is run on the rows that WindowSums asks for.
  const uint16_t* Around(int row) {
    return sums_.Around(row, [&](int r, uint16_t* counts) { count_(info_.row<blk_info_t>(r), info_.cols, counts); });
  }

 private:
  // Held by reference, so the descriptor must outlive this object.
  const MvArrDesc_s& info_;
  Count* count_;
  WindowSums sums_;
};

// The largest of the first counts, and of the second.
SEBU_CLONES uint16_t LargestCounts(const uint16_t* counts, int cols) {
  int16_t first = 0, second = 0;
  for (int col = 0; col < cols; ++col) {
    first = std::max(first, First(counts[col]));
    second = std::max(second, Second(counts[col]));
  }
  return TwoCounts(first, second);
}

// ---- The first pass ----

constexpr int kMarkWindow = 7;

// Counts must lie above these.
struct MarkRule {
  // One pair of thresholds on the unexplained count; which pair applies is decided per block by
  // the occlusion around it.
  struct ByUnexplained {
    int16_t mark;
    int16_t stop;  // marks too, and zeroes the vectors
  } small_object, large_object;
  int16_t occluded;  // makes an object large
  int16_t failed;    // in both directions: stops a marked block

  // A row whose counts do not exceed this can neither mark nor stop a block, since the rule on
  // failures also needs a mark first. A threshold of kNever does not disturb the minimum.
  int16_t Lowest() const {
    return std::min({small_object.mark, small_object.stop, large_object.mark, large_object.stop});
  }
};

// In large motion both stop thresholds and the failure threshold are kNever, so blocks are marked
// but their vectors are never zeroed. The occlusion threshold is the same in both cases.
MarkRule MarkRuleOf(const LocalUpdate& update) {
  const LocalFallbackConfig& c = update.config;
  if (update.large_motion) {
    return {{c.LOCAL_FB_SMALL_OBJ_LARGE_MOTION_FB_THR, kNever},
            {c.LOCAL_FB_LARGE_OBJ_LARGE_MOTION_FB_THR, kNever},
            c.LOCAL_FB_SMALL_OBJ_THR,
            kNever};
  }
  return {{c.LOCAL_FB_SMALL_OBJ_SMALL_MOTION_FB_THR, c.LOCAL_FB_SMALL_OBJ_SM_UNRELIABLE_FB_THR},
          {c.LOCAL_FB_LARGE_OBJ_SMALL_MOTION_FB_THR, c.LOCAL_FB_LARGE_OBJ_SM_UNRELIABLE_FB_THR},
          c.LOCAL_FB_SMALL_OBJ_THR,
          c.LOCAL_FB_UNRELIABLE_FB_THR};
}

// Judges each block of a row by the counts in the window around it. It only adds marks and only
// clears vectors, so a block that meets no rule keeps its info word and both vectors.
SEBU_CLONES void MarkRow(const uint16_t* unexplained, const uint16_t* occluded, const uint16_t* failed, int cols,
                         MarkRule rule, blk_info_t* info, uint16_t* mv_fwd, uint16_t* mv_bwd) {
  ForEachColumn(0, cols, [=](ptrdiff_t col) SEBU_LAMBDA {
    // The worse direction decides, and the two are not added: 12 backward and 5 forward give 12.
    const int16_t count = std::max(First(unexplained[col]), Second(unexplained[col]));
    // Cover and uncover are added here: 9 of one and 8 of the other make 17, which is large under
    // a threshold of 16 but not under 17.
    const bool large = static_cast<int16_t>(First(occluded[col]) + Second(occluded[col])) > rule.occluded;
    const bool mark = count > (large ? rule.large_object.mark : rule.small_object.mark);
    // Two ways to stop: the count alone lies above the stop threshold, or the block is marked and
    // both directions failed often enough around it. The minimum makes the less affected direction
    // decide, so failures in one direction alone never stop a block.
    const bool stop = (count > (large ? rule.large_object.stop : rule.small_object.stop)) |
                      (mark & (std::min(First(failed[col]), Second(failed[col])) > rule.failed));
    // A mask over the whole word, so one AND clears both components of a vector or keeps both.
    const uint16_t kept = stop ? 0 : UINT16_MAX;
    // A stop marks too, which matters when the stop threshold is tuned below the mark threshold.
    info[col] |= (mark | stop) ? kInfoLocalFallback : 0;
    mv_fwd[col] &= kept;
    mv_bwd[col] &= kept;
  });
}

// ---- The two extensions ----

constexpr int16_t kMarksToExtend = 10;

// Counts must reach these.
struct ExtensionRule {
  int window;
  // Still subject to the floor of kMarksToExtend, so a value below 10 acts like 10.
  int16_t marked;        // enough by itself
  int16_t failed_twice;  // with small motion
  // With large motion. At the rim of an occlusion: occluded and failed in one direction. Else: failed in each.
  int16_t rim_low;
  // The band includes both ends. Beyond it, as below rim_low, the window is judged by failures in
  // both directions.
  int16_t rim_high;
  int16_t at_rim;
  int16_t failed;
};

// The second extension looks through a wider window, 9 by 9 instead of 7 by 7, and has its own set
// of thresholds.
ExtensionRule ExtensionRuleOf(const LocalFallbackConfig& c, Extension which) {
  if (which == Extension::kFirst) {
    return {7,
            c.LOCAL_FB_OCC_THR,
            c.LOCAL_FB_EXTENSION_THR,
            c.LOCAL_FB_COVER_UNCOVER_THR_LOW,
            c.LOCAL_FB_COVER_UNCOVER_THR_HIGH,
            c.LOCAL_FB_EXTENSION_THR_LM,
            c.LOCAL_FB_UNRELIABLE_EXTEND_THR_LM};
  }
  return {9,
          c.LOCAL_FB_OCC_THR_2,
          c.LOCAL_FB_EXTENSION_THR_2,
          c.LOCAL_FB_COVER_UNCOVER_THR_LOW_2,
          c.LOCAL_FB_COVER_UNCOVER_THR_HIGH_2,
          c.LOCAL_FB_EXTENSION_THR_LM_2,
          c.LOCAL_FB_UNRELIABLE_EXTEND_THR_LM_2};
}

// Marks grow only where at least kMarksToExtend blocks of the window are marked already; then
// either more marks or the other reason is needed. With rule.marked at 20, 12 marks extend only
// with another reason, 20 extend alone, and 9 never do. Returning 0 leaves an ORed word as it was,
// so no mark is taken away.
SEBU_INLINE blk_info_t ExtensionMark(int16_t marked, const ExtensionRule& rule, bool other_reason) {
  return (marked >= kMarksToExtend) & ((marked >= rule.marked) | other_reason) ? kInfoLocalFallback : 0;
}

// The other reason is the number of blocks near by that failed in both directions.
SEBU_CLONES void ExtendInSmallMotion(const uint16_t* marks, int cols, ExtensionRule rule, blk_info_t* info) {
  ForEachColumn(0, cols, [=](ptrdiff_t col) SEBU_LAMBDA {
    info[col] |= ExtensionMark(First(marks[col]), rule, Second(marks[col]) >= rule.failed_twice);
  });
}

// Chooses the other reason by how much occlusion lies in the window: at the rim a failure must
// agree with the kind of occlusion, elsewhere both directions must fail.
SEBU_CLONES void ExtendInLargeMotion(const uint16_t* marks, const uint16_t* occluded, const uint16_t* failed, int cols,
                                     ExtensionRule rule, blk_info_t* info) {
  ForEachColumn(0, cols, [=](ptrdiff_t col) SEBU_LAMBDA {
    const int16_t uncovered = First(occluded[col]), covered = Second(occluded[col]);
    const int16_t failed_bwd = First(failed[col]), failed_fwd = Second(failed[col]);
    const int16_t most = std::max(uncovered, covered);
    const bool rim = (most >= rule.rim_low) & (most <= rule.rim_high);
    // Uncover is held against backward failures and cover against forward ones, and the better
    // supported pair counts. With 6 uncovered, 2 covered, 4 failed backward and 9 forward, the
    // pairs give 4 and 2, so the result is 4.
    const int16_t at_rim = std::max(std::min(uncovered, failed_bwd), std::min(covered, failed_fwd));
    // With 4 failures backward and 9 forward this is 4: both directions must reach the threshold.
    const int16_t elsewhere = std::min(failed_bwd, failed_fwd);
    info[col] |=
        ExtensionMark(First(marks[col]), rule, (rim ? at_rim : elsewhere) >= (rim ? rule.at_rim : rule.failed));
  });
}

// ---- The escalation ----

SEBU_CLONES MarkCounts CountMarksAndEdges(const MvArrDesc_s& info, const MvArrDesc_s& info_aux, mc::RowRange rows) {
  const auto [marked, on_edge] = SumOver({rows, 0, info.cols}, [&](int row, int col) SEBU_LAMBDA {
    const uint16_t mark = Has(info.at<blk_info_t>(row, col), kInfoLocalFallback);
    return Counts(mark, mark & Has(info_aux.at<uint16_t>(row, col), kAuxEdge));
  });
  return {static_cast<int32_t>(marked), static_cast<int32_t>(on_edge)};
}

// Adds a block to at most one of the two kinds, deviating or saturated, and at most once. A vector
// deviates when it is both long and far from the mean of its own field, so a long vector that
// follows the frame's motion does not.
void JudgeVectors(const FieldAndMean& forward, const FieldAndMean& backward, int row, int col, int long_from,
                  MarkCounts& counts) {
  constexpr int kFarFromMean = 32;
  bool saturated = false;
  // Backward is tried first. If it deviates, the forward vector is not looked at and only the
  // backward deviation enters the sum.
  for (const FieldAndMean* side : {&backward, &forward}) {
    const mv_t_ v = side->field.at<mv_t_>(row, col);
    // For a vector of (40, -10) and a mean of (5, 0) this is 35 + 10 = 45, far enough; its length
    // of 50 passes a long_from of 32 but not one of 64.
    const int deviation = std::abs(v.x - side->mean_x) + std::abs(v.y - side->mean_y);
    if (std::abs(v.x) + std::abs(v.y) >= long_from && deviation >= kFarFromMean) {
      ++counts.deviating;
      counts.deviation_sum += deviation;
      return;
    }
    // A component of 127, -127 or -128 counts, as it sits at the end of what a signed byte can
    // hold. It is kept for later because the other side may still deviate, which takes precedence.
    saturated |= std::max(std::abs(v.x), std::abs(v.y)) >= INT8_MAX;
  }
  counts.saturated += saturated;
}

// Either share is enough: marked edge blocks among all edge blocks, or marked blocks among all
// blocks. Without any edge blocks the first share is 0. The thresholds depend on Agitated().
bool TooMuchIsMarked(const LocalUpdate& update, const MarkCounts& counts, int32_t edge_count, int32_t blocks) {
  const LocalFallbackConfig& c = update.config;
  const float edges = Share(counts.marked_edge, edge_count), frame = Share(counts.marked, blocks);
  if (update.Agitated()) {
    return edges >= c.LOCAL_FB_LFB_EDGE_PTG_LARGE_MOTION_GFB_THR ||
           frame >= c.LOCAL_FB_LFB_FRAME_PTG_LARGE_MOTION_GFB_THR;
  }
  return edges >= c.LOCAL_FB_LFB_EDGE_PTG_SMALL_MOTION_GFB_THR ||
         frame >= c.LOCAL_FB_LFB_FRAME_PTG_SMALL_MOTION_GFB_THR;
}

// Both a number and a share must be reached, so a handful of vectors cannot tip the frame merely
// because few edge blocks are marked. 12 deviating and 3 saturated among 60 marked edge blocks
// give 15 and 0.25.
bool TooManyVectorsStray(const LocalUpdate& update, const MarkCounts& counts, int32_t mean_deviation) {
  constexpr int kWideDeviation = 48;
  const LocalFallbackConfig& c = update.config;
  const int32_t stray = counts.deviating + counts.saturated;
  const float share = Share(stray, counts.marked_edge);
  // A wide mean deviation selects the same thresholds as large motion does.
  if (update.large_motion || mean_deviation >= kWideDeviation) {
    return stray >= c.lfb_mv_cnt_dev_thr &&
           share >= (update.Agitated() ? c.lfb_mv_ptg_dev_gfb_thr : c.lfb_mv_ptg_dev_thr);
  }
  return stray >= c.lfb_mv_cnt_thr && share >= (update.Agitated() ? c.lfb_mv_ptg_gfb_thr : c.lfb_mv_ptg_thr);
}

}  // namespace

// snapshot and info may be the same field, as in UpdateLocalFbk: the pass writes only
// kInfoLocalFallback into info, and none of its three counters reads that bit. A counter that did
// would need a real copy.
void MarkUnexplained(const LocalUpdate& update, const MvArrDesc_s& snapshot, const MvArrDesc_s& prj_flags,
                     const MvArrDesc_s& info, const MvArrDesc_s& mv_fwd, const MvArrDesc_s& mv_bwd, mc::RowRange rows) {
  const MarkRule rule = MarkRuleOf(update);
  WindowSums unexplained(info.rows, info.cols, kMarkWindow, kMarkWindow);
  InfoCounts occluded(snapshot, kMarkWindow, CountOccluded), failed(snapshot, kMarkWindow, CountFailed);
  for (int row = rows.begin; row < rows.end; ++row) {
    const uint16_t* counts = unexplained.Around(row, [&](int r, uint16_t* values) {
      CountUnexplained(snapshot.row<blk_info_t>(r), prj_flags.row<uint16_t>(r), info.cols, values);
    });
    const uint16_t largest = LargestCounts(counts, info.cols);
    // The thresholds must be exceeded, so a row whose largest count equals the lowest one is
    // skipped as well. This also spares the occlusion and failure sums, which are asked for only
    // below.
    if (std::max(First(largest), Second(largest)) <= rule.Lowest()) continue;
    MarkRow(counts, occluded.Around(row), failed.Around(row), info.cols, rule, info.row<blk_info_t>(row),
            mv_fwd.row<uint16_t>(row), mv_bwd.row<uint16_t>(row));
  }
}

// snapshot must be a separate copy of info. The counts include the marks, and new marks read back
// from info would spread further along within the same pass.
void ExtendMarks(const LocalUpdate& update, Extension which, const MvArrDesc_s& snapshot, const MvArrDesc_s& info,
                 mc::RowRange rows) {
  const ExtensionRule rule = ExtensionRuleOf(update.config, which);
  InfoCounts marks(snapshot, rule.window, CountMarkedAndFailedTwice);
  // Asked for in large motion only; in small motion these two stay idle.
  InfoCounts occluded(snapshot, rule.window, CountOccluded), failed(snapshot, rule.window, CountFailed);
  for (int row = rows.begin; row < rows.end; ++row) {
    const uint16_t* counts = marks.Around(row);
    if (!update.large_motion) {
      ExtendInSmallMotion(counts, info.cols, rule, info.row<blk_info_t>(row));
    } else if (First(LargestCounts(counts, info.cols)) >= kMarksToExtend) {
      // Reached only if some block of the row has enough marks around it, since ExtensionMark
      // would refuse every other row anyway.
      ExtendInLargeMotion(counts, occluded.Around(row), failed.Around(row), info.cols, rule, info.row<blk_info_t>(row));
    }
  }
}

// Counts marks over the rows and, if the vector statistics are on, judges the vectors of marked
// edge blocks. The fields passed in must still hold the vectors from before the first pass, which
// may have zeroed some in the working fields.
MarkCounts CountMarks(const LocalUpdate& update, const MvArrDesc_s& info, const MvArrDesc_s& info_aux,
                      const FieldAndMean& forward, const FieldAndMean& backward, mc::RowRange rows) {
  MarkCounts counts = CountMarksAndEdges(info, info_aux, rows);
  if (!update.config.lfb_mv_stats_en) return counts;
  // An agitated frame is allowed longer vectors before they can count as deviating.
  const int long_from = update.Agitated() ? 64 : 32;
  for (int row = rows.begin; row < rows.end; ++row) {
    ForEachUnusual(info.row<blk_info_t>(row), info.cols, kInfoLocalFallback, 0, [&](int col) {
      if (info_aux.at<uint16_t>(row, col) & kAuxEdge) JudgeVectors(forward, backward, row, col, long_from, counts);
    });
  }
  return counts;
}

// *escalate is read as permission and written as the decision: 0 on entry stays 0, anything else
// becomes 1 or 0. When it is due, the marks are dropped by restoring info from the backup and the
// factor becomes kFullFallback. The vector fields are not restored here.
void EscalateIfDue(const LocalUpdate& update, const MarkCounts& counts, int32_t mean_deviation, int32_t edge_count,
                   const MvArrDesc_s& info, const MvArrDesc_s& backup, int32_t* gfb_factor, int32_t* escalate) {
  *escalate =
      *escalate != 0 && (TooMuchIsMarked(update, counts, edge_count, info.rows * info.cols) ||
                         (update.config.lfb_mv_stats_en && TooManyVectorsStray(update, counts, mean_deviation)));
  if (*escalate == 0) return;
  CopyWordField(backup, info);
  *gfb_factor = kFullFallback;
}

}  // namespace zod::algo

using namespace zod::algo;

// Runs the passes in a fixed order: back up, mark, extend twice, count, decide. Each step reads
// what the one before left in info.
void UpdateLocalFbk(MvArrDesc_s* info, const MvArrDesc_s* prj_flags, const MvArrDesc_s* info_aux, MvArrDesc_s* backup,
                    MvArrDesc_s* snapshot, MvArrDesc_s* mv_fwd, MvArrDesc_s* mv_bwd, MvArrDesc_s* mv_fwd_copy,
                    MvArrDesc_s* mv_bwd_copy, const McConfig* config, int32_t* gfb_factor, int32_t* escalate,
                    int32_t large_motion, int32_t edge_count, int32_t mean_fwd_x, int32_t mean_fwd_y,
                    int32_t mean_bwd_x, int32_t mean_bwd_y, int32_t) {
  // The frame falls back as a whole already. Nothing is copied then, and *escalate keeps its
  // value.
  if (*gfb_factor == kFullFallback) return;
  const LocalUpdate update = {config->local, *gfb_factor, large_motion != 0};
  const mc::RowRange rows = AllRows(*info);
  // The copies must come before the first pass: the backup is what an escalation restores, and the
  // vector copies are what CountMarks judges.
  CopyWordField(*info, *backup);
  CopyWordField(*mv_fwd, *mv_fwd_copy);
  CopyWordField(*mv_bwd, *mv_bwd_copy);

  MarkUnexplained(update, *info, *prj_flags, *info, *mv_fwd, *mv_bwd, rows);
  for (const Extension which : {Extension::kFirst, Extension::kSecond}) {
    // Taken anew for each extension, so the second one builds on the marks of the first but
    // neither sees its own.
    CopyWordField(*info, *snapshot);
    ExtendMarks(update, which, *snapshot, *info, rows);
  }

  const MarkCounts counts = CountMarks(update, *info, *info_aux, {*mv_fwd_copy, mean_fwd_x, mean_fwd_y},
                                       {*mv_bwd_copy, mean_bwd_x, mean_bwd_y}, rows);
  // Truncated, so a sum of 100 over 3 blocks gives 33. Without deviating blocks it is 0, which
  // also avoids the division.
  const int32_t mean_deviation = counts.deviating == 0 ? 0 : counts.deviation_sum / counts.deviating;
  EscalateIfDue(update, counts, mean_deviation, edge_count, *info, *backup, gfb_factor, escalate);
}
