// Turns a FINT request that has passed the adapter's checks into the engine's parameter block.
#pragma once

#include <cstdint>

#include "engine/fint/fint_hw.h"
#include "jorv.h"

namespace zod::hw::fint {

using FintParamBlock = JorvfrcParam;

// Each fills the whole block. The first checks what the adapter leaves open: the vector size, the
// number of candidates, the copy option and the prefetch depth.
int32_t BuildParamBlock(const InterpInParams& in, const InterpOutParams& out, FintParamBlock& block);
void BuildParamBlock(const GradInParams& in, const GradOutParams& out, FintParamBlock& block);

// Build the block and hand it to the engine.
int32_t PrepareImplMain(uintptr_t handle, const InterpInParams& in, const InterpOutParams& out);
int32_t PrepareImplMain(uintptr_t handle, const GradInParams& in, const GradOutParams& out);

}  // namespace zod::hw::fint
