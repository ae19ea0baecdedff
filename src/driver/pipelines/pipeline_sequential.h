// The pipeline that runs every step of a process call in turn, on the caller's thread (ZOD_PIPELINE_SEQUENTIAL):
//
//   next output set -> copy the input -> pad -> decode or downscale -> motion metadata -> algorithm -> outputs
//
// The first input of a stream is only prepared. Each later one starts a set, whose outputs may take several calls;
// those that continue a set bring no input and begin at the algorithm. The previous and the next input take turns in
// the two elements of each image batch.
#pragma once

#include <cstdint>

#include "driver/data/data.h"
#include "driver/modules.h"
#include "driver/outputs/output_ops.h"
#include "driver/outputs/output_set.h"
#include "driver/records.h"

namespace zod::driver::synchronous::impl {

using namespace zod::driver::impl;

class PipelineSequential final : public PipelineIntf {
 public:
  static int GetDriverDataDesc(const zod_driver_params_t& params, const zod_driver_usecase_params_t& usecase,
                               const DriverData::Desc& base, bool flexible, DriverData::Desc& out);

  int Init() { return ZOX_OK; }

  int OpenUsecase(const zod_driver_params_t& params, const zod_driver_usecase_params_t& usecase, DriverData& data,
                  DriverModules& modules) override;
  int CloseUsecase() override;
  int Reset() override;
  int GetInOutReqToSteadyState(const zod_dynamic_ctrls_t& dyn, InOutReq& req) const override;
  int GetInOutReq(const zod_dynamic_ctrls_t& dyn, int num_in_avail, bool eos, InOutReq& req) const override;
  bool IsDraining() const override { return false; }  // one call takes the end and delivers it, or does neither
  // A call with the wrong counts changes nothing. After a later failure the same batch is owed again; if it is the
  // first of its set, the input is lost and the next call brings another in its place, or ends the stream.
  int Process(const InParams& in, const OutParams& out, zod_driver_out_release_meta_t& release_meta) override;

 private:
  struct FramePair {
    image_t* prev = nullptr;
    image_t* cur = nullptr;

    bool Complete() const { return prev != nullptr && cur != nullptr; }
  };

  // The two inputs of the interval in each of their forms. A form that the use case does not need is the copy.
  struct Frames {
    FramePair copy;    // as the host gave them
    FramePair linear;  // what the algorithm reads: decoded or downscaled
    FramePair flow;    // what the optical flow reads
    FramePair output;  // what outputs are made from: upscaled
    McConfig* mc_config = nullptr;
  };

  struct AlgoTopParams {
    AlgoTopProcInParams in;
    AlgoTopProcScalingOutParams scaling_out;
    int out_start_idx = 0;  // these two count interpolated outputs only
    int num_interp_out = 0;
  };

  bool IsOpen() const { return driver_data_ != nullptr; }
  void ResetOutBatchMgr() { output_batch_mgr_ = output_set_mgr_.GetOutputBatchMgr(); }
  bool NeedsNewSet(bool eos) const;

  // The steps of Process, in their order.
  int StartSet(const InParams& in);
  int GetFrames(Frames& frames) const;
  int ProcessEos(const Frames& frames, const GenerateZodOutputsParams& gen);
  int PrepareInput(const InParams& in, const Frames& frames);
  int ProcessBatch(const InParams& in, const Frames& frames, const GenerateZodOutputsParams& gen);
  void FinishBatch();

  int UpscaleOnlyFrame(const Frames& frames);
  int MakeLinearFrame(const InParams& in, const image_t& copy, image_t& linear);
  int Decode(const image_t& brel, image_t& linear);
  int ProcessDownScale(const image_t& src, image_t& dst);
  int ProcessOpticalFlowMbi(const InParams& in, const FramePair& frames, zod_driver_mbi_in_params_t& mbi);

  InterpInParams GetInterpInParams(const FramePair& frames, const McConfig* mc_config) const;
  AlgoTopParams GetAlgoTopParams(const Frames& frames, const zod_driver_mbi_in_params_t& mbi) const;
  FintProcInParams GetFintParams(const InterpInParams& interp, bool align_res_en) const;

  int ProcessOutputsAlgoTop(const AlgoTopParams& algo, const GenerateZodOutputsParams& gen);
  int ProcessOutputsBreldmaApp(const InterpInParams& interp, const AlgoTopParams& algo,
                               const GenerateZodOutputsParams& gen);
  int ProcessOutputsFint(const InterpInParams& interp, const AlgoTopParams& algo, const GenerateZodOutputsParams& gen);
  int ProcessOutputsEosFint(InterpInParams interp, const GenerateZodOutputsParams& gen);

  zod_driver_params_t params_{};
  zod_driver_usecase_params_t usecase_{};  // as EffectiveUsecase gives it
  DriverData* driver_data_ = nullptr;      // these two are borrowed while a use case is open
  DriverModules* modules_ = nullptr;
  OutputSetMgr output_set_mgr_;  // at the last set that is complete, so a failed call does not move the output clock
  OutputBatchMgr output_batch_mgr_;  // over the current set
  // Inputs that are done with. Bit 0 is the element that takes the next one.
  uint32_t num_in_frames_ = 0;
  // Intervals in a row whose motion has been worked out. While it is 0, the algorithm and the optical flow know that
  // they have nothing to build on.
  uint32_t num_interp_intervals_ = 0;
  // Of the call that started the current set.
  zod_dynamic_ctrls_t set_dyn_ctrls_{};
  McConfigParams set_mc_config_params_{};
};

}  // namespace zod::driver::synchronous::impl
