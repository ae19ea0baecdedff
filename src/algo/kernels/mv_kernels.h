// Operations on whole fields of block vectors. A SEBU_ name gives the vectors of its reference name, but may write
// zeros behind the last column of a row, up to the next multiple of 128 bytes.
//
// Those with a status return 0, or -1 after a message when a descriptor is null or a quota invalid.
#pragma once

#include <array>
#include <cstdint>

#include "mc/plane.h"
#include "zod_mv.h"
#include "zox/types.h"

// From mv_t_ to mv16_t_ and back; narrowing keeps the low 8 bits. What the source does not have becomes (0, 0), but
// SEBU_MV16toMV leaves the destination's surplus rows alone.
ZOX_API int MVtoMV16(const MvArrDesc_s* src, const Mv16ArrDesc_s* dst);
ZOX_API int SEBU_MVtoMV16(const MvArrDesc_s* src, const Mv16ArrDesc_s* dst);
ZOX_API int MV16toMV(const Mv16ArrDesc_s* src, const MvArrDesc_s* dst);
ZOX_API int SEBU_MV16toMV(const Mv16ArrDesc_s* src, const MvArrDesc_s* dst);

// 0 when narrowing would lose nothing; otherwise -1, and the first component that is too large is logged.
ZOX_API int assertMV(const Mv16ArrDesc_s* field);

// Shortens vectors until the window they fetch, the block and 8 pixels all round moved by minus the vector, stays
// inside `box`, or inside the frame for a block outside the box. A window that is over an edge may not move further
// out. ClipMVs takes the grid from the frame's size and holds partly visible blocks to the frame alone.
ZOX_API void ClipMVs(const MvArrDesc_s* field, int width, int height, const black_border_coords_t* box);
ZOX_API void SEBU_ClipMVs_border(const MvArrDesc_s* field, int width, int height, const black_border_coords_t* box);

// A vector that lies more than `threshold` (|dx| + |dy|) from twice its half-resolution vector is replaced by that,
// clamped to +-127. For the band of rows see band.h.
ZOX_API void MV_2x_into_1x(const MvArrDesc_s* backward, const MvArrDesc_s* backward_half, const MvArrDesc_s* forward,
                           const MvArrDesc_s* forward_half, int threshold);
ZOX_API int SEBU_MV_2x_into_1x(const MvArrDesc_s* full, const MvArrDesc_s* half, int threshold, int quota,
                               int no_threads);

// `direction` 1: a = -b; otherwise b = -a. -128 stays -128. Returns 1 for an empty row range or one outside the source.
ZOX_API void MV_dir_negate(const MvArrDesc_s* a, const MvArrDesc_s* b, int direction);
ZOX_API int SEBU_MV_dir_negate(const MvArrDesc_s* a, const MvArrDesc_s* b, int direction, int first_row, int end_row);

// Clamps every y to +-limit.
ZOX_API int clip_mvy(const MvArrDesc_s* field, int limit);
ZOX_API int SEBU_clip_mvy(const MvArrDesc_s* field, int limit);

// mc::BlockMedian from level 0 to level 2 of a set; it reads 4 * dst_cols columns whatever the source has.
// `stride` counts vectors. The three unnamed arguments (level 1, the source's columns, a flag) are not read.
ZOX_API void CalculateBlockMedianx2x4_sebu(const void* src, const void*, void* dst, int, int src_rows, int dst_cols,
                                           int dst_rows, int stride, int);

// For vector code of the callers: byte i is i.
ZOX_API const std::array<uint8_t, 128> SEBU_1_index_byte;

// The arithmetic behind both names of a kernel.
namespace zod::algo::mv_core {

// Each fills the first `rows` rows of `dst`, with (0, 0) where the source has no vector.
void Widen(const MvArrDesc_s& src, const Mv16ArrDesc_s& dst, int rows);
void Narrow(const Mv16ArrDesc_s& src, const MvArrDesc_s& dst, int rows);

void ClipToBox(mc::Plane<mc::Mv> field, int width, int height, const black_border_coords_t& box);
void AgreeWithHalf(const MvArrDesc_s& full, const MvArrDesc_s& half, int threshold, mc::RowRange rows);
void Negate(const MvArrDesc_s& src, const MvArrDesc_s& dst, mc::RowRange rows);
void LimitY(const MvArrDesc_s& field, int limit);

constexpr int kNegateIntoFirst = 1;  // the `direction` of MV_dir_negate

// Logs that `kernel` was given a null descriptor, and returns -1.
int RefuseNull(const char* kernel);

}  // namespace zod::algo::mv_core
