// The pixel pipe's transfers: ROI mode, and whole planes as one ROI each.
#include <algorithm>

#include "zox/image/image_cache.h"
#include "zox/memory/align.h"
#include "zox/os/log.h"
#include "zox/pixel_pipe/engine.h"
#include "zox/pixel_pipe/pixel_pipe.h"

namespace zox::pixel_pipe {
namespace {

Status CheckImagePair(const PixelPipeEngineImpl& engine, const ImageLimits& limits, const image_t& src,
                      const image_t& dst) {
  const image_fmt_desc_t& from = src.fmt_desc;
  const image_fmt_desc_t& to = dst.fmt_desc;
  if (engine.CheckImage(src, limits) != ZOX_OK) {
    ZOX_LOG(ZOX_LOG_ERROR, "%s: Invalid source image provided\n", "TransferPlanes");
  } else if (engine.CheckImage(dst, limits) != ZOX_OK) {
    ZOX_LOG(ZOX_LOG_ERROR, "%s: Invalid destination image provided\n", "TransferPlanes");
  } else if (from.width != to.width || from.height != to.height) {
    ZOX_LOG(ZOX_LOG_ERROR,
            "%s: Provided source image resolution %lux%lu mismatches destination image resolution %lux%lu\n",
            "TransferPlanes", from.width, from.height, to.width, to.height);
  } else {
    return ZOX_OK;
  }
  return ZOX_FAILED;
}

RoiDesc WholeFrame(const image_fmt_desc_t& desc) {
  return {RoiType::kFrameUnits, 0, 0, static_cast<int32_t>(desc.width), static_cast<int32_t>(desc.height)};
}

LinearRegionDesc RegionOfPlane(const image_t& image, uint32_t plane, uint32_t uncached) {
  return {.address = reinterpret_cast<uintptr_t>(image_get_plane_ptr(&image, plane)),
          .uncached = uncached,
          .stride = image.fmt_desc.planes[plane].stride,
          .scanlines = image.fmt_desc.planes[plane].scanlines};
}

// The plane's allocated rows and stride count, not its size. The ROI has no negative field.
bool LiesInPlane(const RoiDesc& roi, PlaneUnits units, const image_t& image, uint32_t plane) {
  if (image_get_plane_ptr(&image, plane) == nullptr) return false;  // not mapped, or the chroma of a luma image
  const image_plane_desc_t& desc = image.fmt_desc.planes[plane];
  return units.Rows(roi.type, roi.row) + units.Rows(roi.type, roi.height) <= desc.scanlines &&
         units.Bytes(roi.type, roi.col) + units.Bytes(roi.type, roi.width) <= desc.stride;
}

Status CheckRoi(const PixelPipeEngineImpl& engine, const RoiDesc& roi, const LinearRegionDesc& region) {
  const uint32_t plane = engine.roi_mode->opts.plane;
  const std::optional<PlaneUnits> units = engine.UnitsOfPlane(__func__, plane);
  if (!units || std::min({roi.row, roi.col, roi.width, roi.height}) < 0 || region.address == 0) return ZOX_FAILED;

  const int64_t byte_width = units->Bytes(roi.type, roi.width);
  if (byte_width > region.stride) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Roi byte width (%d) exceeds the linear region stride (%d)\n", byte_width,
                    region.stride);
  }
  const int64_t last_row = units->Rows(roi.type, roi.height - 1);  // -1 for a ROI without rows
  const int64_t end = last_row * region.stride + region.offset + byte_width;
  if (end > 0 && static_cast<uint64_t>(end) > uint64_t{region.scanlines} * region.stride) {
    return ZOX_FAIL(ZOX_FAILED,
                    "%s: The specified roi descriptor is outside the bounds of the linear region descriptor\n");
  }
  return LiesInPlane(roi, *units, engine.roi_mode->view.image, plane) ? ZOX_OK : ZOX_FAILED;
}

Status CompleteTransfer(PixelPipeEngineImpl& engine) {
  const std::optional<TransferRoiOpts> opts = std::exchange(engine.in_flight, std::nullopt);
  return opts ? engine.WaitImpl(*opts) : ZOX_OK;
}

}  // namespace

Status PixelPipe::TransferPlanes(const image_t& src, image_t& dst, const TransferPlanesOpts& opts) {
  if (impl_ == nullptr) return ZOX_FAILED;
  if (impl_->roi_mode) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Roi Mode is active, unable to transfer planes until it is deactivated\n");
  }
  const auto [limits_status, limits] = GetImageLimits(impl_->usecase);
  if (limits_status != ZOX_OK) return ZOX_FAIL(limits_status, "%s: Unable to retrieve ImageLimits\n");
  if (const Status status = CheckImagePair(*impl_, limits, src, dst)) {
    return ZOX_FAIL(status, "%s: Invalid images provided\n");
  }
  if (impl_->CacheCleanRequired(opts.clean_src)) FlushCache(src);
  if (impl_->CacheCleanRequired(opts.clean_dst)) FlushCache(dst);
  const TransferPlanesDesc plan = impl_->PrepareTransferPlanesDescImpl(src, dst, opts);
  if (plan.status != ZOX_OK) return plan.status;

  const image_t& regions = *plan.region_image;
  for (uint32_t plane = opts.first_plane; plane < std::min(opts.end_plane, regions.fmt_desc.num_planes); ++plane) {
    if (const Status status = ActivateRoiMode(*plan.roi_image, {plan.direction, plane})) {
      return ZOX_FAIL(status, "%s: Error activating roi mode for plane %d\n", plane);
    }
    const Status status = TransferRoi(WholeFrame(regions.fmt_desc), RegionOfPlane(regions, plane, plan.uncached),
                                      {.unchecked = true, .blocking = 1});
    if (status != ZOX_OK) ZOX_ERROR("%s: Error transferring plane %d\n", plane);
    if (DeActivateRoiMode() != ZOX_OK) ZOX_ERROR("%s: Error deactivating roi mode\n");
    if (status != ZOX_OK) return status;
  }
  return ZOX_OK;
}

