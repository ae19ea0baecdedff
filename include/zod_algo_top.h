// The software algorithm as one object: from a frame pair and its motion metadata to an output frame.
//
//   init, get_scratch_req, config (again for each use case), process for each output, destroy
//
// A call runs these modules, on threads of the object's own and with the fast memory held:
//
//   module                | runs                                           | makes
//   metadata parsers      | for index 0, unless full search is on          | the incoming vectors
//   post-processing       | for index 0                                    | the pair's trusted vectors
//   vector interpolation  | when the pair has frames to interpolate        | the motion at the output's phase
//   frame interpolation   | when a frame is wanted and no input will do    | the picture
//
// So the call with index 0 carries the pair, and the later ones live on its results; when it has
// failed before vector interpolation, they fail with the same status. One thread at a time drives an
// object.
#pragma once

#include <cstdint>

#include "zod_algo_desc.h"
#include "zod_mbi.h"
#include "zod_mc_config.h"
#include "zox/types.h"

struct super_res_ctx_impl;
namespace zod::hw::mvr {
class Mvr;
}

namespace zod::algo::top {

namespace impl {
class AlgoTopImpl;
}

// The functions below use `handle` only; the other two members are the owner's to keep.
struct AlgoTop {
  impl::AlgoTopImpl* handle = nullptr;
  bool initialized = false;
  void* stack_mem = nullptr;
};

}  // namespace zod::algo::top

struct zod_algo_top_usecase_params_t {
  zod_algo_img_desc_t img_desc;
  uint32_t mv_direction;    // a kMvDirection
  zod_mbi_desc_t mbi_desc;  // its grid is that of all vector fields
  zod_mbi_desc_t mbi_low_res_desc;
  uint32_t num_threads;  // not 0; at most 6 are used
  uint32_t use_ref;      // run the modules' reference forms
  uint32_t me_enable;    // improve the vectors by motion estimation
  uint32_t use_hw_mvr;   // refine on the MVR engine
  uint32_t full_search_me;
};

struct zod_algo_top_in_params_t {
  McConfigParams mc_config_params;
  uint32_t copy_left;      // draw the output even when it equals the previous frame
  uint32_t copy_right;     // the same for the next frame
  uint32_t interp_bypass;  // declare the output equal to the previous frame, unless its phase is 256; only upscale.
                           // The same for all outputs of a pair: else the later ones are drawn with an earlier pair's
                           // vectors
  const zod_algo_img_t* frame_prev;
  const zod_algo_img_t* frame_next;
  image_t* frame_prev_full_res;  // the inputs of super resolution, or null
  image_t* frame_next_full_res;
  const zod_mbi_t* mbi_fwd;
  const zod_mbi_t* mbi_bwd;
  const zod_mbi_t* mbi_low_res_fwd;  // used only when both are given
  const zod_mbi_t* mbi_low_res_bwd;
  const McConfig* mc_config;
  super_res_ctx_impl** super_res;  // null without scaling
  uint32_t frame_num;              // of the pair; 0 starts a sequence
  int32_t interp_idx;              // of the output within the pair
  int32_t interp_pos;              // its phase, 0 to 256; -1 spaces the outputs evenly
  zod::hw::mvr::Mvr* mvr;          // may be null
};

// Whether the output equals one of the two input frames.
struct zod_algo_top_equiv_t {
  uint8_t left;
  uint8_t right;
};

struct zod_algo_top_out_params_t {
  zod_algo_img_t* frame;                    // null: no picture is drawn
  zod_algo_top_equiv_t* equiv;              // required
  zod_algo_mv_interp_out_t* mv_interp_out;  // null: the caller does not need the vectors
  image_t* frame_prev_upscaled;             // the outputs of super resolution, or null
  image_t* frame_next_upscaled;
};

// The bytes of `stack_mem`, for a caller that wants to provide the threads' stacks.
ZOX_API uint32_t zod_algo_top_get_obj_mem_size();
ZOX_API int32_t zod_algo_top_init(zod::algo::top::AlgoTop* top, void* stack_mem);
// Waits for a posted call and frees everything; `handle` keeps its value.
ZOX_API void zod_algo_top_destroy(zod::algo::top::AlgoTop* top);

// All zero for a null argument.
ZOX_API void zod_algo_top_get_scratch_req(zod_buf_prop_t* req, const zod::algo::top::AlgoTop* top,
                                          const zod_algo_top_usecase_params_t* usecase);
// The shape that a caller's own `mv_interp_out` must have.
ZOX_API void zod_algo_top_get_mv_interp_out_desc(zod_algo_mv_interp_out_desc_t* desc,
                                                 const zod_algo_top_usecase_params_t* usecase);

// A refused use case or scratch leaves the last configuration working. After any later failure,
// processing fails until a configuration succeeds.
ZOX_API int32_t zod_algo_top_config(zod::algo::top::AlgoTop* top, const zod_algo_top_usecase_params_t* usecase,
                                    const zod_buf_desc_t* scratch);

// One output: zod_algo_top_process_async, then zod_algo_top_wait.
ZOX_API int32_t zod_algo_top_process(zod::algo::top::AlgoTop* top, const zod_algo_top_in_params_t* in,
                                     const zod_algo_top_out_params_t* out);
// Posts the call; refused while another is posted. The two records are copied, not what they point to.
ZOX_API int32_t zod_algo_top_process_async(zod::algo::top::AlgoTop* top, const zod_algo_top_in_params_t* in,
                                           const zod_algo_top_out_params_t* out);
// Waits for the posted call and stores its status, unless `status` is null.
ZOX_API void zod_algo_top_wait(zod::algo::top::AlgoTop* top, int32_t* status);
