// Chooses and applies the clock and bandwidth votes of a use case and of each process call.
#pragma once

#include "driver/modules.h"
#include "driver/records.h"
#include "driver/vote/vote_config.h"

namespace zod::driver::synchronous::impl {

using namespace zod::driver::impl;

class VoteMgr {
 public:
  // Withdraws any vote, so the modules must still exist.
  ~VoteMgr();

  int Init();

  // Fails for a use case that the hardware cannot serve.
  int GetVoteConfigForUsecase(const zod_driver_params_t& params, const zod_driver_usecase_params_t& usecase,
                              vote::VoteConfig& config);

  // Withdraws any vote and records what later updates vote for; votes nothing itself.
  int SetUsecaseVote(const zod_driver_params_t& params, const zod_driver_usecase_params_t& usecase,
                     const ModulesUsecaseConfig& modules_usecase, DriverModules& modules);
  void UnsetUsecaseVote();

  // Votes for a call that brings an input frame.
  int UpdateUsecaseVote(const zod_dynamic_ctrls_t& dyn);
  // The last update asked for more than the hardware has, and voted for repeating frames instead.
  bool IsVoteLimitExceeded() const;
};

}  // namespace zod::driver::synchronous::impl
