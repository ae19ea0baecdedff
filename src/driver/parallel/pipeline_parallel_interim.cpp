// Stands in until the parallel pipeline is built: scratch can be sized for it, but Init fails, so
// no use case opens with it.
#include "driver/parallel/pipeline_parallel.h"
#include "zox/types.h"

namespace zod::driver::synchronous::impl {

int PipelineParallel::GetDriverDataDesc(const zod_driver_params_t&, const zod_driver_usecase_params_t&,
                                        const DriverData::Desc& base, bool, DriverData::Desc& out) {
  out = base;
  return ZOX_OK;
}

int PipelineParallel::Init() { return ZOX_FAILED; }

int PipelineParallel::OpenUsecase(const zod_driver_params_t&, const zod_driver_usecase_params_t&, DriverData&,
                                  DriverModules&) {
  return ZOX_FAILED;
}

int PipelineParallel::CloseUsecase() { return ZOX_FAILED; }

int PipelineParallel::Reset() { return ZOX_FAILED; }

int PipelineParallel::GetInOutReqToSteadyState(const zod_dynamic_ctrls_t&, InOutReq&) const { return ZOX_FAILED; }

int PipelineParallel::GetInOutReq(const zod_dynamic_ctrls_t&, int, bool, InOutReq&) const { return ZOX_FAILED; }

int PipelineParallel::Process(const InParams&, const OutParams&, zod_driver_out_release_meta_t&) { return ZOX_FAILED; }

}  // namespace zod::driver::synchronous::impl
