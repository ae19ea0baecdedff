/*
 * Checks the search for black bars around a picture and the line sums it rests on. Detect sends
 * one frame through the whole detection and through the search for each single side, in plain and
 * vector form, and demands the same box from them all. Other tests take the parts alone: sums are
 * compared with a direct loop, and the decision rules are tried at their limits and just past
 * them. Box coordinates are inclusive, so an empty picture has its bottom above its top.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>

#include "algo/fallback/cases.h"
#include "support/log_capture.h"

namespace test::fallback {
namespace {

using Box = std::array<int32_t, 4>;
using testing::ElementsAre;

Box Sides(black_border_coords_t box) { return {box.top, box.bottom, box.left, box.right}; }

// Owns the arrays that the kernels fill through pointers. Taking its address binds the record to
// the arrays afresh, since a copied object would otherwise still point into the vectors of its
// source. The initial 7 shows which entries a kernel has left alone.
struct Features {
  black_border_features_t* operator&() { return &(record = {sum.data(), sum_sq.data(), 256}); }

  std::vector<uint32_t> sum = std::vector(256, 7u);
  std::vector<uint32_t> sum_sq = sum;
  black_border_features_t record;
};

// The box, which every form must find.
Box Detect(const BorderedFrame& f) {
  const McConfig config = DefaultConfig();
  const Box box = Sides(f.Detect(config, f.stats));
  EXPECT_EQ(Sides(f.Detect(config, f.stats, SEBU_black_border_detect_seq)), box);

  blk_border_decision_rule_t blk;
  pix_border_decision_rule_t pix;
  blk_border_decision_rule_setup(&blk, &config, SEBU_get_luma_blk_avg(f.stats.desc()));
  pix_border_decision_rule_setup(&pix, &config, SEBU_get_luma_blk_avg(f.stats.desc()));
  Features spatial, temporal;
  SEBU_get_blk_all_col_features(f.stats.desc(), &spatial);
  SEBU_get_blk_all_col_temp_features(f.stats.desc(), f.stats.desc(), &temporal);
  const auto side = [&](auto search, auto... more) {
    return search(nullptr, f.frame.dim(), f.stats.desc(), f.frame.buf(), f.stats.desc(), &blk, &pix, more...);
  };
  EXPECT_THAT(box,
              ElementsAre(side(black_border_detect_frame_top_border), side(black_border_detect_frame_bot_border),
                          side(black_border_detect_frame_left_border), side(black_border_detect_frame_right_border)));
  EXPECT_THAT(
      box, ElementsAre(side(SEBU_black_border_detect_frame_top_border), side(SEBU_black_border_detect_frame_bot_border),
                       side(SEBU_black_border_detect_frame_left_border, &spatial, &temporal),
                       side(SEBU_black_border_detect_frame_right_border, &spatial, &temporal)));
  // A search over half the rows or columns finds the side it starts from: step 1 walks in from the
  // top or left, step -1 from the far end.
  EXPECT_THAT(box, ElementsAre(side(black_border_detect_frame_row_border, 0, f.stats.rows / 2, 1),
                               side(SEBU_black_border_detect_frame_row_border, f.stats.rows / 2, f.stats.rows, -1),
                               side(black_border_detect_frame_col_border, 0, f.stats.cols / 2, 1),
                               side(SEBU_black_border_detect_frame_col_border, f.stats.cols / 2, f.stats.cols, -1,
                                    &spatial, &temporal)));
  return box;
}

TEST(BlackBorder, IsFoundToThePixel) {
  // The first picture starts at row 138, two rows into block 17, so a search by whole blocks could
  // not find it. The last three frames end in a partial block on the right.
  const struct {
    int width, height;
    black_border_coords_t picture;
  } cases[] = {{1920, 1080, {138, 941, 0, 1919}},  {1920, 1080, {0, 1079, 240, 1679}},
               {1920, 1080, {60, 1019, 60, 1859}}, {1280, 720, {93, 626, 0, 1279}},
               {1918, 1080, {0, 1079, 0, 1917}},   {642, 362, {0, 361, 0, 641}},
               {642, 362, {20, 341, 30, 611}}};
  for (const auto& c : cases) EXPECT_EQ(Detect(BorderedFrame(c.width, c.height, c.picture)), Sides(c.picture));
}

TEST(BlackBorder, EndsAtSubtitlesAtGreyAndAtTheMiddle) {
  BorderedFrame subtitled(1920, 1080, {140, 939, 0, 1919});
  for (const auto& [y, x] : Rectangle(960, 1039, 500, 1399)) subtitled.frame.luma(x, y) = x / 4 % 2 ? 235 : 16;
  // The statistics were taken before the subtitles were drawn, so they must be renewed.
  subtitled.Measure();
  EXPECT_EQ(Detect(subtitled), (Box{140, 1039, 0, 1919}));
  // Grey 35 is one above the highest mean that the block rule accepts, so the picture's rows 60 to
  // 419 are not found.
  EXPECT_EQ(Detect(BorderedFrame(640, 480, {60, 419, 0, 639}, 35)), (Box{8, 471, 0, 639}));
  // With nothing but black, each search stops at the middle, which is block row 67 of 135 and
  // block column 120 of 240. Top 536 and bottom 535 thus cross by one.
  EXPECT_EQ(Detect(BorderedFrame(1920, 1080, {1, 0, 1, 0})), (Box{536, 535, 960, 959}));
}

TEST(BlackBorder, MustNotHaveChangedAndMayGetAGuard) {
  McConfig config = DefaultConfig();
  const BorderedFrame frame(640, 480, {60, 419, 0, 639}), brighter(640, 480, {60, 419, 0, 639}, 18);
  // The earlier frame is brighter by 2, and a mean change of 1.5 is already too much for the block
  // rule.
  EXPECT_EQ(Sides(frame.Detect(config, brighter.stats)), (Box{8, 471, 0, 639}));
  config.border.bb_guard_en = 1;
  EXPECT_EQ(Sides(frame.Detect(config, frame.stats)), (Box{63, 416, 3, 636}));
}

TEST(BlackBorder, TheFeaturesAreTheirObviousForm) {
  AlgoFrame a(72, 40), b(72, 40);
  a.FillRandom(1);
  b.FillRandom(2);
  const auto blocks_like = [](const AlgoFrame& f) {
    return Stats(40, 72, [&](int r, int c) {
      // Each block carries one pixel in the low byte of its second value and set bits everywhere
      // else, so a kernel that reads more than that byte gets a wrong sum.
      return sad_comps_t{0xFFFF, uint16_t(0xFF00 | f.luma(c, r)), 0xFFFF, 0xFFFF};
    });
  };
  const Stats stats_a = blocks_like(a), stats_b = blocks_like(b);
  const auto expect = [&](bool columns, bool temporal, auto measure, auto... from) {
    Features got, plain;
    measure(from..., 8, 16, &got, 3);
    for (int i = 0; i < 8; ++i) {
      plain.sum[3 + i] = plain.sum_sq[3 + i] = 0;
      for (int along = 0; along < (columns ? 40 : 72); ++along) {
        const int x = columns ? 8 + i : along, y = columns ? along : 8 + i;
        const int sample = std::abs(a.luma(x, y) - (temporal ? b.luma(x, y) : 0));
        plain.sum[3 + i] += sample;
        plain.sum_sq[3 + i] += sample * sample;
      }
    }
    EXPECT_TRUE(got.sum == plain.sum && got.sum_sq == plain.sum_sq) << columns << temporal << sizeof...(from);
  };
  for (const auto f : {get_blk_row_features, SEBU_get_blk_row_features}) expect(false, false, f, stats_a.desc());
  for (const auto f : {get_blk_row_temp_features, SEBU_get_blk_row_temp_features})
    expect(false, true, f, stats_a.desc(), stats_b.desc());
  for (const auto f : {get_pix_row_features, SEBU_get_pix_row_features}) expect(false, false, f, a.buf(), a.dim());
  for (const auto f : {get_pix_col_features, SEBU_get_pix_col_features}) expect(true, false, f, a.buf(), a.dim());
  expect(true, false, get_blk_col_features, stats_a.desc());
  expect(true, true, get_blk_col_temp_features, stats_a.desc(), stats_b.desc());
  expect(false, true, get_pix_row_temp_features, a.buf(), b.buf(), a.dim());
  expect(true, true, get_pix_col_temp_features, a.buf(), b.buf(), a.dim());
}

TEST(BlackBorder, TheRulesAtTheirThresholds) {
  const McConfig config = DefaultConfig();
  EXPECT_EQ(get_dynamic_var_thr(0, 40, 20, 40), 10);
  EXPECT_EQ(get_dynamic_var_thr(0, 40, 90, 40), 40);
  // Lines of four samples, by their mean and variance.
  const auto line = [](float mean, float variance) {
    Features f;
    f.sum[0] = 4 * mean;
    // Inverts the variance, which is the mean of the squares less the square of the mean: mean 34
    // and variance 10 need a sum of 136 and a sum of squares of 4 * (10 + 1156) = 4664.
    f.sum_sq[0] = 4 * (variance + mean * mean);
    return f;
  };
  blk_border_decision_rule_t blk;
  blk_border_decision_rule_setup(&blk, &config, 20);
  blk_border_decision_rule_set_strip_dim(&blk, 4);
  const auto is_border = [&](Features luma, Features change) {
    return blk_border_decision_rule_is_border(&blk, &luma, &change, 0);
  };
  EXPECT_TRUE(is_border(line(34, 10), line(1, 10)));
  EXPECT_FALSE(is_border(line(35, 0), line(0, 0)) || is_border(line(16, 11), line(0, 0)) ||
               is_border(line(16, 0), line(1.5, 0)) || is_border(line(16, 0), line(1, 11)));
  // An ordered comparison with NaN is false, so the rule must ask whether the variance is within
  // the limit, not whether it is beyond it.
  blk.var_thr = NAN;
  EXPECT_FALSE(is_border(line(16, 0), line(0, 0)));

  pix_border_decision_rule_t pix;
  pix_border_decision_rule_setup(&pix, &config, 100);
  pix_border_decision_rule_set_strip_dim(&pix, 4, 4);
  // The same pixel line is border in a block of variance 5 but not in one of variance 2, so the
  // block's figures must be set before the rule is asked.
  for (const auto& [block_variance, border] : {std::pair(5, 1), {2, 0}}) {
    Features blocks = line(45, block_variance), pixels = line(45, 1);
    pix_border_decision_rule_set_curr_blk_stats(&pix, &blocks, 0);
    EXPECT_EQ(pix_border_decision_rule_is_border(&pix, &pixels, nullptr, 0), border);
  }

  // The inner box spans 100 to 1819 by 10 to 90, the outer one 64 to 1855 by 0 to 100. At y 50, x
  // 70 lies between them, 100 is already inside the inner one and 1856 is past the outer. At y
  // 100, below the inner box, even x 0 counts.
  for (const auto& [x, y, inside] : {std::tuple(70, 50, 1), {100, 50, 0}, {1855, 50, 1}, {1856, 50, 0}, {0, 100, 1}}) {
    EXPECT_EQ(in_black_border(x, y, 100, 1819, 10, 90, 64, 1855, 0, 100), inside);
  }
}

TEST(BlackBorder, TheVectorFormsRefuseBadArguments) {
  const BorderedFrame f(256, 128, {0, 127, 0, 255});
  const McConfig config = DefaultConfig();
  Features features;
  black_border_features_t too_few = {features.sum.data(), features.sum_sq.data(), 31};
  LogCapture log;
  // The bad arguments in turn: an entry before the first, a second line past entry 255, 31 entries
  // for 32 block columns twice and for 32 pixel rows once, and columns that start at 4 rather than
  // on a block.
  SEBU_get_blk_row_features(f.stats.desc(), 0, 1, &features, -1);
  SEBU_get_blk_row_temp_features(f.stats.desc(), f.stats.desc(), 0, 2, &features, 255);
  SEBU_get_blk_all_col_features(f.stats.desc(), &too_few);
  SEBU_get_blk_all_col_temp_features(f.stats.desc(), f.stats.desc(), &too_few);
  SEBU_get_pix_row_features(f.frame.buf(), f.frame.dim(), 0, 32, &too_few, 0);
  SEBU_get_pix_col_features(f.frame.buf(), f.frame.dim(), 4, 12, &features, 0);
  EXPECT_EQ(log.Count("features invalid input parameters!\n"), 6u);
  EXPECT_THAT(features.sum, testing::Each(7u));

  black_border_coords_t box = kAllBlocks;
  SEBU_black_border_detect_seq(&box, nullptr, 0, nullptr, f.stats.desc(), f.frame.buf(), f.stats.desc(), f.frame.dim(),
                               &config);
  // The box began as kAllBlocks, so the zeros show that this refusal clears its output instead of
  // leaving it.
  EXPECT_EQ(Sides(box), Box{});
  EXPECT_TRUE(log.Contains("we need either first or border ctx!\n"));
}

}  // namespace
}  // namespace test::fallback
