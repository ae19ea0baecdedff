/*
 * Refines fields of motion vectors by letting each block try the vectors of its neighbours.
 * CrossCheck marks the vectors that the other field confirms; verdicts of this kind decide which
 * candidates carry a penalty and whether straying from a reference vector costs anything.
 * RefineCoarse picks the cheapest candidate for each coarse block. FineRefiner works on blocks
 * four times finer each way: Collect lists the distinct vectors of the coarse neighbourhood, and
 * Refine tries them on the block's window and records its measurements.
 */
#include "mc/refine.h"

#include <algorithm>
#include <cassert>
#include <cstdlib>
#include <iterator>

namespace mc {
namespace {

constexpr int kScaleShift = 4;  // scales are in sixteenths

// passed[col] gets all bits set or none.
SEBU_CLONES void CrossCheckRow(Plane<const Mv> own, Plane<const Mv> other, const CrossCheckSettings& settings, int row,
                               uint16_t* __restrict passed) {
  const Mv* vectors = own.Row(row);
  const int16_t rows = own.rows;
  const int16_t cols = own.cols;
  const int shift = settings.block_log2 & 7;  // the mask tells the compiler that 16-bit shifts will do
  const int16_t half_block = (1 << shift) / 2;
  const int16_t offset = settings.offset;
  const int16_t length_scale = settings.length_scale;

  uint16_t places[kMaxFieldCols];
  for (int16_t col = 0; col < cols; ++col) {
    const WideMv v = Widen(vectors[col]);
    // The vector moves the block's centre, and the shift, which rounds down, finds the block it
    // lands in. With 8x8 blocks (shift 3, half 4) an x of 3 stays, 5 gives 9 >> 3 = 1, and -5
    // gives -1 >> 3 = -1.
    const int16_t to_row = row + (static_cast<int16_t>(half_block + v.y) >> shift);
    const int16_t to_col = col + (static_cast<int16_t>(half_block + v.x) >> shift);
    passed[col] = MaskIf(IsIndex(to_row, rows) & IsIndex(to_col, cols));
    // A vector that leaves the field gets place 0, so that Gather still reads a valid element; its
    // verdict stays 0 whatever is found there. The bounds are those of `own`, so `other` must be
    // at least as large.
    places[col] = PlaceOf(to_row, to_col, other.stride) & passed[col];
  }
  Mv landed_on[kMaxFieldCols];
  Gather(other.data, places, cols, landed_on);
  for (int col = 0; col < cols; ++col) {
    const WideMv v = Widen(vectors[col]);
    // Matching fields hold opposite vectors, so a perfect pair sums to zero. For (12, -4), offset
    // 3 and scale 2 the tolerance is 3 + (32 >> 4) = 5; landing on (-10, 3) leaves (2, -1), length
    // 3, and passes. Lengths reach 256, so a scale above 127 could overflow the 16-bit product.
    const int16_t tolerance = offset + (static_cast<int16_t>(Length(v) * length_scale) >> kScaleShift);
    passed[col] &= MaskIf(Length(v + Widen(landed_on[col])) <= tolerance);
  }
}

template <class Word>
SEBU_CLONES void ReplaceBit(const uint16_t* passed, int cols, Word mask, Word* __restrict flags) {
  for (int col = 0; col < cols; ++col) flags[col] = (flags[col] & ~mask) | (passed[col] & mask);
}

struct Offset {
  int dx;
  int dy;
};

// Of equally good candidates the earlier one wins. Coarse: the block, its four neighbours and the knight's moves.
constexpr Offset kCoarseOffsets[] = {{-1, -2}, {1, -2}, {-2, -1}, {0, -1}, {2, -1}, {-1, 0}, {0, 0},
                                     {1, 0},   {-2, 1}, {0, 1},   {2, 1},  {-1, 2}, {1, 2}};
constexpr Offset kFineOffsets[] = {{-1, -1}, {-1, 0}, {-1, 1}, {0, -1}, {0, 0}, {0, 1}, {1, -1}, {1, 0}, {1, 1}};

// Equal vectors have equal SADs and deviations, so only the first of the cheapest among them can win. A candidate that
// passed the cross check is as cheap as its vector gets: later copies of this "unbeatable" vector are skipped.
constexpr int kNoVector = -1;

constexpr int kBlocksPerCoarse = 4;  // in each direction
constexpr int kQuarterSizeShift = 2;
constexpr int kDeadZone = 2;       // a winner this close to the old vector does not replace it
constexpr int kMovedDistance = 4;  // a winner further away counts as a move

// The vector on frames that are smaller by 2^shift, halves rounded up.
SEBU_INLINE Mv Shrunk(Mv v, int shift) {
  // The shift rounds down, so with the half added 5 becomes 3 and -5 becomes -2 at shift 1. Shift
  // 0 leaves the vector as it is.
  const int half = (1 << shift) / 2;
  return {static_cast<int8_t>((v.x + half) >> shift), static_cast<int8_t>((v.y + half) >> shift)};
}

SEBU_INLINE int DistanceCost(Mv a, Mv b, int scale) {
  // (3, -2) and (1, 1) are 5 apart; a scale of 24 makes that 120 >> 4 = 7. Callers pass a scale of
  // 0 to switch the term off.
  return ((std::abs(a.x - b.x) + std::abs(a.y - b.y)) * scale) >> kScaleShift;
}

// The part of a candidate's cost that is the same for every block.
SEBU_INLINE int OwnCost(Plane<const Mv> field, const Verdicts& verdicts, int row, int col,
                        const CandidateCosts& costs) {
  const int length_cost = DistanceCost(field.At(row, col), Mv{}, costs.length_scale);
  if (verdicts.Passed(row, col)) return length_cost;
  const bool at_border = row == 0 || col == 0 || row == field.rows - 1 || col == field.cols - 1;
  // Border blocks have a penalty of their own; CrossCheckRow also fails a vector merely because it
  // leads out of the field.
  return length_cost + (at_border ? costs.failed_at_border : costs.failed);
}

// The first row or column of the window of a block.
SEBU_INLINE int WindowStart(const Search& search, int block) {
  // Centres the window on the block: a pitch of 8 and a window of 16 give -4 for block 0 and 20
  // for block 3. Callers must deal with starts outside the frame.
  return search.pitch * block - (search.window - search.pitch) / 2;
}

using Candidate = FineRefiner::Candidate;
using Neighbourhood = FineRefiner::Neighbourhood;

SEBU_INLINE void Collect(const Search& search, const FineOptions& options, int coarse_row, int coarse_col,
                         Neighbourhood& around) {
  const Plane<const Mv> field = search.coarse;
  around.count = 0;
  int position = -1;
  int unbeatable = kNoVector;
  for (const Offset offset : kFineOffsets) {
    const int row = coarse_row + offset.dy;
    const int col = coarse_col + offset.dx;
    if (!field.Contains(row, col)) continue;
    const Mv vector = field.At(row, col);
    // Counts every place inside the field, also those dropped as duplicates below, so a position
    // can exceed around.count but is at most 8.
    ++position;
    if (Packed(vector) == unbeatable) continue;
    if (search.coarse_verdicts.Passed(row, col)) unbeatable = Packed(vector);
    const Candidate candidate = {vector, Shrunk(vector, options.full_size ? 0 : 1), position,
                                 OwnCost(field, search.coarse_verdicts, row, col, search.costs)};
    int slot = 0;
    while (slot < around.count && Packed(around.candidates[slot].vector) != Packed(vector)) ++slot;
    if (slot == around.count) {
      around.candidates[around.count++] = candidate;
    } else if (candidate.cost < around.candidates[slot].cost) {
      // The cheaper copy takes over the slot together with its position; at equal cost the earlier
      // one stays. So a vector first met in a failed block can lose its penalty when a block that
      // passed holds it too.
      around.candidates[slot] = candidate;
    }
  }
  // The 32x32 field may end just before the last row or column of 8x8 blocks.
  const int centre_row = std::min(coarse_row, field.rows - 1);
  const int centre_col = std::min(coarse_col, field.cols - 1);
  around.centre = field.At(centre_row, centre_col);
  around.centre_passed = search.coarse_verdicts.Passed(centre_row, centre_col);
}

SEBU_INLINE void Refine(const Search& search, const FineOptions& options, const Neighbourhood& around, Mv own,
                        bool own_passed, int row, int col, FineBlock& found) {
  found = FineBlock{own};
  const Plane<const uint8_t> frame = search.block_frame;
  // Windows at the border are moved inside the frame rather than given up. The upper limit is
  // applied last: with 10 rows and a window of 16 the result is -6, which the test below catches.
  const int top = std::min(std::max(WindowStart(search, row), 0), frame.rows - search.window);
  const int left = std::min(std::max(WindowStart(search, col), 0), frame.cols - search.window);
  if (top < 0 || left < 0) return;  // the frame is smaller than one window
  WindowSearch window(frame, search.search_frame, top, left, search.window);

  // What stands at each position of the list, which begins with the block's own vector if that passed.
  struct {
    Mv vector;
    int cost;
  } tried[1 + std::size(kFineOffsets)];
  const int shrink = options.full_size ? 0 : 1;
  if (own_passed) {
    tried[0] = {own, DistanceCost(own, Mv{}, search.costs.length_scale)};
    window.Try(Shrunk(own, shrink), tried[0].cost, 0);
  }
  const Mv reference = own_passed ? own : around.centre;
  // If neither the block's own vector nor the centre's passed, a scale of 0 leaves candidates free
  // to differ from the reference at no cost.
  const int deviation_scale = own_passed || around.centre_passed ? search.costs.deviation_scale : 0;
  for (int i = 0; i < around.count; ++i) {
    const Candidate& candidate = around.candidates[i];
    if (own_passed && Packed(candidate.vector) == Packed(own)) continue;
    // Adds 1 when the block's own vector holds position 0. The highest position is then 8 + 1 = 9,
    // the last entry of `tried`.
    const int position = candidate.position + own_passed;
    tried[position] = {candidate.vector, candidate.cost + DistanceCost(candidate.vector, reference, deviation_scale)};
    window.Try(candidate.step, tried[position].cost, position);
  }

  const int size = options.measure_window;
  // Measured before the test for a winner, so that blocks without one still get these values.
  found.self_sad = window.BlockSelfSad(size);
  if (options.zero_sad) found.zero_sad = window.ZeroSad(size);
  if (options.shift_sads && window.CanShift()) {
    found.shift_sad_h = window.HorizontalShiftSad(size);
    found.shift_sad_v = window.VerticalShiftSad(size);
  }
  if (!window.found()) return;

  const Mv winner = tried[window.best_position()].vector;
  const int distance = std::max(std::abs(winner.x - own.x), std::abs(winner.y - own.y));
  // The distance is that of the axis that differs more. With own at (10, 4), a winner of (12, 3)
  // changes nothing, (13, 4) replaces it, and (15, 4) also counts as moved. The fields below
  // describe the winner even where own is kept.
  found.vector = distance > kDeadZone ? winner : own;
  found.moved = distance > kMovedDistance;
  found.winner = window.best_position();
  found.best_total = window.best_total();
  found.best_sad = window.best_total() - tried[window.best_position()].cost;
  if (options.match_self_sad) found.match_self_sad = window.MatchSelfSad(Shrunk(winner, shrink), size);
}

// The settings come by value, so that no store makes the compiler read them again.
SEBU_CLONES void CollectRow(Search search, FineOptions options, int coarse_row, int count,
                            Neighbourhood* __restrict row) {
  for (int col = 0; col < count; ++col) Collect(search, options, coarse_row, col, row[col]);
}

SEBU_CLONES void RefineFineRow(Search search, FineOptions options, const Neighbourhood* neighbourhoods,
                               Plane<const Mv> vectors, Verdicts verdicts, int row, FineBlock* __restrict found) {
  for (int col = 0; col < vectors.cols; ++col) {
    Refine(search, options, neighbourhoods[col / kBlocksPerCoarse], vectors.At(row, col), verdicts.Passed(row, col),
           row, col, found[col]);
  }
}

}  // namespace

template <class Word>
void CrossCheck(Plane<const Mv> own, Plane<const Mv> other, const CrossCheckSettings& settings, RowRange rows,
                Plane<Word> flags, unsigned mask) {
  // PlaceOf has 16 bits for the last block's place, and the stride counts: with 256 columns and a
  // stride of 260, 252 rows fit (251 * 260 + 256 = 65516) but 253 do not.
  assert(own.cols <= kMaxFieldCols && (own.rows - 1) * other.stride + own.cols <= kMaxFieldBlocks);
  uint16_t passed[kMaxFieldCols];
  // Only these rows of `flags` are written, but a vector may land on any row of `other`, so that
  // field must be complete beforehand.
  for (int row = rows.begin; row < rows.end; ++row) {
    CrossCheckRow(own, other, settings, row, passed);
    ReplaceBit<Word>(passed, own.cols, mask, flags.Row(row));
  }
}

template void CrossCheck(Plane<const Mv>, Plane<const Mv>, const CrossCheckSettings&, RowRange, Plane<uint8_t>,
                         unsigned);
template void CrossCheck(Plane<const Mv>, Plane<const Mv>, const CrossCheckSettings&, RowRange, Plane<uint16_t>,
                         unsigned);

int CandidateCost(Plane<const Mv> field, const Verdicts& verdicts, int row, int col, const CandidateCosts& costs,
                  Mv reference, bool reference_passed) {
  return OwnCost(field, verdicts, row, col, costs) +
         DistanceCost(field.At(row, col), reference, reference_passed ? costs.deviation_scale : 0);
}

Mv RefineCoarseBlock(const Search& search, int row, int col) {
  const Plane<const Mv> field = search.coarse;
  const Mv own = field.At(row, col);
  const int top = WindowStart(search, row);
  const int left = WindowStart(search, col);
  // Unlike in Refine, a window that does not fit is not moved: the block keeps its vector
  // untested.
  if (!WindowSearch::Fits(search.block_frame, top, left, search.window)) return own;

  WindowSearch window(search.block_frame, search.search_frame, top, left, search.window);
  const int deviation_scale = search.coarse_verdicts.Passed(row, col) ? search.costs.deviation_scale : 0;
  int unbeatable = kNoVector;
  for (int position = 0; position < static_cast<int>(std::size(kCoarseOffsets)); ++position) {
    const int from_row = row + kCoarseOffsets[position].dy;
    const int from_col = col + kCoarseOffsets[position].dx;
    if (!field.Contains(from_row, from_col)) continue;
    const Mv vector = field.At(from_row, from_col);
    if (Packed(vector) == unbeatable) continue;
    if (search.coarse_verdicts.Passed(from_row, from_col)) unbeatable = Packed(vector);
    const int cost = OwnCost(field, search.coarse_verdicts, from_row, from_col, search.costs) +
                     DistanceCost(vector, own, deviation_scale);
    window.Try(Shrunk(vector, kQuarterSizeShift), cost, position);
  }
  if (!window.found()) return own;
  // Here a position indexes kCoarseOffsets directly, skipped places included, so it leads straight
  // back to the block. Reading the vector from the field again keeps the precision that Shrunk
  // took away.
  const Offset winner = kCoarseOffsets[window.best_position()];
  return field.At(row + winner.dy, col + winner.dx);
}

void RefineCoarse(const Search& search, RowRange rows, Plane<Mv> refined) {
  for (int row = rows.begin; row < rows.end; ++row) {
    // Neighbours are read from search.coarse while results are written, so `refined` must be a
    // separate plane; in place, later blocks would see vectors that were already replaced.
    for (int col = 0; col < search.coarse.cols; ++col) refined.At(row, col) = RefineCoarseBlock(search, row, col);
  }
}

FineBlock FineRefiner::RefineBlock(Mv own, bool own_passed, int row, int col) const {
  Neighbourhood around;
  Collect(search_, options_, row / kBlocksPerCoarse, col / kBlocksPerCoarse, around);
  FineBlock found;
  Refine(search_, options_, around, own, own_passed, row, col, found);
  return found;
}

void FineRefiner::RefineRow(Plane<const Mv> vectors, const Verdicts& verdicts, int row, FineBlock* found) {
  const int coarse_cols = (vectors.cols + kBlocksPerCoarse - 1) / kBlocksPerCoarse;
  assert(coarse_cols <= kMaxCoarseCols);
  // Rows 0 to 3 share coarse row 0, so four calls in order collect the lists once. The lists are
  // members: threads must not call this on the same refiner at once, and vectors.cols must not
  // grow within a coarse row.
  if (collected_row_ != row / kBlocksPerCoarse) {
    collected_row_ = row / kBlocksPerCoarse;
    CollectRow(search_, options_, collected_row_, coarse_cols, neighbourhoods_);
  }
  RefineFineRow(search_, options_, neighbourhoods_, vectors, verdicts, row, found);
}

}  // namespace mc
