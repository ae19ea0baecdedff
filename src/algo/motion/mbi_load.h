// Turns the motion metadata of a codec, a GPU or the optical flow into level 0 of a set of mv_t_.
//
// A record is one word for each 8x8 block. With h its low half for x and its high half for y:
//
// | Loader | Formats | A component                                           | Records a row when `aligned`    |
// |--------|---------|-------------------------------------------------------|---------------------------------|
// | DRUSK3 | 3 to 6  | bits 11..0 of h, signed, in 1/16 pixel                | columns rounded up to 32        |
// | GPU1   | 7, 8    | bit 15 of h the sign, the rest the size in 1/32 pixel | columns rounded up to 64; an    |
// |        |         |                                                       | odd height starts at row 1      |
// | DRUSK2 | 0, 1    | x in bits 7..0, y in bits 15..9, signed, whole pixels | see below                       |
//
// Rows that are not aligned have desc->width records. DRUSK3 rounds halves up, GPU1 away from zero; both clamp to
// +-127. DRUSK2 stores 2x2 blocks as a group of four records, column by column, and the groups row by row.
//
// The loaders fill the rows and columns that level 0 has and cannot fail. A SEBU_ name gives the same vectors.
#pragma once

#include <cstdint>

#include "zod_mbi.h"
#include "zod_mv.h"
#include "zox/types.h"

ZOX_API void load_mvecs_binary_DRUSK3(const uint32_t* records, const zod_mbi_desc_t* desc, MvArrSetDesc_s* out,
                                      int reserved, int aligned);
ZOX_API void SEBU_load_mvecs_binary_DRUSK3(const uint32_t* records, const zod_mbi_desc_t* desc, MvArrSetDesc_s* out,
                                           int aligned, int aligned_copy);

ZOX_API void load_mvecs_binary_GPU1(const uint32_t* records, const zod_mbi_desc_t* desc, MvArrSetDesc_s* out,
                                    int reserved, int aligned);
ZOX_API void SEBU_load_mvecs_binary_GPU1(const uint32_t* records, const zod_mbi_desc_t* desc, MvArrSetDesc_s* out,
                                         int aligned, int aligned_copy);

// With `medians`, levels 1 and 2 get the lower medians of 2x2 and 4x4 blocks; the SEBU_ name never writes them.
ZOX_API void load_mvecs_binary_DRUSK2(const uint32_t* records, const zod_mbi_desc_t* desc, MvArrSetDesc_s* out,
                                      int medians, int format);
ZOX_API void SEBU_load_mvecs_binary_DRUSK2(const uint32_t* records, const zod_mbi_desc_t* desc, MvArrSetDesc_s* out,
                                           int medians, int format);

constexpr int kMedianLimit = 49;

// The lower median of at most kMedianLimit values, which are reordered; 0 when there are none.
ZOX_API int16_t find_median(int16_t* values, int n);

// mc::BlockMedian on arrays of mv_t_: 32x32-block vectors from 8x8-block vectors. Returns 0.
ZOX_API int CalculateBlockMedianx2x4(const MvArrDesc_s* src, MvArrDesc_s* dst);
