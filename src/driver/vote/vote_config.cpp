#include "driver/vote/vote_config.h"

#include <algorithm>
#include <cmath>
#include <iterator>

#include "zox/os/log.h"

namespace zod::driver::impl::vote {
namespace {

struct Engine {
  const char* name;
  VoteParams VoteConfig::*params;
};

constexpr Engine kEngines[] = {
    {"Zimb", &VoteConfig::zimb}, {"Pumo", &VoteConfig::pumo},   {"Breldma", &VoteConfig::breldma},
    {"Fint", &VoteConfig::fint}, {"Breld", &VoteConfig::breld}, {"Mvr", &VoteConfig::mvr},
};

// std::fmax leaves the order of the two zeros open, and costs a call; each input frame takes 800 of these.
float MaxNum(float a, float b) { return a > b || std::isnan(b) || (a == b && std::signbit(b)) ? a : b; }

template <typename Combine>
VoteParams FieldByField(const VoteParams& a, const VoteParams& b, Combine combine) {
  return {combine(a.bandwidth, b.bandwidth), combine(a.bus_utilization, b.bus_utilization), combine(a.mcps, b.mcps),
          combine(a.mcps_per_thread, b.mcps_per_thread)};
}

}  // namespace

VoteParams GetMaxVoteParams(const VoteParams& a, const VoteParams& b) { return FieldByField(a, b, MaxNum); }

VoteConfig GetMaxVoteConfig(const VoteConfig& a, const VoteConfig& b) {
  VoteConfig max;
  for (const Engine& engine : kEngines) max.*engine.params = GetMaxVoteParams(a.*engine.params, b.*engine.params);
  max.ocra.operational_fps = MaxNum(a.ocra.operational_fps, b.ocra.operational_fps);
  return max;
}

OcraVoteParams GetMaxOcraVoteParams(const OcraVoteParams& a, const OcraVoteParams& b) {
  return b.operational_fps > a.operational_fps ? b : a;
}

bool operator==(const VoteParams& a, const VoteParams& b) {
  return a.bandwidth == b.bandwidth && a.bus_utilization == b.bus_utilization && a.mcps == b.mcps &&
         a.mcps_per_thread == b.mcps_per_thread;
}

bool operator==(const OcraVoteParams& a, const OcraVoteParams& b) { return a.operational_fps == b.operational_fps; }

bool operator==(const VoteConfig& a, const VoteConfig& b) {
  const auto same = [&](const Engine& engine) { return a.*engine.params == b.*engine.params; };
  return std::all_of(std::begin(kEngines), std::end(kEngines), same) && a.ocra == b.ocra;
}

bool operator==(const VoteMetadata& a, const VoteMetadata& b) {
  return a.output_frame_rate == b.output_frame_rate && a.max_frame_area == b.max_frame_area;
}

float LinearInterp(float x, float x0, float x1, float y0, float y1) {
  if (x1 == x0) return y0;
  const float rise = y1 - y0;
  const float run = x1 - x0;
  return MaxNum(static_cast<float>((double{x} - x0) * rise / run + y0), 0);
}

VoteParams LinearInterpVoteParams(int32_t x, int32_t x0, int32_t x1, const VoteParams& y0, const VoteParams& y1) {
  return FieldByField(y0, y1, [&](float from, float to) { return LinearInterp(x, x0, x1, from, to); });
}

void LinearInterpVoteConfig(VoteConfig& out, int32_t x, int32_t x0, const VoteConfig& y0, int32_t x1,
                            const VoteConfig& y1) {
  for (const Engine& engine : kEngines) {
    out.*engine.params = LinearInterpVoteParams(x, x0, x1, y0.*engine.params, y1.*engine.params);
  }
  out.ocra.operational_fps = LinearInterp(x, x0, x1, y0.ocra.operational_fps, y1.ocra.operational_fps);
}

void VoteConfigDebug(const VoteConfig& config, const char* title) {
  if (title != nullptr) ZOX_LOG(ZOX_LOG_MEDIUM, "=== %s ===\n", title);
  for (const Engine& engine : kEngines) {
    const VoteParams& params = config.*engine.params;
    ZOX_LOG(ZOX_LOG_MEDIUM, "%s bandwidth(mbps): %f bus utilization: %f mcps: %f mcps/thread: %f\n", engine.name,
            params.bandwidth, params.bus_utilization, params.mcps, params.mcps_per_thread);
  }
  ZOX_LOG(ZOX_LOG_MEDIUM, "Ocra operational_fps: %f\n", config.ocra.operational_fps);
}

}  // namespace zod::driver::impl::vote
