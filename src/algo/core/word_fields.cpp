/*
 * Copies and clears per-block arrays of 16-bit words, either in whole rows or as chosen bits
 * within a rectangle.
 */
#include "algo/core/word_fields.h"

namespace zod::algo {
namespace {

// Counts full rows of kMvRowElements words, so the columns behind the used ones are copied or
// cleared too.
size_t Bytes(const MvArrDesc_s& field) { return sizeof(uint16_t) * kMvRowElements * field.rows; }

}  // namespace

// The size comes from the target, so the source needs at least as many rows.
void CopyWordField(const MvArrDesc_s& from, const MvArrDesc_s& to) { std::memcpy(to.data, from.data, Bytes(to)); }

void ClearWordField(const MvArrDesc_s& field) { std::memset(field.data, 0, Bytes(field)); }

SEBU_CLONES void ClearBits(const MvArrDesc_s& field, uint16_t bits, mc::RowRange rows, int col_begin, int col_end) {
  for (int row = rows.begin; row < rows.end; ++row) {
    uint16_t* words = field.row<uint16_t>(row);
    for (int col = col_begin; col < col_end; ++col) words[col] &= ~bits;
  }
}

}  // namespace zod::algo
