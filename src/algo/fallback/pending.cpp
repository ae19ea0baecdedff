// Neutral bodies for the frame analysis that is not built yet: nothing ever falls back.
// When a real one comes, the linker reports the double definition; delete the one here.
#include "algo/fallback/fallback.h"

void UpdateLocalFbk(MvArrDesc_s*, const MvArrDesc_s*, const MvArrDesc_s*, MvArrDesc_s*, MvArrDesc_s*, MvArrDesc_s*,
                    MvArrDesc_s*, MvArrDesc_s*, MvArrDesc_s*, const McConfig*, int32_t*, int32_t*, int32_t, int32_t,
                    int32_t, int32_t, int32_t, int32_t, int32_t) {}

// The map keeps the zeros with which each output begins.
void FallbackFactorComputation(const MvArrDesc_s*, MvArrDesc_s*, const black_border_coords_t*, const McConfig*,
                               int32_t) {}

void ComputeSmallObjFB(const black_border_coords_t*, MvArrDesc_s*, const MvArrDesc_s*, const McConfig*, int32_t,
                       const MvArrDesc_s*, const MvArrDesc_s*, MvArrDesc_s*) {}
