/*
 * Guards the lifetime of a vision engine session and of the buffers made from it. Session forwards
 * to SessionImpl once Init has succeeded and answers with failure, false or 0 before that.
 * Creating or deleting a buffer is refused while the session runs. SessionImpl links its children
 * in a list through older_, so whatever the caller has not deleted is destroyed with the session.
 */
#include "engine/ocra/session.h"

#include <algorithm>
#include <new>

#include "engine/ocra/session_kova.h"
#include "zox/memory/align.h"
#include "zox/os/lock.h"
#include "zox/os/log.h"
#include "zox/types.h"

namespace zod::ocra {

Session::Session() = default;

Session::~Session() = default;

// The implementation is published only after it has initialised, so the other methods never meet a
// half-built one, and a failed call leaves impl_ as it was.
int32_t Session::Init(const SessionParams& params, Callback callback, void* context) {
  std::unique_ptr<impl::SessionImpl> impl(new (std::nothrow) impl::SessionImpl);
  if (!impl) return ZOX_FAIL(ZOX_FAILED, "%s: Failed to create session implementation\n");
  if (impl->Init(params, callback, context)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Failed to initialize session implementation\n");
  }
  impl_ = std::move(impl);
  return ZOX_OK;
}

int32_t Session::Start() { return impl_ ? impl_->Start() : ZOX_FAILED; }

int32_t Session::Stop() { return impl_ ? impl_->Stop() : ZOX_FAILED; }

bool Session::secure() const { return impl_ && impl_->secure(); }

bool Session::running() const { return impl_ && impl_->running(); }

uintptr_t Session::native_handle() const { return impl_ ? impl_->native_handle() : 0; }

// Both public overloads come through here, and their lambdas use impl_ only after the check below.
// The buffer is adopted last, so the list holds only buffers that have an implementation.
template <class MakeImpl>
std::pair<int32_t, SessionBuf*> Session::CreateSessionBuf(MakeImpl make_impl) {
  if (!impl_) return {ZOX_FAILED, nullptr};
  if (running()) {
    return {ZOX_FAIL(ZOX_FAILED, "%s: Unable to create session buffer while the session is active\n"), nullptr};
  }
  SessionBuf* buf = new (std::nothrow) SessionBuf;
  if (buf == nullptr) return {ZOX_FAIL(ZOX_FAILED, "%s: Failed to create session buffer\n"), nullptr};
  buf->impl_ = make_impl();
  if (!buf->impl_) {
    delete buf;
    return {ZOX_FAIL(ZOX_FAILED, "%s: Failed to create session buffer implementation\n"), nullptr};
  }
  impl_->Adopt(buf);
  return {ZOX_OK, buf};
}

std::pair<int32_t, SessionBuf*> Session::CreateSessionBuf(BufType type, uint32_t size) {
  return CreateSessionBuf([&] { return impl_->CreateOcraSessionBuf(type, size); });
}

std::pair<int32_t, SessionBuf*> Session::CreateSessionBuf(const BufDesc& desc) {
  return CreateSessionBuf([&] { return impl_->CreateOcraSessionBuf(desc); });
}

// A buffer that is not in the session's list is ignored, and the result is still ZOX_OK.
int32_t Session::DeleteSessionBuf(SessionBuf* buf) {
  if (running()) return ZOX_FAIL(ZOX_FAILED, "%s: Unable to delete session buffer while the session is active\n");
  if (impl_) impl_->Destroy(buf);
  return ZOX_OK;
}

namespace impl {
namespace {

// The library creates and deletes one session at a time, in the whole process.
mosk_mutex_t session_mutex = MOSK_MUTEX_INIT;

}  // namespace

SessionImpl::SessionImpl() = default;

// Children go before the interface that made them, newest first. A failed stop is logged and the
// teardown continues. The process-wide lock is taken only for the deletion of the library session;
// without an interface there is nothing to undo.
SessionImpl::~SessionImpl() {
  if (!intf_) return;
  if (Stop()) ZOX_ERROR("%s: Failed to stop session\n");
  while (newest_child_ != nullptr) Destroy(newest_child_);
  zox::CMutex mutex(&session_mutex);
  zox::LockGuard guard(mutex);
  intf_.reset();
}

int32_t SessionImpl::Init(const SessionParams& params, Session::Callback callback, void* context) {
  zox::CMutex mutex(&session_mutex);
  zox::LockGuard guard(mutex);
  intf_ = CreateOcraSessionIntf(params, callback, context);
  if (!intf_) return ZOX_FAIL(ZOX_FAILED, "%s: Failed to create session interface\n");
  secure_ = params.secure;
  return ZOX_OK;
}

int32_t SessionImpl::Start() {
  if (running_) return ZOX_OK;
  if (const int32_t status = intf_->StartSession()) return status;
  running_ = true;
  return ZOX_OK;
}

// The flag changes only when the library agrees. After a failed stop the session still counts as
// running, so its buffers cannot be deleted yet and Stop can be tried again.
int32_t SessionImpl::Stop() {
  if (!running_) return ZOX_OK;
  if (const int32_t status = intf_->StopSession()) return status;
  running_ = false;
  return ZOX_OK;
}

uintptr_t SessionImpl::native_handle() const { return intf_->native_handle(); }

// Puts the child at the head: after A and then B, newest_child_ is B and B's older_ is A. A child
// may be adopted only once, or the chain would be broken.
void SessionImpl::Adopt(SessionChild* child) { child->older_ = std::exchange(newest_child_, child); }

void SessionImpl::Destroy(SessionChild* child) {
  // Walking over the links rather than the children lets the newest child be unlinked like any
  // other. The pointer passed in is only compared until it is found, so null or an unknown one
  // matches nothing.
  for (SessionChild** link = &newest_child_; *link != nullptr; link = &(*link)->older_) {
    if (*link != child) continue;
    *link = child->older_;
    delete child;
    return;
  }
}

std::unique_ptr<OcraSessionBuf> SessionImpl::CreateOcraSessionBuf(BufType type, uint32_t size) {
  // A request for 0 bytes becomes one for 1 byte.
  return intf_->CreateOcraSessionBuf(type, std::max(size, 1u), GetSessionBufAlignProp(type), secure_);
}

std::unique_ptr<OcraSessionBuf> SessionImpl::CreateOcraSessionBuf(const BufDesc& desc) {
  const void* const address = reinterpret_cast<const void*>(desc.addr);
  const BufAlignProp align = GetSessionBufAlignProp(desc.type);
  // Secure memory need not be mapped.
  if (!secure_ && address == nullptr) return ZOX_FAIL(nullptr, "%s: Received NULL buffer\n");
  if (desc.fd < 0) return ZOX_FAIL(nullptr, "%s: Invalid fd %d for buffer %p\n", desc.fd, address);
  if (!zox::IsAligned(desc.addr, align.addr_align) || !zox::IsAligned(desc.size, align.size_align)) {
    return ZOX_FAIL(nullptr,
                    "%s: Buffer %p with size %zu does not meet required address alignment %d and size alignment %zu\n",
                    address, desc.size, align.addr_align, align.size_align);
  }
  return intf_->CreateOcraSessionBuf(desc, secure_);
}

}  // namespace impl
}  // namespace zod::ocra
