/*
 * Carries out one refinement pass on the vector fields of two neighbouring frames, in both
 * directions. Run builds a Pass, which cuts views of the right size out of the engine's fixed
 * fields, and then takes the 32x32 or the 8x8 path. Either path reads the caller's vectors into
 * those fields, cross checks and refines them on the pool and writes the results out row by row.
 * Arrays are indexed by Direction, so 1 - direction is the opposite field. Each run overwrites the
 * fields, so an engine can serve one pass at a time.
 */
#include "jorv/mvr_engine.h"

#include <algorithm>
#include <cstring>

#include "brel_layout.h"
#include "engine_pool/engine_pool.h"
#include "mc/block_median.h"

namespace jorv {
namespace {

// Also the number of a direction's bit in a cross-check byte.
enum Direction { kBackward, kForward };
constexpr Direction kBothDirections[] = {kBackward, kForward};

// Backward gives 1 and forward 2, so both directions can share one byte per block.
unsigned MaskOf(int direction) { return 1u << direction; }

// The layout in which a block's results reach the caller's buffer. Forward comes first in each
// pair, although Direction counts backward first, so the members are filled by name and not by
// index.
struct SadRecord {
  struct PerDirection {
    uint16_t forward;
    uint16_t backward;
  };
  PerDirection self_sad;
  uint16_t unused0[2];
  PerDirection best_sad;
  uint16_t unused1[2];
  PerDirection match_self_sad;
  uint16_t zero_sad;  // these three of the backward block
  uint16_t shift_sad_h;
  uint16_t shift_sad_v;
  uint16_t unused2[2];
  uint16_t moved;  // bit 0 forward, bit 1 backward
};
static_assert(sizeof(SadRecord) == kJorvmvrRecordSize);

// The unused members are not named and so become zero. If the backward block alone has moved,
// `moved` is 0 | 1 << 1 = 2; if both have, it is 3.
SadRecord RecordOf(const mc::FineBlock& backward, const mc::FineBlock& forward) {
  return {.self_sad = {forward.self_sad, backward.self_sad},
          .best_sad = {forward.best_sad, backward.best_sad},
          .match_self_sad = {forward.match_self_sad, backward.match_self_sad},
          .zero_sad = backward.zero_sad,
          .shift_sad_h = backward.shift_sad_h,
          .shift_sad_v = backward.shift_sad_v,
          .moved = static_cast<uint16_t>(forward.moved | backward.moved << 1)};
}

// The block's values are held to the ranges that mc/refine.h allows.
int AtMost(uint32_t value, uint32_t limit) { return static_cast<int>(std::min(value, limit)); }

// The limits are applied before the cast to int: an offset of 4294967295 becomes 63 and not -1.
// `block_log2` is 5 for 32x32 blocks and 3 for 8x8 blocks.
mc::CrossCheckSettings SettingsOf(JorvmvrCrossCheck check, int block_log2) {
  return {AtMost(check.l1_norm_scale, 16), AtMost(check.threshold_offset, 63), block_log2};
}

mc::CandidateCosts CostsOf(uint32_t unreliable, uint32_t border, uint32_t length, uint32_t deviation) {
  return {AtMost(unreliable, 65535), AtMost(border, 65535), AtMost(length, 65535), AtMost(deviation, 65535)};
}

// The cast is needed because the frame is built from a mutable address; the uses here only read
// through it.
brel::Frame CompressedLuma(const JorvmvrParam& param, int frame_divisor, const void* address) {
  return brel::Frame(const_cast<void*>(address), brel::k8BitLuma, param.width / frame_divisor,
                     param.height / frame_divisor);
}

}  // namespace

// One pass on its way: the block's buffers and the engine's fields as views.
class MvrEngine::Pass {
 public:
  Pass(MvrEngine& engine, const JorvmvrParam& param, int frame_divisor)
      : param_(param), frame_divisor_(frame_divisor), rows_(param.height / 8), cols_(param.width / 8) {
    // Rounded up, so that blocks at the lower and right edges get a coarse vector too: a height of
    // 1080 gives 135 fine rows and (135 + 3) / 4 = 34 coarse ones.
    const int coarse_rows = (rows_ + 3) / 4, coarse_cols = (cols_ + 3) / 4;
    for (Direction direction : kBothDirections) {
      fine_[direction] = engine.fine_[direction].view(rows_, cols_);
      coarse_[direction] = engine.coarse_[direction].view(coarse_rows, coarse_cols);
      refined_coarse_[direction] = engine.refined_coarse_[direction].view(coarse_rows, coarse_cols);
      coarse_flags_[direction] = engine.coarse_flags_[direction].view(coarse_rows, coarse_cols);
    }
  }

