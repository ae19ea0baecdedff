/*
 * Decides which lines of a frame belong to a black border. SumRows() and SumColumns() reduce each
 * line of blocks or pixels to a sum and a sum of squares, of the luma or of its change between two
 * frames; the feature functions choose samples and direction. The decision rules turn these sums
 * into mean and variance and compare them with thresholds from McConfig. A rule needs its setup
 * first, then its strip lengths, and the pixel rule also the statistics of the current block line,
 * before it can judge. The last functions convert edges to blocks, add a margin and test single
 * points.
 */
#include "algo/fallback/border_rules.h"

#include <algorithm>
#include <cassert>
#include <cstdlib>

#include "algo/core/views.h"
#include "algo/fallback/measures.h"

using namespace zod::algo;

namespace {

// A line's samples come from a plane of pixels or of statistics records.
SEBU_INLINE int32_t LumaOf(uint8_t pixel) { return pixel; }
SEBU_INLINE int32_t LumaOf(uint64_t record) { return MeanLumaOf(record); }

// Supplies luma samples to the summing loops. The loops take the length of a line from the member
// `plane`, so each sample type needs one of that name.
template <class T>
struct Spatial {
  SEBU_INLINE uint32_t At(int row, int col) const { return LumaOf(plane.At(row, col)); }

  mc::Plane<T> plane;
};

// Supplies the absolute luma change between two planes. The loops take their extent from `plane`,
// the second one given, so `other` must cover at least the same area.
template <class T>
struct Temporal {
  SEBU_INLINE uint32_t At(int row, int col) const {
    return std::abs(LumaOf(plane.At(row, col)) - LumaOf(other.At(row, col)));
  }

  mc::Plane<T> other;
  mc::Plane<T> plane;
};

Spatial<uint64_t> Blocks(const MvArrDesc_s* stats) { return {FieldView<uint64_t>(*stats)}; }
Temporal<uint64_t> Blocks(const MvArrDesc_s* a, const MvArrDesc_s* b) { return {Blocks(a).plane, Blocks(b).plane}; }
Spatial<uint8_t> Pixels(const FrameBuf* frame, const FrameBufDim* dims) { return {LumaView(*frame, *dims)}; }
Temporal<uint8_t> Pixels(const FrameBuf* a, const FrameBuf* b, const FrameBufDim* dims) {
  return {LumaView(*a, *dims), LumaView(*b, *dims)};
}

// Writes one entry for each row of [start, end), summed over the full width, from
// feature_start_index on. A row with the samples 10 and 20 gives the sums 30 and 500.
template <class Samples>
SEBU_CLONES void SumRows(Samples samples, int start, int end, black_border_features_t* features,
                         int feature_start_index) {
  assert(feature_start_index >= 0);
  assert((feature_start_index + (end - start)) <= features->N);
  for (int row = start; row < end; ++row) {
    // 32 bits hold the squares of 66051 samples of value 255, which bounds the length of a pixel
    // line.
    uint32_t sum = 0, sum_sq = 0;
    for (int col = 0; col < samples.plane.cols; ++col) {
      const uint32_t sample = samples.At(row, col);
      sum += sample;
      sum_sq += sample * sample;
    }
    features->sum[feature_start_index + row - start] = sum;
    features->sum_sq[feature_start_index + row - start] = sum_sq;
  }
}

// Row by row, all columns at once.
template <class Samples>
SEBU_CLONES void SumColumns(Samples samples, int start, int end, black_border_features_t* features,
                            int feature_start_index) {
  const int extent = end - start;
  assert(feature_start_index >= 0);
  assert((feature_start_index + extent) <= features->N);
  // The two arrays must not overlap: __restrict promises this to the compiler, and the ivdep below
  // promises independent columns, so that the inner loop can use vectors.
  uint32_t* __restrict sum = features->sum + feature_start_index;
  uint32_t* __restrict sum_sq = features->sum_sq + feature_start_index;
  // Here each row adds a little to all the sums, so they must start from zero. SumRows() stores
  // finished sums and needs no such step.
  for (int i = 0; i < extent; ++i) sum[i] = sum_sq[i] = 0;
  for (int row = 0; row < samples.plane.rows; ++row) {
#pragma GCC ivdep
    for (int i = 0; i < extent; ++i) {
      const uint32_t sample = samples.At(row, start + i);
      sum[i] += sample;
      sum_sq[i] += sample * sample;
    }
  }
}

struct Moments {
  float mean;
  float variance;
};

// inv_len has to be the reciprocal of the number of samples behind each sum: the plane's columns
// for a row, its rows for a column. Another length would distort both results.
Moments MomentsOf(const black_border_features_t& features, int index, float inv_len) {
  const float mean = get_avg(features.sum[index], inv_len);
  return {mean, get_var(features.sum[index], features.sum_sq[index], mean, inv_len)};
}

int32_t BlockSize(const McConfig& settings) { return 1 << settings.border.bb_log2_blk_size; }

}  // namespace

