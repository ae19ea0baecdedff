// The kernels that make the vectors of a frame pair trustworthy, in the order in which post-processing runs them:
//
//   cross check, 32x32 refinement, 8x8 refinement     or the engine's passes and the three translations
//   small objects, overlays (osd), crosshair
//
// Each has up to three faces, all with one core behind them:
//
//   plain name         both directions of the whole grid; checks nothing
//   SEBU_ name         a share of the work. One that takes `vtcm` refuses, with a message and without writing, a short
//                      work area and data that is not staged
//   zod::algo::...     the same share without those checks, for a stage that leaves its fields where they are
//
// `dir` is kBackward or kForward; bits and records are explained in algo/core/blk_info.h. Any tuning value is safe.
// Whoever changes an info bit rewrites the whole word: two threads may share an info field by rows, not by direction.
#pragma once

#include <cstdint>

#include "algo/core/blk_info.h"
#include "mc/plane.h"
#include "zod_mc_config.h"
#include "zod_mv.h"
#include "zox/types.h"

// ---- Cross check: sets or clears kInfoBwdPassed and kInfoFwdPassed. The grid is that of the first field. ----

ZOX_API void MVCrossCheck(const MvArrDesc_s* mv_bwd, const MvArrDesc_s* mv_fwd, MvArrDesc_s* info_field,
                          const CrossCheckConfig* xchk);
// `mv_field` is the field of direction `dir`. Needs 128 bytes.
ZOX_API int32_t SEBU_MVCrossCheckDir_vtcm_all(const MvArrDesc_s* mv_field, const MvArrDesc_s* mv_other,
                                              MvArrDesc_s* info_field, const CrossCheckConfig* xchk, uint32_t dir,
                                              void* vtcm, uint32_t vtcm_size);
// Copies the bits `mask` of every word. Returns 0, or -1 for null.
ZOX_API int32_t SEBU_MergeInfo(MvArrDesc_s* dst, const MvArrDesc_s* src, uint16_t mask);

namespace zod::algo {
// Reads all rows of `mv_other`.
void CrossCheckRows(const MvArrDesc_s& mv_field, const MvArrDesc_s& mv_other, const MvArrDesc_s& info_field,
                    const CrossCheckConfig& xchk, uint32_t dir, mc::RowRange rows);
}  // namespace zod::algo

// ---- Outliers among the 32x32 vectors, judged on the quarter-size frames. At most 64 x 64 blocks. ----

ZOX_API void Refinement32x32(MvArrDesc_s* bwd32, MvArrDesc_s* fwd32, const MvArrDesc_s* info32, const FrameBuf* prev4,
                             const FrameBuf* next4, const FrameBufDim* dims4, const McConfig* cfg);
// Needs 2048 bytes and 128 for each row.
ZOX_API int32_t SEBU_Refinement32x32Dir_vtcm_all(MvArrDesc_s* mv_field, const MvArrDesc_s* info32,
                                                 const FrameBuf* prev4, const FrameBuf* next4, const FrameBufDim* dims4,
                                                 const McConfig* cfg, uint32_t dir, void* vtcm, uint32_t vtcm_size);

namespace zod::algo {

// The luma of both frames at one size.
struct FramePair {
  const FrameBuf& prev;
  const FrameBuf& next;
  const FrameBufDim& dims;
};

// Writes only `mv_field`, so the two directions may run at the same time.
void Refine32Direction(const MvArrDesc_s& mv_field, const MvArrDesc_s& info32, const FramePair& frames,
                       const McConfig& cfg, uint32_t dir);

// As RequireRefine8Pitch below.
bool RequireRefine32Pitch(const char* caller, const RefineConfig& config);

}  // namespace zod::algo

// ---- Outliers among the 8x8 vectors, judged on the half-size frames (full-size with EN_MVR_FULLRES_NO_OVERLAP) ----
// Also fills the four SAD fields and replaces the large-SAD bits by "moved by more than 4 pixels".
// The caller clears `sad_comps_zero` first. `unused` is not read.

