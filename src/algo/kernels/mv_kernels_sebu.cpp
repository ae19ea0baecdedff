// The vector names of mv_kernels.h: bands of rows, and zeros behind the last column.
#include <algorithm>
#include <cstring>

#include "algo/core/views.h"
#include "algo/kernels/band.h"
#include "algo/kernels/mv_kernels.h"
#include "algo/kernels/vector_memory.h"
#include "mc/block_median.h"
#include "sebu.h"
#include "zox/os/log.h"

namespace mv_core = zod::algo::mv_core;

// Filled at compile time. The header declares 128 elements, so kVectorBytes must be 128 for the
// two types to match.
alignas(sebu::kVectorBytes) constexpr std::array<uint8_t, sebu::kVectorBytes> SEBU_1_index_byte = [] {
  std::array<uint8_t, sebu::kVectorBytes> table{};
  for (size_t i = 0; i < table.size(); ++i) table[i] = static_cast<uint8_t>(i);
  return table;
}();

int SEBU_MVtoMV16(const MvArrDesc_s* src, const Mv16ArrDesc_s* dst) {
  if (src == nullptr || dst == nullptr) return mv_core::RefuseNull(__func__);
  mv_core::Widen(*src, *dst, dst->rows);
  // Widen stops at the last column, so the remainder of each row is cleared here. `cols` must not
  // exceed kMvRowElements, or the byte count would wrap.
  for (int row = 0; row < dst->rows; ++row) {
    std::memset(dst->row<mv16_t_>(row) + dst->cols, 0, (kMvRowElements - dst->cols) * sizeof(mv16_t_));
  }
  return 0;
}

int SEBU_MV16toMV(const Mv16ArrDesc_s* src, const MvArrDesc_s* dst) {
  if (src == nullptr || dst == nullptr) return mv_core::RefuseNull(__func__);
  // Given all the destination's rows, Narrow would zero those that the source lacks.
  mv_core::Narrow(*src, *dst, std::min(src->rows, dst->rows));
  return 0;
}

void SEBU_ClipMVs_border(const MvArrDesc_s* field, int width, int height, const black_border_coords_t* box) {
  // One pass over the field's own grid: unlike in ClipMVs, a partly visible block that touches the
  // box is held to the box.
  mv_core::ClipToBox(zod::algo::MvView(*field), width, height, *box);
  for (int row = 0; row < field->rows; ++row) {
    zod::algo::ClearVectorTail(field->row<mv_t_>(row), field->cols * sizeof(mv_t_), kMvRowElements * sizeof(mv_t_));
  }
}

int SEBU_MV_2x_into_1x(const MvArrDesc_s* full, const MvArrDesc_s* half, int threshold, int quota, int no_threads) {
  const auto band = zod::algo::QuotaBand(__func__, full->rows, quota, no_threads, zod::algo::BandSize::kEven);
  // Without a band no vector has been touched.
  if (!band) return -1;
  mv_core::AgreeWithHalf(*full, *half, threshold, *band);
  return 0;
}

int SEBU_MV_dir_negate(const MvArrDesc_s* a, const MvArrDesc_s* b, int direction, int first_row, int end_row) {
  // The swap has to come before the range check, which compares with the rows of the source.
  if (direction == mv_core::kNegateIntoFirst) std::swap(a, b);
  if (first_row < 0 || end_row <= first_row || end_row > a->rows) {
    return ZOX_FAIL(1, "%s: Error: Invalid iblk_start to iblk_start range.\n");
  }
  mv_core::Negate(*a, *b, {first_row, end_row});
  return 0;
}

int SEBU_clip_mvy(const MvArrDesc_s* field, int limit) {
  if (field == nullptr) return mv_core::RefuseNull(__func__);
  mv_core::LimitY(*field, limit);
  return 0;
}

void CalculateBlockMedianx2x4_sebu(const void* src, const void*, void* dst, int, int src_rows, int dst_cols,
                                   int dst_rows, int stride, int) {
  // The source width is capped at the stride, so that a row does not run on into the next. Both
  // planes use the same stride.
  mc::BlockMedian(
      {static_cast<const mc::Mv*>(src), stride, src_rows, std::min(mc::kMedianGroupSize * dst_cols, stride)},
      {static_cast<mc::Mv*>(dst), stride, dst_rows, dst_cols});
}
