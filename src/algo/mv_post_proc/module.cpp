#include "algo/mv_post_proc/module.h"

#include <new>
#include <utility>

#include "algo/core/algo_desc.h"
#include "algo/mv_post_proc/memory.h"
#include "algo/mv_post_proc/pair.h"
#include "algo/runtime/module.h"
#include "engine/mvr/mvr_hw.h"
#include "zod_vtcm.h"
#include "zox/memory/align.h"
#include "zox/os/log.h"

namespace zod::algo::mv_post_proc::impl {
namespace {

using zod::utils::kAlgoScratchAlign;
using zox::DivUp;

// The scratch always has room for this frame, whose stride is its width.
constexpr uint32_t kMaxWidth = 2048;
constexpr uint32_t kMaxHeight = 1920;

constexpr modules::Drivers<Ctx> kDrivers = {
    .reference = MvPostProcSequentialRef,
    .reference_failed = "%s: Failed to run mv post proc reference\n",
    .sequential = MvPostProcSequential,
    .sequential_failed = "%s: Failed to run sequential mv post proc \n",
    .parallel = MvPostProcParallel,
    .parallel_failed = "%s: Failed to run parallel mv post proc\n",
    .too_few_threads =
        "%s: Failed to initialize mv post proc workers, at least %d threads are required in the worker pool\n",
};

uint32_t MeBufferSize() { return GetMeRequiredMemorySize(kMaxWidth, kMaxHeight, kMaxWidth); }
uint32_t McBufferSize() { return GetMcRequiredMemorySize(kMaxWidth, kMaxHeight); }
uint32_t MvrBufferSize() { return GetMvrBufRequiredMemorySize(kMaxWidth, kMaxHeight); }

bool Carve(zod::utils::ScratchArena& arena, uint32_t size, Region& region) {
  region.size = size;
  return arena.Alloc(size, kAlgoScratchAlign, &region.base) == ZOX_OK;
}

int32_t CheckUsecaseParams(const Usecase& usecase) {
  const FrameBufDim& dim = usecase.img_desc.dim;
  const bool valid = usecase.img_desc.format == kAlgoImgFormat420 && modules::IsSupportedSize(dim) &&
                     usecase.mv_desc == modules::GridOf(dim) && dim.stride >= dim.width && usecase.reserved == 0;
  return valid ? ZOX_OK : ZOX_FAILED;
}

bool BothHaveShape(const zod_algo_mv_bidir_t& pair, const zod_algo_mv_desc_t& shape) {
  return pair.backward.desc == shape && pair.forward.desc == shape;
}

bool OnGrid(const zod_algo_mv_t& field, const zod_algo_mv_desc_t& grid) {
  return field.desc.width == grid.width && field.desc.height == grid.height;
}

bool ShapesMatch(const InParams& in, const zod_algo_mv_post_proc_out_t& out, const Usecase& usecase) {
  const zod_algo_mv_desc_t& grid = usecase.mv_desc;
  const zod_algo_mv_desc_t half_grid = {grid.format, DivUp(grid.width, 2), DivUp(grid.height, 2)};
  return ImgDescEq(in.frame_prev->desc, usecase.img_desc, /*strict=*/false) &&
         ImgDescEq(in.frame_next->desc, in.frame_prev->desc, /*strict=*/true) && BothHaveShape(out.mv, grid) &&
         OnGrid(out.info, grid) && OnGrid(out.info2, grid) && BothHaveShape(*in.mv_in, grid) &&
         (in.mv_in_x2 == nullptr || BothHaveShape(*in.mv_in_x2, half_grid));
}

int32_t CheckProcScalingParams(const InParams& in, const OutParams& out) {
  if (in.super_res == nullptr) return ZOX_OK;
  if (in.frame_next_full_res == nullptr) {
    return ZOX_FAIL(ZOX_NULL_ARG, "%s: frame_next_full_res must be set if scaling is required\n");
  }
  if ((in.frame_prev_full_res == nullptr) != (out.frame_prev_upscaled == nullptr)) {
    return ZOX_FAIL(ZOX_NULL_ARG, "%s: frame_prev_upscaled must be set if frame_prev_full_res is set and vice-versa\n");
  }
  return ZOX_OK;
}

int32_t CheckProcParams(const zod_algo_resource_desc_t& resources, const InParams& in, const OutParams& out,
                        const Usecase& usecase) {
  if (resources.thread_group == nullptr || resources.vtcm == nullptr || in.frame_prev == nullptr ||
      in.frame_next == nullptr || in.mv_in == nullptr || in.mc_config == nullptr || out.out == nullptr) {
    return ZOX_FAIL(ZOX_NULL_ARG, "%s: Received Null parameter\n");
  }
  if (!ShapesMatch(in, *out.out, usecase)) return ZOX_FAIL(ZOX_FAILED, "%s: Invalid MV parameter\n");
  if (const int32_t status = CheckProcScalingParams(in, out))
    return ZOX_FAIL(status, "%s: Invalid Scaling parameters\n");
  if (!modules::HoldsEnoughVtcm(resources.vtcm)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Invalid Resource descriptors\n");
  }
  return ZOX_OK;
}

void Resolve(MvArrSetDesc_s (&sets)[2], const zod_algo_mv_bidir_t& pair) {
  sets[BW] = pair.backward.arrays;
  sets[FW] = pair.forward.arrays;
}

void PublishMetadata(const Ctx& c, zod_algo_mv_post_proc_out_t& out) {
  out.gfb_factor = c.gfb.factor;
  out.lfb_large_motion = c.gfb_state.large_motion;
  out.lfb_edge_count = c.lfb_edge_count;
  out.lfb_mean_bwd_x = c.lfb_mean_mv[BW].x;
  out.lfb_mean_bwd_y = c.lfb_mean_mv[BW].y;
  out.lfb_mean_fwd_x = c.lfb_mean_mv[FW].x;
  out.lfb_mean_fwd_y = c.lfb_mean_mv[FW].y;
  out.skip = c.skip;
  out.meta = {.valid = 1,
              .bb_box = c.bb_box,
              .bb_outer_box = c.bb_outer,
              .bb_blk_box = c.bb_block,
              .grad_filter_mode = c.gradient_filter_mode};
}

}  // namespace

MvPostProcImpl::~MvPostProcImpl() {
  if (scene_ != nullptr) zod_scene_detect_term(scene_);
}

void MvPostProcImpl::Init() {
  hw_mvr_supported_ = hw::mvr::Mvr::Supported();
  if (zod_scene_detect_init(&scene_) != ZOX_OK) {
    scene_ = nullptr;
    ZOX_LOG(ZOX_LOG_HIGH, "%s: Disabling scene detect, libraries unavailable", __func__);
  }
}

zod_buf_prop_t MvPostProcImpl::GetScratchReq() const {
  zod::utils::ScratchReq req;
  if (req.Init(kAlgoScratchAlign) != ZOX_OK)
    return ZOX_FAIL(zod_buf_prop_t{}, "%s: Unable to initialize scratch req\n");
  req.Add(sizeof(Ctx), alignof(Ctx));
  req.Add(MeBufferSize(), kAlgoScratchAlign);
  req.Add(McBufferSize(), kAlgoScratchAlign);
  if (hw_mvr_supported_) req.Add(MvrBufferSize(), kAlgoScratchAlign);
  uint32_t scene_size = 0;
  if (scene_ != nullptr &&
      zod_scene_detect_get_scratch_requirements(scene_, kMaxWidth, kMaxHeight, &scene_size) == ZOX_OK) {
    req.Add(scene_size, kAlgoScratchAlign);
  }
  return req.get_prop();
}

int32_t MvPostProcImpl::Config(const Usecase& usecase, const zod_buf_desc_t& scratch) {
  if (const int32_t status = CheckUsecaseParams(usecase)) return ZOX_FAIL(status, "%s: Unsupported usecase\n");
  zod::utils::ScratchArena arena;
  Ctx* carved;
  if (const int32_t status = modules::CarveContext(GetScratchReq(), scratch, arena, &carved)) return status;

  // The former context may lie in the same memory.
  ctx_ = nullptr;
  Ctx* const ctx = new (carved) Ctx();
  if (const int32_t status = ConfigCtx(*ctx, usecase.img_desc.dim, arena)) {
    return ZOX_FAIL(status, "%s: Failed to configure algo mv post proc context\n");
  }
  ctx_ = ctx;
  usecase_ = usecase;
  return ZOX_OK;
}

int32_t MvPostProcImpl::ConfigCtx(Ctx& c, const FrameBufDim& dim, zod::utils::ScratchArena& arena) const {
  Region region;
  if (!Carve(arena, MeBufferSize(), region))
    return ZOX_FAIL(ZOX_FAILED, "%s: Unable to allocate memory for Me Buffer\n");
  if (const int status = MeConfigCtx(c, dim.width, dim.height, dim.stride, region)) {
    return ZOX_FAIL(status, "%s: Failed to configure ME\n");
  }

  if (!Carve(arena, McBufferSize(), region))
    return ZOX_FAIL(ZOX_FAILED, "%s: Unable to allocate memory for Mc Buffer\n");
  if (const int status = McConfigCtx(c, dim.width, dim.height, region)) {
    return ZOX_FAIL(status, "%s: Failed to configure MC\n");
  }
  c.dim = dim;
  ResetMetadata(c);

  if (hw_mvr_supported_) {
    if (!Carve(arena, MvrBufferSize(), region)) {
      return ZOX_FAIL(ZOX_FAILED, "%s: Unable to allocate memory for buffer used by Mvr\n");
    }
    if (const int status = MvrBufConfigCtx(c, dim.width, dim.height, region)) {
      return ZOX_FAIL(status, "%s: Failed to configure buffers used by Mvr\n");
    }
  }

  if (scene_ != nullptr) {
    uint32_t size = 0;
    if (zod_scene_detect_get_scratch_requirements(scene_, dim.width, dim.height, &size) != ZOX_OK) return ZOX_FAILED;
    if (!Carve(arena, size, region)) return ZOX_FAIL(ZOX_FAILED, "%s: Unable to allocate memory for scene detect\n");
    if (zod_scene_detect_config(scene_, dim.width, dim.height, region.base, size) != ZOX_OK) return ZOX_FAILED;
  }
  return ZOX_OK;
}

int32_t MvPostProcImpl::PrepareCtx(const zod_algo_resource_desc_t& resources, const InParams& in,
                                   const OutParams& out) {
  if (ctx_ == nullptr) return ZOX_FAILED;
  if (out.out->info.desc.format != kInfoFormat || out.out->info2.desc.format != kInfoFormatAux) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Failed to resolve descriptors\n");
  }

