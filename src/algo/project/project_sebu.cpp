// The vector forms that check their arguments before they run the cores.
#include "algo/kernels/band.h"
#include "algo/kernels/vtcm_checks.h"
#include "algo/project/project.h"

using namespace zod::algo;

namespace {

// Answers an argument of the wrong size or range: a block size other than 8, a field that is too
// wide or a quota that gives no band. A work area or a field that fails its own check gets
// ZOX_FAILED instead, and SEBU_FixOSDAreas has codes of its own.
constexpr int32_t kBadArgument = 2;

// Only the check uses the work area, since no core below is handed the pointer or its size.
// `kernel` is the caller's __func__, so that the log names the form that refused. The caller
// chooses its own return code, which is why this answers with a bool.
bool RequireWorkArea(const char* kernel, const void* vtcm, uint32_t size, uint32_t needed) {
  if (IsWorkArea(vtcm, size, needed)) return true;
  ZOX_LOG(ZOX_LOG_ERROR, "%s: Error: Invalid VTCM memory! Aborting... \n", kernel);
  return false;
}

}  // namespace

// Both checks come before the core, so a refused call has written nothing to the projected
// vectors, the info words or the flags.
int32_t SEBU_project_mv8_vtcm_ver2(const MvArrDesc_s* source, MvArrDesc_s* projected, MvArrDesc_s* info,
                                   MvArrDesc_s* prj_flags, uint32_t t, uint32_t dir, void* vtcm, uint32_t vtcm_size) {
  if (!RequireWorkArea(__func__, vtcm, vtcm_size, kProjectionArea)) return ZOX_FAILED;
  // All four fields must be staged here, the outputs as well as the source. The other forms check
  // fewer fields, so a caller cannot carry the staging of one form over to the next.
  if (!RequireStaged(__func__, projected, info, source, prj_flags)) return ZOX_FAILED;
  Project_mv8(source, projected, info, prj_flags, t, dir);
  return ZOX_OK;
}

int32_t SEBU_find_divergence_areas_border_vtcm(const MvArrDesc_s* mv, const MvArrDesc_s* info, uint32_t width,
                                               uint32_t height, uint8_t* map, uint32_t dir, uint32_t t,
                                               const black_border_coords_t* box, const OcclusionConfig* occlusion,
                                               void* vtcm, uint32_t vtcm_size) {
  // The configuration is read before the work area is checked, so `occlusion` must be valid even
  // in a call that will be refused. The grid has blocks of 8 pixels, and any other size would make
  // vectors and blocks disagree.
  if (occlusion->OCCLU_BLK_SIZE != kBlockSize) {
    ZOX_LOG(ZOX_LOG_ERROR, "Error: blk_size=%d and it must be 8!", occlusion->OCCLU_BLK_SIZE);
    return kBadArgument;
  }
  if (!RequireWorkArea(__func__, vtcm, vtcm_size, kDivergenceArea)) return ZOX_FAILED;
  // Only the vectors and the info words have to be staged; `map` and `box` go to the core without
  // this check.
  if (!RequireStaged(__func__, mv, info)) return ZOX_FAILED;
  find_divergence_areas(mv, info, width, height, map, dir, t, box, occlusion);
  return ZOX_OK;
}

// On success *progress becomes the index of the last row, such as 67 for a field of 68 rows. A
// refused call leaves it as it was, so it says nothing without the return code.
int32_t SEBU_FixOccludedAreas_vtcm(const MvArrDesc_s* source, const MvArrDesc_s* other_source, MvArrDesc_s* projected,
                                   const MvArrDesc_s* other_projected, const MvArrDesc_s* info_snap, MvArrDesc_s* info,
                                   uint32_t t, uint32_t dir, const ProjectionConfig* projection, void* vtcm,
                                   uint32_t vtcm_size, int32_t* progress) {
  if (!RequireWorkArea(__func__, vtcm, vtcm_size, kOcclusionFixArea)) return ZOX_FAILED;
  // Covers the two fields of the other direction and the snapshot, but not `source` or the two
  // fields that are written.
  if (!RequireStaged(__func__, other_source, other_projected, info_snap)) return ZOX_FAILED;
  FixOccludedAreas(source, other_source, projected, other_projected, info_snap, info, t, dir, projection);
  *progress = source->rows - 1;
  return ZOX_OK;
}

// Joins two cores in one call and reports progress only after both, again as the index of the last
// row.
int32_t SEBU_MarkCoverUncoverFallback_FillHoles_vtcm(const MvArrDesc_s* source, MvArrDesc_s* projected,
                                                     MvArrDesc_s* info, MvArrDesc_s* prj_flags, uint32_t t,
                                                     uint32_t dir, const ProjectionConfig* projection, void* vtcm,
                                                     uint32_t vtcm_size, int32_t* progress) {
  if (!RequireWorkArea(__func__, vtcm, vtcm_size, kHoleFillingArea)) return ZOX_FAILED;
  if (!RequireStaged(__func__, source, info)) return ZOX_FAILED;
  // Holes have to be filled first, because the marking step measures the projected vector of each
  // unmatched block. In the other order it would judge a hole by whatever vector was there before
  // the source vector replaced it.
  FillHoles(source, projected, info, prj_flags, dir);
  MarkCoverUncoverFallback(source, projected, info, t, dir, projection);
  *progress = source->rows - 1;
  return ZOX_OK;
}

