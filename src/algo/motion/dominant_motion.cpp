/*
 * Finds the one translation that best aligns two small pictures and decides whether it takes over
 * a whole vector field. Find_Translational_Motion_Candidates fills the list, CandidateSads and
 * FieldSad measure the list and the field, and the _BW function compares the results and may
 * overwrite the field. They must run in that order, because the field's SAD has to be taken while
 * its own vectors are still there. The _FW functions then negate the resulting field for the
 * opposite direction. The caller's x and y carry the choice from one pair to the next.
 */
#include "algo/motion/dominant_motion.h"

#include <algorithm>
#include <cassert>

#include "algo/kernels/band.h"
#include "algo/kernels/vtcm_checks.h"
#include "zox/memory/align.h"

namespace zod::algo {
namespace {

// Around the inner area. Candidates stay below these, so that they never read outside the picture.
constexpr int kMarginX = 32;
// The rows compared are 16 to height - 17, so a candidate with y = -15 reads from row 1 on and one
// with y = 15 reads down to row height - 2.
constexpr int kMarginY = 16;

// Held at 0, so that a picture of 32 rows or fewer has an empty inner area and not a negative
// count.
int InnerRows(int height) { return std::max(height - 2 * kMarginY, 0); }
int InnerCols(int width) { return std::max(width - 2 * kMarginX, 0); }
// The clip must fit a byte, since the differences are compared as bytes. A clip of 0 makes every
// SAD 0.
uint8_t ClipOf(const me_ctrl_t& ctrl) { return static_cast<uint8_t>(std::clamp(ctrl.me_xcorr_diff_clip, 0, 255)); }

// ---- The candidates ----

// Passes over what the fixed candidates cover, and what is too long. Returns false when the list is full.
bool Offer(int x, int y, mv16_t_* list, int& count) {
  if (std::abs(x / 2) + std::abs(y) <= 4) return true;
  if (count >= kMaxTranslations) {
    ZOX_LOG(ZOX_LOG_ERROR, "Error: MV candidates exceed %d \n", kMaxTranslations);
    return false;
  }
  // A vector that is too long is dropped without an error. Duplicates may enter, as CandidateSads
  // measures equal ones once.
  if (std::abs(x) < kMarginX && std::abs(y) < kMarginY) list[count++] = Mv16(x, y);
  return true;
}

// About 4 rows of 8.
bool OfferSamples(const Mv16ArrDesc_s& vectors, mv16_t_* list, int& count) {
  // The loop body needs at least 5 rows, so rows / 4 is never 0 there. With 5 to 7 columns cols /
  // 8 would be 0 and the inner loop would not advance, hence its max. For example, 34 rows give
  // rows 2, 10, 18 and 26, and 60 columns give columns 2, 9 and so on up to 51.
  for (int row = 2; row < vectors.rows - 2; row += vectors.rows / 4) {
    for (int col = 2; col < vectors.cols - 2; col += std::max(vectors.cols / 8, 1)) {
      const mv16_t_ v = vectors.at<mv16_t_>(row, col);
      // Scales the vector to the reduced pictures, rounding to the nearest with halves going up: 5
      // becomes 1, 6 becomes 2 and -6 becomes -1.
      if (!Offer((v.x + 2) >> 2, (v.y + 2) >> 2, list, count)) return false;
    }
  }
  return true;
}

// Adds up to 25 candidates. With the 57 fixed ones and 32 samples that makes 114, within the limit
// of 121, but a narrow grid can give more samples and fill the list.
bool OfferAround(int x, int y, mv16_t_* list, int& count) {
  for (int dx = -2; dx <= 2; ++dx) {
    for (int dy = -2; dy <= 2; ++dy) {
      if (!Offer(x + dx, y + dy, list, count)) return false;
    }
  }
  return true;
}

// ---- Their SADs ----

SEBU_INLINE uint8_t ClippedDifference(uint8_t a, uint8_t b, uint8_t clip) {
  // The larger minus the smaller is the absolute difference, and it never leaves the range of an
  // unsigned byte.
  const uint8_t difference = (a > b ? a : b) - (a < b ? a : b);
  return difference < clip ? difference : clip;
}

// Over so few rows that a column's sum fits a byte, and at least kChunk columns.
template <int kChunk>
SEBU_INLINE uint32_t StripSad(const uint8_t* a, const uint8_t* b, ptrdiff_t stride, int rows, int cols, uint8_t clip) {
  uint32_t totals[kChunk] = {};
  for (int next = 0; next < cols; next += kChunk) {
    const int first = std::min(next, cols - kChunk);
    // One byte per column is enough only while rows * clip is at most 255; beyond that the sums
    // would wrap silently. They are widened to 32 bits after each strip's chunk.
    uint8_t sums[kChunk] = {};
    for (ptrdiff_t y = 0, at = first; y < rows; ++y, at += stride) {
      for (int x = 0; x < kChunk; ++x) sums[x] += ClippedDifference(a[at + x], b[at + x], clip);
    }
    // With 100 columns and chunks of 64, the second chunk starts at 36 instead of 64, so its first
    // 28 columns were already added and are masked to 0. In a chunk that does not overlap, counted
    // is 0 and all columns stay.
    const uint8_t counted = static_cast<uint8_t>(next - first);  // the last chunk overlaps the one before
    for (uint8_t x = 0; x < kChunk; ++x) totals[x] += static_cast<uint8_t>(sums[x] & (x < counted ? 0 : 0xFF));
  }
  uint32_t total = 0;
  for (const uint32_t column : totals) total += column;
  return total;
}

SEBU_CLONES uint32_t ClippedSad(const uint8_t* a, const uint8_t* b, ptrdiff_t stride, int rows, int cols,
                                uint8_t clip) {
  // Chunks of 64 would start before the first column if there were fewer than 64, so narrow areas
  // go column by column.
  return cols >= 64 ? StripSad<64>(a, b, stride, rows, cols, clip) : StripSad<1>(a, b, stride, rows, cols, clip);
}

int ClippedSad8x8(const uint8_t* a, const uint8_t* b, ptrdiff_t stride, uint8_t clip) {
  sebu::Block8x8 own = sebu::Load8x8(a, stride), other = sebu::Load8x8(b, stride);
  for (int i = 0; i < 4; ++i) {
    const __m128i p = own.row_pairs[i], q = other.row_pairs[i];
    // Each register holds two rows. The saturating subtraction is exact because the maximum is
    // never below the minimum, and the SAD against an empty block then just adds up the clipped
    // differences.
    own.row_pairs[i] = _mm_min_epu8(_mm_subs_epu8(_mm_max_epu8(p, q), _mm_min_epu8(p, q)), _mm_set1_epi8(clip));
  }
  return sebu::Sad8x8(own, {});
}

// Only tests the work area and reports under the calling kernel's name; the measuring itself does
// not use that memory.
bool RequireWorkArea(const char* kernel, const void* vtcm, uint32_t size) {
  if (IsWorkArea(vtcm, size, kDominantWorkArea)) return true;
  return ZOX_FAIL_AS(kernel, false, "%s Error: Min 1KB VTCM needed!Aborting...\n");
}

}  // namespace

void CandidateSads(LumaPlane source, LumaPlane target, const mv16_t_* candidates, int count, const me_ctrl_t& ctrl,
                   uint32_t* sads, int quota, int no_threads) {
  assert(count <= kMaxTranslations);
  // A pan is sampled many times: only the first of equal candidates is measured.
  ptrdiff_t first_equal[kMaxTranslations];
  for (int i = 0; i < count; ++i) {
    // The search stops before i, so a candidate without an earlier twin gets its own index.
    first_equal[i] = std::find(candidates, candidates + i, candidates[i]) - candidates;
    sads[i] = 0;
  }
  const int cols = InnerCols(source.cols);
  if (cols == 0) return;

  // Strip by strip, so that all candidates find the pixels in the nearest cache.
  const uint8_t clip = ClipOf(ctrl);
  // Keeps a column's sum within a byte: a clip of 20 gives strips of 12 rows and sums up to 240. A
  // clip of 0 is treated as 1 to avoid dividing by zero.
  const int strip_rows = UINT8_MAX / std::max<int>(clip, 1);
  // The band is used without a test, so a quota from outside must be checked before the call, as
  // SEBU_find_global_motion_sad does for FieldSad.
  const mc::RowRange band = *QuotaBand(__func__, InnerRows(source.rows), quota, no_threads);
  for (int row = band.begin; row < band.end; row += strip_rows) {
    const int y = kMarginY + row, rows = std::min(strip_rows, band.end - row);
    for (int i = 0; i < count; ++i) {
      if (first_equal[i] != i) continue;
      const uint8_t* moved = &target.At(y + candidates[i].y, kMarginX + candidates[i].x);
      sads[i] += ClippedSad(&source.At(y, kMarginX), moved, source.stride, rows, cols, clip);
    }
  }
  // A twin's index is never above i and its SAD is complete by now, so one pass fills in the
  // duplicates.
  for (int i = 0; i < count; ++i) sads[i] = sads[first_equal[i]];
}

// A block whose vector leaves the picture adds nothing.
uint32_t FieldSad(LumaPlane source, LumaPlane target, const Mv16ArrDesc_s& field, const me_ctrl_t& ctrl, int quota,
                  int no_threads) {
  const uint8_t clip = ClipOf(ctrl);
  // Bands count rows of blocks here, not pixels. The last block may reach up to 7 rows past the
  // inner area, which the margin of 16 absorbs: with 100 rows there are 9 block rows, ending at
  // row 87 and not 83.
  const mc::RowRange band = *QuotaBand(__func__, zox::DivUp(InnerRows(source.rows), kMeBlock), quota, no_threads);
  uint32_t sad = 0;
  for (int y = kMarginY + band.begin * kMeBlock; y < kMarginY + band.end * kMeBlock; y += kMeBlock) {
    for (int x = kMarginX; x < source.cols - kMarginX; x += kMeBlock) {
      const mv16_t_ v = field.at<mv16_t_>(y / kMeBlock, x / kMeBlock);
      if (!IsSearchable(target, x + v.x, y + v.y)) continue;
      sad += ClippedSad8x8(&source.At(y, x), &target.At(y + v.y, x + v.x), source.stride, clip);
    }
  }
  return sad;
}

}  // namespace zod::algo

