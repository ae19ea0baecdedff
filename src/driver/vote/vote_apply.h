// Turns a vote into the requests that the platform and the engines take. A failure undoes no earlier request.
#pragma once

#include "driver/modules.h"
#include "driver/vote/vote_config.h"

namespace zod::driver::synchronous::impl {

using namespace zod::driver::impl;

// The compute core and then, unless its clocks are 0, the matrix unit. `context` is the power client.
int SetZimbVote(void* context, const vote::VoteConfig& config);

// Like the compute core, these two refuse a vote that has a field of 0.
int SetBreldmaVote(BreldmaApp* breldma, const vote::VoteParams& params);
int SetFintVote(ZodFint* fint, const vote::VoteParams& params);
// This one does not: many votes leave MVR idle.
int SetMvrVote(Mvr* mvr, const vote::VoteParams& params);

}  // namespace zod::driver::synchronous::impl
