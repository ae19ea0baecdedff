// What stands behind ZodDriverSynchronous, whose header describes the operations. It owns the modules, the driver data,
// the pipeline and the vote manager, and takes them through their life cycle together.
#pragma once

#include <memory>

#include "driver/data/data.h"
#include "driver/modules.h"
#include "driver/records.h"
#include "driver/vote/vote_mgr.h"

namespace zod::driver::synchronous::impl {

using namespace zod::driver::impl;

class Impl {
 public:
  int Init(const zod_driver_params_t& params);

  int GetNumScratchReq(const zod_driver_usecase_params_t& worst_case, int& num) const;
  int GetScratchReq(const zod_driver_usecase_params_t& worst_case, zod_buf_prop_t* props, int num_props) const;
  int SetScratch(const zod_driver_usecase_params_t& worst_case, const zod_buf_desc_t* bufs, int num_bufs);
  int UnsetScratch();

  int OpenUsecase(const zod_driver_usecase_params_t& usecase);
  int CloseUsecase();
  int Reset();

  int EnterSleep();
  int ExitSleep();

  int GetInOutReqToSteadyState(const zod_dynamic_ctrls_t& dyn, InOutReq& req) const;
  int GetInOutReq(const zod_dynamic_ctrls_t& dyn, int num_in_avail, bool eos, InOutReq& req) const;
  bool IsDraining() const { return pipeline_ && pipeline_->IsDraining(); }
  int Process(const InParams& in, const OutParams& out, zod_driver_out_release_meta_t& release_meta);

 private:
  int TakeScratch(const zod_driver_usecase_params_t& worst_case, const zod_buf_desc_t* bufs, int num_bufs);
  int OpenUsecaseImpl(const zod_driver_usecase_params_t& usecase);
  int CloseUsecaseImpl();
  int RenewVote() { return vote_mgr_->SetUsecaseVote(params_, usecase_, modules_usecase_, modules_); }
  int CheckProcessErrors(const InParams& in, const OutParams& out) const;

  zod_driver_params_t params_{};
  // These two are at their defaults while no use case is open.
  zod_driver_usecase_params_t usecase_{};
  ModulesUsecaseConfig modules_usecase_;
  // Each of these four may use those above it, and is destroyed before them.
  DriverModules modules_;
  std::unique_ptr<DriverData> driver_data_;  // while the scratch is set
  std::unique_ptr<VoteMgr> vote_mgr_;
  std::unique_ptr<PipelineIntf> pipeline_;  // while a use case is open
  bool scratch_set_ = false;
  bool usecase_active_ = false;
  bool asleep_ = false;
};

}  // namespace zod::driver::synchronous::impl