using namespace zod::algo;

int Find_Translational_Motion_Candidates(const Mv16ArrDesc_s* codec_mv, mv16_t_ cand[kMaxTranslations], int* count,
                                         const me_ctrl_t* ctrl, int x0, int y0) {
  *count = 0;
  // The reach shrinks by 2 for each row away from 0: 7 at y = 0, 5, 3, and 1 at y = 3. That makes
  // 15 + 2 * (11 + 7 + 3) = 57 candidates, which leaves room for 64 more.
  for (int y = -3; y <= 3; ++y) {
    const int reach = 7 - 2 * std::abs(y);
    for (int x = -reach; x <= reach; ++x) cand[(*count)++] = Mv16(x, y);
  }
  ZOX_LOG(ZOX_LOG_LOW, "Initial  cand_count=%d \n", *count);
  if (!ctrl->me_full_search_en && !OfferSamples(*codec_mv, cand, *count)) return ZOX_FAILED;
  if (ctrl->me_xcorr_neighbourhood_en && !OfferAround(x0, y0, cand, *count)) return ZOX_FAILED;
  ZOX_LOG(ZOX_LOG_LOW, "Total  cand_count=%d \n", *count);
  return ZOX_OK;
}

void find_dominant_global_motion_cross_correlation(const FrameBuf* source, const FrameBuf* target,
                                                   const FrameBufDim* dim, Mv16ArrDesc_s* field,
                                                   Mv16ArrDesc_s** dominant1, const mv16_t_* cand, int count,
                                                   const me_ctrl_t* ctrl, int* flag, int* x, int* y) {
  const LumaPlane from = LumaView(*source, *dim), to = LumaView(*target, *dim);
  uint32_t sads[kMaxTranslations];
  CandidateSads(from, to, cand, count, *ctrl, sads);
  // The field's SAD is an argument, so it is computed before the call can overwrite the field.
  SEBU_find_dominant_global_motion_cross_correlation_BW(dim, field, dominant1, cand, sads, count, ctrl, x, y,
                                                        FieldSad(from, to, *field, *ctrl));
  *flag = 1;
}

