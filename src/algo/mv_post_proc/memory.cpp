// Each region is described once, by a LayOut function. A Layout then either measures or carves what it is told.
#include "algo/mv_post_proc/memory.h"

#include <algorithm>

#include "algo/core/frame_buf.h"
#include "algo/core/mv_array.h"
#include "algo/kernels/word_fields.h"
#include "algo/motion/lowres_search.h"
#include "algo/motion/strong_sad.h"
#include "algo/refine/refine.h"
#include "engine/mvr/mvr_hw.h"
#include "zox/memory/align.h"
#include "zox/memory/scratch.h"
#include "zox/os/log.h"

namespace zod::algo::mv_post_proc::impl {
namespace {

using Ctx = zod_mv_post_proc_ctx_t;
using zox::AlignUp;
using zox::DivUp;

// Three grades of alignment: the least that requester and arena are set up with, the default of a
// single piece, and the default of picture planes.
constexpr uint32_t kMinAlign = 8;
constexpr uint32_t kVectorAlign = 128;
constexpr uint32_t kPageAlign = 4096;

// The box means have room for the largest frame's levels.
constexpr uint32_t kMeanX4Bytes = kMeansPitchX4 * 480;
constexpr uint32_t kMeanX8Bytes = kMeansPitchX8 * 240;
constexpr uint32_t kMeanX16Bytes = kMeansPitchX16 * 120;
constexpr uint32_t kHist2dBytes = kVectorHistogramSize * sizeof(uint16_t);
// The buffer is used as 16-bit counters, so 256 bytes give 128 of them.
constexpr uint32_t kHist64Bytes = 256;

struct Grid {
  uint32_t cols;
  uint32_t rows;

  // Rounds up, so that a partial block at the edge still gets an element: 135 rows by a factor of
  // 4 make 34, not 33.
  Grid Coarser(uint32_t factor) const { return {DivUp(cols, factor), DivUp(rows, factor)}; }
  // Raises odd counts to the next even one: 135 rows become 136, while 240 columns stay.
  Grid Even() const { return {AlignUp(cols, 2), AlignUp(rows, 2)}; }
};

// The number of blocks that cover a picture: 120 x 68 pixels in blocks of 4 make a grid of 30 x
// 17.
Grid BlockGrid(uint32_t width, uint32_t height, uint32_t block = kBlockSize) {
  return Grid{width, height}.Coarser(block);
}

// After the first failure all further calls do nothing.
class Layout {
 public:
  // Measures. `caller` is the name in messages.
  explicit Layout(const char* caller) : caller_(caller) {
    if (request_.Init(kMinAlign) != ZOX_OK) Fail("%s: Unable to initialize the scratch requester\n");
  }

  // Carves.
  Layout(const char* caller, Region buffer) : caller_(caller), carving_(true), buffer_(buffer) {
    status_ = arena_.Init(buffer.base, buffer.size, kMinAlign);
    if (status_ != ZOX_OK) ZOX_LOG(ZOX_LOG_ERROR, "%s: Unable to initialize the scratch arena\n", caller_);
  }

  int status() const { return status_; }
  // The largest alignment is added on top of the sum, so that a buffer whose base is not aligned
  // can still be used from its first aligned address. After a failure the size is 0.
  uint32_t required_size() const { return status_ == ZOX_OK ? request_.size + request_.max_align : 0; }
  // The used part runs from the base and includes the padding between pieces: of 1000 bytes with
  // 200 remaining, 800 are carved.
  Region carved() const { return {buffer_.base, buffer_.size - arena_.remaining}; }

  // Only the first failure is logged here; later ones merely keep the status.
  void Fail(const char* message, int index = 0) {
    if (status_ == ZOX_OK) ZOX_LOG(ZOX_LOG_ERROR, message, caller_, index);
    status_ = ZOX_FAILED;
  }

