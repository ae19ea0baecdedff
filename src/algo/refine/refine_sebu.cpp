// The vector forms that check their arguments before they run the cores, and the merges that go with them.
#include <algorithm>

#include "algo/kernels/band.h"
#include "algo/kernels/vtcm_checks.h"
#include "algo/kernels/word_fields.h"
#include "algo/refine/crosshair.h"
#include "algo/refine/refine.h"
#include "zox/memory/align.h"

using namespace zod::algo;

namespace {

// Bytes of work area.
constexpr uint32_t kCrossCheckArea = 128;
constexpr uint32_t kRefineArea = 2048;
// The 32x32 refinement asks for this much per row of the field on top of kRefineArea: 17 rows need
// 2048 + 17 * 128 = 4224 bytes.
constexpr uint32_t kRefine32AreaPerRow = 128;
constexpr uint32_t kCrosshairArea = 512;

constexpr int kMaxCrosshairBands = 8;

// The halves meet between two rows of 32x32 blocks.
mc::RowRange HalfOfRows(int rows, uint32_t quota) {
  // Quota 0 takes all rows, 1 the upper half, and any other value the lower half.
  if (quota == 0) return {0, rows};
  // The edge is a multiple of four rows of 8x8 blocks unless the field ends sooner. For 135 rows,
  // 142 / 2 = 71 is aligned down to 68, giving 68 and 67 rows. For 2 rows the edge would be 4, so
  // it is cut to 2 and the lower half is empty.
  const int middle = std::min(zox::AlignDown((rows + 7) / 2, 4), rows);
  return quota == 1 ? mc::RowRange{0, middle} : mc::RowRange{middle, rows};
}

// The first bands take the patch rows that are left over; of two bands, the second does.
mc::RowRange PatchRowBand(int quota, int no_threads) {
  if (quota == 0) return crosshair::kAllPatchRows;
  // Gives the end of a band, which is also the start of the next, so the bands cover the patch
  // rows without gap or overlap. Eight patch rows in three bands, for example, would end at 3, 6
  // and 8.
  const auto end_of = [&](int band) {
    // Rounding down leaves the odd row to the second band: seven patch rows would split into 3 and
    // 4, where the general formula gives 4 and 3.
    if (no_threads == 2) return band * crosshair::kPatchesPerSide / 2;
    return band * (crosshair::kPatchesPerSide / no_threads) + std::min(band, crosshair::kPatchesPerSide % no_threads);
  };
  return {end_of(quota - 1), end_of(quota)};
}

// Each of these logs in the name of `kernel` when its answer is no.

bool RequireWorkArea(const char* kernel, const void* vtcm, uint32_t size, uint32_t needed) {
  if (IsWorkArea(vtcm, size, needed)) return true;
  ZOX_LOG(ZOX_LOG_ERROR, "%s: VTCM parameters are invalid...Aborting.\n", kernel);
  return false;
}

bool RequireCrosshairFrame(const char* kernel, const FrameBufDim& dim) {
  if (crosshair::FitsFrame(dim)) return true;
  ZOX_LOG(ZOX_LOG_ERROR, "%s Error: Min supported resolution is 120x120! Aborting...\n", kernel);
  return false;
}

bool RequireCrosshairBands(const char* kernel, int no_threads) {
  if (no_threads >= 1 && no_threads <= kMaxCrosshairBands) return true;
  ZOX_LOG(ZOX_LOG_ERROR, "%s Error: no_threads=%d must be in 1..8 !Aborting...\n", kernel, no_threads);
  return false;
}

bool RequireQuota(const char* kernel, int quota, int no_threads) {
  // Only the verdict on quota is wanted from QuotaBand. Its band is dropped, because PatchRowBand
  // has its own way of sharing out leftover rows.
  return QuotaBand(kernel, crosshair::kPatchesPerSide, quota, no_threads).has_value();
}

}  // namespace

int32_t SEBU_MVCrossCheckDir_vtcm_all(const MvArrDesc_s* mv_field, const MvArrDesc_s* mv_other, MvArrDesc_s* info_field,
                                      const CrossCheckConfig* xchk, uint32_t dir, void* vtcm, uint32_t vtcm_size) {
  // The work area is checked as a condition of the call, but the core is not handed it. The same
  // holds for the other entry points here that take vtcm.
  if (!IsWorkArea(vtcm, vtcm_size, kCrossCheckArea)) {
    return ZOX_FAIL(ZOX_FAILED, "%s Error: Invalid VTCM parameters!Aborting...\n");
  }
  if (!RequireStaged(__func__, mv_field, mv_other, info_field)) return ZOX_FAILED;
  CrossCheckRows(*mv_field, *mv_other, *info_field, *xchk, dir, AllRows(*mv_field));
  return ZOX_OK;
}