int SEBU_find_dominant_global_motion_cross_correlation(const FrameBuf* source, const FrameBuf* target,
                                                       const FrameBufDim* dim, Mv16ArrDesc_s* field,
                                                       Mv16ArrDesc_s** dominant1, const mv16_t_* cand, int count,
                                                       const me_ctrl_t* ctrl, int* flag, int* x, int* y, void* vtcm,
                                                       uint32_t vtcm_size) {
  if (!RequireWorkArea(__func__, vtcm, vtcm_size)) return ZOX_FAILED;
  find_dominant_global_motion_cross_correlation(source, target, dim, field, dominant1, cand, count, ctrl, flag, x, y);
  return ZOX_OK;
}

int SEBU_find_global_motion_sad(const FrameBuf* source, const FrameBuf* target, const FrameBufDim* dim,
                                const Mv16ArrDesc_s* field, Mv16ArrDesc_s**, const me_ctrl_t* ctrl, int* flag,
                                uint32_t* field_sad, void* vtcm, uint32_t vtcm_size, int quota, int no_threads) {
  // Asking for a band of 0 rows only validates the quota. On failure the outputs stay untouched.
  if (!RequireWorkArea(__func__, vtcm, vtcm_size) || !QuotaBand(__func__, 0, quota, no_threads)) return ZOX_FAILED;
  *field_sad = FieldSad(LumaView(*source, *dim), LumaView(*target, *dim), *field, *ctrl, quota, no_threads);
  *flag = 1;
  return ZOX_OK;
}

