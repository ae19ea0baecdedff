// The exported calls of both engines. A handle is the address of a Device.
#include <exception>
#include <utility>

#include "jorv.h"
#include "jorv/block_checks.h"
#include "jorv/device.h"
#include "jorv/frc_engine.h"
#include "jorv/mvr_engine.h"
#include "platform_test.h"

namespace jorv {
namespace {

constexpr uint32_t kMvrStatusBufferSize = 4096;

// FrcJob holds a single block. The engine sees only the copy in param_, so the caller may reuse
// its own block as soon as Prepare returns.
class FrcJob final : public Job {
 public:
  const char* name() const override { return "frc"; }

  int32_t Prepare(const JorvfrcParam& param) {
    // The verdict overwrites the earlier one, so a rejected block also cancels an accepted block
    // that was still waiting. The copy below is made either way, but Run cannot reach it while
    // prepared_ is false.
    prepared_ = IsPossible(param);
    param_ = param;
    return prepared_ ? JORV_OK : JORV_BAD_ARGUMENT;
  }

  // Clearing the flag on the way out makes a second Update without a new Prepare fail with
  // JORV_BAD_STATE.
  bool TakePrepared() override { return std::exchange(prepared_, false); }
  int32_t Run() override { return engine_.Run(param_); }

 private:
  FrcEngine engine_;
  JorvfrcParam param_ = {};
  bool prepared_ = false;
};

class MvrJob final : public Job {
 public:
  const char* name() const override { return "mvr"; }

  // Every block begins a new run, except the second of a both-passes pair.
  int32_t Prepare(const JorvmvrParam& param, bool full_size) {
    // The state is emptied before any check, so each early return below leaves nothing prepared. A
    // bad second block therefore discards the first one too, and the pair has to start over.
    const State before = std::exchange(state_, State::kEmpty);
    if (!IsPossible(param, full_size)) return JORV_BAD_ARGUMENT;
    // With both_passes set, a first block goes to passes_[0] and leaves kAwaitsPass2; the pass 2
    // block then goes to passes_[1], num_passes_ becomes 2 and the state kComplete. Without
    // both_passes, even a pass 2 block stands alone in passes_[0] and is complete at once.
    const bool second_of_pair = param.both_passes && param.pass == JORVMVR_PASS_2;
    if (second_of_pair && before != State::kAwaitsPass2) return JORV_BAD_STATE;
    num_passes_ = second_of_pair ? 2 : 1;
    passes_[num_passes_ - 1] = {param, full_size};
    state_ = param.both_passes && !second_of_pair ? State::kAwaitsPass2 : State::kComplete;
    return JORV_OK;
  }

  // Half a pair does not count as a run, and asking for it here throws it away.
  bool TakePrepared() override { return std::exchange(state_, State::kEmpty) == State::kComplete; }

  // A run that fails leaves the outputs of both passes untouched.
  int32_t Run() override {
    // All passes are checked before the first one runs. Checking inside the second loop would let
    // pass 1 write its outputs before pass 2 turned out to be unreadable.
    for (uint32_t i = 0; i < num_passes_; ++i) {
      if (!MvrEngine::CanRead(passes_[i].param, passes_[i].full_size)) return JORV_BAD_FRAME;
    }
    for (uint32_t i = 0; i < num_passes_; ++i) engine_.Run(passes_[i].param, passes_[i].full_size);
    return JORV_OK;
  }

 private:
  enum class State { kEmpty, kAwaitsPass2, kComplete };
  struct Pass {
    JorvmvrParam param;
    bool full_size;
  };

  MvrEngine engine_;
  Pass passes_[2] = {};
  uint32_t num_passes_ = 0;
  State state_ = State::kEmpty;
};

// In all of these, `call` is the exported name, under which tests count it and make it fail.

template <class EngineJob>
uintptr_t Alloc(const char* call, const void* config_buffer, uint32_t size) {
  // platform_enter comes first so that calls with bad arguments are counted too. A forced status
  // of whatever value gives the handle 0. The config buffer is only checked, not used.
  if (platform_enter(call) || config_buffer == nullptr || size < kConfigBufferSize) return 0;
  try {
    // The handle owns the Device until Free deletes it. Exceptions stop here, because callers of
    // the exported functions only expect a 0.
    return reinterpret_cast<uintptr_t>(new Device(std::make_unique<EngineJob>()));
  } catch (const std::exception&) {  // no memory, or no thread
    return 0;
  }
}

int32_t Free(const char* call, uintptr_t handle) {
  // A forced status replaces only the result: the device is still deleted, so its thread does not
  // outlive a test that makes this call fail. Deleting a zero handle does nothing.
  const auto forced = platform_enter(call);
  delete reinterpret_cast<Device*>(handle);
  return forced.value_or(handle != 0 ? JORV_OK : JORV_BAD_ARGUMENT);
}

int32_t Wait(const char* call, uintptr_t handle) {
  const auto forced = platform_enter(call);
  // The wait happens even if a status is forced. Otherwise the device would still count as
  // started, and later Prepare and Update calls would be refused.
  const int32_t status = handle != 0 ? reinterpret_cast<Device*>(handle)->Wait() : JORV_BAD_ARGUMENT;
  return forced.value_or(status);
}

template <class Operation, class... Args>
int32_t Call(const char* call, uintptr_t handle, Operation operation, Args... args) {
  // Unlike in Free and Wait, a forced status skips the operation, so the device stays as it was.
  if (const auto forced = platform_enter(call)) return *forced;
  if (handle == 0) return JORV_BAD_ARGUMENT;
  return (reinterpret_cast<Device*>(handle)->*operation)(args...);
}

template <class EngineJob, class Param, class... Args>
int32_t Prepare(const char* call, uintptr_t handle, const Param* param, Args... args) {
  if (const auto forced = platform_enter(call)) return *forced;
  if (handle == 0 || param == nullptr) return JORV_BAD_ARGUMENT;
  // The block is reported before the idle check, so blocks refused for their state or their
  // content are reported as well.
  PlatformSink<Param>::Report(*param);
  // A null job keeps the block from being replaced while the device's thread may still be reading
  // it in Run.
  Job* const job = reinterpret_cast<Device*>(handle)->IdleJob();
  if (job == nullptr) return JORV_BAD_STATE;
  // The cast is unchecked. It holds only if the handle came from Alloc with the same EngineJob, so
  // the Prepare and Alloc calls of one engine must name the same job type.
  return static_cast<EngineJob*>(job)->Prepare(*param, args...);
}

}  // namespace
}  // namespace jorv

