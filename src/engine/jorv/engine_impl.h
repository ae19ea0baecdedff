// One engine of the JORV library behind its handle: every library call but Prepare, with its message.
// The two engines differ only in their EngineLibrary.
#pragma once

#include <cstdint>

#include "engine/jorv/types.h"

namespace zod::hw {

// Of configuration buffers, statistics buffers and frames.
inline constexpr uint32_t kEngineAddrAlign = 4096;

struct EngineLibrary {
  const char* name;  // in messages, like `wait_name`
  const char* wait_name;
  bool checks_null_config_buf;  // otherwise it is left to `alloc` to refuse one
  uint32_t (*config_buf_size)();
  uintptr_t (*alloc)(void* config_buf, uint32_t size);
  int32_t (*free)(uintptr_t handle);
  int32_t (*register_buf)(uintptr_t handle, void* buf, uint32_t size);
  int32_t (*update)(uintptr_t handle);
  int32_t (*wait)(uintptr_t handle);
  int32_t (*vote)(uintptr_t handle, uint32_t thread_hz, uint32_t total_hz, uint32_t bytes_per_s);
  int32_t (*vote_low_power)(uintptr_t handle, uint32_t low_power);
};

class EngineImpl {
 public:
  explicit EngineImpl(const EngineLibrary& library) : library_(library) {}
  ~EngineImpl();
  EngineImpl(const EngineImpl&) = delete;
  EngineImpl& operator=(const EngineImpl&) = delete;

  bool IsEngineAllocated() const { return handle_ != 0; }
  uintptr_t handle() const { return handle_; }

  int32_t AllocEngineImpl(const BufDesc& config_buf);
  void ReleaseEngineImpl();  // forgets the handle whatever the library says
  int32_t RegisterBufImpl(const BufDesc& buf);
  int32_t UpdateImpl();
  int32_t WaitImpl();
  int32_t VoteImpl(const VoteParams& vote);
  int32_t EnterSleepImpl();
  int32_t ExitSleepImpl();

 private:
  const EngineLibrary& library_;
  uintptr_t handle_ = 0;
};

}  // namespace zod::hw
