// The vector unit. Kernels are plain loops that the compiler vectorises; this header holds the marks that make it do
// so for every machine, and the few block sums that loops do badly.
#pragma once

#ifdef __x86_64__
#include <emmintrin.h>
#else
#define SIMDE_ENABLE_NATIVE_ALIASES
#include <simde/x86/sse2.h>  // the same functions for other processors
#endif

#include <cstddef>
#include <cstdint>

// Builds a function for 16-, 32- and 64-byte vectors; the loader picks one. It pays for a row or a block of work per
// call. The thread sanitizer cannot load such functions, Clang makes none of templates, only glibc's loader picks one,
// and other processors need none.
#if defined(__SANITIZE_THREAD__) || !defined(__x86_64__) || defined(__clang__) || !defined(__GLIBC__)
#define SEBU_CLONES
#else
#define SEBU_CLONES __attribute__((target_clones("default", "arch=x86-64-v3", "arch=x86-64-v4")))
#endif

// For helpers of a SEBU_CLONES function: what is not inlined is built for the base machine only.
#define SEBU_INLINE inline __attribute__((always_inline))

namespace sebu {

constexpr uint32_t kVectorBytes = 128;

// The same stride, but new to the compiler. It would otherwise work out all its multiples ahead of the loop over
// blocks, and run out of registers for them.
SEBU_INLINE ptrdiff_t Afresh(ptrdiff_t stride) {
  asm volatile("" : "+r"(stride));
  return stride;
}

// 16 bytes from any address.
SEBU_INLINE __m128i Load16(const uint8_t* bytes) { return _mm_loadu_si128(reinterpret_cast<const __m128i*>(bytes)); }

// 8 bytes of a row, then 8 of the row below.
SEBU_INLINE __m128i LoadTwoRows(const uint8_t* row, ptrdiff_t stride) {
  return _mm_unpacklo_epi64(_mm_loadl_epi64(reinterpret_cast<const __m128i*>(row)),
                            _mm_loadl_epi64(reinterpret_cast<const __m128i*>(row + stride)));
}

// The total of the two sums that _mm_sad_epu8 leaves in a register.
SEBU_INLINE int SumOfHalves(__m128i sums) {
  return _mm_cvtsi128_si32(_mm_add_epi32(sums, _mm_unpackhi_epi64(sums, sums)));
}

// 8x8 pixels held in registers, for a block that is compared with many.
struct Block8x8 {
  __m128i row_pairs[4];
};

SEBU_INLINE Block8x8 Load8x8(const uint8_t* block, ptrdiff_t stride) {
  return {{LoadTwoRows(block, stride), LoadTwoRows(block + 2 * stride, stride), LoadTwoRows(block + 4 * stride, stride),
           LoadTwoRows(block + 6 * stride, stride)}};
}

// Sum of absolute differences, 0 to 16320.
SEBU_INLINE int Sad8x8(const Block8x8& a, const Block8x8& b) {
  __m128i sums = _mm_sad_epu8(a.row_pairs[0], b.row_pairs[0]);
  for (int i = 1; i < 4; ++i) sums = _mm_add_epi32(sums, _mm_sad_epu8(a.row_pairs[i], b.row_pairs[i]));
  return SumOfHalves(sums);
}

SEBU_INLINE int Sad8x8(const uint8_t* a, ptrdiff_t a_stride, const uint8_t* b, ptrdiff_t b_stride) {
  return Sad8x8(Load8x8(a, a_stride), Load8x8(b, b_stride));
}

// Sum of the pixels, 0 to 16320.
SEBU_INLINE int Sum8x8(const uint8_t* block, ptrdiff_t stride) { return Sad8x8(Load8x8(block, stride), Block8x8{}); }

}  // namespace sebu
