// The working context of motion-vector post-processing: what a call brings, the buffers laid over the module's scratch,
// and what lives from one frame pair to the next. It owns no memory.
//
// Two-element arrays are indexed by frame (PREV, NEXT) or by direction (BW, FW). BW searches the blocks of the next
// frame in the previous one. Commands on the workers read the context freely and write only their own rows or fields.
#pragma once

#include <cstdint>

#include "algo/core/blk_info.h"
#include "algo/fallback/border_search.h"
#include "algo/fallback/fallback.h"
#include "algo/fallback/global_state.h"
#include "algo/fallback/scene_detect.h"
#include "algo/motion/affine_motion.h"
#include "algo/motion/gradients.h"
#include "algo/motion/me_ctrl.h"
#include "heap_tab.h"
#include "zod_algo_mv_post_proc.h"
#include "zod_mc_config.h"
#include "zod_mv.h"
#include "zox/types.h"

namespace zod::algo::mv_post_proc::impl {

constexpr uint32_t PREV = 0;
constexpr uint32_t NEXT = 1;
constexpr uint32_t BW = kBackward;
constexpr uint32_t FW = kForward;

// The part of the module's scratch over which one group of buffers is laid.
struct Region {
  uint8_t* base;
  uint32_t size;
};

// What motion estimation keeps for one direction.
struct MeSide {
  // Of the frame whose blocks are searched.
  me_grad_t grad_x16;
  me_grad_t grad_x8;
  FrameBuf subpel;

  // The low-resolution search, on 4x4 blocks of the 1/16 level, and with full search its pass on the 1/8 level.
  Mv16ArrDesc_s lowres_mv;
  Mv16ArrDesc_s lowres_pred;  // by the affine model
  MeInfoArrDesc_s lowres_info;
  Mv16ArrDesc_s prepass_mv;
  MeInfoArrDesc_s prepass_info;

  // Global motion, on 8x8 blocks of the 1/4 level.
  uint16_t* gme_hist2d;
  uint16_t* gme_hist64;
  AffineModel model[kAffineModels];
  Mv16ArrDesc_s global_mv[kAffineModels];
  SearchRange global_search[kAffineModels];
  MeInfoArrDesc_s global_info;
  Mv16ArrDesc_s* dominant1;  // two of global_mv; never null
  Mv16ArrDesc_s* dominant2;
  SearchRange dominant_search[2];
  int32_t dominant_flag;            // the dominant motion is trusted
  int32_t dominant_translation[2];  // x, y in pixels of the 1/4 level; pulls the next pair's search

  // The incoming vectors widened, and the result.
  Mv16ArrDesc_s codec_mv16;
  Mv16ArrDesc_s codec_mv16_32x32;
  Mv16ArrDesc_s me_mv16;
  Mv16ArrDesc_s me_mv16_32x32;
};

// What a call has worked out about its next frame, which is the previous frame of the following call.
struct NextFrameWork {
  bool stats;
  bool pyramid;
};

struct MeanVector {
  int32_t x;
  int32_t y;
};

}  // namespace zod::algo::mv_post_proc::impl

struct zod_mv_post_proc_ctx_t {
  // ---- Set by every process call ----

  McConfigParams in_ctrl;
  const McConfig* mc_config;
  uint32_t frame_seq_no;
  int32_t in_frame_rate;  // always -1: not known here
  uint32_t blk_size;
  int num_workers;
  zod_vtcm_ctx* vtcm;
  uint32_t vtcm_size;
  zod_scene_detect_ctx_t* scene;  // null without the classifier

  bool me_enable;
  bool full_search_me;
  bool gpu_mbi;
  bool has_mv_x2;
  bool merge_2x_enable;
  bool mv_negate_enable;
  bool mv_negate_dir;  // true: the backward vectors are made of the forward ones
  bool use_hw_mvr;
  zod::hw::mvr::Mvr* hw_mvr;
  me_ctrl_t me_ctrl;

  FrameBufDim dim;
  FrameBuf frame[2];
  MvArrSetDesc_s mv_in[2];
  MvArrSetDesc_s mv_in_x2[2];
  MvArrSetDesc_s mv_out[2];  // the caller's output, on which the stages work in place; level 2 has the 32x32 vectors
  MvArrSetDesc_s info;       // the same
  MvArrSetDesc_s info_aux;

  bool super_res_only;
  bool super_res_done;
  super_res_ctx_impl* const* super_res;
  const image_t* full_res[2];
  image_t* upscaled[2];

  heap_tab_t heap;

  // ---- Motion estimation's buffers: luma pyramids, 8x8 box means at every position, the two sides ----

