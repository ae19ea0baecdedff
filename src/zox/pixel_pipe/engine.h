// What stands behind a pixel pipe. Engines come in two families: the linear ones (VectorCopy, UserDma, Memcpy) and
// Breld. A family answers the questions that need no open use case, and makes the engine object for one that is open.
#pragma once

#include <memory>
#include <optional>
#include <utility>
#include <vector>

#include "zox/image/image_obj.h"
#include "zox/image_limits.h"
#include "zox/pixel_pipe/types.h"

namespace zox::pixel_pipe {

// How the coordinates of a ROI turn into rows and bytes of one plane.
struct PlaneUnits {
  uint32_t bpp = 0;    // bytes per element
  uint32_t shift = 0;  // from frame units to the plane's

  uint32_t ShiftOf(RoiType type) const { return type == RoiType::kFrameUnits ? shift : 0; }
  int64_t Rows(RoiType type, int64_t rows) const { return rows >> ShiftOf(type); }
  int64_t Bytes(RoiType type, int64_t cols) const { return (cols >> ShiftOf(type)) * bpp; }
};

// How TransferPlanes is done in ROI mode: each plane of `roi_image` goes to or comes from that of `region_image`.
struct TransferPlanesDesc {
  Status status = ZOX_FAILED;
  Direction direction = Direction::kImageToRegion;
  const image_t* roi_image = nullptr;
  const image_t* region_image = nullptr;
  uint32_t uncached = 0;  // of the regions
};

// The engine object of an open use case. The pipe keeps its state here, and has checked the state, the images and
// the bounds of a ROI before it calls an operation.
class PixelPipeEngineImpl {
 public:
  struct RoiMode {
    RoiMode(const image_t& source, const RoiModeOpts& mode_opts)
        : view(source.fmt_desc, *source.buf), opts(mode_opts) {}

    Image<BufNoAllocPolicy> view;  // so that the caller's image_t need not outlive the activation
    RoiModeOpts opts;
  };

  virtual ~PixelPipeEngineImpl() = default;

  virtual Status OpenUsecaseImpl(const UsecaseParams& params, const BufDesc& scratch) = 0;
  virtual Status CloseUsecaseImpl() = 0;
  virtual bool CacheCleanRequired(CacheClean option) const = 0;
  virtual TransferPlanesDesc PrepareTransferPlanesDescImpl(const image_t& src, const image_t& dst,
                                                           const TransferPlanesOpts& opts) const = 0;
  virtual Status ActivateRoiModeImpl(const image_t& image, const RoiModeOpts& opts) = 0;
  virtual Status DeActivateRoiModeImpl(const RoiModeOpts& opts) = 0;
  virtual Status TransferRoiImpl(const image_t& image, const RoiDesc& roi, const LinearRegionDesc& region,
                                 const RoiModeOpts& mode_opts, const TransferRoiOpts& opts) = 0;
  virtual Status WaitImpl(const TransferRoiOpts& opts) = 0;
  virtual Status Vote(const VoteParams& vote) = 0;
  virtual Status EnterSleep() = 0;
  virtual Status ExitSleep() = 0;

  // Does the image suit the use case and the limits?
  Status CheckImage(const image_t& image, const ImageLimits& limits) const;
  // Nothing, with messages in the name of `caller`, for a plane that the use case's format does not have.
  std::optional<PlaneUnits> UnitsOfPlane(const char* caller, uint32_t plane) const;

  UsecaseParams usecase;
  std::vector<uint32_t> plane_bpp;  // of the use case's format, like the next
  std::vector<uint32_t> plane_shift;
  bool asleep = false;
  std::optional<RoiMode> roi_mode;
  std::optional<TransferRoiOpts> in_flight;  // of a transfer that has not been waited for

 private:
  std::optional<uint32_t> get_lin_image_bpp(uint32_t plane) const;
  std::optional<uint32_t> get_roi_loc_shift(uint32_t plane) const;
};

// A failed query gives zeros, or the default ImageLimits.
class EngineFamily {
 public:
  virtual bool EngineSupported() const = 0;
  virtual bool EngineIsAsync(Engine engine) const = 0;
  virtual bool PixelPipeConfigSupported(const PixelPipeConfig& config) const = 0;
  virtual std::pair<Status, ImageLimits> GetImageLimits(const PixelPipeConfig& config) const = 0;
  virtual std::pair<Status, RoiLimits> GetRoiLimits(const PixelPipeConfig& config) const = 0;
  virtual std::pair<Status, uint32_t> GetEfficientRoiWidth(const PixelPipeConfig& config) const = 0;
  virtual std::pair<Status, uint32_t> GetThreadSliceRowAlignment(const PixelPipeConfig& config) const = 0;
  // Null when memory is short.
  virtual std::unique_ptr<PixelPipeEngineImpl> CreateEngine() const = 0;

 protected:
  ~EngineFamily() = default;
};

const EngineFamily& LinearFamily();
const EngineFamily& BreldFamily();

inline const EngineFamily& FamilyOf(Engine engine) { return engine == Engine::Breld ? BreldFamily() : LinearFamily(); }

// The scratch of `count` pipes that need `one` each, laid one after the other.
BufProp ScratchOfPipes(const BufProp& one, int count);

// NV12, NV21 and P010 with both their planes.
constexpr bool HasSubsampledChroma(image_fmt_t fmt) {
  return fmt == IMAGE_FMT_NV12 || fmt == IMAGE_FMT_NV21 || fmt == IMAGE_FMT_P010;
}

}  // namespace zox::pixel_pipe
