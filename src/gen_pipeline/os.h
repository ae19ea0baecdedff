// What the pipeline library needs of the OS: assertions, names, ranked locks and thread options.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>

#include "zox/os/lock.h"
#include "zox/thread.h"

// Stops the program with "source:line condition", in every build. Source and line are the assertion's name in crash
// reports: a line that is written as a number stays as it is when the code moves.
#define GEN_PIPELINE_ASSERT(source, line, condition) \
  ((condition) ? void() : ::gen_pipeline::os::AssertionFailed(source, line, #condition))

namespace gen_pipeline {

struct ThreadOpts {
  enum PriorityMode : uint32_t { kOsDefault = 0, kInherit = 1, kExplicit = 2 };

  uint32_t priority_mode = kOsDefault;
  uint32_t priority = 0;    // with kExplicit
  uint32_t stack_size = 0;  // bytes; 0: the default
};

namespace os {

[[noreturn]] void AssertionFailed(const char* source, int line, const char* condition);

using Name = char[32];

// Cuts off what does not fit. A null name is an empty one.
template <size_t kSize>
void CopyName(char (&to)[kSize], const char* from) {
  size_t length = 0;
  for (; from != nullptr && length + 1 < kSize && from[length] != '\0'; ++length) to[length] = from[length];
  to[length] = '\0';
}

// The order of all locks of the library: a thread takes only a rank above every rank that it holds.
enum class Rank {
  kManager = 1,
  kQueuePush,
  kPool,
  kCtrlBlk,
  kTask,
  kQueuePending,
  kManagerCallback,
  kExecutor,
  kQueueReady,
  kExecutorIdle,
};

template <Rank kRank, typename Mutex = zox::FMutex>
struct RankedMutex : Mutex {};

// Set by tests only, since the thread sanitizer does not see the order of futex locks. It is called before a lock is
// taken (`taking`) and after it has been released.
inline std::atomic<void (*)(Rank rank, bool taking)> lock_hook{nullptr};

// Holds a lock until the end of the scope, or until Unlock(). It never touches a mutex after releasing it: another
// thread may have deleted its owner by then.
template <Rank kRank, typename Mutex>
class Guard {
 public:
  explicit Guard(RankedMutex<kRank, Mutex>& mutex) : guard_((Announce(true), mutex)) {}
  ~Guard() { Unlock(); }

  void Unlock() {
    if (!held_) return;
    held_ = false;
    guard_.Unlock();
    Announce(false);
  }

 private:
  static void Announce(bool taking) {
    if (const auto hook = lock_hook.load(std::memory_order_relaxed)) hook(kRank, taking);
  }

  zox::LockGuard<Mutex> guard_;
  bool held_ = true;
};

struct ThreadAttr {
  zox_thread_attr_t attr;
  uint32_t default_stack_size = 0;  // for options that name none
};

int ApplyThreadOpts(const ThreadOpts& opts, ThreadAttr& attr);

}  // namespace os
}  // namespace gen_pipeline
