// The vector that the engines' searches work with, and a block's eight neighbours.
#pragma once

#include <cstdint>
#include <cstdlib>

#include "mc/plane.h"
#include "sebu.h"

namespace mc {

// In whole or quarter pixels, as its user says. Components stay within +-8191.
struct alignas(4) Vec {
  int16_t x = 0;
  int16_t y = 0;

  constexpr Vec() = default;
  constexpr Vec(int x, int y) : x(static_cast<int16_t>(x)), y(static_cast<int16_t>(y)) {}
};

constexpr bool operator==(Vec a, Vec b) { return a.x == b.x && a.y == b.y; }
constexpr bool operator!=(Vec a, Vec b) { return !(a == b); }
constexpr Vec operator+(Vec a, Vec b) { return {a.x + b.x, a.y + b.y}; }
constexpr Vec operator-(Vec a, Vec b) { return {a.x - b.x, a.y - b.y}; }
constexpr Vec operator*(Vec v, int factor) { return {v.x * factor, v.y * factor}; }

// Lengths and distances are |x| + |y|.
inline int Length(Vec v) { return std::abs(v.x) + std::abs(v.y); }
inline int Distance(Vec a, Vec b) { return Length(a - b); }

// The four direct directions first, then the diagonal ones.
inline constexpr Vec kDirections[8] = {{1, 0}, {-1, 0}, {0, 1}, {0, -1}, {1, 1}, {-1, 1}, {1, -1}, {-1, -1}};

// Tries the four direct steps, and of the diagonal ones only that between the better sides.
// try_step(direction) returns the error that it found there.
template <class TryStep>
SEBU_INLINE void StepAround(const TryStep& try_step) {
  const int right = try_step(Vec{1, 0}), left = try_step(Vec{-1, 0}), down = try_step(Vec{0, 1}),
            up = try_step(Vec{0, -1});
  try_step(Vec{right < left ? 1 : -1, down < up ? 1 : -1});
}

// Four vectors in one register.
SEBU_INLINE __m128i LoadFour(const Vec* vectors) { return _mm_loadu_si128(reinterpret_cast<const __m128i*>(vectors)); }
SEBU_INLINE __m128i FourTimes(Vec v) {
  return _mm_set1_epi32(static_cast<int>(static_cast<uint16_t>(v.x) | static_cast<uint32_t>(v.y) << 16));
}
SEBU_INLINE __m128i FourDistances(__m128i a, __m128i b) {
  return _mm_madd_epi16(_mm_max_epi16(_mm_sub_epi16(a, b), _mm_sub_epi16(b, a)), _mm_set1_epi16(1));
}
// Bit i says whether the comparison held for vector i.
SEBU_INLINE unsigned FourBits(__m128i comparison) { return _mm_movemask_ps(_mm_castsi128_ps(comparison)); }

// The vectors around a block of a field with kFieldMargin, as candidates for that block: each different one is handed
// out once. Most blocks move like all their neighbours, and cost next to nothing.
class Neighbours {
 public:
  SEBU_INLINE Neighbours(Plane<const Vec> field, int row, int col) {
    const Vec* own = &field.At(row, col);
    const auto three_and_one = [](const Vec* three, Vec one) {
      return _mm_or_si128(_mm_slli_si128(LoadFour(three), 4), _mm_srli_si128(FourTimes(one), 12));
    };
    halves_[0] = three_and_one(own - field.stride - 1, own[-1]);
    halves_[1] = three_and_one(own + field.stride - 1, own[1]);
  }

  // This vector needs no handing out any more.
  SEBU_INLINE void Drop(Vec v) {
    const __m128i four = FourTimes(v);
    left_ &= ~(FourBits(_mm_cmpeq_epi32(halves_[0], four)) | FourBits(_mm_cmpeq_epi32(halves_[1], four)) << 4);
  }

  bool AnyLeft() const { return left_ != 0; }

  SEBU_INLINE Vec Take() {
    const Vec v = reinterpret_cast<const Vec*>(halves_)[__builtin_ctz(left_)];
    Drop(v);
    return v;
  }

  // How far v is from all eight: the sum of the distances, none counting more than `cap` (at most 255).
  SEBU_INLINE int Deviation(Vec v, int16_t cap) const {
    const __m128i four = FourTimes(v);
    const __m128i distances = _mm_packs_epi32(FourDistances(halves_[0], four), FourDistances(halves_[1], four));
    return sebu::SumOfHalves(_mm_sad_epu8(_mm_min_epi16(distances, _mm_set1_epi16(cap)), _mm_setzero_si128()));
  }

 private:
  __m128i halves_[2];
  unsigned left_ = 0xFF;
};

// A block's vector and how badly the frames agree along it, for all blocks. `vectors` has kFieldMargin.
struct MatchField {
  Plane<Vec> vectors;
  Plane<uint16_t> errors;
};

// The cheapest candidate so far. Its cost is its error plus a price for being unlikely.
struct Winner {
  Vec vector;
  int error = 0;
  int cost = INT32_MAX;

  SEBU_INLINE void Offer(Vec candidate, int candidate_error, int candidate_cost) {
    if (candidate_cost < cost) *this = {candidate, candidate_error, candidate_cost};
  }

  // `error_of` is not asked when the price alone rules the candidate out.
  template <class ErrorOf>
  SEBU_INLINE void Consider(Vec candidate, int price, const ErrorOf& error_of) {
    if (price >= cost) return;
    const int candidate_error = error_of(candidate);
    Offer(candidate, candidate_error, candidate_error + price);
  }

  static Winner From(MatchField field, int row, int col) {
    return {field.vectors.At(row, col), field.errors.At(row, col), field.errors.At(row, col)};
  }

  void Store(MatchField field, int row, int col) const {
    field.vectors.At(row, col) = vector;
    field.errors.At(row, col) = static_cast<uint16_t>(error);
  }
};

}  // namespace mc
