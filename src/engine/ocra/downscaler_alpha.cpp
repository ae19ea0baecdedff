/*
 * Checks a downscaling request against the open use case and the image limits before the engine
 * interface sees it. Impl enforces the order of calls: buffers are registered while no use case is
 * open, a use case is opened and closed while the session is stopped, and Process needs both an
 * open use case and a running session. Process measures its images against the parameters that
 * OpenUsecase saved. The Session methods at the end create and destroy the DownScaler objects,
 * which forward to Impl.
 */
#include "engine/ocra/downscaler_alpha.h"

#include <new>

#include "engine/engine_image.h"
#include "engine/ocra/downscaler_kova.h"
#include "zox/os/log.h"
#include "zox/types.h"

namespace zod::ocra::downscaler_alpha {
namespace {

// max_area is 3840 * 2160 = 8294400 pixels, enough for a landscape 3840x2160 or a portrait
// 2160x3840 frame. 3840x3840 has 14745600 and exceeds it, though each side is within its own
// maximum.
constexpr ImageLimits kLimits = {.min_width = 8,
                                 .min_height = 8,
                                 .max_width = 3840,
                                 .max_height = 3840,
                                 .max_area = 3840 * 2160,
                                 .stride_align = 128,
                                 .scanline_align = 32,
                                 .addr_align = 4096};

int32_t CheckUsecaseParams(const UsecaseParams& params) {
  if (!DownScaler::FmtDescSupported(params.fmts)) return ZOX_FAIL(ZOX_FAILED, "%s: Unsupported format descriptor\n");
  return ZOX_OK;
}

constexpr char kWrongFormat[] = "%s: Image format %ld does not match format provided in usecase parameters %d\n";
constexpr char kOutsideLimits[] = "%s: Given image not compatible with image limits\n";

// One side over its maximum is enough for a refusal. The format is compared without conversion to
// linear, so it must be exactly the one the use case was opened with.
int32_t CheckImageSrc(const image_t& image, const UsecaseParams& usecase, const ImageLimits& limits) {
  const image_fmt_desc_t& desc = image.fmt_desc;
  if (desc.fmt != usecase.fmts.src()) return ZOX_FAIL(ZOX_FAILED, kWrongFormat, desc.fmt, usecase.fmts.src());
  if (desc.width > usecase.max_src_width || desc.height > usecase.max_src_height) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Image dimensions %dx%d larger than max provided in usecase parameters %lux%lu\n",
                    desc.width, desc.height, usecase.max_src_width, usecase.max_src_height);
  }
  return limits.ImageCompatible(image) ? ZOX_OK : ZOX_FAIL(ZOX_FAILED, kOutsideLimits);
}

// The counterpart with lower bounds: a use case fixes the largest source and the smallest
// destination. A side equal to its minimum passes.
int32_t CheckImageDst(const image_t& image, const UsecaseParams& usecase, const ImageLimits& limits) {
  const image_fmt_desc_t& desc = image.fmt_desc;
  if (desc.fmt != usecase.fmts.dst()) return ZOX_FAIL(ZOX_FAILED, kWrongFormat, desc.fmt, usecase.fmts.dst());
  if (desc.width < usecase.min_dst_width || desc.height < usecase.min_dst_height) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Image dimensions %dx%d smaller than min provided in usecase parameters %lux%lu\n",
                    desc.width, desc.height, usecase.min_dst_width, usecase.min_dst_height);
  }
  return limits.ImageCompatible(image) ? ZOX_OK : ZOX_FAIL(ZOX_FAILED, kOutsideLimits);
}

