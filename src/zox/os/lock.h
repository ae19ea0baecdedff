// Locks and semaphores.
//
//   Mutex    an OS mutex; with `adaptive_spin` it spins briefly before it blocks
//   CMutex   the same over an OS mutex that lives elsewhere, such as a process-wide one
//   FMutex   a futex mutex: never enters the OS while uncontended
//   Sem      an OS semaphore, with the same optional spin
//   FSem     a futex semaphore: never enters the OS while nobody sleeps
//
// Take a mutex with `zox::LockGuard guard(mutex);`. No mutex is recursive. Whatever a thread wrote
// before an unlock or an up is visible after the matching lock or down.
#pragma once

#include <atomic>
#include <cstdint>

#include "mosk.h"
#include "zox/os/log.h"
#include "zox/types.h"

namespace zox {
struct FSem;
}

// The contended paths: each spins with growing pauses, some 50 000 cycles in all, and then sleeps.
// All return 0.
ZOX_API int zox_mutex_impl_lock_adaptive_spin(mosk_mutex_t* mutex);
ZOX_API int zox_sem_impl_down_adaptive_spin(mosk_sem_t* sem);
ZOX_API int zox_fmutex_impl_lock_main_(std::atomic<uint32_t>* state);
ZOX_API int zox_fsem_impl_down_main_(zox::FSem* sem);

namespace zox {

struct CMutex {
  explicit CMutex(mosk_mutex_t* mutex, bool spin = false) : os_mutex(mutex), adaptive_spin(spin) {}

  int Lock() {
    if (adaptive_spin) return zox_mutex_impl_lock_adaptive_spin(os_mutex);
    mosk_mutex_lock(os_mutex);
    return ZOX_OK;
  }
  void Unlock() { mosk_mutex_unlock(os_mutex); }

  mosk_mutex_t* os_mutex;
  bool adaptive_spin;
};

struct Mutex {
  Mutex() : Mutex(false) {}
  explicit Mutex(bool spin) : adaptive_spin(spin) { mosk_mutex_init(&os_mutex); }
  ~Mutex() {
    if (init_status == ZOX_OK) mosk_mutex_destroy(&os_mutex);
  }
  Mutex(const Mutex&) = delete;
  Mutex& operator=(const Mutex&) = delete;

  int Lock() { return CMutex(&os_mutex, adaptive_spin).Lock(); }
  void Unlock() { mosk_mutex_unlock(&os_mutex); }

  mosk_mutex_t os_mutex;
  int32_t init_status = ZOX_OK;
  bool adaptive_spin;
};

struct FMutex {
  static constexpr uint32_t kFree = 0;
  static constexpr uint32_t kLocked = 1;
  static constexpr uint32_t kContended = 2;  // locked, and a waiter may sleep

  int Lock() {
    uint32_t expected = kFree;
    if (state.compare_exchange_strong(expected, kLocked, std::memory_order_acquire)) return ZOX_OK;
    return zox_fmutex_impl_lock_main_(&state);
  }

  void Unlock() {
    if (state.fetch_sub(1, std::memory_order_release) == kLocked) return;
    state.store(kFree, std::memory_order_release);
    mosk_futex_wake(&state, 1);
  }

  std::atomic<uint32_t> state{kFree};
  int32_t init_status = ZOX_OK;
};

// Holds a Mutex, CMutex or FMutex until the end of the scope, or until Unlock().
template <typename M>
class LockGuard {
 public:
  explicit LockGuard(M& mutex) : mutex_(&mutex) { Lock(); }
  ~LockGuard() { Unlock(); }
  LockGuard(const LockGuard&) = delete;
  LockGuard& operator=(const LockGuard&) = delete;

  void Unlock() {
    if (owns_) mutex_->Unlock();
    owns_ = false;
  }

 private:
  void Lock() {
    const int status = mutex_->Lock();
    if (status != ZOX_OK) ZOX_LOG(ZOX_LOG_FATAL, "%s: Failed to lock mutex, ret: %d\n", __func__, status);
  }

  M* mutex_;
  bool owns_ = true;
};

// A waiter may destroy a Sem as soon as its Down() returns.
struct Sem {
  Sem() : Sem(0) {}
  explicit Sem(uint32_t count, bool spin = false) : adaptive_spin(spin) { mosk_sem_init_val(&os_sem, count); }
  ~Sem() {
    if (init_status == ZOX_OK) mosk_sem_destroy(&os_sem);
  }
  Sem(const Sem&) = delete;
  Sem& operator=(const Sem&) = delete;

  int Down() { return adaptive_spin ? zox_sem_impl_down_adaptive_spin(&os_sem) : mosk_sem_down(&os_sem); }
  int Up() { return mosk_sem_add(&os_sem, 1); }

  mosk_sem_t os_sem;
  int32_t init_status = ZOX_OK;
  bool adaptive_spin;
};

// Unlike a Sem, an FSem must live until every Up() has returned.
//
// Up() raises `count` and then reads `waiters`; a sleeper raises `waiters` and then reads `count`.
// Only sequential consistency makes sure that one of them sees the other, so that no wake is lost.
struct FSem {
  bool TryDown() {
    uint32_t seen = count.load();
    while (seen != 0) {
      if (count.compare_exchange_weak(seen, seen - 1)) return true;
    }
    return false;
  }

  int Down() { return TryDown() ? ZOX_OK : zox_fsem_impl_down_main_(this); }

  void Up() {
    count.fetch_add(1);
    if (waiters.load() != 0) mosk_futex_wake(&count, 1);
  }

  std::atomic<uint32_t> count{0};
  std::atomic<uint32_t> waiters{0};  // threads in the futex wait, or about to enter it
  int32_t init_status = ZOX_OK;
};

}  // namespace zox
