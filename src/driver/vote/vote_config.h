// A vote: what each engine must be given so that a use case runs at its frame rates.
#pragma once

namespace zod::driver::impl::vote {

struct VoteParams {
  float bandwidth = 0;          // 10^6 bytes/s
  float bus_utilization = 100;  // percent
  float mcps = 0;               // 10^6 cycles/s, all threads together
  float mcps_per_thread = 0;
};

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

}  // namespace zod::driver::impl::vote
