/*
 * Turns two input frames into one output, on the workers or on the calling thread. Each driver
 * first tries RepeatFrame, which settles the frame with a copy. Otherwise it builds a parameter
 * record that points into the context, shares out the scratch, draws the picture, blends the
 * border and, except on the reference route, clears the padding. Steps on the workers are commands
 * that get their input through a void pointer to a local of the function that starts the batch.
 */
#include "algo/interp/interp_drivers.h"

#include <algorithm>

#include "algo/core/frame_box.h"
#include "algo/core/frame_buf.h"
#include "algo/interp/frame_border.h"
#include "algo/kernels/vector_memory.h"
#include "algo/runtime/flow.h"
#include "zox/os/log.h"

namespace zod::algo::interp::impl {
namespace {

using InterpFlow = Flow<InterpCtx>;

void TracePhase(const InterpCtx& ctx) { ZOX_LOG(ZOX_LOG_LOW, ">>>>>>>>>>t = %d\n", ctx.t); }

// Copies an input frame to the output if that is all it takes.
bool RepeatFrame(const InterpCtx& ctx) {
  // The previous frame is tested first, so it wins when both flags are set.
  if (ctx.left_equiv || ctx.t <= 0) {
    ZOX_LOG(ZOX_LOG_LOW, "Frame repeat left\n");
    FrameBufCopy(&ctx.out_dim, &ctx.out, &ctx.prev_dim, &ctx.prev);
    return true;
  }
  if (ctx.right_equiv || ctx.t >= mc::kFullPhase) {
    ZOX_LOG(ZOX_LOG_LOW, "Frame repeat right\n");
    FrameBufCopy(&ctx.out_dim, &ctx.out, &ctx.prev_dim, &ctx.next);
    return true;
  }
  return false;
}

// The record points into the context.
void MCGetFrameInterpolationParams(const InterpCtx& ctx, FrameInterpolationParams* params) {
  *params = {.t = ctx.t,
             .t_lfb = ctx.t_lfb,
             .block_size = ctx.block_size,
             .mv_backward = &ctx.mv_backward,
             .mv_forward = &ctx.mv_forward,
             .blend_map = &ctx.blend_map.level[0],
             .fb_map = &ctx.fb_map.level[0],
             .dim = &ctx.prev_dim,
             .prev = &ctx.prev,
             .next = &ctx.next,
             .settings = &ctx.mc_config->interp,
             .out = &ctx.out};
}

// The size is what num_threads calls for, not a measure of the buffer, so ctx.scratch must hold at
// least that much for the count passed here.
int SetUpArgs(const InterpCtx& ctx, uint32_t num_threads, FrameInterpolationArgs* args) {
  const FrameInterpolationScratch scratch = {reinterpret_cast<uintptr_t>(ctx.scratch),
                                             FrameInterpolation_GetScratchSize(num_threads)};
  return FrameInterpolation_SetupArgs(args, num_threads, &scratch);
}

// For one thread.
int GetInterpArgs(const InterpCtx& ctx, FrameInterpolationParams* params, FrameInterpolationArgs* args) {
  MCGetFrameInterpolationParams(ctx, params);
  const int status = SetUpArgs(ctx, 1, args);
  if (status != ZOX_OK) ZOX_LOG(ZOX_LOG_ERROR, "Failed to get interp arguments\n");
  return status;
}

// Without fallbacks the bars are blended whole.
black_border_coords_t SecondBox(const InterpCtx& ctx) {
  // BlendBorderOnWorkers tests the bands against this box, and the command blends with it. If the
  // two used different boxes, a band with pixels to blend could be skipped.
  return ctx.mc_config->fallback.EN_FB ? ctx.bb_outer_box : WholeFrameBox(ctx.prev_dim);
}

// ---- Commands ----

struct InterpCmdArg {
  // The lanes of a batch have params and args in common; thread_index alone tells them apart.
  const FrameInterpolationParams* params;
  const FrameInterpolationArgs* args;
  int32_t thread_index;
};

int FrameInterp_cmd(InterpCtx*, void* arg) {
  ZOX_TRACE("%s\n");
  const auto& share = *static_cast<const InterpCmdArg*>(arg);
  return FrameInterpolation(share.params, &share.args->common, share.thread_index);
}

// `arg` points to the quota.
int BlackBorderInterpolation_cmd(InterpCtx* ctx, void* arg) {
  // 1 to 4 picks a single band, which lets the workers split the border; kAllBands does it all in
  // one call.
  const uint32_t quota = *static_cast<const uint32_t*>(arg);
  const black_border_coords_t second_box = SecondBox(*ctx);
  for (const auto blend : {SEBU_FrameBorderInterpolationLuma, SEBU_FrameBorderInterpolationChroma}) {
    blend(ctx->t, &ctx->prev_dim, &ctx->prev, &ctx->next, &ctx->bb_box, &second_box, &ctx->out, quota);
  }
  return ZOX_OK;
}

// `arg` points to the mc::Component.
int CleanOutputBuffer_cmd(InterpCtx* ctx, void* arg) {
  // The chroma plane has half the lines but the same width in bytes: at a height of 1080, the
  // padding of 1080 luma lines or 540 chroma lines is cleared.
  const bool luma = *static_cast<const mc::Component*>(arg) == mc::Component::kLuma;
  const FrameBufDim& dim = ctx->out_dim;
  SEBU_BufferClearPadding(luma ? ctx->out.luma : ctx->out.chroma, dim.width, luma ? dim.height : dim.height / 2,
                          dim.stride);
  return ZOX_OK;
}

// ---- On the workers. A batch costs tens of microseconds, so one that has nothing to do is left out ----

void InterpolateOnWorkers(InterpFlow& flow, const FrameInterpolationParams& params,
                          const FrameInterpolationArgs& args) {
  const int count = static_cast<int>(args.common.num_threads);
  // The lanes point into this array, so it must live until the batch is done with it. A single
  // share reused for all lanes would give them the same index.
  InterpCmdArg shares[kMaxInterpThreads];
  Lane<InterpCtx> lanes[kMaxInterpThreads];
  for (int i = 0; i < count; ++i) {
    shares[i] = {&params, &args, i};
    lanes[i] = {i, FrameInterp_cmd, &shares[i]};
  }
  flow.batch(lanes, count);
}

// No more bands at once than there are threads.
void BlendBorderOnWorkers(InterpFlow& flow, uint32_t num_threads) {
  const InterpCtx& ctx = flow.c;
  // An array and not a plain counter, since each lane keeps the address of its own quota.
  uint32_t quotas[kBands] = {1, 2, 3, 4};
  Lane<InterpCtx> lanes[kBands];
  int count = 0;
  for (uint32_t& quota : quotas) {
    if (HasBorderBand(ctx.prev_dim, ctx.bb_box, SecondBox(ctx), quota)) {
      // The worker follows from the band, not from the lane's place in the batch: band 3 goes to
      // worker 2 even if bands 1 and 2 were left out.
      lanes[count++] = {static_cast<int>(quota) - 1, BlackBorderInterpolation_cmd, &quota};
    }
    // With two threads, bands 1 and 2 make one batch and bands 3 and 4 the next. The last quota,
    // 4, is divisible by 1, 2 and 4, so with those thread counts no lane is left over after the
    // loop.
    if (count > 0 && quota % num_threads == 0) {
      flow.batch(lanes, count);
      count = 0;
    }
  }
}

void ClearPaddingOnWorkers(InterpFlow& flow) {
  if (flow.c.out_dim.stride <= flow.c.out_dim.width) return;
  mc::Component planes[] = {mc::Component::kLuma, mc::Component::kChroma};
  flow.batch({{0, CleanOutputBuffer_cmd, &planes[0]}, {1, CleanOutputBuffer_cmd, &planes[1]}});
}

// ---- On the calling thread ----

int Interpolate(const FrameInterpolationParams& params, const FrameInterpolationArgs& args, Form form) {
  // Index 0 covers the whole frame on the vector route only when args was set up for one thread,
  // as GetInterpArgs does; with more it would draw just its share of the block rows.
  const int status =
      form == Form::ref ? FrameInterpolation_Ref(&params, &args, 0) : FrameInterpolation(&params, &args.common, 0);
  if (status != ZOX_OK) ZOX_LOG(ZOX_LOG_ERROR, "Failed to run interp\n");
  return status;
}

void BlendBorder(InterpCtx& ctx, Form form) {
  if (form == Form::ref) {
    const black_border_coords_t second_box = SecondBox(ctx);
    FrameBorderInterpolation(ctx.t, &ctx.prev_dim, &ctx.prev, &ctx.next, &ctx.bb_box, &second_box, &ctx.out);
  } else {
    uint32_t quota = kAllBands;
    BlackBorderInterpolation_cmd(&ctx, &quota);
  }
}

int RunSequential(InterpCtx& ctx, Form form) {
  int status = ZOX_OK;
  // A repeated frame skips the drawing but still goes through the trace and the padding step
  // below.
  if (!RepeatFrame(ctx)) {
    FrameInterpolationParams params;
    FrameInterpolationArgs args;
    // Leaves before the first pixel is written. The test relies on ZOX_OK being zero.
    if (const int refused = GetInterpArgs(ctx, &params, &args)) return refused;

    InterpFlow flow{ctx, form};
    status = Interpolate(params, args, form);
    flow.lap({"FrameInterpolationCommon: cycles=%u\n", "SEBU_FrameInterpProcessing: cycles=%u\n", nullptr});
    BlendBorder(ctx, form);
    flow.lap("FrameBorderInterpolation: cycles=%u\n");
  }
  TracePhase(ctx);
  if (form != Form::ref) {
    for (mc::Component plane : {mc::Component::kLuma, mc::Component::kChroma}) CleanOutputBuffer_cmd(&ctx, &plane);
  }
  return status;
}

}  // namespace

int FrameInterpParallel(InterpWorkers& workers) {
  constexpr char kName[] = "FrameInterpTask";
  InterpCtx* const ctx = workers.ctx();
  if (ctx == nullptr) {
    ZOX_LOG(ZOX_LOG_ERROR, "%s: Received NULL interp context\n", kName);
    return ZOX_FAILED;
  }
  // Comes before the checks of block size and scratch, so a frame that is merely copied depends on
  // neither.
  if (RepeatFrame(*ctx)) {
    TracePhase(*ctx);
    return ZOX_OK;
  }
  if (ctx->block_size != kBlockSize) {
    ZOX_LOG(ZOX_LOG_ERROR, "SEBU currently does not support block size !=8\n");
    return ZOX_FAILED;
  }
  if (ctx->scratch == nullptr) {
    ZOX_LOG(ZOX_LOG_ERROR, "%s: Allocation failed.\n", kName);
    return ZOX_FAILED;
  }
  // Caps the count at the length of the arrays in InterpolateOnWorkers. The cast turns a negative
  // count into a huge one, which then becomes 4.
  const uint32_t num_threads = std::min(static_cast<uint32_t>(ctx->num_threads), kMaxInterpThreads);
  FrameInterpolationParams params;
  FrameInterpolationArgs args;
  MCGetFrameInterpolationParams(*ctx, &params);
  if (SetUpArgs(*ctx, num_threads, &args) != ZOX_OK) {
    ZOX_LOG(ZOX_LOG_ERROR, "%s: Failed to get interp args.\n", kName);
    return ZOX_FAILED;
  }

  InterpFlow flow{*ctx, Form::par, &workers};
  InterpolateOnWorkers(flow, params, args);
  flow.cycles();
  BlendBorderOnWorkers(flow, num_threads);
  flow.lap("BlackBorderInterpolation cycles: %u\n");
  ClearPaddingOnWorkers(flow);
  flow.lap("CleanOutputBuffer cycles: %u\n");
  TracePhase(*ctx);
  return flow.status;
}

int FrameInterpSequential(InterpCtx* ctx) { return RunSequential(*ctx, Form::seq); }

int FrameInterpSequentialRef(InterpCtx* ctx) { return RunSequential(*ctx, Form::ref); }

}  // namespace zod::algo::interp::impl
