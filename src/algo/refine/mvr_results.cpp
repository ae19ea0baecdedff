// Copies what the refinement engine found into the algorithm's fields.
#include "algo/kernels/word_fields.h"
#include "algo/refine/refine.h"

using namespace zod::algo;

namespace {

// Lies outside 1 to 4, which makes Quarter return the whole grid.
constexpr uint32_t kAllQuarters = 0;

constexpr uint8_t kEngineBwdPassed = 1 << 0;
constexpr uint8_t kEngineFwdPassed = 1 << 1;
// The order is the reverse of the verdict bits above: here forward has the lower bit. The two sets
// of flags cannot share one translation.
constexpr uint32_t kEngineFwdLargeSad = 1 << 16;
constexpr uint32_t kEngineBwdLargeSad = 1 << 17;

// Neighbouring parts share a border, so the four cover every row once, whatever the remainder.
// With 135 rows the borders are 0, 33, 67, 100 and 135, which gives 33, 34, 33 and 35 rows. With 3
// rows they are 0, 0, 1, 1 and 3, so parts 1 and 3 are empty.
mc::RowRange Quarter(const MvArrDesc_s& field, uint32_t part) {
  if (part < 1 || part > 4) return AllRows(field);
  const int quarter = field.rows / 4;
  const int half = field.rows / 2;
  const int borders[] = {0, quarter, half, half + quarter, field.rows};
  return {borders[part - 1], borders[part]};
}

SEBU_CLONES void TranslateVerdicts(const uint8_t* flags, int cols, blk_info_t* __restrict info) {
  for (int col = 0; col < cols; ++col) {
    const blk_info_t bits =
        (flags[col] & kEngineBwdPassed ? kInfoBwdPassed : 0) | (flags[col] & kEngineFwdPassed ? kInfoFwdPassed : 0);
    // Both bits are replaced, not added: a flag byte of 2 sets the forward bit and also clears a
    // backward bit left from an earlier pair. The other bits of the word stay.
    info[col] = WithBits(info[col], kInfoBwdPassed | kInfoFwdPassed, bits);
  }
}

SEBU_CLONES void TranslateLargeSads(const mvr_blk_result_t* results, int cols, blk_info_t* __restrict info) {
  for (int col = 0; col < cols; ++col) {
    const uint32_t flags = results[col].flags;
    const blk_info_t bits =
        (flags & kEngineBwdLargeSad ? kInfoBwdLargeSad : 0) | (flags & kEngineFwdLargeSad ? kInfoFwdLargeSad : 0);
    info[col] = WithBits(info[col], kInfoBwdLargeSad | kInfoFwdLargeSad, bits);
  }
}

// Forward results go to `prev` and backward results to `next`. There only c2 and c3 are written
// and the rest of the record survives, while a `match` record is replaced whole. The four output
// rows must not overlap, as __restrict promises the compiler.
SEBU_CLONES void TranslateSads(const mvr_blk_result_t* results, int cols, sad_comps_t* __restrict prev,
                               sad_comps_t* __restrict next, sad_comps_t* __restrict zero,
                               sad_comps_t* __restrict match) {
  for (int col = 0; col < cols; ++col) {
    const mvr_blk_result_t& result = results[col];
    prev[col].c2 = result.best_sad_fwd;
    prev[col].c3 = result.self_sad_fwd;
    next[col].c2 = result.best_sad_bwd;
    next[col].c3 = result.self_sad_bwd;
    zero[col].c1 = result.zero_sad;
    zero[col].c2 = result.shift_sad_h;
    zero[col].c3 = result.shift_sad_v;
    match[col] = {result.match_self_sad_fwd, result.match_self_sad_bwd, result.match_extra[0], result.match_extra[1]};
  }
}

}  // namespace

// The flag field sets the grid; the info field must have at least as many rows and columns.
void SEBU_TranslateMvrXchkInfo(const MvArrDesc_s* xchk_flags, MvArrDesc_s* info_field, uint32_t part) {
  const mc::RowRange rows = Quarter(*xchk_flags, part);
  for (int row = rows.begin; row < rows.end; ++row) {
    TranslateVerdicts(xchk_flags->row<uint8_t>(row), xchk_flags->cols, info_field->row<blk_info_t>(row));
  }
}

void SEBU_TranslateMvrSadResults(const MvArrDesc_s* mvr_results, MvArrDesc_s* stats_prev_x1, MvArrDesc_s* stats_next_x1,
                                 MvArrDesc_s* sad_comps_zero, MvArrDesc_s* sad_comps_match, uint32_t part) {
  const mc::RowRange rows = Quarter(*mvr_results, part);
  for (int row = rows.begin; row < rows.end; ++row) {
    TranslateSads(mvr_results->row<mvr_blk_result_t>(row), mvr_results->cols, stats_prev_x1->row<sad_comps_t>(row),
                  stats_next_x1->row<sad_comps_t>(row), sad_comps_zero->row<sad_comps_t>(row),
                  sad_comps_match->row<sad_comps_t>(row));
  }
}

// This and the translation of the verdicts both read, change and write back whole info words. On
// the same rows they must run one after the other, or one loses the bits of the other.
void SEBU_TranslateMvrLargeSadResults(const MvArrDesc_s* mvr_results, MvArrDesc_s* info_field, uint32_t part) {
  const mc::RowRange rows = Quarter(*mvr_results, part);
  for (int row = rows.begin; row < rows.end; ++row) {
    TranslateLargeSads(mvr_results->row<mvr_blk_result_t>(row), mvr_results->cols, info_field->row<blk_info_t>(row));
  }
}

void TranslateMvrXchkInfo(const MvArrDesc_s* xchk_flags, MvArrDesc_s* info_field) {
  SEBU_TranslateMvrXchkInfo(xchk_flags, info_field, kAllQuarters);
}

void TranslateMvrSadResults(const MvArrDesc_s* mvr_results, MvArrDesc_s* stats_prev_x1, MvArrDesc_s* stats_next_x1,
                            MvArrDesc_s* sad_comps_zero, MvArrDesc_s* sad_comps_match) {
  SEBU_TranslateMvrSadResults(mvr_results, stats_prev_x1, stats_next_x1, sad_comps_zero, sad_comps_match, kAllQuarters);
}

void TranslateMvrLargeSadResults(const MvArrDesc_s* mvr_results, MvArrDesc_s* info_field) {
  SEBU_TranslateMvrLargeSadResults(mvr_results, info_field, kAllQuarters);
}
