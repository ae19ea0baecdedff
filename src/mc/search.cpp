/*
 * Runs block matching passes that give a block the vector with the lowest cost: its error plus, in
 * all but the half-pixel pass, a price for straying from what its surroundings suggest. Each pass
 * is a lambda handed to DecideBlocks, which loads a Window of pixels for a block, lets the lambda
 * try vectors on it, stores the Winner and renews the field's margin. FindLostThings,
 * SmoothVectors and RefineToHalfPixel start from a stored Winner, so an earlier pass must have
 * filled those rows. RefineToHalfPixel doubles the vectors in place and therefore runs once, last.
 */
#include "mc/search.h"

#include <algorithm>

#include "mc/margin.h"
#include "sebu.h"

namespace mc {
namespace {

constexpr int kGreyLevel = 192;
constexpr int kGoodEnough = kGreyLevel * 3 / 2;  // below this, steps would only follow the noise
constexpr int kLostError = 8 * kGreyLevel;
constexpr int kWorstFind = 20 * kGreyLevel;  // a small thing fills only part of its window

// Prices are per pixel of distance. Beyond its cap a vector is that of another thing, and no dearer for being far.
constexpr int kLeavingPrice = 120;  // from the expected vector
// Limits the price to 480, or 2.5 grey levels per pixel: a far vector has to match better than the
// expected one by that much.
constexpr int kLeavingCap = 4;
constexpr int kDeviationPrice = 20;  // from each neighbour
constexpr int kDeviationCap = 8;

constexpr int kCoarseRadius = 7;
constexpr int kLostRadius = 12;

// The pixels around a block, held in registers, and their error against the other picture along a vector.
template <int kWidth, int kHeight>
class Window {
 public:
  // The window is centred on the block and reaches into the margin at the edges: the 16x12 one of
  // block (0, 0) starts at column -6, row -4. Its own pixels are loaded once and serve all vectors
  // tried. With gain 1, scale_ is 1 for 16x12 and 3 for 8x8, which brings both to 192 pixels.
  Window(const FlowLevel& level, int row, int col)
      : to_(level.to),
        scale_(level.gain * kGreyLevel / (kWidth * kHeight)),
        x_(col * kFlowBlockSize - kLeft),
        y_(row * kFlowBlockSize - kAbove) {
    const uint8_t* own = &level.from.At(y_, x_);
    const ptrdiff_t stride = sebu::Afresh(level.from.stride);
#pragma GCC unroll 16
    for (int i = 0; i < kRegisters; ++i) own_[i] = Load(own, stride, i);
  }

  int operator()(Vec v) const {
    const uint8_t* other = Find(v);
    const ptrdiff_t stride = sebu::Afresh(to_.stride);
    return Error([&](int i) { return Load(other, stride, i); });
  }

  // Half a pixel from v in the direction `step`.
  int BetweenPixels(Vec v, Vec step) const {
    const uint8_t* other = Find(v);
    const ptrdiff_t stride = sebu::Afresh(to_.stride), across = step.x, down = step.y * stride;
    const auto mean = [&](ptrdiff_t a, ptrdiff_t b, int i) {
      return _mm_avg_epu8(Load(other + a, stride, i), Load(other + b, stride, i));
    };
    // In a straight step across or down is 0, so their sum leads to the one neighbour to average
    // with.
    if (step.x == 0 || step.y == 0) return Error([&](int i) { return mean(0, across + down, i); });
    // Each average rounds up, so the four pixels 0, 1, 0, 0 give 1.
    return Error([&](int i) { return _mm_avg_epu8(mean(0, across + down, i), mean(across, down, i)); });
  }

 private:
  static constexpr int kLeft = (kWidth - kFlowBlockSize) / 2;
  static constexpr int kAbove = (kHeight - kFlowBlockSize) / 2;
  static constexpr int kRegisters = kWidth * kHeight / 16;

  static __m128i Load(const uint8_t* pixels, ptrdiff_t stride, int i) {
    return kWidth == 16 ? sebu::Load16(pixels + i * stride) : sebu::LoadTwoRows(pixels + 2 * i * stride, stride);
  }

  // Clamping stops a far vector where the window lies just outside the picture. BetweenPixels
  // reads one pixel further, so for 16x12 the margin must hold 17 columns and 13 rows.
  const uint8_t* Find(Vec v) const {
    return &to_.At(std::clamp(y_ + v.y, -kHeight, to_.rows), std::clamp(x_ + v.x, -kWidth, to_.cols));
  }

  template <class Other>
  int Error(const Other& other) const {
    __m128i sums = _mm_setzero_si128();
#pragma GCC unroll 16
    for (int i = 0; i < kRegisters; ++i) sums = _mm_add_epi32(sums, _mm_sad_epu8(own_[i], other(i)));
    // The cap, 48960, is the error of pixels that all differ by 255, so it acts only when gain is
    // above 1.
    return std::min(sebu::SumOfHalves(sums) * scale_, 255 * kGreyLevel);
  }

