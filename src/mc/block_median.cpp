/*
 * Shrinks a plane of vectors: each coarse cell receives the lower median of a square group of fine
 * vectors, taken for x and y separately, so the result need not be a vector of the group.
 * FillWithMedians walks each coarse row in runs of 64 groups. GatherGroups transposes a run so
 * that equal members of all groups lie side by side, and SelectMedians puts every lane through the
 * same fixed sorting network. The exported functions differ only in vector type.
 */
#include "mc/block_median.h"

#include <algorithm>
#include <array>
#include <cstring>

#include "sebu.h"

namespace mc {
namespace {

constexpr int kValues = kMedianGroupSize * kMedianGroupSize;
// Of 16 sorted values this is index 7, the eighth smallest. Nothing is averaged, so a median is
// always a value that occurs in the group.
constexpr int kLowerMedianRank = (kValues - 1) / 2;
constexpr int kGroupsAtOnce = 64;

// A vector as one word, which the compiler moves more easily than a struct.
template <class Vector>
using Word = std::conditional_t<sizeof(Vector) == sizeof(uint16_t), uint16_t, uint32_t>;

struct Exchange {
  int low, high;
};
// What the construction yields for 16 values. It must change with the group size: too small a
// number stops compilation, as the constant evaluation would write past the array.
constexpr int kExchanges = 63;

// Batcher's odd-even merge sort.
constexpr std::array<Exchange, kExchanges> MakeSortingNetwork() {
  std::array<Exchange, kExchanges> network{};
  int count = 0;
  for (int sorted = 1; sorted < kValues; sorted *= 2) {
    for (int distance = sorted; distance >= 1; distance /= 2) {
      for (int first = distance % sorted; first + distance < kValues; first += 2 * distance) {
        for (int low = first; low < first + distance; ++low) {
          // Drops pairs that straddle two merges: with sorted = 2 and distance = 1, the pair 1, 2
          // stays within the first four values, but 3, 4 does not.
          if (low / (2 * sorted) == (low + distance) / (2 * sorted)) network[count++] = {low, low + distance};
        }
      }
    }
  }
  return network;
}
constexpr auto kSortingNetwork = MakeSortingNetwork();

// members[m][g] is member m of group g.
template <class Vector>
using Members = Word<Vector>[kValues][kGroupsAtOnce];

template <class Vector>
SEBU_INLINE void GatherGroups(Plane<const Vector> fine, int first_row, int first_col, Members<Vector>& members) {
  constexpr int kColsAtOnce = kGroupsAtOnce * kMedianGroupSize;
  Word<Vector> rows[kMedianGroupSize][kColsAtOnce];
  for (int y = 0; y < kMedianGroupSize; ++y) {
    // Groups may reach past the fine plane. What lies outside is filled with zeros, and these take
    // part in the median: a group with only 4 of 16 vectors inside gives zero.
    const int cols = first_row + y < fine.rows ? std::clamp(fine.cols - first_col, 0, kColsAtOnce) : 0;
    if (cols > 0) std::memcpy(rows[y], &fine.At(first_row + y, first_col), cols * sizeof(Vector));
    std::fill(rows[y] + cols, rows[y] + kColsAtOnce, 0);
  }
  for (int y = 0; y < kMedianGroupSize; ++y) {
    for (int group = 0; group < kGroupsAtOnce; ++group) {
      for (int x = 0; x < kMedianGroupSize; ++x) {
        members[y * kMedianGroupSize + x][group] = rows[y][group * kMedianGroupSize + x];
      }
    }
  }
}

// Each component is a lane of its own, so x and y are sorted apart. The compiler drops the exchanges that the median
// does not depend on.
template <class Vector, class Component>
SEBU_INLINE void SelectMedians(const Members<Vector>& members, Component* medians) {
  for (int lane = 0; lane < 2 * kGroupsAtOnce; ++lane) {
    Component values[kValues];
#pragma GCC unroll 16
    for (int m = 0; m < kValues; ++m) values[m] = reinterpret_cast<const Component*>(members[m])[lane];
#pragma GCC unroll 63
    for (int step = 0; step < kExchanges; ++step) {
      const Exchange exchange = kSortingNetwork[step];
      const Component a = values[exchange.low], b = values[exchange.high];
      values[exchange.low] = a < b ? a : b;
      values[exchange.high] = a < b ? b : a;
    }
    medians[lane] = values[kLowerMedianRank];
  }
}

template <class Vector>
SEBU_INLINE void FillWithMedians(Plane<const Vector> fine, Plane<Vector> coarse) {
  for (int row = 0; row < coarse.rows; ++row) {
    for (int col = 0; col < coarse.cols; col += kGroupsAtOnce) {
      Members<Vector> members;
      decltype(Vector::x) medians[2 * kGroupsAtOnce];
      GatherGroups(fine, row * kMedianGroupSize, col * kMedianGroupSize, members);
      SelectMedians<Vector>(members, medians);
      // The last run may be partial: with 100 coarse columns the second run computes 64 medians
      // but stores 36.
      std::memcpy(static_cast<void*>(&coarse.At(row, col)), medians,
                  std::min(kGroupsAtOnce, coarse.cols - col) * sizeof(Vector));
    }
  }
}

}  // namespace

SEBU_CLONES void BlockMedian(Plane<const Mv> fine, Plane<Mv> coarse) { FillWithMedians(fine, coarse); }

SEBU_CLONES void WideBlockMedian(Plane<const WideMv> fine, Plane<WideMv> coarse) { FillWithMedians(fine, coarse); }

}  // namespace mc
