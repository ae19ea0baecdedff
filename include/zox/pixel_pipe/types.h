// The records of the pixel pipes. A ROI is a rectangle of one image plane; a linear region is the caller's memory on
// the other side of a transfer, such as a tile buffer in fast memory.
#pragma once

#include <cstdint>

#include "zox/image_fmt.h"
#include "zox/types.h"

namespace zox::pixel_pipe {

enum class Engine : uint32_t {
  VectorCopy = 0,  // the vector unit
  Breld = 1,       // the decoder of compressed frames; not supported
  UserDma = 2,     // the user-DMA engine; the only one that goes on after the call has returned
  Memcpy = 3,      // a plain copy of each row
};

inline constexpr Engine kAllEngines[] = {Engine::VectorCopy, Engine::Breld, Engine::UserDma, Engine::Memcpy};

// The mode that the linear engines (all but Breld) refuse. They take any other.
inline constexpr uint32_t kNonLinearMode = 1;

struct PixelPipeConfig {
  image_fmt_t linear_format() const { return static_cast<image_fmt_t>(format & 0xff); }
  image_fmt_t brel_format() const { return static_cast<image_fmt_t>((format >> 8) & 0xff); }

  Engine engine = Engine::VectorCopy;
  uint32_t mode = 0;
  uint32_t format = IMAGE_FMT_NULL;  // low byte: the linear format; second byte: the BREL format, if any
};

struct UsecaseParams : PixelPipeConfig {
  uint32_t width = 0;  // of the largest image
  uint32_t height = 0;
};

struct BufDesc {
  uintptr_t address = 0;
  uint32_t size = 0;
};

struct BufProp {
  uint32_t size = 0;
  uint32_t alignment = 1;
};

// Handed to the engine as it is. The linear engines ignore it.
struct VoteParams {
  uint32_t clock = 0;
  uint32_t bandwidth = 0;
};

struct RoiShape {
  uint32_t width = 0;
  uint32_t height = 0;
};

enum class RoiType : uint32_t {
  kFrameUnits = 0,  // luma pixels: halved for the chroma plane of a 4:2:0 frame
  kPlaneUnits = 1,  // the plane's own elements and rows
};

struct RoiDesc {
  RoiType type = RoiType::kFrameUnits;
  int32_t row = 0;
  int32_t col = 0;
  int32_t width = 0;
  int32_t height = 0;
};

// What the values of a checked transfer must be multiples of; those of the ROI in frame units.
struct RoiLimits {
  uint32_t addr_align = 0;  // the region's address + offset
  uint32_t row_align = 0;
  uint32_t col_align = 0;
  uint32_t width_align = 0;
  uint32_t height_align = 0;
  uint32_t stride_align = 0;  // the region's
  uint32_t scanline_align = 0;
};

struct LinearRegionDesc {
  uintptr_t address = 0;
  uint32_t offset = 0;     // bytes from the address to the first row
  uint32_t uncached = 0;   // 1: needs no cache maintenance
  uint32_t stride = 0;     // bytes
  uint32_t scanlines = 0;  // rows from the address on
};

enum class Direction : uint32_t { kImageToRegion = 0, kRegionToImage = 1 };

enum class CacheClean : uint32_t { kFlushAndInvalidate = 1, kSkip = 2 };

enum class WaitType : uint32_t {
  kEngineIdle = 0,  // also waits for what other pipes of this thread have started
  kPoll = 1,        // spins on the pipe's own transfer
};

struct RoiModeOpts {
  Direction direction = Direction::kImageToRegion;
  uint32_t plane = 0;
  CacheClean cache_clean = CacheClean::kSkip;  // of the whole image, when ROI mode starts
};

struct TransferRoiOpts {
  bool unchecked = false;  // skips the RoiLimits, never the bounds
  uint32_t blocking = 0;   // 1: the transfer is complete on return; otherwise Wait must follow, whatever the engine
  WaitType wait_type = WaitType::kEngineIdle;
  CacheClean cache_clean = CacheClean::kSkip;  // of the region, unless it is uncached
};

struct TransferPlanesOpts {
  uint32_t first_plane = 0;
  uint32_t end_plane = kMaxImagePlanes;  // exclusive; may lie beyond the last plane
  CacheClean clean_src = CacheClean::kSkip;
  CacheClean clean_dst = CacheClean::kSkip;
  uint32_t reserved = 0;
  uint32_t dst_uncached = 0;
};

static_assert(sizeof(PixelPipeConfig) == 12 && sizeof(UsecaseParams) == 20);
static_assert(sizeof(RoiDesc) == 20 && sizeof(RoiLimits) == 28);
static_assert(sizeof(RoiModeOpts) == 12 && sizeof(TransferRoiOpts) == 16 && sizeof(TransferPlanesOpts) == 24);

}  // namespace zox::pixel_pipe