// As in the other feature functions, `end` is exclusive, and line `start` lands at
// feature_start_index, so several ranges can be collected in one features record.
void get_blk_row_features(const MvArrDesc_s* stats, int32_t start, int32_t end, black_border_features_t* features,
                          int32_t feature_start_index) {
  SumRows(Blocks(stats), start, end, features, feature_start_index);
}

void get_blk_col_features(const MvArrDesc_s* stats, int32_t start, int32_t end, black_border_features_t* features,
                          int32_t feature_start_index) {
  SumColumns(Blocks(stats), start, end, features, feature_start_index);
}

void get_blk_row_temp_features(const MvArrDesc_s* stats_prev, const MvArrDesc_s* stats_next, int32_t start, int32_t end,
                               black_border_features_t* features, int32_t feature_start_index) {
  SumRows(Blocks(stats_prev, stats_next), start, end, features, feature_start_index);
}

void get_blk_col_temp_features(const MvArrDesc_s* stats_prev, const MvArrDesc_s* stats_next, int32_t start, int32_t end,
                               black_border_features_t* features, int32_t feature_start_index) {
  SumColumns(Blocks(stats_prev, stats_next), start, end, features, feature_start_index);
}

void get_pix_row_features(const FrameBuf* frame, const FrameBufDim* dims, int32_t start, int32_t end,
                          black_border_features_t* features, int32_t feature_start_index) {
  SumRows(Pixels(frame, dims), start, end, features, feature_start_index);
}

void get_pix_col_features(const FrameBuf* frame, const FrameBufDim* dims, int32_t start, int32_t end,
                          black_border_features_t* features, int32_t feature_start_index) {
  SumColumns(Pixels(frame, dims), start, end, features, feature_start_index);
}

void get_pix_row_temp_features(const FrameBuf* first, const FrameBuf* second, const FrameBufDim* dims, int32_t start,
                               int32_t end, black_border_features_t* features, int32_t feature_start_index) {
  SumRows(Pixels(first, second, dims), start, end, features, feature_start_index);
}

void get_pix_col_temp_features(const FrameBuf* first, const FrameBuf* second, const FrameBufDim* dims, int32_t start,
                               int32_t end, black_border_features_t* features, int32_t feature_start_index) {
  SumColumns(Pixels(first, second, dims), start, end, features, feature_start_index);
}

int32_t get_luma_blk_avg(const MvArrDesc_s* stats) { return MeanLuma(*stats); }

float get_avg(uint32_t sum, float inv_len) { return static_cast<float>(sum) * inv_len; }

// The mean of the squares minus the square of the mean, from sums alone: the samples 10 and 20
// give (500 - 30 * 15) * 0.5 = 25. The mean must come from the same sum and inv_len. Rounding in
// float can leave the result slightly off zero for a flat line.
float get_var(uint32_t sum, uint32_t sum_sq, float mean, float inv_len) {
  return (static_cast<float>(sum_sq) - static_cast<float>(sum) * mean) * inv_len;
}

// Grows with the square of value / norm and is capped at max. With min 0, max 40 and norm 40, a
// mean luma of 20 gives 40 * 0.25 = 10, and 40 or more gives 40.
float get_dynamic_var_thr(float min, float max, float value, float norm) {
  const float share = value / norm;
  return std::min(max, min + (max - min) * share * share);
}

// Replaces the whole rule, so the strip length has to be set again after each call. The variance
// threshold depends on the mean luma of the picture, which makes a dark picture need flatter
// strips to pass.
void blk_border_decision_rule_setup(blk_border_decision_rule_t* rule, const McConfig* settings, float mean_luma) {
  const BlackBorderConfig& c = settings->border;
  *rule = {
      .log2_blk_size = c.bb_log2_blk_size,
      .mean_thr = c.bb_blk_mean_thr,
      .var_thr = get_dynamic_var_thr(c.bb_blk_var_thr_min, c.bb_blk_var_thr_max, mean_luma, c.bb_blk_var_luma_norm),
      .temp_mean_thr = c.bb_blk_temp_mean_thr,
      .temp_var_thr = static_cast<float>(c.bb_blk_temp_var_thr)};
}

// The number of blocks across one strip, which must not be 0.
void blk_border_decision_rule_set_strip_dim(blk_border_decision_rule_t* rule, int32_t blocks) {
  rule->inv_strip_len = 1 / static_cast<float>(blocks);
}

int32_t blk_border_decision_rule_get_blk_size(const blk_border_decision_rule_t* rule) {
  return 1 << rule->log2_blk_size;
}

int32_t blk_border_decision_rule_get_log2_blk_size(const blk_border_decision_rule_t* rule) {
  return rule->log2_blk_size;
}

// A strip is border only if it is dark, flat and still at once. Both feature records must describe
// the same strip at `index` and cover the same number of blocks, since one length serves both. The
// mean change must stay strictly below its threshold, while the other three limits may be reached.
int32_t blk_border_decision_rule_is_border(const blk_border_decision_rule_t* rule,
                                           const black_border_features_t* spatial,
                                           const black_border_features_t* temporal, int32_t index) {
  const Moments luma = MomentsOf(*spatial, index, rule->inv_strip_len);
  const Moments change = MomentsOf(*temporal, index, rule->inv_strip_len);
  return luma.mean <= rule->mean_thr && luma.variance <= rule->var_thr && change.mean < rule->temp_mean_thr &&
         change.variance <= rule->temp_var_thr;
}