// Null images are refused first, and with a status of their own, because the later checks
// dereference both.
int32_t CheckProcParams(const UsecaseParams& usecase, const InParams& in, const OutParams& out) {
  if (in.src == nullptr || out.dst == nullptr) return ZOX_FAIL(ZOX_NULL_ARG, "%s: Received NULL images\n");
  const auto [status, limits] = DownScaler::GetImageLimits(usecase.fmts);
  if (status != ZOX_OK) return ZOX_FAIL(status, "%s: Failed to get image limits\n");
  if (CheckImageSrc(*in.src, usecase, limits)) return ZOX_FAIL(ZOX_FAILED, "%s: Invalid source image\n");
  if (CheckImageDst(*out.dst, usecase, limits)) return ZOX_FAIL(ZOX_FAILED, "%s: Invalid destination image\n");

  const image_fmt_desc_t& src = in.src->fmt_desc;
  const image_fmt_desc_t& dst = out.dst->fmt_desc;
  // Equal sizes pass, but neither side may grow, even when the other shrinks.
  if (dst.width > src.width || dst.height > src.height) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Invalid downscale configuration %dx%d to %dx%d\n", src.width, src.height,
                    dst.width, dst.height);
  }
  const uint32_t factor = DownScaler::GetMaxSupportedScaleFactor(usecase.fmts);
  // Multiplies instead of dividing, so that a fraction above the limit isn't rounded away: with a
  // factor of 8 and a destination 240 wide, a source width of 1920 passes and 1928 fails, although
  // 1928 / 240 is 8 in integers.
  if (src.width > factor * dst.width || src.height > factor * dst.height) {
    return ZOX_FAIL(ZOX_FAILED,
                    "%s: Invalid downscale configuration %dx%d to %dx%d, maximum supported scale factor is %d\n",
                    src.width, src.height, dst.width, dst.height, factor);
  }
  return ZOX_OK;
}

void ProcessCacheFlush(const image_t& src, const image_t& dst, const ProcOpts& opts) {
  if (opts.flush_src) FlushCache(src);
  if (opts.flush_dst) FlushCache(dst);
}

}  // namespace

class impl::Impl {
 public:
  explicit Impl(const ocra::impl::SessionImpl& session) : session_(session) {}

  // The use case has to be closed first, or DeRegisterBufs would refuse. Closing in turn needs a
  // stopped session, which DeleteDownScaler insists on.
  ~Impl() {
    if (!engine_) return;
    if (CloseUsecase()) ZOX_ERROR("%s: Failed to close usecase\n");
    if (DeRegisterBufs()) ZOX_ERROR("%s: Failed to deregister buffers\n");
  }

  int32_t Init() {
    engine_ = CreateOcraIntf(session_);
    return engine_ ? ZOX_OK : ZOX_FAIL(ZOX_FAILED, "%s: Failed to create downscaler interface\n");
  }

  int32_t RegisterBuf(SessionBuf* buf) {
    if (buf == nullptr) return ZOX_FAIL(ZOX_NULL_ARG, "%s: Received NULL session buffer\n");
    if (usecase_open_) return ZOX_FAIL(ZOX_FAILED, "%s: Unable to register buffer while usecase is open\n");
    if (const int32_t status = engine_->RegisterBuf(buf)) {
      return ZOX_FAIL(status, "%s: Failed to register session buffer\n");
    }
    return ZOX_OK;
  }

  int32_t DeRegisterBufs() {
    if (usecase_open_) return ZOX_FAIL(ZOX_FAILED, "%s: Unable to deregister buffers while usecase is open\n");
    engine_->DeRegisterBufs();
    return ZOX_OK;
  }

  // The former use case is closed before the new parameters are checked, so bad parameters leave
  // none open. usecase_ is replaced only on success.
  int32_t OpenUsecase(const UsecaseParams& params) {
    if (session_.running()) return ZOX_FAIL(ZOX_FAILED, "%s: Unable to open usecase during active session\n");
    if (const int32_t status = CloseUsecase()) return ZOX_FAIL(status, "%s: Failed to close active usecase\n");
    if (const int32_t status = CheckUsecaseParams(params)) return ZOX_FAIL(status, "%s: Invalid usecase parameters\n");
    if (const int32_t status = engine_->OpenUsecase(params)) return ZOX_FAIL(status, "%s: Failed to open usecase\n");
    usecase_open_ = true;
    usecase_ = params;
    return ZOX_OK;
  }

  // Tests the session before the flag, so it fails during a running session even when no use case
  // is open.
  int32_t CloseUsecase() {
    if (session_.running()) return ZOX_FAIL(ZOX_FAILED, "%s: Unable to close usecase during active session\n");
    if (!usecase_open_) return ZOX_OK;
    if (const int32_t status = engine_->CloseUsecase()) return ZOX_FAIL(status, "%s: Failed to close usecase\n");
    usecase_open_ = false;
    return ZOX_OK;
  }

