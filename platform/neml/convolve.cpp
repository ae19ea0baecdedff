/*
 * Works out one row of a convolution for a tile, in runs of kRun places and with output channels
 * in pairs. FastestConvolveRow chooses between a form for AVX-512 VNNI and a plain one, which must
 * give the same bytes. Both start 32-bit sums at the biases, walk taps and weights in step, then
 * shift, clamp and store. Neither checks for overflow: the sums fit because ReadGraphs refuses
 * layers whose sums might not.
 */
#include "neml/convolve.h"

#ifdef __x86_64__
#include <immintrin.h>
#endif

#include <algorithm>
#include <cstring>

#include "sebu.h"

namespace neml {
namespace {

SEBU_INLINE int32_t Word(const Pair& pair) {
  int32_t word;
  std::memcpy(&word, &pair, sizeof word);
  return word;
}

#ifdef __x86_64__
#define NEML_VNNI __attribute__((target("avx512f,avx512bw,avx512vnni")))

// One run of `kOutputs` outputs from `first` on. All sums stay in registers.
template <int kOutputs>
NEML_VNNI SEBU_INLINE void ConvolveRunVnni(const Layer& layer, const Pair* const* rows, Pair* out, int x, int first) {
  constexpr int kLanes = 16, kVectors = kRun / kLanes;
  __v16si sums[kOutputs][kVectors];  // as __m512i, the compiler copies each of them twice for each tap
  for (int o = 0; o < kOutputs; ++o) {
    for (__v16si& sum : sums[o]) sum = __v16si{} + layer.biases[first + o];
  }

  // Weights lie by tap, then output, so a step of layer.outputs reaches the same outputs of the
  // next tap. With 6 outputs and `first` at 4, this reads weights 4 and 5, then 10 and 11.
  const Pair* weights = &layer.weights[first];
  for (const Tap& tap : layer.taps) {
    __m512i in[kVectors];
    for (int v = 0; v < kVectors; ++v) in[v] = _mm512_loadu_si512(rows[tap.row] + tap.offset + x + v * kLanes);
    for (int o = 0; o < kOutputs; ++o) {
      const __m512i weight = _mm512_set1_epi32(Word(weights[o]));
      for (int v = 0; v < kVectors; ++v) sums[o][v] = __v16si(_mm512_dpwssd_epi32(__m512i(sums[o][v]), in[v], weight));
    }
    weights += layer.outputs;
  }

  // Packing clamps at 0, and leaves four values of one output, then four of the other.
  const __m512i interleave = _mm512_set4_epi32(0x0f0e0706, 0x0d0c0504, 0x0b0a0302, 0x09080100);
  const __m512i max = _mm512_set1_epi16(layer.max);
  const int shift = layer.shift;
  for (int o = 0; o < kOutputs; o += 2) {
    for (int v = 0; v < kVectors; ++v) {
      // The lanes are signed, so the shift keeps negative sums negative for the packing to clamp.
      // Sums above 65535 become 65535, which is why the minimum that follows must be unsigned.
      const __m512i packed = _mm512_packus_epi32(__m512i(sums[o][v] >> shift), __m512i(sums[o + 1][v] >> shift));
      _mm512_storeu_si512(out + (first + o) / 2 * kLineLength + x + v * kLanes,
                          _mm512_shuffle_epi8(_mm512_min_epu16(packed, max), interleave));
    }
  }
}

NEML_VNNI void ConvolveRowVnni(const Layer& layer, const Pair* const* rows, Pair* out, int width) {
  // The last run is always whole: a width of 70 writes 128 places, and the lines need room for
  // them.
  for (int x = 0; x < width; x += kRun) {
    int first = 0;
    for (; first + 4 <= layer.outputs; first += 4) ConvolveRunVnni<4>(layer, rows, out, x, first);
    // The number of outputs is even, so fours leave either nothing or one pair.
    if (first < layer.outputs) ConvolveRunVnni<2>(layer, rows, out, x, first);
  }
}
#endif

}  // namespace

SEBU_CLONES void ConvolveRowPlain(const Layer& layer, const Pair* const* rows, Pair* out, int width) {
  const auto activate = [shift = layer.shift, max = layer.max](int32_t sum) -> int16_t {
    return std::min(std::max(sum >> shift, 0), max);
  };
  for (int x = 0; x < width; x += kRun) {
    for (int o = 0; o < layer.outputs; o += 2) {
      int32_t even[kRun], odd[kRun];
      std::fill_n(even, kRun, layer.biases[o]);
      std::fill_n(odd, kRun, layer.biases[o + 1]);
      const Pair* weights = &layer.weights[o];
      for (const Tap& tap : layer.taps) {
        const Pair* in = rows[tap.row] + tap.offset + x;
        const Pair to_even = weights[0], to_odd = weights[1];
        asm volatile("");  // or the compiler fuses the loops of two taps, and then leaves them scalar
        for (int i = 0; i < kRun; ++i) {
          const int32_t first = Word(in[i]) & 0xffff, second = Word(in[i]) >> 16;  // inputs are never negative
          even[i] += first * to_even.first + second * to_even.second;
          odd[i] += first * to_odd.first + second * to_odd.second;
        }
        weights += layer.outputs;
      }
      Pair* line = out + o / 2 * kLineLength + x;
      for (int i = 0; i < kRun; ++i) line[i] = {activate(even[i]), activate(odd[i])};
    }
  }
}

ConvolveRow FastestConvolveRow() {
#ifdef __x86_64__
  // Asked at run time, since these instructions would stop a processor that lacks them.
  if (__builtin_cpu_supports("avx512vnni")) return ConvolveRowVnni;
#endif
  return ConvolveRowPlain;
}

}  // namespace neml
