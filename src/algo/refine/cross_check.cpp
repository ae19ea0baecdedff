// The cross check on the algorithm's fields.
#include "algo/kernels/word_fields.h"
#include "algo/refine/settings.h"

using namespace zod::algo;

// Checks one direction and records its verdict in that direction's passed bit, so both directions
// can share the info field.
void zod::algo::CrossCheckRows(const MvArrDesc_s& mv_field, const MvArrDesc_s& mv_other, const MvArrDesc_s& info_field,
                               const CrossCheckConfig& xchk, uint32_t dir, mc::RowRange rows) {
  mc::CrossCheck(MvView(mv_field), MvView(mv_other), SettingsOf(xchk), rows, FieldView<blk_info_t>(info_field),
                 BitsOf(dir).passed);
}

void MVCrossCheck(const MvArrDesc_s* mv_bwd, const MvArrDesc_s* mv_fwd, MvArrDesc_s* info_field,
                  const CrossCheckConfig* xchk) {
  // The forward field borrows the backward field's shape and supplies only its data, so both must
  // be laid out alike.
  MvArrDesc_s fwd_on_same_grid = *mv_bwd;
  fwd_on_same_grid.data = mv_fwd->data;
  CrossCheckRows(*mv_bwd, fwd_on_same_grid, *info_field, *xchk, kBackward, AllRows(*mv_bwd));
  CrossCheckRows(fwd_on_same_grid, *mv_bwd, *info_field, *xchk, kForward, AllRows(*mv_bwd));
}
