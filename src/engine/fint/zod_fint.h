// The FINT module of the driver: draws up to four frames between a previous and a next one from the
// algorithm's records, one zod_algo_mv_interp_out_t for each.
//
//   Init, Acquire;  for each frame pair SetCtrls, Process, Wait;  Release
//
// The states are those of engine/jorv/adapter.h. Statuses: 0 success, 1 failure, 2 a null argument.
#pragma once

#include <cstdint>
#include <utility>

#include "engine/fint/fint_hw.h"
#include "zod_algo_desc.h"
#include "zod_mc_config.h"

namespace zod::fint {

using hw::fint::kMaxInterps;

struct Ctrls {
  int32_t num_candidates = 9;       // 1, 5 or 9
  int32_t prefetch_fifo_depth = 0;  // a multiple of 32, at most 256
};

struct InterpInParams {
  const McConfig* mc_config = nullptr;
  const image_t* prev = nullptr;
  const image_t* next = nullptr;
  const zod_algo_mv_interp_out_t* mv_interp[kMaxInterps] = {};
  uint32_t num_interps = 0;
  bool stats_en = false;
  int32_t bb_scale = 0;  // frame pixels per unit of the records' black-border boxes; 0 counts as 1
};

struct InterpOutParams {
  image_t* output[kMaxInterps] = {};
  zod_buf_desc_t stats = {};  // only with stats_en
};

struct GradInParams {
  const McConfig* mc_config = nullptr;
  const image_t* prev = nullptr;
  const image_t* next = nullptr;
  bool stats_en = false;
};

// The gradient images have a quarter of the frames' width and height.
struct GradOutParams {
  zod_algo_img_t* grad_bw = nullptr;
  zod_algo_img_t* grad_fw = nullptr;
  zod_buf_desc_t stats = {};
};

class ZodFint {
 public:
  using Fint = hw::fint::Fint;

  static bool Supported() { return Fint::Supported(); }
  static uint32_t GetFeatures() { return Fint::GetFeatures(); }
  static bool FmtSupported(image_fmt_t fmt) { return Fint::FmtSupported(fmt); }
  static bool BlkSizeSupported(int32_t blk_size) { return Fint::BlkSizeSupported(blk_size); }
  // {status, limits}
  static std::pair<int32_t, ImageLimits> GetImageLimits(image_fmt_t fmt, int32_t blk_size) {
    return Fint::GetImageLimits(fmt, blk_size);
  }
  static zod_buf_prop_t GetConfigBufProp();
  static zod_buf_prop_t GetStatsBufProp();

  int32_t Init();
  int32_t RegisterBuf(const zod_buf_desc_t& buf);
  int32_t DeRegisterBufs() { return fint_.DeRegisterBufs(); }
  int32_t Acquire(const zod_buf_desc_t& config_buf);
  void Release() { fint_.Release(); }

  // The controls hold for all later runs; refused ones change nothing.
  int32_t SetCtrls(const Ctrls& ctrls);

  // The block size is the frame's width over the width of the vector fields.
  int32_t Process(hw::ProcMode mode, const InterpInParams& in, const InterpOutParams& out,
                  const hw::fint::ProcOpts& opts);
  int32_t Process(hw::ProcMode mode, const GradInParams& in, const GradOutParams& out, const hw::fint::ProcOpts& opts);
  int32_t Wait(Status* status) { return fint_.Wait(status); }

  int32_t Vote(const hw::VoteParams& vote) { return fint_.Vote(vote); }
  int32_t EnterSleep() { return fint_.EnterSleep(); }
  int32_t ExitSleep() { return fint_.ExitSleep(); }

 private:
  Fint fint_;
  bool initialized_ = false;
  Ctrls ctrls_;
};

}  // namespace zod::fint
