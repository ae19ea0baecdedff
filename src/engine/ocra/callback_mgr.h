// The completions that one optical-flow run waits for: a slot for each asynchronous KOVA command.
//
//   if (kovaOF_Async(..., callbacks.Request(id)) == KOVA_OK) callbacks.MarkPending(id);
//   status = callbacks.WaitForCallbacks();
//
// The object must outlive its pending commands, so its destructor waits as well.
#pragma once

#include <cstdint>

#include "zox/os/lock.h"

namespace zod::optical_flow_ocra::impl {

// The KovaDone of every instance; `request` is what CallbackMgr::Request gave.
void KovaCallback(int32_t status, void*, void*, void*, void* request);

class CallbackMgr {
 public:
  static constexpr uint32_t kNumSlots = 6;

  // Written on the library's thread before it posts the semaphore, and read after taking it.
  struct Completion {
    bool error = false;
    zox::Sem* done = nullptr;
  };

  CallbackMgr();
  ~CallbackMgr() { WaitForCallbacks(); }

  void* Request(uint32_t id) { return &slots_[id].completion; }
  void MarkPending(uint32_t id) { slots_[id].pending = true; }

  // Waits for all pending commands, without a time-out. 1 when any of them failed.
  int32_t WaitForCallbacks();

 private:
  struct Slot {
    bool pending = false;
    Completion completion;
    zox::Sem semaphore;
  };
  Slot slots_[kNumSlots];
};

}  // namespace zod::optical_flow_ocra::impl
