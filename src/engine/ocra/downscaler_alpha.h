// The middle layer of the downscaler: a downscaler on somebody else's session, made by
// Session::CreateDownScalerAlpha. It holds use cases and runs against the engine's limits and the
// session's state: a use case opens and closes while the session is stopped, and processes while it runs.
#pragma once

#include <cstdint>
#include <memory>
#include <utility>

#include "engine/ocra/downscaler_types.h"
#include "engine/ocra/session.h"
#include "zox/image_limits.h"

namespace zod::ocra::downscaler_alpha {

namespace impl {
class Impl;
}

class DownScaler final : public ocra::impl::SessionChild {
 public:
  static bool Supported() { return true; }
  static bool FmtDescSupported(FmtDesc fmts);
  static std::pair<int32_t, ImageLimits> GetImageLimits(FmtDesc fmts);  // {status, limits}
  static uint32_t GetMaxSupportedScaleFactor(FmtDesc /*fmts*/) { return kKovaMaxScaleFactor; }

  // The buffers stay the caller's. They come and go only while no use case is open.
  int32_t RegisterBuf(SessionBuf* buf);
  int32_t DeRegisterBufs();
  int32_t OpenUsecase(const UsecaseParams& params);
  int32_t CloseUsecase();
  int32_t Process(const InParams& in, const OutParams& out, const ProcOpts& opts);

 private:
  friend class ocra::Session;
  explicit DownScaler(std::unique_ptr<impl::Impl> impl);
  ~DownScaler() override;

  std::unique_ptr<impl::Impl> impl_;
};

}  // namespace zod::ocra::downscaler_alpha
