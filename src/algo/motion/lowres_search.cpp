// The search gives each of 32 neighbouring blocks a lane. All of them try the same shift at the same time, so no sum
// or minimum ever runs across lanes.
#include "algo/motion/lowres_search.h"

#include <algorithm>
#include <cstring>

#include "algo/kernels/band.h"
#include "algo/kernels/block_metrics.h"
#include "algo/kernels/column_loop.h"
#include "mc/mv_lanes.h"
#include "zox/memory/align.h"

namespace zod::algo {
namespace {

constexpr int kLanes = 32;
constexpr int kReachX = 8;
constexpr int kReachY = 4;

using Lanes = int16_t[kLanes];

// A piece of a plane, wide enough for kCols columns from each lane's block on. What lies outside the plane is 0.
template <int kRows, int kCols>
struct Strip {
  static constexpr int kWidth = kLanes * kLowResStep + kCols;

  SEBU_INLINE void CopyFrom(LumaPlane plane, int left, int top) {
    const int begin = std::max(left, 0), end = std::min(left + kWidth, plane.cols);
    for (int y = std::max(top, 0); y < std::min(top + kRows, plane.rows); ++y) {
      std::memcpy(&bytes[y - top][begin - left], &plane.At(y, begin), end - begin);
    }
  }

  SEBU_INLINE void DealTo(Lanes (&lanes)[kRows][kCols]) const {
    for (int y = 0; y < kRows; ++y) {
#pragma GCC unroll 1
      for (int x = 0; x < kCols; ++x) {
        for (int lane = 0; lane < kLanes; ++lane) {
          uint32_t step;  // every fourth byte costs a mask, not a shuffle
          std::memcpy(&step, &bytes[y][x + lane * kLowResStep], sizeof(step));
          lanes[y][x][lane] = static_cast<int16_t>(step & 0xFF);
        }
      }
    }
  }

  uint8_t bytes[kRows][kWidth] = {};
};

// For each lane, the 8x8 blocks at kRows x kCols neighbouring positions: their pixels and their means.
template <int kRows, int kCols>
struct alignas(64) Positions {
  static constexpr int kPixelRows = kRows + kMeBlock - 1;
  static constexpr int kPixelCols = kCols + kMeBlock - 1;

  // (left, top) is the first position of lane 0.
  SEBU_INLINE Positions(const MeLevel& level, int left, int top) {
    Strip<kPixelRows, kPixelCols> luma;
    Strip<kRows, kCols> boxes;
    luma.CopyFrom(level.luma, left, top);
    if (level.means != nullptr) {
      boxes.CopyFrom({level.means, level.means_pitch, level.luma.rows - kMeBlock + 1, level.luma.cols - kMeBlock + 1},
                     left, top);
    } else {
      calc_mean(luma.bytes[0], luma.kWidth, kPixelRows, luma.kWidth, kMeBlock, boxes.bytes[0], boxes.kWidth);
    }
    luma.DealTo(pixels);
    boxes.DealTo(means);
  }

  Lanes pixels[kPixelRows][kPixelCols];
  Lanes means[kRows][kCols];
};

// The blocks themselves, at (1, 1), and the positions above and beside them.
using OwnPositions = Positions<2, 3>;

template <class Others>
SEBU_INLINE void MeanRemovedSads(const OwnPositions& own, const Others& others, int row, int col,
                                 int16_t* __restrict sads) {
  for (int lane = 0; lane < kLanes; ++lane) {
    const int16_t offset = static_cast<int16_t>(others.means[row][col][lane] - own.means[1][1][lane]);
    uint16_t sum = 0;  // stays below 32768
#pragma GCC unroll 64
    for (int i = 0; i < kMeBlock * kMeBlock; ++i) {
      const int y = i / kMeBlock, x = i % kMeBlock;
      sum += mc::Magnitude(
          static_cast<int16_t>(own.pixels[1 + y][1 + x][lane] + offset - others.pixels[row + y][col + x][lane]));
    }
    sads[lane] = static_cast<int16_t>(sum);
  }
}

// The least and the greatest of some values, for each lane.
struct Span {
  SEBU_INLINE Span() {
    std::fill_n(low, kLanes, INT16_MAX);
    std::fill_n(high, kLanes, INT16_MIN);
  }
  SEBU_INLINE void IncludeIf(bool wanted, int lane, int16_t value) {
    const int16_t lowest = low[lane], highest = high[lane];
    low[lane] = (wanted & (value < lowest)) ? value : lowest;
    high[lane] = (wanted & (value > highest)) ? value : highest;
  }
  // 0 without any value.
  int FarthestFrom(int lane, int value) const { return std::max({0, value - low[lane], high[lane] - value}); }

