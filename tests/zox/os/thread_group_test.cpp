/*
 * Starts groups of worker threads, hands them jobs in rounds and checks that workers are joined
 * even after failures. Attributes are prepared first, the group is then started from them, and
 * jobs go to workers by index. A round must be waited for before the next one may begin. The
 * fixture prepares attributes for six threads but starts none, so a test can still change them.
 */
#include "zox/thread_group.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <set>

#include "mosk.h"
#include "platform_test.h"
#include "support/allocation_count.h"
#include "zox/os/lock.h"

namespace {

constexpr uint32_t kThreads = 6;

class ThreadGroup : public testing::Test {
 protected:
  void SetUp() override {
    platform_reset();
    ASSERT_EQ(zox_thread_group_attr_init(&attr_, kThreads), 0);
  }
  // Also runs for groups that were never started or are already destroyed, so the destroy has to
  // accept both. The group goes before its attributes.
  void TearDown() override {
    zox_thread_group_destroy(&group_);
    zox_thread_group_attr_destroy(&attr_);
  }

  int Start() { return zox_thread_group_init(&group_, &attr_, ZOX_THREAD_GROUP_OWN_STACKS); }

  // Runs `fn` on the first `count` workers, each with its own element of `results`, and waits.
  int RunOn(uint32_t count, zox_thread_fn_t fn, uint32_t (&results)[kThreads]) {
    // The jobs and results are the callers' locals. Waiting for the round keeps them alive until
    // the workers are done with them.
    zox_thread_job_t jobs[kThreads];
    for (uint32_t i = 0; i < kThreads; ++i) jobs[i] = {fn, &results[i]};
    return zox_thread_group_execute(&group_, jobs, count, ZOX_THREAD_GROUP_WAIT);
  }

