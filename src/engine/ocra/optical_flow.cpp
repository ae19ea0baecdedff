/*
 * Drives optical flow over two sessions, a main and a low-res one, that start and stop together.
 * OpticalFlow only forwards to Impl, which guards the order of calls with two flags,
 * scratch_allocated_ and usecase_open_, and asks the shared watch_ about the sessions before it
 * starts new work. Opening a use case stores its parameters, and each Process call is checked
 * against that copy before caches are flushed and the engine runs. The table kOutputs describes
 * the four motion vector outputs, so that the checks and the flush agree on which of them count.
 */
#include "engine/ocra/optical_flow.h"

#include <new>

#include "engine/engine_image.h"
#include "engine/ocra/optical_flow_kova.h"
#include "engine/ocra/session_bufs.h"
#include "engine/ocra/session_watch.h"
#include "zox/os/log.h"
#include "zox/types.h"

namespace zod::optical_flow_ocra {
namespace {

constexpr uint32_t kWholeFrameScanlineAlign = 8;

// One row for each output: the OutParams member that holds it, its direction and resolution, and
// its name for the log.
constexpr struct Output {
  zod_mbi_t* OutParams::*mbi;
  bool forward;
  bool low_res;
  const char* name;

  // An output is left out only if the use case asks for the opposite direction alone, or if it is
  // low-res and low_res_en is off. With kBoth neither direction is excluded, so with low_res_en
  // off mv_fw and mv_bw are produced, and with it on all four are. With kForward the row of mv_bw
  // finds its opposite, kForward, and drops out.
  bool IsProduced(const UsecaseParams& usecase) const {
    const Direction other_way = forward ? Direction::kBackward : Direction::kForward;
    return usecase.direction != other_way && (usecase.low_res_en || !low_res);
  }
} kOutputs[] = {
    {&OutParams::mv_fw, true, false, "forward"},
    {&OutParams::mv_bw, false, false, "backward"},
    {&OutParams::mv_fw_low_res, true, true, "forward low-res"},
    {&OutParams::mv_bw_low_res, false, true, "backward low-res"},
};

int32_t CheckUsecaseParams(const UsecaseParams& params) {
  const auto [status, limits] = OpticalFlow::GetImageLimits(params.fmt_desc.fmt, params.low_res_en);
  if (status != ZOX_OK) return ZOX_FAIL(status, "%s: Failed to get image limits for given format\n");
  if (!limits.ImageFmtDescCompatible(params.fmt_desc)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Provided image format descriptor incompatible with the limits\n");
  }
  return ZOX_OK;
}

// Demands an exact match, padding included: a 640x480 image with a stride of 704 does not fit a
// layout with a stride of 640, though the picture size is the same. The loop stops at the first
// difference.
bool HasLayout(const image_t& image, const image_fmt_desc_t& layout) {
  const image_fmt_desc_t& desc = image.fmt_desc;
  bool same = desc.fmt == layout.fmt && desc.width == layout.width && desc.height == layout.height;
  for (uint32_t i = 0; same && i < desc.num_planes; ++i) {
    same = desc.planes[i].stride == layout.planes[i].stride && desc.planes[i].scanlines == layout.planes[i].scanlines;
  }
  return same;
}

int32_t CheckProcImageParams(const UsecaseParams& usecase, const InParams& in) {
  if (!HasLayout(*in.prev, usecase.fmt_desc)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Mismatch in previous frame format descriptor with usecase format descriptor\n");
  }
  if (!HasLayout(*in.next, usecase.fmt_desc)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Mismatch in next frame format descriptor with usecase format descriptor\n");
  }
  return ZOX_OK;
}

int32_t CheckProcMvParams(const UsecaseParams& usecase, const OutParams& out) {
  for (const Output& output : kOutputs) {
    const zod_mbi_desc_t& expected = output.low_res ? usecase.mv_low_res_desc : usecase.mv_desc;
    // IsProduced has to come first. An output that is not produced may be null, and the right-hand
    // side dereferences it.
    if (output.IsProduced(usecase) && (out.*output.mbi)->desc != expected) {
      return ZOX_FAIL(ZOX_FAILED, "%s: Mismatch in %s MV descriptor with usecase descriptor\n", output.name);
    }
  }
  return ZOX_OK;
}

int32_t CheckProcParams(const UsecaseParams& usecase, const InParams& in, const OutParams& out) {
  bool complete = in.prev != nullptr && in.next != nullptr;
  // Collects missing pointers before anything is dereferenced; the two checks below and
  // FlushCaches rely on it. A null output counts as missing only if the use case produces it.
  for (const Output& output : kOutputs) complete &= !output.IsProduced(usecase) || out.*output.mbi != nullptr;
  if (!complete) return ZOX_FAIL(ZOX_FAILED, "%s: Received Null parameters\n");
  if (CheckProcImageParams(usecase, in)) return ZOX_FAIL(ZOX_FAILED, "%s: Invalid image parameters\n");
  if (CheckProcMvParams(usecase, out)) return ZOX_FAIL(ZOX_FAILED, "%s: Invalid motion vector parameters\n");
  return ZOX_OK;
}

// Must run after CheckProcParams has passed, since it follows the image and output pointers
// without testing them.
void FlushCaches(const UsecaseParams& usecase, const InParams& in, const OutParams& out, const ProcOpts& opts) {
  if (opts.flush_images) {
    FlushCache(*in.prev);
    FlushCache(*in.next);
  }
  for (const Output& output : kOutputs) {
    if (!opts.flush_mvs || !output.IsProduced(usecase)) continue;
    const zod_buf_desc_t& buf = (out.*output.mbi)->buf;
    FlushCache(buf.address, buf.size);
  }
}

}  // namespace

// Two sessions, which run while a use case is open and awake, whether or not it asks for low resolution.
// Every buffer of the caller is registered with both.
class impl::Impl {
 public:
  // Init creates engine_ last, so a null engine_ means that setup never finished and there is
  // nothing to undo. The use case is closed first because DeRegisterBufs and FreeScratch refuse to
  // work while it is open. A destructor cannot return a status, so failures are only logged.
  ~Impl() {
    if (!engine_) return;
    if (CloseUsecase()) ZOX_ERROR("%s: Failed to close usecase\n");
    if (DeRegisterBufs()) ZOX_ERROR("%s: Failed to deregister buffers\n");
    if (FreeScratch()) ZOX_ERROR("%s: Failed to free internal scratch\n");
  }

