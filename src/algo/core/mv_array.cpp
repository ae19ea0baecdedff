// Sizes and layout of per-block arrays.
#include <cassert>
#include <cstdlib>

#include "algo/core/mv_array.h"
#include "zox/mem.h"
#include "zox/memory/align.h"
#include "zox/os/log.h"

namespace {

// The failure status of the setup functions. The size functions report failure as 0 instead, which
// cannot be mistaken for a valid set size.
constexpr int kRefused = -1;
constexpr int kMinSetCols = 16;
constexpr int kMinSetRows = 8;
// Level 1 has at most 120 columns, so level 2 fits beside it.
constexpr int kLevel2Column = kMvRowElements / 2;

// A row takes kMvRowElements elements however few columns are in use, so the size does not depend
// on the column count. The product is formed in 64 bits so that it cannot wrap before SizeOrZero()
// checks it.
uint64_t RowsSize(uint32_t element_size, int rows) { return uint64_t{element_size} * kMvRowElements * rows; }

uint32_t SizeOrZero(uint64_t bytes) { return zox::FitsU32(bytes) ? static_cast<uint32_t>(bytes) : 0; }

// The rows that a buffer has behind level 0 for the two smaller levels; more than they use.
int PyramidRows(int rows) {
  // For 135 rows half is 68, and the result 68 + 34 = 102 covers the 68 rows of level 1.
  const int half = rows / 2 + 1;
  return zox::AlignDown(half, 2) + half / 2;
}

// With 2-byte elements, 135 rows and a pyramid this is the gap plus 512 * (135 + 102) = 121344
// bytes.
uint64_t SetSize(uint32_t element_size, int rows, bool pyramid) {
  return kMvArrayAlign + RowsSize(element_size, rows + (pyramid ? PyramidRows(rows) : 0));
}

MvArrDesc_s Level(uint8_t* data, int cols, int rows) {
  return {.data = data, .rows = static_cast<int16_t>(rows), .cols = static_cast<int16_t>(cols)};
}

}  // namespace

uint32_t MvArrDescGetSize(uint32_t element_size, int cols, int rows) {
  if (cols > kMvRowElements) return ZOX_FAIL(0, "%s: invalid width %d\n", cols);
  if (rows < 0 || rows > MAX_MV_ROWS) return ZOX_FAIL(0, "%s: invalid height %d", rows);
  return SizeOrZero(RowsSize(element_size, rows));
}

// A size of 0 stays 0 and gets no gap, so a refused grid and an empty one look the same to the
// caller.
uint32_t MvArrDescGetAllocBufSize(uint32_t element_size, int cols, int rows) {
  const uint64_t size = MvArrDescGetSize(element_size, cols, rows);
  return size == 0 ? 0 : SizeOrZero(size + kMvArrayAlign);
}

uint32_t MvArrayGetBufSize(uint32_t element_size, int cols, int rows, bool pyramid) {
  if (cols < kMinSetCols || cols > kMvRowElements) return ZOX_FAIL(0, "%s: invalid width %d\n", cols);
  if (rows < kMinSetRows || rows > MAX_MV_ROWS) return ZOX_FAIL(0, "%s: invalid height %d", rows);
  return SizeOrZero(SetSize(element_size, rows, pyramid));
}

// Checks everything before it writes, so a refused call leaves the descriptor as it was.
int MvArrDescBufSetup(MvArrDesc_s* desc, uint32_t element_size, int cols, int rows, void* buffer, uint32_t length) {
  if (desc == nullptr || buffer == nullptr) return kRefused;
  if (cols < 0 || cols > MAX_MV_COLS) return ZOX_FAIL(kRefused, "%s: invalid width %d\n", cols);
  if (rows < 0 || rows > MAX_MV_ROWS) return ZOX_FAIL(kRefused, "%s: invalid height %d\n", rows);
  const uint64_t size = RowsSize(element_size, rows);
  // A level without bytes, such as one of 0 rows, is accepted with any buffer length; its data
  // pointer must then not be read through.
  if (size != 0 && size + kMvArrayAlign > length)
    return ZOX_FAIL(kRefused, "%s: provided buffer length is too small\n");

  *desc = Level(static_cast<uint8_t*>(buffer) + kMvArrayAlign, cols, rows);
  return 0;
}

