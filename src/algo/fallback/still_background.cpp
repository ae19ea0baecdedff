// Finds large, mostly horizontal motion in front of a still background. Either the top quarter and the right eighth of
// the picture stand still, or the bottom quarter and the left eighth; the rest is the moving region.
#include <algorithm>

#include "algo/fallback/cores.h"
#include "algo/fallback/fallback.h"
#include "zox/os/log.h"

namespace zod::algo {
namespace {

// A block with lengths 5 and 20 is both medium and large, so the two shares can add up to more
// than 1.
SEBU_CLONES MotionCounts CountMotion(const MvArrDesc_s& field_a, const MvArrDesc_s& field_b, BlockArea area) {
  const auto n = SumOver(area, [&](int row, int col) SEBU_LAMBDA {
    const Magnitudes a(field_a.at<mc::Mv>(row, col)), b(field_b.at<mc::Mv>(row, col));
    const int16_t longer = std::max(a.Length(), b.Length());
    const uint16_t medium = IsIn(a.Length(), 4, 7) | IsIn(b.Length(), 4, 7), large = IsAbove(longer, 7);
    const uint16_t classes = medium + large;
    // Still means that both vectors are zero. Horizontal hits are multiplied by the number of
    // classes, so that a block in both weighs twice here, as it does in the divisor of MovesMuch.
    return Counts(Not(IsAbove(longer, 0)), medium, large, IsAbove(a.x, 2) * classes, IsAbove(b.x, 2) * classes);
  });
  return {area.size(), n[0], n[1], n[2], n[3], n[4]};
}

// The rows left once the still quarter is taken off: with 135 rows, 33 to 135 or 0 to 102.
mc::RowRange RowsBesideQuarter(const MvArrDesc_s& grid, bool top) {
  return top ? mc::RowRange{grid.rows / 4, grid.rows} : mc::RowRange{0, grid.rows - grid.rows / 4};
}

bool MovesMuch(const MotionCounts& n) {
  const float still = Share(n.still, n.total), medium = Share(n.medium, n.total), large = Share(n.large, n.total);
  // The extra 2 keeps the divisor above zero when nothing moves.
  const float horizontal = Share(n.horizontal_a + n.horizontal_b, 2 * (n.medium + n.large) + 2);
  const float most = std::max(medium, large), least = std::min(medium, large);
  // Strong motion of both classes needs no still blocks, only a clear horizontal direction.
  if (least > 0.2 && horizontal > 0.8) return true;
  // A single class of motion in front of a mostly still region.
  if (least < 0.02 && most > 0.2 && still > 0.65 && horizontal > 0.65) return true;
  if (most <= 0.25 || medium == large) return false;
  // Medium motion has to be more horizontal and leave more blocks still than large motion. The
  // smaller the leading class, the stricter: medium 0.3 with large 0.1 needs still above 0.25 and
  // horizontal above 0.75.
  if (medium > large) return most > 0.32 ? still > 0.15 && horizontal > 0.68 : still > 0.25 && horizontal > 0.75;
  return most > 0.32 ? still > 0.1 && horizontal > 0.6 : still > 0.2 && horizontal > 0.68;
}

}  // namespace

bool IsQuarterStill(const MvArrDesc_s& a, const MvArrDesc_s& b, bool top) {
  // Measured from the end, so both quarters have the same size even if the rows do not divide by
  // 4.
  const int first = top ? 0 : b.rows - b.rows / 4;
  const MotionCounts n = CountMotion(a, b, {{first, first + b.rows / 4}, 0, b.cols});
  return Share(n.still, n.total) > 0.9;
}

// Leaves out the still quarter, so the corner where the two meet is not counted twice.
StillCounts CountSideStrip(const MvArrDesc_s& a, const MvArrDesc_s& b, bool top_still) {
  const int left = top_still ? b.cols - b.cols / 8 : 0;
  const MotionCounts n = CountMotion(a, b, {RowsBesideQuarter(b, top_still), left, left + b.cols / 8});
  return {n.total, n.still};
}

// The quarter, the side strip and this region cover the grid without overlap. With 240 columns and
// a still top, the region takes columns 0 to 210 and the strip 210 to 240.
MotionCounts CountMovingRegion(const MvArrDesc_s& a, const MvArrDesc_s& b, bool top_still) {
  const int left = top_still ? 0 : b.cols / 8;
  return CountMotion(a, b, {RowsBesideQuarter(b, top_still), left, left + b.cols - b.cols / 8});
}

bool DecideStillBackground(const char* kernel, const StillCounts& strip, const MotionCounts& region) {
  const bool found = Share(strip.still, strip.total) > 0.85 && MovesMuch(region);
  ZOX_LOG(ZOX_LOG_LOW, "%s: fallback = %d\n", kernel, found);
  return found;
}

bool DetectStillBackground(const char* kernel, const MvArrDesc_s& a, const MvArrDesc_s& b) {
  const bool top_still = IsQuarterStill(a, b, true);
  // Exactly one quarter must be still. If both or neither are, no layout fits and the remaining
  // areas are not counted.
  if (top_still == IsQuarterStill(a, b, false)) return false;
  return DecideStillBackground(kernel, CountSideStrip(a, b, top_still), CountMovingRegion(a, b, top_still));
}

}  // namespace zod::algo

// Returns 1 or 0. The grid is read from `b`, so `a` must be at least as large; neither pointer is
// checked.
int32_t fallback_for_large_motion_on_still_background(const MvArrDesc_s* a, const MvArrDesc_s* b) {
  return zod::algo::DetectStillBackground(__func__, *a, *b);
}
