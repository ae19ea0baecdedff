/*
 * Turns brightness sums into the edges of the picture, one side at a time. Search holds the walk,
 * and an Axis table of member pointers and functions lets the same walk run over rows or columns.
 * Run sets the line lengths in the two rules, steps over border block lines and then over single
 * pixel lines, and takes its sums from LazyFeatures or from arrays handed to Given. The exported
 * functions either build a short-lived Search or pass on to black_border_detect_frame, which sets
 * up the rules and joins four results into a box. Searches write into their rules, so two may
 * share them in turn but not at the same time.
 */
#include "algo/fallback/border_search.h"

#include <algorithm>
#include <cassert>

#include "zox/os/log.h"

namespace {

// What differs between a search over rows and one over columns.
struct Axis {
  // The first of each pair counts the lines that the walk crosses, the second the samples within
  // one such line.
  int16_t MvArrDesc_s::*block_lines;
  int16_t MvArrDesc_s::*blocks_along;
  uint32_t FrameBufDim::*pixel_lines;
  uint32_t FrameBufDim::*pixels_along;
  // The types are taken from the row functions, so the column functions must keep the same
  // signatures.
  decltype(&get_blk_row_features) spatial;
  decltype(&get_blk_row_temp_features) temporal;
  decltype(&get_pix_row_features) pixels;
};

// Search keeps a reference to its Axis, which holds because both tables have static storage.
constexpr Axis kRows = {&MvArrDesc_s::rows,   &MvArrDesc_s::cols,        &FrameBufDim::height, &FrameBufDim::width,
                        get_blk_row_features, get_blk_row_temp_features, get_pix_row_features};
constexpr Axis kColumns = {&MvArrDesc_s::cols,   &MvArrDesc_s::rows,        &FrameBufDim::width, &FrameBufDim::height,
                           get_blk_col_features, get_blk_col_temp_features, get_pix_col_features};

// Features that are measured when they are first asked for, for some neighbouring lines at once: columns share their
// cache lines. Most frames have no border, and the search ends at its first line.
class LazyFeatures {
 public:
  // The features of `line` alone. measure(start, end, features) is asked for lines below `lines`.
  template <class Measure>
  black_border_features_t Of(int line, int lines, Measure measure) {
    const int first = line / kRun * kRun;
    // The run's first line is the whole key, so one object must always be asked with the same
    // `lines` and an equivalent `measure`.
    if (first != first_) {
      black_border_features_t run = {sum_, sum_sq_, kRun};
      measure(first, std::min(first + kRun, lines), &run);
      first_ = first;
    }
    // A view into this object's arrays, not a copy. It holds until a line of another run is asked
    // for.
    return {&sum_[line - first], &sum_sq_[line - first], 1};
  }

 private:
  static constexpr int kRun = 8;

  // No run starts at -1, so the first request always measures.
  int first_ = -1;
  uint32_t sum_[kRun];
  uint32_t sum_sq_[kRun];
};

class Search {
 public:
  // The block size is read from blk_rule here, so that rule must be set up before a Search is
  // built. The descriptors are copied and trimmed; the frame, its dimensions and the rules are
  // kept by reference and must outlive the search.
  Search(const Axis& axis, const FrameBufDim& dims, const MvArrDesc_s& stats_prev, const FrameBuf& frame,
         const MvArrDesc_s& stats_next, blk_border_decision_rule_t& blk_rule, pix_border_decision_rule_t& pix_rule)
      : axis_(axis),
        dims_(dims),
        frame_(frame),
        blk_rule_(blk_rule),
        pix_rule_(pix_rule),
        log2_(blk_border_decision_rule_get_log2_blk_size(&blk_rule)),
        prev_(WholeBlocks(stats_prev)),
        next_(WholeBlocks(stats_next)) {}

  // The features of all block lines, which then need not be measured.
  Search& Given(const black_border_features_t* spatial, const black_border_features_t* temporal) {
    // Just the pointers are kept. The arrays are indexed by block line from 0, whatever range is
    // searched, and a null one leaves its features to be measured on demand.
    given_spatial_ = spatial;
    given_temporal_ = temporal;
    return *this;
  }

