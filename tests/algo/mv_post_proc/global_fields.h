// A context with just what the global fallback works on, for a 1920 x 1080 frame in which all is still and reliable.
#pragma once

#include "algo/mv_post_proc/global_fallback.h"
#include "support/block_fields.h"

namespace test {

// The context does not own its grids: it holds copies of the fields' descriptors, so a test that
// writes to prev or forward changes what the fallback reads. The fields must live as long as c.
struct GlobalFields {
  GlobalFields() {
    using namespace zod::algo::mv_post_proc::impl;
    c.mc_config = &config;
    c.dim = {.width = 1920, .height = 1080};
    c.in_frame_rate = -1;
    c.stats[PREV].level[0] = *prev.desc();
    c.stats[NEXT].level[0] = *next.desc();
    c.info.level[0] = *info.desc();
    c.mv_out[FW].level[0] = *forward.desc();
    c.mv_x2[BW].level[0] = *half.bwd.desc();
    c.mv_x2[FW].level[0] = *half.fwd.desc();
    c.gfb_change.level[0] = *changes.desc();
    c.gfb_change.level[2] = *history.desc();
    GlobalFBKSetup(&c);
  }
  // A copied c would still point at the config and the grids of the object it came from.
  GlobalFields(const GlobalFields&) = delete;

  void SetBlocks(int mean_prev, int mean_next, int sad = 0) {
    // The mean luma goes to c1 and the SAD to c2, the members that tests also set directly.
    prev.Fill([&](int, int) { return sad_comps_t{0, uint16_t(mean_prev), uint16_t(sad), 0}; });
    next.Fill([&](int, int) { return sad_comps_t{0, uint16_t(mean_next), uint16_t(sad), 0}; });
  }

  McConfig config = DefaultConfig();
  Field<sad_comps_t> prev{135, 240}, next{135, 240};
  Words info{135, 240, zod::algo::kInfoFwdPassed};
  Vectors forward{135, 240};
  VectorPair half = UniformMotion(68, 120);
  // One history word per 4 x 4 blocks, rounded up: 135 rows give 34.
  Field<uint32_t> changes{135, 240}, history{34, 60};
  zod_mv_post_proc_ctx_t c = {};
};

}  // namespace test