  int32_t Process(const InParams& in, const OutParams& out, const ProcOpts& opts) {
    if (!usecase_open_) return ZOX_FAIL(ZOX_FAILED, "%s: Cannot process using a closed usecase\n");
    if (!session_.running()) return ZOX_FAIL(ZOX_FAILED, "%s: Cannot process while the session is stopped\n");
    if (const int32_t status = CheckProcParams(usecase_, in, out)) {
      return ZOX_FAIL(status, "%s: Invalid process parameters\n");
    }
    // Comes after the check, which rules out null images, and before the engine starts to work on
    // the memory.
    ProcessCacheFlush(*in.src, *out.dst, opts);
    if (const int32_t status = engine_->Process(in, out)) {
      return ZOX_FAIL(status, "%s: Failed to process using downscaler\n");
    }
    return ZOX_OK;
  }

 private:
  // Not owned: the session must outlive this object, whose destructor still asks it whether it is
  // running.
  const ocra::impl::SessionImpl& session_;
  std::unique_ptr<OcraImpl> engine_;
  bool usecase_open_ = false;
  UsecaseParams usecase_;
};

// Source and destination may differ in memory layout but must have the same linear form, so NV12
// to NV21 is refused.
bool DownScaler::FmtDescSupported(FmtDesc fmts) {
  return image_fmt_to_linear(fmts.src()) == image_fmt_to_linear(fmts.dst()) && Has8BitLuma(fmts.src());
}

// For unsupported formats the limits are mere defaults, so look at the status first. All supported
// ones share kLimits, for sources and destinations alike.
std::pair<int32_t, ImageLimits> DownScaler::GetImageLimits(FmtDesc fmts) {
  if (!FmtDescSupported(fmts)) return {ZOX_FAILED, ImageLimits()};
  return {ZOX_OK, kLimits};
}

DownScaler::DownScaler(std::unique_ptr<impl::Impl> impl) : impl_(std::move(impl)) {}
DownScaler::~DownScaler() = default;

// The forwarding methods use impl_ without a null test; CreateDownScalerAlpha passes in one that
// is already initialized.
int32_t DownScaler::RegisterBuf(SessionBuf* buf) { return impl_->RegisterBuf(buf); }
int32_t DownScaler::DeRegisterBufs() { return impl_->DeRegisterBufs(); }
int32_t DownScaler::OpenUsecase(const UsecaseParams& params) { return impl_->OpenUsecase(params); }
int32_t DownScaler::CloseUsecase() { return impl_->CloseUsecase(); }
int32_t DownScaler::Process(const InParams& in, const OutParams& out, const ProcOpts& opts) {
  return impl_->Process(in, out, opts);
}

}  // namespace zod::ocra::downscaler_alpha

namespace zod::ocra {

// Impl is initialized before it is wrapped, so a failed Init leaves nothing to adopt and the
// unique_ptr frees it. After Adopt the returned pointer is on loan, until DeleteDownScaler or the
// end of the session.
std::pair<int32_t, downscaler_alpha::DownScaler*> Session::CreateDownScalerAlpha() {
  using downscaler_alpha::impl::Impl;
  if (!impl_) return {ZOX_FAIL(ZOX_FAILED, "%s: Attempting to create downscaler from invalid session\n"), nullptr};
  if (running()) return {ZOX_FAIL(ZOX_FAILED, "%s: Unable to create downscaler while session is active\n"), nullptr};

  std::unique_ptr<Impl> impl(new (std::nothrow) Impl(*impl_));
  if (!impl) return {ZOX_FAIL(ZOX_FAILED, "%s: Failed to create downscaler implementation\n"), nullptr};
  if (const int32_t status = impl->Init()) {
    return {ZOX_FAIL(status, "%s: Failed to initialize downscaler implementation\n"), nullptr};
  }
  auto* downscaler = new (std::nothrow) downscaler_alpha::DownScaler(std::move(impl));
  if (downscaler == nullptr) return {ZOX_FAIL(ZOX_FAILED, "%s: Failed to create downscaler\n"), nullptr};
  impl_->Adopt(downscaler);
  return {ZOX_OK, downscaler};
}

// Refused while the session runs, because Impl's destructor couldn't close an open use case then.
// Without impl_ nothing is destroyed, and that counts as success.
int32_t Session::DeleteDownScaler(downscaler_alpha::DownScaler* downscaler) {
  if (running()) return ZOX_FAIL(ZOX_FAILED, "%s: Unable to delete downscaler while session is active\n");
  if (impl_) impl_->Destroy(downscaler);
  return ZOX_OK;
}

}  // namespace zod::ocra
