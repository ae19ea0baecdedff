/*
 * Pairs one OCRA session with one downscaler and keeps their states in step. DownScaler forwards
 * its calls to impl::Impl, which it keeps only after a successful Init. A buffer is first made a
 * session buffer and then registered with the engine. The use case is opened before the session
 * starts and closed after it stops, because the inner downscaler refuses both while the session
 * runs.
 */
#include "engine/ocra/downscaler.h"

#include <new>

#include "engine/ocra/downscaler_alpha.h"
#include "engine/ocra/session_bufs.h"
#include "engine/ocra/session_watch.h"
#include "zox/os/log.h"
#include "zox/types.h"

namespace zod::downscaler_ocra {

using AlphaDownScaler = ocra::downscaler_alpha::DownScaler;

// A session of its own with one downscaler on it. The session runs while a use case is open and awake.
class impl::Impl {
 public:
  // A null engine_ means that Init didn't succeed, so there is nothing to undo. Otherwise the
  // order matters: DeRegisterBufs refuses while a use case is open. A failed step is only logged,
  // and the later ones are still tried.
  ~Impl() {
    if (engine_ == nullptr) return;
    if (CloseUsecase()) ZOX_ERROR("%s: Failed to close usecase\n");
    if (DeRegisterBufs()) ZOX_ERROR("%s: Failed to deregister buffers\n");
    if (session_.DeleteDownScaler(engine_)) ZOX_ERROR("%s: Failed to delete downscaler\n");
  }

  int32_t Init(const ocra::SessionParams& params) {
    if (const int32_t status = session_.Init(params, ocra::SessionWatch::SessionCb, &watch_)) {
      return ZOX_FAIL(status, "%s: Failed to initialize OCRA session\n");
    }
    const auto [status, engine] = session_.CreateDownScalerAlpha();
    if (status != ZOX_OK) return ZOX_FAIL(status, "%s: Failed to create OCRA downscaler\n");
    engine_ = engine;
    return ZOX_OK;
  }

  int32_t RegisterBuf(const ocra::BufDesc& buf) {
    if (usecase_open_) return ZOX_FAIL(ZOX_FAILED, "%s: Cannot register buffer while usecase is active\n");
    if (watch_.CheckSessionState()) return ZOX_FAIL(ZOX_FAILED, "%s: Invalid session state\n");
    if (const int32_t status = bufs_.CreateBuf(buf)) return ZOX_FAIL(status, "%s: Failed to create session buffer\n");
    if (const int32_t status = engine_->RegisterBuf(bufs_.queue().Back())) {
      return ZOX_FAIL(status, "%s: Failed to register downscaler session buffer\n");
    }
    return ZOX_OK;
  }

  int32_t DeRegisterBufs() {
    if (usecase_open_) return ZOX_FAIL(ZOX_FAILED, "%s: Cannot deregister buffers while usecase is active\n");
    // The engine was given pointers to the session buffers, so it has to let go of them before
    // DeleteBufs removes them.
    if (const int32_t status = engine_->DeRegisterBufs()) {
      return ZOX_FAIL(status, "%s: Failed to deregister downscaler session buffers\n");
    }
    if (const int32_t status = bufs_.DeleteBufs()) return ZOX_FAIL(status, "%s: Failed to delete session buffers\n");
    return ZOX_OK;
  }

  // When a step after the closing fails, no use case is left open, not even the former one.
  int32_t OpenUsecase(const UsecaseParams& params) {
    if (watch_.CheckSessionState()) return ZOX_FAIL(ZOX_FAILED, "%s: Invalid session state\n");
    if (const int32_t status = CloseUsecase()) return ZOX_FAIL(status, "%s: Failed to close usecase\n");
    if (const int32_t status = engine_->OpenUsecase(params)) {
      return ZOX_FAIL(status, "%s: Failed to open downscaler usecase\n");
    }
    if (const int32_t status = session_.Start()) {
      engine_->CloseUsecase();  // or it would never let go of the caller's buffers
      return ZOX_FAIL(status, "%s: Failed to start session\n");
    }
    usecase_open_ = true;
    return ZOX_OK;
  }