using jorv::Device;

// ---- FINT ----

uint32_t u32JorvfrcWrapper_GetConfigBuffSize() { return jorv::kConfigBufferSize; }

// __func__ has to be evaluated in the exported function itself; inside the shared template it
// would give the template's name.
uintptr_t hJorvfrcWrapper_AllocJorvfrc(void* config_buffer, uint32_t size) {
  return jorv::Alloc<jorv::FrcJob>(__func__, config_buffer, size);
}

int32_t nJorvfrcWrapper_FreeJorvfrc(uintptr_t handle) { return jorv::Free(__func__, handle); }

int32_t nJorvfrcWrapper_MetaBuf_Register(uintptr_t handle, void* buffer, uint32_t /*size*/) {
  return jorv::Call(__func__, handle, &Device::RegisterBuffer, buffer);
}

int32_t nJorvfrcWrapper_Prepare(uintptr_t handle, const JorvfrcParam* param) {
  return jorv::Prepare<jorv::FrcJob>(__func__, handle, param);
}

int32_t nJorvfrcWrapper_Update(uintptr_t handle) { return jorv::Call(__func__, handle, &Device::Update); }

int32_t nJorvfrcWrapper_Wait(uintptr_t handle) { return jorv::Wait(__func__, handle); }

int32_t nJorvfrcWrapper_VoteforClkBw_2(uintptr_t handle, uint32_t thread_hz, uint32_t total_hz, uint32_t bytes_per_s) {
  return jorv::Call(__func__, handle, &Device::Vote, thread_hz, total_hz, bytes_per_s);
}

int32_t nJorvfrcWrapper_VoteforLPM(uintptr_t handle, uint32_t low_power) {
  return jorv::Call(__func__, handle, &Device::SetLowPower, low_power != 0);
}

// ---- MVR ----

uint32_t u32JorvmvrWrapper_GetConfigBuffSize() { return jorv::kConfigBufferSize; }

uint32_t u32JorvmvrWrapper_GetStatusBuffSize() { return jorv::kMvrStatusBufferSize; }

uintptr_t hJorvmvrWrapper_AllocJorvmvr(void* config_buffer, uint32_t size) {
  return jorv::Alloc<jorv::MvrJob>(__func__, config_buffer, size);
}

int32_t nJorvmvrWrapper_FreeJorvmvr(uintptr_t handle) { return jorv::Free(__func__, handle); }

int32_t nJorvmvrWrapper_MetaBuf_Register(uintptr_t handle, void* buffer, uint32_t /*size*/) {
  return jorv::Call(__func__, handle, &Device::RegisterBuffer, buffer);
}

// full_size travels through the argument pack to MvrJob::Prepare; any nonzero value counts as
// true.
int32_t nJorvmvrWrapper_Prepare(uintptr_t handle, const JorvmvrParam* param, uint32_t full_size) {
  return jorv::Prepare<jorv::MvrJob>(__func__, handle, param, full_size != 0);
}

int32_t nJorvmvrWrapper_Update(uintptr_t handle) { return jorv::Call(__func__, handle, &Device::Update); }

int32_t nJorvmvrWrapper_Wait(uintptr_t handle) { return jorv::Wait(__func__, handle); }

int32_t nJorvmvrWrapper_VoteforClkBw_2(uintptr_t handle, uint32_t thread_hz, uint32_t total_hz, uint32_t bytes_per_s) {
  return jorv::Call(__func__, handle, &Device::Vote, thread_hz, total_hz, bytes_per_s);
}

int32_t nJorvmvrWrapper_VoteforLPM(uintptr_t handle, uint32_t low_power) {
  return jorv::Call(__func__, handle, &Device::SetLowPower, low_power != 0);
}
