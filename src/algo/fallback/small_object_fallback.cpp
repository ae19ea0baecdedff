// A small object that the two fields mark side by side would be torn apart by its vectors. It falls back, most of all
// midway between the frames.
#include <algorithm>
#include <cstdlib>

#include "algo/core/blk_info.h"
#include "algo/fallback/cores.h"
#include "algo/fallback/fallback.h"
#include "algo/kernels/word_fields.h"

namespace zod::algo {
namespace {

// The cover weight of a block without occlusions.
int PlainWeight(const BlendConfig& config, int32_t t) {
  // The clamp keeps both table indices from going negative. Adding 4 before the division by 32
  // moves the steps: a `t` of 27 still reads entry 0, 28 reads entry 1.
  t = std::clamp(t, 0, kPhaseNext);
  return config.blend_norm_table[(t + 4) / 32][(kPhaseNext - t + 4) / 32];
}

// Tests the square of 2 * reach + 1 blocks on a side, centre included. It checks no bounds, so the
// caller must keep `reach` blocks between the centre and each edge.
template <class Element, class Test>
bool AnyAround(const MvArrDesc_s& field, int row, int col, int reach, Test test) {
  for (int r = row - reach; r <= row + reach; ++r) {
    if (std::any_of(&field.at<Element>(r, col - reach), &field.at<Element>(r, col + reach) + 1, test)) return true;
  }
  return false;
}

// The block needs the mark of `direction`, a mark of the opposite one within one block, and plain
// blending all around. A block that fails keeps its entry in the map.
void MapSmallObject(const MvArrDesc_s& info, const MvArrDesc_s& blend_map, const MvArrDesc_s& fb_map, int row, int col,
                    uint32_t direction, int weight) {
  const auto marked_opposite = [&](blk_info_t word) { return word & BitsOf(Opposite(direction)).small_object; };
  // Any pair other than the plain weights for this phase means that an occlusion was found there.
  const auto occluded = [&](BlendPair pair) { return pair.cover != weight || pair.uncover != kFullWeight - weight; };
  if ((info.at<blk_info_t>(row, col) & BitsOf(direction).small_object) &&
      AnyAround<blk_info_t>(info, row, col, 1, marked_opposite) &&
      !AnyAround<BlendPair>(blend_map, row, col, kSmallObjectReach, occluded)) {
    // The factor is half of the full one at a weight of 0 or kFullWeight and peaks where the two
    // weights are equal.
    fb_map.at<FallbackEntry>(row, col).factor = kFullFallback / 2 + std::min(weight, kFullWeight - weight);
  }
}

}  // namespace

bool SmallObjectsAreRare(const MvArrDesc_s& grid, const FallbackConfig& config, uint32_t backward, uint32_t forward) {
  const float few = config.FBK_SML_OBJ_ACCEPT_THR * grid.rows * grid.cols;
  const bool rare =
      few > static_cast<float>(backward) || few > static_cast<float>(int64_t{forward} * grid.rows * grid.cols);
  // Widened before subtracting, as 3 - 5 in unsigned arithmetic would wrap to a huge number
  // instead of giving 2.
  return rare && std::abs(int64_t{backward} - forward) < config.FBK_SML_OBJ_ACCEPT_RANGE_THR;
}

void MapSmallObjects(const MvArrDesc_s& info, const MvArrDesc_s& blend_map, const MvArrDesc_s& fb_map, BlockArea area,
                     const BlendConfig& config, int32_t t) {
  // The phase is the same for the whole frame, so one lookup serves all blocks.
  const int weight = PlainWeight(config, t);
  for (int row = area.rows.begin; row < area.rows.end; ++row) {
    ForEachUnusual(info.row<blk_info_t>(row), area.right, kInfoBwdSmallObject | kInfoFwdSmallObject, 0, [&](int col) {
      // The scan of a row is bounded only on the right, so columns left of the area are dropped
      // here. Without this the windows could reach past the left edge.
      if (col < area.left) return;
      // Both directions would write the same factor, so their order does not matter.
      for (const uint32_t direction : {kBackward, kForward}) {
        MapSmallObject(info, blend_map, fb_map, row, col, direction, weight);
      }
    });
  }
}

}  // namespace zod::algo

using namespace zod::algo;

// The marks are counted over the active area, but only blocks at least kSmallObjectReach inside it
// are mapped, so that their windows fit. If the marks are not rare, the map stays as it was.
void ComputeSmallObjFB(const black_border_coords_t* box, const MvArrDesc_s* blend_map, const MvArrDesc_s* info,
                       const McConfig* config, int32_t t, const MvArrDesc_s*, const MvArrDesc_s*, MvArrDesc_s* fb_map) {
  const BlockArea active = ActiveArea(*box, *info);
  if (SmallObjectsAreRare(*info, config->fallback, CountMarked(*info, kInfoBwdSmallObject, active),
                          CountMarked(*info, kInfoFwdSmallObject, active))) {
    MapSmallObjects(*info, *blend_map, *fb_map, ActiveArea(*box, *info, kSmallObjectReach), config->blend, t);
  }
}

// The same rule for a single block. It does not test whether small objects are rare; that is left
// to the caller.
void SmallObjFbBlock(const MvArrDesc_s* info, const MvArrDesc_s* blend_map, int32_t row, int32_t col, int32_t direction,
                     int32_t t, const BlendConfig* config, MvArrDesc_s* fb_map) {
  // Blocks too close to an edge for the full window are left alone.
  if (std::min(row, col) < kSmallObjectReach || row >= info->rows - kSmallObjectReach ||
      col >= info->cols - kSmallObjectReach) {
    return;
  }
  MapSmallObject(*info, *blend_map, *fb_map, row, col, direction, PlainWeight(*config, t));
}