  // First and Last split the lines at the same block, so they cannot overlap. With 67 block lines
  // of 16 pixels that are all border, First stops at 528 and Last at 527, which is how the sides
  // come to cross.
  int32_t First() { return Run(0, block_lines() / 2, 1); }
  // With an odd count this half is the larger one: 34 lines of 67, against 33 for First.
  int32_t Last() { return Run(block_lines() / 2, block_lines(), -1); }

  // Returns the line at which the walk halted. That is a line which failed the pixel rule, the
  // line after the last one allowed by the refine range, which was not tested itself, or `stop`
  // when the whole range was border.
  int32_t Run(int start, int end, int dir) {
    // `end` is clamped first because it then bounds `start`. A reversed range becomes empty, and
    // neither loop runs.
    end = std::clamp(end, 0, block_lines());
    start = std::clamp(start, 0, end);
    // Set on every run, not once in the constructor: searches over rows and columns can share the
    // rules, and their lines differ in length.
    blk_border_decision_rule_set_strip_dim(&blk_rule_, prev_.*axis_.blocks_along);
    pix_border_decision_rule_set_strip_dim(&pix_rule_, dims_.*axis_.pixels_along, prev_.*axis_.blocks_along);

    const int step = dir > 0 ? 1 : -1;
    int pixel = step > 0 ? start << log2_ : (end << log2_) - 1;
    const int stop = step > 0 ? end << log2_ : (start << log2_) - 1;
    // Whole-block steps keep `pixel` on the block's near edge, so it meets `stop` exactly and
    // cannot jump over it.
    while (pixel != stop && IsBorderBlockLine(pixel >> log2_))
      pixel += step * blk_border_decision_rule_get_blk_size(&blk_rule_);
    for (int left = pix_border_decision_rule_get_pix_refine_range(&pix_rule_);
         left > 0 && pixel != stop && IsBorderPixelLine(pixel); --left)
      pixel += step;

    // Without a border the picture goes on through the cut blocks.
    return step < 0 && pixel == (block_lines() << log2_) - 1 ? pixel_lines() - 1 : pixel;
  }

 private:
  // Takes the descriptor by value, so the caller's keeps its counts. A height of 1080 with blocks
  // of 16 gives at most 67 rows, and the last 8 pixel lines belong to none.
  MvArrDesc_s WholeBlocks(MvArrDesc_s stats) const {
    stats.rows = std::min<int>(stats.rows, dims_.height >> log2_);
    stats.cols = std::min<int>(stats.cols, dims_.width >> log2_);
    return stats;
  }

  // The count comes from the previous frame's statistics but also bounds reads of the next
  // frame's, so both must describe the same block grid.
  int block_lines() const { return prev_.*axis_.block_lines; }
  int pixel_lines() const { return static_cast<int>(dims_.*axis_.pixel_lines); }

  // Moves the pointers so that the wanted line becomes entry 0, the same form that LazyFeatures
  // returns. The rules can then be asked with index 0 in both cases.
  static black_border_features_t Entry(const black_border_features_t& all, int line) {
    return {all.sum + line, all.sum_sq + line, 1};
  }

  black_border_features_t Spatial(int line) {
    if (given_spatial_ != nullptr) return Entry(*given_spatial_, line);
    // The pack stands for start, end and features; the added 0 is the feature_start_index, which
    // puts the run's first line into entry 0.
    return spatial_.Of(line, block_lines(), [&](auto... run) { axis_.spatial(&next_, run..., 0); });
  }

  black_border_features_t Temporal(int line) {
    if (given_temporal_ != nullptr) return Entry(*given_temporal_, line);
    return temporal_.Of(line, block_lines(), [&](auto... run) { axis_.temporal(&prev_, &next_, run..., 0); });
  }

  bool IsBorderBlockLine(int line) {
    const black_border_features_t spatial = Spatial(line), temporal = Temporal(line);
    return blk_border_decision_rule_is_border(&blk_rule_, &spatial, &temporal, 0);
  }