  Lanes low;
  Lanes high;
};

// Matches the blocks that start at (left + 4 * lane, top).
SEBU_CLONES void MatchBlocks(const MeLevel& source, const MeLevel& target, int left, int top,
                             LowResMatch (&matches)[kLanes]) {
  const OwnPositions own(source, left - 1, top - 1);
  const Positions<2 * kReachY + 1, 2 * kReachX + 1> others(target, left - kReachX, top - kReachY);

  alignas(64) Lanes sads, self_sads = {}, rivals = {};
#pragma GCC unroll 1
  for (int position = 0; position < 4; ++position) {  // the three above, then the one to the left
    MeanRemovedSads(own, own, position / 3, position % 3, sads);
    for (int lane = 0; lane < kLanes; ++lane) self_sads[lane] = std::max(self_sads[lane], sads[lane]);
  }

  // The SAD, then the bytes of dy and dx: of equal SADs the least shift wins, with negative components last.
  uint32_t best[kLanes];
  std::fill_n(best, kLanes, UINT32_MAX);
  Span rival_dx, rival_dy;
  const int16_t searchable_cols = static_cast<int16_t>(target.luma.cols - kMeBlock);
  for (int16_t dy = -kReachY; dy <= kReachY; ++dy) {
    if (!IsSearchable(target.luma, 0, top + dy)) continue;
#pragma GCC unroll 1
    for (int16_t dx = -kReachX; dx <= kReachX; ++dx) {
      MeanRemovedSads(own, others, dy + kReachY, dx + kReachX, sads);
      const uint32_t key = (dy & 0xFF) << 8 | (dx & 0xFF);
      for (int16_t lane = 0; lane < kLanes; ++lane) {
        const bool inside = mc::IsIndex(static_cast<int16_t>(left + dx + lane * kLowResStep), searchable_cols);
        const uint16_t sad = sads[lane] | mc::MaskIf(!inside);
        best[lane] = std::min(uint32_t{best[lane]}, uint32_t{sad} << 16 | key);
        const bool rival = (sad < static_cast<uint16_t>(self_sads[lane] >> 1)) & (rivals[lane] < kMaxRivals);
        rivals[lane] += rival;
        rival_dx.IncludeIf(rival, lane, dx);
        rival_dy.IncludeIf(rival, lane, dy);
      }
    }
  }

  for (int lane = 0; lane < kLanes; ++lane) {
    const mv16_t_ shift = {static_cast<int8_t>(best[lane]), static_cast<int8_t>(best[lane] >> 8)};
    matches[lane] = {shift, static_cast<int>(best[lane] >> 16), self_sads[lane],
                     rival_dx.FarthestFrom(lane, shift.x) + rival_dy.FarthestFrom(lane, shift.y)};
  }
}

// ---- The Lucas-Kanade step ----

// Over a square of pixels: the gradients' products with each other, and with the difference to the match.
struct GradientSums {
  int32_t xx, yy, xy, x_error, y_error;
};

template <int kSide>
SEBU_CLONES GradientSums SumGradients(const MeLevel& source, LumaPlane target, int left, int top, mv16_t_ shift) {
  const me_grad_t& grad = *source.grad;
  uint8_t own[kSide * kSide], other[kSide * kSide];
  int16_t gx[kSide * kSide], gy[kSide * kSide];
  for (int y = 0; y < kSide; ++y) {
    std::memcpy(own + y * kSide, &source.luma.At(top + y, left), kSide);
    std::memcpy(other + y * kSide, &target.At(top + y + shift.y, left + shift.x), kSide);
    std::memcpy(gx + y * kSide, grad.gx + (top + y) * grad.stride + left, kSide * sizeof(int16_t));
    std::memcpy(gy + y * kSide, grad.gy + (top + y) * grad.stride + left, kSide * sizeof(int16_t));
  }
  // Multiplying again is quicker than fetching the planes of products.
  GradientSums sums = {};
  for (int i = 0; i < kSide * kSide; ++i) {
    const int16_t error = static_cast<int16_t>(own[i] - other[i]);
    sums.xx += gx[i] * gx[i];
    sums.yy += gy[i] * gy[i];
    sums.xy += gx[i] * gy[i];
    sums.x_error += error * gx[i];
    sums.y_error += error * gy[i];
  }
  return sums;
}

// `scale`(sum, bits) takes the low bits off a sum. The products of a strong texture need 64 bits.
template <class Scale>
mv16_t_ Refine(mv16_t_ shift, const GradientSums& sums, const me_ctrl_t& ctrl, Scale scale) {
  const mv16_t_ whole = Mv16(kLowResUnit * shift.x, kLowResUnit * shift.y);
  const int64_t xx = scale(sums.xx + 512, 10), yy = scale(sums.yy + 512, 10), xy = scale(sums.xy + 512, 10);
  const int64_t determinant = xx * yy - xy * xy;
  const int64_t corner_response = determinant - ((xx + yy) * (xx + yy) * ctrl.me_lowres_corner_k >> 8);
  if (determinant == 0 || std::abs(corner_response) < 4 * ctrl.me_lowres_corner_thr) return whole;

  const int64_t x_error = scale(sums.x_error + 128, 8), y_error = scale(sums.y_error + 128, 8);
  const int64_t x = 32 * (x_error * yy - y_error * xy) / determinant;
  const int64_t y = 32 * (y_error * xx - x_error * xy) / determinant;
  if (std::abs(x) > kLowResUnit || std::abs(y) > kLowResUnit) return whole;
  return Mv16(whole.x - static_cast<int>(x), whole.y - static_cast<int>(y));
}

mv16_t_ Clamped(mv16_t_ v, const me_ctrl_t& ctrl) {
  const auto within = [](int value, int limit) { return std::min(std::max(value, 2 - limit), limit - 2); };
  return ctrl.me_lowres_clamp_en ? Mv16(within(v.x, ctrl.me_lowres_clamp_x), within(v.y, ctrl.me_lowres_clamp_y)) : v;
}

// Bands are cut in pixel rows, rounded up to whole steps.
mc::RowRange GridBand(int height, int quota, int no_threads) {
  const int end = LowResGridEnd(height);
  if (quota == 0 || no_threads == 1) return {1, end};
  const int rows = zox::DivUp(std::max(height - 6, 0) / no_threads, kLowResStep);
  return {std::max(1, rows * (quota - 1)), quota == no_threads ? end : std::min(rows * quota, end)};
}

void SearchWithMeans(const char* kernel, int pitch, const FrameBuf* cur, const FrameBuf* ref, const FrameBufDim* dim,
                     const me_grad_t* grad_cur, const uint8_t* means_cur, const uint8_t* means_ref,
                     const me_ctrl_t* ctrl, const Mv16ArrDesc_s* mv, const MeInfoArrDesc_s* info, int quota,
                     int no_threads) {
  if (!QuotaBand(kernel, 0, quota, no_threads)) return;
  SearchLowRes({LumaView(*cur, *dim), means_cur, pitch, grad_cur}, {LumaView(*ref, *dim), means_ref, pitch}, *ctrl, *mv,
               *info, quota, no_threads);
}

}  // namespace

mv16_t_ RefineOnBlock(const MeLevel& source, LumaPlane target, int x, int y, mv16_t_ shift, const me_ctrl_t& ctrl) {
  return Refine(shift, SumGradients<kMeBlock>(source, target, x, y, shift), ctrl,
                [](int sum, int bits) { return sum >> bits; });
}

mv16_t_ RefineOnMiddle(const MeLevel& source, LumaPlane target, int x, int y, mv16_t_ shift, const me_ctrl_t& ctrl) {
  return Refine(shift, SumGradients<kLowResStep>(source, target, x + 2, y + 2, shift), ctrl,
                [](int sum, int bits) { return sum / (1 << bits); });
}

void SearchLowRes(const MeLevel& source, const MeLevel& target, const me_ctrl_t& ctrl, const Mv16ArrDesc_s& mv,
                  const MeInfoArrDesc_s& info, int quota, int no_threads) {
  const mc::RowRange rows = GridBand(source.luma.rows, quota, no_threads);
  const int end_col = LowResGridEnd(source.luma.cols);
  for (int row = rows.begin; row < rows.end; ++row) {
    for (int first = 1; first < end_col; first += kLanes) {
      LowResMatch matches[kLanes];
      MatchBlocks(source, target, LowResBlockStart(first), LowResBlockStart(row), matches);
      for (int col = first; col < std::min(first + kLanes, end_col); ++col) {
        const LowResMatch& match = matches[col - first];
        const mv16_t_ refined =
            RefineOnBlock(source, target.luma, LowResBlockStart(col), LowResBlockStart(row), match.shift, ctrl);
        const mv16_t_ clamped = Clamped(refined, ctrl);
        mv.at<mv16_t_>(row, col) = clamped;
        SetBits(info.at<me_info_t>(row, col), kMeReliable, match.IsReliable(ctrl) && clamped == refined);
      }
    }
  }
}

}  // namespace zod::algo

