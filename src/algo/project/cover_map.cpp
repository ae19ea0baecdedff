// Finds what moving objects cover and uncover. The search follows each vector back to where its block comes from, and
// notes a divergence if the vector there is another one. The consolidation weighs these notes over 5x5 blocks.
#include <algorithm>
#include <cassert>

#include "algo/core/frame_box.h"
#include "algo/kernels/band.h"
#include "algo/kernels/window_sums.h"
#include "algo/kernels/word_fields.h"
#include "algo/project/phase.h"
#include "algo/project/project.h"

using namespace zod::algo;
using mc::MaskIf;
using mc::Mv;
using mc::WideMv;

namespace {

// Tuning stores whatever the host sends. OCCLU_BLK_SIZE is not read: the grid's blocks have 8 pixels.
OcclusionConfig InRange(OcclusionConfig config) {
  const auto limit = [](uint8_t& value, uint8_t max) { value = std::min(value, max); };
  limit(config.OCCLU_CONSOLIDATION_THR, 64);
  limit(config.OCCLU_REL_MV_WEIGHT, 7);
  limit(config.OCCLU_UNREL_MV_WEIGHT, 7);
  limit(config.OCCLU_MIN_DIV_THR, 64);
  limit(config.OCCLU_L1_NORM_SHIFT, 4);
  limit(config.OCCLU_L1_NORM_SCALE, 16);
  return config;
}

// Blocks; all four sides belong to it.
struct Region {
  int16_t top;
  int16_t bottom;
  int16_t left;
  int16_t right;
};

// Rounded outwards to whole blocks, so that a block at rest never comes from outside.
Region BlocksOf(const black_border_coords_t& box, const MvArrDesc_s& grid) {
  const auto first = [](int pixel, int count) {
    return static_cast<int16_t>(std::clamp(pixel / kBlockSize, 0, count));
  };
  const auto last = [](int pixel, int count) {
    return static_cast<int16_t>(std::clamp(pixel / kBlockSize, -1, count - 1));
  };
  return {first(box.top, grid.rows), last(box.bottom, grid.rows), first(box.left, grid.cols),
          last(box.right, grid.cols)};
}

// dot(there, v) > dot(v, v), arranged so that both sides fit 16 bits.
SEBU_INLINE bool MovesFartherTheSameWay(WideMv there, WideMv v) {
  const WideMv more = there - v;
  return static_cast<int16_t>(v.x * more.x) > static_cast<int16_t>(-v.y * more.y);
}

SEBU_CLONES void FindDivergenceInRow(const MvArrDesc_s& mv, const MvArrDesc_s& info, int row, Region region,
                                     int16_t weight, uint32_t dir, OcclusionConfig config, uint8_t* __restrict map) {
  const Mv* vectors = mv.row<Mv>(row);
  const blk_info_t* words = info.row<blk_info_t>(row);
  const int16_t count = region.right - region.left + 1;

  // A block is inside if all of it comes from the region: its first pixel lies in a range of this many.
  const int16_t y_range = (region.bottom - region.top) * kBlockSize + 1;
  const int16_t x_range = (region.right - region.left) * kBlockSize + 1;
  uint16_t places[kMvRowElements];
  uint16_t inside[kMvRowElements];
  for (int16_t i = 0; i < count; ++i) {
    const WideMv way = mc::Scaled(mc::Widen(vectors[region.left + i]), weight);
    inside[i] = MaskIf(mc::IsIndex((row - region.top) * kBlockSize - way.y, y_range) &
                       mc::IsIndex(i * kBlockSize - way.x, x_range));
    // One from outside is compared with itself, which leaves its own verdict.
    places[i] = mc::PlaceOf(row + (BlocksFor(-way.y) & inside[i]), region.left + i + (BlocksFor(-way.x) & inside[i]),
                            kMvRowElements);
  }
  Mv vectors_there[kMvRowElements];
  blk_info_t words_there[kMvRowElements];
  mc::Gather(mv.row<Mv>(0), places, count, vectors_there);
  mc::Gather(info.row<blk_info_t>(0), places, count, words_there);

  const blk_info_t passed = BitsOf(dir).passed;
  const uint16_t reliable = dir == kBackward ? kDivBwdReliable : kDivFwdReliable;
  const uint16_t unreliable = dir == kBackward ? kDivBwdUnreliable : kDivFwdUnreliable;
  const int shift = config.OCCLU_L1_NORM_SHIFT & 7;  // the mask tells the compiler that 16-bit shifts will do
  for (int i = 0; i < count; ++i) {
    const WideMv v = mc::Widen(vectors[region.left + i]);
    const WideMv there = mc::Widen(vectors_there[i]);
    const int16_t by_length = static_cast<int16_t>(mc::Length(v) * config.OCCLU_L1_NORM_SCALE) >> shift;
    const int16_t threshold =
        std::max<int16_t>(std::min<int16_t>(by_length, config.OCCLU_MAX_DIV_THR), config.OCCLU_MIN_DIV_THR);
    const uint16_t diverges = MaskIf((mc::Length(there - v) > threshold) & !MovesFartherTheSameWay(there, v));
    const uint16_t note = (words[region.left + i] & words_there[i] & passed) != 0 ? reliable : unreliable;
    map[region.left + i] |= note & (diverges | ~inside[i]);
  }
}

// A direction's evidence in a window is three counts in one word.
constexpr int kWindow = 5;
constexpr int kCountBits = 5;
constexpr uint16_t kCountMask = (1 << kCountBits) - 1;
constexpr uint16_t kOneReliable = 1;
constexpr uint16_t kOneUnreliable = 1 << kCountBits;
constexpr uint16_t kOnePassed = 1 << 2 * kCountBits;

SEBU_CLONES void CountEvidence(const uint8_t* map, const blk_info_t* info, int cols, uint32_t dir,
                               uint16_t* __restrict counts) {
  const blk_info_t passed = BitsOf(dir).passed;
  const uint16_t reliable = dir == kBackward ? kDivBwdReliable : kDivFwdReliable;
  const uint16_t unreliable = dir == kBackward ? kDivBwdUnreliable : kDivFwdUnreliable;
  for (int col = 0; col < cols; ++col) {
    const uint16_t notes = map[col];
    counts[col] = (MaskIf((notes & reliable) != 0) & kOneReliable) |
                  (MaskIf((notes & unreliable) != 0) & kOneUnreliable) |
                  (MaskIf((info[col] & passed) != 0) & kOnePassed);
  }
}

SEBU_INLINE int16_t Score(uint16_t counts, const OcclusionConfig& config) {
  return static_cast<int16_t>((counts & kCountMask) * config.OCCLU_REL_MV_WEIGHT +
                              (counts >> kCountBits & kCountMask) * config.OCCLU_UNREL_MV_WEIGHT);
}

// A diverging forward field means cover, a diverging backward field uncover, if the other field is not the more
// trustworthy one. A block that has a mark of phase 0 is not tried for the same mark again.
SEBU_CLONES void MarkRow(const uint8_t* map, const uint16_t* bwd_counts, const uint16_t* fwd_counts, int cols,
                         uint32_t t, OcclusionConfig config, blk_info_t* __restrict info) {
  const blk_info_t cover_mark = t == 0 ? kInfoCover : kInfoCoverAtPhase;
  const blk_info_t uncover_mark = t == 0 ? kInfoUncover : kInfoUncoverAtPhase;
  const int16_t threshold = config.OCCLU_CONSOLIDATION_THR;
  for (int col = 0; col < cols; ++col) {
    const int16_t bwd_score = Score(bwd_counts[col], config);
    const int16_t fwd_score = Score(fwd_counts[col], config);
    const int16_t bwd_passed = bwd_counts[col] / kOnePassed;
    const int16_t fwd_passed = fwd_counts[col] / kOnePassed;
    const uint16_t try_cover = MaskIf((fwd_score >= std::max(threshold, bwd_score)) & ((info[col] & kInfoCover) == 0));
    const uint16_t try_uncover =
        MaskIf((bwd_score >= std::max(threshold, fwd_score)) & ((info[col] & kInfoUncover) == 0)) & ~try_cover;
    const uint16_t marks = (try_cover & MaskIf(bwd_passed <= fwd_passed) & cover_mark) |
                           (try_uncover & MaskIf(fwd_passed <= bwd_passed) & uncover_mark);
    info[col] |= marks & MaskIf(map[col] != 0);
  }
}

void Consolidate(const uint8_t* map, const MvArrDesc_s& info, uint32_t t, const OcclusionConfig& config,
                 mc::RowRange rows) {
  WindowSums bwd(info.rows, info.cols, kWindow, kWindow);
  WindowSums fwd(info.rows, info.cols, kWindow, kWindow);
  const auto evidence = [&](uint32_t dir) {
    return [&, dir](int row, uint16_t* counts) {
      CountEvidence(map + row * kMvRowElements, info.row<blk_info_t>(row), info.cols, dir, counts);
    };
  };
  for (int row = rows.begin; row < rows.end; ++row) {
    MarkRow(map + row * kMvRowElements, bwd.Around(row, evidence(kBackward)), fwd.Around(row, evidence(kForward)),
            info.cols, t, config, info.row<blk_info_t>(row));
  }
}

}  // namespace

