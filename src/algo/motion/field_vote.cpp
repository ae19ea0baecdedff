/*
 * Lets the blocks of a picture vote on which of three vector fields describes its motion best. The
 * _mt function counts votes over a band of block rows, and the _merge function ranks the fields by
 * those counts, returns the first two and sets a confidence flag. When the picture is split into
 * bands, each band needs its own counters, and their sums must be ready before the merge.
 * find_dominant_global_motion does both steps for the whole picture in one call.
 */
#include "algo/motion/field_vote.h"

#include <algorithm>

#include "algo/kernels/band.h"
#include "algo/kernels/block_metrics.h"
#include "algo/motion/me_fields.h"

namespace zod::algo {
namespace {

constexpr int kPixels = kMeBlock * kMeBlock;

// Twice the largest SAD of a block against itself moved by a pixel, scaled to 64 pixels; at least 1024.
int TextureOf(const uint8_t* block, int stride) {
  // Compares only the pixels that stay inside the block after the move, then scales to a full
  // block: a sum of 490 over 7x7 pixels becomes 640. The four moves go right, down and along both
  // diagonals, so an edge in any of these directions shows up.
  const auto moved = [&](int first, int second, int rows, int cols) {
    return static_cast<int>(calc_mean_removed_sad_ex(block + first, block + second, stride, rows, cols)) * kPixels /
           (rows * cols);
  };
  return 2 *
         std::max({512, moved(0, 1, 8, 7), moved(0, stride, 7, 8), moved(0, stride + 1, 7, 7), moved(1, stride, 7, 7)});
}

// Blocks near the lower right corner always count once.
int VoteWeight(LumaPlane picture, int x, int y, const me_ctrl_t& ctrl) {
  // The block's middle must lie within a quarter of the size from the end. With 480 columns, x + 4
  // must be at least 360, so the first such block starts at 360.
  const auto is_near_end = [](int start, int size) { return std::abs(start + kMeBlock / 2 - (size & ~1)) <= size / 4; };
  const bool in_corner = is_near_end(y, picture.rows) && is_near_end(x, picture.cols);
  return !in_corner && ctrl.me_dominant_border_weight_en == 1 ? 2 : 1;
}

}  // namespace
}  // namespace zod::algo

using namespace zod::algo;

int SEBU_find_dominant_global_motion_ver2_mt(const FrameBuf* source, const FrameBuf* target, const FrameBufDim* dim,
                                             const Mv16ArrDesc_s* a, const Mv16ArrDesc_s* b, const Mv16ArrDesc_s* c,
                                             int, int, int, int, int, int, const me_ctrl_t* ctrl, int* votes_a,
                                             int* votes_b, int* votes_c, int* total, int quota, int no_threads) {
  // The outermost rows and columns of blocks do not vote, so 10 rows leave 8 to share out, and
  // band row 0 is block row 1. The grid is that of `a`; `b` and `c` are read at the same places
  // and must be as large.
  const auto band = QuotaBand(__func__, a->rows - 2, quota, no_threads);
  if (!band) return ZOX_FAILED;
  const LumaPlane from = LumaView(*source, *dim), to = LumaView(*target, *dim);
  const int stride = static_cast<int>(dim->stride);
  *votes_a = *votes_b = *votes_c = *total = 0;
  for (int row = band->begin + 1; row <= band->end; ++row) {
    for (int col = 1; col < a->cols - 1; ++col) {
      *total += 2;
      const int x = col * kMeBlock, y = row * kMeBlock;
      // This and the texture test come after the total is raised, so blocks that cannot vote still
      // lower the share of votes that the merge looks at.
      if (!from.Contains(y + kMeBlock - 1, x + kMeBlock - 1)) continue;
      const int texture = TextureOf(&from.At(y, x), stride);
      // A flat block matches almost anywhere and would vote for any field. With a threshold of 20
      // the texture must exceed 1280, which means a one-pixel move must cost more than 640.
      if (texture <= ctrl->me_dominant_texture_thr * kPixels) continue;
      for (const auto& [field, votes] : {std::pair(a, votes_a), std::pair(b, votes_b), std::pair(c, votes_c)}) {
        const mv16_t_ v = field->at<mv16_t_>(row, col);
        if (!IsSearchable(to, x + v.x, y + v.y)) continue;
        const int sad = calc_mean_removed_sad(&from.At(y, x), &to.At(y + v.y, x + v.x), stride, kMeBlock);
        // With a ratio of 4 and a texture of 1280 the SAD must be below 640, the cost of a
        // one-pixel move. Each field is tested on its own, so one block can vote for several.
        if (sad < ctrl->me_dominant_sad_ratio * texture / 8) *votes += VoteWeight(from, x, y, *ctrl);
      }
    }
  }
  return ZOX_OK;
}

