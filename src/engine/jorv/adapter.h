// The life cycle that the FINT and the MVR adapter share. Each adds its own queries and Process.
//
//   state          entered by                              allows
//   uninitialised  construction                            Init; every other operation returns 1
//   no engine      Init, Release, a failed Acquire         RegisterBuf, DeRegisterBufs, Acquire
//   idle           Acquire, Wait, ExitSleep                Process, Vote, EnterSleep
//   pending        an asynchronous Process                 Wait, Vote, EnterSleep (which waits first)
//   asleep         EnterSleep                              Vote, ExitSleep
//
// Release, Acquire and destruction are possible in every state, and finish a pending run.
// One thread at a time drives an adapter. Statuses: 0 success, 1 failure.
#pragma once

#include <array>
#include <cstdint>
#include <memory>

#include "engine/jorv/types.h"

namespace zod::hw {

class EngineImpl;
struct EngineLibrary;

class Adapter {
 public:
  static constexpr uint32_t kMaxBufs = 20;

  Adapter(const Adapter&) = delete;
  Adapter& operator=(const Adapter&) = delete;

  int32_t Init();

  // The table of metadata buffers, which reaches the engine with the next Acquire.
  int32_t RegisterBuf(const BufDesc& buf);
  int32_t DeRegisterBufs();

  // `config_buf` satisfies GetConfigBufProp() and is the engine's until Release.
  int32_t Acquire(const BufDesc& config_buf);
  void Release();

  // Returns the status of the pending run, 0 without one, and stores it too unless `status` is null.
  int32_t Wait(Status* status);

  int32_t Vote(const VoteParams& vote);
  int32_t EnterSleep();
  int32_t ExitSleep();

 protected:
  explicit Adapter(const EngineLibrary& library);
  ~Adapter();

  // A Process is CheckProcState, its own checks, a prepare call on handle(), then StartRun.
  int32_t CheckProcState() const;
  uintptr_t handle() const;
  int32_t StartRun(ProcMode mode);

 private:
  bool HasEngine() const;
  int32_t FinishPendingRun();

  const EngineLibrary& library_;
  std::unique_ptr<EngineImpl> impl_;
  std::array<BufDesc, kMaxBufs> bufs_;
  uint32_t num_bufs_ = 0;
  bool asleep_ = false;
  bool pending_ = false;
};

}  // namespace zod::hw
