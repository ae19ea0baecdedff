// Where can a global vector be trusted? On the pictures reduced by 4: where its block has texture, or has a little and
// matches clearly better than two pixels to either side. The answers are the bits kMeTrusted; a block that sticks out
// of the picture is not trusted. With me_strong_sad_en 0 all are.
//
// The fixed controls leave this step out (me_strong_sad_bypass).
#pragma once

#include "algo/motion/me_ctrl.h"
#include "algo/motion/me_fields.h"
#include "zox/types.h"

// Tests the two dominant fields, and copies them to `out1` and `out2`, which may be the same fields. If these have more
// rows than the picture has whole blocks, their last row becomes (0, 0).
ZOX_API void refine_globals_apply_strong_sad_test_ver1(const FrameBuf* cur, const FrameBuf* ref, const FrameBufDim* dim,
                                                       const uint8_t* means_cur, const uint8_t* means_ref,
                                                       int means_stride, const Mv16ArrDesc_s* dom1,
                                                       const Mv16ArrDesc_s* dom2, int, int, int, int,
                                                       const Mv16ArrDesc_s* out1, const Mv16ArrDesc_s* out2,
                                                       const MeInfoArrDesc_s* info, const me_ctrl_t* ctrl);
// Returns 0, or 1 after a message without a work area of 64 KB.
ZOX_API int SEBU_refine_globals_apply_strong_sad_test_ver3(const FrameBuf* cur, const FrameBuf* ref,
                                                           const FrameBufDim* dim, const uint8_t* means_cur,
                                                           const uint8_t* means_ref, int means_stride,
                                                           const Mv16ArrDesc_s* dom1, const Mv16ArrDesc_s* dom2, int,
                                                           int, int, int, const Mv16ArrDesc_s* out1,
                                                           const Mv16ArrDesc_s* out2, const MeInfoArrDesc_s* info,
                                                           const me_ctrl_t* ctrl, void* vtcm, uint32_t vtcm_size);

// The same without tables of means, and without clearing a row.
ZOX_API void refine_globals_apply_strong_sad_test(const FrameBuf* cur, const FrameBuf* ref, const FrameBufDim* dim,
                                                  const Mv16ArrDesc_s* dom1, const Mv16ArrDesc_s* dom2, int, int, int,
                                                  int, const Mv16ArrDesc_s* out1, const Mv16ArrDesc_s* out2,
                                                  const MeInfoArrDesc_s* info, const me_ctrl_t* ctrl);
// Tests the vectors of three affine models, each after a search within its range. The first two go to `out1` and
// `out2`.
ZOX_API void refine_globals_do_strong_sad_test(const FrameBuf* cur, const FrameBuf* ref, const FrameBufDim* dim,
                                               const float aff1[6], const float aff2[6], const float aff3[6],
                                               const Mv16ArrDesc_s* out1, const Mv16ArrDesc_s* out2, int,
                                               const MeInfoArrDesc_s* info, int, int frame_h, int frame_w,
                                               const me_ctrl_t* ctrl);

namespace zod::algo {

constexpr int kMeansPitchX4 = 512;
constexpr uint32_t kStrongSadWorkArea = 64 << 10;

}  // namespace zod::algo