  zod::algo::mv_post_proc::impl::Region me_buf;
  FrameBufDim lpf_dim;  // the planes are this large, but hold the low-passed frame at half the height
  FrameBuf lpf[2];
  FrameBufDim x4_dim;
  FrameBuf x4[2];
  FrameBufDim x8_dim;
  FrameBuf x8[2];  // only with full search
  FrameBuf x8_lpf[2];
  FrameBufDim x16_dim;
  FrameBuf x16[2];
  FrameBuf x16_lpf[2];
  FrameBufDim work_dim;
  FrameBuf work[2];
  uint8_t* mean_x4[2];
  uint8_t* mean_x8[2];
  uint8_t* mean_x16[2];
  zod::algo::mv_post_proc::impl::MeSide me[2];

  // ---- Refinement's buffers ----

  zod::algo::mv_post_proc::impl::Region mc_buf;
  FrameBufDim mc_x2_dim;  // half- and quarter-size frames, aligned for the MVR engine
  FrameBuf mc_x2[2];
  FrameBufDim mc_x4_dim;
  FrameBuf mc_x4[2];
  MvArrSetDesc_s stats[2];    // of each frame's blocks: sad_comps_t
  MvArrSetDesc_s gfb_change;  // the global fallback's brightness changes: of blocks, and their history in level 2
  MvArrSetDesc_s mv_x2[2];    // mv_in_x2, clipped and mirrored
  MvArrDesc_s mv_last[2];     // the final vectors of the last pair that looked for overlays
  MvArrDesc_s sad_zero;
  // A split by direction needs a second info set and match field. The stage splits by rows: it uses sad_match[BW] for
  // both directions, and neither of the other two.
  MvArrDesc_s sad_match[2];
  MvArrSetDesc_s info_tmp;

  // ---- What the MVR engine writes ----

  zod::algo::mv_post_proc::impl::Region mvr_buf;
  MvArrSetDesc_s mvr_mv[2];
  MvArrDesc_s mvr_xchk1;  // cross-check flags of its two passes
  MvArrDesc_s mvr_xchk2;
  MvArrDesc_s mvr_results;

  // ---- From call to call ----

  bool sequence_started;  // false from a frame number 0 until a pair has really been worked on
  bool first_frame;       // this is that pair
  int32_t gfb_en_x2;      // 2 when it came with half-resolution vectors, else 0
  zod::algo::mv_post_proc::impl::NextFrameWork last_call;
  zod::algo::mv_post_proc::impl::NextFrameWork this_call;

  // The smart and the scene fallback: see gate.h.
  uint32_t sf_factor;  // interpolation factor, 0 to kFullInterpolation
  uint32_t sf_prev_factor;
  bool sf_transition;    // the factor leaves 0 in this pair
  bool sf_skip;          // the pair is not worth interpolating
  bool sf_defer_scene;   // the scene fallback covers the transition
  bool scene_change;     // the classifier's last answer
  bool scene_hold;       // force a full fallback, without skipping
  bool scene_gfb_reset;  // the global fallback is to forget its history
  uint8_t scene_fb_frame_counter;
  bool scene_classify_armed;
  bool scene_classified_now;
  bool scene_fb_active;

  // ---- The pair's metadata. What a step does not write keeps its value, and is published again. ----

  bool skip;
  uint32_t is_first_black_border;
  black_border_ctx_t bb_ctx;
  black_border_coords_t bb_box;
  black_border_coords_t bb_block;
  black_border_coords_t bb_outer;
  bool scroll;
  zod::algo::GlobalFallbackResult gfb;
  GlobalFbkState gfb_state;
  int32_t lfb_edge_count;
  zod::algo::mv_post_proc::impl::MeanVector lfb_mean_mv[2];
  uint8_t gradient_filter_mode;
};

// ---- Kernels that take the context ----

// Block statistics. Each run moves stats[NEXT] to stats[PREV] and fills stats[NEXT] from the selected frame, so a run
// on the previous frame followed by one on the next leaves both right. Between preamble and prologue, the bands of
// the main step may run at the same time.
constexpr int kStatsOfNextFrame = 0;
constexpr int kStatsOfPrevFrame = 1;
ZOX_API void ZOD_find_image_stats(zod_mv_post_proc_ctx_t* ctx, int frame_selector);
ZOX_API void ZOD_find_image_stats_preamble(zod_mv_post_proc_ctx_t* ctx);
ZOX_API void ZOD_find_image_stats_main(zod_mv_post_proc_ctx_t* ctx, int frame_selector, int quota, int no_threads);
ZOX_API void ZOD_find_image_stats_prologue(zod_mv_post_proc_ctx_t* ctx);