  // A pixel line is judged together with the block line around it, which is looked up anew for
  // each line because the refinement may cross into the next block.
  bool IsBorderPixelLine(int line) {
    const black_border_features_t blocks = Spatial(line >> log2_);
    const black_border_features_t pixels =
        pixels_.Of(line, pixel_lines(), [&](auto... run) { axis_.pixels(&frame_, &dims_, run..., 0); });
    // Must come before the question below, whose answer depends on the block line named last.
    pix_border_decision_rule_set_curr_blk_stats(&pix_rule_, &blocks, 0);
    return pix_border_decision_rule_is_border(&pix_rule_, &pixels, nullptr, 0);
  }

  const Axis& axis_;
  const FrameBufDim& dims_;
  const FrameBuf& frame_;
  blk_border_decision_rule_t& blk_rule_;
  pix_border_decision_rule_t& pix_rule_;
  // Declared before prev_ and next_, since members are initialised in this order and WholeBlocks
  // needs log2_ and dims_.
  const int log2_;
  const MvArrDesc_s prev_;
  const MvArrDesc_s next_;
  const black_border_features_t* given_spatial_ = nullptr;
  const black_border_features_t* given_temporal_ = nullptr;
  // Three separate caches, so fetching pixel features leaves the block view in IsBorderPixelLine
  // intact.
  LazyFeatures spatial_;
  LazyFeatures temporal_;
  LazyFeatures pixels_;
};

}  // namespace

void black_border_detect_seq(black_border_coords_t* box, black_border_ctx_t* black_border_ctx,
                             [[maybe_unused]] uint32_t first, const FrameBuf*, const MvArrDesc_s* stats_prev_x1,
                             const FrameBuf* frame_next, const MvArrDesc_s* stats_next_x1, const FrameBufDim* dims,
                             const McConfig* settings) {
  // Where asserts are compiled out, the detection runs without this check. The context is tested
  // for null here, but its words are not read.
  assert(black_border_ctx || first);
  black_border_detect_frame(box, black_border_ctx, dims, stats_prev_x1, frame_next, stats_next_x1, settings);
}

void black_border_detect_frame(black_border_coords_t* box, black_border_ctx_t*, const FrameBufDim* dims,
                               const MvArrDesc_s* stats_prev_x1, const FrameBuf* frame_next,
                               const MvArrDesc_s* stats_next_x1, const McConfig* settings) {
  // Brightness is taken from the next frame, the one whose borders are sought, and both rules
  // derive their thresholds from it.
  const float mean_luma = static_cast<float>(get_luma_blk_avg(stats_next_x1));
  blk_border_decision_rule_t blk_rule;
  pix_border_decision_rule_t pix_rule;
  blk_border_decision_rule_setup(&blk_rule, settings, mean_luma);
  pix_border_decision_rule_setup(&pix_rule, settings, mean_luma);
  // Both searches use the same two rules. That works because the four calls below run one after
  // another and each sets its line lengths first.
  Search rows(kRows, *dims, *stats_prev_x1, *frame_next, *stats_next_x1, blk_rule, pix_rule);
  Search columns(kColumns, *dims, *stats_prev_x1, *frame_next, *stats_next_x1, blk_rule, pix_rule);
  // The guard moves every side inwards, even one without a border: with 2 pixels, a borderless
  // 1920x1080 frame gives 2, 1077, 2 and 1917. The functions for a single side return their line
  // without it.
  const int guard = settings->border.bb_guard_en ? settings->border.bb_guard_pix : 0;
  *box = {rows.First() + guard, rows.Last() - guard, columns.First() + guard, columns.Last() - guard};
}

// The caller must have set up both rules; the run fills in the line lengths and leaves them
// changed. Measured features are dropped with the temporary Search, so a second call measures
// again.
int32_t black_border_detect_frame_row_border(const FrameBuf*, const FrameBufDim* dims, const MvArrDesc_s* stats_prev_x1,
                                             const FrameBuf* frame_next, const MvArrDesc_s* stats_next_x1,
                                             blk_border_decision_rule_t* blk_rule, pix_border_decision_rule_t* pix_rule,
                                             int32_t start, int32_t end, int32_t dir) {
  return Search(kRows, *dims, *stats_prev_x1, *frame_next, *stats_next_x1, *blk_rule, *pix_rule).Run(start, end, dir);
}

