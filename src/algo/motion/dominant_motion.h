// The dominant translation of a pair, on the pictures reduced by 4. Each of a list of candidates is measured over the
// inner area (all but 32 columns and 16 rows at each edge) by a SAD of clipped differences. The best one replaces the
// first global field, if that matches worse by its own vectors.
//
// `x` and `y` hold the last pair's translation, near which candidates are preferred, and receive this pair's.
// Those with a status return 0, or 1 after a message. A work area must have 1 KB; the quota is that of band.h.
#pragma once

#include "algo/motion/me_ctrl.h"
#include "algo/motion/me_fields.h"
#include "zox/types.h"

constexpr int kMaxTranslations = 121;

// All small translations, samples of the incoming 8x8 vectors and, with me_xcorr_neighbourhood_en, those around
// (x0, y0); none beyond +-31, +-15. It fails when there are too many, but the full list can be used.
ZOX_API int Find_Translational_Motion_Candidates(const Mv16ArrDesc_s* codec_mv, mv16_t_ cand[kMaxTranslations],
                                                 int* count, const me_ctrl_t* ctrl, int x0, int y0);

// The whole search over such a list. It points `dominant1` at `field`, and sets `flag` to 1.
ZOX_API void find_dominant_global_motion_cross_correlation(const FrameBuf* source, const FrameBuf* target,
                                                           const FrameBufDim* dim, Mv16ArrDesc_s* field,
                                                           Mv16ArrDesc_s** dominant1, const mv16_t_* cand, int count,
                                                           const me_ctrl_t* ctrl, int* flag, int* x, int* y);
ZOX_API int SEBU_find_dominant_global_motion_cross_correlation(const FrameBuf* source, const FrameBuf* target,
                                                               const FrameBufDim* dim, Mv16ArrDesc_s* field,
                                                               Mv16ArrDesc_s** dominant1, const mv16_t_* cand,
                                                               int count, const me_ctrl_t* ctrl, int* flag, int* x,
                                                               int* y, void* vtcm, uint32_t vtcm_size);

// The same in three steps: the field's SAD in bands, each candidate's SAD, and the choice from the bands' total.
// Bands that run at the same time need a `flag` each.
ZOX_API int SEBU_find_global_motion_sad(const FrameBuf* source, const FrameBuf* target, const FrameBufDim* dim,
                                        const Mv16ArrDesc_s* field, Mv16ArrDesc_s**, const me_ctrl_t* ctrl, int* flag,
                                        uint32_t* field_sad, void* vtcm, uint32_t vtcm_size, int quota, int no_threads);
ZOX_API int SEBU_find_dominant_candidate_sad(const FrameBuf* source, const FrameBuf* target, const FrameBufDim* dim,
                                             const mv16_t_* cand, int count, int candidate_id, const me_ctrl_t* ctrl,
                                             uint32_t* sad);
ZOX_API void SEBU_find_dominant_global_motion_cross_correlation_BW(const FrameBufDim* dim, Mv16ArrDesc_s* field,
                                                                   Mv16ArrDesc_s** dominant1, const mv16_t_* cand,
                                                                   const uint32_t* cand_sad, int count,
                                                                   const me_ctrl_t* ctrl, int* x, int* y,
                                                                   uint32_t field_sad);

// fw = -bw; they may be one field. The last also points `dominant_fw` at `fw` and copies the flag.
ZOX_API void FillupGlobalDominant(const Mv16ArrDesc_s* bw, const Mv16ArrDesc_s* fw);
ZOX_API void find_dominant_global_motion_cross_correlation_FW(const FrameBufDim*, const Mv16ArrDesc_s* bw,
                                                              const Mv16ArrDesc_s* fw);
ZOX_API void SEBU_find_dominant_global_motion_cross_correlation_FW(const FrameBufDim*, const Mv16ArrDesc_s* bw,
                                                                   Mv16ArrDesc_s* fw, Mv16ArrDesc_s** dominant_fw,
                                                                   int flag, int* flag_fw);

namespace zod::algo {

constexpr uint32_t kDominantWorkArea = 1024;

// The SADs of `count` candidates, and that of a field, over a band of the inner area. The quota must be valid.
void CandidateSads(LumaPlane source, LumaPlane target, const mv16_t_* candidates, int count, const me_ctrl_t& ctrl,
                   uint32_t* sads, int quota = 0, int no_threads = 1);
uint32_t FieldSad(LumaPlane source, LumaPlane target, const Mv16ArrDesc_s& field, const me_ctrl_t& ctrl, int quota = 0,
                  int no_threads = 1);

}  // namespace zod::algo