ZOX_API void Refinement8x8(MvArrDesc_s* bwd8, MvArrDesc_s* fwd8, const MvArrDesc_s* bwd32, const MvArrDesc_s* fwd32,
                           MvArrDesc_s* info8, const MvArrDesc_s* info32, const FrameBuf* prev, const FrameBuf* next,
                           const FrameBufDim* dims, const McConfig* cfg, uint32_t unused, MvArrDesc_s* stats_prev_x1,
                           MvArrDesc_s* stats_next_x1, MvArrDesc_s* sad_comps_zero, MvArrDesc_s* sad_comps_match);
// `quota` 0: all rows, 1: the upper half, else the lower. Writes whole records of `match_dir`, so each direction needs
// its own, and SEBU_MergeSadComps afterwards. Needs 2048 bytes, and a BLK_STRIDE that suits the size of the frames.
ZOX_API int32_t SEBU_Refinement8x8Dir_stats_vtcm_m_all(MvArrDesc_s* field8, const MvArrDesc_s* field32,
                                                       MvArrDesc_s* info8, const MvArrDesc_s* info32,
                                                       const FrameBuf* prev, const FrameBuf* next,
                                                       const FrameBufDim* dims, const McConfig* cfg, uint32_t unused,
                                                       uint32_t dir, uint32_t quota, void* vtcm, uint32_t vtcm_size,
                                                       MvArrDesc_s* sad_comps_dir, MvArrDesc_s* sad_comps_zero,
                                                       MvArrDesc_s* match_dir);
// ORs every record. Returns 0, or -1 for null.
ZOX_API int32_t SEBU_MergeSadComps(MvArrDesc_s* dst, const MvArrDesc_s* src);

namespace zod::algo {

//           | shift SADs | match self-SADs and moved bits | measures cover
//   kPlain  | written    | with FBK_SMALL_OBJ_FB_EN only  | BLK_SIZE pixels
//   kVector | 0          | always                         | 8 pixels
enum class Refine8Form { kPlain, kVector };

// The fields of one direction.
struct Refine8Fields {
  const MvArrDesc_s& field8;
  const MvArrDesc_s& field32;
  const MvArrDesc_s& info8;
  const MvArrDesc_s& info32;
  const MvArrDesc_s& stats;            // stats_next_x1 backward, stats_prev_x1 forward
  const MvArrDesc_s& sad_comps_zero;   // backward only
  const MvArrDesc_s& sad_comps_match;  // the other direction's component stays
};

// Band `quota` of `count`, counted from 1; 0 is all rows. The four rows of a 32x32 block share their candidates, so
// they stay together.
mc::RowRange Refine8Band(int rows, int quota, int count);

// Reads and writes only `rows` of the 8x8 fields. The quickest split gives each worker a Refine8Band, in which it runs
// both directions: that needs no second info or match field, and no merge.
void Refine8Rows(const Refine8Fields& fields, const FramePair& frames, const McConfig& cfg, Refine8Form form,
                 uint32_t dir, mc::RowRange rows);

// Whether the tuned BLK_STRIDE is the pitch of the 8x8 blocks on the frames; any other would judge each vector on the
// pixels of another block. Logs in the name of `caller` when it is not.
bool RequireRefine8Pitch(const char* caller, const RefineConfig& config);

// The trace lines with which the plain form begins.
void TraceRefine8Settings(const McConfig& cfg);

}  // namespace zod::algo

// ---- The results of the refinement engine, as the software refinement would have left them ----
// `part` 1 to 4 is that quarter of the rows, anything else all of them. None of these checks anything.

// What the engine writes for each block.
struct mvr_blk_result_t {
  uint16_t self_sad_fwd;
  uint16_t self_sad_bwd;
  uint16_t unused_a[2];
  uint16_t best_sad_fwd;
  uint16_t best_sad_bwd;
  uint16_t match_extra[2];  // c2 and c3 of sad_comps_match
  uint16_t match_self_sad_fwd;
  uint16_t match_self_sad_bwd;
  uint16_t zero_sad;
  uint16_t shift_sad_h;
  uint16_t shift_sad_v;
  uint16_t unused_b;
  uint32_t flags;  // bit 16: large SAD forward, bit 17: backward
};
static_assert(sizeof(mvr_blk_result_t) == 32);

