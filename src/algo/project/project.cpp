// Moves each vector to the block that it passes at the output's phase.
#include "algo/project/project.h"

#include <algorithm>
#include <cassert>

#include "algo/core/mv_array.h"
#include "algo/kernels/word_fields.h"
#include "algo/project/phase.h"
#include "zox/memory/align.h"

using namespace zod::algo;
using mc::MaskIf;
using mc::Mv;

namespace {

// A byte of the arrivals: what is known of the vector that a block holds.
constexpr uint8_t kOccupied = 1 << 0;
constexpr uint8_t kPassed = 1 << 1;
// Rank ignores this bit: it never decides which vector wins, and only travels with the winner into
// the flags.
constexpr uint8_t kLargeSad = 1 << 2;

// Of the vectors that meet on a block the lowest rank wins. Equal vectors never meet, so there are no ties and the
// order of arrival does not matter.
uint64_t Rank(const Mv& v, uint8_t arrival) {
  // A failed check outweighs any length: a passed vector (3, 4) has 25 in the length field and
  // still beats a failed (0, 0), which ranks at 2^32.
  const uint64_t failed = (arrival & kPassed) == 0;
  // At most 128 * 128 + 128 * 128 = 32768, which shifted by 16 is 2^31 and so stays below the bit
  // for a failed check.
  const uint64_t square_length = v.x * v.x + v.y * v.y;
  return failed << 32 | square_length << 16 | mc::Packed(v);
}

// Where the vectors of a row land, and their arrival bytes: 0 for those that leave the grid.
SEBU_CLONES void FindTargets(const MvArrDesc_s& source, const blk_info_t* info, int row, int16_t weight,
                             DirectionBits bits, uint16_t* __restrict places, uint16_t* __restrict arriving) {
  const Mv* vectors = source.row<Mv>(row);
  const int16_t rows = source.rows;
  const int16_t cols = source.cols;
  for (int16_t col = 0; col < cols; ++col) {
    // With t = 64 a forward vector of x = 48 has weight 64 and moves 12 pixels, which BlocksFor
    // rounds to 2 blocks. The same vector backward has weight 192 and moves 36 pixels, or 5
    // blocks.
    const mc::WideMv way = mc::Scaled(mc::Widen(vectors[col]), weight);
    const int16_t to_row = row + BlocksFor(way.y);
    const int16_t to_col = col + BlocksFor(way.x);
    const uint16_t arrival = kOccupied | (MaskIf((info[col] & bits.passed) != 0) & kPassed) |
                             (MaskIf((info[col] & bits.large_sad) != 0) & kLargeSad);
    // The place is worked out for targets outside the grid too, and means nothing there. The
    // arrival byte must be tested before the place is used.
    places[col] = mc::PlaceOf(to_row, to_col, kMvRowElements);
    arriving[col] = arrival & MaskIf(mc::IsIndex(to_row, rows) & mc::IsIndex(to_col, cols));
  }
}

SEBU_CLONES void RecordRow(const uint8_t* arrivals, int cols, DirectionBits bits, blk_info_t* __restrict info,
                           uint16_t* __restrict flags) {
  for (int col = 0; col < cols; ++col) {
    const uint16_t arrival = arrivals[col];
    const uint16_t occupied = MaskIf((arrival & kOccupied) != 0);
    // On an occupied block the pass bit is replaced, not just set, so a failed winner clears what
    // an earlier one left. Where nothing arrived, both words stay as they are.
    info[col] = WithBits(info[col], occupied & bits.projected_pass, MaskIf((arrival & kPassed) != 0)) |
                (occupied & bits.occupied);
    flags[col] = WithBits(flags[col], occupied & bits.large_sad, MaskIf((arrival & kLargeSad) != 0));
  }
}

// The reverse of RecordRow.
SEBU_CLONES void RecallRow(const blk_info_t* info, const uint16_t* flags, int cols, DirectionBits bits,
                           uint8_t* __restrict arrivals) {
  for (int col = 0; col < cols; ++col) {
    const uint16_t arrival = kOccupied | (MaskIf((info[col] & bits.projected_pass) != 0) & kPassed) |
                             (MaskIf((flags[col] & bits.large_sad) != 0) & kLargeSad);
    // The other bits count only on an occupied block. Elsewhere the byte must be 0, or
    // ProjectVectors would take the block for one that already holds a vector.
    arrivals[col] = arrival & MaskIf((info[col] & bits.occupied) != 0);
  }
}

void Reset(const MvArrDesc_s& out_bwd, const MvArrDesc_s& out_fwd, const MvArrDesc_s& info,
           const MvArrDesc_s& prj_flags, int info_cols) {
  ClearField<uint16_t>(out_bwd);
  ClearField<uint16_t>(out_fwd);
  ClearField<uint16_t>(prj_flags);
  ClearBits(info, static_cast<blk_info_t>(~kInfoPairBits), AllRows(info), 0, info_cols);
}

}  // namespace

