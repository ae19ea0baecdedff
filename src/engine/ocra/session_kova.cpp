#include "engine/ocra/session_kova.h"

#include <new>

#include "zox/memory/align.h"
#include "zox/os/log.h"
#include "zox/types.h"

namespace zod::ocra::impl {
namespace {

_kovaConfigSession GetKovaConfig(const SessionParams& params) {
  return {.reserved = 0, .secure = params.secure, .option = -1};
}

Session::Evt TranslateKovaEvt(kovaEvent event) {
  return event == KOVA_EVENT_FATAL ? Session::Evt::kFatal : Session::Evt::kOther;
}

kovaMemType GetMemSecureType(BufType type, bool secure) {
  if (!secure) return KOVA_MEM_ORDINARY;
  return type == BufType::kImage ? KOVA_MEM_SECURE_IMAGE : KOVA_MEM_SECURE_DATA;
}

BufDesc GetBufDescFromKovaMem(BufType type, const _kovaMem& mem) {
  return {type, mem.fd, reinterpret_cast<uintptr_t>(mem.address), mem.size};
}

// Memory that the library allocates.
class OcraSessionBufInternal final : public OcraSessionBuf {
 public:
  explicit OcraSessionBufInternal(uintptr_t session) : session_(session) {}

  ~OcraSessionBufInternal() override {
    if (mem_ == nullptr) return;
    if (const int32_t ret = kovaMemFree(session_, mem_)) ZOX_ERROR("%s: Failed to free KOVA memory, ret: %d\n", ret);
  }

  int32_t Init(BufType type, uint32_t size, const BufAlignProp& align, bool secure) {
    const uint64_t rounded = zox::AlignUp(uint64_t{size}, align.size_align);
    const int32_t ret = zox::FitsU32(rounded) ? kovaMemAlloc(session_, static_cast<uint32_t>(rounded),
                                                             GetMemSecureType(type, secure), &mem_)
                                              : KOVA_NO_MEMORY;
    if (ret != KOVA_OK) {
      return ZOX_FAIL(ZOX_FAILED, "%s: Failed to allocate KOVA memory, size: %zu, ret: %d\n", rounded, ret);
    }
    if (!zox::IsPointerAligned(mem_->address, align.addr_align)) {
      return ZOX_FAIL(ZOX_FAILED, "%s: Allocated KOVA memory %p does not satisfy required address alignment of %zu\n",
                      mem_->address, align.addr_align);
    }
    type_ = type;
    return ZOX_OK;
  }

  BufDesc buf_desc() const override { return GetBufDescFromKovaMem(type_, *mem_); }
  _kovaMem* native_handle() override { return mem_; }

 private:
  const uintptr_t session_;
  _kovaMem* mem_ = nullptr;
  BufType type_ = BufType::kImage;
};

// The caller's memory, registered with the library.
class OcraSessionBufExternal final : public OcraSessionBuf {
 public:
  explicit OcraSessionBufExternal(uintptr_t session) : session_(session) {}

  ~OcraSessionBufExternal() override {
    if (!registered_) return;
    if (const int32_t ret = kovaMemDeregister(session_, &mem_)) {
      ZOX_ERROR("%s: Failed to deregister KOVA memory, ret: %d\n", ret);
    }
  }

  int32_t Init(const BufDesc& desc, bool secure) {
    mem_ = {.type = GetMemSecureType(desc.type, secure),
            .size = desc.size,
            .fd = desc.fd,
            .address = reinterpret_cast<void*>(desc.addr)};
    if (const int32_t ret = kovaMemRegister(session_, &mem_)) {
      return ZOX_FAIL(ZOX_FAILED, "%s: Failed to register KOVA memory, ret: %d\n", ret);
    }
    type_ = desc.type;
    registered_ = true;
    return ZOX_OK;
  }

  BufDesc buf_desc() const override { return GetBufDescFromKovaMem(type_, mem_); }
  _kovaMem* native_handle() override { return &mem_; }

 private:
  const uintptr_t session_;
  bool registered_ = false;
  _kovaMem mem_ = {.fd = -1};
  BufType type_ = BufType::kImage;
};

template <class Buf, class... InitArgs>
std::unique_ptr<OcraSessionBuf> CreateOcraSessionBuf(uintptr_t session, const InitArgs&... init_args) {
  std::unique_ptr<Buf> buf(new (std::nothrow) Buf(session));
  if (!buf) return ZOX_FAIL(nullptr, "%s: Failed to create KOVA session buffer\n");
  if (buf->Init(init_args...)) return ZOX_FAIL(nullptr, "%s: Failed to initialize KOVA session buffer\n");
  return buf;
}

}  // namespace

void OcraSession::SessionCb(void* /*session*/, kovaEvent event, void* context) {
  if (context == nullptr) {
    ZOX_ERROR("%s: Received NULL context in KOVA session callback\n");
    return;
  }
  if (event == KOVA_EVENT_FATAL) {
    ZOX_ERROR("%s: Received fatal KOVA session event %d\n", event);
  } else {
    ZOX_ERROR("%s: Received unknown KOVA session event %d\n", event);
  }
  const auto& self = *static_cast<const OcraSession*>(context);
  if (self.callback_ != nullptr) self.callback_(TranslateKovaEvt(event), self.context_);
}

OcraSession::~OcraSession() {
  if (handle_ == 0) return;
  if (const int32_t ret = kovaDeleteSession(handle_)) ZOX_ERROR("%s: Failed to delete KOVA session, ret: %d\n", ret);
}

int32_t OcraSession::Init(const SessionParams& params, Session::Callback callback, void* context) {
  callback_ = callback;
  context_ = context;
  const _kovaConfigSession config = GetKovaConfig(params);
  handle_ = kovaCreateSession(SessionCb, this, &config);
  if (handle_ == 0) return ZOX_FAIL(ZOX_FAILED, "%s: Failed to create KOVA session\n");
  return ZOX_OK;
}

int32_t OcraSession::StartSession() {
  if (const int32_t ret = kovaStartSession(handle_)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Failed to start KOVA session, ret: %d\n", ret);
  }
  return ZOX_OK;
}

int32_t OcraSession::StopSession() {
  if (const int32_t ret = kovaStopSession(handle_)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Failed to stop KOVA session, ret: %d\n", ret);
  }
  return ZOX_OK;
}

std::unique_ptr<OcraSessionBuf> OcraSession::CreateOcraSessionBuf(BufType type, uint32_t size,
                                                                  const BufAlignProp& align, bool secure) {
  return impl::CreateOcraSessionBuf<OcraSessionBufInternal>(handle_, type, size, align, secure);
}

std::unique_ptr<OcraSessionBuf> OcraSession::CreateOcraSessionBuf(const BufDesc& desc, bool secure) {
  return impl::CreateOcraSessionBuf<OcraSessionBufExternal>(handle_, desc, secure);
}

std::unique_ptr<OcraSession> CreateOcraSessionIntf(const SessionParams& params, Session::Callback callback,
                                                   void* context) {
  std::unique_ptr<OcraSession> session(new (std::nothrow) OcraSession);
  if (!session) return ZOX_FAIL(nullptr, "%s: Failed to create KOVA session interface\n");
  if (session->Init(params, callback, context)) {
    return ZOX_FAIL(nullptr, "%s: Failed to initialize KOVA session implementation\n");
  }
  return session;
}

}  // namespace zod::ocra::impl
