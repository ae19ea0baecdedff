// The module's exported functions: checks, scratch, and the choice among the three forms.
#include <algorithm>
#include <cstring>
#include <new>

#include "algo/core/blk_info.h"
#include "algo/core/mv_array.h"
#include "algo/core/scratch.h"
#include "algo/mv_interp/output.h"
#include "algo/runtime/module.h"
#include "zod_algo_mv_interp.h"
#include "zod_vtcm.h"
#include "zox/memory/align.h"

namespace zod::algo::mv_interp::impl {

using Usecase = zod_algo_mv_interp_usecase_params_t;
using InParams = zod_algo_mv_interp_in_params_t;
using OutParams = zod_algo_mv_interp_out_params_t;

// Config lays the context and its arrays out in the caller's scratch, and Process makes one output
// per call from them. The object does not own that memory, so the scratch has to stay valid and
// untouched between calls. The context also carries the loaded pair from one output to the next,
// which is why the outputs of a pair start with index 0.
class MvInterpImpl {
 public:
  int32_t Config(const Usecase& usecase, const zod_buf_desc_t& scratch);
  int32_t Process(const zod_algo_resource_desc_t& resource, const InParams& in, const OutParams& out_params);

 private:
  MvInterpCtx* ctx_ = nullptr;  // in the scratch; null while there is no configuration
  // The configuration that ctx_ was carved for. Process compares the descriptors of each call with
  // it.
  Usecase usecase_ = {};
};

namespace {

// Process passes use_ref, the worker count and the thread group to Run, which picks the driver
// from them.
constexpr modules::Drivers<MvInterpCtx> kDrivers = {
    .reference = MvInterpSequentialRef,
    .reference_failed = "%s: Failed to run mv interp reference\n",
    .sequential = MvInterpSequential,
    .sequential_failed = "%s: Failed to run sequential mv interp\n",
    .parallel = MvInterpParallel,
    .parallel_failed = "%s: Failed to run parallel mv_interp\n",
    .too_few_threads =
        "%s: Failed to initialize mv_interp workers, at least %d threads are required in the worker pool\n",
};

constexpr uint32_t kElementBytes = 2;

// The arrays behind the context, in their order in the scratch. Each is a set of three levels or a single field.
struct ScratchArray {
  // An entry names one of the two and leaves the other null; BytesOf and CarveArrays test `set` to
  // tell which.
  MvArrSetDesc_s MvInterpCtx::*set;
  MvArrDesc_s MvInterpCtx::*field;
};

// Both the size request and the carving walk this table, so the two agree in sizes and order. A
// new array of the context that lives in the scratch needs an entry here, or its descriptor stays
// without a buffer.
constexpr ScratchArray kScratchArrays[] = {
    {.set = &MvInterpCtx::mv_bwd},
    {.set = &MvInterpCtx::mv_fwd},
    {.set = &MvInterpCtx::info},
    {.set = &MvInterpCtx::info_aux},
    {.field = &MvInterpCtx::mv_bwd_prj_copy},
    {.field = &MvInterpCtx::mv_fwd_prj_copy},
    {.set = &MvInterpCtx::info_snap},
    {.set = &MvInterpCtx::blend_raw},
    {.field = &MvInterpCtx::info_work},
    {.field = &MvInterpCtx::prj_flags},
    {.field = &MvInterpCtx::info_prj},
    {.field = &MvInterpCtx::info_lfb_backup},
    {.field = &MvInterpCtx::info_lfb_scratch},
};

// A set takes room for its whole pyramid, a field for one level. The grid is that of the input
// vectors in both uses, because CheckUsecaseParams demands the same grid for the other arrays.
uint32_t BytesOf(const ScratchArray& array, const zod_algo_mv_desc_t& grid) {
  return array.set != nullptr ? MvArrayGetBufSize(kElementBytes, grid.width, grid.height, /*pyramid=*/true)
                              : MvArrDescGetAllocBufSize(kElementBytes, grid.width, grid.height);
}

zod_buf_prop_t GetScratchReq(const Usecase& usecase) {
  zod::utils::ScratchReq req;
  if (req.Init(zod::utils::kAlgoScratchAlign) != ZOX_OK) {
    ZOX_ERROR("%s: Unable to initialize scratch req\n");
    return {};
  }
  // The context comes first and the arrays follow, the order in which Config carves them.
  req.Add(sizeof(MvInterpCtx), alignof(MvInterpCtx));
  for (const ScratchArray& array : kScratchArrays) req.Add(BytesOf(array, usecase.in_mv_desc), req.min_align);
  return req.get_prop();
}

// They are cleared: an output that comes without a first one before it must find no stray vectors.
bool CarveArrays(MvInterpCtx& ctx, const zod_algo_mv_desc_t& grid, zod::utils::ScratchArena& arena) {
  for (const ScratchArray& array : kScratchArrays) {
    const uint32_t bytes = BytesOf(array, grid);
    uint8_t* buffer;
    // A failure here leaves the context half set up. Config has then not yet published it in ctx_,
    // so Process will refuse to run.
    if (arena.Alloc(bytes, arena.min_align, &buffer) != ZOX_OK || buffer == nullptr) return false;
    const int status =
        array.set != nullptr
            ? MvArrayBufSetup(&(ctx.*array.set), kElementBytes, grid.width, grid.height, true, buffer, bytes)
            : MvArrDescBufSetup(&(ctx.*array.field), kElementBytes, grid.width, grid.height, buffer, bytes);
    if (status != 0) return false;
    std::memset(buffer, 0, bytes);
  }
  return true;
}

int32_t CheckUsecaseParams(const Usecase& usecase) {
  const FrameBufDim& dim = usecase.img_desc.dim;
  if (!modules::IsSupportedSize(dim)) return ZOX_FAILED;
  const zod_algo_mv_desc_t grid = modules::GridOf(dim);
  for (const zod_algo_mv_desc_t& desc :
       {usecase.in_mv_desc, usecase.in_info_desc, usecase.out_mv_desc, usecase.out_blend_desc, usecase.out_fb_desc}) {
    // With the five descriptors equal to the grid of the picture size, later code may size its
    // arrays from in_mv_desc alone.
    if (desc != grid) return ZOX_FAILED;
  }
  return ZOX_OK;
}

// The format of the second info field is left to ResolveDescriptors.
bool HaveShapesOf(const Usecase& usecase, const zod_algo_mv_post_proc_out_t& pair,
                  const zod_algo_mv_interp_out_t& out) {
  // The scratch arrays were sized for the use case, so a call with another grid would not fit
  // them. For the second info field just width and height are compared.
  return pair.mv.forward.desc == usecase.in_mv_desc && pair.mv.backward.desc == usecase.in_mv_desc &&
         pair.info.desc == usecase.in_info_desc && pair.info2.desc.width == usecase.in_info_desc.width &&
         pair.info2.desc.height == usecase.in_info_desc.height && out.mv.forward.desc == usecase.out_mv_desc &&
         out.mv.backward.desc == usecase.out_mv_desc && out.blend_map.desc == usecase.out_blend_desc &&
         out.fb_map.desc == usecase.out_fb_desc;
}

int32_t CheckProcParams(const zod_algo_resource_desc_t& resource, const InParams& in,
                        const zod_algo_mv_interp_out_t* out, const Usecase& usecase) {
  // These come first because the checks below, and the steps after them, read through the
  // pointers.
  if (resource.thread_group == nullptr || resource.vtcm == nullptr || in.mv_post_proc_out == nullptr ||
      in.mc_config == nullptr || out == nullptr) {
    return ZOX_FAIL(ZOX_NULL_ARG, "%s: Received Null parameter\n");
  }
  // A position of -1 asks for even spacing: the phase is then worked out from interp_idx and
  // num_interp_frames, so the first of three outputs lies at a quarter of kPhaseNext. Values from
  // 0 to kPhaseNext are taken as the phase itself, and the frame count is not checked for them.
  if (in.interp_pos < -1 || in.interp_pos > kPhaseNext ||
      (in.interp_pos == -1 && in.top_in.num_interp_frames == UINT32_MAX)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Invalid initial interpolation position\n");
  }
  if (!HaveShapesOf(usecase, *in.mv_post_proc_out, *out)) return ZOX_FAIL(ZOX_FAILED, "%s: Invalid MV parameter\n");
  if (!modules::HoldsEnoughVtcm(resource.vtcm)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Invalid Resource descriptors\n");
  }
  return ZOX_OK;
}

void TakeCallValues(MvInterpCtx& c, const Usecase& usecase, zod_vtcm_ctx* vtcm, const InParams& in) {
  const zod_algo_mv_post_proc_out_t& pair = *in.mv_post_proc_out;
  c.top_in = in.top_in;
  // The context keeps the pointer and not the settings, so they must stay in place while the
  // drivers run.
  c.mc_config = in.mc_config;
  c.pass_word = in.pass_word;
  c.interp_idx = in.interp_idx;
  // May still be -1 here. The drivers replace it with the real phase before the stages use it.
  c.interp_pos = in.interp_pos;
  c.no_threads = modules::WorkerCount(usecase.no_threads);
  c.frame_dim = usecase.img_desc.dim;
  c.vtcm = vtcm;
  c.vtcm_size = zod_vtcm_get_size(vtcm);
  // This value counts when the pair is loaded. For its later outputs the stages put
  // gfb_factor_saved in its place, so that a factor raised during one output carries over to the
  // next.
  c.gfb_factor = pair.gfb_factor;
  c.lfb_large_motion = pair.lfb_large_motion;
  c.lfb_edge_count = pair.lfb_edge_count;
  c.lfb_mean_bwd_x = pair.lfb_mean_bwd_x;
  c.lfb_mean_bwd_y = pair.lfb_mean_bwd_y;
  c.lfb_mean_fwd_x = pair.lfb_mean_fwd_x;
  c.lfb_mean_fwd_y = pair.lfb_mean_fwd_y;
  // Unless the phase is already that of the next frame, a nonzero value ends the output before the
  // stages with left_equiv set. The pair is not loaded then, and pair_due stays set for a later
  // output that needs it.
  c.smart_fb_repeat = pair.skip;
  c.bb_box = pair.meta.bb_box;
  c.bb_outer_box = pair.meta.bb_outer_box;
  c.bb_blk_box = pair.meta.bb_blk_box;
}

// All other formats have been compared with those of the use case.
bool ResolveDescriptors(MvInterpCtx& c, const zod_algo_mv_post_proc_out_t& pair, const zod_algo_mv_interp_out_t& out) {
  if (pair.info2.desc.format != kInfoFormatAux) {
    ZOX_LOG(ZOX_LOG_ERROR, "Failed to resolve descriptors\n");
    return false;
  }
  c.in_mv_bwd = pair.mv.backward.arrays;
  c.in_mv_fwd = pair.mv.forward.arrays;
  c.in_info = pair.info.arrays;
  c.in_info_aux = pair.info2.arrays;
  // Of the output vectors just the finest level is taken, whereas the blend and fallback maps are
  // passed on as whole sets.
  c.out_mv_bwd = out.mv.backward.arrays.level[0];
  c.out_mv_fwd = out.mv.forward.arrays.level[0];
  c.out_blend_map = out.blend_map.arrays;
  c.out_fb_map = out.fb_map.arrays;
  return true;
}

void FillBuffer(uintptr_t address, uint8_t value, size_t bytes) {
  std::fill_n(reinterpret_cast<uint8_t*>(address), bytes, value);
}

}  // namespace

int32_t MvInterpImpl::Config(const Usecase& usecase, const zod_buf_desc_t& scratch) {
  // Up to the reset of ctx_ below, a refusal leaves the previous configuration in force.
  if (CheckUsecaseParams(usecase) != ZOX_OK) return ZOX_FAIL(ZOX_FAILED, "%s: Unsupported usecase\n");
  zod::utils::ScratchArena arena;
  MvInterpCtx* carved;
  if (const int32_t status = modules::CarveContext(GetScratchReq(usecase), scratch, arena, &carved)) return status;

  ctx_ = nullptr;  // the old context may lie in this very scratch
  // The context is built in place in the scratch, with its members initialised, before the arrays
  // are attached. If that fails, ctx_ remains null and the object counts as not configured.
  if (!CarveArrays(*new (carved) MvInterpCtx{}, usecase.in_mv_desc, arena)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Failed to configure algo mv interp context\n");
  }
  ctx_ = carved;
  usecase_ = usecase;
  return ZOX_OK;
}

int32_t MvInterpImpl::Process(const zod_algo_resource_desc_t& resource, const InParams& in,
                              const OutParams& out_params) {
  // Also for a call that is refused: the pair's later outputs must not be made of the pair before.
  if (ctx_ != nullptr && in.interp_idx == 0) ctx_->pair_due = true;

  zod_algo_mv_interp_out_t* const out = out_params.mv_interp_out;
  // This has to precede ResolveDescriptors and TakeCallValues, which dereference the pair and the
  // output without tests of their own.
  if (const int32_t status = CheckProcParams(resource, in, out, usecase_)) {
    return ZOX_FAIL(status, "%s: Invalid process parameters\n");
  }
  if (ctx_ == nullptr || !ResolveDescriptors(*ctx_, *in.mv_post_proc_out, *out)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Failed to prepare algo context for processing\n");
  }
  TakeCallValues(*ctx_, usecase_, resource.vtcm, in);
  // On a failure the fields of `out` below keep their former values, though the maps may already
  // have been written.
  if (const int32_t status = kDrivers.Run(ctx_, in.use_ref, ctx_->no_threads, *resource.thread_group)) return status;

  // The phases are read back from the context because the drivers may have changed them: -1 has
  // become a real phase, and a fallback may have pulled it toward one of the input frames. A
  // caller should use these values and not the position it passed in.
  out->left_equiv = ctx_->left_equiv;
  out->right_equiv = ctx_->right_equiv;
  out->meta = in.mv_post_proc_out->meta;
  out->interp_pos = ctx_->interp_pos;
  out->interp_pos_lfb = ctx_->interp_pos_lfb;
  out->interp_idx = ctx_->interp_idx;
  return ZOX_OK;
}

}  // namespace zod::algo::mv_interp::impl