int32_t SEBU_WeightedMedianFilter(const MvArrDesc_s* copy, MvArrDesc_s* projected, const MvArrDesc_s* info,
                                  uint32_t dir, const ProjectionConfig* projection, void* vtcm, uint32_t vtcm_size) {
  if (!RequireWorkArea(__func__, vtcm, vtcm_size, kMedianArea)) return ZOX_FAILED;
  // A row of a vector field has room for kMvRowElements vectors, so a field of exactly that width
  // still passes and one column more is refused.
  if (copy->cols > kMvRowElements) {
    return ZOX_FAIL(kBadArgument, "%s: mv field width larger than maximum width allowed (%d > %d)\n", copy->cols,
                    kMvRowElements);
  }
  WeightedMedianFilter(copy, projected, info, dir, projection);
  return ZOX_OK;
}

// Each check has its own negative code: -1 for the work area, -2 for the staged fields and -3 for
// the quota. Callers that compare with ZOX_FAILED or kBadArgument alone would miss them.
int32_t SEBU_FixOSDAreas(const MvArrDesc_s* source, const MvArrDesc_s* /*other_source*/, MvArrDesc_s* projected,
                         MvArrDesc_s* other_projected, const MvArrDesc_s* info_snap, MvArrDesc_s* info,
                         MvArrDesc_s* prj_flags, uint32_t dir, uint32_t t, const ProjectionConfig* /*projection*/,
                         void* vtcm, uint32_t vtcm_size, int32_t quota, int32_t no_threads) {
  if (!RequireWorkArea(__func__, vtcm, vtcm_size, kOverlayFixArea)) return -1;
  if (!AreStaged(source, info_snap)) return ZOX_FAIL(-2, "%s Error: MV and Info are not in VTCM! Aborting...\n");
  if (quota < 0 || quota > no_threads) {  // worded unlike QuotaBand's own refusal
    return ZOX_FAIL(-3, "%s Error: quota %d is larger than no_threads %d! Aborting...\n", quota, no_threads);
  }
  FixOverlayRows(*source, *projected, *other_projected, *info_snap, *info, *prj_flags, dir, t,
                 *QuotaBand(__func__, source->rows, quota, no_threads));
  return ZOX_OK;
}

// Does the whole field in one call. The two _mt forms below split the work into a step on the info
// words and a step on the blend map, each over a band of rows.
int32_t SEBU_CoverUncoverFactorComputation(const MvArrDesc_s* info_snap, MvArrDesc_s* info, MvArrDesc_s* blend_map,
                                           const MvArrDesc_s* fb_map, const McConfig* config, void* vtcm,
                                           uint32_t vtcm_size) {
  if (!RequireWorkArea(__func__, vtcm, vtcm_size, kBlendArea)) return ZOX_FAILED;
  CoverUncoverFactorComputation(info_snap, info, blend_map, fb_map, config);
  return ZOX_OK;
}

// First half of the threaded form: it takes the marks from the snapshot and writes to `info` only
// in the band that belongs to `quota`. The blend map is not touched yet.
int32_t SEBU_CoverUncoverFactorComputation_mt_part1(const MvArrDesc_s* info_snap, MvArrDesc_s* info,
                                                    MvArrDesc_s* /*blend_map*/, const MvArrDesc_s* /*fb_map*/,
                                                    const McConfig* config, void* vtcm, uint32_t vtcm_size,
                                                    int32_t quota, int32_t no_threads) {
  if (!RequireWorkArea(__func__, vtcm, vtcm_size, kBlendArea)) return ZOX_FAILED;
  const auto band = QuotaBand(__func__, info->rows, quota, no_threads);
  // QuotaBand gives no band for a quota it refuses, and the result must not be dereferenced then.
  if (!band) return kBadArgument;
  SpreadOcclusionMarks(*info_snap, *info, config->blend, *band);
  return ZOX_OK;
}

// Second half: it works from the `info` that part 1 has prepared, so part 1 has to come first. The
// snapshot is no longer needed and stays unnamed.
int32_t SEBU_CoverUncoverFactorComputation_mt_part2(const MvArrDesc_s* /*info_snap*/, MvArrDesc_s* info,
                                                    MvArrDesc_s* blend_map, const MvArrDesc_s* /*fb_map*/,
                                                    const McConfig* config, void* vtcm, uint32_t vtcm_size,
                                                    int32_t quota, int32_t no_threads) {
  if (!RequireWorkArea(__func__, vtcm, vtcm_size, kBlendArea)) return ZOX_FAILED;
  const auto band = QuotaBand(__func__, info->rows, quota, no_threads);
  if (!band) return kBadArgument;
  WeighOcclusionMarks(*info, *blend_map, config->blend, *band);
  return ZOX_OK;
}

int32_t SEBU_ModulateBlendWeights(const MvArrDesc_s* raw_map, MvArrDesc_s* blend_map, uint32_t t,
                                  const McConfig* config, void* vtcm, uint32_t vtcm_size) {
  if (!RequireWorkArea(__func__, vtcm, vtcm_size, kBlendArea)) return ZOX_FAILED;
  ModulateBlendWeights(raw_map, blend_map, t, config);
  return ZOX_OK;
}

// The result is an answer and not a status, so a field that is too wide gets 0 where other forms
// return kBadArgument. No work area is asked for.
uint32_t SEBU_AnalyzeMVandEnableGradFilter(const MvArrDesc_s* mv, const McConfig* config) {
  if (mv->cols > kMvRowElements) return ZOX_FAIL(0, "%s: Error: wid=%d larger than 256! \n", mv->cols);
  return AnalyzeMVandEnableGradFilter(mv, config);
}