  Plane<const uint8_t> to_;
  int scale_;
  int x_;
  int y_;
  __m128i own_[kRegisters];
};

using WideWindow = Window<16, 12>;
using NarrowWindow = Window<8, 8>;

// Stores what decide(window, row, col) makes of each block of the rows.
template <class Decide>
void DecideBlocks(const FlowLevel& level, MatchField out, RowRange rows, const Decide& decide) {
  for (int row = rows.begin; row < rows.end; ++row) {
    for (int col = 0; col < out.vectors.cols; ++col) {
      const Winner winner = level.finest ? decide(WideWindow(level, row, col), row, col)
                                         : decide(NarrowWindow(level, row, col), row, col);
      winner.Store(out, row, col);
    }
  }
  // Later passes look past the edge of the field, as InheritVectors does at column -1, so the
  // margin must follow the new vectors.
  RepeatEdges(out.vectors, rows, kFieldMargin);
}

int PriceOfLeaving(Vec expected, Vec v) { return std::min(Distance(v, expected), kLeavingCap) * kLeavingPrice; }

// The vector of the coarser block that covers this one, in this level's pixels. The coarser field's margin is there for
// a last row or column that the halving has dropped.
Vec ParentVector(Plane<const Vec> coarser, int row, int col) { return coarser.At(row / 2, col / 2) * 2; }

}  // namespace

[[gnu::flatten]] SEBU_CLONES void SearchEverywhere(const FlowLevel& level, MatchField out, RowRange rows) {
  DecideBlocks(level, out, rows, [](const auto& window, int, int) {
    Winner best;
    best.Consider({}, 0, window);
    for (int y = -kCoarseRadius; y <= kCoarseRadius; ++y) {
      for (int x = -kCoarseRadius; x <= kCoarseRadius; ++x) best.Consider({x, y}, PriceOfLeaving({}, {x, y}), window);
    }
    return best;
  });
}

[[gnu::flatten]] SEBU_CLONES int InheritVectors(const FlowLevel& level, Plane<const Vec> coarser, MatchField out,
                                                RowRange rows) {
  int lost = 0;
  DecideBlocks(level, out, rows, [&](const auto& window, int row, int col) {
    // The parent, the three coarser blocks that are next nearest, and no motion.
    const int other_row = std::min(row / 2 + (row % 2 != 0 ? 1 : -1), coarser.rows);
    // An odd block lies in the far half of its parent: column 5 has parent 2 and takes 3 beside
    // it, column 4 takes 1.
    const int other_col = std::min(col / 2 + (col % 2 != 0 ? 1 : -1), coarser.cols);
    const Vec parent = ParentVector(coarser, row, col);
    const Vec beside = coarser.At(row / 2, other_col) * 2;
    const Vec over = coarser.At(other_row, col / 2) * 2;
    const Vec diagonal = coarser.At(other_row, other_col) * 2;

    Winner best;
    const auto consider = [&](Vec v) { best.Consider(v, PriceOfLeaving(parent, v), window); };
    consider(parent);
    // Equal vectors would cost the same, so skipping them only saves work.
    if (beside != parent) consider(beside);
    if (over != parent && over != beside) consider(over);
    if (diagonal != parent && diagonal != beside && diagonal != over) consider(diagonal);
    if (parent != Vec{}) consider({});
    if (best.cost > kGoodEnough) {
      // The centre is a copy because Offer may change best.vector between steps.
      StepAround([&, centre = best.vector](Vec step) {
        const Vec v = centre + step;
        const int error = window(v);
        best.Offer(v, error, error + PriceOfLeaving(parent, v));
        return error;
      });
    }
    // Judged by the error alone, without the price: more than 8 grey levels per pixel.
    lost += best.error > kLostError;
    return best;
  });
  return lost;
}

[[gnu::flatten]] SEBU_CLONES void FindLostThings(const FlowLevel& level, Plane<const Vec> coarser, MatchField field,
                                                 RowRange rows) {
  DecideBlocks(level, field, rows, [&](const auto& window, int row, int col) {
    Winner best = Winner::From(field, row, col);
    if (best.error <= kLostError) return best;
    // An error of 2000 asks for a find of about 1000, price included; from 7680 on the limit is
    // 3840.
    best.cost = std::min(kWorstFind, best.error / 2);  // among so many places only a clear find counts
    const Vec parent = ParentVector(coarser, row, col);
    for (int y = -kLostRadius; y <= kLostRadius; ++y) {
      for (int x = -kLostRadius; x <= kLostRadius; ++x) {
        best.Consider(parent + Vec{x, y}, PriceOfLeaving({}, {x, y}), window);
      }
    }
    return best;
  });
}

[[gnu::flatten]] SEBU_CLONES void SmoothVectors(const FlowLevel& level, MatchField in, MatchField out, RowRange rows) {
  DecideBlocks(level, out, rows, [&](const auto& window, int row, int col) {
    Neighbours neighbours(in.vectors, row, col);
    const auto price = [&](Vec v) { return neighbours.Deviation(v, kDeviationCap) * kDeviationPrice; };
    Winner best = Winner::From(in, row, col);
    neighbours.Drop(best.vector);
    if (!neighbours.AnyLeft()) return best;

    const auto consider = [&](Vec v) { best.Consider(v, price(v), window); };
    // The block's own vector pays for deviating too, or it would have an unfair lead over the
    // neighbours' vectors.
    best.cost += price(best.vector);
    while (neighbours.AnyLeft()) consider(neighbours.Take());
    if (!level.finest && best.cost > kGoodEnough) {
      const Vec centre = best.vector;
      for (int i = 0; i < 4; ++i) consider(centre + kDirections[i]);
    }
    return best;
  });
}

[[gnu::flatten]] SEBU_CLONES void RefineToHalfPixel(const FlowLevel& level, MatchField field, RowRange rows) {
  DecideBlocks(level, field, rows, [&](const auto& window, int row, int col) {
    Winner best = Winner::From(field, row, col);
    const Vec whole = best.vector;
    // Doubled before the early return, so that blocks which skip the steps also count in half
    // pixels.
    best.vector = whole * 2;
    if (best.error <= kGoodEnough) return best;

    StepAround([&](Vec step) {
      const int error = window.BetweenPixels(whole, step);
      best.Offer(whole * 2 + step, error, error);
      return error;
    });
    return best;
  });
}

}  // namespace mc