// `xchk_flags` has a byte per block: bit 0 the backward, bit 1 the forward vector passed.
ZOX_API void TranslateMvrXchkInfo(const MvArrDesc_s* xchk_flags, MvArrDesc_s* info_field);
ZOX_API void TranslateMvrSadResults(const MvArrDesc_s* mvr_results, MvArrDesc_s* stats_prev_x1,
                                    MvArrDesc_s* stats_next_x1, MvArrDesc_s* sad_comps_zero,
                                    MvArrDesc_s* sad_comps_match);
ZOX_API void TranslateMvrLargeSadResults(const MvArrDesc_s* mvr_results, MvArrDesc_s* info_field);
ZOX_API void SEBU_TranslateMvrXchkInfo(const MvArrDesc_s* xchk_flags, MvArrDesc_s* info_field, uint32_t part);
ZOX_API void SEBU_TranslateMvrSadResults(const MvArrDesc_s* mvr_results, MvArrDesc_s* stats_prev_x1,
                                         MvArrDesc_s* stats_next_x1, MvArrDesc_s* sad_comps_zero,
                                         MvArrDesc_s* sad_comps_match, uint32_t part);
ZOX_API void SEBU_TranslateMvrLargeSadResults(const MvArrDesc_s* mvr_results, MvArrDesc_s* info_field, uint32_t part);

// ---- Small objects: marks blocks whose match is far worse than their texture explains, clears the large-SAD bits ----

ZOX_API void SmallObjectHandling(const MvArrDesc_s* stats_prev_x1, const MvArrDesc_s* stats_next_x1,
                                 const MvArrDesc_s* sad_comps_match, const McConfig* mc_config,
                                 MvArrDesc_s* info_field);
// Marks whatever FBK_SMALL_OBJ_FB_EN says, and checks nothing. `part` 1 and 2 are the halves of the rows, anything else
// is all. Marks spread into the other half, so the halves must not run at the same time.
ZOX_API void SEBU_SmallObjectHandling(const MvArrDesc_s* sad_comps_dir, const MvArrDesc_s* sad_comps_match,
                                      const McConfig* mc_config, MvArrDesc_s* info_field, uint32_t dir, uint32_t part);

// ---- Overlays: zeroes the vectors of what stands still on the screen in front of a moving picture ----
// `prev_mv_*` are the fields of the pair before; `first_frame` says that there was none. The phases check nothing and
// give the result of the whole. K3 reads the info words of the next band: run its bands one after the other.

ZOX_API void OSD_handling(MvArrDesc_s* mv_bwd, MvArrDesc_s* mv_fwd, const MvArrDesc_s* prev_mv_bwd,
                          const MvArrDesc_s* prev_mv_fwd, MvArrDesc_s* info_field, const McConfig* mc_config,
                          const MvArrDesc_s* stats_prev_x1, const MvArrDesc_s* stats_next_x1,
                          const MvArrDesc_s* sad_comps_zero, uint32_t first_frame);
// Candidates.
ZOX_API void SEBU_OSD_handling_K1(const MvArrDesc_s* mv_bwd, const MvArrDesc_s* prev_mv_bwd,
                                  const MvArrDesc_s* prev_mv_fwd, MvArrDesc_s* info_field, const McConfig* mc_config,
                                  const MvArrDesc_s* stats_prev_x1, const MvArrDesc_s* stats_next_x1,
                                  const MvArrDesc_s* sad_comps_zero, int32_t row_begin, int32_t row_end);
// Confirmation by the zero vectors around them.
ZOX_API void SEBU_OSD_handling_K2(const MvArrDesc_s* mv_bwd, const MvArrDesc_s* mv_fwd, const MvArrDesc_s* prev_mv_bwd,
                                  const MvArrDesc_s* prev_mv_fwd, MvArrDesc_s* info_field, const McConfig* mc_config,
                                  const MvArrDesc_s* stats_prev_x1, const MvArrDesc_s* stats_next_x1,
                                  const MvArrDesc_s* sad_comps_zero, uint32_t first_frame, int32_t row_begin,
                                  int32_t row_end);