  int32_t Init(const ocra::SessionParams& params) {
    // Both sessions report to the same watch_, so a single CheckSessionState call covers the two.
    if (const int32_t status = main_.Init(params, ocra::SessionWatch::SessionCb, &watch_)) {
      return ZOX_FAIL(status, "%s: Failed to initialize OCRA session\n");
    }
    if (const int32_t status = low_res_.Init(params, ocra::SessionWatch::SessionCb, &watch_)) {
      return ZOX_FAIL(status, "%s: Failed to initialize low-res OCRA session\n");
    }
    engine_ = CreateOcraIntf(main_, low_res_);
    return engine_ ? ZOX_OK : ZOX_FAIL(ZOX_FAILED, "%s: Failed to create OCRA interface\n");
  }

  int32_t AllocScratch(const UsecaseParams& params) {
    if (usecase_open_) return ZOX_FAIL(ZOX_FAILED, "%s: Cannot allocate scratch while usecase is active\n");
    if (watch_.CheckSessionState()) return ZOX_FAIL(ZOX_FAILED, "%s: Invalid session state\n");
    // Scratch from an earlier call is released first, so calling again with other parameters
    // replaces it. If the new allocation then fails, scratch_allocated_ stays false and
    // OpenUsecase refuses.
    if (const int32_t status = FreeScratch()) return ZOX_FAIL(status, "%s: Failed to free scratch\n");
    if (const int32_t status = engine_->AllocScratch(params))
      return ZOX_FAIL(status, "%s: Failed to allocate scratch\n");
    scratch_allocated_ = true;
    return ZOX_OK;
  }

  int32_t FreeScratch() {
    if (usecase_open_) return ZOX_FAIL(ZOX_FAILED, "%s: Cannot free scratch while usecase is active\n");
    // Freeing twice, or without an allocation, succeeds and does nothing.
    if (!scratch_allocated_) return ZOX_OK;
    if (const int32_t status = engine_->FreeScratch()) return ZOX_FAIL(status, "%s: Failed to free scratch\n");
    scratch_allocated_ = false;
    return ZOX_OK;
  }

  // The same buffer is created once in each session, because Process hands the engine both sets of
  // buffers.
  int32_t RegisterBuf(const ocra::BufDesc& buf) {
    if (usecase_open_) return ZOX_FAIL(ZOX_FAILED, "%s: Cannot register buffer while usecase is active\n");
    if (watch_.CheckSessionState()) return ZOX_FAIL(ZOX_FAILED, "%s: Invalid session state\n");
    if (const int32_t status = main_bufs_.CreateBuf(buf))
      return ZOX_FAIL(status, "%s: Failed to create session buffer\n");
    if (const int32_t status = low_res_bufs_.CreateBuf(buf)) {
      return ZOX_FAIL(status, "%s: Failed to create low-res session buffer\n");
    }
    return ZOX_OK;
  }

