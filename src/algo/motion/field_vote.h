// Another way to the dominant motion, which the stage does not take: the textured blocks of the picture reduced by 4
// vote for each of three global fields that matches there. The two with the most votes become `dominant1` and
// `dominant2`, each with its search range; `flag` says whether the winner has me_dominant_confidence_thr of all votes.
#pragma once

#include "algo/motion/me_ctrl.h"
#include "zod_mv.h"
#include "zox/types.h"

ZOX_API void find_dominant_global_motion(const FrameBuf* source, const FrameBuf* target, const FrameBufDim* dim,
                                         Mv16ArrDesc_s* a, Mv16ArrDesc_s* b, Mv16ArrDesc_s* c, int a_ht, int a_wid,
                                         int b_ht, int b_wid, int c_ht, int c_wid, Mv16ArrDesc_s** dominant1,
                                         Mv16ArrDesc_s** dominant2, int* ht1, int* wid1, int* ht2, int* wid2,
                                         const me_ctrl_t* ctrl, int* flag);
ZOX_API void SEBU_find_dominant_global_motion_ver2(const FrameBuf* source, const FrameBuf* target,
                                                   const FrameBufDim* dim, const uint8_t*, const uint8_t*, int,
                                                   Mv16ArrDesc_s* a, Mv16ArrDesc_s* b, Mv16ArrDesc_s* c, int a_ht,
                                                   int a_wid, int b_ht, int b_wid, int c_ht, int c_wid,
                                                   Mv16ArrDesc_s** dominant1, Mv16ArrDesc_s** dominant2, int* ht1,
                                                   int* wid1, int* ht2, int* wid2, const me_ctrl_t* ctrl, int* flag);

// The same in two steps: counting in bands (see band.h; 1 for a bad quota), and deciding from the sums of all bands.
ZOX_API int SEBU_find_dominant_global_motion_ver2_mt(const FrameBuf* source, const FrameBuf* target,
                                                     const FrameBufDim* dim, const Mv16ArrDesc_s* a,
                                                     const Mv16ArrDesc_s* b, const Mv16ArrDesc_s* c, int, int, int, int,
                                                     int, int, const me_ctrl_t* ctrl, int* votes_a, int* votes_b,
                                                     int* votes_c, int* total, int quota, int no_threads);
ZOX_API void SEBU_find_dominant_global_motion_ver2_merge(const FrameBufDim*, Mv16ArrDesc_s* a, Mv16ArrDesc_s* b,
                                                         Mv16ArrDesc_s* c, int a_ht, int a_wid, int b_ht, int b_wid,
                                                         int c_ht, int c_wid, Mv16ArrDesc_s** dominant1,
                                                         Mv16ArrDesc_s** dominant2, int* ht1, int* wid1, int* ht2,
                                                         int* wid2, int total, int votes_a, int votes_b, int votes_c,
                                                         const me_ctrl_t* ctrl, int* flag);