// Zeroing.
ZOX_API void SEBU_OSD_handling_K3(MvArrDesc_s* mv_bwd, MvArrDesc_s* mv_fwd, MvArrDesc_s* info_field,
                                  const McConfig* mc_config, const MvArrDesc_s* stats_prev_x1,
                                  const MvArrDesc_s* stats_next_x1, const MvArrDesc_s* sad_comps_zero,
                                  int32_t row_begin, int32_t row_end);
// Clears the scratch marks.
ZOX_API void SEBU_OSD_handling_K4(const MvArrDesc_s* mv_bwd, MvArrDesc_s* info_field, int32_t row_begin,
                                  int32_t row_end);

// ---- Crosshair: zeroes the vectors of a still mark in the middle of the full-size frames ----
// Frames below 120 x 120 are left alone. `mc_config` is not read. The vector forms return 0 or a negative status, and
// need 512 bytes; they give the result of the plain form, which is the one for a stage to call.

ZOX_API void CrosshairDetection(const FrameBuf* prev_frame, const FrameBuf* next_frame, const FrameBufDim* frame_dim,
                                MvArrDesc_s* mv_bwd, MvArrDesc_s* mv_fwd, const MvArrDesc_s* prev_mv_bwd,
                                const MvArrDesc_s* prev_mv_fwd, MvArrDesc_s* info_field, const McConfig* mc_config,
                                uint32_t first_frame);
ZOX_API int32_t SEBU_CrosshairDetection(const FrameBuf* prev_frame, const FrameBuf* next_frame,
                                        const FrameBufDim* frame_dim, MvArrDesc_s* mv_bwd, MvArrDesc_s* mv_fwd,
                                        const MvArrDesc_s* prev_mv_bwd, const MvArrDesc_s* prev_mv_fwd,
                                        MvArrDesc_s* info_field, const McConfig* mc_config, uint32_t first_frame,
                                        void* vtcm, uint32_t vtcm_size);
// Marks.
ZOX_API int32_t SEBU_CrosshairDetection_K1(const FrameBuf* prev_frame, const FrameBuf* next_frame,
                                           const FrameBufDim* frame_dim, const MvArrDesc_s* mv_bwd,
                                           const MvArrDesc_s* mv_fwd, const MvArrDesc_s* prev_mv_bwd,
                                           const MvArrDesc_s* prev_mv_fwd, MvArrDesc_s* info_field,
                                           const McConfig* mc_config, uint32_t first_frame, void* vtcm,
                                           uint32_t vtcm_size, int32_t quota, int32_t no_threads);
// Zeroing. It reads the info words of the next band: run its bands one after the other.
ZOX_API int32_t SEBU_CrosshairDetection_K2(const FrameBufDim* frame_dim, MvArrDesc_s* mv_bwd, MvArrDesc_s* mv_fwd,
                                           MvArrDesc_s* info_field, const McConfig* mc_config, int32_t quota,
                                           int32_t no_threads);
// Clears the marks.
ZOX_API int32_t SEBU_CrosshairDetection_K3(const MvArrDesc_s* mv_bwd, const MvArrDesc_s* mv_fwd,
                                           MvArrDesc_s* info_field, const McConfig* mc_config, int32_t quota,
                                           int32_t no_threads);
// Counts, under a strict (t1, t2) and a lenient (t3, t4) rule, the edge pixels of an n x n patch that match better in
// place than along the vectors (`_mc`). Reads n + 1 rows and columns.
ZOX_API void calc_num_0_match(const uint8_t* p_next, const uint8_t* p_prev, const uint8_t* p_next_mc,
                              const uint8_t* p_prev_mc, int32_t t1, int32_t t2, int32_t t3, int32_t t4, int32_t stride,
                              int32_t n, int32_t* count1, int32_t* count2);
