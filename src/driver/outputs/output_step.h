// What the routes of output_ops.h share: the action of each output, the checks, and the release metadata.
// Output `i` is the i-th of the step's batch.
#pragma once

#include <array>

#include "driver/outputs/output_ops.h"

namespace zod::driver::impl {

enum class ProcAction : int32_t { kNothing = 0, kCopyPrev = 1, kCopyNext = 2, kInterpolate = 3 };

// Whether an output equals the previous or the next input.
using Equiv = zod_algo_top_equiv_t;
constexpr Equiv kEqualsPrevious{1, 0};

struct OutputPlan {
  ProcAction action = ProcAction::kNothing;
  Equiv equiv{};
};
using BatchPlan = std::array<OutputPlan, kMaxOutputs>;

ProcAction GetProcAction(const OutputBatchMgr& batch, const zod_dynamic_ctrls_t& dyn_ctrls, int i, Equiv equiv);

// Writes the release entry of an output.
void UpdateOutReleaseMeta(int status, const zod_dynamic_ctrls_t& dyn_ctrls, const GenerateZodOutputsParams& params,
                          Equiv equiv, int i);

// One run of the algorithm; `mv_interp_out` and `frame` may be null. In algo_run.cpp.
int RunAlgoTopOne(AlgoTop& algo, const AlgoTopProcInParams& in, int interp_idx, int quant_point,
                  zod_algo_mv_interp_out_t* mv_interp_out, image_t* frame, Equiv& equiv,
                  const AlgoTopProcScalingOutParams& scaling_out);

// One step on its way. Once CheckGenerateZodOutputsParams has passed, every output below num_out() has a frame.
class OutputStep {
 public:
  // Resets the release metadata. `route` names the step in the trace.
  OutputStep(const char* route, const InterpInParams& in, const GenerateZodOutputsParams& params);

  int CheckGenerateZodOutputsParams() const;
  // Plans each output by what the algorithm found for it.
  int GetProcActions(const BatchView<MvInterpOutBatch>& mv_interp_out, BatchPlan& plan) const;

  // Makes an output whose action is a copy of an input, or nothing.
  int GenerateZodOutputByInputTranslation(ProcAction action, int i) const;
  // Records how an output has ended, logs it if badly, and returns `status`.
  int FinishOutput(int status, Equiv equiv, int i) const;
  // Records how the step has ended, and returns `status`.
  int Finish(int status, bool eos = false) const;

  void LogProcAction(ProcAction action, int i) const;
  // Logs an error whose format takes the reporter, the frame number, the batch's start and its size; returns `status`.
  int Fail(int status, const char* format, const char* reporter = "GenerateZodOutputs") const;

  const OutputBatchMgr& batch() const { return params_.batch_mgr; }
  int num_out() const { return params_.out.num_out; }
  image_t* out_frame(int i) const { return params_.out.out_frames[i]; }

 private:
  int CheckInterpInParams() const;
  int CheckOutParams() const;

  const InterpInParams& in_;
  const GenerateZodOutputsParams& params_;
};

// Records how a step has ended.
void FinishOutReleaseMeta(int status, bool eos, const GenerateZodOutputsParams& params);

}  // namespace zod::driver::impl
