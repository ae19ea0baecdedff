// Relatives of the kernels in this folder that the library exports, but does not call itself. Unless said here, their
// arguments are those of the kernel that is named.
#pragma once

#include "algo/motion/gradients.h"
#include "algo/motion/me_ctrl.h"
#include "zod_mv.h"
#include "zox/types.h"

// LowResSearch_ver1 within 13 columns and 5 rows, and without a clamp. A block without a reliable match leans toward
// the shifts of its left and upper neighbours.
ZOX_API void optical_flow_Lucas_block_4x4_gme(const FrameBuf* cur, const FrameBuf* ref, const FrameBufDim* dim,
                                              const me_grad_t* grad_cur, const me_ctrl_t* ctrl, const Mv16ArrDesc_s* mv,
                                              const MeInfoArrDesc_s* info);

// gme_ver3 with working memory of its own.
ZOX_API void gme_ver1(const Mv16ArrDesc_s* mv, const MeInfoArrDesc_s* info, float aff1[6], float aff2[6], float aff3[6],
                      int frame_h, int frame_w, const me_ctrl_t* ctrl);

// The normal equations M a = r1 and M a = r2 for n points (p, q, s) and their targets b1 and b2. `rows` has three
// numbers for each point, of which the third is not read; the first form takes s as 1. Both return n.
ZOX_API float Find_MatProd(int n, const float* rows, const float* b1, const float* b2, float M[9], float r1[3],
                           float r2[3]);
ZOX_API float Find_MatProd_ints(int n, int s, const int16_t* rows, const int16_t* b1, const int16_t* b2, float M[9],
                                float r1[3], float r2[3]);

// full_res_motion_estimation_DRUSKGME_3_hr_vrt_multi in one pass.
ZOX_API void full_res_motion_estimation_DRUSKGME_3_hr_vrt(
    const FrameBuf* source, const FrameBuf* target, const FrameBufDim* dim, const FrameBuf* map,
    const Mv16ArrDesc_s* global, const Mv16ArrDesc_s*, const Mv16ArrDesc_s* out8, const Mv16ArrDesc_s* out32,
    const Mv16ArrDesc_s* in8, const Mv16ArrDesc_s* seed32, const MeInfoArrDesc_s*, const Mv16ArrDesc_s* lowres,
    const MeInfoArrDesc_s* lowres_info, const Mv16ArrDesc_s* prepass, const me_ctrl_t* ctrl, int mode);

// The same on pictures of the full height, always from the seeds: in one pass, in two, and the chosen one with a work
// area of 643 KB.
ZOX_API void full_res_motion_estimation_DRUSKGME_3(const FrameBuf* source, const FrameBuf* target,
                                                   const FrameBufDim* dim, const FrameBuf* map,
                                                   const Mv16ArrDesc_s* global, const Mv16ArrDesc_s*,
                                                   const Mv16ArrDesc_s* out8, const Mv16ArrDesc_s* out32,
                                                   const Mv16ArrDesc_s* in8, const Mv16ArrDesc_s* seed32,
                                                   const MeInfoArrDesc_s*, const Mv16ArrDesc_s* lowres,
                                                   const MeInfoArrDesc_s* lowres_info, const me_ctrl_t* ctrl, int mode);
ZOX_API void full_res_motion_estimation_DRUSKGME_3_multi(
    const FrameBuf* source, const FrameBuf* target, const FrameBufDim* dim, const FrameBuf* map,
    const Mv16ArrDesc_s* global, const Mv16ArrDesc_s*, const Mv16ArrDesc_s* out8, const Mv16ArrDesc_s* out32,
    const Mv16ArrDesc_s* in8, const Mv16ArrDesc_s* seed32, const MeInfoArrDesc_s*, const Mv16ArrDesc_s* lowres,
    const MeInfoArrDesc_s* lowres_info, const me_ctrl_t* ctrl, int mode);
ZOX_API void SEBU_full_res_motion_estimation_DRUSKGME_3_vtcm_all(
    const FrameBuf* source, const FrameBuf* target, const FrameBufDim* dim, const FrameBuf* map,
    const Mv16ArrDesc_s* global, const Mv16ArrDesc_s*, const Mv16ArrDesc_s* out8, const Mv16ArrDesc_s* out32,
    const Mv16ArrDesc_s* in8, const Mv16ArrDesc_s* seed32, const MeInfoArrDesc_s*, const Mv16ArrDesc_s* lowres,
    const MeInfoArrDesc_s* lowres_info, const me_ctrl_t* ctrl, int mode, void* vtcm, uint32_t vtcm_size, int pass);
