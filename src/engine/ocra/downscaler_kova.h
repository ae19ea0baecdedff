// The lowest layer of the downscaler: configures one KOVA scaler and runs it synchronously. The layer
// above has checked states and parameters.
#pragma once

#include <cstdint>
#include <memory>

#include "engine/ocra/downscaler_types.h"
#include "engine/ocra/kova_config.h"
#include "engine/ocra/session_bufs.h"

namespace zod::ocra::downscaler_alpha::impl {

// The configuration of a use case, and the values that its list points to.
class UsecaseConfigMgr {
 public:
  static constexpr auto& kUsecaseConfigs = utils::kScalerConfigNames;

  int32_t Init();
  int32_t SetUsecaseParams(const UsecaseParams& params);
  const kovaConfigList* list() const { return list_.get(); }

 private:
  utils::ConfigList<utils::ScalerKey> list_;
  kovaColorFormat src_format_ = KOVA_COLOR_LUMA;
  kovaColorFormat dst_format_ = KOVA_COLOR_LUMA;
};

// The same for one run.
class ProcConfigMgr {
 public:
  enum class Key { kInterpolation, kCount };
  static constexpr utils::ConfigList<Key>::Names kProcConfigs = {"FCONFIG_INTERPOLATION"};

  int32_t Init();
  void SetProcParams(const InParams& in);
  const kovaConfigList* list() const { return list_.get(); }

 private:
  utils::ConfigList<Key> list_;
  uint8_t bilinear_ = 0;
};

class OcraImpl {
 public:
  explicit OcraImpl(uintptr_t session) : session_(session) {}

  int32_t Init();
  int32_t RegisterBuf(SessionBuf* buf) { return bufs_.PushBack(buf); }
  void DeRegisterBufs() { bufs_.Clear(); }
  int32_t OpenUsecase(const UsecaseParams& params);
  int32_t CloseUsecase();
  int32_t Process(const InParams& in, const OutParams& out);

 private:
  const uintptr_t session_;
  uintptr_t scaler_ = 0;
  UsecaseConfigMgr usecase_config_;
  ProcConfigMgr proc_config_;
  utils::BufQueue bufs_;
};

// Null on failure.
std::unique_ptr<OcraImpl> CreateOcraIntf(const ocra::impl::SessionImpl& session);

}  // namespace zod::ocra::downscaler_alpha::impl