// Each entry of `projected` and its arrival byte change together, since the byte ranks the held
// vector against later ones. `source` must be another field than `projected`, because vectors are
// still read from it after the first ones have been written. `info` is only read.
void zod::algo::ProjectVectors(const MvArrDesc_s& source, const MvArrDesc_s& info, uint32_t t, uint32_t dir,
                               const MvArrDesc_s& projected, uint8_t* arrivals) {
  // Places count through the whole field from its first row, so its rows must lie kMvRowElements
  // vectors apart.
  Mv* const held = projected.row<Mv>(0);
  const int cols = source.cols;
  uint16_t places[kMvRowElements];
  uint16_t arriving[kMvRowElements];
  for (int row = 0; row < source.rows; ++row) {
    FindTargets(source, info.row<blk_info_t>(row), row, WeightOf(t, dir), BitsOf(dir), places, arriving);
    const Mv* vectors = source.row<Mv>(row);
    for (int col = 0; col < cols; ++col) {
      const uint16_t place = places[col];
      const uint8_t arrival = arriving[col];
      if (arrival == 0) continue;
      // The arrival byte is tested first because an unreached block has no competitor: a zero
      // vector left there would rank as failed with length 0, and keep out every other failed
      // vector.
      if (arrivals[place] != 0 && Rank(held[place], arrivals[place]) <= Rank(vectors[col], arrival)) continue;
      held[place] = vectors[col];
      arrivals[place] = arrival;
    }
  }
}

// Both directions keep their bits in the same words, and RecordRow rewrites whole words. Calls for
// the two directions must therefore not overlap in time.
void zod::algo::RecordArrivals(const uint8_t* arrivals, uint32_t dir, const MvArrDesc_s& info,
                               const MvArrDesc_s& prj_flags) {
  for (int row = 0; row < info.rows; ++row) {
    RecordRow(arrivals + row * kMvRowElements, info.cols, BitsOf(dir), info.row<blk_info_t>(row),
              prj_flags.row<uint16_t>(row));
  }
}

void Project_mv8(const MvArrDesc_s* source, MvArrDesc_s* projected, MvArrDesc_s* info, MvArrDesc_s* prj_flags,
                 uint32_t t, uint32_t dir) {
  assert(info->rows <= MAX_MV_ROWS);
  // Left uninitialised, as RecallRow fills the columns in use. It brings back the arrivals of
  // earlier calls, so that new vectors compete with those already held instead of overwriting
  // them.
  uint8_t arrivals[MAX_MV_ROWS * kMvRowElements];
  for (int row = 0; row < info->rows; ++row) {
    RecallRow(info->row<blk_info_t>(row), prj_flags->row<uint16_t>(row), info->cols, BitsOf(dir),
              arrivals + row * kMvRowElements);
  }
  ProjectVectors(*source, *info, t, dir, *projected, arrivals);
  RecordArrivals(arrivals, dir, *info, *prj_flags);
}

void ResetIntBuffers(MvArrDesc_s* out_bwd, MvArrDesc_s* out_fwd, MvArrSetDesc_s* fb_map, MvArrDesc_s* info,
                     MvArrDesc_s* prj_flags) {
  MvArrayBufClear(fb_map);
  Reset(*out_bwd, *out_fwd, *info, *prj_flags, info->cols);
}

void SEBU_ResetIntBuffers(MvArrDesc_s* out_bwd, MvArrDesc_s* out_fwd, MvArrSetDesc_s* fb_map, MvArrDesc_s* info,
                          MvArrDesc_s* prj_flags) {
  ClearField<uint16_t>(fb_map->level[0]);
  // At least one whole vector is masked, even for a field without columns: 0 and 64 columns both
  // give 64, and 65 gives 128.
  const int whole_vectors = zox::AlignUp(std::max<int>(info->cols, 1), sebu::kVectorBytes / sizeof(blk_info_t));
  Reset(*out_bwd, *out_fwd, *info, *prj_flags, whole_vectors);
}