using namespace zod::algo;
using namespace zod::algo::mv_interp::impl;

int32_t zod_algo_mv_interp_init(zod_algo_mv_interp_t* handle) {
  const int32_t status = modules::Create(handle);
  // The message is written for ZOX_FAILED alone; other codes go back to the caller as they are.
  return status == ZOX_FAILED ? ZOX_FAIL(status, "%s: Failed to initialize mv interp implementation\n") : status;
}

void zod_algo_mv_interp_destroy(zod_algo_mv_interp_t* handle) { modules::Destroy(handle); }

void zod_algo_mv_interp_get_scratch_req(zod_buf_prop_t* out, const Usecase* usecase) {
  // Without a use case the request is empty, and without a destination nothing happens.
  if (out != nullptr) *out = usecase != nullptr ? GetScratchReq(*usecase) : zod_buf_prop_t{};
}

void zod_algo_mv_interp_get_vtcm_req(zod_vtcm_params* out, const Usecase* usecase, const zod_vtcm_info* available) {
  modules::GetVtcmReq(out, usecase, available);
}

int32_t zod_algo_mv_interp_config(zod_algo_mv_interp_t* handle, const Usecase* usecase, const zod_buf_desc_t* scratch) {
  return modules::Call(handle, &MvInterpImpl::Config, usecase, scratch);
}

