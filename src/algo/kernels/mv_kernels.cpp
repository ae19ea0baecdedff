// The arithmetic and the reference names of mv_kernels.h.
#include "algo/kernels/mv_kernels.h"

#include <algorithm>

#include "algo/core/blk_info.h"
#include "algo/core/frame_box.h"
#include "algo/kernels/column_loop.h"
#include "mc/mv_lanes.h"
#include "zox/memory/align.h"
#include "zox/os/log.h"

namespace zod::algo::mv_core {
namespace {

constexpr int kWindowMargin = 8;  // a block's neighbours use its vector, too
// Rows lie kMvRowElements vectors apart whatever `cols` says, so this is also the step from row to
// row.
constexpr int kRowComponents = 2 * kMvRowElements;

// x and y are treated alike, so a row is a run of components.
template <class From, class To>
SEBU_INLINE void Convert(const MvArrDesc_s& src, const MvArrDesc_s& dst, int rows) {
  const int length = 2 * dst.cols;
  for (int row = 0; row < rows; ++row) {
    // With 3 source and 5 destination columns, components 0 to 5 are converted and 6 to 9 become
    // 0. A row that the source lacks shares nothing and is zeroed whole.
    const int shared = row < src.rows ? std::min(2 * src.cols, length) : 0;
    To* to = static_cast<To*>(dst.data) + row * kRowComponents;
    std::fill(to + shared, to + length, 0);
    if (shared == 0) continue;
    const From* from = static_cast<const From*>(src.data) + row * kRowComponents;
    // Narrowing wraps: 300 is stored as 44.
    ForEachColumn(0, shared, [=](ptrdiff_t i) SEBU_LAMBDA { to[i] = static_cast<To>(from[i]); });
  }
}

struct Limits {
  int8_t low, high;
};

// For one component of the block with the number `block`, whose window is to stay within the pixels `first` to `last`.
Limits WindowLimits(int block, int64_t first, int64_t last) {
  // A positive vector moves the window towards `first`, so the room there sets the upper limit. In
  // pixels 0 to 63, block 2 has a window from 8 to 31, with 8 pixels of room before it and 32
  // after it: the limits are -32 and 8.
  const int64_t room_before = block * kBlockSize - kWindowMargin - first;
  // Room is negative when the window already sticks out, and the clamps below make that 0. So low
  // <= 0 <= high holds, and a zero vector is left as it is.
  const int64_t room_after = last + 1 - ((block + 1) * kBlockSize + kWindowMargin);
  // The window moves by minus the vector.
  return {static_cast<int8_t>(-std::clamp<int64_t>(room_after, 0, 128)),
          static_cast<int8_t>(std::clamp<int64_t>(room_before, 0, 127))};
}

// A block counts as soon as one of its pixels is in the range, whose ends are both included.
// Pixels 12 to 20 touch blocks 1 and 2: 12 / 8 = 1, and (20 + 8) / 8 = 3 is the first block behind
// them.
bool Covers(int block, int64_t first, int64_t last) {
  return block >= first / kBlockSize && block < (last + kBlockSize) / kBlockSize;
}

// The limits of a row's components, for one kind of row. Those of y differ from row to row and are filled in by masks.
struct RowLimits {
  // The y entries of `low` and `high` must stay 0, because ClipToBox ORs the limits of the current
  // row into them.
  int8_t low[kRowComponents];
  int8_t high[kRowComponents];
  int8_t is_y_in_box[kRowComponents];  // -1 or 0
  int8_t is_y_outside[kRowComponents];
};

RowLimits MakeRowLimits(int cols, int width, const black_border_coords_t& box, bool row_in_box) {
  RowLimits limits = {};
  for (int col = 0; col < cols; ++col) {
    const bool in_box = row_in_box && Covers(col, box.left, box.right);
    const Limits x = in_box ? WindowLimits(col, box.left, box.right) : WindowLimits(col, 0, width - 1);
    limits.low[2 * col] = x.low;
    limits.high[2 * col] = x.high;
    (in_box ? limits.is_y_in_box : limits.is_y_outside)[2 * col + 1] = -1;
  }
  return limits;
}

SEBU_INLINE int8_t Clamped(int8_t value, int8_t low, int8_t high) {
  const int8_t raised = value < low ? low : value;
  return raised > high ? high : raised;
}

// `limit` must not be negative. The range is symmetric, so INT8_MAX admits -127 but not -128.
SEBU_INLINE int16_t Within(int16_t value, int16_t limit) {
  const int16_t low = static_cast<int16_t>(-limit);
  const int16_t raised = value < low ? low : value;
  return raised > limit ? limit : raised;
}

// Without the masks the sign bits of a negative x would overwrite y: (-1, 2) has to give 0x02FF.
SEBU_INLINE uint16_t Packed(int16_t x, int16_t y) { return static_cast<uint16_t>((x & 0xFF) | (y & 0xFF) << 8); }

}  // namespace

SEBU_CLONES void Widen(const MvArrDesc_s& src, const Mv16ArrDesc_s& dst, int rows) {
  Convert<int8_t, int16_t>(src, dst, rows);
}

SEBU_CLONES void Narrow(const Mv16ArrDesc_s& src, const MvArrDesc_s& dst, int rows) {
  Convert<int16_t, int8_t>(src, dst, rows);
}

SEBU_CLONES void ClipToBox(mc::Plane<mc::Mv> field, int width, int height, const black_border_coords_t& box) {
  // RowLimits has room for kMvRowElements vectors and no more.
  const int cols = std::min(field.cols, kMvRowElements);
  const RowLimits outside = MakeRowLimits(cols, width, box, false);
  const RowLimits inside = MakeRowLimits(cols, width, box, true);
  for (int row = 0; row < field.rows; ++row) {
    const RowLimits& limits = Covers(row, box.top, box.bottom) ? inside : outside;
    // Both pairs are needed, since a row that meets the box can have columns beside it. In a row
    // that misses the box, the masks of `outside` drop the first pair.
    const Limits y_in_box = WindowLimits(row, box.top, box.bottom);
    const Limits y_outside = WindowLimits(row, 0, height - 1);
    int8_t* __restrict components = reinterpret_cast<int8_t*>(field.Row(row));
    for (int i = 0; i < 2 * cols; ++i) {
      const int8_t in_box = limits.is_y_in_box[i], not_in_box = limits.is_y_outside[i];
      // At most one of the three terms differs from 0: for x the stored limit, for y the pair
      // whose mask is -1.
      const int8_t low = limits.low[i] | (y_in_box.low & in_box) | (y_outside.low & not_in_box);
      const int8_t high = limits.high[i] | (y_in_box.high & in_box) | (y_outside.high & not_in_box);
      components[i] = Clamped(components[i], low, high);
    }
  }
}

SEBU_CLONES void AgreeWithHalf(const MvArrDesc_s& full, const MvArrDesc_s& half, int threshold, mc::RowRange rows) {
  // Distances start at 0, so a negative threshold replaces every vector.
  const int16_t max_distance = static_cast<int16_t>(std::clamp(threshold, -1, INT16_MAX));
  const int cols = std::min<int>(full.cols, kMvRowElements);
  mc::Mv coarse[kMvRowElements];  // the half-resolution row, each vector twice
  for (int row = rows.begin; row < rows.end; ++row) {
    // Two full rows share a half row, so the buffer is refilled at even rows only. A band that
    // starts at an odd row has nothing buffered yet and must fill it as well.
    if (row == rows.begin || row % 2 == 0) {
      const mc::Mv* half_row = half.row<mc::Mv>(row / 2);
      ForEachColumn<32>(0, (cols + 1) / 2, [=, &coarse](ptrdiff_t col) SEBU_LAMBDA {
        mc::StorePacked(coarse[2 * col], mc::Packed(half_row[col]));
        mc::StorePacked(coarse[2 * col + 1], mc::Packed(half_row[col]));
      });
    }
    mc::Mv* vectors = full.row<mc::Mv>(row);
    for (int col = 0; col < cols; ++col) {
      // For a coarse vector (10, -3) the doubled one is (20, -6). A vector (18, -2) is 2 + 4 = 6
      // away from it and is replaced if the threshold is 5, but kept if it is 6.
      const mc::WideMv doubled = mc::Widen(coarse[col]) + mc::Widen(coarse[col]);
      const bool disagrees = mc::Length(doubled - mc::Widen(vectors[col])) > max_distance;
      const uint16_t kept = mc::Packed(vectors[col]);
      // Doubling can leave the range of a byte: 70 becomes 140 and is stored as 127.
      const uint16_t replacement = Packed(Within(doubled.x, INT8_MAX), Within(doubled.y, INT8_MAX));
      mc::StorePacked(vectors[col], disagrees ? replacement : kept);
    }
  }
}

SEBU_CLONES void Negate(const MvArrDesc_s& src, const MvArrDesc_s& dst, mc::RowRange rows) {
  // The source sets the width, so `dst` needs at least as many columns.
  const int length = 2 * src.cols;
  for (int row = rows.begin; row < rows.end; ++row) {
    const auto* from = reinterpret_cast<const uint8_t*>(src.row<mv_t_>(row));
    auto* to = reinterpret_cast<uint8_t*>(dst.row<mv_t_>(row));
    for (int i = 0; i < length; ++i) to[i] = static_cast<uint8_t>(-from[i]);
  }
}

SEBU_CLONES void LimitY(const MvArrDesc_s& field, int limit) {
  // A negative limit acts as 0 and clears every y. From 128 on, nothing changes; such limits do
  // not fit a byte, which is why the comparison is made on widened vectors.
  const int16_t max_y = static_cast<int16_t>(std::clamp(limit, 0, 255));
  const int cols = field.cols;
  for (int row = 0; row < field.rows; ++row) {
    mc::Mv* vectors = field.row<mc::Mv>(row);
    for (int col = 0; col < cols; ++col) {
      const mc::WideMv vector = mc::Widen(vectors[col]);
      mc::StorePacked(vectors[col], Packed(vector.x, Within(vector.y, max_y)));
    }
  }
}

int RefuseNull(const char* kernel) {
  ZOX_LOG(ZOX_LOG_ERROR, "%s Error: NULL params!\n", kernel);
  return -1;
}

}  // namespace zod::algo::mv_core