  // Null while measuring and after a failure.
  uint8_t* Bytes(uint64_t size, uint32_t alignment = kVectorAlign) {
    // A null result is not a failure in itself, since measuring yields nothing else. Callers must
    // therefore test the pointer before they set up a descriptor, and read status() to learn of an
    // error.
    uint8_t* piece = nullptr;
    if (!carving_) {
      request_.Add(size, alignment);
    } else if (status_ == ZOX_OK) {
      Check(arena_.Alloc(size, alignment, &piece));
    }
    return piece;
  }

  // This needs no memory and so works the same in both modes, which matters because later sizes
  // are computed from these dimensions even while measuring.
  FrameBufDim Dim(uint32_t width, uint32_t height, uint32_t stride) {
    FrameBufDim dim = {};
    Check(FrameBufDimSetup(&dim, width, stride, height, 0));
    return dim;
  }

  void Plane(FrameBuf& plane, const FrameBufDim& dim, uint32_t alignment) {
    // While measuring, the size is counted and the plane stays as it was.
    if (uint8_t* luma = Bytes(dim.luma_size, alignment)) Check(FrameBufLumaConfig(&plane, &dim, luma, dim.luma_size));
  }

  void Planes(FrameBuf (&planes)[2], const FrameBufDim& dim, uint32_t alignment = kPageAlign) {
    for (FrameBuf& plane : planes) Plane(plane, dim, alignment);
  }

  template <class Element>
  void Array(MvArrDesc_s& array, Grid grid) {
    if (status_ != ZOX_OK) return;
    const uint32_t size = MvArrDescGetAllocBufSize(sizeof(Element), grid.cols, grid.rows);
    // The index counts the calls of Array in this layout and appears only in messages. Sets have a
    // counter of their own, so "Arr[2]" is the third array, whatever sets lie between.
    uint8_t* buffer = Field(size, arrays_++, "%s: Invalid buffer size for Arr[%d]\n",
                            "%s: Unable to allocate memory for Mv array[%d]\n");
    if (buffer != nullptr) Check(MvArrDescBufSetup(&array, sizeof(Element), grid.cols, grid.rows, buffer, size));
  }

  template <class Element>
  void Set(MvArrSetDesc_s& set, Grid grid, const char* invalid = "%s: Invalid buffer size for ArrSet[%d]\n") {
    if (status_ != ZOX_OK) return;
    const uint32_t size = MvArrayGetBufSize(sizeof(Element), grid.cols, grid.rows, true);
    uint8_t* buffer = Field(size, sets_++, invalid, "%s: Unable to allocate memory for MvSet array[%d]\n");
    // The size above was asked for with the same element, grid and flag. The two calls must stay
    // in step, or the set would not fit its buffer.
    if (buffer != nullptr) Check(MvArrayBufConfig(&set, sizeof(Element), grid.cols, grid.rows, true, buffer));
  }

 private:
  void Check(int result) {
    // Records a failure without a message; the status never returns to ZOX_OK.
    if (result != 0) status_ = ZOX_FAILED;
  }

  // A size of 0 stands for a grid outside the limits.
  uint8_t* Field(uint32_t size, int index, const char* invalid_grid, const char* no_room) {
    if (size == 0) {
      Fail(invalid_grid, index);
      return nullptr;
    }
    uint8_t* buffer = Bytes(size);
    if (status_ != ZOX_OK) ZOX_LOG(ZOX_LOG_ERROR, no_room, caller_, index);
    return buffer;
  }

