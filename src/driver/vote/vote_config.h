// A vote: what each engine must be given so that a use case runs at its frame rates.
#pragma once

#include <cstdint>

namespace zod::driver::impl::vote {

struct VoteParams {
  float bandwidth = 0;          // 10^6 bytes/s
  float bus_utilization = 100;  // percent
  float mcps = 0;               // 10^6 cycles/s, all threads together
  float mcps_per_thread = 0;
};
static_assert(sizeof(VoteParams) == 16);

struct OcraVoteParams {
  float operational_fps = 0;  // the rate at which the vision engine is to work; 0: not chosen
};

struct VoteConfig {
  VoteParams zimb;     // the compute core
  VoteParams pumo;     // its matrix unit
  VoteParams breldma;  // the BREL DMA engine
  VoteParams fint;
  VoteParams breld;  // the BREL decoder
  VoteParams mvr;
  OcraVoteParams ocra;
};
static_assert(sizeof(VoteConfig) == 100);

// What a lookup reports beside the vote.
struct VoteMetadata {
  int32_t output_frame_rate = 0;
  int32_t max_frame_area = 0;  // the largest frame, in pixels, that the table has a vote for at this rate
};

// Field by field. A NaN loses to any number, and -0 to +0.
VoteParams GetMaxVoteParams(const VoteParams& a, const VoteParams& b);
VoteConfig GetMaxVoteConfig(const VoteConfig& a, const VoteConfig& b);
// `a`, unless the rate of `b` is greater.
OcraVoteParams GetMaxOcraVoteParams(const OcraVoteParams& a, const OcraVoteParams& b);

// Exact; a NaN equals nothing.
bool operator==(const VoteParams& a, const VoteParams& b);
bool operator==(const OcraVoteParams& a, const OcraVoteParams& b);
bool operator==(const VoteConfig& a, const VoteConfig& b);
bool operator==(const VoteMetadata& a, const VoteMetadata& b);
inline bool operator!=(const VoteConfig& a, const VoteConfig& b) { return !(a == b); }
inline bool operator!=(const VoteMetadata& a, const VoteMetadata& b) { return !(a == b); }

// The value at x of the line through (x0, y0) and (x1, y1), but at least 0. Where x0 equals x1: y0 as it is.
float LinearInterp(float x, float x0, float x1, float y0, float y1);
VoteParams LinearInterpVoteParams(int32_t x, int32_t x0, int32_t x1, const VoteParams& y0, const VoteParams& y1);
void LinearInterpVoteConfig(VoteConfig& out, int32_t x, int32_t x0, const VoteConfig& y0, int32_t x1,
                            const VoteConfig& y1);

// Logs a line for each engine at ZOX_LOG_MEDIUM. `title` may be null.
void VoteConfigDebug(const VoteConfig& config, const char* title);

}  // namespace zod::driver::impl::vote
