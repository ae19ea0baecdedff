// Compares one square window of a frame with windows of another frame: the search for the best of some candidates,
// and the measures that later tell overlays and small objects from ordinary motion.
//
// A candidate is always judged by the 8x8 pixels at the window's top-left corner. The window's size only keeps the
// candidates away from the right and lower edge.
#pragma once

#include <algorithm>
#include <cstdint>

#include "mc/plane.h"
#include "sebu.h"

namespace mc {

// A total of SAD and cost must stay below this to win. It also stands for a measure that was not taken.
constexpr int kNoMatch = 60000;

// Sum of absolute differences of two windows of size x size pixels.
int WindowSad(const uint8_t* a, ptrdiff_t a_stride, const uint8_t* b, ptrdiff_t b_stride, int size);

// The texture of a window: the largest SAD of the window against itself moved by one pixel down, right, or both,
// over (size - 1) x (size - 1) pixels.
int SelfSad(const uint8_t* window, ptrdiff_t stride, int size);

// The same for 8x8 pixels in registers.
SEBU_INLINE int SelfSad8x8(const sebu::Block8x8& block) {
  const __m128i zero = _mm_setzero_si128();
  const __m128i seven_pixels = _mm_set1_epi64x(0x00FFFFFFFFFFFFFF);
  __m128i down = zero, right = zero, diagonal = zero;
  for (int i = 0; i < 4; ++i) {
    // The last row has none below it, and counts in no sum.
    const __m128i pair = block.row_pairs[i];
    const __m128i rows = i < 3 ? pair : _mm_move_epi64(pair);
    const __m128i following = i < 3 ? block.row_pairs[i + 1] : zero;
    const __m128i below = _mm_castpd_si128(_mm_shuffle_pd(_mm_castsi128_pd(pair), _mm_castsi128_pd(following), 1));
    const __m128i pixels = _mm_and_si128(rows, seven_pixels);
    down = _mm_add_epi32(down, _mm_sad_epu8(pixels, _mm_and_si128(below, seven_pixels)));
    right = _mm_add_epi32(right, _mm_sad_epu8(pixels, _mm_srli_epi64(rows, 8)));
    diagonal = _mm_add_epi32(diagonal, _mm_sad_epu8(pixels, _mm_srli_epi64(below, 8)));
  }
  return std::max(std::max(sebu::SumOfHalves(down), sebu::SumOfHalves(right)), sebu::SumOfHalves(diagonal));
}

class WindowSearch {
 public:
  static constexpr int kSadSize = 8;

  static bool Fits(Plane<const uint8_t> frame, int row, int col, int size) {
    return row >= 0 && col >= 0 && row <= frame.rows - size && col <= frame.cols - size;
  }

  // The frames have the same size. The window fits and has at least kSadSize pixels each way.
  SEBU_INLINE WindowSearch(Plane<const uint8_t> block_frame, Plane<const uint8_t> search_frame, int row, int col,
                           int size)
      : block_frame_(block_frame),
        search_frame_(search_frame),
        row_(row),
        col_(col),
        last_row_(block_frame.rows - size),
        last_col_(block_frame.cols - size),
        block_(sebu::Load8x8(&block_frame.At(row, col), block_frame.stride)) {}

  // Candidates may come in any order: of equal totals the lower position (0 to 255) wins.
  // A window that would leave the frame is moved inside.
  SEBU_INLINE void Try(Mv step, int cost, int position) {
    const uint32_t rank = static_cast<uint32_t>(cost) << kPositionBits | position;
    if (rank >= best_rank_) return;
    const int sad = sebu::Sad8x8(block_, sebu::Load8x8(WindowAt(step), search_frame_.stride));
    best_rank_ = std::min(best_rank_, rank + (static_cast<uint32_t>(sad) << kPositionBits));
  }

  bool found() const { return best_total() < kNoMatch; }
  int best_total() const { return static_cast<int>(best_rank_ >> kPositionBits); }
  int best_position() const { return static_cast<int>(best_rank_ & ((1 << kPositionBits) - 1)); }

  // The measures cover size x size pixels, at most the window.
  SEBU_INLINE int BlockSelfSad(int size) const {
    return size == kSadSize ? SelfSad8x8(block_) : SelfSad(&block_frame_.At(row_, col_), block_frame_.stride, size);
  }

  SEBU_INLINE int MatchSelfSad(Mv step, int size) const {
    return size == kSadSize ? SelfSad8x8(sebu::Load8x8(WindowAt(step), search_frame_.stride))
                            : SelfSad(WindowAt(step), search_frame_.stride, size);
  }

  SEBU_INLINE int ZeroSad(int size) const { return SadAt(0, 0, size); }

  // The shift SADs need a pixel to spare on all four sides.
  bool CanShift() const { return row_ > 0 && col_ > 0 && row_ < last_row_ && col_ < last_col_; }
  SEBU_INLINE int HorizontalShiftSad(int size) const { return std::min(SadAt(0, -1, size), SadAt(0, 1, size)); }
  SEBU_INLINE int VerticalShiftSad(int size) const { return std::min(SadAt(-1, 0, size), SadAt(1, 0, size)); }

 private:
  static constexpr int kPositionBits = 8;

  SEBU_INLINE const uint8_t* WindowAt(Mv step) const {
    return &search_frame_.At(std::max(std::min(row_ + step.y, last_row_), 0),
                             std::max(std::min(col_ + step.x, last_col_), 0));
  }

  SEBU_INLINE int SadAt(int down, int right, int size) const {
    const uint8_t* other = &search_frame_.At(row_ + down, col_ + right);
    if (size == kSadSize) return sebu::Sad8x8(block_, sebu::Load8x8(other, search_frame_.stride));
    return WindowSad(&block_frame_.At(row_, col_), block_frame_.stride, other, search_frame_.stride, size);
  }

  Plane<const uint8_t> block_frame_;
  Plane<const uint8_t> search_frame_;
  int row_;
  int col_;
  int last_row_;  // where a window can begin
  int last_col_;
  sebu::Block8x8 block_;
  uint32_t best_rank_ = uint32_t{kNoMatch} << kPositionBits;  // the total, then the position
};

}  // namespace mc