  int32_t DeRegisterBufs() {
    if (usecase_open_) return ZOX_FAIL(ZOX_FAILED, "%s: Cannot deregister buffers while usecase is active\n");
    if (const int32_t status = main_bufs_.DeleteBufs())
      return ZOX_FAIL(status, "%s: Failed to delete session buffers\n");
    if (const int32_t status = low_res_bufs_.DeleteBufs()) {
      return ZOX_FAIL(status, "%s: Failed to delete low-res session buffers\n");
    }
    return ZOX_OK;
  }

  int32_t OpenUsecase(const UsecaseParams& params) {
    if (!scratch_allocated_) {
      return ZOX_FAIL(ZOX_FAILED, "%s: Internal scratch must be allocated before opening a usecase\n");
    }
    if (watch_.CheckSessionState()) return ZOX_FAIL(ZOX_FAILED, "%s: Invalid session state\n");
    // The new parameters are checked before the open use case is closed, so a rejected request
    // leaves the old one running.
    if (const int32_t status = CheckUsecaseParams(params)) return ZOX_FAIL(status, "%s: Invalid usecase parameters\n");
    if (const int32_t status = CloseUsecase()) return ZOX_FAIL(status, "%s: Failed to close usecase\n");
    if (const int32_t status = engine_->OpenUsecaseMain(params)) {
      return ZOX_FAIL(status, "%s: Failed to open underlying usecase\n");
    }
    // The sessions start only once the engine has its use case; if they cannot, that use case is
    // closed again. The message passed along is for the case where undoing the start fails too.
    if (const int32_t status = StartSessions(__func__, "%s: Failed to stop the main session\n")) {
      engine_->CloseUsecaseMain();
      return status;
    }
    // Set last, when both sessions run. Process checks every call against this copy of the
    // parameters.
    usecase_open_ = true;
    usecase_ = params;
    return ZOX_OK;
  }

  int32_t CloseUsecase() {
    if (!usecase_open_) return ZOX_OK;
    // If either stop fails, the use case still counts as open, so buffers and scratch cannot be
    // taken away from a session that may be running. Closing when nothing is open succeeds.
    if (const int32_t status = main_.Stop()) return ZOX_FAIL(status, "%s: Failed to stop session\n");
    if (const int32_t status = low_res_.Stop()) return ZOX_FAIL(status, "%s: Failed to stop low-res session\n");
    engine_->CloseUsecaseMain();
    usecase_open_ = false;
    usecase_ = {};
    return ZOX_OK;
  }

  int32_t Process(const InParams& in, const OutParams& out, const ProcOpts& opts) {
    if (!usecase_open_) return ZOX_FAIL(ZOX_FAILED, "%s: Cannot process using a closed usecase\n");
    if (watch_.CheckSessionState()) return ZOX_FAIL(ZOX_FAILED, "%s: Invalid session state\n");
    if (const int32_t status = CheckProcParams(usecase_, in, out)) {
      engine_->ForgetPrevious();  // the caller may go on to the next pair, whose previous frame was never seen
      return status;
    }
    FlushCaches(usecase_, in, out, opts);
    return engine_->Process(usecase_, in, out, main_bufs_, low_res_bufs_);
  }

  // usecase_open_ and usecase_ are left alone, which lets ExitSleep resume without a new
  // OpenUsecase. If the low-res session does not stop, the main one is started again so that the
  // two stay in step, and the caller gets the status of the failed stop.
  int32_t EnterSleep() {
    if (const int32_t status = main_.Stop()) return ZOX_FAIL(status, "%s: Failed to stop session\n");
    const int32_t status = low_res_.Stop();
    if (status != ZOX_OK) {
      ZOX_ERROR("%s: Failed to stop low-res session\n");
      if (main_.Start()) ZOX_ERROR("%s: Failed to restart the main session\n");
    }
    return status;
  }

  int32_t ExitSleep() {
    // Without a use case there is nothing to resume, so this succeeds before the session state is
    // even looked at.
    if (!usecase_open_) return ZOX_OK;
    if (watch_.CheckSessionState()) return ZOX_FAIL(ZOX_FAILED, "%s: Invalid session state\n");
    return StartSessions(__func__, "%s: Failed to stop main session\n");
  }

