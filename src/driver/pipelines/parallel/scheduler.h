// Turns each process call into stages of the frames in flight. With one batch of outputs for each interval, the call
// that brings frame n schedules, in this order:
//
//   Depth1                    IN n, ALGO n,     OUT n
//   Depth2                    IN n, ALGO n - 1, OUT n - 1
//   Depth2, algorithm ahead   IN n, OUT n - 1,  ALGO n
//   Depth3                    IN n, OUT n - 2,  ALGO n - 1
//
// An interval with more batches keeps its slot for one call each; while all slots are taken, calls bring no input.
// Everything here belongs to the caller's thread.
#pragma once

#include <array>
#include <memory>

#include "driver/pipelines/parallel/frame_pipeline.h"

namespace zod::driver::synchronous::impl {

class ZodPipelineMgr {
 public:
  static constexpr int kMaxDepth = 3;

  virtual ~ZodPipelineMgr() = default;

  int GetInOutReqToSteadyState(const OutputSetMgr& set_mgr, const zod_dynamic_ctrls_t& dyn, InOutReq& req) const;
  int GetInOutReq(const OutputSetMgr& set_mgr, const FrameParams& params, int num_in_avail, bool eos,
                  InOutReq& req) const;
  bool IsDraining() const;

  // Returns when every task that can run has run; how they fared stands in `release_meta`. `set_mgr` is at the set of
  // the call's input.
  void Process(const OutputSetMgr& set_mgr, const InParams& in, const FrameParams& params, const OutParams& out,
               zod_driver_out_release_meta_t& release_meta);
  // Forgets the frames in flight.
  void Reset();

 protected:
  ZodPipelineMgr(PipelineParallelCtx& ctx, int depth, bool algo_ahead)
      : ctx_(&ctx), depth_(depth), algo_ahead_(algo_ahead) {}

 private:
  void AdvanceSlots();
  void TakeInput(const OutputSetMgr& set_mgr, const InParams& in, const FrameParams& params);
  void ScheduleAlgoAndOutStages(const OutParams& out, zod_driver_out_release_meta_t& release_meta);

  PipelineParallelCtx* ctx_;
  int depth_;
  bool algo_ahead_;
  CarriedRefs carried_;
  // An input enters at slot `depth_` - 1 and moves down by one a call; slot 0 delivers.
  std::array<std::unique_ptr<FramePipeline>, kMaxDepth> pipelines_;
};

struct ZodPipelineMgrDepth1 : ZodPipelineMgr {
  explicit ZodPipelineMgrDepth1(PipelineParallelCtx& ctx) : ZodPipelineMgr(ctx, 1, false) {}
};

struct ZodPipelineMgrDepth2 : ZodPipelineMgr {
  ZodPipelineMgrDepth2(PipelineParallelCtx& ctx, bool algo_ahead) : ZodPipelineMgr(ctx, 2, algo_ahead) {}
};

struct ZodPipelineMgrDepth3 : ZodPipelineMgr {
  explicit ZodPipelineMgrDepth3(PipelineParallelCtx& ctx) : ZodPipelineMgr(ctx, 3, true) {}
};

// The deepest that the use case's latency mode allows and that has something to overlap; null for an unknown mode.
std::unique_ptr<ZodPipelineMgr> CreateZodPipelineMgr(PipelineParallelCtx& ctx);

}  // namespace zod::driver::synchronous::impl
