// The commands that the stages hand to a PairFlow. Each binds the context's buffers to a kernel, or to a chain of
// kernels that need no barrier between them. They return 0 unless they say otherwise.
#pragma once

#include <cstdint>

#include "algo/mv_post_proc/pair.h"

namespace zod::algo::mv_post_proc::impl {

// ---- The start of a pair ----

// Incoming vectors to where the stages work on them, clipped for the MVR engine and mirrored as the use case says.
int LoadVectors_cmd(Ctx* c, void*);
int LoadVectors_x2_cmd(Ctx* c, void*);
int ClearInfo_cmd(Ctx* c, void*);

struct ImageStatsArg {
  int frame_selector;
  int quota;
  int no_threads;
};
int find_image_stats_cmd(Ctx* c, void* image_stats_arg);

// ---- The pyramid. `frame` points to PREV or NEXT. ----

// What reads the full-size frame: a band of mc_x2 and, for motion estimation, of lpf. The BandArg's `rec` points to the
// first frame to reduce.
int ReduceFrames_cmd(Ctx* c, void* band_arg);
int downscale_x2_mc_quarter_cmd(Ctx* c, void* frame);
// From lpf: x4, x16 and x16_lpf, and with full search x8 and x8_lpf.
int SearchLevels_cmd(Ctx* c, void* frame);
int calc_sub_pixel_shift_image_top_cmd(Ctx* c, void* frame);
int calc_sub_pixel_shift_image_bottom_cmd(Ctx* c, void* frame);

// ---- Refinement. `direction` points to BW or FW. ----

// Stores the run's status in the int that `status` points to, and returns it.
int RunMvr_cmd(Ctx* c, void* status);
// Returns the run's status.
int RunSuperRes_cmd(Ctx* c, void*);
int CopyRefinedMV_cmd(Ctx* c, void* direction);
// The engine's flags and records into info words and SAD fields, for the quarter of the rows that `part` points to.
int TranslateMvrResults_cmd(Ctx* c, void* part);

int Refinement32x32Dir_cmd(Ctx* c, void* direction);
// Both directions of a band. The BandArg's `rec` points to the Refine8Form.
int Refinement8x8_cmd(Ctx* c, void* band_arg);

}  // namespace zod::algo::mv_post_proc::impl