  zox_thread_group_attr_t attr_ = {};
  zox_thread_group_t group_ = {};
};

void NoteThreadId(void* id) { *static_cast<uint32_t*>(id) = mosk_thread_get_id(); }
// A plain increment is enough because each worker has a counter of its own.
void Increment(void* counter) { ++*static_cast<uint32_t*>(counter); }

TEST_F(ThreadGroup, SharesAStackEvenly) {
  // 3145728 bytes over six threads are 524288 each. The refused call after it leaves these sizes
  // in place.
  EXPECT_EQ(zox_thread_group_attr_set_joint_stack_size(&attr_, 3145728), 0);
  EXPECT_EQ(zox_thread_group_attr_set_joint_stack_size(&attr_, 100), 1);
  for (uint32_t i = 0; i < kThreads; ++i) EXPECT_EQ(attr_.attrs[i].stack_size, 524288u);

  alignas(8) uint8_t block[kThreads * 16];
  // A share of 48 / 6 = 8 bytes is fine, so this fails for its misaligned start. Next, 88 does not
  // divide evenly by six. The whole block gives 16 bytes each, which puts thread 5 at offset 80.
  EXPECT_EQ(zox_thread_group_attr_set_joint_stack(&attr_, block + 4, 48), 1);
  EXPECT_EQ(zox_thread_group_attr_set_joint_stack(&attr_, block, 88), 1);
  EXPECT_EQ(zox_thread_group_attr_set_joint_stack(&attr_, block, sizeof(block)), 0);
  ASSERT_EQ(zox_thread_group_init(&group_, &attr_, ZOX_THREAD_GROUP_GIVEN_STACKS), 0);
  EXPECT_EQ(group_.stack_block, nullptr);
  EXPECT_EQ(attr_.attrs[5].stack_addr, block + 80);
  EXPECT_EQ(attr_.attrs[5].stack_size, 16u);
}

TEST_F(ThreadGroup, MayHaveNoThreads) {
  zox_thread_group_attr_t none;
  ASSERT_EQ(zox_thread_group_attr_init(&none, 0), 0);
  // With no threads there is nothing to divide by, so sizes are accepted unchecked.
  EXPECT_EQ(zox_thread_group_attr_set_joint_stack_size(&none, 100), 0);
  EXPECT_EQ(zox_thread_group_attr_set_joint_stack(&none, nullptr, 100), 0);
  EXPECT_EQ(zox_thread_group_init(&group_, &none, ZOX_THREAD_GROUP_OWN_STACKS), 0);
  EXPECT_EQ(zox_thread_group_execute(&group_, nullptr, 1, ZOX_THREAD_GROUP_WAIT), 1);
}

TEST_F(ThreadGroup, TakesTheCallersPriorityForEachThreadUntilTheOsFails) {
  zox_thread_group_attr_set_joint_priority(&attr_, 7);
  // Two calls succeed and store 100, and the third fails. Thread 2 therefore keeps the 7 set
  // before, and the -1 is reported as 1.
  platform_fail("mosk_thread_get_priority", 2, -1);
  EXPECT_EQ(zox_thread_group_attr_set_joint_priority_self(&attr_), 1);
  EXPECT_EQ(attr_.attrs[1].priority, 100u);
  EXPECT_EQ(attr_.attrs[2].priority, 7u);
  EXPECT_EQ(zox_thread_group_attr_set_joint_priority_default(&attr_), 0);
  EXPECT_EQ(attr_.attrs[5].priority, 0u);
}

TEST_F(ThreadGroup, SlicesItsOwnStackBlockAndJoinsEveryWorker) {
  // With stacks of its own the group sets the mode of its threads to 1, so this value must be
  // overwritten.
  attr_.attrs[2].thread_mode = 2;
  ASSERT_EQ(Start(), 0);
  for (uint32_t i = 0; i < kThreads; ++i) {
    // An unset size becomes 32768, and thread 5 starts at 5 * 32768 = 163840 within the block.
    EXPECT_EQ(attr_.attrs[i].stack_addr, static_cast<uint8_t*>(group_.stack_block) + i * 32768);
    EXPECT_EQ(attr_.attrs[i].stack_size, 32768u);
    EXPECT_EQ(attr_.attrs[i].thread_mode, 1u);
  }
  zox_thread_group_destroy(&group_);
  EXPECT_EQ(platform_calls("mosk_thread_join"), kThreads);
}

TEST_F(ThreadGroup, NoWorkerOutlivesAJoinThatFails) {
  uint32_t first_worker = 0;
  ASSERT_EQ(Start(), 0);
  const zox_thread_job_t job = {[](void* id) { *static_cast<uint32_t*>(id) = mosk_thread_get_id(); }, &first_worker};
  ASSERT_EQ(zox_thread_group_execute(&group_, &job, 1, ZOX_THREAD_GROUP_WAIT), 0);
  // The first join reports an error, but the destroy must still make sure that this worker is
  // gone.
  platform_fail("mosk_thread_join", 0, -1);
  zox_thread_group_destroy(&group_);
  EXPECT_NE(mosk_thread_join(first_worker, nullptr), 0);  // nobody is left to join
}

TEST_F(ThreadGroup, AFailedInitLeavesNoThreadRunning) {
  EXPECT_EQ(zox_thread_group_init(&group_, &attr_, 2), 1);
  // 1004 is not a multiple of 8. Sizes are checked before the first thread is created, hence the
  // count of 0.
  attr_.attrs[3].stack_size = 1004;
  EXPECT_EQ(Start(), 1);
  EXPECT_EQ(platform_calls("mosk_thread_create"), 0u);

  attr_.attrs[3].stack_size = 0;
  // Four threads start and the fifth create fails with 12. The four must be joined before the init
  // returns that status.
  platform_fail("mosk_thread_create", 4, 12);
  EXPECT_EQ(Start(), 12);
  EXPECT_EQ(platform_calls("mosk_thread_join"), 4u);
}

TEST_F(ThreadGroup, EachJobGoesToTheWorkerOfItsIndex) {
  ASSERT_EQ(Start(), 0);
  uint32_t all[kThreads] = {}, four[kThreads] = {};
  ASSERT_EQ(RunOn(kThreads, NoteThreadId, all), 0);
  ASSERT_EQ(RunOn(4, NoteThreadId, four), 0);

  const std::set<uint32_t> ids(all, all + kThreads);
  EXPECT_EQ(ids.size(), kThreads);
  EXPECT_EQ(ids.count(mosk_thread_get_id()), 0u);
  // Elements 4 and 5 stay 0, because in the second round those workers had no job.
  for (uint32_t i = 0; i < kThreads; ++i) EXPECT_EQ(four[i], i < 4 ? all[i] : 0);
}

TEST_F(ThreadGroup, RefusesTooManyJobsAndASecondRoundBeforeTheWait) {
  ASSERT_EQ(Start(), 0);
  EXPECT_EQ(zox_thread_group_execute(&group_, nullptr, 7, ZOX_THREAD_GROUP_WAIT), 1);
  EXPECT_EQ(zox_thread_group_execute(&group_, nullptr, 1, 2), 1);

  zox::FSem gate;
  // Keeps a worker blocked, so that the round is certainly unfinished when the next one is
  // attempted.
  const zox_thread_job_t pass_gate = {[](void* sem) { static_cast<zox::FSem*>(sem)->Down(); }, &gate};
  // A round without jobs has to be waited for as well. Nobody passes the gate then, so an Up would
  // leave its count at 1.
  for (uint32_t num_jobs : {0, 1}) {
    EXPECT_EQ(zox_thread_group_execute(&group_, &pass_gate, num_jobs, ZOX_THREAD_GROUP_NO_WAIT), 0);
    EXPECT_EQ(zox_thread_group_execute(&group_, nullptr, 3, ZOX_THREAD_GROUP_WAIT), 1);
    if (num_jobs != 0) gate.Up();
    zox_thread_group_wait(&group_);
    EXPECT_EQ(gate.count, 0u);
  }
  EXPECT_EQ(zox_thread_group_execute(&group_, nullptr, 3, ZOX_THREAD_GROUP_WAIT), 0);
}

TEST_F(ThreadGroup, ManyRoundsLoseNoJobAndAllocateNothing) {
  constexpr uint32_t kRounds = 1000;
  ASSERT_EQ(Start(), 0);
  uint32_t counters[kThreads] = {};
  RunOn(kThreads, Increment, counters);  // every worker has started
  const uint64_t allocations = test::AllocationCount();
  // The round above left each counter at 1, so after round n they must all equal n. A lost or
  // doubled job shows at once.
  for (uint32_t round = 2; round <= kRounds; ++round) {
    RunOn(kThreads, Increment, counters);
    ASSERT_EQ(std::count(counters, counters + kThreads, round), kThreads);
  }
  EXPECT_EQ(test::AllocationCount(), allocations);
}

}  // namespace
