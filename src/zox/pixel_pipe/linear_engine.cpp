// The engines that copy rows of linear images: VectorCopy, UserDma and Memcpy.
#include <new>

#include "zox/mem.h"
#include "zox/memory/align.h"
#include "zox/os/log.h"
#include "zox/pixel_pipe/engine.h"
#include "zox/userdma.h"

namespace zox::pixel_pipe {
namespace {

constexpr uint32_t kMaxExtent = INT32_MAX;  // what a RoiDesc can hold

bool IsLinearFormat(uint32_t format) {
  // The range test has to come first: only a value below kNumImageFmts may be cast to the enum.
  return format < kNumImageFmts && !image_fmt_is_brel(static_cast<image_fmt_t>(format));
}

RoiLimits RoiLimitsOf(const PixelPipeConfig& config) {
  // Subsampled chroma has one element for two columns and two rows, so an odd size would cut one
  // in half. Positions are not restricted.
  const uint32_t size_align = HasSubsampledChroma(config.linear_format()) ? 2 : 1;
  return {.addr_align = 1,
          .row_align = 1,
          .col_align = 1,
          .width_align = size_align,
          .height_align = size_align,
          .stride_align = 1,
          .scanline_align = 1};
}

// The linear engines address an image as plain rows with a stride, which a compressed one does not
// have.
Status CheckLinearImage(const image_t& image) {
  if (!image_fmt_is_brel(image.fmt_desc.fmt)) return ZOX_OK;
  ZOX_LOG(ZOX_LOG_ERROR, "%s: Brel formats are not support with linear engines\n", "CheckImage");
  return ZOX_FAILED;
}

// The ROI has no negative field.
Status CheckRoiLimits(const RoiLimits& limits, const RoiDesc& roi, PlaneUnits units, const LinearRegionDesc& region) {
  // The limits are in frame units, so a ROI given in plane units is scaled up first. With a shift
  // of 1, a plane width of 51 counts as 102 and passes an alignment of 2, while a frame width of
  // 51 stays 51 and fails. The 64-bit type keeps the shift from losing high bits.
  const auto in_frame_units = [&](uint64_t value) { return value << (units.shift - units.ShiftOf(roi.type)); };
  const struct {
    uint64_t value;
    uint32_t alignment;
    const char* message;
  } rules[] = {
      {region.address + region.offset, limits.addr_align, "%s: Invalid linear region address (0x%x)\n"},
      {in_frame_units(roi.row), limits.row_align, "%s: Invalid ROI row (%d)\n"},
      {in_frame_units(roi.col), limits.col_align, "%s: Invalid ROI column (%d)\n"},
      {region.stride, limits.stride_align, "%s: Invalid linear region stride (%d)\n"},
      {in_frame_units(roi.height), limits.height_align, "%s: Invalid ROI height (%d)\n"},
      {in_frame_units(roi.width), limits.width_align, "%s: Invalid ROI width (%d)\n"},
      {region.scanlines, limits.scanline_align, "%s: Invalid linear region scanlines (%d)\n"},
  };
  // The rules are tried in table order, and the first broken one decides the message.
  for (const auto& rule : rules) {
    if (!IsAligned(rule.value, rule.alignment)) return ZOX_FAIL(ZOX_FAILED, rule.message, rule.value);
  }
  return ZOX_OK;
}

// One side of a copy.
struct Rows {
  uint8_t* first;
  uint32_t stride;
};

// One class serves all three engines. `usecase.engine` decides in two places, at the copy and at
// the wait: UserDma only submits the work and finishes later, while the others are done when
// TransferRoiImpl returns.
class LinearDmaEngineImpl final : public PixelPipeEngineImpl {
 public:
  Status OpenUsecaseImpl(const UsecaseParams& params, const BufDesc&) override {
    // The limits depend only on the format, so they are worked out once here and reused for each
    // ROI.
    roi_limits_ = RoiLimitsOf(params);
    return ZOX_OK;
  }

  bool CacheCleanRequired(CacheClean option) const override { return option == CacheClean::kFlushAndInvalidate; }

