// The kernels that make the reduced and smoothed luma planes on which motion is searched.
//
// | Reference name    | Vector name             | Size      | Filter                               | At the edge   |
// |-------------------|-------------------------|-----------|--------------------------------------|---------------|
// | downscale_x2      | SEBU_downscale_x2       | W/2 x H/2 | 1 2 1 both ways, truncated           | 0: a dark rim |
// | downscale_x2_vrt  | SEBU_downscale_x2_vrt_1 | W   x H/2 | 1 3 3 1 down, rounded                | pixel repeats |
// | downscale_x4x2    | SEBU_downscale_x4x2_1   | W/4 x H/2 | ten taps, then 1 3 3 1, each rounded | pixel repeats |
// | downscale_x4_ver* | SEBU_downscale_x4_ver1  | W/4 x H/4 | ten taps both ways, rounded once     | pixel repeats |
// | lpf_3x3           | SEBU_lpf_half_3x3_quota | W   x H   | nine coefficients over 16, truncated | rim is copied |
//
// The ten taps are 1 3 6 10 12 12 10 6 3 1. Both names give the same pixels. A vector name also writes zeros behind
// each row it computes, up to the next multiple of 128 bytes, and may take a band of rows (see band.h). The 4:1 kernels
// fill surplus rows of the destination with copies of the last one. No kernel has a width limit or allocates, and
// only the two that say so touch their work plane.
#pragma once

#include <cstdint>

#include "algo/kernels/strip_buf.h"
#include "zod_mv.h"
#include "zox/types.h"

constexpr int8_t kBinomial3x3[9] = {1, 2, 1, 2, 4, 2, 1, 2, 1};

ZOX_API void downscale_x2(const FrameBuf* src, const FrameBufDim* src_dim, const FrameBuf* dst,
                          const FrameBufDim* dst_dim);
ZOX_API void SEBU_downscale_x2(const FrameBuf* src, const FrameBufDim* src_dim, const FrameBuf* dst,
                               const FrameBufDim* dst_dim, int quota, int no_threads);

// The reference name takes its size from the source, the vector names from the destination.
ZOX_API void downscale_x2_vrt(const FrameBuf* src, const FrameBufDim* src_dim, const FrameBuf* dst,
                              const FrameBufDim* dst_dim);
ZOX_API void SEBU_downscale_x2_vrt_1(const FrameBuf* src, const FrameBufDim* src_dim, const FrameBuf* dst,
                                     const FrameBufDim* dst_dim, int quota, int no_threads);
ZOX_API void SEBU_downscale_x2_vrt_1_inplace(const FrameBuf* plane, const FrameBufDim* src_dim,
                                             const FrameBufDim* dst_dim);

ZOX_API void downscale_x4x2(const FrameBuf* src, const FrameBufDim* src_dim, const FrameBuf* dst,
                            const FrameBufDim* dst_dim, const FrameBuf* work);
ZOX_API void SEBU_downscale_x4x2_1(const FrameBuf* src, const FrameBufDim* src_dim, const FrameBuf* dst,
                                   const FrameBufDim* dst_dim);

// Logs and writes nothing for a source below 8 x 4.
ZOX_API void downscale_x4_ver1(const FrameBuf* src, const FrameBufDim* src_dim, const FrameBuf* dst,
                               const FrameBufDim* dst_dim, const FrameBuf* work, const FrameBufDim* work_dim);
ZOX_API void downscale_x4_ver2(const FrameBuf* src, const FrameBufDim* src_dim, const FrameBuf* dst,
                               const FrameBufDim* dst_dim);
ZOX_API void SEBU_downscale_x4_ver1(const FrameBuf* src, const FrameBufDim* src_dim, const FrameBuf* dst,
                                    const FrameBufDim* dst_dim, const FrameBuf* work, const FrameBufDim* work_dim);

// The same 4:1 filter on generic buffers. The reference name returns -1 unless the source is at least 8 x 4 and the
// destination a quarter of it, rounded down; the other name writes what fits and returns 0.
ZOX_API int ScaleDownx4_smooth_reference(const mirtGenBuffer* src, const mirtGenBuffer* dst, uint8_t* work,
                                         uint32_t work_size);
ZOX_API int ScaleDownx4_smooth(const mirtGenBuffer* src, const mirtGenBuffer* dst, uint8_t* work, uint32_t work_size);

// A cheaper 4:1 with the taps 4 8 12 16 12 8 4 centred on every fourth pixel; the first and the last two columns and
// rows are picked without filtering. `work` holds the source's rows at the destination's stride.
ZOX_API void downscale_x4(const FrameBuf* src, const FrameBufDim* src_dim, const FrameBuf* dst,
                          const FrameBufDim* dst_dim, const FrameBuf* work);

// `src` may be `dst` in the reference name only; it then goes through `work`, a plane of the same dimensions.
ZOX_API void lpf_3x3(const FrameBuf* src, const FrameBuf* work, const FrameBuf* dst, const FrameBufDim* dim,
                     const int8_t* coefficients);
ZOX_API void SEBU_lpf_half_3x3_quota(const FrameBuf* src, const FrameBuf* dst, const FrameBufDim* dim,
                                     const int8_t* coefficients, int quota, int no_threads);

// The steps of the 4:1 filters on their own. A slot holds two reduced rows: result k of row A at 2k, of row B at 2k
// + 1. The ten-tap sums as they are, and rounded to 8 bits.
ZOX_API void downscale_x4_horiz_pair(const uint8_t* row_a, const uint8_t* row_b, int width, uint16_t* slot);
ZOX_API void SEBU_downscale_x4_horiz_pair_out_8bits(const uint8_t* row_a, const uint8_t* row_b, int width,
                                                    uint16_t* slot);
// One output row from five slots of sums: `upper`, the slot `offset` elements behind it, the same for `middle`,
// `lower`.
ZOX_API void downscale_x4_vertical_pass(const uint16_t* upper, const uint16_t* middle, const uint16_t* lower,
                                        int offset, int count, uint8_t* out);