  // Stops the session first, since the engine's own CloseUsecase fails while it runs.
  // usecase_open_ falls only when both steps have succeeded; until then, buffers can be neither
  // added nor removed.
  int32_t CloseUsecase() {
    if (!usecase_open_) return ZOX_OK;
    if (const int32_t status = session_.Stop()) return ZOX_FAIL(status, "%s: Failed to stop session\n");
    if (const int32_t status = engine_->CloseUsecase()) {
      return ZOX_FAIL(status, "%s: Failed to close downscaler usecase\n");
    }
    usecase_open_ = false;
    return ZOX_OK;
  }

  int32_t Process(const InParams& in, const OutParams& out, const ProcOpts& opts) {
    if (!usecase_open_) return ZOX_FAIL(ZOX_FAILED, "%s: Cannot process using a closed usecase\n");
    if (watch_.CheckSessionState()) return ZOX_FAIL(ZOX_FAILED, "%s: Invalid session state\n");
    return engine_->Process(in, out, opts);
  }

  // Leaves usecase_open_ set, so Process still passes its first test here and is refused further
  // down, by the engine's test for a running session.
  int32_t EnterSleep() {
    if (const int32_t status = session_.Stop()) return ZOX_FAIL(status, "%s: Failed to stop session\n");
    return ZOX_OK;
  }

  int32_t ExitSleep() {
    // Without an open use case there is nothing to restart, and this succeeds before the session
    // state is looked at.
    if (!usecase_open_) return ZOX_OK;
    if (watch_.CheckSessionState()) return ZOX_FAIL(ZOX_FAILED, "%s: Invalid session state\n");
    if (const int32_t status = session_.Start()) return ZOX_FAIL(status, "%s: Failed to start session\n");
    return ZOX_OK;
  }

 private:
  // Declared before session_, which is given its address in Init, so that it is destroyed after
  // the session. bufs_ refers to session_ and follows it for the same reason.
  ocra::SessionWatch watch_;
  ocra::Session session_;
  ocra::utils::BufMgr bufs_{session_};
  // Not deleted directly: the session adopts it on creation, and the destructor gives it back
  // through DeleteDownScaler. Null until Init succeeds.
  AlphaDownScaler* engine_ = nullptr;
  bool usecase_open_ = false;
};

bool DownScaler::FmtDescSupported(FmtDesc fmts) { return AlphaDownScaler::FmtDescSupported(fmts); }

std::pair<int32_t, ImageLimits> DownScaler::GetImageLimits(FmtDesc fmts) {
  return AlphaDownScaler::GetImageLimits(fmts);
}

DownScaler::DownScaler() = default;
DownScaler::~DownScaler() = default;

// A failure drops impl_, so the methods below return ZOX_FAILED as they do before any Init. The
// caller gets ZOX_FAILED whatever the inner status was.
int32_t DownScaler::Init(const ocra::SessionParams& params) {
  impl_.reset(new (std::nothrow) impl::Impl);
  if (!impl_) return ZOX_FAIL(ZOX_FAILED, "%s: Failed to create downscaler ocra implementation\n");
  if (impl_->Init(params)) {
    impl_.reset();
    return ZOX_FAIL(ZOX_FAILED, "%s: Failed to initialize downscaler ocra implementation\n");
  }
  return ZOX_OK;
}

int32_t DownScaler::RegisterBuf(const ocra::BufDesc& buf) { return impl_ ? impl_->RegisterBuf(buf) : ZOX_FAILED; }
int32_t DownScaler::DeRegisterBufs() { return impl_ ? impl_->DeRegisterBufs() : ZOX_FAILED; }
int32_t DownScaler::OpenUsecase(const UsecaseParams& params) { return impl_ ? impl_->OpenUsecase(params) : ZOX_FAILED; }
int32_t DownScaler::CloseUsecase() { return impl_ ? impl_->CloseUsecase() : ZOX_FAILED; }
int32_t DownScaler::Process(const InParams& in, const OutParams& out, const ProcOpts& opts) {
  return impl_ ? impl_->Process(in, out, opts) : ZOX_FAILED;
}
int32_t DownScaler::EnterSleep() { return impl_ ? impl_->EnterSleep() : ZOX_FAILED; }
int32_t DownScaler::ExitSleep() { return impl_ ? impl_->ExitSleep() : ZOX_FAILED; }

}  // namespace zod::downscaler_ocra