int SEBU_find_dominant_candidate_sad(const FrameBuf* source, const FrameBuf* target, const FrameBufDim* dim,
                                     const mv16_t_* cand, int count, int candidate_id, const me_ctrl_t* ctrl,
                                     uint32_t* sad) {
  if (candidate_id < 0 || candidate_id >= count) {
    return ZOX_FAIL(ZOX_FAILED, "%s Error: candidate_id too large!Aborting...\n");
  }
  // Passes a list of one, so `sad` must point at this candidate's own result and not at the start
  // of an array. Calls for different candidates share no output and can run side by side.
  CandidateSads(LumaView(*source, *dim), LumaView(*target, *dim), &cand[candidate_id], 1, *ctrl, sad);
  return ZOX_OK;
}

void SEBU_find_dominant_global_motion_cross_correlation_BW(const FrameBufDim* dim, Mv16ArrDesc_s* field,
                                                           Mv16ArrDesc_s** dominant1, const mv16_t_* cand,
                                                           const uint32_t* cand_sad, int count, const me_ctrl_t* ctrl,
                                                           int* x, int* y, uint32_t field_sad) {
  const int64_t height = dim->height, width = dim->width;
  // The penalty is in 64ths of a grey level per inner pixel: for 480x270 and a setting of 16 it is
  // 416 * 238 * 16 / 64 = 24752.
  const int64_t far_penalty = (height - 2 * kMarginY) * (width - 2 * kMarginX) * ctrl->me_xcorr_far_penalty >> 6;
  // No SAD over the picture can exceed this start value. Without candidates the field is therefore
  // kept, and x and y become 0.
  int64_t best_cost = width * height * UINT8_MAX, best_sad = best_cost;
  mv16_t_ best = {};
  for (int i = 0; i < count; ++i) {
    // Distance is the larger of the two components, measured from the last pair's translation. `x`
    // and `y` must keep their old values until the loop ends.
    const bool far = std::max(std::abs(cand[i].x - *x), std::abs(cand[i].y - *y)) > ctrl->me_xcorr_near_dist;
    const int64_t cost = cand_sad[i] + (far ? far_penalty : 0);
    // On equal cost the earlier candidate stays, so the order of the list matters.
    if (cost >= best_cost) continue;
    best_cost = cost;
    // Kept without the penalty, which only ranks candidates against each other; the field is
    // compared with the plain SAD.
    best_sad = cand_sad[i];
    best = cand[i];
  }
  *x = best.x;
  *y = best.y;
  *dominant1 = field;
  // On a tie the field keeps its own vectors. `x` and `y` already hold the best candidate in
  // either case, so the next pair starts from it even when the field was not replaced.
  if (field_sad <= best_sad) return;
  for (int row = 0; row < field->rows; ++row) std::fill_n(field->row<mv16_t_>(row), field->cols, best);
}

// Each vector is read before its place is written, which is what allows both to be one field. The
// size comes from `bw`, so `fw` needs at least as many rows and columns.
void FillupGlobalDominant(const Mv16ArrDesc_s* bw, const Mv16ArrDesc_s* fw) {
  const int cols = bw->cols;
  for (int row = 0; row < bw->rows; ++row) {
    const mv16_t_* from = bw->row<mv16_t_>(row);
    std::transform(from, from + cols, fw->row<mv16_t_>(row), [](mv16_t_ v) { return Mv16(-v.x, -v.y); });
  }
}

void find_dominant_global_motion_cross_correlation_FW(const FrameBufDim*, const Mv16ArrDesc_s* bw,
                                                      const Mv16ArrDesc_s* fw) {
  FillupGlobalDominant(bw, fw);
}

void SEBU_find_dominant_global_motion_cross_correlation_FW(const FrameBufDim*, const Mv16ArrDesc_s* bw,
                                                           Mv16ArrDesc_s* fw, Mv16ArrDesc_s** dominant_fw, int flag,
                                                           int* flag_fw) {
  FillupGlobalDominant(bw, fw);
  *dominant_fw = fw;
  *flag_fw = flag;
}
