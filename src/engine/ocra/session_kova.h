// The KOVA library's side of a session: its handle, its events and its two kinds of buffers.
#pragma once

#include <cstdint>
#include <memory>

#include "engine/ocra/session.h"
#include "kova.h"

namespace zod::ocra::impl {

class OcraSession {
 public:
  // What the library calls; `context` is the OcraSession.
  static void SessionCb(void* session, kovaEvent event, void* context);

  OcraSession() = default;
  ~OcraSession();
  OcraSession(const OcraSession&) = delete;
  OcraSession& operator=(const OcraSession&) = delete;

  int32_t Init(const SessionParams& params, Session::Callback callback, void* context);
  int32_t StartSession();
  int32_t StopSession();
  uintptr_t native_handle() const { return handle_; }

  // Null on failure.
  std::unique_ptr<OcraSessionBuf> CreateOcraSessionBuf(BufType type, uint32_t size, const BufAlignProp& align,
                                                       bool secure);
  std::unique_ptr<OcraSessionBuf> CreateOcraSessionBuf(const BufDesc& desc, bool secure);

 private:
  uintptr_t handle_ = 0;
  Session::Callback callback_ = nullptr;  // read on the library's thread: fixed before the session exists
  void* context_ = nullptr;
};

// Null on failure.
std::unique_ptr<OcraSession> CreateOcraSessionIntf(const SessionParams& params, Session::Callback callback,
                                                   void* context);

}  // namespace zod::ocra::impl
