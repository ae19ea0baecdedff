// Two steps that judge a low-resolution vector by its neighbours. The fixed controls leave both out
// (me_priority3_bypass, me_mvpp_bypass).
#pragma once

#include "algo/motion/me_ctrl.h"
#include "algo/motion/me_fields.h"
#include "zox/types.h"

// Writes kMePriorities: the second dominant field leads where far more of the 7x7 vectors around follow it than the
// first. `info` and the dominant fields have twice the rows and columns of `mv`.
ZOX_API void find_global_motion_priority_3(const Mv16ArrDesc_s* mv, const Mv16ArrDesc_s* dominant1,
                                           const Mv16ArrDesc_s* dominant2, const MeInfoArrDesc_s* info,
                                           const me_ctrl_t* ctrl);
ZOX_API void SEBU_find_global_motion_priority_3(const Mv16ArrDesc_s* mv, const Mv16ArrDesc_s* dominant1,
                                                const Mv16ArrDesc_s* dominant2, const MeInfoArrDesc_s* info,
                                                const me_ctrl_t* ctrl);

// Keeps the reliable vectors that agree with their neighbours, and replaces others by the average of kept ones around
// them; both kinds get kMeSupported and kMeKept. The border then repeats the vectors and kMeKept next to it.
ZOX_API void motion_vector_post_processing(const Mv16ArrDesc_s* mv, const MeInfoArrDesc_s* info, const me_ctrl_t* ctrl);
ZOX_API void SEBU_motion_vector_post_processing(const Mv16ArrDesc_s* mv, const MeInfoArrDesc_s* info,
                                                const me_ctrl_t* ctrl);
