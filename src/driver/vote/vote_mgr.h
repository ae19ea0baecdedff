// Chooses and applies the clock and bandwidth votes of a use case and of each process call.
//
// The open only looks its use case up. Requests are made for input frames:
//   the call's rates -> key (vote_key.h) -> vote (vote_lookup.h) -> maximum of the last 32 (vote_window.h)
//   -> when that has changed, the platform and the engines (vote_apply.h)
// All operations run on the thread that calls the driver.
#pragma once

#include <memory>
#include <utility>

#include "driver/modules.h"
#include "driver/records.h"
#include "driver/vote/vote_table.h"
#include "driver/vote/vote_window.h"

namespace zod::driver::synchronous::impl {

using namespace zod::driver::impl;

class VoteMgr {
 public:
  // Withdraws any vote, so the modules must still exist.
  ~VoteMgr();

  // Fails without the vote table, and builds it when called again.
  int Init();

  // Fails for a use case that the hardware cannot serve.
  int GetVoteConfigForUsecase(const zod_driver_params_t& params, const zod_driver_usecase_params_t& usecase,
                              vote::VoteConfig& config);

  // Withdraws any vote and records what later updates vote for; votes nothing itself.
  int SetUsecaseVote(const zod_driver_params_t& params, const zod_driver_usecase_params_t& usecase,
                     const ModulesUsecaseConfig& modules_usecase, DriverModules& modules);
  // Ends the compute core's power client. The engines keep their votes until they are closed.
  void UnsetUsecaseVote();

  // Votes for a call that brings an input frame. A vote that was refused is not asked for again until the maximum
  // changes or the use case is set anew.
  int UpdateUsecaseVote(const zod_dynamic_ctrls_t& dyn);
  // An update with these controls would have to look a vote up.
  bool ShouldUpdateVoteConfig(const zod_dynamic_ctrls_t& dyn) const;
  // The last update asked for more than the hardware has, and voted for repeating frames instead.
  bool IsVoteLimitExceeded() const { return state_.vote_limit_exceeded; }

 private:
  // At its defaults while no use case is set.
  struct UsecaseState {
    ModulesUsecaseConfig modules_usecase_config;
    DriverModules* modules = nullptr;
    vote::VoteUsecase vote_usecase;  // the key of the vote in force
    bool usecase_voted = false;
    bool fixed_vote_en = false;
    bool camera_fixed_vote_en = false;  // the fixed vote, for the first few updates
    int32_t camera_fixed_vote_count = 0;
    bool vote_limit_exceeded = false;
  };

  void CountCameraUpdate();
  int LookUpForCall(const zod_dynamic_ctrls_t& dyn, vote::VoteUsecase& key, vote::VoteConfig& config);
  int ApplyMaxVote();
  void EndPowerClient();

  const vote::VoteMap* vote_map_ = nullptr;
  std::unique_ptr<vote::VoteWindowManager> vote_window_;
  UsecaseState state_;
};

// {whether the compute core's clock is limited, that limit in 10^6 cycles/s}
std::pair<bool, int32_t> GetZimbMcpsLimitConfig();

}  // namespace zod::driver::synchronous::impl
