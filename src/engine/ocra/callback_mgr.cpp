/*
 * Ties each asynchronous command to a slot: KovaCallback stores the outcome there and posts the
 * slot's semaphore, and WaitForCallbacks takes the semaphores of the pending slots in turn and
 * folds the outcomes into one status.
 */
#include "engine/ocra/callback_mgr.h"

#include "zox/os/log.h"
#include "zox/types.h"

namespace zod::optical_flow_ocra::impl {

void KovaCallback(int32_t status, void*, void*, void*, void* request) {
  if (request == nullptr) {
    ZOX_ERROR("%s: Invalid user data params provided\n");
    return;
  }
  auto& completion = *static_cast<CallbackMgr::Completion*>(request);
  completion.error = status != 0 || completion.done == nullptr;
  if (completion.done == nullptr) {
    ZOX_ERROR("%s: Invalid semaphore provided\n");
    return;
  }
  // Must stay the last access to the completion: once posted, the waiter may go on and destroy the
  // slot.
  completion.done->Up();
}

CallbackMgr::CallbackMgr() {
  for (Slot& slot : slots_) slot.completion.done = &slot.semaphore;
}

int32_t CallbackMgr::WaitForCallbacks() {
  int32_t status = ZOX_OK;
  for (uint32_t id = 0; id < kNumSlots; ++id) {
    Slot& slot = slots_[id];
    if (!slot.pending) continue;
    ZOX_TRACE("%s: Waiting for KOVA callback id %d\n", id);
    // Giving up would leave the library a pointer to this slot.
    while (const int ret = slot.semaphore.Down()) {
      ZOX_LOG(ZOX_LOG_FATAL, "%s: Failed to down semaphore, ret: %d\n", __func__, ret);
    }
    // An error doesn't end the loop, since the remaining pending slots must be waited for too.
    if (slot.completion.error) status = ZOX_FAIL(ZOX_FAILED, "%s: Error in KOVA callback for command id %d\n", id);
    slot.pending = false;
  }
  return status;
}

}  // namespace zod::optical_flow_ocra::impl
