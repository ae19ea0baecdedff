// Whether a pair moves enough to be worth interpolating. It is a point in this plane; between the two bent lines the
// factor rises from 0 to 64.
//
//   mean magnitude
//     | LEFT   RIGHT
//     |  |      |      64
//     |  |     FULL ------------- UPPER
//     |  START ------------------ LOWER
//     |       0
//     +----------------------------1  share of the reliable blocks that move
#include <algorithm>
#include <cmath>

#include "algo/core/blk_info.h"
#include "algo/fallback/fallback.h"
#include "algo/fallback/measures.h"
#include "mc/mv_lanes.h"
#include "zox/os/log.h"

using namespace zod::algo;

namespace {

constexpr float kFullHdPixels = 1920 * 1080;

// Reliable blocks, those of them that move, and their summed magnitude.
SEBU_CLONES std::array<uint32_t, 3> CountMotion(const MvArrDesc_s& mv_bwd, const MvArrDesc_s& mv_fwd,
                                                const SmartFallbackConfig& config, mc::RowRange rows) {
  // No magnitude needs more than 9 bits, so these limits change no result.
  const int shift = std::min<int>(config.SMART_FB_RELIABLE_CHECK_SHIFT_AMOUNT, 15) & 15;
  const int16_t least_tolerance = std::min<int>(config.SMART_FB_RELIABLE_CHECK_THRESHOLD, INT16_MAX);
  const int16_t moves_from = std::min<int>(CountOf(config.SMART_FB_START_INTERP_MV_MAG), INT16_MAX);
  // Counts over the full width of the given rows and takes the grid from the backward field, so
  // the forward one must cover it too.
  return SumOver({rows, 0, mv_bwd.cols}, [&](int row, int col) SEBU_LAMBDA {
    const mc::WideMv back = mc::Widen(mv_bwd.at<mc::Mv>(row, col)), there = mc::Widen(mv_fwd.at<mc::Mv>(row, col));
    const int16_t magnitude = mc::Length(there);
    // The two vectors of a steady motion point in opposite directions and cancel out: (-5, 0) and
    // (5, 0) leave a mismatch of 0.
    const int16_t mismatch = mc::Length(back + there);
    // The tolerance grows with the motion but has a floor. With a shift of 2 and a floor of 2, a
    // magnitude of 20 allows a mismatch of 4 but not of 5.
    const uint16_t reliable = IsAbove(std::max<int16_t>(magnitude >> shift, least_tolerance), mismatch);
    // Only reliable blocks can move, so the second count never exceeds the first. A magnitude
    // equal to the limit already counts.
    const uint16_t moving = reliable & Not(IsAbove(moves_from, magnitude));
    // `moving` is 0 or 1, so the product adds the magnitude of moving blocks only.
    return Counts(reliable, moving, moving * magnitude);
  });
}

struct Point {
  float share;
  float magnitude;
};

struct Line {
  Point from;
  Point to;

  // Positive on its right, looking along it.
  float Side(Point p) const {
    // The cross product of the line and the point. For a line from (0, 0) up to (0, 10), the point
    // (1, 5) gives 1 * 10 - 5 * 0 = 10, so it lies on the right.
    return p.share * (to.magnitude - from.magnitude) - p.magnitude * (to.share - from.share) +
           (to.share * from.magnitude - from.share * to.magnitude);
  }

