// Turns an MVR request that has passed the adapter's checks into the engine's parameter blocks.
#pragma once

#include <cstdint>

#include "engine/mvr/mvr_hw.h"
#include "jorv.h"

namespace zod::hw::mvr {

constexpr bool RunsPass1(PassId pass) { return pass == PassId::kBoth || pass == PassId::kPass1; }
constexpr bool RunsPass2(PassId pass) { return pass == PassId::kBoth || pass == PassId::kPass2; }

// Each fills the whole block for its pass of the request. They fail only for an unknown vector size.
int32_t BuildPass1Block(const MvrInParams& in, const MvrOutParams& out, JorvmvrParam& block);
int32_t BuildPass2Block(const MvrInParams& in, const MvrOutParams& out, JorvmvrParam& block);

// Hands the engine the block of each requested pass, pass 1 first.
int32_t PreparePassImpl(uintptr_t handle, const MvrInParams& in, const MvrOutParams& out);

}  // namespace zod::hw::mvr
