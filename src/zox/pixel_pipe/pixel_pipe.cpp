// The pixel pipe's queries, and its use case from open to close. The transfers are in transfer.cpp.
#include "zox/pixel_pipe/pixel_pipe.h"

#include "zox/memory/align.h"
#include "zox/memory/scratch.h"
#include "zox/os/log.h"
#include "zox/os/no_throw.h"
#include "zox/pixel_pipe/engine.h"

namespace zox::pixel_pipe {
namespace {

Status CheckUsecaseParams(const UsecaseParams& params) {
  const auto [status, limits] = PixelPipe::GetImageLimits(params);
  if (status != ZOX_OK) return ZOX_FAIL(status, "%s: Failed to get image limits\n");
  if (!PixelPipe::PixelPipeConfigSupported(params)) return ZOX_FAILED;
  if (!limits.ImageResCompatible(params.width, params.height)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Provided resolution %dx%d not compatible with the image format limits\n",
                    params.width, params.height);
  }
  return ZOX_OK;
}

// The smallest frame of the format, or of its linear form: enough to see what planes it has.
Status DescribeSampleFrame(image_fmt_t fmt, image_fmt_desc_t& desc) {
  return image_fmt_get_desc_tp_(image_fmt_to_linear(fmt), 2, 2, &desc);
}

Status GetLinearImagePlaneBpp(image_fmt_t fmt, std::vector<uint32_t>& list) {
  image_fmt_desc_t desc;
  if (const Status status = DescribeSampleFrame(fmt, desc)) {
    return ZOX_FAIL(status, "%s: Unable to create image format descriptor\n");
  }
  for (uint32_t i = 0; i < desc.num_planes; ++i) {
    const image_plane_desc_t& plane = desc.planes[i];
    if (plane.bpp_denom != 1) {
      return ZOX_FAIL(ZOX_FAILED, "%s: Unsupported bpp, denom must be 1 but got %lu\n", plane.bpp_denom);
    }
    list.push_back(plane.bpp_num);
  }
  return ZOX_OK;
}

Status GetRoiLocationShift(image_fmt_t fmt, std::vector<uint32_t>& list) {
  image_fmt_desc_t desc;
  if (const Status status = DescribeSampleFrame(fmt, desc)) {
    return ZOX_FAIL(status, "%s: Unable to create image format descriptor\n");
  }
  for (uint32_t i = 0; i < desc.num_planes; ++i) list.push_back(i > 0 && HasSubsampledChroma(desc.fmt) ? 1 : 0);
  return ZOX_OK;
}

Status OpenEngine(PixelPipeEngineImpl& engine, const UsecaseParams& params, const BufDesc& scratch) {
  if (const Status status = engine.OpenUsecaseImpl(params, scratch)) return status;
  const image_fmt_t fmt = params.linear_format();
  if (const Status status = GetLinearImagePlaneBpp(fmt, engine.plane_bpp)) {
    ZOX_LOG(ZOX_LOG_ERROR, "%s: Unable to retrieve bpp list for format %d\n", "OpenUsecase", fmt);
    return status;
  }
  if (const Status status = GetRoiLocationShift(fmt, engine.plane_shift)) {
    ZOX_LOG(ZOX_LOG_ERROR, "%s: Unable to retrieve roi location shift list for format %d\n", "OpenUsecase", fmt);
    return status;
  }
  engine.usecase = params;
  return ZOX_OK;
}

}  // namespace

bool PixelPipe::Supported() { return true; }

bool PixelPipe::EngineSupported(Engine engine) { return FamilyOf(engine).EngineSupported(); }

bool PixelPipe::EngineIsAsync(Engine engine) { return FamilyOf(engine).EngineIsAsync(engine); }

bool PixelPipe::WaitTypeSupported(WaitType, Engine) { return true; }

// No engine needs any.
BufProp PixelPipe::GetScratchBufProp(Engine) { return {.size = 0, .alignment = 1}; }

bool PixelPipe::PixelPipeConfigSupported(const PixelPipeConfig& config) {
  return FamilyOf(config.engine).PixelPipeConfigSupported(config);
}

std::pair<Status, ImageLimits> PixelPipe::GetImageLimits(const PixelPipeConfig& config) {
  return FamilyOf(config.engine).GetImageLimits(config);
}

std::pair<Status, RoiLimits> PixelPipe::GetRoiLimits(const PixelPipeConfig& config) {
  return FamilyOf(config.engine).GetRoiLimits(config);
}

