/*
 * Copies whole fields in one run, and clears chosen bits in a rectangle of a field.
 */
#include "algo/kernels/word_fields.h"

namespace zod::algo {

void CopyWordField(const MvArrDesc_s& from, const MvArrDesc_s& to) {
  // Sized by `to.rows`, so `from` needs at least as many rows.
  std::memcpy(to.data, from.data, sizeof(uint16_t) * kMvRowElements * to.rows);
}

SEBU_CLONES void ClearBits(const MvArrDesc_s& field, uint16_t bits, mc::RowRange rows, int col_begin, int col_end) {
  for (int row = rows.begin; row < rows.end; ++row) {
    uint16_t* words = field.row<uint16_t>(row);
    for (int col = col_begin; col < col_end; ++col) words[col] &= ~bits;
  }
}

}  // namespace zod::algo