 private:
  // Both or neither.
  int32_t StartSessions(const char* caller, const char* undo_failed_message) {
    // The messages are logged with the caller's name, so the log shows whether opening or waking
    // failed. When the low-res start fails, its status is returned, whether or not the main
    // session could be stopped again.
    if (const int32_t status = main_.Start()) {
      ZOX_LOG(ZOX_LOG_ERROR, "%s: Failed to start session\n", caller);
      return status;
    }
    const int32_t status = low_res_.Start();
    if (status != ZOX_OK) {
      ZOX_LOG(ZOX_LOG_ERROR, "%s: Failed to start low-res session\n", caller);
      if (main_.Stop()) ZOX_LOG(ZOX_LOG_ERROR, undo_failed_message, caller);
    }
    return status;
  }

  // Members are destroyed in reverse order, and this order depends on it: the engine goes first,
  // then the buffer managers, then the sessions they were built on, and last watch_, whose address
  // both sessions were given for their callback.
  ocra::SessionWatch watch_;
  ocra::Session main_;
  ocra::Session low_res_;
  ocra::utils::BufMgr main_bufs_{main_};
  ocra::utils::BufMgr low_res_bufs_{low_res_};
  std::unique_ptr<OcraImpl> engine_;
  bool scratch_allocated_ = false;
  bool usecase_open_ = false;
  UsecaseParams usecase_;
};

bool OpticalFlow::FmtSupported(image_fmt_t fmt) { return Has8BitLuma(fmt); }

std::pair<int32_t, ImageLimits> OpticalFlow::GetImageLimits(image_fmt_t fmt, bool /*low_res_en*/) {
  if (!FmtSupported(fmt)) return {ZOX_FAILED, ImageLimits()};
  ImageLimits limits = impl::kFlowLimits;
  // Whole NV12 and NV21 frames replace the scanline alignment of kFlowLimits with 8; other
  // supported formats keep the limits as they are.
  if (fmt == IMAGE_FMT_NV12 || fmt == IMAGE_FMT_NV21) limits.scanline_align = kWholeFrameScanlineAlign;
  return {ZOX_OK, limits};
}

// Defined here, where Impl is complete, because the unique_ptr needs the full type to delete it.
OpticalFlow::OpticalFlow() = default;
OpticalFlow::~OpticalFlow() = default;

int32_t OpticalFlow::Init(const ocra::SessionParams& params) {
  impl_.reset(new (std::nothrow) impl::Impl);
  if (!impl_) return ZOX_FAIL(ZOX_FAILED, "%s: Failed to create optical flow ocra implementation\n");
  if (impl_->Init(params)) {
    // Dropping the failed Impl makes later calls return ZOX_FAILED instead of reaching an engine_
    // that is null.
    impl_.reset();
    return ZOX_FAIL(ZOX_FAILED, "%s: Failed to initialize optical flow ocra implementation\n");
  }
  return ZOX_OK;
}

// This and the forwarders below return ZOX_FAILED while impl_ is null, that is, before Init or
// after it failed.
int32_t OpticalFlow::AllocScratch(const UsecaseParams& params) {
  return impl_ ? impl_->AllocScratch(params) : ZOX_FAILED;
}
int32_t OpticalFlow::FreeScratch() { return impl_ ? impl_->FreeScratch() : ZOX_FAILED; }
int32_t OpticalFlow::RegisterBuf(const ocra::BufDesc& buf) { return impl_ ? impl_->RegisterBuf(buf) : ZOX_FAILED; }
int32_t OpticalFlow::DeRegisterBufs() { return impl_ ? impl_->DeRegisterBufs() : ZOX_FAILED; }
int32_t OpticalFlow::OpenUsecase(const UsecaseParams& params) {
  return impl_ ? impl_->OpenUsecase(params) : ZOX_FAILED;
}
int32_t OpticalFlow::CloseUsecase() { return impl_ ? impl_->CloseUsecase() : ZOX_FAILED; }
int32_t OpticalFlow::Process(const InParams& in, const OutParams& out, const ProcOpts& opts) {
  return impl_ ? impl_->Process(in, out, opts) : ZOX_FAILED;
}
int32_t OpticalFlow::EnterSleep() { return impl_ ? impl_->EnterSleep() : ZOX_FAILED; }
int32_t OpticalFlow::ExitSleep() { return impl_ ? impl_->ExitSleep() : ZOX_FAILED; }

}  // namespace zod::optical_flow_ocra
