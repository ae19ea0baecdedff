/*
 * Checks the threads, locks, semaphores, vector contexts and memory pools behind mosk.h by calling
 * them directly, mostly with real threads. The thread tests follow an id from creation through
 * join to the point where it is no longer accepted. Tests that change the simulated platform call
 * platform_reset first, because its settings are shared by the whole process.
 */
#include "mosk.h"

#include <gtest/gtest.h>

#include <memory>
#include <thread>

#include "platform_test.h"

namespace {

TEST(MoskThread, JoinGivesTheExitStatusOnce) {
  const mosk_thread_attr_t attr;
  const auto returns = [](void*) {};
  const auto exits = [](void*) { mosk_thread_exit(-3); };
  uint32_t returned = 0, exited = 0;
  ASSERT_EQ(mosk_thread_create(&returned, &attr, returns, nullptr), 0);
  ASSERT_EQ(mosk_thread_create(&exited, &attr, exits, nullptr), 0);

  // 99 is a status that neither thread gives, so the 0 below must have been written by the join.
  int status = 99;
  EXPECT_EQ(mosk_thread_join(returned, &status), 0);
  EXPECT_EQ(status, 0);
  EXPECT_EQ(mosk_thread_join(exited, &status), 0);
  EXPECT_EQ(status, -3);
  // The first join used up the id. Joining oneself must also fail at once, as it would otherwise
  // wait forever.
  EXPECT_NE(mosk_thread_join(exited, &status), 0);
  EXPECT_NE(mosk_thread_join(mosk_thread_get_id(), &status), 0);
  EXPECT_EQ(mosk_thread_get_priority(exited), -1);
}

TEST(MoskThread, KnowsItsIdNameAndPriorityAndHasRoomWhateverStackItWasGiven) {
  struct Seen {
    uint32_t id;
    int priority;
    char name[16];
    size_t stack_size;
  } seen = {};
  // Runs on the new thread, since pthread_self has to mean that thread. The join below makes it
  // safe to read what was stored in seen.
  const auto look = [](void* arg) {
    auto& seen = *static_cast<Seen*>(arg);
    seen.id = mosk_thread_get_id();
    seen.priority = mosk_thread_get_priority(seen.id);
    pthread_getname_np(pthread_self(), seen.name, sizeof(seen.name));
    pthread_attr_t native;
    pthread_getattr_np(pthread_self(), &native);
    pthread_attr_getstacksize(&native, &seen.stack_size);
    pthread_attr_destroy(&native);
  };
  // A stack of 64 bytes could not run the function; the thread must get at least 1 MiB whatever
  // the attributes say.
  uint64_t tiny_stack[8];
  const mosk_thread_attr_t attr = {"worker", 42, sizeof(tiny_stack), tiny_stack};
  uint32_t id = 0;
  ASSERT_EQ(mosk_thread_create(&id, &attr, look, &seen), 0);
  ASSERT_EQ(mosk_thread_join(id, nullptr), 0);

  EXPECT_EQ(seen.id, id);
  EXPECT_EQ(seen.priority, 42);
  EXPECT_STREQ(seen.name, "worker");
  EXPECT_GE(seen.stack_size, 1u << 20);
}

TEST(MoskThread, ThreadsOfTheHostHaveAnIdAndAPriorityWhileTheyLive) {
  uint32_t other = 0;
  // The thread has ended by the time its priority is asked for, hence the -1 below.
  std::thread([&] { other = mosk_thread_get_id(); }).join();
  const uint32_t own = mosk_thread_get_id();
  EXPECT_NE(own, other);
  EXPECT_EQ(own, mosk_thread_get_id());
  EXPECT_EQ(mosk_thread_get_priority(own), 100);
  EXPECT_EQ(mosk_thread_get_priority(other), -1);
}

TEST(MoskSync, ABroadcastWakesTheWaitersOfACondition) {
  static mosk_mutex_t mutex = MOSK_MUTEX_INIT;
  mosk_cond_t cond;
  mosk_cond_init(&cond);
  bool open = false;
  // Held until the wait releases it, so the opener cannot set open before this thread is waiting.
  mosk_mutex_lock(&mutex);
  std::thread opener([&] {
    mosk_mutex_lock(&mutex);
    open = true;
    mosk_cond_broadcast(&cond);
    mosk_mutex_unlock(&mutex);
  });
  while (!open) mosk_cond_wait(&cond, &mutex);
  // The wait returns with the mutex locked again, and a try fails even for the thread that holds
  // it.
  EXPECT_NE(mosk_mutex_try_lock(&mutex), 0);
  mosk_mutex_unlock(&mutex);
  opener.join();
  mosk_cond_destroy(&cond);
}

TEST(MoskSync, ASemaphoreCountsAndMayBeDestroyedByItsWaiter) {
  for (int round = 0; round < 50; ++round) {
    auto sem = std::make_unique<mosk_sem_t>();
    // One unit at the start and two added make three successful tries; the fourth finds none.
    mosk_sem_init_val(sem.get(), 1);
    mosk_sem_add(sem.get(), 2);
    for (int unit = 0; unit < 3; ++unit) ASSERT_EQ(mosk_sem_try_down(sem.get()), 0);
    ASSERT_NE(mosk_sem_try_down(sem.get()), 0);

    std::thread poster(mosk_sem_add, sem.get(), 1);
    EXPECT_EQ(mosk_sem_down(sem.get()), 0);
    // The poster may still be inside mosk_sem_add when the semaphore is destroyed and freed, so
    // that function must not touch it once the waiter can go on. Fifty rounds give this overlap a
    // chance to happen.
    mosk_sem_destroy(sem.get());
    sem.reset();
    poster.join();
  }
}

TEST(MoskProcessor, HasOneToEightVectorContextsUnlessATestSaysNone) {
  platform_reset();
  // The forced result holds for one call: the first count is 0, the next is the ordinary one.
  platform_fail("mosk_sebu_get_units", 0, 0);
  EXPECT_EQ(sebu_contexts(), 0u);
  EXPECT_GE(sebu_contexts(), 1u);
  EXPECT_LE(sebu_contexts(), 8u);
}

TEST(MoskMemory, RegionsComeOutOfWhatTheNamedPoolHasLeft) {
  platform_reset();
  // Of 12288 bytes the first region takes 8192. The 4096 left are too few for the second until the
  // first is deleted.
  platform_set_pool_size(3 * 4096);
  mosk_mem_pool_t pool;
  EXPECT_NE(mosk_mem_pool_attach("OTHER_POOL", &pool), 0);
  ASSERT_EQ(mosk_mem_pool_attach("DEFAULT_PHYSPOOL", &pool), 0);

  mosk_mem_region_attr_t attr;
  mosk_mem_region_attr_init(&attr);
  mosk_mem_region_t first, second;
  ASSERT_EQ(mosk_mem_region_create(&first, 8192, pool, &attr), 0);
  EXPECT_NE(mosk_mem_region_create(&second, 8192, pool, &attr), 0);
  EXPECT_EQ(mosk_mem_region_delete(first), 0);
  EXPECT_NE(mosk_mem_region_delete(first), 0);
  ASSERT_EQ(mosk_mem_region_create(&second, 8192, pool, &attr), 0);
  EXPECT_EQ(mosk_mem_region_delete(second), 0);
  platform_reset();
}

}  // namespace