// `start` and `end` count block columns here, and the result is a pixel column.
int32_t black_border_detect_frame_col_border(const FrameBuf*, const FrameBufDim* dims, const MvArrDesc_s* stats_prev_x1,
                                             const FrameBuf* frame_next, const MvArrDesc_s* stats_next_x1,
                                             blk_border_decision_rule_t* blk_rule, pix_border_decision_rule_t* pix_rule,
                                             int32_t start, int32_t end, int32_t dir) {
  return Search(kColumns, *dims, *stats_prev_x1, *frame_next, *stats_next_x1, *blk_rule, *pix_rule)
      .Run(start, end, dir);
}

int32_t black_border_detect_frame_top_border(const FrameBuf*, const FrameBufDim* dims, const MvArrDesc_s* stats_prev_x1,
                                             const FrameBuf* frame_next, const MvArrDesc_s* stats_next_x1,
                                             blk_border_decision_rule_t* blk_rule,
                                             pix_border_decision_rule_t* pix_rule) {
  return Search(kRows, *dims, *stats_prev_x1, *frame_next, *stats_next_x1, *blk_rule, *pix_rule).First();
}

// Without a border this is the frame's last row, cut blocks included: 1079 for a height of 1080,
// though the walk began at 1071.
int32_t black_border_detect_frame_bot_border(const FrameBuf*, const FrameBufDim* dims, const MvArrDesc_s* stats_prev_x1,
                                             const FrameBuf* frame_next, const MvArrDesc_s* stats_next_x1,
                                             blk_border_decision_rule_t* blk_rule,
                                             pix_border_decision_rule_t* pix_rule) {
  return Search(kRows, *dims, *stats_prev_x1, *frame_next, *stats_next_x1, *blk_rule, *pix_rule).Last();
}

int32_t black_border_detect_frame_left_border(const FrameBuf*, const FrameBufDim* dims,
                                              const MvArrDesc_s* stats_prev_x1, const FrameBuf* frame_next,
                                              const MvArrDesc_s* stats_next_x1, blk_border_decision_rule_t* blk_rule,
                                              pix_border_decision_rule_t* pix_rule) {
  return Search(kColumns, *dims, *stats_prev_x1, *frame_next, *stats_next_x1, *blk_rule, *pix_rule).First();
}

// For a width of 1366 and blocks of 16 the walk starts at column 1359, the end of the 85th block.
// If nothing is passed, the result is 1365.
int32_t black_border_detect_frame_right_border(const FrameBuf*, const FrameBufDim* dims,
                                               const MvArrDesc_s* stats_prev_x1, const FrameBuf* frame_next,
                                               const MvArrDesc_s* stats_next_x1, blk_border_decision_rule_t* blk_rule,
                                               pix_border_decision_rule_t* pix_rule) {
  return Search(kColumns, *dims, *stats_prev_x1, *frame_next, *stats_next_x1, *blk_rule, *pix_rule).Last();
}

void SEBU_black_border_detect_seq(black_border_coords_t* box, black_border_ctx_t* black_border_ctx, uint32_t first,
                                  const FrameBuf*, const MvArrDesc_s* stats_prev_x1, const FrameBuf* frame_next,
                                  const MvArrDesc_s* stats_next_x1, const FrameBufDim* dims, const McConfig* settings) {
  // This test stays in every build, and it returns before the statistics are touched.
  if (black_border_ctx == nullptr && first == 0) {
    *box = {};
    ZOX_ERROR("ERROR %s invalid input parameters, we need either first or border ctx!\n");
    return;
  }
  black_border_detect_frame(box, black_border_ctx, dims, stats_prev_x1, frame_next, stats_next_x1, settings);
}

// Shares the code of black_border_detect_frame, so a change there changes both.
void SEBU_black_border_detect_frame(black_border_coords_t* box, black_border_ctx_t* black_border_ctx,
                                    const FrameBufDim* dims, const MvArrDesc_s* stats_prev_x1,
                                    const FrameBuf* frame_next, const MvArrDesc_s* stats_next_x1,
                                    const McConfig* settings) {
  black_border_detect_frame(box, black_border_ctx, dims, stats_prev_x1, frame_next, stats_next_x1, settings);
}