int MvArrayBufSetup(MvArrSetDesc_s* set, uint32_t element_size, int cols, int rows, bool pyramid, void* buffer,
                    uint32_t length) {
  if (set == nullptr || buffer == nullptr) return kRefused;
  if (cols < kMinSetCols || cols > MAX_MV_COLS) return ZOX_FAIL(kRefused, "%s: invalid width %d\n", cols);
  if (rows < kMinSetRows || rows > MAX_MV_ROWS) return ZOX_FAIL(kRefused, "%s: invalid height %d\n", rows);
  if (length < SetSize(element_size, rows, pyramid))
    return ZOX_FAIL(kRefused, "%s: provided buffer length is too small\n");

  // The assignment replaces the whole set, so without a pyramid levels 1 and 2 end up empty. The
  // base keeps the start of the buffer, which freeing and clearing need, while the level data
  // begins behind the gap.
  uint8_t* const full = static_cast<uint8_t*>(buffer) + kMvArrayAlign;
  *set = {.base = reinterpret_cast<uintptr_t>(buffer), .length = length, .level = {Level(full, cols, rows)}};
  if (pyramid) {
    // Levels 1 and 2 start in the same row and share the rows behind level 0, level 2 in their
    // right half. Whole-row operations on level 1 therefore touch level 2 as well.
    uint8_t* const half = full + RowsSize(element_size, rows);
    set->level[1] = Level(half, zox::DivUp(cols, 2), zox::DivUp(rows, 2));
    set->level[2] = Level(half + element_size * kLevel2Column, zox::DivUp(cols, 4), zox::DivUp(rows, 4));
  }
  return 0;
}

int MvArrayBufConfig(MvArrSetDesc_s* set, uint32_t element_size, int cols, int rows, bool pyramid, void* buffer) {
  // A refused grid gives length 0, which the setup then rejects, so it needs no check of its own
  // here.
  const uint32_t length = MvArrayGetBufSize(element_size, cols, rows, pyramid);
  if (MvArrayBufSetup(set, element_size, cols, rows, pyramid, buffer, length) != 0) return kRefused;
  MvArrayBufClear(set);
  return 0;
}

int MvArrayBufAllocate(MvArrSetDesc_s* set, uint32_t element_size, int width, int height, bool pyramid) {
  assert(set != nullptr);
  assert(width >= 16 && width <= MAX_MV_COLS);
  assert(height >= 8 && height <= MAX_MV_ROWS);
  const uint32_t length = MvArrayGetBufSize(element_size, width, height, pyramid);
  // A refused size and a failed allocation both end as a null buffer, which the setup turns into
  // -1 with the set unchanged.
  void* const buffer = length == 0 ? nullptr : std::aligned_alloc(kMvArrayAlign, length);
  return MvArrayBufSetup(set, element_size, width, height, pyramid, buffer, length);
}

// Only for sets from MvArrayBufAllocate(), since it frees the base. Zeroing the base makes a
// second call harmless and turns a later MvArrayBufClear() into a no-op.
void MvArrayBufDeallocate(MvArrSetDesc_s* set) {
  if (set == nullptr) return;
  std::free(reinterpret_cast<void*>(set->base));
  set->base = 0;
  for (MvArrDesc_s& level : set->level) level.data = nullptr;
}

void MvArrayBufClear(const MvArrSetDesc_s* set) {
  if (set != nullptr && set->base != 0) zox_opt_memset(reinterpret_cast<void*>(set->base), 0, set->length);
}
