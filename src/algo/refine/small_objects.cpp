// A small object that moves unlike its surroundings gets their vector, which then matches its block badly although
// both windows have little texture that could explain it. Such blocks are marked for the fallback.
#include <algorithm>

#include "algo/kernels/word_fields.h"
#include "algo/refine/refine.h"
#include "mc/mv_lanes.h"

using namespace zod::algo;

namespace {

// found[col] gets all bits set or none. Blocks with the large-SAD bit are not judged.
SEBU_CLONES void FindSmallObjects(const sad_comps_t* stats, const sad_comps_t* match, const blk_info_t* info, int cols,
                                  const RefineConfig& config, uint32_t dir, uint16_t* __restrict found) {
  const blk_info_t large_sad_bit = BitsOf(dir).large_sad;
  const uint16_t min_sad = config.MIN_PIX_SAD_THR;
  const uint16_t texture_scale = config.SMJ_SCALE_FACTOR;
  const bool any_texture_will_do = config.EN_SML_MARK == 0;
  // All bits set for backward and none for forward, so that the loop can pick c1 or c0 of the
  // match record without a branch, as StoreRow laid them out.
  const uint16_t backward = mc::MaskIf(dir == kBackward);
  for (int col = 0; col < cols; ++col) {
    const uint16_t sad = stats[col].c2;
    const uint16_t texture = stats[col].c3;
    const uint16_t match_texture = WithBits(match[col].c0, backward, match[col].c1);
    // The SAD must reach the threshold and also the smaller texture times the scale. With a
    // threshold of 100, a scale of 4 and a SAD of 400, textures 90 and 120 pass, as 360 <= 400,
    // but 110 and 120 do not, as 440 is more. The product is taken in 32 bits because it can
    // exceed 16.
    const bool bad_match = (sad >= min_sad) & (uint32_t{std::min(texture, match_texture)} * texture_scale <= sad);
    // With EN_SML_MARK set, the block needs more than half the texture of its match: against 120,
    // a texture of 90 passes and 60 does not.
    const bool stands_out = any_texture_will_do | (texture > match_texture / 2);
    found[col] = mc::MaskIf(bad_match & stands_out & ((info[col] & large_sad_bit) == 0));
  }
}

// The first row and column get no mark from a neighbour.
void MarkNeighbours(const MvArrDesc_s& info, int row, int col, blk_info_t mark) {
  // The neighbours are bounded by the field and not by the caller's band, so a mark can land one
  // row outside that band.
  if (row >= 2) info.at<blk_info_t>(row - 1, col) |= mark;
  if (col >= 2) info.at<blk_info_t>(row, col - 1) |= mark;
  if (row + 1 < info.rows) info.at<blk_info_t>(row + 1, col) |= mark;
  if (col + 1 < info.cols) info.at<blk_info_t>(row, col + 1) |= mark;
}

void MarkSmallObjects(const MvArrDesc_s& stats, const MvArrDesc_s& match, const RefineConfig& config,
                      const MvArrDesc_s& info, uint32_t dir, mc::RowRange rows) {
  const blk_info_t mark = BitsOf(dir).small_object;
  // Holds one row of findings, so info.cols must not exceed kMvRowElements.
  uint16_t found[kMvRowElements] = {};
  for (int row = rows.begin; row < rows.end; ++row) {
    FindSmallObjects(stats.row<sad_comps_t>(row), match.row<sad_comps_t>(row), info.row<blk_info_t>(row), info.cols,
                     config, dir, found);
    ForEachUnusual(found, info.cols, 1, 0, [&](int col) {
      info.at<blk_info_t>(row, col) |= mark;
      if (config.EN_SML_MARK != 0) MarkNeighbours(info, row, col, mark);
    });
  }
}

}  // namespace

void SmallObjectHandling(const MvArrDesc_s* stats_prev_x1, const MvArrDesc_s* stats_next_x1,
                         const MvArrDesc_s* sad_comps_match, const McConfig* mc_config, MvArrDesc_s* info_field) {
  // The copied descriptor takes its data pointer from info_field, so marks made through it land in
  // the caller's info field.
  MvArrDesc_s info = *stats_prev_x1;  // for its grid
  info.data = info_field->data;
  if (mc_config->fallback.FBK_SMALL_OBJ_FB_EN != 0) {
    MarkSmallObjects(*stats_next_x1, *sad_comps_match, mc_config->ref8, info, kBackward, AllRows(info));
    MarkSmallObjects(*stats_prev_x1, *sad_comps_match, mc_config->ref8, info, kForward, AllRows(info));
  }
  // Clearing comes last because FindSmallObjects skips blocks by these bits. It happens even with
  // the fallback off, so the bits do not outlive this step.
  ClearBits(info, kInfoBwdLargeSad | kInfoFwdLargeSad, AllRows(info), 0, info.cols);
}

void SEBU_SmallObjectHandling(const MvArrDesc_s* sad_comps_dir, const MvArrDesc_s* sad_comps_match,
                              const McConfig* mc_config, MvArrDesc_s* info_field, uint32_t dir, uint32_t part) {
  mc::RowRange rows = AllRows(*info_field);
  // Part 1 is the upper half and part 2 the lower; other values take all rows. Of 135 rows, part 1
  // gets 0 to 66 and part 2 gets 67 to 134.
  if (part == 1) rows.end = info_field->rows / 2;
  if (part == 2) rows.begin = info_field->rows / 2;
  MarkSmallObjects(*sad_comps_dir, *sad_comps_match, mc_config->ref8, *info_field, dir, rows);
  // Only this direction's bit goes, and only in these rows, since the other direction and the
  // other part may still need theirs.
  ClearBits(*info_field, BitsOf(dir).large_sad, rows, 0, info_field->cols);
}
