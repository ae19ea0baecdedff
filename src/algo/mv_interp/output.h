// Makes the vectors and maps of one output, in three forms that give the same result (but for how a partly visible
// last block column is clipped):
//
//   MvInterpSequentialRef   on the calling thread, without fast memory
//   MvInterpSequential      on the calling thread
//   MvInterpParallel        the two directions side by side where that pays
//
// The order of steps stands once: output.cpp has the decisions before and after, stages.cpp the kernels between them.
// Fields stay where they are; of the fast memory the stages only reserve their kernels' work areas.
#pragma once

#include <cstdint>

#include "algo/runtime/flow.h"
#include "heap_tab.h"
#include "zod_algo_desc.h"
#include "zod_mc_config.h"

namespace zod::algo::mv_interp::impl {

// Lies in the module's scratch, like the fields that it describes. Of a set, only level 0 is used.
struct MvInterpCtx {
  // Given with each call.
  McConfigParams top_in;
  const McConfig* mc_config;
  uint32_t pass_word;
  int32_t interp_idx;
  int32_t no_threads;
  heap_tab_t heap;
  zod_vtcm_ctx* vtcm;
  uint32_t vtcm_size;
  FrameBufDim frame_dim;
  int32_t gfb_factor;
  uint32_t smart_fb_repeat;
  black_border_coords_t bb_box;
  black_border_coords_t bb_outer_box;
  black_border_coords_t bb_blk_box;
  int32_t lfb_large_motion;
  int32_t lfb_edge_count;
  int32_t lfb_mean_bwd_x;
  int32_t lfb_mean_bwd_y;
  int32_t lfb_mean_fwd_x;
  int32_t lfb_mean_fwd_y;
  MvArrSetDesc_s in_mv_bwd;
  MvArrSetDesc_s in_mv_fwd;
  MvArrSetDesc_s in_info;
  MvArrSetDesc_s in_info_aux;

  // The result; the fields and maps are the caller's.
  MvArrDesc_s out_mv_bwd;
  MvArrDesc_s out_mv_fwd;
  MvArrSetDesc_s out_fb_map;
  MvArrSetDesc_s out_blend_map;
  uint32_t left_equiv;
  uint32_t right_equiv;
  int32_t interp_pos;      // comes in as asked for, and goes out as used
  int32_t interp_pos_lfb;  // of blocks that fell back

  // Kept from one output of a frame pair to the next.
  bool pair_due;  // the pair's first output has come, but none has needed its fields yet
  MvArrSetDesc_s mv_bwd;
  MvArrSetDesc_s mv_fwd;
  MvArrSetDesc_s info;
  MvArrSetDesc_s info_aux;
  MvArrDesc_s info_prj;      // `info` as the projection stage leaves it; its occlusion marks of phase 0 carry on
  int32_t gfb_factor_saved;  // the local fallback update may have raised the pair's factor
  int32_t lfb_escalate;

  // Made anew for each output.
  MvArrDesc_s prj_flags;
  MvArrSetDesc_s info_snap;  // of info_prj, later of info_work
  MvArrDesc_s mv_bwd_prj_copy;
  MvArrDesc_s mv_fwd_prj_copy;
  MvArrDesc_s info_work;
  MvArrSetDesc_s blend_raw;  // before modulation
  // Working fields of the local fallback update; before that the projection stage borrows them.
  MvArrDesc_s info_lfb_backup;
  MvArrDesc_s info_lfb_scratch;
};

using OutputFlow = Flow<MvInterpCtx>;

// They fail without a context, when fast memory is refused, or when a step fails.
int32_t MvInterpSequentialRef(MvInterpCtx* ctx);
int32_t MvInterpSequential(MvInterpCtx* ctx);
int32_t MvInterpParallel(zod::utils::ZodWorkers<MvInterpCtx>& workers);

// The two stages; `t_prj` is the phase that the vectors are carried to. One that is refused a work area logs it, skips
// its remaining steps and returns false.
bool MVProjection(OutputFlow& flow, int32_t t_prj);
bool MVInterpolationProcessing(OutputFlow& flow, int32_t t_prj);

}  // namespace zod::algo::mv_interp::impl