int32_t zod_algo_mv_interp_process(zod_algo_mv_interp_t* handle, const zod_algo_resource_desc_t* resource,
                                   const InParams* in, const OutParams* out) {
  return modules::Call(handle, &MvInterpImpl::Process, resource, in, out);
}

// Makes an output that repeats the earlier frame, with no handle, context or stages: no motion,
// and fallback at full strength throughout. The closing assignment carries over the three buffer
// descriptions and returns the members it does not name, such as the phases and `meta`, to their
// defaults, so nothing of a former output remains.
int32_t zod_algo_mv_interp_get_left_equiv_map(zod_algo_mv_interp_out_t* out) {
  if (out == nullptr) return ZOX_NULL_ARG;
  // One fill clears both directions, which relies on their buffers having equal size and lying
  // together from buf_address on. The doubling is done in size_t so that a large 32-bit size does
  // not wrap.
  FillBuffer(out->mv.buf_address, 0, 2 * size_t{out->mv.backward.buf_size});
  FillBuffer(out->blend_map.buf_address, kFullWeight, out->blend_map.buf_size);
  FillBuffer(out->fb_map.buf_address, kFullFallback, out->fb_map.buf_size);
  *out = {.left_equiv = 1, .mv = out->mv, .blend_map = out->blend_map, .fb_map = out->fb_map};
  return ZOX_OK;
}