Status PixelPipe::ActivateRoiMode(const image_t& image, const RoiModeOpts& opts) {
  if (impl_ == nullptr) return ZOX_FAILED;
  const auto [limits_status, limits] = GetImageLimits(impl_->usecase);
  if (limits_status != ZOX_OK) return ZOX_FAIL(limits_status, "%s: Unable to retrieve ImageLimits\n");
  if (const Status status = impl_->CheckImage(image, limits)) return ZOX_FAIL(status, "%s: Invalid image provided\n");
  if (impl_->CacheCleanRequired(opts.cache_clean)) FlushCache(image);
  if (const Status status = DeActivateRoiMode()) return ZOX_FAIL(status, "%s: Error deactivating roi mode\n");
  if (const Status status = impl_->ActivateRoiModeImpl(image, opts)) return status;
  impl_->roi_mode.emplace(image, opts);
  return ZOX_OK;
}

Status PixelPipe::DeActivateRoiMode() {
  if (impl_ == nullptr) return ZOX_FAILED;
  if (!impl_->roi_mode) return ZOX_OK;
  Status status = CompleteTransfer(*impl_);
  if (status == ZOX_OK) status = impl_->DeActivateRoiModeImpl(impl_->roi_mode->opts);
  if (status != ZOX_OK) return ZOX_FAIL(status, "%s: Error deactivating roi mode\n");
  impl_->roi_mode.reset();
  return ZOX_OK;
}

std::pair<Status, LinearRegionDesc> PixelPipe::GetFrameLinearRegionDesc(const RoiDesc& roi_start_desc,
                                                                        const RoiDesc& roi_desc,
                                                                        const LinearRegionDesc& start_region) const {
  if (impl_ == nullptr) return {ZOX_FAILED, {}};
  if (!impl_->roi_mode) {
    return {ZOX_FAIL(ZOX_FAILED, "%s: Roi mode must be activated to update a linear region descriptor\n"), {}};
  }
  if (roi_start_desc.type != roi_desc.type) {
    ZOX_ERROR("%s: Roi type must match between roi_start_desc (%d) and roi_desc (%d)\n", roi_start_desc.type,
              roi_desc.type);
    return {ZOX_FAILED, {}};
  }
  const std::optional<PlaneUnits> units = impl_->UnitsOfPlane(__func__, impl_->roi_mode->opts.plane);
  if (!units) return {ZOX_FAILED, {}};

  // Modulo 2^32, so that a tile above or left of the first one moves the offset back.
  const auto rows = static_cast<uint32_t>(units->Rows(roi_desc.type, int64_t{roi_desc.row} - roi_start_desc.row));
  const auto bytes = static_cast<uint32_t>(units->Bytes(roi_desc.type, int64_t{roi_desc.col} - roi_start_desc.col));
  LinearRegionDesc region = start_region;
  region.offset += rows * region.stride + bytes;
  return {ZOX_OK, region};
}

Status PixelPipe::TransferRoi(const RoiDesc& roi, const LinearRegionDesc& region, const TransferRoiOpts& opts) {
  if (impl_ == nullptr) return ZOX_FAILED;
  if (!impl_->roi_mode) return ZOX_FAIL(ZOX_FAILED, "%s: ROI mode must be activated to transfer a ROI\n");
  if (impl_->in_flight) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Failed to transfer roi, Wait() must be called before transferring a roi again\n");
  }
  if (const Status status = CheckRoi(*impl_, roi, region)) return ZOX_FAIL(status, "%s: Invalid roi parameters\n");
  if (impl_->CacheCleanRequired(opts.cache_clean) && region.uncached != 1) {
    FlushCache(region.address + region.offset, Saturate(uint64_t{region.stride} * roi.height));
  }

  const PixelPipeEngineImpl::RoiMode& mode = *impl_->roi_mode;
  if (const Status status = impl_->TransferRoiImpl(mode.view.image, roi, region, mode.opts, opts)) {
    return ZOX_FAIL(status, "%s: Error transferring roi\n");
  }
  impl_->in_flight = opts;
  if (opts.blocking != 1) return ZOX_OK;
  if (const Status status = Wait()) return ZOX_FAIL(status, "%s: Error waiting for roi to complete transfer\n");
  return ZOX_OK;
}

Status PixelPipe::Wait(Status* status) {
  const Status result = impl_ != nullptr ? CompleteTransfer(*impl_) : ZOX_FAILED;
  if (status != nullptr) *status = result;
  return result;
}

}  // namespace zox::pixel_pipe
