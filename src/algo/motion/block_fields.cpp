/*
 * Reduces a field of fine motion vectors to one vector for each square group, and spreads such
 * coarse vectors out again. For the reduction a fast kernel takes the complete groups, and a plain
 * loop then fills in those that the right or lower edge cuts.
 */
#include "algo/motion/block_fields.h"

#include <algorithm>

#include "algo/core/views.h"
#include "algo/kernels/band.h"
#include "algo/kernels/mv_kernels.h"
#include "algo/motion/mbi_load.h"
#include "mc/block_median.h"

namespace zod::algo {
namespace {

constexpr int kGroup = mc::kMedianGroupSize;

// Needs at least one entry inside the field. As x and y are ranked apart, the result can be a
// vector that no block has.
mv16_t_ MedianOfCutGroup(const Mv16ArrDesc_s& fine, int top, int left) {
  int16_t xs[kGroup * kGroup], ys[kGroup * kGroup];
  int count = 0;
  for (int row = top; row < std::min<int>(top + kGroup, fine.rows); ++row) {
    for (int col = left; col < std::min<int>(left + kGroup, fine.cols); ++col, ++count) {
      xs[count] = fine.at<mv16_t_>(row, col).x;
      ys[count] = fine.at<mv16_t_>(row, col).y;
    }
  }
  return {find_median(xs, count), find_median(ys, count)};
}

int FindMedians(const char* kernel, const Mv16ArrDesc_s* fine, const Mv16ArrDesc_s* coarse) {
  if (fine == nullptr || coarse == nullptr) return mv_core::RefuseNull(kernel);
  mc::Plane<mc::WideMv> whole = FieldView<mc::WideMv>(*coarse);
  // The kernel is shown only the groups that are complete, so it does not read past the fine
  // field.
  whole.rows = fine->rows / kGroup;
  whole.cols = fine->cols / kGroup;
  mc::WideBlockMedian(FieldView<const mc::WideMv>(*fine), whole);

  for (int row = 0; row * kGroup < fine->rows; ++row) {
    // Starts where the kernel stopped. With groups of four, 10 rows by 9 columns have 2x2 complete
    // groups: rows 0 and 1 lack only column 2, row 2 lacks all three.
    for (int col = row < whole.rows ? whole.cols : 0; col * kGroup < fine->cols; ++col) {
      coarse->at<mv16_t_>(row, col) = MedianOfCutGroup(*fine, row * kGroup, col * kGroup);
    }
  }
  return 0;
}

}  // namespace
}  // namespace zod::algo

using namespace zod::algo;

int Find_32x32_mv(const Mv16ArrDesc_s* src8, const Mv16ArrDesc_s* dst32) { return FindMedians(__func__, src8, dst32); }

int SEBU_Find_32x32_mv16(const Mv16ArrDesc_s* src8, const Mv16ArrDesc_s* dst32) {
  return FindMedians(__func__, src8, dst32);
}

void SEBU_MV32x32To8x8(const Mv16ArrDesc_s* src32, const Mv16ArrDesc_s* dst8, int quota, int no_threads) {
  // Without a band there is nothing to do for this call.
  const auto band = QuotaBand(__func__, dst8->rows, quota, no_threads);
  if (!band) return;
  for (int row = band->begin; row < band->end; ++row) {
    const mv16_t_* coarse = src32->row<mv16_t_>(row / kGroup);
    for (int col = 0; col < dst8->cols; ++col) dst8->at<mv16_t_>(row, col) = coarse[col / kGroup];
  }
}