// Takes the bits in mask from src and keeps all others of dst. With mask 0x00F0, 0x1234 in dst and
// 0xABCD in src give 0x12C4. The loops follow the size of dst, so src needs at least as many rows
// and columns.
int32_t SEBU_MergeInfo(MvArrDesc_s* dst, const MvArrDesc_s* src, uint16_t mask) {
  if (dst == nullptr || src == nullptr) return ZOX_FAIL(-1, "%s Error: NULL params!\n");
  const int cols = dst->cols;
  for (int row = 0; row < dst->rows; ++row) {
    blk_info_t* to = dst->row<blk_info_t>(row);
    const blk_info_t* from = src->row<blk_info_t>(row);
    for (int col = 0; col < cols; ++col) to[col] = WithBits(to[col], mask, from[col]);
  }
  return ZOX_OK;
}

int32_t SEBU_Refinement32x32Dir_vtcm_all(MvArrDesc_s* mv_field, const MvArrDesc_s* info32, const FrameBuf* prev4,
                                         const FrameBuf* next4, const FrameBufDim* dims4, const McConfig* cfg,
                                         uint32_t dir, void* vtcm, uint32_t vtcm_size) {
  // The need grows with the height of the field, so a size that was enough for one resolution may
  // be refused at a higher one.
  if (!IsWorkArea(vtcm, vtcm_size, kRefineArea + kRefine32AreaPerRow * mv_field->rows)) {
    return ZOX_FAIL(ZOX_FAILED, "%s Error: VTCM address is NULL!Aborting...\n");
  }
  if (!RequireStaged(__func__, mv_field, info32, prev4, next4)) return ZOX_FAILED;
  Refine32Direction(*mv_field, *info32, {*prev4, *next4, *dims4}, *cfg, dir);
  return ZOX_OK;
}

int32_t SEBU_Refinement8x8Dir_stats_vtcm_m_all(MvArrDesc_s* field8, const MvArrDesc_s* field32, MvArrDesc_s* info8,
                                               const MvArrDesc_s* info32, const FrameBuf* prev, const FrameBuf* next,
                                               const FrameBufDim* dims, const McConfig* cfg, uint32_t /*unused*/,
                                               uint32_t dir, uint32_t quota, void* vtcm, uint32_t vtcm_size,
                                               MvArrDesc_s* sad_comps_dir, MvArrDesc_s* sad_comps_zero,
                                               MvArrDesc_s* match_dir) {
  ZOX_TRACE("%s dir=%d, quota=%d, vtcm=%p\n", dir, quota, vtcm);
  if (!RequireWorkArea(__func__, vtcm, vtcm_size, kRefineArea)) return ZOX_FAILED;
  if (!RequireStaged(__func__, field8, field32, info8, info32, sad_comps_dir, prev, next)) return ZOX_FAILED;
  // Refine8Rows does not check the pitch itself, so an unsupported one has to be turned away
  // before any output is touched.
  if (!RequireRefine8Pitch(__func__, cfg->ref8)) return ZOX_FAILED;

  const mc::RowRange rows = HalfOfRows(field8->rows, quota);
  for (int row = rows.begin; row < rows.end; ++row) {
    // StoreRow fills only c0 or c1 of a match record, depending on dir. Clearing first leaves the
    // other at zero, which SEBU_MergeSadComps needs to join the two directions. Only this quota's
    // rows are cleared, so the other half keeps its results.
    std::fill_n(match_dir->row<sad_comps_t>(row), field8->cols, sad_comps_t{});
  }
  // The kVector form takes the match self-SADs whatever the fallback setting, measures with the
  // smallest window and leaves out the shift SADs.
  Refine8Rows({*field8, *field32, *info8, *info32, *sad_comps_dir, *sad_comps_zero, *match_dir}, {*prev, *next, *dims},
              *cfg, Refine8Form::kVector, dir, rows);
  return ZOX_OK;
}

// Joins records by OR, which gives the right values only where at most one side of each component
// is nonzero. {250, 0, 0, 0} and {0, 300, 0, 0} make {250, 300, 0, 0}, but 5 and 3 in the same
// component would make 7. As in SEBU_MergeInfo, dst sets the size.
int32_t SEBU_MergeSadComps(MvArrDesc_s* dst, const MvArrDesc_s* src) {
  if (dst == nullptr || src == nullptr) return ZOX_FAIL(-1, "%s Error: NULL params!\n");
  const int cols = dst->cols;
  for (int row = 0; row < dst->rows; ++row) {
    uint64_t* to = dst->row<uint64_t>(row);  // a whole record
    const uint64_t* from = src->row<uint64_t>(row);
    for (int col = 0; col < cols; ++col) to[col] |= from[col];
  }
  return ZOX_OK;
}

