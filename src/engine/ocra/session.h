// A session on the vision engine, and its buffers.
//
//   Init;  CreateSessionBuf ...;  Start;  work;  Stop;  DeleteSessionBuf ...
//
// Buffers and downscalers come and go only while the session is stopped; those that are left go with
// it. Start and Stop may be repeated. One thread at a time drives a session; only its callback comes on a thread of the
// library.
//
// Session is the front, SessionImpl holds the state and checks buffers, and session_kova.h makes the
// library calls.
#pragma once

#include <cstdint>
#include <memory>
#include <utility>

#include "engine/ocra/session_types.h"
#include "kova.h"

namespace zod::ocra {

namespace impl {
class SessionImpl;

// What a session hands out, and destroys at the latest when it ends itself.
class SessionChild {
 protected:
  SessionChild() = default;
  virtual ~SessionChild() = default;

 private:
  friend class SessionImpl;
  SessionChild* older_ = nullptr;
};

// Memory that a session knows, for as long as the object lives.
class OcraSessionBuf {
 public:
  virtual ~OcraSessionBuf() = default;
  virtual BufDesc buf_desc() const = 0;
  virtual _kovaMem* native_handle() = 0;
};
}  // namespace impl

namespace downscaler_alpha {
class DownScaler;
}

class SessionBuf final : public impl::SessionChild {
 public:
  BufDesc buf_desc() const { return impl_->buf_desc(); }
  _kovaMem* native_handle() const { return impl_->native_handle(); }

 private:
  friend class Session;
  SessionBuf() = default;
  ~SessionBuf() override = default;

  std::unique_ptr<impl::OcraSessionBuf> impl_;
};

class Session {
 public:
  enum class Evt : uint32_t { kFatal = 1, kOther = 2 };
  using Callback = void (*)(Evt evt, void* context);

  static uint32_t GetSupportedOcraVersion() { return 3; }
  static BufAlignProp GetSessionBufAlignProp(BufType type) { return ocra::GetSessionBufAlignProp(type); }

  Session();
  ~Session();  // stops a running session

  int32_t Init(const SessionParams& params, Callback callback, void* context);
  int32_t Start();
  int32_t Stop();
  bool secure() const;
  uintptr_t native_handle() const;

  // Each gives {status, buffer}: memory allocated by the engine, or the caller's, registered with it.
  std::pair<int32_t, SessionBuf*> CreateSessionBuf(BufType type, uint32_t size);
  std::pair<int32_t, SessionBuf*> CreateSessionBuf(const BufDesc& desc);
  int32_t DeleteSessionBuf(SessionBuf* buf);

  // Defined in downscaler_alpha.cpp.
  std::pair<int32_t, downscaler_alpha::DownScaler*> CreateDownScalerAlpha();
  int32_t DeleteDownScaler(downscaler_alpha::DownScaler* downscaler);

 private:
  bool running() const;
  template <class MakeImpl>
  std::pair<int32_t, SessionBuf*> CreateSessionBuf(MakeImpl make_impl);

  std::unique_ptr<impl::SessionImpl> impl_;
};

namespace impl {

class OcraSession;

class SessionImpl {
 public:
  SessionImpl();
  ~SessionImpl();

  int32_t Init(const SessionParams& params, Session::Callback callback, void* context);
  int32_t Start();
  int32_t Stop();
  bool secure() const { return secure_; }
  bool running() const { return running_; }
  uintptr_t native_handle() const;

  void Adopt(SessionChild* child);
  void Destroy(SessionChild* child);  // does nothing for null

  // Null on failure.
  std::unique_ptr<OcraSessionBuf> CreateOcraSessionBuf(BufType type, uint32_t size);
  std::unique_ptr<OcraSessionBuf> CreateOcraSessionBuf(const BufDesc& desc);

 private:
  std::unique_ptr<OcraSession> intf_;
  SessionChild* newest_child_ = nullptr;
  bool secure_ = false;
  bool running_ = false;
};

}  // namespace impl
}  // namespace zod::ocra