  // Both directions must be read and reduced to medians before CheckCoarse, which compares one
  // with the other. Its flags in turn must be ready before the bands start, since SearchOf hands
  // them to the refinement.
  void RefineCoarse() const {
    engine_pool::Run(2, [&](int direction) {
      ReadFine(direction, {0, rows_});
      mc::BlockMedian(fine_[direction], coarse_[direction]);
    });
    CheckCoarse();
    const mc::CandidateCosts costs = CostsOf(param_.refine32_unreliable_cost, param_.refine32_border_cost,
                                             param_.refine32_length_cost, param_.refine32_deviation_cost);
    engine_pool::RunBands(coarse_[0].rows, 2, [&](mc::RowRange rows) {
      // A coarse row covers four fine rows, so the bands check separate rows. With 135 fine rows
      // the last coarse row, 33, stands for rows 132 to 136 and is cut off at 135.
      CheckFine({rows.begin * 4, std::min(rows.end * 4, rows_)});
      for (Direction direction : kBothDirections) {
        // The result goes to a field of its own, because every band is given the whole of
        // `coarse_` as input. The pitch is 8 because a 32x32 block measures 8 pixels on frames of
        // a quarter of the size.
        mc::RefineCoarse(SearchOf(direction, costs, 8), rows, refined_coarse_[direction]);
        WriteResult(direction, refined_coarse_[direction], rows);
      }
    });
  }

  // Only the 32x32 fields are read up front; RefineFineRows reads the 8x8 vectors a row at a time.
  void RefineFine() const {
    Read(param_.tail.backward32, param_.backward32, coarse_[kBackward], {0, coarse_[kBackward].rows});
    Read(param_.tail.forward32, param_.forward32, coarse_[kForward], {0, coarse_[kForward].rows});
    CheckCoarse();
    engine_pool::RunBands(rows_, 4, [&](mc::RowRange rows) { RefineFineRows(rows); });
    // This is a second round over the bands because each check is given the whole opposite field,
    // which must hold refined vectors in every row by then.
    engine_pool::RunBands(rows_, 16, [&](mc::RowRange rows) { CheckFine(rows); });
  }

 private:
  // The refiners and the found blocks belong to the band, and the shared fields and outputs are
  // written only in its own rows, so bands can run side by side.
  void RefineFineRows(mc::RowRange rows) const {
    const bool full_size = frame_divisor_ == 1;
    const mc::CandidateCosts costs = CostsOf(param_.refine8_unreliable_cost, param_.refine8_border_cost,
                                             param_.refine8_length_cost, param_.refine8_deviation_cost);
    const auto refiner_of = [&](Direction direction) {
      // The zero and shift SADs are asked for in one direction only, as SadRecord has room for
      // just the backward ones.
      const bool backward = direction == kBackward;
      return mc::FineRefiner(SearchOf(direction, costs, 8 / frame_divisor_),
                             {.full_size = full_size, .zero_sad = backward, .shift_sads = backward});
    };
    mc::FineRefiner refiners[] = {refiner_of(kBackward), refiner_of(kForward)};
    const mc::Plane<const uint8_t> flags = {static_cast<const uint8_t*>(param_.tail.cross_check_in),
                                            param_.cross_check_in.stride, rows_, cols_};
    // One row of both directions is kept until the end of the row, since each record mixes the
    // two.
    mc::FineBlock found[2][mc::kMaxFieldCols];

    for (int row = rows.begin; row < rows.end; ++row) {
      for (Direction direction : kBothDirections) {
        ReadFine(direction, {row, row + 1});
        refiners[direction].RefineRow(fine_[direction], {flags, MaskOf(direction)}, row, found[direction]);
        // The refined vectors replace the ones just read, so that WriteResult and the later
        // CheckFine see them.
        for (int col = 0; col < cols_; ++col) fine_[direction].At(row, col) = found[direction][col].vector;
        WriteResult(direction, fine_[direction], {row, row + 1});
      }
      uint8_t* records = static_cast<uint8_t*>(param_.tail.records_out) + size_t{param_.records_out.stride} * row;
      for (int col = 0; col < cols_; ++col) {
        const SadRecord record = RecordOf(found[kBackward][col], found[kForward][col]);
        std::memcpy(records + col * sizeof record, &record, sizeof record);
      }
    }
  }

  // Each direction has its own plane of flags here, so both use mask 1, which must agree with the
  // mask in SearchOf.
  void CheckCoarse() const {
    for (Direction direction : kBothDirections) {
      mc::CrossCheck<uint8_t>(coarse_[direction], coarse_[1 - direction], SettingsOf(param_.cross_check32, 5),
                              {0, coarse_[direction].rows}, coarse_flags_[direction], 1);
    }
  }

  void CheckFine(mc::RowRange rows) const {
    const mc::Plane<uint8_t> flags = {static_cast<uint8_t*>(param_.tail.cross_check_out), param_.cross_check_out.stride,
                                      rows_, cols_};
    // Cleared once for both directions, which then put their bits into the same byte. Clearing
    // inside the loop below would lose the backward bits.
    for (int row = rows.begin; row < rows.end; ++row) std::fill_n(flags.Row(row), cols_, 0);
    for (Direction direction : kBothDirections) {
      mc::CrossCheck<uint8_t>(fine_[direction], fine_[1 - direction], SettingsOf(param_.cross_check8, 3), rows, flags,
                              MaskOf(direction));
    }
  }