  TransferPlanesDesc PrepareTransferPlanesDescImpl(const image_t& src, const image_t& dst,
                                                   const TransferPlanesOpts& opts) const override {
    // Bytes are copied unchanged, with no conversion or scaling, so format and resolution have to
    // be equal.
    if (src.fmt_desc.fmt != dst.fmt_desc.fmt) {
      return {ZOX_FAIL(ZOX_FAILED, "%s: Source and destination formats do not match\n")};
    }
    if (src.fmt_desc.width != dst.fmt_desc.width || src.fmt_desc.height != dst.fmt_desc.height) {
      return {ZOX_FAIL(ZOX_FAILED, "%s: Source and destination resolution do not match\n")};
    }
    // The source always plays the ROI side and the destination the region side. The result points
    // at the caller's images, which must outlive it.
    return {ZOX_OK, Direction::kImageToRegion, &src, &dst, opts.dst_uncached};
  }

  Status ActivateRoiModeImpl(const image_t& image, const RoiModeOpts&) override {
    if (const Status status = CheckLinearImage(image)) return ZOX_FAIL(status, "%s: Invalid image provided\n");
    return ZOX_OK;
  }

  Status TransferRoiImpl(const image_t& image, const RoiDesc& roi, const LinearRegionDesc& region,
                         const RoiModeOpts& mode_opts, const TransferRoiOpts& opts) override {
    // This also bounds the plane index, which is used on the image's plane array below.
    const std::optional<PlaneUnits> units = UnitsOfPlane(__func__, mode_opts.plane);
    if (!units) return ZOX_FAILED;
    // `unchecked` skips only the alignment rules; the plane has been checked by then in either
    // case.
    if (!opts.unchecked) {
      if (const Status status = CheckRoiLimits(roi_limits_, roi, *units, region)) return status;
    }

    const uint32_t stride = image.fmt_desc.planes[mode_opts.plane].stride;
    // Coordinates are shifted to plane units before they are scaled. For a plane with 2 bytes per
    // element, a shift of 1 and a stride of 1920, row 100 and column 64 in frame units give 50 *
    // 1920 + 32 * 2 = 96064. The sum is 64-bit, so large images do not overflow it.
    const int64_t offset = units->Rows(roi.type, roi.row) * stride + units->Bytes(roi.type, roi.col);
    const Rows in_image{image_get_plane_ptr(&image, mode_opts.plane) + offset, stride};
    // The row and column of the ROI are not applied here: the region holds just the ROI, starting
    // at its own offset.
    const Rows in_region{reinterpret_cast<uint8_t*>(region.address + region.offset), region.stride};
    const auto bytes = static_cast<uint32_t>(units->Bytes(roi.type, roi.width));
    const auto rows = static_cast<uint32_t>(units->Rows(roi.type, roi.height));
    // The direction only swaps the two sides; the byte and row counts are the same both ways.
    return mode_opts.direction == Direction::kImageToRegion ? UserdmaMemcpyRectAsync(in_region, in_image, bytes, rows)
                                                            : UserdmaMemcpyRectAsync(in_image, in_region, bytes, rows);
  }

  Status WaitImpl(const TransferRoiOpts& opts) override {
    // The other engines copied everything during the transfer call.
    if (usecase.engine != Engine::UserDma) return ZOX_OK;
    // Polling watches this object's own descriptor. The other way waits until the engine is idle,
    // and so also for work that others have queued on it.
    if (opts.wait_type == WaitType::kPoll) {
      if (const Status status = zox_userdma_desc_poll(&holder_)) {
        return ZOX_FAIL(status, "%s: Failed to poll userdma engine\n");
      }
    } else if (const Status status = zox_userdma_wait_for_idle()) {
      return ZOX_FAIL(status, "%s: Failed to wait for userdma engine\n");
    }
    return ZOX_OK;
  }

  // These engines hold no session and no vote.
  Status CloseUsecaseImpl() override { return ZOX_OK; }
  Status DeActivateRoiModeImpl(const RoiModeOpts&) override { return ZOX_OK; }
  Status Vote(const VoteParams&) override { return ZOX_OK; }
  Status EnterSleep() override { return ZOX_OK; }
  Status ExitSleep() override { return ZOX_OK; }