PixelPipe::AlignedRoiParams PixelPipe::GetAlignedRoiParams(const PixelPipeConfig& config, const RoiShape& shape,
                                                           const LinearRegionDesc& region) {
  const auto [status, limits] = GetRoiLimits(config);
  if (status != ZOX_OK) {
    return {ZOX_FAIL(status, "%s: Error retrieving the roi limits with the given configuration\n"), {}, {}};
  }
  // A tile's size is also the place of the next tile.
  const RoiShape aligned_shape{AlignUpOrZero(shape.width, Lcm(limits.col_align, limits.width_align)),
                               AlignUpOrZero(shape.height, Lcm(limits.row_align, limits.height_align))};
  LinearRegionDesc aligned_region = region;
  aligned_region.stride = AlignUpOrZero(region.stride, limits.stride_align);
  aligned_region.scanlines = AlignUpOrZero(region.scanlines, limits.scanline_align);
  return {ZOX_OK, aligned_shape, aligned_region};
}

std::pair<Status, uint32_t> PixelPipe::GetEfficientRoiWidth(const PixelPipeConfig& config) {
  return FamilyOf(config.engine).GetEfficientRoiWidth(config);
}

std::pair<Status, uint32_t> PixelPipe::GetThreadSliceRowAlignment(const PixelPipeConfig& config) {
  return FamilyOf(config.engine).GetThreadSliceRowAlignment(config);
}

PixelPipe::PixelPipe() = default;

PixelPipe::~PixelPipe() {
  if (CloseUsecase() != ZOX_OK) ZOX_LOG(ZOX_LOG_FATAL, "%s: Error closing PixelPipe usecase\n", __func__);
}

// All that a pipe needs comes with its use case.
Status PixelPipe::Init() { return ZOX_OK; }

Status PixelPipe::OpenUsecase(const UsecaseParams& params, const BufDesc& scratch) {
  if (const Status status = CloseUsecase()) return ZOX_FAIL(status, "%s: Error closing the currently active usecase\n");
  if (CheckUsecaseParams(params) != ZOX_OK) return ZOX_FAIL(ZOX_FAILED, "%s: Invalid PixelPipe usecase parameters\n");
  std::unique_ptr<PixelPipeEngineImpl> engine = FamilyOf(params.engine).CreateEngine();
  if (engine == nullptr) return ZOX_FAIL(ZOX_FAILED, "%s: Failed to create impl\n");
  if (NoThrow(__func__, ZOX_FAILED, [&] { return OpenEngine(*engine, params, scratch); }) != ZOX_OK) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Failed to open impl usecase\n");
  }
  impl_ = std::move(engine);
  return ZOX_OK;
}

Status PixelPipe::CloseUsecase() {
  if (impl_ == nullptr) return ZOX_OK;
  Status status = DeActivateRoiMode();
  if (status == ZOX_OK) status = impl_->CloseUsecaseImpl();
  if (status != ZOX_OK) return ZOX_FAIL(status, "%s: Failed to close impl usecase\n");
  impl_.reset();
  return ZOX_OK;
}

std::pair<Status, UsecaseParams> PixelPipe::GetUsecaseParams() const {
  if (impl_ == nullptr) return {ZOX_FAILED, {}};
  return {ZOX_OK, impl_->usecase};
}

PixelPipe::AlignedRoiParams PixelPipe::GetAlignedRoiParams(const RoiShape& shape,
                                                           const LinearRegionDesc& region) const {
  if (impl_ == nullptr) return {ZOX_FAILED, {}, {}};
  return GetAlignedRoiParams(impl_->usecase, shape, region);
}

std::pair<Status, uint32_t> PixelPipe::GetEfficientRoiWidth() const {
  if (impl_ == nullptr) return {ZOX_FAILED, 0};
  return GetEfficientRoiWidth(impl_->usecase);
}

std::pair<Status, uint32_t> PixelPipe::GetThreadSliceRowAlignment() const {
  if (impl_ == nullptr) return {ZOX_FAILED, 0};
  return GetThreadSliceRowAlignment(impl_->usecase);
}

Status PixelPipe::Vote(const VoteParams& vote) {
  if (impl_ == nullptr) return ZOX_FAILED;
  if (impl_->asleep) return ZOX_FAIL(ZOX_FAILED, "%s: Attempting to vote from invalid state\n");
  return impl_->Vote(vote);
}

Status PixelPipe::EnterSleep() {
  if (impl_ == nullptr || impl_->asleep) return ZOX_OK;
  Status status = Wait();
  if (status == ZOX_OK) status = impl_->EnterSleep();
  if (status != ZOX_OK) return ZOX_FAIL(status, "%s: Failed to enter sleep\n");
  impl_->asleep = true;
  return ZOX_OK;
}

Status PixelPipe::ExitSleep() {
  if (impl_ == nullptr || !impl_->asleep) return ZOX_OK;
  if (const Status status = impl_->ExitSleep()) return ZOX_FAIL(status, "%s: Failed to exit sleep\n");
  impl_->asleep = false;
  return ZOX_OK;
}

}  // namespace zox::pixel_pipe