using namespace zod::algo;

void LowResSearch_ver1(const FrameBuf* cur, const FrameBuf* ref, const FrameBufDim* dim, const me_grad_t* grad_cur,
                       const me_ctrl_t* ctrl, const Mv16ArrDesc_s* mv, const MeInfoArrDesc_s* info) {
  SearchLowRes({.luma = LumaView(*cur, *dim), .grad = grad_cur}, {LumaView(*ref, *dim)}, *ctrl, *mv, *info, 0, 1);
}

void SEBU_LowResSearch_ver1(const FrameBuf* cur, const FrameBuf* ref, const FrameBufDim* dim, const me_grad_t* grad_cur,
                            const uint8_t* means_cur, const uint8_t* means_ref, const me_ctrl_t* ctrl,
                            const Mv16ArrDesc_s* mv, const MeInfoArrDesc_s* info, int quota, int no_threads) {
  SearchWithMeans(__func__, kMeansPitchX16, cur, ref, dim, grad_cur, means_cur, means_ref, ctrl, mv, info, quota,
                  no_threads);
}

void SEBU_LowResSearch_ver3(const FrameBuf* cur, const FrameBuf* ref, const FrameBufDim* dim, const me_grad_t* grad_cur,
                            const uint8_t* means_cur, const uint8_t* means_ref, const me_ctrl_t* ctrl,
                            const Mv16ArrDesc_s* mv, const MeInfoArrDesc_s* info, int quota, int no_threads) {
  SearchWithMeans(__func__, kMeansPitchX8, cur, ref, dim, grad_cur, means_cur, means_ref, ctrl, mv, info, quota,
                  no_threads);
}

void motion_vector_cross_check(const Mv16ArrDesc_s* mv_a, const Mv16ArrDesc_s* mv_b, const MeInfoArrDesc_s* info_a,
                               const me_ctrl_t* ctrl) {
  for (int row = 1; row < info_a->rows - 1; ++row) {
    for (int col = 1; col < info_a->cols - 1; ++col) {
      const mv16_t_ a = mv_a->at<mv16_t_>(row, col), b = mv_b->at<mv16_t_>(row, col);
      SetBits(info_a->at<me_info_t>(row, col), kMeBothWays,
              std::abs(a.x + b.x) + std::abs(a.y + b.y) < ctrl->me_cross_check_thr);
    }
  }
}

void SEBU_motion_vector_cross_check(const Mv16ArrDesc_s* mv_a, const Mv16ArrDesc_s* mv_b, const MeInfoArrDesc_s* info_a,
                                    const me_ctrl_t* ctrl) {
  motion_vector_cross_check(mv_a, mv_b, info_a, ctrl);
}
