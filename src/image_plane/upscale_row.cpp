#include "image_plane/upscale_row.h"

#include <algorithm>

#include "image_plane/interleave.h"

namespace zox::plane {
namespace {

constexpr size_t kBlock = 512;  // input pixels at a time

// A sum whose weights total kNum x kNum, as a sample. A ninth is taken as 114 / 1024, which is a little more.
template <size_t kBytes, int kNum>
SEBU_INLINE uint16_t Normalise(uint16_t sum) {
  static_assert(kNum == 2 || kNum == 3);
  uint16_t value = kNum == 2 ? sum >> 2 : sum * (114u << 6) >> 16;
  if (kBytes == 2) value = std::min<uint16_t>(value, kSampleMax<kBytes>);
  return value << kSampleShift<kBytes>;
}

// The weighted sums of both rows for `count` pixels from `x` on, with their components interleaved.
template <size_t kBytes, size_t kComps, int kNum>
SEBU_INLINE void SumDown(const UpscaleRows& rows, size_t x, size_t count, uint16_t* __restrict sums) {
  using Sample = Unit<kBytes>;
  constexpr int kShift = kSampleShift<kBytes>;
  const uint16_t wb = rows.below_weight, wa = kNum - wb;
  const Sample* const a[2] = {reinterpret_cast<const Sample*>(rows.above[0]),
                              reinterpret_cast<const Sample*>(rows.above[1])};
  const Sample* const b[2] = {reinterpret_cast<const Sample*>(rows.below[0]),
                              reinterpret_cast<const Sample*>(rows.below[1])};
  if (kComps == 2 && a[1] != nullptr) {
    for (size_t i = 0; i < count; ++i) {
      for (size_t c = 0; c < 2; ++c) sums[2 * i + c] = wa * (a[c][x + i] >> kShift) + wb * (b[c][x + i] >> kShift);
    }
  } else {
    for (size_t i = 0; i < count * kComps; ++i) {
      sums[i] = wa * (a[0][x * kComps + i] >> kShift) + wb * (b[0][x * kComps + i] >> kShift);
    }
  }
}

// The output pixels of `count` input pixels, from their sums and that of one pixel more. Every kNum-th output has the
// same weights: each such phase is a plain loop, and the phases are interleaved at the end.
template <size_t kBytes, size_t kComps, int kNum, int kDenom>
SEBU_INLINE void SumAcross(const uint16_t* sums, size_t count, uint8_t* out) {
  const size_t groups = count / kDenom;
  alignas(64) Unit<kBytes> phase[3][kBlock / kDenom * kComps];
  if constexpr (kDenom == 1) {
    for (size_t i = 0; i < groups * kComps; ++i) {
      for (int k = 0; k < kNum; ++k) phase[k][i] = Normalise<kBytes, kNum>((kNum - k) * sums[i] + k * sums[i + kComps]);
    }
  } else {
    alignas(64) uint16_t even[(kBlock / 2 + 1) * kComps], odd[kBlock / 2 * kComps];
    SplitPairs<2 * kComps>(sums, even, odd, groups);
    std::copy_n(sums + count * kComps, kComps, even + groups * kComps);
    for (size_t i = 0; i < groups * kComps; ++i) {
      phase[0][i] = Normalise<kBytes, kNum>(3 * even[i]);
      phase[1][i] = Normalise<kBytes, kNum>(even[i] + 2 * odd[i]);
      phase[2][i] = Normalise<kBytes, kNum>(2 * odd[i] + even[i + kComps]);
    }
  }
  const void* const phases[] = {phase[0], phase[1], phase[2]};
  Interleave<kNum, kBytes * kComps>(phases, out, groups);
}

template <size_t kBytes, size_t kComps, int kNum, int kDenom>
SEBU_CLONES void UpscaleRow(const UpscaleRows& rows) {
  alignas(64) uint16_t sums[(kBlock + 1) * kComps];
  alignas(64) uint8_t unwanted_joined[kBlock * kNum / kDenom * kComps * kBytes];
  for (size_t x = 0; x < rows.width; x += kBlock) {
    const size_t count = std::min(kBlock, rows.width - x);
    SumDown<kBytes, kComps, kNum>(rows, x, count, sums);
    SumDown<kBytes, kComps, kNum>(rows, std::min(x + count, rows.width - 1), 1, sums + count * kComps);

    const size_t start = x * kNum / kDenom * kBytes;  // in a plane of one component
    uint8_t* const joined = rows.joined != nullptr ? rows.joined + start * kComps : unwanted_joined;
    SumAcross<kBytes, kComps, kNum, kDenom>(sums, count, joined);
    if (kComps == 2 && rows.split[0] != nullptr) {
      SplitPairs<kBytes>(joined, rows.split[0] + start, rows.split[1] + start, count * kNum / kDenom);
    }
  }
}

}  // namespace

const UpscaleFactor upscale_scale_factors[3] = {
    {2, 1, {{UpscaleRow<1, 1, 2, 1>, UpscaleRow<1, 2, 2, 1>}, {UpscaleRow<2, 1, 2, 1>, UpscaleRow<2, 2, 2, 1>}}},
    {3, 1, {{UpscaleRow<1, 1, 3, 1>, UpscaleRow<1, 2, 3, 1>}, {UpscaleRow<2, 1, 3, 1>, UpscaleRow<2, 2, 3, 1>}}},
    {3, 2, {{UpscaleRow<1, 1, 3, 2>, UpscaleRow<1, 2, 3, 2>}, {}}},
};

}  // namespace zox::plane
