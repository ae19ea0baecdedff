// Stands in until voting is built: every use case is accepted and nothing is voted.
#include "driver/vote/vote_mgr.h"
#include "zox/types.h"

namespace zod::driver::synchronous::impl {

VoteMgr::~VoteMgr() = default;

int VoteMgr::Init() { return ZOX_OK; }

int VoteMgr::GetVoteConfigForUsecase(const zod_driver_params_t&, const zod_driver_usecase_params_t&,
                                     vote::VoteConfig&) {
  return ZOX_OK;
}

int VoteMgr::SetUsecaseVote(const zod_driver_params_t&, const zod_driver_usecase_params_t&, const ModulesUsecaseConfig&,
                            DriverModules&) {
  return ZOX_OK;
}

void VoteMgr::UnsetUsecaseVote() {}

int VoteMgr::UpdateUsecaseVote(const zod_dynamic_ctrls_t&) { return ZOX_OK; }

bool VoteMgr::IsVoteLimitExceeded() const { return false; }

}  // namespace zod::driver::synchronous::impl
