// The session, its algorithm part and the network stage go through the same states, in step.
#pragma once

#include <cstdint>

#include "zox/os/log.h"

enum super_res_state_t : int32_t {
  SUPER_RES_DESTROYED = -1,
  SUPER_RES_INITIALIZED = 0,
  SUPER_RES_PREPARED = 1,  // the scratch is set, the networks are loaded
  SUPER_RES_OPEN = 2,
};

namespace zod::super_res {

// Whether there is a context, between its init and its end.
template <typename Context>
bool IsAlive(const Context* ctx) {
  return ctx != nullptr && static_cast<uint32_t>(ctx->state) <= SUPER_RES_OPEN;
}

// The opening checks of an operation: no null argument, and the right state. `action` completes "Attempting to".
template <typename Context>
int32_t CheckCall(const char* reporter, const Context* ctx, bool has_args, bool in_state, const char* action) {
  if (ctx == nullptr || !has_args) return ZOX_FAIL_AS(reporter, ZOX_NULL_ARG, "%s: Received NULL args\n");
  if (in_state) return ZOX_OK;
  return ZOX_FAIL_AS(reporter, ZOX_WRONG_STATE, "%s: Attempting to %s from incorrect state: %d\n", action, ctx->state);
}

template <typename Context, typename... Args>
int32_t CheckState(const char* reporter, const char* action, super_res_state_t state, const Context* ctx,
                   const Args*... args) {
  return CheckCall(reporter, ctx, ((args != nullptr) && ...), ctx != nullptr && ctx->state == state, action);
}

template <typename Context, typename Record>
int32_t CheckAlive(const char* reporter, const char* action, const Context* ctx, const Record* record) {
  return CheckCall(reporter, ctx, record != nullptr, IsAlive(ctx), action);
}

}  // namespace zod::super_res
