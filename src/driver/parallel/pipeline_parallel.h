// The pipeline that overlaps the stages of consecutive frames (ZOD_PIPELINE_PARALLEL).
#pragma once

#include "driver/data.h"
#include "driver/records.h"

namespace zod::driver::synchronous::impl {

using namespace zod::driver::impl;

// Holds no fields of its own, so whatever a use case needs between calls has to come from
// elsewhere.
class PipelineParallel final : public PipelineIntf {
 public:
  // Static, so the scratch can be sized before an instance exists; `base` is the starting point
  // and the answer goes to `out`.
  static int GetDriverDataDesc(const zod_driver_params_t& params, const zod_driver_usecase_params_t& usecase,
                               const DriverData::Desc& base, bool flexible, DriverData::Desc& out);

  int Init();

  int OpenUsecase(const zod_driver_params_t& params, const zod_driver_usecase_params_t& usecase, DriverData& data,
                  DriverModules& modules) override;
  int CloseUsecase() override;
  int Reset() override;
  int GetInOutReqToSteadyState(const zod_dynamic_ctrls_t& dyn, InOutReq& req) const override;
  int GetInOutReq(const zod_dynamic_ctrls_t& dyn, int num_in_avail, bool eos, InOutReq& req) const override;
  // A constant: whatever has been processed, a caller is never told that outputs are still
  // draining.
  bool IsDraining() const override { return false; }
  int Process(const InParams& in, const OutParams& out, zod_driver_out_release_meta_t& release_meta) override;
};

}  // namespace zod::driver::synchronous::impl