  Ctx& c = *ctx_;
  c.in_ctrl = in.in_ctrl;
  c.mc_config = in.mc_config;
  // After a gap, the last call's next frame is not this call's previous one.
  if (in.frame_seq_no - c.frame_seq_no != 1) c.last_call = {};
  c.frame_seq_no = in.frame_seq_no;
  c.in_frame_rate = -1;
  c.blk_size = kBlockSize;
  c.num_workers = modules::WorkerCount(usecase_.num_threads);
  c.vtcm = resources.vtcm;
  c.vtcm_size = zod_vtcm_get_size(resources.vtcm);
  c.scene = scene_;
  c.gradient_filter_mode = 0;

  c.me_enable = usecase_.me_enable != 0;
  c.full_search_me = usecase_.full_search_me != 0;
  c.gpu_mbi = usecase_.gpu_mbi != 0;
  c.has_mv_x2 = in.mv_in_x2 != nullptr;
  c.merge_2x_enable = (in.in_ctrl.feature_flags & kMcFeatureCamera) != 0;
  c.mv_negate_dir = usecase_.mv_dir == kMvDirectionForward;
  c.mv_negate_enable = c.mv_negate_dir || usecase_.mv_dir == kMvDirectionBackward;
  MeSetConfigControls(c);

  c.dim = in.frame_prev->desc.dim;  // its stride need not be that of the use case
  c.frame[PREV] = in.frame_prev->frame;
  c.frame[NEXT] = in.frame_next->frame;
  c.hw_mvr = in.hw_mvr;
  c.use_hw_mvr = in.hw_mvr != nullptr && hw_mvr_supported_ && usecase_.hw_mvr_enable != 0 && MvrTakesFrames(c);
  Resolve(c.mv_in, *in.mv_in);
  if (c.has_mv_x2) Resolve(c.mv_in_x2, *in.mv_in_x2);
  Resolve(c.mv_out, out.out->mv);
  c.info = out.out->info.arrays;
  c.info_aux = out.out->info2.arrays;

