// The settings that the stages find in the context.
#include "algo/mv_post_proc/pair.h"

namespace zod::algo::mv_post_proc::impl {

void MeSetConfigControls(Ctx& c) {
  c.me_ctrl = {};
  c.me_ctrl.me_full_search_en = c.full_search_me;
  c.me_ctrl.me_lowres_cand_en = c.gpu_mbi;
  for (MeSide& side : c.me) {
    for (SearchRange& range : side.global_search) range = {};
    for (SearchRange& range : side.dominant_search) range = {};
    for (AffineModel& model : side.model) model = {};
  }
}

void FeaturesConfig(Ctx& c) {
  constexpr int32_t kBothMotionRules = 2;  // of the global fallback
  ZOX_TRACE("%s\n");
  c.gfb_en_x2 = c.has_mv_x2 ? kBothMotionRules : 0;
  ZOX_TRACE("%s: gfb_en_x2=%d\n", c.gfb_en_x2);
}

}  // namespace zod::algo::mv_post_proc::impl
