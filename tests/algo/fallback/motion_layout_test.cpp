// The two rules that look at where in the picture things move: scrolling, and motion before a still background.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "algo/fallback/cases.h"
#include "support/log_capture.h"

namespace test::fallback {
namespace {

using testing::ElementsAre;

// The box is in blocks and inclusive on all four sides, in the order top, bottom, left, right: {0,
// 134, 30, 209} moves columns 30 to 209 over the full height and leaves 30 still columns at each
// side.
VectorPair MotionIn(black_border_coords_t box, int x, int y, int rows = kRows, int cols = kCols) {
  return ForwardMotion(
      [=](int r, int c) {
        return r >= box.top && r <= box.bottom && c >= box.left && c <= box.right ? Mv(x, y) : mv_t_{};
      },
      rows, cols);
}

TEST(Scrolling, IsMotionAlongStillSidebars) {
  // Each row pairs a field with the tail of the message that both implementations must log. The
  // second is a portrait grid of 160 rows by 90 columns, so its still strips lie above and below
  // and its motion is horizontal. Motion of the whole picture is not scrolling in either
  // direction.
  const struct {
    VectorPair mv;
    std::string line;
  } cases[] = {{MotionIn({0, 134, 30, 209}, 0, 6), "fallback 1\n"},
               {MotionIn({30, 129, 0, 89}, 6, 0, 160, 90), "fallback 1\n"},
               {MotionIn({0, 134, 0, 119}, 0, 9), "final fallback 1\n"},
               {MotionIn({0, 134, 150, 227}, 0, 9), "short_scroll_sidebar_cond fallback 1\n"},
               {MotionIn(kAllBlocks, 8, 0), "final fallback 0\n"},
               {MotionIn(kAllBlocks, 0, 8), "final fallback 0\n"},
               {MotionIn({118, 134, 0, 239}, 6, 0), "final fallback 0\n"},
               {MotionIn(kAllBlocks, 0, 0), "final fallback 0\n"}};
  for (const auto& c : cases) {
    LogCapture log(ZOX_LOG_LOW);
    log.Clear();
    const bool scrolls = c.line.find('1') != std::string::npos;
    EXPECT_EQ(FallbackScrollMotion(c.mv.bwd.desc(), c.mv.fwd.desc()), scrolls) << &c - cases;
    EXPECT_EQ(SEBU_FallbackScrollMotion(c.mv.bwd.desc(), c.mv.fwd.desc()), scrolls);
    // ElementsAre allows no further message and fixes the order, so the two calls must stay in
    // this sequence.
    EXPECT_THAT(log.Texts(),
                ElementsAre("FallbackScrollMotion: " + c.line, "SEBU_FallbackScrollMotion_Decision: " + c.line));
  }
}

TEST(Scrolling, SortsBlocksByTheirTwoVectors) {
  VectorPair mv = MotionIn({0, 134, 30, 209}, 0, 6);
  const auto counts = [&](auto sidebar_kernel, auto band_kernel) {
    // Neither record is initialised, so each counter returned below must have been written by its
    // kernel.
    scroll_sidebar_stats_t s;
    scroll_band_stats_t b;
    sidebar_kernel(mv.bwd.desc(), mv.fwd.desc(), &s);
    band_kernel(mv.bwd.desc(), mv.fwd.desc(), &b);
    return std::vector{s.total,
                       s.still,
                       s.small,
                       s.large,
                       b.total,
                       b.still,
                       b.small,
                       b.medium,
                       b.large,
                       b.horiz_a + b.horiz_b,
                       b.vert_a + b.vert_b};
  };
  // Still, small, small although long, neither (in a sidebar), neither (in a band), large.
  const std::pair<mv_t_, mv_t_> blocks[] = {{{1, 0}, {0, 1}}, {{1, 1}, {}}, {{2, 0}, {9, 0}},
                                            {{3, 0}, {}},     {{7, 0}, {}}, {{-128, 2}, {}}};
  for (int i = 0; i < 6; ++i) {
    // Columns 227 and 228 lie on either side of the border between the bottom band and its
    // sidebar, so each pair is counted once in each.
    for (const int c : {227, 228}) std::tie(mv.bwd(i, c), mv.fwd(i, c)) = blocks[i];
  }
  // At this end the sidebar is 12 columns of 135 blocks and the band the next 78. Of those, 18
  // columns are still (2430 blocks) and 60 move (8100); both vectors of a moving block count as
  // vertical, which gives 16200.
  EXPECT_THAT(counts(SEBU_FallbackScrollMotion_SidebarTop, SEBU_FallbackScrollMotion_ScrollTop),
              ElementsAre(1620, 1620, 0, 0, 10530, 2430, 0, 8100, 0, 0, 16200));
  // The six planted blocks were still before. In the sidebar (3, 0) fits no class, so 1615 + 2 + 2
  // is one short of 1620. In the band (3, 0) is medium and (7, 0) is the one left out.
  EXPECT_THAT(counts(SEBU_FallbackScrollMotion_SidebarBot, SEBU_FallbackScrollMotion_ScrollBot),
              ElementsAre(1620, 1615, 2, 2, 10530, 2425, 2, 8101, 1, 4, 16200));
}

TEST(Scrolling, EachRuleOfTheDecision) {
  // In thousandths.
  const auto sidebar = [](uint32_t still, uint32_t small, uint32_t large) {
    return scroll_sidebar_stats_t{1000, still, small, large};
  };
  const auto along = [](uint32_t still, uint32_t medium) {
    return scroll_band_stats_t{1000, still, 0, medium, 0, 0, medium, 0, medium};
  };
  const auto across = [](uint32_t still, uint32_t medium) {
    return scroll_band_stats_t{1000, still, 0, medium, 0, medium, 0, medium, 0};
  };
  const auto busy = sidebar(0, 0, 1000), steady = sidebar(700, 200, 0), trembling = sidebar(550, 300, 0);
  // Neighbouring rows mostly differ in one input, to pin one limit at a time: a second band with
  // 100 thousandths of medium motion passes, with 200 it does not.
  const struct {
    const char* name;
    scroll_sidebar_stats_t side_top;
    scroll_band_stats_t top, bot;
    scroll_sidebar_stats_t side_bot;
    bool scrolls;
  } cases[] = {{"one band, the rest fairly still", sidebar(450, 0, 100), along(0, 900), across(600, 100), busy, true},
               {"one band, the other too busy", sidebar(450, 0, 100), along(0, 900), across(600, 200), busy, false},
               {"both bands, one calm sidebar", steady, along(550, 170), along(0, 20), busy, true},
               {"both bands, too little moves", steady, along(450, 170), along(0, 20), busy, false},
               {"both bands, the calm sidebar at the weaker", busy, along(550, 170), along(0, 20), steady, false},
               {"across, between steady sidebars", steady, across(0, 900), across(0, 900), steady, true},
               {"across, beside a trembling one", trembling, across(0, 900), across(0, 900), steady, false},
               {"across, in half-still bands", trembling, across(500, 130), across(500, 130), trembling, true},
               {"across, one band very still", trembling, across(710, 20), across(0, 900), steady, true},
               {"across, the other not as still", trembling, across(0, 900), across(690, 20), steady, false},
               {"across in one band", busy, across(1000, 0), across(0, 900), steady, true},
               {"across in the other", steady, across(0, 900), across(1000, 0), steady, false}};
  const Vectors grid(kRows, kCols);
  for (const auto& c : cases) {
    // The function takes each sidebar next to its own band, while the table lists the four from
    // edge to edge, so the last two swap places here.
    EXPECT_EQ(SEBU_FallbackScrollMotion_Decision(grid.desc(), grid.desc(), c.side_top, c.top, c.side_bot, c.bot),
              c.scrolls)
        << c.name;
  }
}

TEST(StillBackground, IsFoundAtTheTopOrTurnedOver) {
  for (const uint8_t top : {1, 0}) {
    const VectorPair mv = ForwardMotion([&](int r, int c) {
      if (!top) r = kRows - 1 - r, c = kCols - 1 - c;
      // Outside the still rows and columns the kinds repeat in tens along a row: three still,
      // three medium, four large. The area is 210 columns wide, a multiple of ten, so these shares
      // are exact.
      const int kind = r <= 32 || c >= 210 ? 0 : (r + c) % 10;
      return kind < 3 ? mv_t_{} : kind < 6 ? Mv(5, 1) : Mv(12, 0);
    });
    const MvArrDesc_s *a = mv.bwd.desc(), *b = mv.fwd.desc();
    EXPECT_EQ(fallback_for_large_motion_on_still_background(a, b), 1);
    EXPECT_EQ(SEBU_fallback_for_large_motion_on_still_background(a, b), 1);

    uint8_t top_still, bottom_still;
    uint32_t n[8];
    SEBU_fallback_for_large_motion_on_still_background_K1(a, b, &top_still);
    SEBU_fallback_for_large_motion_on_still_background_K2(a, b, &bottom_still);
    SEBU_fallback_for_large_motion_on_still_background_K3(a, b, top, n, n + 1);
    SEBU_fallback_for_large_motion_on_still_background_K4(a, b, top, n + 2, n + 3, n + 4, n + 5, n + 6, n + 7);
    EXPECT_TRUE(top_still == top && bottom_still == !top);
    // The moving area is 102 rows by 210 columns, 21420 blocks: 30% still, 30% medium, 40% large,
    // and twice the 70% that move horizontally. The 3060 equals the 30 still columns beside it
    // over the same 102 rows.
    EXPECT_THAT(n, ElementsAre(3060, 3060, 21420, 6426, 6426, 8568, 14994, 14994));
  }

  LogCapture log(ZOX_LOG_LOW);
  for (const VectorPair& mv : {MotionIn(kAllBlocks, 0, 0), MotionIn(kAllBlocks, 9, 0), UniformMotion(3, 16)}) {
    EXPECT_EQ(fallback_for_large_motion_on_still_background(mv.bwd.desc(), mv.fwd.desc()), 0);
  }
  EXPECT_FALSE(log.Contains("fallback = "));
}

TEST(StillBackground, EachRuleOfTheDecision) {
  // In thousandths; the last is the horizontal share above which the answer is 1.
  const uint32_t cases[][4] = {{0, 210, 210, 800}, {300, 300, 100, 750}, {160, 330, 0, 680}, {210, 0, 300, 680},
                               {110, 0, 330, 600}, {660, 10, 210, 650},  {660, 210, 10, 650}};
  for (const auto& c : cases) {
    const uint32_t still = c[0], medium = c[1], large = c[2], horizontal = c[3];
    // Both vectors of a moving block count, hence the doubling. For the first row (2 * 420 + 2) *
    // 800 / 1000 is 673, so 674 horizontal vectors give 1 and 673 give 0.
    const uint32_t at_threshold = (2 * (medium + large) + 2) * horizontal / 1000;
    const auto decide = [&](uint32_t strip_still, uint32_t still, uint32_t horizontal) {
      return SEBU_fallback_for_large_motion_on_still_background_K5(100, strip_still, 1000, still, medium, large,
                                                                   horizontal, 0);
    };
    EXPECT_EQ(decide(86, still, at_threshold + 1), 1) << still;
    EXPECT_EQ(decide(86, still, at_threshold), 0) << still;
    EXPECT_EQ(decide(84, still, at_threshold + 1), 0) << still;
    // A quarter less stillness misses the rule of each row but the first, where three quarters of
    // 0 is still 0 and the answer stays 1.
    EXPECT_EQ(decide(86, still * 3 / 4, at_threshold + 1), still == 0) << still;
  }
}

}  // namespace
}  // namespace test::fallback
