// The two shapes in which the algorithm keeps its data: per-block arrays and 4:2:0 frames.
//
// A per-block array holds one element (a vector, an info word, a statistics record, ...) for each
// block of a grid. Every row is 256 elements long whatever the width of the grid:
//
//   const mv_t_* row = set.level[0].row<mv_t_>(r);     // row[c] is the vector of block (r, c)
//
// A set is an array with, optionally, its half- and quarter-resolution levels in one buffer:
//
//   base | 256 bytes | level 0: R rows            |
//                    | level 1 ... | level 2 ...  |    level 2 starts at column 128 of level 1's rows
//
// The records own nothing. The functions return 0 or -1 and change nothing when they fail.
// algo/core/views.h turns the records into the views on which mc/ works.
#pragma once

#include <cstddef>
#include <cstdint>

// ---- Per-block arrays ----

constexpr int MAX_MV_COLS = 240;  // a 1920 x 1920 frame in 8x8 blocks
constexpr int MAX_MV_ROWS = 240;
constexpr int kMvRowElements = 256;  // elements from one row to the next
constexpr int kMvLevels = 3;
constexpr uint32_t kMvArrayAlign = 256;  // alignment of a buffer, and the gap before its first row

// A displacement in whole pixels.
struct mv_t_ {
  int8_t x;
  int8_t y;
};

struct mv16_t_ {
  int16_t x;
  int16_t y;
};

constexpr bool operator==(mv_t_ a, mv_t_ b) { return a.x == b.x && a.y == b.y; }
constexpr bool operator!=(mv_t_ a, mv_t_ b) { return !(a == b); }

// One level of an array. Like a pointer, a const descriptor still gives writable elements.
struct MvArrDesc_s {
  void* data;       // element (0, 0), where the level lives now
  void* alternate;  // the other copy while the level is staged in VTCM
  uint8_t staged;
  int16_t rows;
  int16_t cols;

  template <class T>
  T* row(int r) const {
    return static_cast<T*>(data) + ptrdiff_t{r} * kMvRowElements;
  }
  template <class T>
  T& at(int r, int c) const {
    return row<T>(r)[c];
  }
};
using Mv16ArrDesc_s = MvArrDesc_s;    // of mv16_t_
using MeInfoArrDesc_s = MvArrDesc_s;  // of uint16_t info words

struct MvArrSetDesc_s {
  uintptr_t base;                // the buffer; 0 when there is none
  uint32_t length;               // its bytes
  MvArrDesc_s level[kMvLevels];  // full, half, quarter resolution; 1 and 2 are zero without pyramid
};

// Bytes of one level's rows; 0 beyond 256 columns or 240 rows.
uint32_t MvArrDescGetSize(uint32_t element_size, int cols, int rows);
// The same with the gap before the first row.
uint32_t MvArrDescGetAllocBufSize(uint32_t element_size, int cols, int rows);
// Bytes of a set's buffer; 0 outside 16..256 columns and 8..240 rows.
uint32_t MvArrayGetBufSize(uint32_t element_size, int cols, int rows, bool pyramid);

// Lay a level or a set of at most 240 columns over `buffer`, which is not cleared.
int MvArrDescBufSetup(MvArrDesc_s* desc, uint32_t element_size, int cols, int rows, void* buffer, uint32_t length);
int MvArrayBufSetup(MvArrSetDesc_s* set, uint32_t element_size, int cols, int rows, bool pyramid, void* buffer,
                    uint32_t length);
// MvArrayBufSetup over exactly MvArrayGetBufSize bytes, which are then cleared.
int MvArrayBufConfig(MvArrSetDesc_s* set, uint32_t element_size, int cols, int rows, bool pyramid, void* buffer);

// A set on the heap, not cleared. The grid must be valid.
int MvArrayBufAllocate(MvArrSetDesc_s* set, uint32_t element_size, int width, int height, bool pyramid);
void MvArrayBufDeallocate(MvArrSetDesc_s* set);

// Fills the set's whole buffer with zeros.
void MvArrayBufClear(const MvArrSetDesc_s* set);

// ---- Frames ----

constexpr uint32_t kFrameAlign = 128;  // of a frame's address and stride

struct FrameBufDim {
  uint32_t stride;  // bytes from row to row, in both planes
  uint32_t width;
  uint32_t height;
  uint32_t scanlines;   // rows allocated for the luma plane
  uint32_t block_rows;  // scanlines / 8, rounded up to an even number
  uint32_t luma_size;   // stride * scanlines; the chroma plane has half as many bytes
};

struct FrameBuf {
  uint8_t* luma;       // where the plane lives now
  uint8_t* chroma;     // interleaved; null for a luma-only frame
  uint8_t* alternate;  // the other copy of the luma plane while it is staged in VTCM
  uint8_t* base;       // the buffer
  uint8_t staged;
};

// A rectangle whose four sides are all inside it: the whole frame is {0, height - 1, 0, width - 1}.
struct black_border_coords_t {
  int32_t top;
  int32_t bottom;
  int32_t left;
  int32_t right;
};

// Mind the order: width before stride. `scanlines` 0 means the height rounded up to 32. Fails for
// a stride that is no multiple of 128 and for a frame whose bytes do not fit 32 bits.
int FrameBufDimSetup(FrameBufDim* dim, uint32_t width, uint32_t stride, uint32_t height, uint32_t scanlines);

// Bytes of the luma plane, and of both planes; 0 for null.
uint32_t FrameBufLumaGetSize(const FrameBufDim* dim);
uint32_t FrameBufGetSize(const FrameBufDim* dim);

// Lay a frame, or a luma-only frame, over `buffer`.
int FrameBufConfig(FrameBuf* frame, const FrameBufDim* dim, void* buffer, uint32_t length);
int FrameBufLumaConfig(FrameBuf* frame, const FrameBufDim* dim, void* buffer, uint32_t length);

// A black frame on the heap.
int FrameBufAllocate(const FrameBufDim* dim, FrameBuf* frame);
void FrameBufDeallocate(const FrameBufDim* dim, FrameBuf* frame);

// Luma 0, chroma 128.
void FrameBufClear(const FrameBufDim* dim, const FrameBuf* frame);
// Copies the planes as runs of bytes, as many as the smaller frame has; strides are not looked at.
void FrameBufCopy(const FrameBufDim* dst_dim, const FrameBuf* dst, const FrameBufDim* src_dim, const FrameBuf* src);
// Exchanges the memory of two frames; what belongs to staging stays.
void FrameBufSwap(const FrameBufDim* dim, FrameBuf* a, FrameBuf* b);
