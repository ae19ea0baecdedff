// Describes a frame pair to the MVR engine and runs its two passes. The engine takes the forward field first.
#include <algorithm>
#include <cmath>

#include "algo/mv_post_proc/pair.h"
#include "algo/refine/mvr_params.h"
#include "zox/memory/align.h"

namespace zod::algo::mv_post_proc::impl {
namespace {

namespace engine = zod::hw::mvr;
namespace params = zod::mvr::utils;

// Truncates. A tuned value can be any float.
uint32_t WholePixels(float length) {
  constexpr float kLimit = 1 << 30;
  return std::isnan(length) ? 0 : static_cast<int32_t>(std::clamp(length, -kLimit, kLimit));
}

engine::MvrConfig EngineConfig(const McConfig& config, const FrameBufDim& dim) {
  return {.width = dim.width,
          .height = dim.height,
          .mv_comp_byte_width = sizeof(mv_t_::x),
          .xchk32_l1_norm_scale = config.xchk32.L1_NORM_SCALE,
          .xchk32_thr_offset = config.xchk32.THR_OFFSET,
          .xchk8_l1_norm_scale = config.xchk8.L1_NORM_SCALE,
          .xchk8_thr_offset = config.xchk8.THR_OFFSET,
          .ref32_unrel_fixed_cost = config.ref32.UNREL_FIXED_COST,
          .ref32_border_fixed_cost = config.ref32.BORDER_FIXED_COST,
          .ref32_mv_mag_cost_scale = config.ref32.MV_MAG_COST_SCALE,
          .ref32_mv_bias_cost_scale = config.ref32.MV_BIAS_COST_SCALE,
          .ref8_unrel_fixed_cost = config.ref8.UNREL_FIXED_COST,
          .ref8_border_fixed_cost = config.ref8.BORDER_FIXED_COST,
          .ref8_mv_mag_cost_scale = config.ref8.MV_MAG_COST_SCALE,
          .ref8_mv_bias_cost_scale = config.ref8.MV_BIAS_COST_SCALE,
          .engine_switches = {1, 0},
          .engine_settings = {2, 4},
          .engine_limits = {511, 511},
          .reliable_check_threshold = config.smart.SMART_FB_RELIABLE_CHECK_THRESHOLD,
          .reliable_check_shift_amount = config.smart.SMART_FB_RELIABLE_CHECK_SHIFT_AMOUNT,
          .start_interp_mv_mag = WholePixels(config.smart.SMART_FB_START_INTERP_MV_MAG)};
}

params::InParamsPass1 Pass1Input(const Ctx& c) {
  return {.dim = c.mc_x4_dim,
          .prev = &c.mc_x4[PREV],
          .next = &c.mc_x4[NEXT],
          .mv = {&c.mv_out[FW].level[0], &c.mv_out[BW].level[0]}};
}

params::OutParamsPass1 Pass1Output(const Ctx& c) {
  return {.mv = {&c.mvr_mv[FW].level[2], &c.mvr_mv[BW].level[2]}, .xchk = &c.mvr_xchk1};
}

params::InParamsPass2 Pass2Input(const Ctx& c) {
  const FramePair frames = Refine8Frames(c);
  return {.full_res = c.mc_config->ref8.EN_MVR_FULLRES_NO_OVERLAP != 0,
          .dim = frames.dims,
          .prev = &frames.prev,
          .next = &frames.next,
          .mv = {&c.mv_out[FW].level[0], &c.mv_out[BW].level[0], &c.mvr_mv[FW].level[2], &c.mvr_mv[BW].level[2]},
          .xchk_in = &c.mvr_xchk1};
}

params::OutParamsPass2 Pass2Output(const Ctx& c) {
  return {.mv = {&c.mvr_mv[FW].level[0], &c.mvr_mv[BW].level[0]}, .xchk = &c.mvr_xchk2, .results = &c.mvr_results};
}

}  // namespace

bool MvrTakesFrames(const Ctx& c) {
  const auto [status, limits] = engine::Mvr::GetImageLimits(IMAGE_FMT_NV12_Y, /*ds_factor=*/1);
  // The reduced frames are laid out for the engine, but without overlap it reads the caller's.
  const FramePair frames = Refine8Frames(c);
  const uintptr_t addresses =
      reinterpret_cast<uintptr_t>(frames.prev.luma) | reinterpret_cast<uintptr_t>(frames.next.luma);
  return status == ZOX_OK && limits.ImageResCompatible(c.dim.width, c.dim.height) &&
         zox::IsAligned(frames.dims.stride, limits.stride_align) && zox::IsAligned(addresses, limits.addr_align);
}

int RunMvr(Ctx& c) {
  const engine::MvrConfig config = EngineConfig(*c.mc_config, c.dim);
  params::MvrData data;
  engine::MvrInParams in;
  engine::MvrOutParams out;
  if (data.Translate(Pass1Input(c), Pass1Output(c), config, in.pass1, out.pass1) != ZOX_OK) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Error translating Mvr pass1 parameters\n");
  }
  if (data.Translate(Pass2Input(c), Pass2Output(c), config, in.pass2, out.pass2) != ZOX_OK) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Error translating Mvr pass2 parameters\n");
  }
  const engine::ProcOpts options = {.clean_frames = true, .clean_metadata = true, .clean_stats = true};
  if (c.hw_mvr->Process(engine::ProcMode::kSync, in, out, options) != ZOX_OK) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Error running Mvr\n");
  }
  return ZOX_OK;
}

}  // namespace zod::algo::mv_post_proc::impl
