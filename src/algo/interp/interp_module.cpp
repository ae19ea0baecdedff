// The exported functions of frame interpolation: checks, scratch, and the choice of a driver.
#include <algorithm>

#include "algo/core/algo_desc.h"
#include "algo/core/scratch.h"
#include "algo/interp/interp_drivers.h"
#include "algo/runtime/module.h"
#include "zod_algo_interp.h"
#include "zod_vtcm.h"
#include "zox/memory/align.h"
#include "zox/os/log.h"

namespace zod::algo::interp::impl {

using Usecase = zod_algo_interp_usecase_params_t;
using InParams = zod_algo_interp_in_params_t;
using OutParams = zod_algo_interp_out_params_t;

namespace {

// Process hands this table to Run together with use_ref and the worker count, so adding or
// replacing a driver needs no change there.
constexpr modules::Drivers<InterpCtx> kDrivers = {
    .reference = FrameInterpSequentialRef,
    .reference_failed = "%s: Failed to run interp reference\n",
    .sequential = FrameInterpSequential,
    .sequential_failed = "%s: Failed to run sequential interp\n",
    .parallel = FrameInterpParallel,
    .parallel_failed = "%s: Failed to run parallel interp\n",
    .too_few_threads = "%s: Failed to initialize interp workers, at least %d threads are required in the worker pool\n",
};

// 1, 2 or 4; 0 for 0.
uint32_t GetNumThreads(const Usecase& usecase) {
  // Three threads fall back to 2, and counts above the maximum are cut to it: 5 gives 4.
  return usecase.num_threads == 3 ? 2 : std::min(usecase.num_threads, kMaxInterpThreads);
}

// Both the reported requirement and the allocation in Config use this, so the two cannot drift
// apart. It works from the resolved thread count, so 3 asks for as much as 2.
uint32_t KernelScratchBytes(const Usecase& usecase) {
  return FrameInterpolation_GetScratchSize(GetNumThreads(usecase));
}

// Lists the blocks in the order Config carves them: the context first, then the kernels' scratch.
// A failed Init yields an empty requirement.
zod_buf_prop_t GetScratchReq(const Usecase& usecase) {
  utils::ScratchReq req;
  if (req.Init(kInterpScratchAlign) != ZOX_OK) {
    ZOX_ERROR("%s: Unable to initialize scratch req\n");
    return {};
  }
  // The size is rounded up so that the kernels' scratch behind an aligned context starts aligned
  // as well.
  req.Add(zox::AlignUp(sizeof(InterpCtx), kInterpScratchAlign), alignof(InterpCtx));
  req.Add(KernelScratchBytes(usecase), kInterpScratchAlign);
  return req.get_prop();
}

// The frame size decides the one grid that the vectors, the blend map and the fallback map all
// have to match. The thread count is not looked at here, so a count of 0 passes and is refused in
// Process.
int CheckUsecaseParams(const Usecase& usecase) {
  const FrameBufDim& dim = usecase.img_desc.dim;
  const zod_algo_mv_desc_t grid = modules::GridOf(dim);
  const zod_algo_mv_interp_out_desc_t& fields = usecase.mv_interp_out_desc;
  const bool frames_fit = usecase.img_desc.format == kAlgoImgFormat420 && modules::IsSupportedSize(dim);
  return frames_fit && fields.mv == grid && fields.blend_map == grid && fields.fb_map == grid ? ZOX_OK : ZOX_FAILED;
}

int CheckProcImgParams(const InParams& in, const OutParams& out, const Usecase& usecase) {
  const zod_algo_img_desc_t& prev = in.prev_img->desc;
  const zod_algo_img_desc_t& current = out.out_img->desc;
  if (!ImgDescEq(current, usecase.img_desc, /*strict=*/false)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Current frame not consistent with the usecase image descriptor\n");
  }
  if (!ImgDescEq(prev, usecase.img_desc, /*strict=*/false)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Previous frame not consistent with the usecase image descriptor\n");
  }
  // The context carries the dimensions of the previous and the output frame only, so the next
  // frame has to agree strictly with the previous one.
  if (!ImgDescEq(in.next_img->desc, prev, /*strict=*/true)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Next frame not consistent with the previous frame\n");
  }
  // Strides get a comparison of their own, between the output and the previous frame.
  if (current.dim.stride != prev.dim.stride) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Previous frame rowpitch must match current frame\n");
  }
  return ZOX_OK;
}

int CheckProcParams(const zod_algo_resource_desc_t& resources, const InParams& in, const OutParams& out,
                    const Usecase& usecase) {
  // Has to come first, since the checks below and MakeContext follow these pointers. The thread
  // group is required even for a single thread, because Process dereferences it in either case.
  if (resources.thread_group == nullptr || in.prev_img == nullptr || in.next_img == nullptr ||
      in.mv_interp_out == nullptr || in.mc_config == nullptr || out.out_img == nullptr) {
    return ZOX_FAIL(ZOX_NULL_ARG, "%s: Received Null parameter\n");
  }
  if (CheckProcImgParams(in, out, usecase) != ZOX_OK) return ZOX_FAIL(ZOX_FAILED, "%s: Invalid image parameter\n");

  const zod_algo_mv_interp_out_t& motion = *in.mv_interp_out;
  const zod_algo_mv_interp_out_desc_t& expected = usecase.mv_interp_out_desc;
  // Config has tied the expected descriptors to the frame size, so equality here also makes the
  // fields fit the frames.
  if (motion.mv.forward.desc != expected.mv || motion.mv.backward.desc != expected.mv ||
      motion.blend_map.desc != expected.blend_map || motion.fb_map.desc != expected.fb_map) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Invalid MV parameter\n");
  }
  return ZOX_OK;
}

