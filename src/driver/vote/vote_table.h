// The vote table: a vote for each use case that the hardware can serve, at a number of frame areas.
//
// It has one level for each field of VoteUsecase, and it is a gate: a use case that it lacks does not open, and a frame
// above the largest area of its leaf is only repeated. kolo_svc.h sums that up for hosts, at kolo_svc_open_zod.
#pragma once

#include <map>

#include "driver/vote/vote_config.h"
#include "driver/vote/vote_key.h"

namespace zod::driver::impl::vote {

// From the leaves up.
using FrameAreaMap = std::map<int32_t, VoteConfig>;           // frame_area
using InterpBypassEnMap = std::map<bool, FrameAreaMap>;       // interp_bypass_en
using UpscaleFactorMap = std::map<float, InterpBypassEnMap>;  // upscale_factor
using PortraitEnMap = std::map<bool, UpscaleFactorMap>;       // portrait_en
using FrameFmtMap = std::map<bool, PortraitEnMap>;            // brel_en
using BppMap = std::map<VoteFrameFmt, FrameFmtMap>;           // frame_fmt
using GmeEnMap = std::map<bool, BppMap>;                      // gme_en
using MvrEnMap = std::map<bool, GmeEnMap>;                    // mvr_en
using FintEnMap = std::map<bool, MvrEnMap>;                   // fint_en
using InterpRateMap = std::map<int32_t, FintEnMap>;           // output_frame_rate
using FpsMap = std::map<int32_t, InterpRateMap>;              // input_frame_rate
using HalfResModeEnMap = std::map<bool, FpsMap>;              // half_res_mode_en
using VoteMap = std::map<VoteLatencyMode, HalfResModeEnMap>;  // latency_mode

// The leaf under the first twelve fields of `key`; it is made if it is missing.
FrameAreaMap& LeafOf(VoteMap& table, const VoteUsecase& key);

}  // namespace zod::driver::impl::vote

namespace zod::driver::synchronous::impl {

vote::VoteMap CreateVoteMapEkto();
// An empty table.
vote::VoteMap CreateVoteMapDebug();

}  // namespace zod::driver::synchronous::impl