 private:
  Status UserdmaMemcpyRectAsync(Rows dst, Rows src, uint32_t bytes, uint32_t rows) {
    if (usecase.engine != Engine::UserDma) {
      // VectorCopy and Memcpy alike: on this machine the vector copy is a memcpy of each row.
      zox_opt_memcpy_rect(dst.first, bytes, rows, dst.stride, src.first, src.stride);
      return ZOX_OK;
    }
    // The bypass flags are left out and so are zero, which sends both sides through the cache.
    const zox_userdma_2d_params_t params{src.first, dst.first, bytes, rows, src.stride, dst.stride};
    // This overwrites the descriptor in `holder_`, so the previous transfer must have been waited
    // for, or the engine could still be reading it. Here a row wider than a stride, or a field
    // beyond the descriptor's maximum, is refused; the row copy above has no such test.
    if (const Status status = zox_userdma_desc_init_2d(&holder_, &params)) {
      return ZOX_FAIL(status, "%s: Failed to initialize userdma 2d descriptor\n");
    }
    if (const Status status = zox_userdma_desc_submit(&holder_)) {
      return ZOX_FAIL(status, "%s: Failed to submit userdma descriptor\n");
    }
    return ZOX_OK;
  }

  RoiLimits roi_limits_;
  // Its `desc` points into the holder itself, so the engine object must not be moved or destroyed
  // during a transfer.
  zox_userdma_desc_t holder_{};  // serves every transfer: only one is in flight at a time
};

class LinearEngines final : public EngineFamily {
 public:
  bool EngineSupported() const override { return true; }

  // True tells the caller that a wait has to follow before the data may be used.
  bool EngineIsAsync(Engine engine) const override { return engine == Engine::UserDma; }

  // The whole format word counts, so a BREL format in its second byte is refused too.
  bool PixelPipeConfigSupported(const PixelPipeConfig& config) const override {
    return config.mode != kNonLinearMode && IsLinearFormat(config.format);
  }

  std::pair<Status, ImageLimits> GetImageLimits(const PixelPipeConfig& config) const override {
    if (!IsLinearFormat(config.linear_format())) {
      return {ZOX_FAIL(ZOX_FAILED, "%s: Unsupported image format used\n"), {}};
    }
    // The area needs the 64-bit factor: INT32_MAX squared is about 4.6e18, which a 32-bit product
    // could not hold.
    return {ZOX_OK, {.max_width = kMaxExtent, .max_height = kMaxExtent, .max_area = uint64_t{kMaxExtent} * kMaxExtent}};
  }

  std::pair<Status, RoiLimits> GetRoiLimits(const PixelPipeConfig& config) const override {
    // Always succeeds, as the format only chooses between an alignment of 2 and 1.
    return {ZOX_OK, RoiLimitsOf(config)};
  }

  // Whole rows are best.
  std::pair<Status, uint32_t> GetEfficientRoiWidth(const PixelPipeConfig& config) const override {
    const auto [status, limits] = GetImageLimits(config);
    if (status != ZOX_OK) {
      return {ZOX_FAIL(status, "%s: Error retrieving the image limits with the given configuration\n"), 0};
    }
    // This is the largest possible width, not that of a real image, so it has to be cut to the
    // frame before use.
    return {ZOX_OK, limits.max_width};
  }

  std::pair<Status, uint32_t> GetThreadSliceRowAlignment(const PixelPipeConfig&) const override { return {ZOX_OK, 1}; }

  std::unique_ptr<PixelPipeEngineImpl> CreateEngine() const override {
    // The nothrow form turns a failed allocation into the null that the interface promises.
    return std::unique_ptr<PixelPipeEngineImpl>(new (std::nothrow) LinearDmaEngineImpl);
  }
};

}  // namespace

const EngineFamily& LinearFamily() {
  // Stateless and constant, so all pipes and threads can share it.
  static constexpr LinearEngines family;
  return family;
}

}  // namespace zox::pixel_pipe