// Process assigns the result over the whole old context. The scratch pointer therefore has to be
// passed in from that context, or it would be lost. Of each vector field only level 0 is used, and
// mc_config stays a pointer to the caller's data, which has to remain valid while the driver runs.
InterpCtx MakeContext(uint8_t* scratch, uint32_t num_threads, const InParams& in, const OutParams& out) {
  const zod_algo_mv_interp_out_t& motion = *in.mv_interp_out;
  return {.scratch = scratch,
          .mc_config = in.mc_config,
          .t = motion.interp_pos,
          .t_lfb = motion.interp_pos_lfb,
          .block_size = kBlockSize,
          .num_threads = static_cast<int32_t>(num_threads),
          .mv_backward = motion.mv.backward.arrays.level[0],
          .mv_forward = motion.mv.forward.arrays.level[0],
          .blend_map = motion.blend_map.arrays,
          .fb_map = motion.fb_map.arrays,
          .prev_dim = in.prev_img->desc.dim,
          .out_dim = out.out_img->desc.dim,
          .prev = in.prev_img->frame,
          .next = in.next_img->frame,
          .out = out.out_img->frame,
          .left_equiv = motion.left_equiv != 0,
          .right_equiv = motion.right_equiv != 0,
          .bb_box = motion.meta.bb_box,
          .bb_outer_box = motion.meta.bb_outer_box};
}

}  // namespace

// Config has to succeed before Process. Between calls the object keeps the usecase, against which
// the images and fields of each call are checked, and the pointer to the context. Frames and
// fields are supplied anew with each call.
class InterpImpl {
 public:
  int Config(const Usecase& usecase, const zod_buf_desc_t& scratch);
  int Process(const zod_algo_resource_desc_t& resources, const InParams& in, const OutParams& out);

 private:
  InterpCtx* ctx_ = nullptr;  // at the start of the caller's scratch; null until a configuration succeeds
  Usecase usecase_ = {};
};

int InterpImpl::Config(const Usecase& usecase, const zod_buf_desc_t& scratch) {
  // Refused before the scratch is touched.
  if (const int status = CheckUsecaseParams(usecase)) return ZOX_FAIL(status, "%s: Unsupported usecase\n");
  utils::ScratchArena arena;
  if (const int status = modules::CarveContext(GetScratchReq(usecase), scratch, arena, &ctx_)) return status;
  // Has to follow CarveContext, because the address is stored in the context that it places. The
  // arena then hands out the memory behind it.
  if (arena.Alloc(KernelScratchBytes(usecase), kInterpScratchAlign, &ctx_->scratch) != ZOX_OK) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Failed to configure algo interp context\n");
  }
  usecase_ = usecase;
  return ZOX_OK;
}

int InterpImpl::Process(const zod_algo_resource_desc_t& resources, const InParams& in, const OutParams& out) {
  // Returns without a message when no context has been set up.
  if (ctx_ == nullptr) return ZOX_NULL_ARG;
  if (const int status = CheckProcParams(resources, in, out, usecase_)) {
    return ZOX_FAIL(status, "%s: Invalid process parameters\n");
  }
  const uint32_t num_threads = GetNumThreads(usecase_);
  // Reached with a count of 0, since min(0, maximum) is 0 and Config accepts it.
  if (num_threads == 0) {
    ZOX_LOG(ZOX_LOG_ERROR, "%s: Unsupported number of threads: %d\n", "GetNumThreads", num_threads);
    return ZOX_FAIL(ZOX_FAILED, "%s: Failed to resolve the number of threads for interp\n");
  }
  *ctx_ = MakeContext(ctx_->scratch, num_threads, in, out);

  // Any count other than 1 asks for kInterpWorkers, so 2 threads need as large a worker pool as 4.
  return kDrivers.Run(ctx_, in.use_ref, num_threads == 1 ? 1 : kInterpWorkers, *resources.thread_group);
}

}  // namespace zod::algo::interp::impl

using namespace zod::algo::interp::impl;
namespace modules = zod::algo::modules;

int32_t zod_algo_interp_init(zod_algo_interp_t* handle) {
  const int32_t status = modules::Create(handle);
  // Adds a message only for ZOX_FAILED; other statuses go back as they are.
  return status == ZOX_FAILED ? ZOX_FAIL(status, "%s: Failed to initialize interp implementation\n") : status;
}

// Takes the same usecase that Config will get, because Config works out the sizes again from its
// own. A null usecase gives an empty requirement.
void zod_algo_interp_get_scratch_req(zod_buf_prop_t* out, const zod_algo_interp_usecase_params_t* usecase) {
  if (out != nullptr) *out = usecase != nullptr ? GetScratchReq(*usecase) : zod_buf_prop_t{};
}

// The requirement is empty for every usecase, so the other two arguments are ignored.
void zod_algo_interp_get_vtcm_req(zod_vtcm_params* out, const zod_algo_interp_usecase_params_t*, const zod_vtcm_info*) {
  if (out != nullptr) *out = {};
}

int32_t zod_algo_interp_config(zod_algo_interp_t* handle, const zod_algo_interp_usecase_params_t* usecase,
                               const zod_buf_desc_t* scratch) {
  // Call turns the handle into the implementation and the pointers into the references that Config
  // takes.
  return modules::Call(handle, &InterpImpl::Config, usecase, scratch);
}

int32_t zod_algo_interp_process(zod_algo_interp_t* handle, const zod_algo_resource_desc_t* resources,
                                const zod_algo_interp_in_params_t* in, const zod_algo_interp_out_params_t* out) {
  return modules::Call(handle, &InterpImpl::Process, resources, in, out);
}

void zod_algo_interp_destroy(zod_algo_interp_t* handle) { modules::Destroy(handle); }
