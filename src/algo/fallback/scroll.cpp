// Finds a page or a ticker that scrolls between still panels: block vectors would break its text and its edges.
// The grid's long side is cut like this, and each of the four strips is counted by itself:
//
//   0   1/20        3/8       5/8       19/20   1
//   | sidebar | band |         | band | sidebar |
//
// The thresholds that end in f are compared in single precision, the others in double; at a tie it matters.
#include <algorithm>
#include <cmath>

#include "algo/fallback/cores.h"
#include "algo/fallback/fallback.h"
#include "zox/os/log.h"

namespace zod::algo {
namespace {

// A square grid counts as landscape, so its strips are cut from the columns.
bool IsLandscape(const MvArrDesc_s& grid) { return grid.cols >= grid.rows; }
int LongSide(const MvArrDesc_s& grid) { return std::max(grid.rows, grid.cols); }
// Integer division: a long side of 240 blocks gives 12. Below 20 blocks the result is 0 and the
// sidebar strip is empty.
int SidebarWidth(const MvArrDesc_s& grid) { return LongSide(grid) / 20; }
// The comparison itself is the limit: 1 from a long side of 134 blocks on, 0 up to 133. On the
// smaller grids a block is still only if both of its vectors are zero.
int16_t StillLimit(const MvArrDesc_s& grid) { return LongSide(grid) > 133; }  // pixels, |x| + |y|

// `near` and `far` are distances from `end`.
BlockArea Strip(const MvArrDesc_s& grid, End end, int near, int far) {
  // The bottom strip mirrors the top one. With a long side of 240, near 12 and far 90 give 12 to
  // 90 at the top and 150 to 228 at the bottom.
  const mc::RowRange span =
      end == End::kTop ? mc::RowRange{near, far} : mc::RowRange{LongSide(grid) - far, LongSide(grid) - near};
  // Landscape grids are cut by columns over their full height, the others by rows over their full
  // width.
  return IsLandscape(grid) ? BlockArea{{0, grid.rows}, span.begin, span.end} : BlockArea{span, 0, grid.cols};
}

// A block by its two vectors.
struct BlockMotion {
  // A block is still when even its longer vector stays within the limit, but small as soon as one
  // of its vectors is. Lengths 1 and 20 under a limit of 0 make a small block, so the counters
  // must mask small out before they test for large.
  SEBU_INLINE BlockMotion(const MvArrDesc_s& mv_bwd, const MvArrDesc_s& mv_fwd, int row, int col, int16_t still_limit)
      : a(mv_bwd.at<mc::Mv>(row, col)),
        b(mv_fwd.at<mc::Mv>(row, col)),
        longer(std::max(a.Length(), b.Length())),
        still(Not(IsAbove(longer, still_limit))),
        small(EitherIn(still_limit + 1, 2)) {}

  // The tests are joined by a bitwise or, so both are evaluated and the result can be summed as a
  // count.
  SEBU_INLINE uint16_t EitherIn(int16_t low, int16_t high) const {
    return IsIn(a.Length(), low, high) | IsIn(b.Length(), low, high);
  }

  // Members are initialised in this order: `longer` reads `a` and `b`, `still` reads `longer`, and
  // `small` reads `a` and `b` through EitherIn. Moving one up would read it before it is set.
  Magnitudes a;
  Magnitudes b;
  int16_t longer;
  uint16_t still;
  uint16_t small;
};

// The shares of a strip's blocks.
struct Sidebar {
  explicit Sidebar(const scroll_sidebar_stats_t& s)
      : still(Share(s.still, s.total)), small(Share(s.small, s.total)), large(Share(s.large, s.total)) {}

  bool ClearlyStill() const { return still > 0.55 && large < 0.05; }
  bool Steady() const { return still >= 0.65 && large < 0.05; }
  // Still and small exclude each other, so this asks for a sidebar in which more than 0.78 of the
  // blocks barely move.
  bool Trembling() const { return still > 0.5f && small > 0.28f && large < 0.05; }

  float still;
  float small;
  float large;
};

// Turns the counts of x and y motion into motion along and across the strip, so that the decisions
// below need not know how the grid lies.
struct Band {
  Band(const scroll_band_stats_t& s, bool landscape)
      : still(Share(s.still, s.total)), medium(Share(s.medium, s.total)), large(Share(s.large, s.total)) {
    // Each moving block brings two vectors. The extra 2 keeps the divisor above zero and damps
    // tiny samples: one block with both vectors vertical gives 2 / 4 = 0.5, below the 0.65 that
    // counts as a direction, while ten give 20 / 22 = 0.91.
    const uint32_t vectors = 2 * (s.small + s.medium + s.large) + 2;
    const float horizontal = Share(s.horiz_a + s.horiz_b, vectors), vertical = Share(s.vert_a + s.vert_b, vectors);
    // Strips of a landscape grid are upright, so vertical motion runs along them. A diagonal
    // vector can count for both directions, so the two shares may add up to more than 1.
    along = landscape ? vertical : horizontal;
    across = landscape ? horizontal : vertical;
  }

