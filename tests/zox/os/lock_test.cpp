/*
 * Exercises the mutexes, semaphores and the scoped guard, first under contention and then call by
 * call. The contention tests let four threads add to a plain counter, where a lost update shows in
 * the total. The others hold a lock, wait until a second thread has made a certain platform call,
 * and then release it, so the outcome does not depend on timing.
 */
#include "zox/os/lock.h"

#include <gtest/gtest.h>

#include <thread>
#include <vector>

#include "support/await_calls.h"
#include "support/log_capture.h"

namespace {

// Four threads add 100 000 each to a plain counter; `guarded` runs what it is given under a lock.
template <typename Guarded>
int CountInFourThreads(Guarded guarded) {
  int counter = 0;
  std::vector<std::thread> threads;
  for (int t = 0; t < 4; ++t) {
    threads.emplace_back([&] {
      for (int i = 0; i < 100000; ++i) guarded([&] { ++counter; });
    });
  }
  for (std::thread& thread : threads) thread.join();
  return counter;
}

template <typename M>
int CountUnderMutex(M&& mutex) {
  return CountInFourThreads([&](auto work) {
    // Held until the lambda returns, and so released after the work is done.
    const zox::LockGuard guard(mutex);
    work();
  });
}

template <typename S>
int CountUnderSemaphore(S&& sem) {
  // The semaphore comes in with a count of 0. This first Up lets one thread through at a time;
  // without it all four would block.
  sem.Up();
  return CountInFourThreads([&](auto work) {
    sem.Down();
    work();
    sem.Up();
  });
}

TEST(Lock, EveryMutexExcludesAndPublishes) {
  static mosk_mutex_t os_mutex = MOSK_MUTEX_INIT;
  EXPECT_EQ(CountUnderMutex(zox::Mutex()), 400000);
  EXPECT_EQ(CountUnderMutex(zox::Mutex(/*spin=*/true)), 400000);
  EXPECT_EQ(CountUnderMutex(zox::CMutex(&os_mutex)), 400000);
  EXPECT_EQ(CountUnderMutex(zox::FMutex()), 400000);
}

TEST(Lock, EverySemaphoreExcludesAndPublishes) {
  EXPECT_EQ(CountUnderSemaphore(zox::Sem()), 400000);
  EXPECT_EQ(CountUnderSemaphore(zox::Sem(0, /*spin=*/true)), 400000);
  EXPECT_EQ(CountUnderSemaphore(zox::FSem()), 400000);
}

TEST(Lock, OneThreadAloneMakesNoFutexCall) {
  platform_reset();
  zox::FMutex mutex;
  {
    const zox::LockGuard guard(mutex);
    // State 1 is held with nobody waiting, and 2, seen in the next test, is held with a possible
    // sleeper. An unlock from 1 therefore needs no wake.
    EXPECT_EQ(mutex.state, 1u);
  }
  EXPECT_EQ(mutex.state, 0u);

  zox::FSem sem;
  sem.Up();
  sem.Down();
  EXPECT_FALSE(sem.TryDown());
  EXPECT_EQ(platform_calls("mosk_futex_wait") + platform_calls("mosk_futex_wake"), 0u);
}

TEST(Lock, AnEarlyUnlockWakesTheSleeperOfAnFMutex) {
  platform_reset();
  zox::FMutex mutex;
  {
    zox::LockGuard guard(mutex);
    std::thread sleeper([&] { const zox::LockGuard second(mutex); });
    // Without this wait the unlock could come before the second thread tries, and the state would
    // never reach 2.
    test::AwaitCalls("mosk_futex_wait");
    EXPECT_EQ(mutex.state, 2u);
    guard.Unlock();
    sleeper.join();
  }
  EXPECT_EQ(mutex.state, 0u);
}

TEST(Lock, AnUpWakesTheSleeperOfAnFSem) {
  platform_reset();
  zox::FSem sem;
  std::thread sleeper([&] { sem.Down(); });
  test::AwaitCalls("mosk_futex_wait");
  sem.Up();
  sleeper.join();
  EXPECT_EQ(platform_calls("mosk_futex_wake"), 1u);
  EXPECT_EQ(sem.count, 0u);
  EXPECT_EQ(sem.waiters, 0u);
}

TEST(Lock, TheAdaptiveSpinTries207TimesAndThenBlocks) {
  zox::Mutex mutex(/*spin=*/true);
  zox::Sem sem(0, /*spin=*/true);
  zox::LockGuard guard(mutex);
  // The reset follows the guard's own lock, so that the counts below belong to the waiter alone.
  platform_reset();
  std::thread waiter([&] {
    const zox::LockGuard second(mutex);
    sem.Down();
  });
  // The blocking call comes after the last failed try. Releasing the mutex earlier could let a try
  // succeed and make the count smaller than 207. The semaphore is handled likewise.
  test::AwaitCalls("mosk_mutex_lock");
  guard.Unlock();
  test::AwaitCalls("mosk_sem_down");
  sem.Up();
  waiter.join();

  EXPECT_EQ(platform_calls("mosk_mutex_try_lock"), 207u);
  EXPECT_EQ(platform_calls("mosk_mutex_lock"), 1u);
  EXPECT_EQ(platform_calls("mosk_sem_try_down"), 207u);
  EXPECT_EQ(platform_calls("mosk_sem_down"), 1u);
}

TEST(Lock, AGuardReportsAFailedLockAndStillUnlocks) {
  // The guard needs no more than these two methods. It logs the 4 that Lock returns and still
  // calls Unlock once at the end of its scope.
  struct {
    int Lock() { return 4; }
    void Unlock() { ++unlocks; }
    int unlocks = 0;
  } broken;
  const LogCapture log;
  { const zox::LockGuard guard(broken); }
  EXPECT_EQ(log.Text(), "Lock: Failed to lock mutex, ret: 4\n");
  EXPECT_EQ(broken.unlocks, 1);
}

}  // namespace
