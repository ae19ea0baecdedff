// Finds the motion between a previous and a next frame on the vision engine and writes it as motion
// metadata: one vector per 8x8 pixels and, if asked, a low-resolution field with one per 16x16.
//
//   Init;  AllocScratch;  RegisterBuf for every image and metadata buffer;
//   OpenUsecase;  Process ...;  CloseUsecase;  DeRegisterBufs;  FreeScratch
//
// Buffers and scratch come and go only while no use case is open. After a fatal event of the engine,
// AllocScratch, RegisterBuf, OpenUsecase, Process and ExitSleep fail for good, while everything that
// tears down still works. One thread at a time. Statuses: 0 success, 1 failure (also without an Init).
#pragma once

#include <cstdint>
#include <memory>
#include <utility>

#include "engine/ocra/session_types.h"
#include "zod_mbi.h"
#include "zox/image.h"
#include "zox/image_limits.h"

namespace zod::optical_flow_ocra {

enum class Direction : uint32_t {
  kForward = 0,   // for each block of the previous frame, its match in the next
  kBackward = 1,  // the reverse
  kBoth = 2,
};

struct UsecaseParams {
  Direction direction = Direction::kForward;
  image_fmt_desc_t fmt_desc = {};  // every frame has exactly this layout
  bool low_res_en = false;
  zod_mbi_desc_t mv_desc = {};          // format 3 or 5; the frame's size in 8x8 blocks
  zod_mbi_desc_t mv_low_res_desc = {};  // the same format; half that size, rounded up
  uint32_t actual_fps = ocra::kDefaultFps;
  uint32_t operational_fps = ocra::kDefaultFps;
};

struct InParams {
  bool reuse_prev = false;  // `prev` was `next` of the run before, whose downscale can serve again
  const image_t* prev = nullptr;
  const image_t* next = nullptr;
};

// Outputs that the use case does not produce are ignored.
struct OutParams {
  zod_mbi_t* mv_fw = nullptr;
  zod_mbi_t* mv_bw = nullptr;
  zod_mbi_t* mv_fw_low_res = nullptr;
  zod_mbi_t* mv_bw_low_res = nullptr;
};

// Over which buffers the data cache is flushed before the run.
struct ProcOpts {
  bool flush_images = false;
  bool flush_mvs = false;
};

namespace impl {
class Impl;
}

class OpticalFlow {
 public:
  static bool Supported() { return true; }
  static bool FmtSupported(image_fmt_t fmt);
  // {status, limits}, the same with and without low resolution.
  static std::pair<int32_t, ImageLimits> GetImageLimits(image_fmt_t fmt, bool low_res_en);
  static zod_mbi_format_t GetDefaultMvMbiFmt() { return ZOD_MBI_DRUSK3_ALIGNED; }

  OpticalFlow();
  ~OpticalFlow();

  int32_t Init(const ocra::SessionParams& params);
  // Room for the downscaled frames of `params`; it serves every use case that is no larger.
  int32_t AllocScratch(const UsecaseParams& params);
  int32_t FreeScratch();
  int32_t RegisterBuf(const ocra::BufDesc& buf);  // at most 32
  int32_t DeRegisterBufs();
  int32_t OpenUsecase(const UsecaseParams& params);  // closes an open one first
  int32_t CloseUsecase();

  // Returns when the engine is done with all buffers, also after a failure.
  int32_t Process(const InParams& in, const OutParams& out, const ProcOpts& opts);

  // The use case stays open during sleep, but Process fails.
  int32_t EnterSleep();
  int32_t ExitSleep();

 private:
  std::unique_ptr<impl::Impl> impl_;
};

}  // namespace zod::optical_flow_ocra