namespace mv_core = zod::algo::mv_core;

int MVtoMV16(const MvArrDesc_s* src, const Mv16ArrDesc_s* dst) {
  if (src == nullptr || dst == nullptr) return mv_core::RefuseNull(__func__);
  mv_core::Widen(*src, *dst, dst->rows);
  return 0;
}

int MV16toMV(const Mv16ArrDesc_s* src, const MvArrDesc_s* dst) {
  if (src == nullptr || dst == nullptr) return mv_core::RefuseNull(__func__);
  mv_core::Narrow(*src, *dst, dst->rows);
  return 0;
}

// Stops at the first component that Narrow would change, testing x before y. An empty field
// passes.
int assertMV(const Mv16ArrDesc_s* field) {
  if (field == nullptr) return mv_core::RefuseNull(__func__);
  for (int row = 0; row < field->rows; ++row) {
    for (int col = 0; col < field->cols; ++col) {
      const mv16_t_ vector = field->at<mv16_t_>(row, col);
      if (vector.x < INT8_MIN || vector.x > INT8_MAX) return ZOX_FAIL(-1, "%s Error: MV16.x out of range!\n");
      if (vector.y < INT8_MIN || vector.y > INT8_MAX) return ZOX_FAIL(-1, "%s Error: MV16.y out of range!\n");
    }
  }
  return 0;
}

