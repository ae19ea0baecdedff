#include "driver/vote/vote_apply.h"

#include <algorithm>
#include <cmath>

#include "driver/vote/saturating_cast.h"
#include "plon.h"
#include "zox/os/log.h"

namespace zod::driver::synchronous::impl {

using namespace vote;

namespace {

constexpr uint8_t kComputeClientClass = 4;

// From millions a second to units a second. The product is rounded to single precision.
template <typename Int = uint32_t>
Int FromMillions(float millions) {
  return SaturatingCast<Int>(millions * 1e6f);
}

PlonPowerRequest DcvsOffRequest() { return PlonPowerRequest(PLON_POWER_DCVS).Set<uint8_t>(9, 1); }

PlonPowerRequest AppTypeRequest() { return PlonPowerRequest(PLON_POWER_APPTYPE).Set(8, kComputeClientClass); }

PlonPowerRequest ClockAndBandwidthRequest(const VoteParams& zimb) {
  const int32_t bus_percent = std::min(SaturatingCast<int32_t>(std::ceil(zimb.bus_utilization)), 100);
  return PlonPowerRequest(PLON_POWER_MIPS_BW)
      .Set<uint8_t>(8, 1)  // the clocks follow
      .Set(12, SaturatingCast<uint32_t>(zimb.mcps_per_thread))
      .Set(16, SaturatingCast<uint32_t>(zimb.mcps))
      .Set<uint8_t>(20, 1)  // the bus follows
      .Set(24, FromMillions<uint64_t>(zimb.bandwidth))
      .Set(32, static_cast<uint16_t>(bus_percent))
      .Set<uint8_t>(34, 1)
      .Set<uint32_t>(36, 100);
}

// Here the total comes first.
PlonPowerRequest PumoClockRequest(const VoteParams& pumo) {
  return PlonPowerRequest(PLON_POWER_PUMO_CLOCK)
      .Set<uint8_t>(10, 1)
      .Set(20, SaturatingCast<uint32_t>(pumo.mcps))
      .Set(24, SaturatingCast<uint32_t>(pumo.mcps_per_thread));
}

bool Granted(void* context, PlonPowerRequest request) { return PLON_power_set(context, &request) == 0; }

zod::hw::VoteParams EngineVote(const VoteParams& params) {
  return {.thread_clock_hz = FromMillions(params.mcps_per_thread),
          .total_clock_hz = FromMillions(params.mcps),
          .bandwidth = FromMillions(params.bandwidth)};
}

int CheckVoteParams(const VoteParams& params) {
  if (params.mcps != 0 && params.mcps_per_thread != 0 && params.bandwidth != 0 && params.bus_utilization != 0) {
    return ZOX_OK;
  }
  return ZOX_FAIL(ZOX_FAILED,
                  "%s: Invalid vote params mcps: %f, mcps_per_thread: %f, bandwidth: %f bus utilization %f\n",
                  params.mcps, params.mcps_per_thread, params.bandwidth, params.bus_utilization);
}

int SetZimbVote(void* context, const VoteParams& zimb) {
  if (context == nullptr) return ZOX_FAIL(ZOX_FAILED, "%s: Null vote context provided\n");
  if (CheckVoteParams(zimb) != ZOX_OK) return ZOX_FAIL(ZOX_FAILED, "%s: Invalid vote parameters\n");
  if (!Granted(context, DcvsOffRequest())) return ZOX_FAIL(ZOX_FAILED, "%s: PLON_power_set failed to disable DCVS\n");
  if (!Granted(context, AppTypeRequest())) {
    return ZOX_FAIL(ZOX_FAILED, "%s: PLON_power_set failed to set apptype to COMPUTE_CLIENT_CLASS\n");
  }
  if (!Granted(context, ClockAndBandwidthRequest(zimb))) {
    return ZOX_FAIL(ZOX_FAILED, "%s: PLON_power_set failed to set mips_bw\n");
  }
  return ZOX_OK;
}

int SetPumoVote(void* context, const VoteParams& pumo) {
  if (pumo.mcps == 0 || pumo.mcps_per_thread == 0) return ZOX_OK;
  if (!Granted(context, PumoClockRequest(pumo)))
    return ZOX_FAIL(ZOX_FAILED, "%s: PLON_power_set failed to set pumo clock\n");
  return ZOX_OK;
}

}  // namespace

int SetZimbVote(void* context, const VoteConfig& config) {
  if (SetZimbVote(context, config.zimb) != ZOX_OK) return ZOX_FAIL(ZOX_FAILED, "%s: Failed to set Zimb vote\n");
  if (SetPumoVote(context, config.pumo) != ZOX_OK) return ZOX_FAIL(ZOX_FAILED, "%s: Failed to set Pumo vote\n");
  return ZOX_OK;
}

int SetBreldmaVote(BreldmaApp* breldma, const VoteParams& params) {
  if (breldma == nullptr) return ZOX_FAIL(ZOX_FAILED, "%s: Null breldma module provided\n");
  if (CheckVoteParams(params) != ZOX_OK) return ZOX_FAIL(ZOX_FAILED, "%s: Invalid vote parameters\n");
  if (breldma->Vote({.clock = FromMillions(params.mcps), .bandwidth = FromMillions(params.bandwidth)}) != ZOX_OK) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Unable to apply a breldma vote\n");
  }
  return ZOX_OK;
}

int SetFintVote(ZodFint* fint, const VoteParams& params) {
  if (fint == nullptr) return ZOX_FAIL(ZOX_FAILED, "%s: Null fint module provided\n");
  if (CheckVoteParams(params) != ZOX_OK) return ZOX_FAIL(ZOX_FAILED, "%s: Invalid vote parameters\n");
  if (fint->Vote(EngineVote(params)) != ZOX_OK) return ZOX_FAIL(ZOX_FAILED, "%s: Unable to apply a fint vote\n");
  return ZOX_OK;
}

int SetMvrVote(Mvr* mvr, const VoteParams& params) {
  if (mvr == nullptr) return ZOX_FAIL(ZOX_FAILED, "%s: Null mvr module provided\n");
  if (mvr->Vote(EngineVote(params)) != ZOX_OK) return ZOX_FAIL(ZOX_FAILED, "%s: Unable to apply a mvr vote\n");
  return ZOX_OK;
}

}  // namespace zod::driver::synchronous::impl
