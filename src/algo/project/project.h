// The kernels that carry the vectors of a frame pair to the phase `t` of one output, 0 (previous frame) to 256 (next
// frame), and work out how the two frames are blended there. In the order in which they run:
//
//   ResetIntBuffers, Project_mv8        each vector moves to the block that it passes at phase t
//   CoverUncoverMap                     marks where motion diverges: what only one of the frames shows
//   FixOccludedAreas, FillHoles, MarkCoverUncoverFallback, WeightedMedianFilter, FixOSDAreas
//   CoverUncoverFactorComputation, ModulateBlendWeights
//
// A kernel that takes `dir` runs for kBackward first, then for kForward. `source` and `projected` are the fields of
// that direction, `other_...` those of the opposite one. Bits and maps: algo/core/blk_info.h; bands: kernels/band.h.
//
// The plain names check nothing, and are safe with any tuning value. The SEBU_ names run the same cores. Those that
// take `vtcm` refuse, with a message and without writing, a work area below its size (k...Area) and fields that are
// not staged; they return 0 when they ran.
#pragma once

#include <cstdint>

#include "algo/core/blk_info.h"
#include "mc/plane.h"
#include "zod_mc_config.h"
#include "zod_mv.h"
#include "zox/types.h"

// ---- Projection ----

// Zeroes the projected fields, the flags and the map's whole buffer, and keeps only the kInfoPairBits of `info`.
ZOX_API void ResetIntBuffers(MvArrDesc_s* out_bwd, MvArrDesc_s* out_fwd, MvArrSetDesc_s* fb_map, MvArrDesc_s* info,
                             MvArrDesc_s* prj_flags);
// Zeroes only level 0 of the map, and masks the words up to the next multiple of 64 columns.
ZOX_API void SEBU_ResetIntBuffers(MvArrDesc_s* out_bwd, MvArrDesc_s* out_fwd, MvArrSetDesc_s* fb_map, MvArrDesc_s* info,
                                  MvArrDesc_s* prj_flags);

// Of the vectors that meet on a block, one that passed the cross check wins, then the shortest, then the one with the
// smaller y byte, then x byte. Blocks that nothing reaches keep what they hold.
ZOX_API void Project_mv8(const MvArrDesc_s* source, MvArrDesc_s* projected, MvArrDesc_s* info, MvArrDesc_s* prj_flags,
                         uint32_t t, uint32_t dir);
ZOX_API int32_t SEBU_project_mv8_vtcm_ver2(const MvArrDesc_s* source, MvArrDesc_s* projected, MvArrDesc_s* info,
                                           MvArrDesc_s* prj_flags, uint32_t t, uint32_t dir, void* vtcm,
                                           uint32_t vtcm_size);

// ---- Cover and uncover marks ----
// Sizes and box are in pixels. At phase 0 the marks are kInfoUncover and kInfoCover, else the ...AtPhase ones.
// A divergence map has a byte for each block, in rows of 256.

// The whole step: find_divergence_areas for both fields, then the consolidation.
ZOX_API void CoverUncoverMap(const MvArrDesc_s* mv_bwd, const MvArrDesc_s* mv_fwd, uint32_t width, uint32_t height,
                             MvArrDesc_s* info, uint32_t t, const black_border_coords_t* box,
                             const OcclusionConfig* occlusion);
// ORs the direction's kDiv... bits into `map`, and writes nothing else.
ZOX_API void find_divergence_areas(const MvArrDesc_s* mv, const MvArrDesc_s* info, uint32_t width, uint32_t height,
                                   uint8_t* map, uint32_t dir, uint32_t t, const black_border_coords_t* box,
                                   const OcclusionConfig* occlusion);
// Returns 2 for an OCCLU_BLK_SIZE other than 8.
ZOX_API int32_t SEBU_find_divergence_areas_border_vtcm(const MvArrDesc_s* mv, const MvArrDesc_s* info, uint32_t width,
                                                       uint32_t height, uint8_t* map, uint32_t dir, uint32_t t,
                                                       const black_border_coords_t* box,
                                                       const OcclusionConfig* occlusion, void* vtcm,
                                                       uint32_t vtcm_size);
