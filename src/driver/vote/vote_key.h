// The key under which the vote table files a use case: all that decides which clocks it needs.
#pragma once

#include <cstdint>
#include <utility>

#include "driver/records.h"

namespace zod::driver::impl::vote {

enum class VoteLatencyMode : int32_t { kMode0, kMode1, kMode2, kInvalid };

// Linear or BREL alike.
enum class VoteFrameFmt : int32_t { k8Bit, kP010, kTp10, kInvalid };

// In the order of the table's levels. Format, orientation and area are those of the input.
struct VoteUsecase {
  VoteLatencyMode latency_mode = VoteLatencyMode::kMode0;
  bool half_res_mode_en = false;
  int32_t input_frame_rate = 0;
  int32_t output_frame_rate = 0;
  bool fint_en = false;
  bool mvr_en = false;
  bool gme_en = false;
  VoteFrameFmt frame_fmt = VoteFrameFmt::k8Bit;
  bool brel_en = false;
  bool portrait_en = false;
  float upscale_factor = 0;  // output width / input width
  bool interp_bypass_en = false;
  int32_t frame_area = 0;  // pixels
};

}  // namespace zod::driver::impl::vote

namespace zod::driver::synchronous::impl {

using namespace zod::driver::impl;

// The key at the open, with the highest output rate that the use case allows. Process calls bring their own rates.
vote::VoteUsecase GetVoteUsecase(const zod_driver_params_t& params, const zod_driver_usecase_params_t& usecase);

// The key's rates for a process call: {input, rounded down; output, rounded up}.
// `current_input_rate` serves when the call has no hint.
std::pair<int32_t, int32_t> GetVoteFrameRates(const zod_dynamic_ctrls_t& dyn, int32_t current_input_rate);

}  // namespace zod::driver::synchronous::impl
