/*
 * Keeps one engine's life cycle and refuses operations that do not fit its state. The state is
 * spread over impl_, its handle, asleep_ and pending_: StartRun sets pending_, and
 * FinishPendingRun clears it for Wait, for a synchronous run and before sleep. Registered buffers
 * are held in a table that outlives the engine and is replayed by each Acquire.
 */
#include "engine/jorv/adapter.h"

#include <new>

#include "engine/jorv/engine_impl.h"
#include "zox/os/log.h"
#include "zox/types.h"

namespace zod::hw {

// Only a reference is kept, so the library table must outlive the adapter.
Adapter::Adapter(const EngineLibrary& library) : library_(library) {}

// Defined here because the unique_ptr needs the complete EngineImpl to delete it, and the header
// only declares that class.
Adapter::~Adapter() = default;

int32_t Adapter::Init() {
  // Also clears asleep_ and pending_, which would otherwise describe an engine that is gone.
  Release();
  num_bufs_ = 0;
  impl_.reset(new (std::nothrow) EngineImpl(library_));
  if (!impl_) return ZOX_FAIL(ZOX_FAILED, "%s: Failed to create %s impl\n", library_.name);
  return ZOX_OK;
}

int32_t Adapter::RegisterBuf(const BufDesc& buf) {
  if (!impl_ || HasEngine()) return ZOX_FAIL(ZOX_FAILED, "%s: Attempting to register buffer from invalid state\n");
  if (buf.addr == 0) return ZOX_FAIL(ZOX_FAILED, "%s: Unable to register Null buffer\n");
  if (num_bufs_ == kMaxBufs) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Unable to register buffer, buffer limit of %d reached\n", kMaxBufs);
  }
  bufs_[num_bufs_++] = buf;
  return ZOX_OK;
}

int32_t Adapter::DeRegisterBufs() {
  if (!impl_ || HasEngine()) return ZOX_FAIL(ZOX_FAILED, "%s: Attempting to de-register buffers from invalid state\n");
  num_bufs_ = 0;
  return ZOX_OK;
}

int32_t Adapter::Acquire(const BufDesc& config_buf) {
  if (!impl_) return ZOX_FAILED;
  Release();
  if (const int32_t status = impl_->AllocEngineImpl(config_buf)) return status;
  for (uint32_t i = 0; i < num_bufs_; ++i) {
    if (const int32_t status = impl_->RegisterBufImpl(bufs_[i])) {
      // Acquire is all or nothing. The table is kept, so another Acquire tries each buffer again.
      Release();
      return status;
    }
  }
  return ZOX_OK;
}

void Adapter::Release() {
  if (!HasEngine()) return;
  impl_->ReleaseEngineImpl();
  asleep_ = false;
  pending_ = false;
}

int32_t Adapter::Wait(Status* status) {
  const int32_t result = impl_ ? FinishPendingRun() : ZOX_FAILED;
  if (status != nullptr) *status = static_cast<Status>(result);
  return result;
}

int32_t Adapter::Vote(const VoteParams& vote) {
  if (!HasEngine()) return ZOX_FAIL(ZOX_FAILED, "%s: Attempting to vote from invalid state\n");
  return impl_->VoteImpl(vote);
}

int32_t Adapter::EnterSleep() {
  if (!impl_) return ZOX_FAILED;
  if (!HasEngine() || asleep_) return ZOX_OK;
  FinishPendingRun();  // nobody is left to ask for its status
  if (const int32_t status = impl_->EnterSleepImpl()) return ZOX_FAIL(status, "%s: ");
  asleep_ = true;
  return ZOX_OK;
}

int32_t Adapter::ExitSleep() {
  if (!impl_) return ZOX_FAILED;
  if (!asleep_) return ZOX_OK;
  if (const int32_t status = impl_->ExitSleepImpl()) return status;
  asleep_ = false;
  return ZOX_OK;
}

int32_t Adapter::CheckProcState() const {
  // Tested first so that the message names the missing wait call.
  if (pending_) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Failed to process, %s must be called before processing again\n",
                    library_.wait_name);
  }
  if (!HasEngine() || asleep_) return ZOX_FAIL(ZOX_FAILED, "%s: Attempting to process from invalid state\n");
  return ZOX_OK;
}

uintptr_t Adapter::handle() const { return impl_->handle(); }

int32_t Adapter::StartRun(ProcMode mode) {
  if (const int32_t status = impl_->UpdateImpl()) return status;
  // Set only after a successful start, so a failed one leaves nothing to wait for.
  pending_ = true;
  return mode == ProcMode::kSync ? FinishPendingRun() : ZOX_OK;
}

bool Adapter::HasEngine() const { return impl_ && impl_->IsEngineAllocated(); }

int32_t Adapter::FinishPendingRun() {
  if (!pending_) return ZOX_OK;
  // Cleared before the wait, so a run that failed is reported once and does not block the next
  // Process.
  pending_ = false;
  return impl_->WaitImpl();
}

}  // namespace zod::hw
