// Output steps: each turns one batch of the output set into frames, and tells in the release metadata what each frame
// holds. There are four routes:
//
//   route           interpolated outputs                                    needs RunAlgoTop first for
//   AlgoTop         the algorithm draws straight into them                  -
//   BREL            encoded from linear frames that the algorithm drew      vectors and frames
//   FINT            the engine draws them from the algorithm's vectors      vectors
//   end of stream   there are none: all that is left is a copy              -
//
// Outputs that equal an input are copies of it. A step that fails its checks touches no frame; past them, a failing
// output does not stop the others, and the step returns the last failure. No step keeps state or allocates.
#pragma once

#include <array>
#include <cstdint>

#include "driver/data/data_batches.h"
#include "driver/modules.h"
#include "driver/outputs/output_set.h"
#include "driver/records.h"

namespace zod::driver::impl {

// An input interval.
struct InterpInParams {
  const image_t* frame_prev = nullptr;
  const image_t* frame_next = nullptr;
  zod_dynamic_ctrls_t dyn_ctrls{};
  McConfigParams mc_config_params{};
  const McConfig* mc_config = nullptr;
  uint32_t frame_num = 0;
};

// What super resolution reads and writes; all null when the use case does not scale.
struct AlgoTopProcScalingInParams {
  super_res_ctx_impl** super_res = nullptr;
  image_t* frame_prev = nullptr;
  image_t* frame_cur = nullptr;
};
struct AlgoTopProcScalingOutParams {
  image_t* frame_prev = nullptr;
  image_t* frame_cur = nullptr;
};

// The phases of a batch's interpolated outputs, by OutputBatchMgr::BatchInterpIdx; -1 past the last.
using QuantInterpPoints = std::array<int32_t, kMaxOutputs>;

struct AlgoTopProcInParams : InterpInParams {
  zod_driver_mbi_in_params_t mbi{};
  bool algo_img_align_en = false;  // the algorithm sees the frames rounded up to whole blocks
  AlgoTopProcScalingInParams scaling_in;
  QuantInterpPoints quant_interp_points{};
  Mvr* mvr = nullptr;
};

struct FintProcInParams {
  InterpInParams interp;
  zod::fint::Ctrls ctrls;
  bool align_res_en = false;  // the engine sees the frames rounded up to whole blocks
  bool sizes_differ = false;  // the frames come from super resolution, and may still be in the data cache
};

struct GenerateZodOutputsParams {
  OutputBatchMgr batch_mgr;  // at the batch to produce
  synchronous::OutParams out;
  zod_driver_out_release_meta_t* release_meta = nullptr;  // null: nothing is recorded
};

QuantInterpPoints GetAlgoTopQuantInterpPoints(const OutputBatchMgr& batch_mgr);

// Runs the algorithm for `num_interp` outputs of the pair, from its output `interp_start_idx` on, into the elements of
// either view or both. A pair without interpolated outputs still has its motion worked out, for the next pair's sake.
int RunAlgoTop(AlgoTop& algo, const AlgoTopProcInParams& in, int interp_start_idx, int num_interp,
               BatchView<MvInterpOutBatch> mv_interp_out, BatchView<ImageBatch> algo_img_out,
               const AlgoTopProcScalingOutParams& scaling_out);

// Marks the step as failed and every output as not produced. Each step begins with this.
void ResetOutReleaseMeta(const zod_dynamic_ctrls_t& dyn_ctrls, const GenerateZodOutputsParams& params);

// The AlgoTop route.
int GenerateZodOutputs(AlgoTop& algo, const AlgoTopProcInParams& in, const GenerateZodOutputsParams& params);

// The BREL route.
int GenerateZodOutputs(BreldmaApp& app, const InterpInParams& in, const BatchView<MvInterpOutBatch>& mv_interp_out,
                       const BatchView<ImageBatch>& algo_img_out, const GenerateZodOutputsParams& params);

// The FINT route, which also serves the end of the stream. Where the output frames do not suit the engine it draws into
// `intmed_out`, and they are copied from there.
int GenerateZodOutputs(ZodFint& fint, const FintProcInParams& in, const BatchView<MvInterpOutBatch>& mv_interp_out,
                       const BatchView<MvInterpOutBatch>& equiv_maps, BatchView<ImageBatch> intmed_out,
                       const GenerateZodOutputsParams& params, bool eos);
zod::fint::Ctrls GetFintCtrls(const zod_driver_usecase_params_t& usecase);

// The end of the stream without FINT.
int GenerateZodOutputsEos(const InterpInParams& in, const GenerateZodOutputsParams& params);

// The motion with which FINT reproduces the previous input. A pipeline makes it once, at open.
constexpr int GetNumEquivMaps() { return 1; }
int GenerateEquivMaps(BatchView<MvInterpOutBatch> equiv_maps);

}  // namespace zod::driver::impl
