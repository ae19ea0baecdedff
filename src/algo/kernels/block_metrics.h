// The sums with which motion search compares and describes blocks of pixels. A block is the address of its first pixel;
// two blocks share a stride. `n` is the side of a square block. Means are truncated.
#pragma once

#include <cstdint>

#include "zox/types.h"

// ---- Sum of absolute differences ----

ZOX_API uint32_t calc_sad(const uint8_t* a, const uint8_t* b, int stride, int n);
ZOX_API uint32_t calc_sad_8x8(const uint8_t* a, const uint8_t* b, int stride);
ZOX_API uint32_t calc_sad_16x32(const uint8_t* a, const uint8_t* b, int stride);  // 16 rows of 32 columns
ZOX_API uint32_t calc_sad_32x32(const uint8_t* a, const uint8_t* b, int stride);

// ---- The same after each block's mean is taken from its pixels: blind to a change of brightness ----

ZOX_API uint32_t calc_mean_removed_sad(const uint8_t* a, const uint8_t* b, int stride, int n);
ZOX_API uint32_t calc_mean_removed_sad_ex(const uint8_t* a, const uint8_t* b, int stride, int rows, int cols);
ZOX_API uint32_t calc_mean_removed_sad_mean(const uint8_t* a, const uint8_t* b, int stride, int n, int mean_a,
                                            int mean_b);
ZOX_API uint16_t Vorq_calc_mean_removed_sad_8x8_mean(const uint8_t* a, const uint8_t* b, int stride, int mean_a,
                                                     int mean_b);

// ---- "Variance": the mean absolute deviation from the mean, rounded ----

ZOX_API uint32_t calc_var(const uint8_t* block, int stride, int n);
ZOX_API uint32_t calc_var_vrt(const uint8_t* block, int stride, int n);  // n / 2 rows of n columns
ZOX_API uint32_t calc_var_mean(const uint8_t* block, int stride, int n, int mean);

// ---- Box mean: out(y, x) is the mean of the window that starts there, for every window that fits ----

ZOX_API void calc_mean(const uint8_t* plane, int width, int height, int stride, int n, uint8_t* out, int out_stride);
ZOX_API void calc_mean_ex(const uint8_t* plane, int width, int height, int stride, int window_width, int window_height,
                          uint8_t* out, int out_stride);
// A band of the rows (see band.h), with zeros behind each up to the next multiple of 128 bytes.
ZOX_API void SEBU_calc_mean_8x8(const uint8_t* plane, int width, int height, int stride, uint8_t* out, int out_stride,
                                int quota, int no_threads);