  float Distance(Point p) const {
    const float across = to.share - from.share, up = to.magnitude - from.magnitude;
    const double length = std::sqrt(static_cast<double>(across * across + up * up));
    // Two equal end points make a line without direction; this avoids dividing by zero.
    return length == 0 ? 0 : static_cast<float>(std::abs(Side(p)) / length);
  }
};

// 0 to 1.
float Worth(const SmartFallbackConfig& c, Point p) {
  const Point start = {c.SMART_FB_START_INTERP_MV_PTG, c.SMART_FB_START_INTERP_MV_MAG};
  const Point full = {c.SMART_FB_FULL_INTERP_MV_PTG, c.SMART_FB_FULL_INTERP_MV_MAG};
  const Line left = {start, {c.SMART_FB_LEFT_BOUNDARY_PTG, c.SMART_FB_LEFT_BOUNDARY_MAG}};
  const Line right = {full, {c.SMART_FB_RIGHT_BOUNDARY_PTG, c.SMART_FB_RIGHT_BOUNDARY_MAG}};
  // The two flat lines run from share 1 back towards the bend, so that their right side is the
  // upper one. Swapping the ends would flip the tests below.
  const Line lower = {{1, c.SMART_FB_LOWER_BOUNDARY_MAG}, start};
  const Line upper = {{1, c.SMART_FB_UPPER_BOUNDARY_MAG}, full};
  // A point must be right of the left line and above the lower one to be worth anything.
  if (left.Side(p) < 0 || lower.Side(p) < 0) return 0;
  if (right.Side(p) > 0 && upper.Side(p) > 0) return 1;

  // The line between the two bends splits the strip in between: above it the steep pair of lines
  // applies, below it the flat pair.
  const bool above_bend = Line{start, full}.Side(p) < 0;
  const float from_none = (above_bend ? left : lower).Distance(p), to_full = (above_bend ? right : upper).Distance(p);
  // Linear between the two lines: distances of 3 from the lower end and 1 from the upper give
  // 0.75, a factor of 48 out of 64. The test for zero also covers 0 / 0.
  return from_none == 0 ? 0 : from_none / (from_none + to_full);
}

}  // namespace

void smart_fallback_compute_mv_stats(const MvArrDesc_s* mv_bwd, const MvArrDesc_s* mv_fwd,
                                     const SmartFallbackConfig* sfb, uint8_t part, uint32_t* n_reliable,
                                     uint32_t* n_moving, uint32_t* sum_mag) {
  const int half = mv_bwd->rows / 2;
  // Part 0 is the top half, part 1 the bottom half, any other value the whole field. With 135 rows
  // the halves are 0 to 67 and 67 to 135, so their counts add up to those of the whole.
  const auto counts = CountMotion(*mv_bwd, *mv_fwd, *sfb, {part == 1 ? half : 0, part == 0 ? half : mv_bwd->rows});
  *n_reliable = counts[0];
  *n_moving = counts[1];
  *sum_mag = counts[2];
}

uint32_t smart_fallback_compute_interp_factor(const SmartFallbackConfig* sfb, uint32_t n_reliable, uint32_t n_moving,
                                              uint32_t sum_mag, uint32_t width, uint32_t height) {
  uint32_t factor = 0;
  // Moving blocks are a subset of the reliable ones, so this test also keeps `n_reliable` from
  // being zero in the share below.
  if (n_moving != 0) {
    // Scales the mean by the pixel count to that of a 1920 x 1080 picture: at 3840 x 2160 a mean
    // of 40 becomes 10. The product is taken in 64 bits so that it cannot overflow.
    const float magnitude = Share(sum_mag, n_moving) * (kFullHdPixels / static_cast<float>(uint64_t{width} * height));
    const float worth = Worth(*sfb, {Share(n_moving, n_reliable), magnitude});
    if (magnitude * worth >= sfb->SMART_FB_SCALED_MV_AVG_THRES) factor = CountOf(worth * kFullInterpolation);
  }
  // Without partial factors, any worth that reaches a factor of 1 becomes full interpolation.
  if (factor != 0 && !sfb->SMART_FB_EN_PARTIAL_SMART_FB) factor = kFullInterpolation;
  ZOX_TRACE("%s: interpolation_factor: %u\n", factor);
  return factor;
}

uint16_t smart_fallback_update_gfb_factor(uint16_t gfb_factor, uint8_t interp_factor, uint8_t changed) {
  uint16_t factor = gfb_factor;
  // Two partial reasons make a full one.
  if (interp_factor != 0 && interp_factor < kFullInterpolation) {
    // An interpolation factor of 48 alone gives a fallback of kFullFallback - 48.
    factor = gfb_factor == 0 ? kFullFallback - interp_factor : kFullFallback;
  }
  ZOX_TRACE("%s: gfb_factor_before: %u\n", gfb_factor);
  ZOX_TRACE("%s: smart_fb_interpolation_factors: %u\n", interp_factor);
  ZOX_TRACE("%s: change_made_to_smart_fb_interpolation_factor: %u\n", changed);
  ZOX_TRACE("%s: gfb_factor_after: %u\n", factor);
  // A factor of 0 forces the full fallback only if `changed` is set; otherwise `gfb_factor` passes
  // through.
  if (interp_factor != 0 || changed == 0) return factor;
  ZOX_TRACE("%s: PostFbSmartFbProcessing: GFB_FACTOR=%u\n", kFullFallback);
  return kFullFallback;
}
