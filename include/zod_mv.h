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
// The records own nothing; the functions of zod_algo_desc.h lay them over a buffer. Inside the library,
// algo/core/ has mv_array.h and frame_buf.h for that, and views.h for the views on which mc/ works.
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
constexpr bool operator==(mv16_t_ a, mv16_t_ b) { return a.x == b.x && a.y == b.y; }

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
