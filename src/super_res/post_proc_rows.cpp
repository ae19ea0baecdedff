/*
 * Adds the tensor's residual to the bilinear picture in fixed point, row by row, and filters the
 * sum when asked. PostProcRows turns the float parameters into integers once and picks the row
 * functions for the sample sizes and the factor. Without smoothing a row goes straight to the
 * output; with it, unfiltered rows pass through a window of three lines, from which the filter
 * writes the output. No state outlives a call, so ranges of rows can be worked on separately if
 * each has its own window.
 */
#include "super_res/post_proc_rows.h"

#include <algorithm>
#include <cstring>
#include <type_traits>

#include "image_plane/interleave.h"

namespace zod::super_res {
namespace {

using zox::plane::kSampleMax;
using zox::plane::kSampleShift;
using zox::plane::Unit;

// The residual of a tensor value q is clamp((q + offset) x factor, lowest, highest), in 2^-24 of the samples' range.
struct Residual {
  int32_t offset;
  int32_t factor;
  int32_t lowest;
  int32_t highest;
};

// Cuts towards 0 after adding the half, so that -1.0 becomes 1 - 2^bits.
int32_t ToFixed(float value, int bits) {
  return static_cast<int32_t>(double{value * static_cast<float>(1 << bits)} + 0.5);
}

// Scale in 2^-16 times gain in 2^-8 gives a factor in 2^-24, the unit of the clip bounds. A scale
// of 1/256 and a gain of 1 give 256 x 256 = 65536, so q + offset = 10 becomes 655360, which is 10
// levels of 8 bits or 40 of 10 bits.
Residual ToResidual(const super_res_post_proc_params_t& params) {
  return {.offset = params.quant_offset,
          .factor = ToFixed(params.quant_scale, 16) * ToFixed(params.ctrls.residual_gain, 8),
          .lowest = ToFixed(params.ctrls.residual_clip_lower, 24),
          .highest = ToFixed(params.ctrls.residual_clip_upper, 24)};
}

// Depth to space: puts the first kRun bytes of each of `count` pixels side by side.
template <size_t kRun, size_t kPixelBytes>
SEBU_INLINE void GatherRuns(const uint8_t* __restrict pixels, size_t count, uint8_t* __restrict runs) {
  constexpr size_t kMove = kRun == 3 ? 4 : kRun;  // one move instead of two; the next run covers the byte too many
#pragma GCC unroll 8
  // The last run is copied with its exact size, as nothing follows to cover a spare byte. The
  // count must be at least 1, since count - 1 is unsigned.
  for (size_t i = 0; i < count - 1; ++i) std::memcpy(runs + i * kRun, pixels + i * kPixelBytes, kMove);
  std::memcpy(runs + (count - 1) * kRun, pixels + (count - 1) * kPixelBytes, kRun);
}

// Output row y before any smoothing. Tensor values have kValueBytes, samples kBytes.
template <size_t kValueBytes, size_t kBytes, size_t kD2s>
SEBU_CLONES void AddResidualRow(const PostProcArgs& args, Residual residual, size_t y, uint8_t* row) {
  using Product = std::conditional_t<kValueBytes == 1, int32_t, int64_t>;
  // A block is a multiple of the factor, so it starts with a whole pixel of the tensor.
  constexpr size_t kBlock = 256 * kD2s, kRun = kD2s * kValueBytes;
  constexpr int kToLevels = kBytes == 1 ? 24 - 8 : 24 - 10;
  // At d2s 3 with 8-bit values, row 7 reads tensor row 2 from byte 3 on.
  const uint8_t* const tensor =
      static_cast<const uint8_t*>(args.tensor) + y / kD2s * args.tensor_desc->stride + y % kD2s * kRun;
  const uint8_t* const bilinear = static_cast<const uint8_t*>(args.bilinear) + y * args.bilinear_desc->stride;

  const size_t width = args.out_desc->width;
  for (size_t x = 0; x < width; x += kBlock) {
    const size_t count = std::min(kBlock, width - x);
    alignas(64) Unit<kValueBytes> values[kBlock];
    GatherRuns<kRun, kRun * kD2s>(tensor + x * kRun, count / kD2s, reinterpret_cast<uint8_t*>(values));

    const Unit<kBytes>* __restrict in = reinterpret_cast<const Unit<kBytes>*>(bilinear) + x;
    Unit<kBytes>* __restrict out = reinterpret_cast<Unit<kBytes>*>(row) + x;
    for (size_t i = 0; i < count; ++i) {
      // A sum of 510 times 2621 x 256, for scale 0.04 and gain 1, is 342197760 and fits 32 bits;
      // 16-bit values can exceed them, so they get 64.
      const Product product = Product{values[i] + residual.offset} * residual.factor;
      // The shift rounds down, so a product of -1 takes off a whole level.
      const int16_t levels =
          std::max<Product>(std::min<Product>(product, residual.highest), residual.lowest) >> kToLevels;
      const int16_t sum = levels + (in[i] >> kSampleShift<kBytes>);
      out[i] = std::max<int16_t>(std::min<int16_t>(sum, kSampleMax<kBytes>), 0) << kSampleShift<kBytes>;
    }
  }
}

// The filter over the given columns of three lines. Down and across it weighs 1 1 0 at d2s 2, and 1 6 1 at d2s 3.
template <size_t kBytes, size_t kD2s>
SEBU_INLINE uint16_t Smoothed(const uint8_t* const (&lines)[3], size_t left, size_t x, size_t right) {
  constexpr uint16_t kWeights[] = {1, kD2s == 2 ? 1 : 6, kD2s == 2 ? 0 : 1};
  constexpr int kTotalBits = kD2s == 2 ? 2 : 6, kShift = kSampleShift<kBytes>;
  // At d2s 3 the weights add up to 64, and 64 x 1023 = 65472 still fits 16 bits.
  uint16_t sum = 0;
  for (size_t k = 0; k < 3; ++k) {
    const Unit<kBytes>* const line = reinterpret_cast<const Unit<kBytes>*>(lines[k]);
    sum += kWeights[k] * (kWeights[0] * (line[left] >> kShift) + kWeights[1] * (line[x] >> kShift) +
                          kWeights[2] * (line[right] >> kShift));
  }
  return sum >> kTotalBits << kShift;
}

// The width is at least 2.
template <size_t kBytes, size_t kD2s>
SEBU_CLONES void SmoothRow(const uint8_t* above, const uint8_t* here, const uint8_t* below, size_t width,
                           uint8_t* row) {
  const uint8_t* const lines[] = {above, here, below};
  Unit<kBytes>* const out = reinterpret_cast<Unit<kBytes>*>(row);
  const size_t last = width - 1;
  // At both ends the outermost column stands in for its missing neighbour.
  out[0] = Smoothed<kBytes, kD2s>(lines, 0, 0, 1);
#pragma GCC ivdep
  for (size_t x = 1; x < last; ++x) out[x] = Smoothed<kBytes, kD2s>(lines, x - 1, x, x + 1);
  out[last] = Smoothed<kBytes, kD2s>(lines, last - 1, last, last);
}

// The instantiations share one signature, so one of them can name the type. At d2s 1 smooth is
// null, and Smooths() is false.
struct RowKernels {
  decltype(&AddResidualRow<1, 1, 1>) add_residual;
  decltype(&SmoothRow<1, 2>) smooth;
};

// By d2s - 1.
template <size_t kValueBytes, size_t kBytes>
constexpr RowKernels kKernels[] = {{AddResidualRow<kValueBytes, kBytes, 1>, nullptr},
                                   {AddResidualRow<kValueBytes, kBytes, 2>, SmoothRow<kBytes, 2>},
                                   {AddResidualRow<kValueBytes, kBytes, 3>, SmoothRow<kBytes, 3>}};

// The factor must be 1 to 3, as it indexes the table.
RowKernels ChooseKernels(const PostProcArgs& args) {
  const RowKernels* const by_d2s = args.out_desc->bpp_num == 1      ? kKernels<1, 1>
                                   : args.tensor_desc->bpp_num == 1 ? kKernels<1, 2>
                                                                    : kKernels<2, 2>;
  return by_d2s[args.D2s() - 1];
}

}  // namespace

void PostProcRows(const PostProcArgs& args, size_t first_row, size_t end_row, LineWindow window) {
  const RowKernels kernels = ChooseKernels(args);
  const Residual residual = ToResidual(*args.params);
  const image_plane_desc_t& desc = *args.out_desc;
  // Filtering the first row needs the one above it, which this range computes for itself.
  size_t next_line = std::max<size_t>(first_row, 1) - 1;
  for (size_t y = first_row; y < end_row; ++y) {
    uint8_t* const row = static_cast<uint8_t*>(args.out) + y * desc.stride;
    if (args.Smooths()) {
      const size_t above = std::max<size_t>(y, 1) - 1, below = std::min<size_t>(y + 1, desc.height - 1);
      // The first pass fills up to three lines and later ones at most one. Row y + 1 takes the
      // line of row y - 2, which is no longer needed.
      for (; next_line <= below; ++next_line) kernels.add_residual(args, residual, next_line, window.Line(next_line));
      kernels.smooth(window.Line(above), window.Line(y), window.Line(below), desc.width, row);
    } else {
      kernels.add_residual(args, residual, y, row);
    }
  }
}

}  // namespace zod::super_res