  const char* const caller_;
  const bool carving_ = false;
  const Region buffer_ = {};
  // A layout uses one of these two: the requester sums up sizes while measuring, the arena hands
  // out addresses while carving.
  zox::ScratchReq request_;
  zox::ScratchArena arena_;
  int status_ = ZOX_OK;
  int arrays_ = 0;
  int sets_ = 0;
};

// ---- Motion estimation ----

// A pyramid level, in whole blocks.
FrameBufDim ReducedDim(Layout& layout, const FrameBufDim& source, uint32_t factor) {
  // The division rounds down, then the result is raised to whole blocks: a height of 1080 by a
  // factor of 4 gives 270, which goes up to the next multiple of kBlockSize. The stride is aligned
  // from the raised width.
  const uint32_t width = AlignUp(source.width / factor, kBlockSize);
  return layout.Dim(width, AlignUp(source.height / factor, kBlockSize), AlignUp(width, kFrameAlign));
}

// Eight planes of 32-bit elements are set aside, of which the record takes the first six.
me_grad_t LayOutGradients(Layout& layout, const FrameBufDim& dim) {
  constexpr int kPlanes = 8;
  // All planes have the size of 32-bit elements, also those that are used with 16 bits. For a
  // stride of 128 and 72 rows that is 4 x 128 x 72 = 36864 bytes, so gxx starts at 36864 and gyy
  // at 73728.
  const size_t plane_size = sizeof(int32_t) * dim.stride * dim.height;
  uint8_t* const block = layout.Bytes(kPlanes * plane_size);
  // Null while measuring: the pointers below must not be formed from it, and the empty record goes
  // into a context that is thrown away.
  if (block == nullptr) return {};
  return {.width = dim.width,
          .height = dim.height,
          .stride = dim.stride,
          .image = reinterpret_cast<uint16_t*>(block),
          .gxx = reinterpret_cast<int32_t*>(block + plane_size),
          .gyy = reinterpret_cast<int32_t*>(block + 2 * plane_size),
          .gxy = reinterpret_cast<int32_t*>(block + 3 * plane_size),
          .gx = reinterpret_cast<int16_t*>(block + 4 * plane_size),
          .gy = reinterpret_cast<int16_t*>(block + 5 * plane_size)};
}

void LayOutSideImages(Layout& layout, const Ctx& c, MeSide& side) {
  side.grad_x16 = LayOutGradients(layout, c.x16_dim);
  side.grad_x8 = LayOutGradients(layout, c.x8_dim);
  side.gme_hist2d = reinterpret_cast<uint16_t*>(layout.Bytes(kHist2dBytes));
  side.gme_hist64 = reinterpret_cast<uint16_t*>(layout.Bytes(kHist64Bytes));
  layout.Plane(side.subpel, c.lpf_dim, kVectorAlign);
}

void LayOutSideFields(Layout& layout, const Ctx& c, MeSide& side) {
  constexpr uint32_t kLowResBlock = 4;
  // The search fields follow the reduced pictures in blocks of 4, while the global and full grids
  // use kBlockSize and are made even.
  const Grid lowres = BlockGrid(c.x16_dim.width, c.x16_dim.height, kLowResBlock);
  const Grid prepass = BlockGrid(c.x8_dim.width, c.x8_dim.height, kLowResBlock);
  const Grid global = BlockGrid(c.x4_dim.width, c.x4_dim.height).Even();
  const Grid full = BlockGrid(c.lpf_dim.width, c.lpf_dim.height).Even();

  layout.Array<mv16_t_>(side.lowres_mv, lowres);
  layout.Array<mv16_t_>(side.lowres_pred, lowres);
  layout.Array<uint16_t>(side.lowres_info, lowres);
  layout.Array<uint16_t>(side.global_info, global);
  for (Mv16ArrDesc_s& field : side.global_mv) layout.Array<mv16_t_>(field, global);
  layout.Array<mv16_t_>(side.codec_mv16, full);
  // One coarse vector stands for 4 x 4 blocks: a full grid of 240 x 136 has a coarse one of 60 x
  // 34.
  layout.Array<mv16_t_>(side.codec_mv16_32x32, full.Coarser(4));
  layout.Array<mv16_t_>(side.me_mv16, full);
  layout.Array<mv16_t_>(side.me_mv16_32x32, full.Coarser(4));
  layout.Array<mv16_t_>(side.prepass_mv, prepass);
  layout.Array<uint16_t>(side.prepass_info, prepass);
  // These are aliases, not fields of their own: a write through dominant1 changes global_mv[0].
  // They point into the context itself, so a context copied byte by byte would still refer to the
  // old one.
  side.dominant1 = &side.global_mv[0];
  side.dominant2 = &side.global_mv[1];
}

void LayOutMe(Layout& layout, Ctx& c, uint32_t width, uint32_t height, uint32_t stride) {
  c.lpf_dim = c.work_dim = layout.Dim(width, height, stride);
  // The smaller levels are derived from the x4 level after its rounding, not from the full
  // picture, so x4_dim has to be set before the other two.
  c.x4_dim = ReducedDim(layout, c.lpf_dim, 4);
  c.x8_dim = ReducedDim(layout, c.x4_dim, 2);
  c.x16_dim = ReducedDim(layout, c.x4_dim, 4);

  layout.Planes(c.x16, c.x16_dim);
  layout.Planes(c.x16_lpf, c.x16_dim);
  layout.Planes(c.x4, c.x4_dim);
  layout.Planes(c.x8, c.x8_dim);
  layout.Planes(c.x8_lpf, c.x8_dim);
  layout.Planes(c.work, c.work_dim);
  layout.Planes(c.lpf, c.lpf_dim);
  LayOutSideImages(layout, c, c.me[BW]);
  for (uint8_t*& means : c.mean_x4) means = layout.Bytes(kMeanX4Bytes);
  for (uint8_t*& means : c.mean_x8) means = layout.Bytes(kMeanX8Bytes);
  for (uint8_t*& means : c.mean_x16) means = layout.Bytes(kMeanX16Bytes);
  LayOutSideImages(layout, c, c.me[FW]);
  // The order of the pieces fixes their addresses. Measuring and carving go through this same
  // function, so a piece added here is counted in both.
  for (MeSide& side : c.me) LayOutSideFields(layout, c, side);
}

// ---- Refinement ----

struct ImageAlignment {
  int status;
  uint32_t address;
  uint32_t stride;
};

// Raises the two alignments to what the MVR engine wants of a frame that is reduced by `scale`.
ImageAlignment UpdateMvrImageAlignment(uint32_t address, uint32_t stride, int scale) {
  // The engine's limits can only raise the alignment: a limit below the 4096 asked for leaves it
  // at 4096, a higher one replaces it.
  const auto [status, limits] = hw::mvr::Mvr::GetImageLimits(IMAGE_FMT_NV12_Y, scale);
  if (status != ZOX_OK) return {ZOX_FAIL(status, "%s: Unable to retrieve MVR %dx image limits\n", scale), 0, 0};
  return {ZOX_OK, std::max(limits.addr_align, address), std::max(limits.stride_align, stride)};
}

void LayOutMvrFrames(Layout& layout, FrameBuf (&frames)[2], FrameBufDim& dim, uint32_t width, uint32_t height,
                     int scale) {
  const ImageAlignment alignment = UpdateMvrImageAlignment(kPageAlign, kFrameAlign, scale);
  if (alignment.status != ZOX_OK) {
    layout.Fail("%s: Error updating %dx frame alignment for Mvr compatiblity\n", scale);
    return;
  }
  // Unlike the motion estimation levels, these sizes are rounded down and not raised to whole
  // blocks: a height of 1080 gives 540 and 270. Only the stride is aligned.
  dim = layout.Dim(width / scale, height / scale, AlignUp(width / scale, alignment.stride));
  layout.Planes(frames, dim, alignment.address);
}

void LayOutMc(Layout& layout, Ctx& c, uint32_t width, uint32_t height) {
  const Grid grid = BlockGrid(width, height);
  LayOutMvrFrames(layout, c.mc_x2, c.mc_x2_dim, width, height, 2);
  LayOutMvrFrames(layout, c.mc_x4, c.mc_x4_dim, width, height, 4);
  layout.Set<blk_info_t>(c.info_tmp, grid);
  for (MvArrSetDesc_s& set : c.stats) layout.Set<sad_comps_t>(set, grid);
  // The global fallback keeps the changes of blocks in level 0 of this set and the history of
  // groups in level 2.
  layout.Set<uint32_t>(c.gfb_change, grid);
  // Half-resolution vectors have one element for 2 x 2 blocks, rounded up: 135 rows of blocks need
  // 68.
  for (MvArrSetDesc_s& set : c.mv_x2) layout.Set<mv_t_>(set, grid.Coarser(2));
  for (MvArrDesc_s& field : c.mv_last) layout.Array<mv_t_>(field, grid);
  layout.Array<sad_comps_t>(c.sad_zero, grid);
  for (MvArrDesc_s& field : c.sad_match) layout.Array<sad_comps_t>(field, grid);
}

void LayOutMvr(Layout& layout, Ctx& c, uint32_t width, uint32_t height) {
  const Grid grid = BlockGrid(width, height);
  for (MvArrSetDesc_s& set : c.mvr_mv) {
    layout.Set<mv_t_>(set, grid, "%s: Invalid buffer size for MV refined ArrSet[%d]\n");
  }
  layout.Array<uint8_t>(c.mvr_xchk1, grid);
  layout.Array<uint8_t>(c.mvr_xchk2, grid);
  layout.Array<mvr_blk_result_t>(c.mvr_results, grid);
}

template <class LayOut, class... Sizes>
uint32_t Measure(const char* caller, LayOut lay_out, Sizes... sizes) {
  Layout layout(caller);
  // The layout functions store dimensions in the context and read them back for later sizes, so
  // measuring needs a context to write to. It starts empty and is dropped with its null pointers.
  Ctx unused = {};
  lay_out(layout, unused, sizes...);
  return layout.required_size();
}

}  // namespace

uint32_t GetMeRequiredMemorySize(uint32_t width, uint32_t height, uint32_t stride) {
  return Measure(__func__, LayOutMe, width, height, stride);
}

uint32_t GetMcRequiredMemorySize(uint32_t width, uint32_t height) { return Measure(__func__, LayOutMc, width, height); }

uint32_t GetMvrBufRequiredMemorySize(uint32_t width, uint32_t height) {
  return Measure(__func__, LayOutMvr, width, height);
}

// The buffer should have the size that GetMeRequiredMemorySize gives for the same width, height
// and stride. me_buf is set after a failure too, so the returned status tells whether the context
// can be used.
int MeConfigCtx(Ctx& c, uint32_t width, uint32_t height, uint32_t stride, Region buffer) {
  Layout layout(__func__, buffer);
  LayOutMe(layout, c, width, height, stride);
  c.me_buf = layout.carved();
  return layout.status();
}

int McConfigCtx(Ctx& c, uint32_t width, uint32_t height, Region buffer) {
  Layout layout(__func__, buffer);
  LayOutMc(layout, c, width, height);
  c.mc_buf = layout.carved();
  return layout.status();
}

// Takes its own buffer and touches just the mvr_ fields, so it does not depend on the other two
// configurations.
int MvrBufConfigCtx(Ctx& c, uint32_t width, uint32_t height, Region buffer) {
  Layout layout(__func__, buffer);
  LayOutMvr(layout, c, width, height);
  c.mvr_buf = layout.carved();
  return layout.status();
}

void MeZeroBuffers(Ctx& c) {
  // The descriptors are only read; what is cleared is the memory they point to, so MeConfigCtx
  // must have succeeded before.
  for (const MeSide& side : c.me) {
    ClearField<mv16_t_>(side.lowres_mv);
    ClearField<mv16_t_>(side.lowres_pred);
    ClearField<uint16_t>(side.lowres_info);
    ClearField<mv16_t_>(side.me_mv16_32x32);
    // The fields of the 1/8 search are written by the stage only with full search, so they are
    // cleared only then.
    if (c.full_search_me) {
      ClearField<mv16_t_>(side.prepass_mv);
      ClearField<uint16_t>(side.prepass_info);
    }
  }
}

}  // namespace zod::algo::mv_post_proc::impl
