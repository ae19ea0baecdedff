/*
 * Turns each operation on an engine into a call through the EngineLibrary table and maps a nonzero
 * library result to ZOX_FAILED with a message that names the engine. AllocEngineImpl obtains the
 * handle that the other calls pass on. They do not test it themselves, so the caller must hold an
 * allocated engine.
 */
#include "engine/jorv/engine_impl.h"

#include "zox/memory/align.h"
#include "zox/os/log.h"
#include "zox/types.h"

namespace zod::hw {

EngineImpl::~EngineImpl() {
  if (IsEngineAllocated()) ReleaseEngineImpl();
}

int32_t EngineImpl::AllocEngineImpl(const BufDesc& config_buf) {
  // A second allocation would overwrite handle_, and the first engine could no longer be freed.
  if (IsEngineAllocated()) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Failed to allocate %s engine, must free the previous engine first\n",
                    library_.name);
  }
  const uint32_t required = library_.config_buf_size();
  // Address 0 counts as aligned, so null needs a test of its own. It is no error for a library
  // that requires 0 bytes, and where checks_null_config_buf is false it goes through to alloc.
  const bool missing = library_.checks_null_config_buf && required != 0 && config_buf.addr == 0;
  if (missing || config_buf.size < required || !zox::IsAligned(config_buf.addr, kEngineAddrAlign)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Invalid configuration buffer\n");
  }
  handle_ = library_.alloc(reinterpret_cast<void*>(config_buf.addr), config_buf.size);
  if (handle_ == 0) return ZOX_FAIL(ZOX_FAILED, "%s: Failed to allocate %s engine\n", library_.name);
  return ZOX_OK;
}

void EngineImpl::ReleaseEngineImpl() {
  if (library_.free(handle_) != 0) ZOX_ERROR("%s: Failed to release %s engine\n", library_.name);
  // Reset even after a failed free, so the destructor does not free the same handle twice.
  handle_ = 0;
}

int32_t EngineImpl::RegisterBufImpl(const BufDesc& buf) {
  if (const int32_t ret = library_.register_buf(handle_, reinterpret_cast<void*>(buf.addr), buf.size)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Failed to register buffer for %s engine, ret: %d\n", library_.name, ret);
  }
  return ZOX_OK;
}

int32_t EngineImpl::UpdateImpl() {
  if (const int32_t ret = library_.update(handle_)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Failed to update %s engine, ret: %d\n", library_.name, ret);
  }
  return ZOX_OK;
}

int32_t EngineImpl::WaitImpl() {
  if (const int32_t ret = library_.wait(handle_)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Failed to process with %s engine, ret: %d\n", library_.name, ret);
  }
  return ZOX_OK;
}

int32_t EngineImpl::VoteImpl(const VoteParams& vote) {
  if (const int32_t ret = library_.vote(handle_, vote.thread_clock_hz, vote.total_clock_hz, vote.bandwidth)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Failed to vote for %s engine clock and bandwidth, ret: %d\n", library_.name, ret);
  }
  return ZOX_OK;
}

int32_t EngineImpl::EnterSleepImpl() {
  if (const int32_t ret = library_.vote_low_power(handle_, 1)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Failed to vote for %s engine LPM On, ret: %d\n", library_.name, ret);
  }
  return ZOX_OK;
}

int32_t EngineImpl::ExitSleepImpl() {
  if (const int32_t ret = library_.vote_low_power(handle_, 0)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Failed to vote for %s engine LPM Off, ret: %d\n", library_.name, ret);
  }
  return ZOX_OK;
}

}  // namespace zod::hw