void ClipMVs(const MvArrDesc_s* field, int width, int height, const black_border_coords_t* box) {
  using zod::algo::kBlockSize;
  auto* vectors = static_cast<mc::Mv*>(field->data);
  // This pass rounds the grid down and the next one rounds it up. At a height of 20, rows 0 and 1
  // are held to `box`, and row 2, which is partly visible, meets only the frame's limits.
  mv_core::ClipToBox({vectors, kMvRowElements, height / kBlockSize, width / kBlockSize}, width, height, *box);
  mv_core::ClipToBox({vectors, kMvRowElements, zox::DivUp(height, kBlockSize), zox::DivUp(width, kBlockSize)}, width,
                     height, WholeFrameBox(width, height));
}

void MV_2x_into_1x(const MvArrDesc_s* backward, const MvArrDesc_s* backward_half, const MvArrDesc_s* forward,
                   const MvArrDesc_s* forward_half, int threshold) {
  mv_core::AgreeWithHalf(*backward, *backward_half, threshold, {0, backward->rows});
  mv_core::AgreeWithHalf(*forward, *forward_half, threshold, {0, forward->rows});
}

void MV_dir_negate(const MvArrDesc_s* a, const MvArrDesc_s* b, int direction) {
  // From here on `a` is the source and `b` the destination; only the local pointers change places.
  if (direction == mv_core::kNegateIntoFirst) std::swap(a, b);
  mv_core::Negate(*a, *b, {0, a->rows});
}

int clip_mvy(const MvArrDesc_s* field, int limit) {
  if (field == nullptr) return mv_core::RefuseNull(__func__);
  mv_core::LimitY(*field, limit);
  return 0;
}
