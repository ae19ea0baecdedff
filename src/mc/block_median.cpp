#include "mc/block_median.h"

#include <algorithm>
#include <array>
#include <cstring>

#include "sebu.h"

namespace mc {
namespace {

constexpr int kValues = kMedianGroupSize * kMedianGroupSize;
constexpr int kLowerMedianRank = (kValues - 1) / 2;
constexpr int kGroupsAtOnce = 64;

// A vector as one word, which the compiler moves more easily than a struct.
using PackedMv = uint16_t;
static_assert(sizeof(PackedMv) == sizeof(Mv));

struct Exchange {
  int low, high;
};
constexpr int kExchanges = 63;

// Batcher's odd-even merge sort.
constexpr std::array<Exchange, kExchanges> MakeSortingNetwork() {
  std::array<Exchange, kExchanges> network{};
  int count = 0;
  for (int sorted = 1; sorted < kValues; sorted *= 2) {
    for (int distance = sorted; distance >= 1; distance /= 2) {
      for (int first = distance % sorted; first + distance < kValues; first += 2 * distance) {
        for (int low = first; low < first + distance; ++low) {
          if (low / (2 * sorted) == (low + distance) / (2 * sorted)) network[count++] = {low, low + distance};
        }
      }
    }
  }
  return network;
}
constexpr auto kSortingNetwork = MakeSortingNetwork();

// members[m][g] is member m of group g.
using Members = PackedMv[kValues][kGroupsAtOnce];

SEBU_INLINE void GatherGroups(Plane<const Mv> fine, int first_row, int first_col, Members& members) {
  constexpr int kColsAtOnce = kGroupsAtOnce * kMedianGroupSize;
  PackedMv rows[kMedianGroupSize][kColsAtOnce];
  for (int y = 0; y < kMedianGroupSize; ++y) {
    const int cols = first_row + y < fine.rows ? std::clamp(fine.cols - first_col, 0, kColsAtOnce) : 0;
    if (cols > 0) std::memcpy(rows[y], &fine.At(first_row + y, first_col), cols * sizeof(Mv));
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

// Each byte is a lane of its own, so x and y are sorted apart. The compiler drops the exchanges that the median does
// not depend on.
SEBU_INLINE void SelectMedians(const Members& members, int8_t* medians) {
  for (int lane = 0; lane < 2 * kGroupsAtOnce; ++lane) {
    int8_t values[kValues];
#pragma GCC unroll 16
    for (int m = 0; m < kValues; ++m) values[m] = reinterpret_cast<const int8_t*>(members[m])[lane];
#pragma GCC unroll 63
    for (int step = 0; step < kExchanges; ++step) {
      const Exchange exchange = kSortingNetwork[step];
      const int8_t a = values[exchange.low], b = values[exchange.high];
      values[exchange.low] = a < b ? a : b;
      values[exchange.high] = a < b ? b : a;
    }
    medians[lane] = values[kLowerMedianRank];
  }
}

}  // namespace

SEBU_CLONES void BlockMedian(Plane<const Mv> fine, Plane<Mv> coarse) {
  for (int row = 0; row < coarse.rows; ++row) {
    for (int col = 0; col < coarse.cols; col += kGroupsAtOnce) {
      Members members;
      int8_t medians[2 * kGroupsAtOnce];
      GatherGroups(fine, row * kMedianGroupSize, col * kMedianGroupSize, members);
      SelectMedians(members, medians);
      std::memcpy(static_cast<void*>(&coarse.At(row, col)), medians,
                  std::min(kGroupsAtOnce, coarse.cols - col) * sizeof(Mv));
    }
  }
}

}  // namespace mc