void find_divergence_areas(const MvArrDesc_s* mv, const MvArrDesc_s* info, uint32_t width, uint32_t height,
                           uint8_t* map, uint32_t dir, uint32_t t, const black_border_coords_t* box,
                           const OcclusionConfig* occlusion) {
  const OcclusionConfig config = InRange(*occlusion);
  const Region region = BlocksOf(config.OCCLU_EN_BORDER_OCCL != 0 ? *box : WholeFrameBox(width, height), *mv);
  const int16_t weight = t == 0 ? kPhaseNext : WeightOf(t, dir);  // phase 0 stands for the pair as a whole
  for (int row = region.top; row <= region.bottom; ++row) {
    FindDivergenceInRow(*mv, *info, row, region, weight, dir, config, map + row * kMvRowElements);
  }
}

void CoverUncoverMap(const MvArrDesc_s* mv_bwd, const MvArrDesc_s* mv_fwd, uint32_t width, uint32_t height,
                     MvArrDesc_s* info, uint32_t t, const black_border_coords_t* box,
                     const OcclusionConfig* occlusion) {
  assert(info->rows <= MAX_MV_ROWS);
  uint8_t map[MAX_MV_ROWS * kMvRowElements];
  std::fill_n(map, info->rows * kMvRowElements, 0);
  find_divergence_areas(mv_bwd, info, width, height, map, kBackward, t, box, occlusion);
  find_divergence_areas(mv_fwd, info, width, height, map, kForward, t, box, occlusion);
  Consolidate(map, *info, t, InRange(*occlusion), AllRows(*info));
}

void SEBU_Divergence_Merge(uint8_t* dst, const uint8_t* src, int32_t cols, int32_t rows) {
  for (int row = 0; row < rows; ++row) {
    for (int col = 0; col < cols; ++col) dst[row * kMvRowElements + col] |= src[row * kMvRowElements + col];
  }
}

void SEBU_CoverUncoverMap_border_nodiv_vtcm(const uint8_t* map, MvArrDesc_s* info, uint32_t t,
                                            const OcclusionConfig* occlusion, int32_t quota, int32_t no_threads) {
  if (const auto band = QuotaBand(__func__, info->rows, quota, no_threads)) {
    Consolidate(map, *info, t, InRange(*occlusion), *band);
  }
}