int32_t SEBU_CrosshairDetection(const FrameBuf* prev_frame, const FrameBuf* next_frame, const FrameBufDim* frame_dim,
                                MvArrDesc_s* mv_bwd, MvArrDesc_s* mv_fwd, const MvArrDesc_s* prev_mv_bwd,
                                const MvArrDesc_s* prev_mv_fwd, MvArrDesc_s* info_field, const McConfig* mc_config,
                                uint32_t first_frame, void* vtcm, uint32_t vtcm_size) {
  ZOX_TRACE("%s: \n");
  // Each failed check has its own code here: -1 for the work area, -2 for the frame size, -3 for
  // frames that are not staged.
  if (!RequireWorkArea(__func__, vtcm, vtcm_size, kCrosshairArea)) return -1;
  if (!RequireCrosshairFrame(__func__, *frame_dim)) return -2;
  if (!RequireStaged(__func__, prev_frame, next_frame)) return -3;
  CrosshairDetection(prev_frame, next_frame, frame_dim, mv_bwd, mv_fwd, prev_mv_bwd, prev_mv_fwd, info_field, mc_config,
                     first_frame);
  return ZOX_OK;
}

int32_t SEBU_CrosshairDetection_K1(const FrameBuf* prev_frame, const FrameBuf* next_frame, const FrameBufDim* frame_dim,
                                   const MvArrDesc_s* mv_bwd, const MvArrDesc_s* mv_fwd, const MvArrDesc_s* prev_mv_bwd,
                                   const MvArrDesc_s* prev_mv_fwd, MvArrDesc_s* info_field,
                                   const McConfig* /*mc_config*/, uint32_t first_frame, void* vtcm, uint32_t vtcm_size,
                                   int32_t quota, int32_t no_threads) {
  ZOX_TRACE("%s: quota=%d, no_threads=%d\n", quota, no_threads);
  if (!RequireWorkArea(__func__, vtcm, vtcm_size, kCrosshairArea)) return -1;
  // This must pass before PatchRowBand runs, which divides by no_threads. The code -2 is shared
  // with the frame check, and -3 stands for both a bad quota and unstaged frames.
  if (!RequireCrosshairBands(__func__, no_threads)) return -2;
  if (!RequireQuota(__func__, quota, no_threads)) return -3;
  if (!RequireCrosshairFrame(__func__, *frame_dim)) return -2;
  if (!RequireStaged(__func__, prev_frame, next_frame)) return -3;
  // This step only writes marks to info_field; the vectors are passed as const and are zeroed
  // later by SEBU_CrosshairDetection_K2.
  crosshair::MarkPatches({*prev_frame, *next_frame, *frame_dim}, {*mv_bwd, *mv_fwd}, {*prev_mv_bwd, *prev_mv_fwd},
                         first_frame != 0, *info_field, PatchRowBand(quota, no_threads));
  return ZOX_OK;
}

int32_t SEBU_CrosshairDetection_K2(const FrameBufDim* frame_dim, MvArrDesc_s* mv_bwd, MvArrDesc_s* mv_fwd,
                                   MvArrDesc_s* info_field, const McConfig* /*mc_config*/, int32_t quota,
                                   int32_t no_threads) {
  ZOX_TRACE("%s: quota=%d, no_threads=%d\n", quota, no_threads);
  if (!RequireCrosshairBands(__func__, no_threads)) return -1;
  if (!RequireQuota(__func__, quota, no_threads)) return -2;
  // A frame that is too small is no error here, unlike in SEBU_CrosshairDetection_K1: nothing is
  // zeroed and the call succeeds.
  if (crosshair::FitsFrame(*frame_dim)) {
    crosshair::ZeroMarkedPatches(*frame_dim, {*mv_bwd, *mv_fwd}, *info_field, PatchRowBand(quota, no_threads));
  }
  return ZOX_OK;
}

int32_t SEBU_CrosshairDetection_K3(const MvArrDesc_s* mv_bwd, const MvArrDesc_s* /*mv_fwd*/, MvArrDesc_s* info_field,
                                   const McConfig* /*mc_config*/, int32_t quota, int32_t no_threads) {
  ZOX_TRACE("%s: quota=%d, no_threads=%d\n", quota, no_threads);
  // The first and last rows are left out, and the maximum keeps the count from going negative in a
  // field of fewer than two rows. The bands divide block rows, not patch rows, so they do not line
  // up with those of SEBU_CrosshairDetection_K2. All of that step's bands should therefore be done
  // before any marks are cleared.
  const auto inner = QuotaBand(__func__, std::max(mv_bwd->rows - 2, 0), quota, no_threads);
  if (!inner) return -2;
  // Adding 1 turns inner rows back into field rows: with 34 rows, an inner band from 0 to 32
  // covers rows 1 to 32.
  crosshair::ClearMarks(*info_field, {1 + inner->begin, 1 + inner->end}, mv_bwd->cols);
  return ZOX_OK;
}