  c.super_res_only = in.super_res_only != 0;
  c.super_res_done = false;
  c.super_res = in.super_res;
  c.full_res[PREV] = in.frame_prev_full_res;
  c.full_res[NEXT] = in.frame_next_full_res;
  c.upscaled[PREV] = out.frame_prev_upscaled;
  c.upscaled[NEXT] = out.frame_next_upscaled;
  return ZOX_OK;
}

int32_t MvPostProcImpl::Process(const zod_algo_resource_desc_t& resources, const InParams& in, const OutParams& out) {
  // Also for a call that is refused: the caller's frames move on all the same.
  if (ctx_ != nullptr) ctx_->last_call = std::exchange(ctx_->this_call, {});

  if (const int32_t status = CheckProcParams(resources, in, out, usecase_)) {
    return ZOX_FAIL(status, "%s: Invalid process parameters\n");
  }
  if (const int32_t status = PrepareCtx(resources, in, out)) {
    return ZOX_FAIL(status, "%s: Failed to prepare algo context for processing\n");
  }

  if (const int32_t status = kDrivers.Run(ctx_, in.use_ref, ctx_->num_workers, *resources.thread_group)) return status;
  PublishMetadata(*ctx_, *out.out);
  return ZOX_OK;
}

}  // namespace zod::algo::mv_post_proc::impl

