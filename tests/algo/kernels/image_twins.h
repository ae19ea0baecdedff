// The image kernels beside their obvious forms, for the tests and the benchmark.
#pragma once

#include <algorithm>
#include <cstdlib>
#include <vector>

#include "algo/kernels/block_metrics.h"
#include "algo/kernels/image_scale.h"
#include "algo/kernels/image_stats.h"
#include "support/kernel_twin.h"
#include "zox/memory/align.h"

namespace test::image_twins {

// A call's planes in the algorithm's records, the output reduced by two factors.
struct Planes {
  // Both planes share one stride, and the output sizes round down: a width of 139 reduced by 4
  // gives 34.
  Planes(const TwinCall& call, int across, int down)
      : src{const_cast<uint8_t*>(call.in[0])},
        dst{call.out},
        src_dim{static_cast<uint32_t>(call.stride), static_cast<uint32_t>(call.width),
                static_cast<uint32_t>(call.height)},
        dst_dim{src_dim.stride, src_dim.width / across, src_dim.height / down} {}

  FrameBuf src, dst;
  // The order matters: dst_dim is computed from src_dim, which therefore has to be initialised
  // first.
  FrameBufDim src_dim, dst_dim;
};

// Splits the work into one to six bands and runs them in turn, quotas counting from 1: a random of
// 8 gives (1, 3), (2, 3) and (3, 3). Only all of them together fill the plane.
template <class Kernel>
void InBands(const TwinCall& call, Kernel kernel) {
  const int bands = 1 + call.random % 6;
  for (int quota = 1; quota <= bands; ++quota) kernel(quota, bands);
}

inline int Nearest(const TwinCall& call, int x, int y) {
  return call.in[0][std::clamp(y, 0, call.height - 1) * call.stride + std::clamp(x, 0, call.width - 1)];
}

// With `tails`, zeros follow each row to the end of its last vector.
template <class Pixel>
void Draw(const TwinCall& call, int width, int height, bool tails, Pixel pixel) {
  for (int y = 0; y < height; ++y) {
    for (int x = 0; x < (tails ? zox::AlignUp(width, 128) : width); ++x) {
      call.out[y * call.stride + x] = static_cast<uint8_t>(x < width ? pixel(x, y) : 0);
    }
  }
}

// The weights add up to 64, so one pass needs a shift by 6 and two passes one by 12.
constexpr int kTen[10] = {1, 3, 6, 10, 12, 12, 10, 6, 3, 1};

// The taps cover 4x - 3 to 4x + 6, centred between the middle two of the four pixels that x stands
// for. The sum stays unscaled, so the caller decides when to round.
inline int TenTapsAcross(const TwinCall& call, int x, int y) {
  int sum = 0;
  for (int tap = 0; tap < 10; ++tap) sum += kTen[tap] * Nearest(call, 4 * x - 3 + tap, y);
  return sum;
}

// Weights 1, 3, 3, 1 with rounding: rows of 10, 10, 20 and 30 give (130 + 4) >> 3 = 16. At y = 0
// it asks for row -1, so `row` must accept rows outside the plane.
template <class Row>
int FourTapsDown(int y, Row row) {
  return (row(2 * y - 1) + 3 * row(2 * y) + 3 * row(2 * y + 1) + row(2 * y + 2) + 4) >> 3;
}

// Taps outside the plane are left out, not taken from the nearest pixel, and the divisor stays 16.
// With kSharpen a flat 100 becomes 2200 >> 4 = 137 inside but 1500 >> 4 = 93 in the top left
// corner.
inline int NineTaps(const TwinCall& call, const int8_t* coefficients, int x, int y) {
  int sum = 0;
  for (int tap = 0; tap < 9; ++tap) {
    const int u = x + tap % 3 - 1, v = y + tap / 3 - 1;
    if (u >= 0 && u < call.width && v >= 0 && v < call.height) sum += coefficients[tap] * Nearest(call, u, v);
  }
  return std::clamp(sum >> 4, 0, 255);
}

// The forms differ for odd widths: 9 pixels make 5 in the reference form and 4 in the vector form.
// Odd heights round up in both.
template <bool kVector>
void PlainHalve(const TwinCall& call) {
  Draw(call, (call.width + !kVector) / 2, (call.height + 1) / 2, kVector,
       [&](int x, int y) { return NineTaps(call, kBinomial3x3, 2 * x, 2 * y); });
}

template <bool kVector>
void PlainHalveHeight(const TwinCall& call) {
  Draw(call, call.width, call.height / 2, kVector,
       [&](int x, int y) { return FourTapsDown(y, [&](int row) { return Nearest(call, x, row); }); });
}

// Each row is rounded to whole pixel values before the rows are combined, so there are two
// roundings, unlike in PlainQuarter.
template <bool kVector>
void PlainQuarterWidthHalveHeight(const TwinCall& call) {
  Draw(call, call.width / 4, call.height / 2, kVector,
       [&](int x, int y) { return FourTapsDown(y, [&](int row) { return (TenTapsAcross(call, x, row) + 32) >> 6; }); });
}

template <bool kVector>
void PlainQuarter(const TwinCall& call) {
  Draw(call, call.width / 4, call.height / 4, kVector, [&](int x, int y) {
    int sum = 0;
    // Full sums go into the second pass; the only rounding is the one at the end, by 64 * 64 =
    // 4096.
    for (int tap = 0; tap < 10; ++tap) sum += kTen[tap] * TenTapsAcross(call, x, 4 * y - 3 + tap);
    return (sum + 2048) >> 12;
  });
}

inline void PlainLowPass(const TwinCall& call, const int8_t* coefficients, bool vector) {
  Draw(call, call.width, call.height, vector, [&](int x, int y) {
    const bool rim = x == 0 || y == 0 || x == call.width - 1 || y == call.height - 1;
    return rim ? Nearest(call, x, y) : NineTaps(call, coefficients, x, y);
  });
  // The vector form copies the first and last row up to the end of their last vector, source
  // padding included. This must follow Draw, which has put zeros there.
  if (!vector) return;
  for (ptrdiff_t row : {ptrdiff_t{0}, (call.height - 1) * call.stride}) {
    std::copy_n(call.in[0] + row, zox::AlignUp(call.width, 128), call.out + row);
  }
}

// Only windows wholly inside the plane count, so Nearest never has to clamp, and the output is
// smaller by width - 1 and height - 1. The mean is cut, not rounded.
inline void PlainBoxMean(const TwinCall& call, int width, int height, bool tails) {
  Draw(call, call.width - width + 1, call.height - height + 1, tails, [&](int x, int y) {
    int sum = 0;
    for (int i = 0; i < width * height; ++i) sum += Nearest(call, x + i % width, y + i / width);
    return sum / (width * height);
  });
}

// The records of block row r lie in row r of the output.
inline void PlainStats(const TwinCall& call) {
  for (int y = 0; y < call.height; y += 8) {
    for (int x = 0; x < call.width; x += 8) {
      // Takes every other pixel of every other row. Eight samples of 10 and eight of 20 give sum
      // 240 and squares 4000, so a variance of (64000 - 57600) / 256 = 25, deviation 5 and mean
      // 248 >> 4 = 15.
      int sum = 0, squares = 0, deviation = 0;
      for (int i = 0; i < 16; ++i) {
        const int sample = Nearest(call, x + i % 4 * 2, y + i / 4 * 2);
        sum += sample;
        squares += sample * sample;
      }
      while ((deviation + 1) * (deviation + 1) <= (16 * squares - sum * sum) / 256) ++deviation;
      // A record takes 8 bytes for 8 pixels of width, so x serves as the byte offset too. Bytes 3
      // to 7 are left as they were.
      uint8_t* record = call.out + y / 8 * 2048 + x;
      record[0] = static_cast<uint8_t>(deviation);
      record[1] = 0;
      record[2] = static_cast<uint8_t>((sum + 8) >> 4);
    }
  }
}

inline void Stats(const TwinCall& call) {
  const MvArrDesc_s stats = {
      .data = call.out, .rows = static_cast<int16_t>(call.height / 8), .cols = static_cast<int16_t>(call.width / 8)};
  // The range ends one row past the array, so the kernel has to stop at the last row by itself.
  zod::algo::ComputeBlockStats(call.in[0], Planes(call, 1, 1).src_dim, stats, {0, stats.rows + 1});
}

// Runs a kernel of the usual four arguments, followed by `more`.
template <class Kernel, class... More>
auto Reducing(Kernel kernel, int across, int down, More... more) {
  // Captures by value, as the callable outlives this function in the table.
  return [=](const TwinCall& call) {
    const Planes p(call, across, down);
    kernel(&p.src, &p.src_dim, &p.dst, &p.dst_dim, more...);
  };
}

// Appends quota and number of bands as the kernel's last two arguments.
template <class Kernel>
auto ReducingInBands(Kernel kernel, int across, int down) {
  return [=](const TwinCall& call) {
    InBands(call, [&](int quota, int bands) { Reducing(kernel, across, down, quota, bands)(call); });
  };
}

// Lopsided, so that a mirrored or transposed order would show. The sum is 22, not 16, which makes
// bright areas reach the upper clamp: a flat 200 gives 275, cut to 255.
constexpr int8_t kSharpen[9] = {-3, 1, 0, 7, 20, -9, 2, -1, 5};

// Some widths are beyond every line buffer.
constexpr TwinShape kAnyPlane = {.min_width = 8, .max_width = 2600, .min_height = 8, .max_height = 21};
constexpr TwinShape kNarrowPlane = {.min_width = 8, .max_width = 140, .min_height = 4, .max_height = 21};
constexpr TwinShape kVectorPlane = {
    .min_width = 8, .max_width = 2600, .min_height = 8, .height_step = 2, .row_alignment = 128};
// At the largest width, 2048, the 256 records of a block row exactly fill the 2048 bytes that
// PlainStats allows for it.
constexpr TwinShape kWholeBlocks = {
    .min_width = 256, .max_width = 2048, .width_step = 8, .min_height = 8, .max_height = 32, .height_step = 8};

// Each entry names a pair, then gives the plain form, the kernel and, where the default does not
// suit, the shapes to try. Vector kernels are paired with the form that also draws the tails, so
// their padding is compared with defined values.
inline const std::vector<KernelTwin> kTwins = {
    {"downscale_x2", PlainHalve<false>, Reducing(downscale_x2, 2, 2), kNarrowPlane},
    {"SEBU_downscale_x2", PlainHalve<true>, ReducingInBands(SEBU_downscale_x2, 2, 2), kVectorPlane},
    {"downscale_x2_vrt", PlainHalveHeight<false>, Reducing(downscale_x2_vrt, 1, 2), kNarrowPlane},
    {"SEBU_downscale_x2_vrt_1", PlainHalveHeight<true>, ReducingInBands(SEBU_downscale_x2_vrt_1, 1, 2), kVectorPlane},
    {"downscale_x4x2", PlainQuarterWidthHalveHeight<false>, Reducing(downscale_x4x2, 4, 2, nullptr), kNarrowPlane},
    {"SEBU_downscale_x4x2_1", PlainQuarterWidthHalveHeight<true>, Reducing(SEBU_downscale_x4x2_1, 4, 2), kVectorPlane},
    {"downscale_x4_ver1", PlainQuarter<false>, Reducing(downscale_x4_ver1, 4, 4, nullptr, nullptr), kNarrowPlane},
    {"SEBU_downscale_x4_ver1", PlainQuarter<true>, Reducing(SEBU_downscale_x4_ver1, 4, 4, nullptr, nullptr),
     kVectorPlane},
    {"lpf_3x3, any coefficients", [](const TwinCall& call) { PlainLowPass(call, kSharpen, false); },
     [](const TwinCall& call) {
       const Planes p(call, 1, 1);
       // Source and output are separate planes here, and no work plane is passed.
       lpf_3x3(&p.src, nullptr, &p.dst, &p.src_dim, kSharpen);
     }},
    {"SEBU_lpf_half_3x3_quota", [](const TwinCall& call) { PlainLowPass(call, kBinomial3x3, true); },
     [](const TwinCall& call) {
       const Planes p(call, 1, 1);
       InBands(call, [&](int quota, int bands) {
         SEBU_lpf_half_3x3_quota(&p.src, &p.dst, &p.src_dim, kBinomial3x3, quota, bands);
       });
     },
     kVectorPlane},
    {"block statistics", PlainStats, Stats, kWholeBlocks},
    {"calc_mean_ex, 5x3", [](const TwinCall& call) { PlainBoxMean(call, 5, 3, false); },
     [](const TwinCall& c) { calc_mean_ex(c.in[0], c.width, c.height, c.stride, 5, 3, c.out, c.stride); }, kAnyPlane},
    {"SEBU_calc_mean_8x8", [](const TwinCall& call) { PlainBoxMean(call, 8, 8, true); },
     [](const TwinCall& c) {
       InBands(c, [&](int quota, int bands) {
         SEBU_calc_mean_8x8(c.in[0], c.width, c.height, c.stride, c.out, c.stride, quota, bands);
       });
     },
     kVectorPlane},
};

}  // namespace test::image_twins