  bool MovesAlong() const { return along > 0.65; }
  bool MovesAcross() const { return across > 0.65; }

  float still;
  float medium;
  float large;
  float along;  // of its moving blocks' vectors: those that run along the strip
  float across;
};

// One band scrolls, next to `sidebar`; is the rest still?
bool RestIsStill(const Sidebar& sidebar, const Band& other) {
  // A band above 0.75 passes whatever the sidebar does. One between 0.55 and 0.75 needs a fairly
  // still sidebar and few medium or large blocks of its own.
  return other.still > 0.75f || (sidebar.still > 0.4 && sidebar.large < 0.12 && other.still > 0.55 &&
                                 other.medium < 0.15 && other.large < 0.1);
}

// The stiller the band, the less of it has to move.
bool ScrollsBesideStillSidebar(const Sidebar& sidebar, const Band& band) {
  // The rows must stay sorted by `still_below`, because the first match wins. A band that is 0.55
  // still takes the third row: medium 0.13 and large 0.12 miss 0.16 each, but their sum of 0.25
  // passes 0.24.
  constexpr struct {
    double still_below;
    float either;
    float together;
  } kRules[] = {
      {0.35, 0.32f, 0.4f}, {0.5, 0.24f, 0.3f}, {0.65, 0.16f, 0.24f}, {0.8, 0.12f, 0.18f}, {HUGE_VAL, 0.32f, 0.4f}};
  // HUGE_VAL in the last row lets the search find a rule for every finite share, so the end is not
  // dereferenced. That row cannot be met: at 0.8 still or more, at most 0.2 is left for medium and
  // large together.
  const auto& rule = *std::find_if(kRules, std::end(kRules), [&](const auto& r) { return band.still < r.still_below; });
  return sidebar.still + sidebar.small > 0.85 && band.still > 0.2 &&
         (band.medium > rule.either || band.large > rule.either || band.medium + band.large > rule.together);
}

// The share of medium or large blocks that counts as motion in a band.
float MotionThreshold(const Band& band, double very_still) {
  // A stiller band gets a lower threshold, since a few moving blocks stand out more there. The
  // caller chooses where the lowest step begins.
  return band.still >= very_still ? 0.03f : band.still >= 0.64 ? 0.06f : band.still >= 0.56 ? 0.08f : 0.12f;
}

// Three ways to differ: both bands are about half still and share only one of the two kinds of
// motion, or one band is very still while the other one has motion above its own threshold.
bool BandsDiffer(const Band& top, const Band& bot) {
  const float top_threshold = MotionThreshold(top, 0.7), bot_threshold = MotionThreshold(bot, 0.72);
  const bool both_medium = top.medium > top_threshold && bot.medium > bot_threshold;
  const bool both_large = top.large > top_threshold && bot.large > bot_threshold;
  return (top.still > 0.48 && bot.still > 0.48 && both_medium != both_large) ||
         (top.still >= 0.7 && std::max(bot.medium, bot.large) > bot_threshold) ||
         (bot.still >= 0.7 && std::max(top.medium, top.large) > top_threshold);
}

bool CrossesBetweenStillSidebars(const Sidebar& side_top, const Band& top, const Sidebar& side_bot, const Band& bot) {
  // With motion across in both bands, two steady sidebars suffice. A trembling sidebar is accepted
  // only if the bands also differ.
  if (top.MovesAcross() && bot.MovesAcross()) {
    const auto calm = [](const Sidebar& sidebar) { return sidebar.Steady() || sidebar.Trembling(); };
    return (side_top.Steady() && side_bot.Steady()) || (BandsDiffer(top, bot) && calm(side_top) && calm(side_bot));
  }
  // From here on at most one band moves across.
  const bool top_is_quiet = top.still > 0.75f || (top.still > 0.6 && top.medium < 0.1 && top.large < 0.1);
  return (top.MovesAcross() || bot.MovesAcross()) && side_bot.still > 0.65 && side_bot.large < 0.1 && top_is_quiet;
}

}  // namespace

SEBU_CLONES scroll_sidebar_stats_t CountSidebar(const MvArrDesc_s& mv_bwd, const MvArrDesc_s& mv_fwd, End end) {
  const BlockArea area = Strip(mv_bwd, end, 0, SidebarWidth(mv_bwd));
  const int16_t still_limit = StillLimit(mv_bwd);
  // The three classes exclude each other but need not add up to the total: a block whose two
  // vectors are both 3 long is in none of them.
  const auto [still, small, large] = SumOver(area, [&](int row, int col) SEBU_LAMBDA {
    const BlockMotion block(mv_bwd, mv_fwd, row, col, still_limit);
    return Counts(block.still, block.small, Not(block.small) & IsAbove(block.longer, 3));
  });
  return {area.size(), still, small, large};
}

SEBU_CLONES scroll_band_stats_t CountScrollBand(const MvArrDesc_s& mv_bwd, const MvArrDesc_s& mv_fwd, End end) {
  // The band starts where the sidebar ends, so no block is counted in both.
  const BlockArea area = Strip(mv_bwd, end, SidebarWidth(mv_bwd), 3 * LongSide(mv_bwd) / 8);
  const int16_t still_limit = StillLimit(mv_bwd);
  const auto n = SumOver(area, [&](int row, int col) SEBU_LAMBDA {
    const BlockMotion block(mv_bwd, mv_fwd, row, col, still_limit);
    // The classes are settled in the order small, medium, large, and an earlier one wins. Lengths
    // 5 and 20 make a medium block, not a large one.
    const uint16_t medium = Not(block.small) & block.EitherIn(3, 6);
    const uint16_t large = Not(block.small | medium) & IsAbove(block.longer, 7);
    const auto counts = [&](int16_t component) SEBU_LAMBDA {
      // A component counts as motion from just above the still limit in a small block, but only
      // above 2 in a medium or large one. Blocks of no moving class add nothing.
      return (block.small & IsAbove(component, still_limit)) | ((medium | large) & IsAbove(component, 2));
    };
    return Counts(block.still, block.small, medium, large, counts(block.a.x), counts(block.a.y), counts(block.b.x),
                  counts(block.b.y));
  });
  // The fields are filled by position, so the order of Counts above has to match
  // scroll_band_stats_t.
  return {area.size(), n[0], n[1], n[2], n[3], n[4], n[5], n[6], n[7]};
}

// Works on counts alone and reads only the shape of `grid`. The cases run from one band along the
// strip, to none, to both, and each return relies on the ones before it.
bool DecideScrolling(const char* kernel, const MvArrDesc_s& grid, const scroll_sidebar_stats_t& sidebar_top,
                     const scroll_band_stats_t& band_top, const scroll_sidebar_stats_t& sidebar_bot,
                     const scroll_band_stats_t& band_bot) {
  const Sidebar side_top(sidebar_top), side_bot(sidebar_bot);
  const Band top(band_top, IsLandscape(grid)), bot(band_bot, IsLandscape(grid));
  const auto answer = [&](const char* format, bool scrolls) {
    ZOX_LOG(ZOX_LOG_LOW, format, kernel, scrolls);
    return scrolls;
  };
  constexpr const char* kFinal = "%s: final fallback %d\n";

  // The second test matters only if neither band passes 0.65, as with 0.6 and 0.1. Two that both
  // pass it lie less than 0.4 apart.
  if (top.MovesAlong() != bot.MovesAlong() || std::abs(top.along - bot.along) > 0.4f) {
    const Sidebar& sidebar = top.MovesAlong() ? side_top : side_bot;
    if (sidebar.ClearlyStill()) return answer("%s: short_scroll_sidebar_cond fallback %d\n", true);
    return answer(kFinal, RestIsStill(sidebar, top.MovesAlong() ? bot : top));
  }
  // The bands agree by now, so if the top one does not move along its strip, neither does.
  if (!top.MovesAlong()) return answer(kFinal, CrossesBetweenStillSidebars(side_top, top, side_bot, bot));
  if (side_top.still > 0.8 && side_bot.still > 0.8) return answer("%s: fallback %d\n", true);
  // The band with the stronger motion along its strip is judged with its own sidebar; a tie goes
  // to the bottom.
  return answer(kFinal, top.along > bot.along ? ScrollsBesideStillSidebar(side_top, top)
                                              : ScrollsBesideStillSidebar(side_bot, bot));
}

bool DetectScrolling(const char* kernel, const MvArrDesc_s& mv_bwd, const MvArrDesc_s& mv_fwd) {
  return DecideScrolling(kernel, mv_bwd, CountSidebar(mv_bwd, mv_fwd, End::kTop),
                         CountScrollBand(mv_bwd, mv_fwd, End::kTop), CountSidebar(mv_bwd, mv_fwd, End::kBot),
                         CountScrollBand(mv_bwd, mv_fwd, End::kBot));
}

}  // namespace zod::algo

// Both pointers are dereferenced unchecked. The backward field sets the grid, so the forward one
// must be at least as large.
bool FallbackScrollMotion(const MvArrDesc_s* mv_bwd, const MvArrDesc_s* mv_fwd) {
  return zod::algo::DetectScrolling(__func__, *mv_bwd, *mv_fwd);
}