// The flag is set when the highest count reaches me_dominant_confidence_thr / 256 of the total:
// with 128 and a total of 2000 it takes 1000 votes. Each field's height and width move along with
// it through the swaps.
void SEBU_find_dominant_global_motion_ver2_merge(const FrameBufDim*, Mv16ArrDesc_s* a, Mv16ArrDesc_s* b,
                                                 Mv16ArrDesc_s* c, int a_ht, int a_wid, int b_ht, int b_wid, int c_ht,
                                                 int c_wid, Mv16ArrDesc_s** dominant1, Mv16ArrDesc_s** dominant2,
                                                 int* ht1, int* wid1, int* ht2, int* wid2, int total, int votes_a,
                                                 int votes_b, int votes_c, const me_ctrl_t* ctrl, int* flag) {
  struct Entrant {
    Mv16ArrDesc_s* field;
    int height, width, votes;
  } entrants[] = {{a, a_ht, a_wid, votes_a}, {b, b_ht, b_wid, votes_b}, {c, c_ht, c_wid, votes_c}};
  // Of equal ones the earlier stays ahead.
  const auto order = [&](int i) {
    if (entrants[i].votes < entrants[i + 1].votes) std::swap(entrants[i], entrants[i + 1]);
  };
  // Puts the better of `b` and `c` second. Without reordering, `a` stays first whatever its votes,
  // and the last step changes nothing. With it the three steps sort fully: votes of 1, 3 and 9
  // become 1, 9, 3, then 9, 1, 3, then 9, 3, 1.
  order(1);
  if (ctrl->me_dominant_reorder_en) order(0);
  order(1);

  *dominant1 = entrants[0].field;
  *ht1 = entrants[0].height;
  *wid1 = entrants[0].width;
  *dominant2 = entrants[1].field;
  *ht2 = entrants[1].height;
  *wid2 = entrants[1].width;
  *flag = 256 * std::max({votes_a, votes_b, votes_c}) >= ctrl->me_dominant_confidence_thr * total;
}

void find_dominant_global_motion(const FrameBuf* source, const FrameBuf* target, const FrameBufDim* dim,
                                 Mv16ArrDesc_s* a, Mv16ArrDesc_s* b, Mv16ArrDesc_s* c, int a_ht, int a_wid, int b_ht,
                                 int b_wid, int c_ht, int c_wid, Mv16ArrDesc_s** dominant1, Mv16ArrDesc_s** dominant2,
                                 int* ht1, int* wid1, int* ht2, int* wid2, const me_ctrl_t* ctrl, int* flag) {
  // Left unset because the count below fills them as soon as it accepts the quota, and share 0 of
  // 1 is valid.
  int votes_a, votes_b, votes_c, total;
  SEBU_find_dominant_global_motion_ver2_mt(source, target, dim, a, b, c, a_ht, a_wid, b_ht, b_wid, c_ht, c_wid, ctrl,
                                           &votes_a, &votes_b, &votes_c, &total, 0, 1);
  SEBU_find_dominant_global_motion_ver2_merge(dim, a, b, c, a_ht, a_wid, b_ht, b_wid, c_ht, c_wid, dominant1, dominant2,
                                              ht1, wid1, ht2, wid2, total, votes_a, votes_b, votes_c, ctrl, flag);
}

// Forwards to the plain version; the two byte pointers and the number after them have no effect.
void SEBU_find_dominant_global_motion_ver2(const FrameBuf* source, const FrameBuf* target, const FrameBufDim* dim,
                                           const uint8_t*, const uint8_t*, int, Mv16ArrDesc_s* a, Mv16ArrDesc_s* b,
                                           Mv16ArrDesc_s* c, int a_ht, int a_wid, int b_ht, int b_wid, int c_ht,
                                           int c_wid, Mv16ArrDesc_s** dominant1, Mv16ArrDesc_s** dominant2, int* ht1,
                                           int* wid1, int* ht2, int* wid2, const me_ctrl_t* ctrl, int* flag) {
  find_dominant_global_motion(source, target, dim, a, b, c, a_ht, a_wid, b_ht, b_wid, c_ht, c_wid, dominant1, dominant2,
                              ht1, wid1, ht2, wid2, ctrl, flag);
}