using namespace zod::algo::mv_post_proc::impl;
namespace modules = zod::algo::modules;

int32_t zod_algo_mv_post_proc_init(zod_algo_mv_post_proc_t* handle) {
  const int32_t status = modules::Create(handle);
  if (status == ZOX_OK) (*handle)->Init();
  return status == ZOX_FAILED ? ZOX_FAIL(status, "%s: Failed to initialize mv post proc implementation\n") : status;
}

void zod_algo_mv_post_proc_get_scratch_req(zod_buf_prop_t* out, const zod_algo_mv_post_proc_t* handle,
                                           const Usecase* usecase) {
  if (out == nullptr) return;
  *out = handle != nullptr && *handle != nullptr && usecase != nullptr ? (*handle)->GetScratchReq() : zod_buf_prop_t{};
}

void zod_algo_mv_post_proc_get_vtcm_req(zod_vtcm_params* out, const Usecase* usecase, const zod_vtcm_info* info) {
  modules::GetVtcmReq(out, usecase, info);
}

int32_t zod_algo_mv_post_proc_config(zod_algo_mv_post_proc_t* handle, const Usecase* usecase,
                                     const zod_buf_desc_t* scratch) {
  return modules::Call(handle, &MvPostProcImpl::Config, usecase, scratch);
}

int32_t zod_algo_mv_post_proc_process(zod_algo_mv_post_proc_t* handle, const zod_algo_resource_desc_t* resources,
                                      const InParams* in, const OutParams* out) {
  return modules::Call(handle, &MvPostProcImpl::Process, resources, in, out);
}

void zod_algo_mv_post_proc_destroy(zod_algo_mv_post_proc_t* handle) { modules::Destroy(handle); }