// dst |= src
ZOX_API void SEBU_Divergence_Merge(uint8_t* dst, const uint8_t* src, int32_t cols, int32_t rows);
// The consolidation; it checks only the band. A band reads the info words of the next: run them one after the other.
ZOX_API void SEBU_CoverUncoverMap_border_nodiv_vtcm(const uint8_t* map, MvArrDesc_s* info, uint32_t t,
                                                    const OcclusionConfig* occlusion, int32_t quota,
                                                    int32_t no_threads);

// ---- Repair of the projected fields ----
// `info_snap` is a copy of `info` from just after CoverUncoverMap. `progress` gets the index of the last row.

// Where the direction has no match (the marks of phase 0), takes the other direction's vector, reversed.
ZOX_API void FixOccludedAreas(const MvArrDesc_s* source, const MvArrDesc_s* other_source, MvArrDesc_s* projected,
                              const MvArrDesc_s* other_projected, const MvArrDesc_s* info_snap, MvArrDesc_s* info,
                              uint32_t t, uint32_t dir, const ProjectionConfig* projection);
ZOX_API int32_t SEBU_FixOccludedAreas_vtcm(const MvArrDesc_s* source, const MvArrDesc_s* other_source,
                                           MvArrDesc_s* projected, const MvArrDesc_s* other_projected,
                                           const MvArrDesc_s* info_snap, MvArrDesc_s* info, uint32_t t, uint32_t dir,
                                           const ProjectionConfig* projection, void* vtcm, uint32_t vtcm_size,
                                           int32_t* progress);

// A block that nothing reached takes its own source vector. It stays unoccupied, so the median may replace that.
ZOX_API void FillHoles(const MvArrDesc_s* source, MvArrDesc_s* projected, const MvArrDesc_s* info,
                       MvArrDesc_s* prj_flags, uint32_t dir);
// Sets kInfoOcclusionFallback on occluded blocks whose vector disagrees with the one at the place it comes from.
ZOX_API void MarkCoverUncoverFallback(const MvArrDesc_s* source, const MvArrDesc_s* projected, MvArrDesc_s* info,
                                      uint32_t t, uint32_t dir, const ProjectionConfig* projection);
// Both of them.
ZOX_API int32_t SEBU_MarkCoverUncoverFallback_FillHoles_vtcm(const MvArrDesc_s* source, MvArrDesc_s* projected,
                                                             MvArrDesc_s* info, MvArrDesc_s* prj_flags, uint32_t t,
                                                             uint32_t dir, const ProjectionConfig* projection,
                                                             void* vtcm, uint32_t vtcm_size, int32_t* progress);

// Replaces each inner vector that has not passed by the weighted 3x3 median of `copy`, a copy of `projected`.
// It writes only `projected`. Where all nine weights are 0 the vector stays.
ZOX_API void WeightedMedianFilter(const MvArrDesc_s* copy, MvArrDesc_s* projected, const MvArrDesc_s* info,
                                  uint32_t dir, const ProjectionConfig* projection);
// Returns 2 for more than 256 columns.
ZOX_API int32_t SEBU_WeightedMedianFilter(const MvArrDesc_s* copy, MvArrDesc_s* projected, const MvArrDesc_s* info,
                                          uint32_t dir, const ProjectionConfig* projection, void* vtcm,
                                          uint32_t vtcm_size);

// Keeps doubtful blocks from dragging a still overlay along: a block whose vector comes from next to one is drawn from
// the other frame, and stands still if that holds for both directions. Returns 0.
ZOX_API int32_t FixOSDAreas(const MvArrDesc_s* source, const MvArrDesc_s* other_source, MvArrDesc_s* projected,
                            MvArrDesc_s* other_projected, const MvArrDesc_s* info_snap, MvArrDesc_s* info,
                            MvArrDesc_s* prj_flags, uint32_t dir, uint32_t t, const ProjectionConfig* projection);
// Refuses with -1 (work area), -2 (staging) or -3 (band).
ZOX_API int32_t SEBU_FixOSDAreas(const MvArrDesc_s* source, const MvArrDesc_s* other_source, MvArrDesc_s* projected,
                                 MvArrDesc_s* other_projected, const MvArrDesc_s* info_snap, MvArrDesc_s* info,
                                 MvArrDesc_s* prj_flags, uint32_t dir, uint32_t t, const ProjectionConfig* projection,
                                 void* vtcm, uint32_t vtcm_size, int32_t quota, int32_t no_threads);

// ---- Blend weights ----
// The vector forms need no staging; the two parts return 2 for a bad band.

