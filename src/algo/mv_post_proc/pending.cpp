// Neutral bodies for the stages and kernels on the context that are not built yet.
// When a real one comes, the linker reports the double definition; delete the one here.
#include "algo/mv_post_proc/pair.h"

namespace zod::algo::mv_post_proc::impl {

// The incoming vectors stand.
int MeStage(PairFlow& flow) {
  for (const uint32_t direction : {BW, FW}) load_mvecs_block_median_filter(flow.c, direction);
  return ZOX_OK;
}

}  // namespace zod::algo::mv_post_proc::impl
