// Shrinks the luma of a frame on the vision engine, by any factor from 1 to 8.
//
//   Init;  RegisterBuf for every image buffer;  OpenUsecase;  Process ...;  CloseUsecase;  DeRegisterBufs
//
// Buffers come and go only while no use case is open. After a fatal event of the engine, RegisterBuf,
// OpenUsecase, Process and ExitSleep fail for good, while everything that tears down still works.
// One thread at a time. Statuses: 0 success, 1 failure (also without an Init), 2 a null argument.
#pragma once

#include <cstdint>
#include <memory>
#include <utility>

#include "engine/ocra/downscaler_types.h"
#include "zox/image_limits.h"

namespace zod::downscaler_ocra {

using ocra::downscaler_alpha::FmtDesc;
using ocra::downscaler_alpha::InParams;
using ocra::downscaler_alpha::OutParams;
using ocra::downscaler_alpha::ProcOpts;
using ocra::downscaler_alpha::UsecaseParams;

namespace impl {
class Impl;
}

class DownScaler {
 public:
  static bool Supported() { return true; }
  static bool FmtDescSupported(FmtDesc fmts);
  static std::pair<int32_t, ImageLimits> GetImageLimits(FmtDesc fmts);  // {status, limits}

  DownScaler();
  ~DownScaler();

  int32_t Init(const ocra::SessionParams& params);
  int32_t RegisterBuf(const ocra::BufDesc& buf);  // at most 32
  int32_t DeRegisterBufs();
  int32_t OpenUsecase(const UsecaseParams& params);  // closes an open one first
  int32_t CloseUsecase();

  // Returns when the destination is written.
  int32_t Process(const InParams& in, const OutParams& out, const ProcOpts& opts);

  // The use case stays open during sleep, but Process fails.
  int32_t EnterSleep();
  int32_t ExitSleep();

 private:
  std::unique_ptr<impl::Impl> impl_;
};

}  // namespace zod::downscaler_ocra
