// The contended paths of the locks: spin, then sleep.
#include "zox/os/lock.h"

#include <cstddef>

namespace {

// Pauses in processor cycles, one after each failed try: first a ramp, then kSteadyTries equal ones.
constexpr uint32_t kSteadyTries = 200;
constexpr uint32_t kRamp[] = {1, 3, 7, 15, 31, 63, 127};
constexpr uint32_t kSteadyPause = 255;
constexpr uint32_t kFMutexRamp[] = {1, 3, 7, 15, 31, 63, 127, 127, 255};
constexpr uint32_t kFMutexSteadyPause = 128;

// True as soon as `try_take` succeeds.
template <size_t kRampLength, typename TryTake>
bool Spin(const uint32_t (&ramp)[kRampLength], uint32_t steady_pause, TryTake try_take) {
  for (uint32_t i = 0; i < kRampLength + kSteadyTries; ++i) {
    if (try_take()) return true;
    mosk_core_pause(i < kRampLength ? ramp[i] : steady_pause);
  }
  return false;
}

}  // namespace

int zox_mutex_impl_lock_adaptive_spin(mosk_mutex_t* mutex) {
  if (!Spin(kRamp, kSteadyPause, [mutex] { return mosk_mutex_try_lock(mutex) == 0; })) mosk_mutex_lock(mutex);
  return ZOX_OK;
}

int zox_sem_impl_down_adaptive_spin(mosk_sem_t* sem) {
  if (!Spin(kRamp, kSteadyPause, [sem] { return mosk_sem_try_down(sem) == 0; })) mosk_sem_down(sem);
  return ZOX_OK;
}

int zox_fmutex_impl_lock_main_(std::atomic<uint32_t>* state) {
  using zox::FMutex;
  const auto try_lock = [state] {
    uint32_t seen = state->load(std::memory_order_relaxed);  // reading first leaves the holder its cache line
    return seen == FMutex::kFree && state->compare_exchange_strong(seen, FMutex::kLocked, std::memory_order_acquire);
  };
  if (Spin(kFMutexRamp, kFMutexSteadyPause, try_lock) || try_lock()) return ZOX_OK;

  // A lock taken from here on counts as contended: others may still sleep, and the unlock must wake one.
  while (state->exchange(FMutex::kContended, std::memory_order_acquire) != FMutex::kFree) {
    mosk_futex_wait(state, FMutex::kContended);
  }
  return ZOX_OK;
}

int zox_fsem_impl_down_main_(zox::FSem* sem) {
  if (Spin(kRamp, kSteadyPause, [sem] { return sem->TryDown(); }) || sem->TryDown()) return ZOX_OK;

  sem->waiters.fetch_add(1);
  while (!sem->TryDown()) mosk_futex_wait(&sem->count, 0);
  sem->waiters.fetch_sub(1);
  return ZOX_OK;
}