// The refinement range is a percentage of the block size in whole pixels: 100 percent of 8 gives
// 800 / 100 = 8. Like the block setup this replaces the whole rule, so strip lengths and block
// statistics come after it.
void pix_border_decision_rule_setup(pix_border_decision_rule_t* rule, const McConfig* settings, float mean_luma) {
  const BlackBorderConfig& c = settings->border;
  *rule = {
      .refine_range = (c.bb_pix_refine_pct << c.bb_log2_blk_size) / 100,
      .mean_thr = c.bb_pix_mean_thr,
      .var_thr = get_dynamic_var_thr(c.bb_pix_var_thr_min, c.bb_pix_var_thr_max, mean_luma, c.bb_pix_var_luma_norm),
      .mean_thr2 = c.bb_pix_mean_thr2,
      .blk_var_scale = c.bb_pix_blk_var_scale,
      .blk_var_cap = c.bb_pix_blk_var_cap};
}

// Needs two lengths because the rule reads two kinds of sums: those of a pixel line and those of
// the block strip around it. Neither may be 0.
void pix_border_decision_rule_set_strip_dim(pix_border_decision_rule_t* rule, int32_t pixels, int32_t blocks) {
  rule->inv_line_len = 1 / static_cast<float>(pixels);
  rule->inv_blk_strip_len = 1 / static_cast<float>(blocks);
}

int32_t pix_border_decision_rule_get_pix_refine_range(const pix_border_decision_rule_t* rule) {
  return rule->refine_range;
}

// Derives the looser variance limit from the block strip now being refined, so it must be called
// again for each new strip, and after the strip lengths are set. With scale 0.4 and cap 100, a
// block variance of 100 gives 40 and one of 300 gives 100.
void pix_border_decision_rule_set_curr_blk_stats(pix_border_decision_rule_t* rule,
                                                 const black_border_features_t* blocks, int32_t index) {
  const float scaled = rule->blk_var_scale * MomentsOf(*blocks, index, rule->inv_blk_strip_len).variance;
  rule->curr_blk_var_thr = scaled < rule->blk_var_cap ? scaled : rule->blk_var_cap;  // a NaN gives the cap
}

// There are two ways to pass: a dark line within the fixed variance limit, or a line up to the
// higher second mean whose variance stays within the limit taken from its block strip. The second
// way depends on pix_border_decision_rule_set_curr_blk_stats().
int32_t pix_border_decision_rule_is_border(const pix_border_decision_rule_t* rule,
                                           const black_border_features_t* pixels, const black_border_features_t*,
                                           int32_t index) {
  const Moments luma = MomentsOf(*pixels, index, rule->inv_line_len);
  return (luma.mean <= rule->mean_thr && luma.variance <= rule->var_thr) ||
         (luma.mean <= rule->mean_thr2 && luma.variance <= rule->curr_blk_var_thr);
}

// All edges are inclusive. With blocks of 8, top 20 gives block 2 and bottom 1059 gives 1067 / 8 -
// 1 = 132. Adding the size before dividing keeps an empty extent intact: bottom -1 stays -1, where
// plain division would give block 0.
void black_border_detect_get_blk_border(black_border_coords_t* blocks, const black_border_coords_t* content,
                                        const McConfig* settings) {
  const int32_t size = BlockSize(*settings);
  *blocks = {.top = content->top / size,
             .bottom = (content->bottom + size) / size - 1,
             .left = content->left / size,
             .right = (content->right + size) / size - 1};
}

// Moves each edge outwards by the margin and clips it to the frame, in inclusive pixels. With
// margin 4, blocks of 8 and height 1080, top block 10 gives 48, and bottom block 132 gives min(137
// * 8, 1080) - 1 = 1079.
void get_black_border_outer(black_border_coords_t* outer, const black_border_coords_t* blocks, const McConfig* settings,
                            int32_t width, int32_t height) {
  const int32_t size = BlockSize(*settings);
  const int32_t margin = settings->border.bb_outer_margin_blks;
  *outer = {.top = std::max((blocks->top - margin) * size, 0),
            .bottom = std::min((blocks->bottom + margin + 1) * size, height) - 1,
            .left = std::max((blocks->left - margin) * size, 0),
            .right = std::min((blocks->right + margin + 1) * size, width) - 1};
}

// True in the band between the content edge and the outer edge on at least one side. The content
// edges themselves count as content, the outer ones as border. Each side tests one coordinate
// only, so the left band, for example, holds for all y.
int32_t in_black_border(int32_t x, int32_t y, int32_t left, int32_t right, int32_t top, int32_t bottom,
                        int32_t outer_left, int32_t outer_right, int32_t outer_top, int32_t outer_bottom) {
  return (x >= outer_left && x < left) || (x > right && x <= outer_right) || (y >= outer_top && y < top) ||
         (y > bottom && y <= outer_bottom);
}