  // The backward field belongs to the blocks of the next frame, which are looked for in the
  // previous one; the forward field is the reverse.
  mc::Search SearchOf(Direction direction, const mc::CandidateCosts& costs, int pitch) const {
    const mc::Plane<const uint8_t> previous = Luma(param_.tail.prev, param_.prev),
                                   next = Luma(param_.tail.next, param_.next);
    return {.block_frame = direction == kBackward ? next : previous,
            .search_frame = direction == kBackward ? previous : next,
            .coarse = coarse_[direction],
            .coarse_verdicts = {mc::Plane<const uint8_t>(coarse_flags_[direction]), 1},
            .costs = costs,
            .pitch = pitch};
  }

  // A plain frame has the stride of the parameter block, while a compressed one takes its address
  // and stride from the layout.
  mc::Plane<const uint8_t> Luma(const void* address, const JorvFrame& frame) const {
    const int rows = param_.height / frame_divisor_, cols = param_.width / frame_divisor_;
    if (!param_.is_brel) return {static_cast<const uint8_t*>(address), frame.stride, rows, cols};
    const brel::Plane luma = CompressedLuma(param_, frame_divisor_, address).luma();
    return {luma.data, luma.stride, rows, cols};
  }

  // Takes an int because RefineCoarse passes the number of a pool task as the direction.
  void ReadFine(int direction, mc::RowRange rows) const {
    if (direction == kBackward) return Read(param_.tail.backward8, param_.backward8, fine_[direction], rows);
    Read(param_.tail.forward8, param_.forward8, fine_[direction], rows);
  }

  // 16-bit vectors are held to the engine's range.
  void Read(const void* address, const JorvBuffer& buffer, mc::Plane<mc::Mv> field, mc::RowRange rows) const {
    for (int row = rows.begin; row < rows.end; ++row) {
      const void* from = static_cast<const uint8_t*>(address) + size_t{buffer.stride} * row;
      auto* to = reinterpret_cast<int8_t*>(field.Row(row));
      if (param_.mv_size == JORV_MV_8BIT) {
        std::memcpy(to, from, field.cols * sizeof(mc::Mv));
      } else {
        const auto* wide = static_cast<const int16_t*>(from);
        // Each vector is two components, hence twice the columns. Clamping turns 300 into 127,
        // where a bare cast would give 44.
        std::transform(wide, wide + 2 * field.cols, to,
                       [](int16_t value) { return std::clamp<int16_t>(value, -128, 127); });
      }
    }
  }

  void WriteResult(Direction direction, mc::Plane<const mc::Mv> field, mc::RowRange rows) const {
    void* const address = direction == kBackward ? param_.tail.backward_out : param_.tail.forward_out;
    const size_t stride = (direction == kBackward ? param_.backward_out : param_.forward_out).stride;
    for (int row = rows.begin; row < rows.end; ++row) {
      const auto* from = reinterpret_cast<const int8_t*>(field.Row(row));
      void* to = static_cast<uint8_t*>(address) + stride * row;
      if (param_.mv_size == JORV_MV_8BIT) {
        std::memcpy(to, from, field.cols * sizeof(mc::Mv));
      } else {
        // Widening from 8 to 16 bits keeps each value as it is.
        std::copy_n(from, 2 * field.cols, static_cast<int16_t*>(to));
      }
    }
  }

  // Held by reference, so the parameter block must outlive the pass; Run keeps the pass as a
  // local.
  const JorvmvrParam& param_;
  const int frame_divisor_;
  const int rows_;  // of 8x8 blocks
  const int cols_;
  mc::Plane<mc::Mv> fine_[2];
  mc::Plane<mc::Mv> coarse_[2];
  mc::Plane<mc::Mv> refined_coarse_[2];
  mc::Plane<uint8_t> coarse_flags_[2];
};

// Plain frames are accepted at once. Compressed ones are looked up at the divided size, as the
// pass will read them.
bool MvrEngine::CanRead(const JorvmvrParam& param, bool full_size) {
  const auto is_written = [&](const void* address) {
    return CompressedLuma(param, FrameDivisor(param, full_size), address).IsWritten();
  };
  return !param.is_brel || (is_written(param.tail.prev) && is_written(param.tail.next));
}

void MvrEngine::Run(const JorvmvrParam& param, bool full_size) {
  const Pass pass(*this, param, FrameDivisor(param, full_size));
  if (param.pass == JORVMVR_PASS_1) {
    pass.RefineCoarse();
  } else {
    pass.RefineFine();
  }
  // The statistics are answered with zeros over the whole size that the caller gives.
  if (param.stats_enable) std::memset(param.tail.stats, 0, param.stats.size);
}

}  // namespace jorv