// `part1` spreads the occlusion marks of `info_snap`, a copy of `info`, into `info`. `part2` turns the marks around
// each block of `info` into a BlendPair. `fb_map` is not touched.
ZOX_API void CoverUncoverFactorComputation(const MvArrDesc_s* info_snap, MvArrDesc_s* info, MvArrDesc_s* blend_map,
                                           const MvArrDesc_s* fb_map, const McConfig* config);
ZOX_API int32_t SEBU_CoverUncoverFactorComputation(const MvArrDesc_s* info_snap, MvArrDesc_s* info,
                                                   MvArrDesc_s* blend_map, const MvArrDesc_s* fb_map,
                                                   const McConfig* config, void* vtcm, uint32_t vtcm_size);
ZOX_API int32_t SEBU_CoverUncoverFactorComputation_mt_part1(const MvArrDesc_s* info_snap, MvArrDesc_s* info,
                                                            MvArrDesc_s* blend_map, const MvArrDesc_s* fb_map,
                                                            const McConfig* config, void* vtcm, uint32_t vtcm_size,
                                                            int32_t quota, int32_t no_threads);
ZOX_API int32_t SEBU_CoverUncoverFactorComputation_mt_part2(const MvArrDesc_s* info_snap, MvArrDesc_s* info,
                                                            MvArrDesc_s* blend_map, const MvArrDesc_s* fb_map,
                                                            const McConfig* config, void* vtcm, uint32_t vtcm_size,
                                                            int32_t quota, int32_t no_threads);

// Leans each pair towards the frame that is nearer to phase `t`.
ZOX_API void ModulateBlendWeights(const MvArrDesc_s* raw_map, MvArrDesc_s* blend_map, uint32_t t,
                                  const McConfig* config);
ZOX_API int32_t SEBU_ModulateBlendWeights(const MvArrDesc_s* raw_map, MvArrDesc_s* blend_map, uint32_t t,
                                          const McConfig* config, void* vtcm, uint32_t vtcm_size);

// The gradient-filter mode of a frame pair, 0 to 2, from grad_filter_mode and the field's mean vector.
ZOX_API uint32_t AnalyzeMVandEnableGradFilter(const MvArrDesc_s* mv, const McConfig* config);
// 0 for more than 256 columns.
ZOX_API uint32_t SEBU_AnalyzeMVandEnableGradFilter(const MvArrDesc_s* mv, const McConfig* config);

// ---- Pieces of the above, for the vector forms and for a stage that shares the work out ----

namespace zod::algo {

// Bytes of work area that one call of a vector form asks for.
constexpr uint32_t kProjectionArea = 2048;
constexpr uint32_t kDivergenceArea = 256;
constexpr uint32_t kOcclusionFixArea = 128;
constexpr uint32_t kHoleFillingArea = 256;
constexpr uint32_t kMedianArea = 10240;
constexpr uint32_t kOverlayFixArea = 1024;
constexpr uint32_t kBlendArea = 1024;

// Project_mv8 in two steps, so that both directions can take the first at the same time. `arrivals` is a byte for
// each block, in rows of 256, and all 0 before ProjectVectors.
void ProjectVectors(const MvArrDesc_s& source, const MvArrDesc_s& info, uint32_t t, uint32_t dir,
                    const MvArrDesc_s& projected, uint8_t* arrivals);
void RecordArrivals(const uint8_t* arrivals, uint32_t dir, const MvArrDesc_s& info, const MvArrDesc_s& prj_flags);

// FixOSDAreas on some rows.
void FixOverlayRows(const MvArrDesc_s& source, const MvArrDesc_s& projected, const MvArrDesc_s& other_projected,
                    const MvArrDesc_s& info_snap, const MvArrDesc_s& info, const MvArrDesc_s& prj_flags, uint32_t dir,
                    uint32_t t, mc::RowRange rows);

// The two parts of CoverUncoverFactorComputation. The second reads two rows beyond `rows`.
void SpreadOcclusionMarks(const MvArrDesc_s& info_snap, const MvArrDesc_s& info, const BlendConfig& config,
                          mc::RowRange rows);
void WeighOcclusionMarks(const MvArrDesc_s& info, const MvArrDesc_s& blend_map, const BlendConfig& config,
                         mc::RowRange rows);

}  // namespace zod::algo
