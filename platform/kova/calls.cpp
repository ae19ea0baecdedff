// The exported calls. A handle is the address of a Session or of an Instance.
#include <exception>

#include "kova.h"
#include "kova/command.h"
#include "kova/config.h"
#include "kova/session.h"
#include "platform_test.h"

using kova::Instance;
using kova::Session;

namespace {

// In all of these, `call` is the exported name, under which tests count it and make it fail.

// Gives `operation` the object behind the handle.
template <class Object, class Operation>
int32_t Call(const char* call, uintptr_t handle, Operation operation) {
  // Comes before the check of the handle, so that a call with a zero handle is counted as well. A
  // forced status is returned without touching the object.
  if (const auto forced = platform_enter(call)) return *forced;
  if (handle == 0) return KOVA_BAD_ARGUMENT;
  // Running out of memory becomes a status here, so this exception does not leave the exported
  // call.
  try {
    return operation(*reinterpret_cast<Object*>(handle));
  } catch (const std::bad_alloc&) {
    return KOVA_NO_MEMORY;
  }
}

// The status of Call is dropped, since the caller gets a handle and no code. A forced failure, a
// zero session, an unreadable configuration and a lack of memory all leave `instance` null and so
// return 0. Adopt takes over the new object, so the session owns it from then on.
template <class Kind, class Config>
uintptr_t InitInstance(const char* call, uintptr_t handle, const std::optional<Config>& config, KovaDone done) {
  Instance* instance = nullptr;
  Call<Session>(call, handle, [&](Session& session) {
    if (config) instance = session.Adopt(std::make_unique<Kind>(session, done, *config));
    return KOVA_OK;
  });
  // This must be the address of the Instance and not of the derived object, because CallInstance
  // turns the handle straight back into an Instance.
  return reinterpret_cast<uintptr_t>(instance);
}

// Refuses an instance of the other kind.
template <class Kind, class Operation>
int32_t CallInstance(const char* call, uintptr_t handle, Operation operation) {
  return Call<Instance>(call, handle, [&](Instance& instance) -> int32_t {
    // The cast looks at the real type, so a scaler's handle given to an optical flow call ends in
    // KOVA_BAD_ARGUMENT.
    Kind* const kind = dynamic_cast<Kind*>(&instance);
    return kind != nullptr ? operation(*kind) : KOVA_BAD_ARGUMENT;
  });
}

// Goes through the session, which has owned the instance since Adopt, and not through a delete.
int32_t DeInit(Instance& instance) {
  instance.session().Remove(&instance);
  return KOVA_OK;
}

}  // namespace

// ---- Sessions ----

uintptr_t kovaCreateSession(KovaSessionCallback callback, void* context, const _kovaConfigSession* config) {
  // The configuration must be there, but nothing in it is read. Any forced status gives a zero
  // handle.
  if (platform_enter(__func__) || config == nullptr) return 0;
  try {
    // The session has no other owner: it lives until kovaDeleteSession gets this handle.
    return reinterpret_cast<uintptr_t>(new Session(callback, context));
  } catch (const std::exception&) {  // no memory, or no thread
    return 0;
  }
}

int32_t kovaStartSession(uintptr_t handle) {
  return Call<Session>(__func__, handle, [](Session& session) {
    session.Start();
    return KOVA_OK;
  });
}

int32_t kovaStopSession(uintptr_t handle) {
  return Call<Session>(__func__, handle, [](Session& session) {
    session.Stop();
    return KOVA_OK;
  });
}

// Does not go through Call, so that the session is deleted even when a test forces a failure.
// Deleting a null pointer does nothing, and a zero handle is then reported as a bad argument.
int32_t kovaDeleteSession(uintptr_t handle) {
  const auto forced = platform_enter(__func__);
  delete reinterpret_cast<Session*>(handle);
  return forced.value_or(handle != 0 ? KOVA_OK : KOVA_BAD_ARGUMENT);
}

// ---- Memory and images ----

int32_t kovaMemAlloc(uintptr_t handle, uint32_t size, uint32_t type, _kovaMem** mem) {
  // The four memory calls return the session's own status, while starting and stopping report
  // KOVA_OK once done.
  return Call<Session>(__func__, handle, [&](Session& session) { return session.Allocate(size, type, mem); });
}

int32_t kovaMemFree(uintptr_t handle, _kovaMem* mem) {
  return Call<Session>(__func__, handle, [&](Session& session) { return session.Free(mem); });
}

