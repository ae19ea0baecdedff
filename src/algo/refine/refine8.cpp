// The refinement of the algorithm's 8x8 fields, and where its measures go.
#include "algo/kernels/word_fields.h"
#include "algo/refine/settings.h"
#include "zox/memory/align.h"
#include "zox/os/log.h"

using namespace zod::algo;

namespace {

// With `report_moves` off, the large-SAD bits are only cleared.
void StoreRow(const mc::FineBlock* found, const Refine8Fields& fields, uint32_t dir, int row, bool report_moves) {
  // The row is written over in place: the vectors, one info bit, and the records that
  // SmallObjectHandling reads later.
  mc::Mv* vectors = fields.field8.row<mc::Mv>(row);
  blk_info_t* info = fields.info8.row<blk_info_t>(row);
  sad_comps_t* stats = fields.stats.row<sad_comps_t>(row);
  sad_comps_t* match = fields.sad_comps_match.row<sad_comps_t>(row);
  const blk_info_t moved_bit = BitsOf(dir).large_sad;
  // Both directions share one match record, backward in c1 and forward in c0, so neither pass
  // wipes out the other's value.
  const auto match_component = dir == kBackward ? &sad_comps_t::c1 : &sad_comps_t::c0;
  const int cols = fields.field8.cols;
  for (int col = 0; col < cols; ++col) {
    const mc::FineBlock& block = found[col];
    vectors[col] = block.vector;
    // Only this direction's bit is replaced. A bit left by an earlier run goes away when the block
    // did not move, and the other info bits survive.
    info[col] = WithBits(info[col], moved_bit, mc::MaskIf(block.moved & report_moves));
    stats[col].c2 = block.best_sad;
    stats[col].c3 = block.self_sad;
    match[col].*match_component = block.match_self_sad;
    match[col].c2 = 0;
    match[col].c3 = 0;
  }
}

// c0 of each record is left as it was.
void StoreTemporalRow(const mc::FineBlock* found, int cols, sad_comps_t* zero) {
  for (int col = 0; col < cols; ++col) {
    zero[col].c1 = found[col].zero_sad;
    zero[col].c2 = found[col].shift_sad_h;
    zero[col].c3 = found[col].shift_sad_v;
  }
}

}  // namespace

// Quota 0 means all rows; otherwise quota counts from 1 to count. Edges fall on multiples of four
// rows, the height of one 32x32 block in 8x8 blocks. With 34 rows and two bands there are 9
// groups, so the first edge is 9 * 1 / 2 * 4 = 16 and the last is 36, cut to 34: rows 0 to 15 and
// 16 to 33. Neighbouring bands compute their common edge alike, so no row is lost or done twice.
mc::RowRange zod::algo::Refine8Band(int rows, int quota, int count) {
  constexpr int kGroupRows = 4;
  if (quota == 0) return {0, rows};
  const int groups = zox::DivUp(rows, kGroupRows);
  const auto edge = [&](int bands_above) { return std::min(groups * bands_above / count * kGroupRows, rows); };
  return {edge(quota - 1), edge(quota)};
}

void zod::algo::Refine8Rows(const Refine8Fields& fields, const FramePair& frames, const McConfig& cfg, Refine8Form form,
                            uint32_t dir, mc::RowRange rows) {
  // The last argument allows the temporal measures in the backward direction only, so the forward
  // pass leaves sad_comps_zero alone.
  const mc::FineOptions options = OptionsOf(cfg.ref8, cfg.fallback, form, dir == kBackward);
  mc::FineRefiner refiner(SearchOf(fields.field32, fields.info32, frames, cfg.ref8, dir), options);
  // One row of results, reused for every row; field8 must not have more than kMaxFieldCols
  // columns.
  mc::FineBlock found[mc::kMaxFieldCols];
  for (int row = rows.begin; row < rows.end; ++row) {
    refiner.RefineRow(MvView(fields.field8), VerdictsOf(fields.info8, dir), row, found);
    // Both the moves and the match self-SADs serve the search for small objects.
    StoreRow(found, fields, dir, row, options.match_self_sad);
    if (options.zero_sad) StoreTemporalRow(found, fields.field8.cols, fields.sad_comps_zero.row<sad_comps_t>(row));
  }
}

bool zod::algo::RequireRefine8Pitch(const char* caller, const RefineConfig& config) {
  // The pitch must equal the block size when blocks do not overlap, and half of it otherwise.
  if (config.BLK_STRIDE == (config.EN_MVR_FULLRES_NO_OVERLAP != 0 ? kBlockSize : kBlockSize / 2)) return true;
  return ZOX_FAIL_AS(caller, false,
                     "%s: Error: Unsupported refinement configuration (EN_MVR_FULLRES_NO_OVERLAP=%d BLK_STRIDE=%d)\n",
                     config.EN_MVR_FULLRES_NO_OVERLAP, config.BLK_STRIDE);
}

void zod::algo::TraceRefine8Settings(const McConfig& cfg) {
  const char* kernel = "Refinement8x8";
  ZOX_LOG(ZOX_LOG_LOW, "%s: SMALL_OBJ_FB_EN=%d\n", kernel, cfg.fallback.FBK_SMALL_OBJ_FB_EN);
  ZOX_LOG(ZOX_LOG_LOW, "%s: MIN_PIX_SAD_THR=%d\n", kernel, cfg.ref8.MIN_PIX_SAD_THR);
  ZOX_LOG(ZOX_LOG_LOW, "%s: EN_SML_MARK=%d\n", kernel, cfg.ref8.EN_SML_MARK);
  ZOX_LOG(ZOX_LOG_LOW, "%s: EN_MVR_FULLRES_NO_OVERLAP=%d\n", kernel, cfg.ref8.EN_MVR_FULLRES_NO_OVERLAP);
  ZOX_LOG(ZOX_LOG_LOW, "%s: BLK_STRIDE=%d\n", kernel, cfg.ref8.BLK_STRIDE);
  ZOX_LOG(ZOX_LOG_LOW, "%s: EN_COMPUTE_TEMP=%d\n", kernel, cfg.ref8.EN_COMPUTE_TEMP);
}

void Refinement8x8(MvArrDesc_s* bwd8, MvArrDesc_s* fwd8, const MvArrDesc_s* bwd32, const MvArrDesc_s* fwd32,
                   MvArrDesc_s* info8, const MvArrDesc_s* info32, const FrameBuf* prev, const FrameBuf* next,
                   const FrameBufDim* dims, const McConfig* cfg, uint32_t /*unused*/, MvArrDesc_s* stats_prev_x1,
                   MvArrDesc_s* stats_next_x1, MvArrDesc_s* sad_comps_zero, MvArrDesc_s* sad_comps_match) {
  TraceRefine8Settings(*cfg);
  const FramePair frames = {*prev, *next, *dims};
  // Backward blocks lie in the next frame, hence stats_next_x1 here and stats_prev_x1 for the
  // forward pass. SmallObjectHandling relies on the same pairing.
  Refine8Rows({*bwd8, *bwd32, *info8, *info32, *stats_next_x1, *sad_comps_zero, *sad_comps_match}, frames, *cfg,
              Refine8Form::kPlain, kBackward, AllRows(*bwd8));
  Refine8Rows({*fwd8, *fwd32, *info8, *info32, *stats_prev_x1, *sad_comps_zero, *sad_comps_match}, frames, *cfg,
              Refine8Form::kPlain, kForward, AllRows(*fwd8));
}
