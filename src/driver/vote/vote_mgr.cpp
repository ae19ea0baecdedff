/*
 * Holds the state of the current use case and turns the controls of each call into requests to the
 * hardware. Init must succeed first; SetUsecaseVote then records the key and modules, and
 * UpdateUsecaseVote works from that record until it is cleared. An update looks a vote up only
 * when something relevant changed, passes it through the window, and applies the window's maximum
 * when that changes. The state_ member links these steps: its key is the one to compare the next
 * call with, and usecase_voted tells whether a vote has been applied.
 */
#include "driver/vote/vote_mgr.h"

#include <tuple>

#include "driver/config/config.h"
#include "driver/vote/shared_table.h"
#include "driver/vote/vote_apply.h"
#include "driver/vote/vote_lookup.h"
#include "plon.h"
#include "zox/os/log.h"

namespace zod::driver::synchronous::impl {

using namespace vote;

namespace {

constexpr int kVoteWindowSize = 32;
constexpr int32_t kCameraFixedVoteUpdates = 5;

// Each group of four reads bandwidth, bus utilization, cycles and clock, except that breldma ends
// in two clocks. The zeros leave the matrix unit at rest.
constexpr VoteConfig kFixedVote = {
    .zimb = {3212.966f, 100, 1298, 700},
    .pumo = {0, 0, 0, 0},
    .breldma = {246.02571f, 100, 614.4f, 307.2f},
    .fint = {3253.5688f, 100, 789, 472},
    .breld = {800, 100, 800, 800},
    .mvr = {438.7698f, 100, 19, 1000},
    .ocra = {1250},
};

constexpr char kNoTable[] = "%s: Expected vote map to be set prior to voting\n";

// The fixed vote needs no table, and covers every key.
int LookupVoteConfig(const VoteMap* table, const VoteUsecase& key, bool use_fixed, VoteConfig& config,
                     VoteMetadata& metadata) {
  // `table` is dereferenced only on this path, so a caller must rule out null unless the vote is
  // fixed.
  if (!use_fixed) return FindLinearInterpVoteConfig(*table, key, config, metadata);
  config = kFixedVote;
  // The largest area is set to the key's own, so the area test in ExceedsLimit cannot fire for a
  // fixed vote.
  metadata = {key.output_frame_rate, key.frame_area};
  return ZOX_OK;
}

// Either test is enough. The clock limit concerns only kMode0 at full resolution, while the area
// test covers every key; an area equal to the maximum still passes.
bool ExceedsLimit(const VoteUsecase& key, const VoteConfig& config, const VoteMetadata& metadata) {
  const auto [limited, max_mcps] = GetZimbMcpsLimitConfig();
  const bool limit_applies = limited && key.latency_mode == VoteLatencyMode::kMode0 && !key.half_res_mode_en;
  return (limit_applies && config.zimb.mcps > max_mcps) || key.frame_area > metadata.max_frame_area;
}

}  // namespace

// While the first member is false the second is ignored, and ExceedsLimit decides by area alone.
std::pair<bool, int32_t> GetZimbMcpsLimitConfig() { return {false, 0}; }

// ---- Life cycle ----

VoteMgr::~VoteMgr() { UnsetUsecaseVote(); }

int VoteMgr::Init() {
  vote_map_ = CreateVoteMap();
  // Returning here leaves vote_window_ null, which is why SetUsecaseVote tests it before the
  // reset.
  if (vote_map_ == nullptr) return ZOX_FAILED;
  vote_window_ = std::make_unique<VoteWindowManager>();
  if (const int status = vote_window_->Init(kVoteWindowSize)) {
    return ZOX_FAIL(status, "%s: Initialization failed for vote window manager\n");
  }
  return ZOX_OK;
}

// Answers for a use case without touching state_ or the window, so it does not disturb a vote in
// force.
int VoteMgr::GetVoteConfigForUsecase(const zod_driver_params_t& params, const zod_driver_usecase_params_t& usecase,
                                     VoteConfig& config) {
  const VoteUsecase key = GetVoteUsecase(params, usecase);
  const bool use_fixed = EffectiveUsecase(params, usecase).fixed_vote_en != 0;
  if (!use_fixed && vote_map_ == nullptr) return ZOX_FAIL(ZOX_FAILED, kNoTable);
  VoteMetadata metadata;
  return LookupVoteConfig(vote_map_, key, use_fixed, config, metadata);
}

int VoteMgr::SetUsecaseVote(const zod_driver_params_t& params, const zod_driver_usecase_params_t& usecase,
                            const ModulesUsecaseConfig& modules_usecase, DriverModules& modules) {
  // Must come before state_ is overwritten, because ending the old power client needs the old
  // modules.
  UnsetUsecaseVote();
  // A refused vote is still in the window, where it would keep the same vote from being asked for again.
  if (vote_window_) vote_window_->Reset();

  const zod_driver_usecase_params_t options = EffectiveUsecase(params, usecase);
  // Members not named here return to their defaults. With usecase_voted false, the first update is
  // sure to look a vote up. Only the address of `modules` is kept, so the object must outlive this
  // state.
  state_ = {.modules_usecase_config = modules_usecase,
            .modules = &modules,
            .vote_usecase = GetVoteUsecase(params, usecase),
            .fixed_vote_en = options.fixed_vote_en != 0,
            .camera_fixed_vote_en = options.camera_vote_en != 0};
  return ZOX_OK;
}

void VoteMgr::UnsetUsecaseVote() {
  // A vote can only have been applied through the window, so vote_window_ needs no null test here.
  if (state_.usecase_voted) {
    EndPowerClient();
    vote_window_->Reset();
  }
  // Clears the modules pointer too: updates fail until the next SetUsecaseVote, and a second call
  // of this method has nothing to end.
  state_ = {};
}

void VoteMgr::EndPowerClient() {
  if (state_.modules_usecase_config.algo_top_en) PLON_power_destroy_client(state_.modules->algo_top());
}

// ---- Each input frame ----

int VoteMgr::UpdateUsecaseVote(const zod_dynamic_ctrls_t& dyn) {
  if (state_.modules == nullptr) return ZOX_FAIL(ZOX_FAILED, "%s: Expected modules to be active prior to voting\n");
  // The table is required even for a fixed vote. Its presence also shows that Init went on to
  // create the window used below.
  if (vote_map_ == nullptr) return ZOX_FAIL(ZOX_FAILED, kNoTable);
  // Comes before ShouldUpdateVoteConfig, so that the call which ends the camera's fixed votes
  // already looks up its replacement.
  CountCameraUpdate();

  // A working copy, stored at the end only if every step succeeded.
  VoteUsecase key = state_.vote_usecase;
  VoteConfig config;
  const bool is_new = ShouldUpdateVoteConfig(dyn);
  if (is_new) {
    if (const int status = LookUpForCall(dyn, key, config)) return status;
  }

  // The window is updated in every call, with null when there is no new vote, and a changed
  // maximum is applied in either case.
  const auto [window_status, max_changed] = vote_window_->UpdateVoteWindow(is_new ? &config : nullptr);
  if (window_status != ZOX_OK) return window_status;
  if (max_changed) {
    if (const int status = ApplyMaxVote()) return status;
    state_.usecase_voted = true;
  }
  state_.vote_usecase = key;
  return ZOX_OK;
}

// If a limit forced the bypass, the stored key has it on while the call still asks for none. The
// two then differ, so the next call looks up again and judges the limit afresh.
bool VoteMgr::ShouldUpdateVoteConfig(const zod_dynamic_ctrls_t& dyn) const {
  const VoteUsecase& key = state_.vote_usecase;
  return !state_.usecase_voted || dyn.interp_bypass != uint32_t{key.interp_bypass_en} ||
         GetVoteFrameRates(dyn, key.input_frame_rate) != std::pair(key.input_frame_rate, key.output_frame_rate);
}

// When the camera's first updates are over, the table's vote takes the fixed one's place at once.
void VoteMgr::CountCameraUpdate() {
  // The count rises before the test: updates 1 to 5 return here, and the sixth goes on to end the
  // fixed votes.
  if (!state_.camera_fixed_vote_en || ++state_.camera_fixed_vote_count <= kCameraFixedVoteUpdates) return;
  // Otherwise the old fixed votes would still count towards the maximum.
  vote_window_->Reset();
  state_.camera_fixed_vote_en = false;
  state_.usecase_voted = false;
}

// Brings `key` up to the call and finds its vote. Over the limit, both become those of the bypass.
int VoteMgr::LookUpForCall(const zod_dynamic_ctrls_t& dyn, VoteUsecase& key, VoteConfig& config) {
  constexpr char kReporter[] = "UpdateUsecaseVote";
  std::tie(key.input_frame_rate, key.output_frame_rate) = GetVoteFrameRates(dyn, key.input_frame_rate);
  key.interp_bypass_en = dyn.interp_bypass != 0;
  ZOX_LOG(ZOX_LOG_LOW,
          "%s: Setting vote usecase with: input_frame_rate: %d, output_frame_rate: %d, interp_bypass_en: %d\n",
          kReporter, key.input_frame_rate, key.output_frame_rate, key.interp_bypass_en);

  const bool use_fixed = state_.fixed_vote_en || state_.camera_fixed_vote_en;
  VoteMetadata metadata;
  if (const int status = LookupVoteConfig(vote_map_, key, use_fixed, config, metadata)) return status;
  // Written straight to state_, not to the working copy, and kept until the next lookup.
  state_.vote_limit_exceeded = ExceedsLimit(key, config, metadata);
  // A key that already has the bypass keeps its vote, as there is no lighter one to fall back to.
  if (!state_.vote_limit_exceeded || key.interp_bypass_en) return ZOX_OK;

  ZOX_LOG(ZOX_LOG_LOW, "%s: Vote limits exceeded, looking up the interp bypass vote\n", kReporter);
  key.interp_bypass_en = true;
  // The result is not tested against the limits again, and vote_limit_exceeded stays true.
  return LookupVoteConfig(vote_map_, key, use_fixed, config, metadata);
}

// One refusal does not keep the other engines from their votes.
int VoteMgr::ApplyMaxVote() {
  VoteConfig max;
  if (const int status = vote_window_->GetMaxVote(max)) return status;

  const ModulesUsecaseConfig& open = state_.modules_usecase_config;
  const DriverModules& modules = *state_.modules;
  bool failed = false;
  // `|=` does not short-circuit, so each open engine is asked even after a refusal.
  if (open.algo_top_en) failed |= SetZimbVote(modules.algo_top(), max) != ZOX_OK;
  if (open.breldma_en) failed |= SetBreldmaVote(modules.breldma_app(), max.breldma) != ZOX_OK;
  if (open.fint_en) failed |= SetFintVote(modules.fint(), max.fint) != ZOX_OK;
  if (open.mvr_en) failed |= SetMvrVote(modules.mvr(), max.mvr) != ZOX_OK;
  // On a first vote usecase_voted is still false, and UnsetUsecaseVote would not end the client
  // later.
  if (failed) EndPowerClient();
  return failed ? ZOX_FAILED : ZOX_OK;
}

}  // namespace zod::driver::synchronous::impl
