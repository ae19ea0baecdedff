// Between fields of 8x8 blocks and of 32x32 blocks, both of mv16_t_.
#pragma once

#include "zod_mv.h"
#include "zox/types.h"

// Each 32x32 block gets the lower median, x and y apart, of the 8x8 vectors that it has: unlike in
// CalculateBlockMedianx2x4, those beyond the field's edge do not count. `dst32` must be large enough.
// Returns 0, or -1 after a message when a field is null.
ZOX_API int Find_32x32_mv(const Mv16ArrDesc_s* src8, const Mv16ArrDesc_s* dst32);
ZOX_API int SEBU_Find_32x32_mv16(const Mv16ArrDesc_s* src8, const Mv16ArrDesc_s* dst32);

// Each 8x8 block in a band of dst8's rows (see band.h) gets the vector of its 32x32 block.
ZOX_API void SEBU_MV32x32To8x8(const Mv16ArrDesc_s* src32, const Mv16ArrDesc_s* dst8, int quota, int no_threads);