int32_t kovaMemRegister(uintptr_t handle, _kovaMem* mem) {
  return Call<Session>(__func__, handle, [&](Session& session) { return session.Register(mem); });
}

int32_t kovaMemDeregister(uintptr_t handle, _kovaMem* mem) {
  return Call<Session>(__func__, handle, [&](Session& session) { return session.Deregister(mem); });
}

// Works without a session. The pointer is checked here, the format and size in DescribeCompressed.
int32_t kovaQueryImageInfo(uint32_t format, uint32_t width, uint32_t height, _kovaImageInfo* info) {
  if (const auto forced = platform_enter(__func__)) return *forced;
  return info != nullptr ? kova::DescribeCompressed(format, width, height, *info) : KOVA_BAD_ARGUMENT;
}

// ---- Scaler ----

int32_t kovaScaledownQueryConfigIndices(const char* const* names, kovaConfigList* list) {
  if (const auto forced = platform_enter(__func__)) return *forced;
  return kova::QueryIndices(kova::kScaler, names, list);
}

// An empty result of reading the configuration still reaches InitInstance, so the call is counted
// before it returns 0.
uintptr_t kovaInitScaledown(uintptr_t session, const kovaConfigList* config, KovaDone done, uint32_t /*reserved*/) {
  return InitInstance<kova::Scaler>(__func__, session, kova::ReadScalerConfig(config), done);
}

// Runs the command before returning and so has no request to hand over. The filter comes from the
// run configuration, which only this variant takes.
int32_t kovaScaledown_Sync(uintptr_t handle, const _kovaImage* src, const _kovaImage* dst,
                           const kovaConfigList* run_config) {
  return CallInstance<kova::Scaler>(__func__, handle, [&](kova::Scaler& scaler) -> int32_t {
    if (src == nullptr || dst == nullptr) return KOVA_BAD_ARGUMENT;
    return scaler.session().RunNow(scaler.MakeCommand(*src, *dst, kova::AsksForBilinear(run_config), nullptr));
  });
}

// Null images are refused at once, because MakeCommand takes references. Unsuitable images are
// not: they leave an objection in the command, which Scaler::Run returns later. With no run
// configuration, bilinear is off.
int32_t kovaScaledown_Async(uintptr_t handle, const _kovaImage* src, const _kovaImage* dst, uint32_t /*reserved*/,
                            void* request) {
  return CallInstance<kova::Scaler>(__func__, handle, [&](kova::Scaler& scaler) -> int32_t {
    if (src == nullptr || dst == nullptr) return KOVA_BAD_ARGUMENT;
    return scaler.session().Submit(scaler.MakeCommand(*src, *dst, /*bilinear=*/false, request));
  });
}

int32_t kovaDeInitScaledown(uintptr_t handle) { return CallInstance<kova::Scaler>(__func__, handle, DeInit); }

// ---- Optical flow ----

int32_t kovaOFQueryConfigIndices(const char* const* names, kovaConfigList* list) {
  if (const auto forced = platform_enter(__func__)) return *forced;
  return kova::QueryIndices(kova::kFlow, names, list);
}

// The record and the reserved argument are ignored; only the configuration shapes the instance.
uintptr_t kovaInitOF(uintptr_t session, const kovaConfigList* config, const kovaOFInitRecord* /*record*/, KovaDone done,
                     uint32_t /*reserved*/) {
  return InitInstance<kova::OpticalFlow>(__func__, session, kova::ReadFlowConfig(config), done);
}

// The output structure must be present, while its buffers are judged in MakeCommand. The reuse
// argument has no effect.
int32_t kovaOF_Async(uintptr_t handle, const _kovaImage* ref, const _kovaImage* cur, uint32_t /*reuse*/,
                     const kovaOFOutput* output, uint32_t /*reserved*/, void* request) {
  return CallInstance<kova::OpticalFlow>(__func__, handle, [&](kova::OpticalFlow& flow) -> int32_t {
    if (ref == nullptr || cur == nullptr || output == nullptr) return KOVA_BAD_ARGUMENT;
    return flow.session().Submit(flow.MakeCommand(*ref, *cur, *output, request));
  });
}

int32_t kovaDeInitOF(uintptr_t handle) { return CallInstance<kova::OpticalFlow>(__func__, handle, DeInit); }
