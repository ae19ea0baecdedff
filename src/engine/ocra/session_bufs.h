// Small sets of session buffers: SessionBufQueue only lists them, SessionBufMgr creates and owns them.
#pragma once

#include <array>
#include <cstdint>

#include "engine/ocra/session.h"
#include "zox/os/log.h"
#include "zox/types.h"

namespace zod::ocra::utils {

inline constexpr uint32_t kMaxSessionBufs = 32;

template <uint32_t kCapacity>
class SessionBufQueue {
 public:
  int32_t PushBack(SessionBuf* buf) {
    if (buf == nullptr) return ZOX_NULL_ARG;
    if (count_ == kCapacity) return ZOX_FAIL(ZOX_FAILED, "%s: Unable to add buffer, max limit reached\n");
    entries_[count_++] = buf;
    return ZOX_OK;
  }
  void PopBack() { --count_; }
  void Clear() { count_ = 0; }

  uint32_t size() const { return count_; }
  SessionBuf* At(uint32_t index) const { return index < count_ ? entries_[index] : nullptr; }
  SessionBuf* Back() const { return At(count_ - 1); }

  // The first buffer that starts exactly at `addr` and has at least `size` bytes, or null.
  SessionBuf* Find(uintptr_t addr, uint32_t size) const {
    for (uint32_t i = 0; i < count_; ++i) {
      const BufDesc desc = entries_[i]->buf_desc();
      if (desc.addr == addr && desc.size >= size) return entries_[i];
    }
    return nullptr;
  }

 private:
  std::array<SessionBuf*, kCapacity> entries_ = {};
  uint32_t count_ = 0;
};

// The session must outlive the manager.
template <uint32_t kCapacity>
class SessionBufMgr {
 public:
  explicit SessionBufMgr(Session& session) : session_(session) {}
  ~SessionBufMgr() {
    if (DeleteBufs()) ZOX_ERROR("%s: Failed to delete session buffers\n");
  }
  SessionBufMgr(const SessionBufMgr&) = delete;
  SessionBufMgr& operator=(const SessionBufMgr&) = delete;

  // Takes what Session::CreateSessionBuf takes: a type and a size, or a descriptor.
  template <class... Args>
  int32_t CreateBuf(const Args&... args) {
    const auto [status, buf] = session_.CreateSessionBuf(args...);
    if (status != ZOX_OK) return ZOX_FAIL(status, "%s: Failed to create session buffer\n");
    const int32_t stored = queue_.PushBack(buf);
    if (stored != ZOX_OK) {
      ZOX_LOG(ZOX_LOG_ALWAYS, "%s: Failed to store session buffer\n", __func__);
      session_.DeleteSessionBuf(buf);
    }
    return stored;
  }

  // Newest first; stops at the first buffer that cannot be deleted.
  int32_t DeleteBufs() {
    while (SessionBuf* buf = queue_.Back()) {
      if (const int32_t status = session_.DeleteSessionBuf(buf)) {
        return ZOX_FAIL(status, "%s: Failed to delete session buffer %p\n", buf);
      }
      queue_.PopBack();
    }
    return ZOX_OK;
  }

  const SessionBufQueue<kCapacity>& queue() const { return queue_; }

 private:
  Session& session_;
  SessionBufQueue<kCapacity> queue_;
};

using BufQueue = SessionBufQueue<kMaxSessionBufs>;
using BufMgr = SessionBufMgr<kMaxSessionBufs>;

}  // namespace zod::ocra::utils
