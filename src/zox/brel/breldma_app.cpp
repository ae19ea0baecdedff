#include "zox/brel/breldma_app.h"

#include <new>

#include "zox/brel/checks.h"
#include "zox/brel/handle.h"
#include "zox/brel/impl_v3p0.h"
#include "zox/image/image_cache.h"
#include "zox/os/log.h"

namespace zox::breldma_app {
namespace {

void CleanImageCaches(const image_t& src, const image_t& dst, const ProcOpts& opts) {
  if (opts.clean_src) FlushCache(src);
  if (opts.clean_dst) FlushCache(dst);
}

}  // namespace

struct BreldmaApp::Impl {
  Status OpenDmaApp(const UsecaseParams& worst, const UsecaseParams& requested, const BufDesc& scratch, bool shared) {
    if (const Status status = CloseDmaApp()) return ZOX_FAIL(status, "%s: Failed to close the breldma application\n");
    std::unique_ptr<BreldmaHandle> fresh = shared ? MakeSharedHandle() : MakeExclusiveHandle();
    if (fresh == nullptr) return ZOX_FAIL(ZOX_FAILED, "%s: Failed to create the handle implementation\n");
    if (const Status status = fresh->Open(worst, requested, scratch)) {
      return ZOX_FAIL(status, "%s: Failed to open the breldma application\n");
    }
    handle = std::move(fresh);
    usecase = requested;
    return ZOX_OK;
  }

  Status CloseDmaApp() {
    if (handle != nullptr && handle->IsOpen()) {
      if (const Status status = handle->Close()) {
        return ZOX_FAIL(status, "%s: Failed to close the breldma application\n");
      }
    }
    handle.reset();
    return ZOX_OK;
  }

  UsecaseParams usecase;
  std::unique_ptr<BreldmaHandle> handle;  // null without a use case
};

bool BreldmaApp::Supported() { return true; }

Features BreldmaApp::GetFeatures() { return kFeatures; }

bool BreldmaApp::FmtDescSupported(FmtDesc fmt) { return IsSupportedPair(fmt); }

std::pair<Status, ImageLimits> BreldmaApp::GetImageLimits(FmtDesc fmt, bool relaxed_dims) {
  return GetImageLimitsImpl(fmt, relaxed_dims);
}

BufProp BreldmaApp::GetScratchBufProp() { return RequiredScratch(); }

BreldmaApp::BreldmaApp() = default;
BreldmaApp::~BreldmaApp() = default;

Status BreldmaApp::Init() {
  impl_.reset(new (std::nothrow) Impl);
  if (impl_ == nullptr) return ZOX_FAIL(ZOX_FAILED, "%s: Failed to create Breldma app impl\n");
  return ZOX_OK;
}

bool BreldmaApp::IsOpen() const { return impl_ != nullptr && impl_->handle != nullptr && impl_->handle->IsOpen(); }

Status BreldmaApp::OpenUsecase(const UsecaseParams& usecase, const BufDesc& scratch) {
  return OpenUsecaseImpl(usecase, usecase, scratch, /*shared=*/false);
}

Status BreldmaApp::OpenUsecaseShared(const UsecaseParams& worst, const UsecaseParams& requested,
                                     const BufDesc& scratch) {
  return OpenUsecaseImpl(worst, requested, scratch, /*shared=*/true);
}

Status BreldmaApp::OpenUsecaseImpl(const UsecaseParams& worst, const UsecaseParams& requested, const BufDesc& scratch,
                                   bool shared) {
  if (impl_ == nullptr) return ZOX_FAIL(ZOX_FAILED, "%s: Attempting to open from invalid state\n");
  const auto [limits_status, limits] = GetImageLimitsImpl(requested.fmt, requested.relaxed_dims);
  if (limits_status != ZOX_OK) {
    return ZOX_FAIL(limits_status, "%s: Failed to get image limits for the requested usecase\n");
  }
  if (const Status status = CheckUsecaseParams(requested, limits)) {
    return ZOX_FAIL(status, "%s: Invalid requested usecase\n");
  }
  if (shared) {
    if (const Status status = CheckWorstUsecaseParams(worst, requested)) {
      return ZOX_FAIL(status, "%s: Invalid worst usecase\n");
    }
  }
  return impl_->OpenDmaApp(worst, requested, scratch, shared);
}

Status BreldmaApp::CloseUsecase() {
  if (impl_ == nullptr) return ZOX_FAIL(ZOX_FAILED, "%s: Attempting to close from invalid state\n");
  return impl_->CloseDmaApp();
}

Status BreldmaApp::Encode(const image_t& linear, image_t& brel, const ProcOpts& opts) {
  if (!IsOpen()) return ZOX_FAIL(ZOX_FAILED, "%s: Attempting to encode from invalid state\n");
  if (const Status status = CheckImages(impl_->usecase, linear, brel)) return status;
  CleanImageCaches(linear, brel, opts);
  return impl_->handle->Encode(impl_->usecase, linear, brel);
}

Status BreldmaApp::Decode(const image_t& brel, image_t& linear, const ProcOpts& opts) {
  if (!IsOpen()) return ZOX_FAIL(ZOX_FAILED, "%s: Attempting to decode from invalid state\n");
  if (const Status status = CheckImages(impl_->usecase, linear, brel)) return status;
  CleanImageCaches(brel, linear, opts);
  return impl_->handle->Decode(impl_->usecase, brel, linear);
}

Status BreldmaApp::Transcode(const image_t& src, image_t& dst, const ProcOpts& opts) {
  return image_fmt_is_brel(src.fmt_desc.fmt) ? Decode(src, dst, opts) : Encode(src, dst, opts);
}

Status BreldmaApp::Pad(image_t& brel, const PaddingParams& padding, const ProcOpts& opts) {
  if (!IsOpen()) return ZOX_FAIL(ZOX_FAILED, "%s: Attempting to pad from invalid state\n");
  if (const Status status = CheckPadParams(impl_->usecase, brel, padding)) {
    return ZOX_FAIL(status, "%s: Invalid padding parameters\n");
  }
  if (opts.clean_dst) FlushCache(brel);
  return impl_->handle->Pad(impl_->usecase, brel, padding);
}

Status BreldmaApp::Vote(const VoteParams& vote) {
  if (!IsOpen()) return ZOX_FAIL(ZOX_FAILED, "%s: Attempting to vote from invalid state\n");
  return impl_->handle->Vote(vote);
}

Status BreldmaApp::EnterSleep() {
  if (impl_ == nullptr) return ZOX_FAIL(ZOX_FAILED, "%s: Attempting to enter sleep from invalid state\n");
  if (!IsOpen()) return ZOX_OK;
  if (const Status status = impl_->handle->EnterSleep()) return ZOX_FAIL(status, "%s: Failed to enter sleep state\n");
  return ZOX_OK;
}

Status BreldmaApp::ExitSleep() {
  if (impl_ == nullptr) return ZOX_FAIL(ZOX_FAILED, "%s: Attempting to exit sleep from invalid state\n");
  if (impl_->handle == nullptr || IsOpen()) return ZOX_OK;
  if (const Status status = impl_->handle->ExitSleep()) return ZOX_FAIL(status, "%s: Failed to exit sleep state\n");
  return ZOX_OK;
}

}  // namespace zox::breldma_app