int32_t SEBU_black_border_detect_frame_row_border(const FrameBuf*, const FrameBufDim* dims,
                                                  const MvArrDesc_s* stats_prev_x1, const FrameBuf* frame_next,
                                                  const MvArrDesc_s* stats_next_x1,
                                                  blk_border_decision_rule_t* blk_rule,
                                                  pix_border_decision_rule_t* pix_rule, int32_t start, int32_t end,
                                                  int32_t dir) {
  return Search(kRows, *dims, *stats_prev_x1, *frame_next, *stats_next_x1, *blk_rule, *pix_rule).Run(start, end, dir);
}

int32_t SEBU_black_border_detect_frame_top_border(const FrameBuf*, const FrameBufDim* dims,
                                                  const MvArrDesc_s* stats_prev_x1, const FrameBuf* frame_next,
                                                  const MvArrDesc_s* stats_next_x1,
                                                  blk_border_decision_rule_t* blk_rule,
                                                  pix_border_decision_rule_t* pix_rule) {
  return Search(kRows, *dims, *stats_prev_x1, *frame_next, *stats_next_x1, *blk_rule, *pix_rule).First();
}

int32_t SEBU_black_border_detect_frame_bot_border(const FrameBuf*, const FrameBufDim* dims,
                                                  const MvArrDesc_s* stats_prev_x1, const FrameBuf* frame_next,
                                                  const MvArrDesc_s* stats_next_x1,
                                                  blk_border_decision_rule_t* blk_rule,
                                                  pix_border_decision_rule_t* pix_rule) {
  return Search(kRows, *dims, *stats_prev_x1, *frame_next, *stats_next_x1, *blk_rule, *pix_rule).Last();
}

// The given arrays need an entry for every block column the walk may reach. They replace the block
// measurements, also where the pixel rule asks for its block line, while pixel columns are still
// measured from the frame.
int32_t SEBU_black_border_detect_frame_col_border(const FrameBuf*, const FrameBufDim* dims,
                                                  const MvArrDesc_s* stats_prev_x1, const FrameBuf* frame_next,
                                                  const MvArrDesc_s* stats_next_x1,
                                                  blk_border_decision_rule_t* blk_rule,
                                                  pix_border_decision_rule_t* pix_rule, int32_t start, int32_t end,
                                                  int32_t dir, const black_border_features_t* spatial,
                                                  const black_border_features_t* temporal) {
  return Search(kColumns, *dims, *stats_prev_x1, *frame_next, *stats_next_x1, *blk_rule, *pix_rule)
      .Given(spatial, temporal)
      .Run(start, end, dir);
}

int32_t SEBU_black_border_detect_frame_left_border(
    const FrameBuf*, const FrameBufDim* dims, const MvArrDesc_s* stats_prev_x1, const FrameBuf* frame_next,
    const MvArrDesc_s* stats_next_x1, blk_border_decision_rule_t* blk_rule, pix_border_decision_rule_t* pix_rule,
    const black_border_features_t* spatial, const black_border_features_t* temporal) {
  return Search(kColumns, *dims, *stats_prev_x1, *frame_next, *stats_next_x1, *blk_rule, *pix_rule)
      .Given(spatial, temporal)
      .First();
}

// Searches from the middle block column to the last whole one, so the arrays must reach that far
// even though the left half is not read.
int32_t SEBU_black_border_detect_frame_right_border(
    const FrameBuf*, const FrameBufDim* dims, const MvArrDesc_s* stats_prev_x1, const FrameBuf* frame_next,
    const MvArrDesc_s* stats_next_x1, blk_border_decision_rule_t* blk_rule, pix_border_decision_rule_t* pix_rule,
    const black_border_features_t* spatial, const black_border_features_t* temporal) {
  return Search(kColumns, *dims, *stats_prev_x1, *frame_next, *stats_next_x1, *blk_rule, *pix_rule)
      .Given(spatial, temporal)
      .Last();
}
