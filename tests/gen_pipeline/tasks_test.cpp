// Tasks, queues, executors and the manager.
#include <gtest/gtest.h>

#include <string>

#include "gen_pipeline/circular_pool.h"
#include "gen_pipeline/manager.h"
#include "platform_test.h"
#include "support/log_capture.h"

namespace gen_pipeline {
namespace {

// Writes what it reads, plus one.
ErrorInfo Increment(ReadRef<int>& from, WriteRef<int>& to) {
  // Keeps a null or failed reference from being dereferenced, and hands the error on to whoever
  // reads the result.
  if (const ErrorInfo error = CheckRefs(from, to)) return error;
  *to = *from + 1;
  return {};
}

// Each test starts with two resources that hold 0. Executor threads append to ran without a lock,
// so a test reads it only while they are idle.
class Tasks : public testing::Test {
 protected:
  Tasks() {
    for (int& resource : resources) pool.AddResource(&resource);
  }

  // A task that appends its name to `ran`.
  template <typename... Refs>
  Task Named(const char* name, Refs&&... refs) {
    // Looks at no errors, so a named task runs even if what it reads was never written.
    const auto body = [this, name](auto&...) {
      ran += std::string(name) + " ";
      return ErrorInfo{};
    };
    return MakeTask(body, std::forward<Refs>(refs)...);
  }

  TaskQueue& AddQueue(PipelineManager& manager, const char* name = "queue") {
    TaskQueue* queue = manager.CreateTaskQueue(name, {}).second;
    EXPECT_EQ(manager.AddTaskExecutors(*queue, name, 1, {}), ZOX_OK);
    return *queue;
  }

  // Runs tasks on the calling thread until none is ready. Each one is destroyed before the next
  // pop, and a task that became ready through an earlier one is still picked up.
  static void RunAll(TaskQueue& queue) {
    while (const Task task = queue.TryPopTask()) task->Run(0);
  }

  // The writer must have ended before this is called, since the reference has to be served without
  // waiting.
  static ErrorInfo ErrorOf(ReadRef<int> ref) {
    EXPECT_TRUE(ref.TryAssignResource({}));
    return ref.GetErrorInfo();
  }

  void TearDown() override { pool.Clear(); }  // asserts that every resource is free

  int resources[2] = {};
  CircularPool<int> pool;
  std::string ran;
};

TEST_F(Tasks, BecomeReadyAsTheyAreServedOrInOrder) {
  for (const bool in_order : {false, true}) {
    std::vector<int> callbacks;
    TaskQueue queue;
    ASSERT_EQ(queue.Init("queue", [&](int count) { callbacks.push_back(count); }, {in_order}), ZOX_OK);
    auto [a, a_out] = pool.CreateRef();
    auto [b, b_out] = pool.CreateRef();
    queue.PushTask(Named("A", a));
    queue.PushTask(nullptr);
    queue.PushTask(Named("B", b));
    b_out.Release();
    EXPECT_EQ(callbacks.size(), in_order ? 0u : 1u);
    a_out.Release();
    // In order, A holds B back, and its release makes both ready in one call with a count of 2.
    // Otherwise each release brings a call with 1. The null task is never counted.
    EXPECT_EQ(callbacks, in_order ? std::vector{2} : (std::vector{1, 1}));
    ran.clear();
    RunAll(queue);
    EXPECT_EQ(ran, in_order ? "A B " : "B A ");
  }
}

TEST_F(Tasks, AFailureReachesEveryTaskThatDependsOnIt) {
  // An error that the body returns arrives as it is, while an exception becomes {1, 1}.
  const std::pair<ErrorInfo (*)(WriteRef<int>&), ErrorInfo> cases[] = {
      {[](WriteRef<int>&) { return TaskError(5); }, {1, 5}},
      {[](WriteRef<int>&) -> ErrorInfo { throw std::bad_alloc(); }, {1, 1}},
  };
  LogCapture log;
  for (const auto& [body, expected] : cases) {
    TaskQueue queue;
    auto [first, first_out] = pool.CreateRef();
    auto [second, second_out] = pool.CreateRef();
    queue.PushTask(MakeTask(body, std::move(first_out)));
    // Becomes ready only when the first task has failed, and passes that error on from first to
    // second.
    queue.PushTask(MakeTask(Increment, first, std::move(second_out)));
    RunAll(queue);
    EXPECT_EQ(ErrorOf(second), expected);
  }
}

TEST_F(Tasks, WhatAFlushedWriterLeftFailsALaterTask) {
  TaskQueue queue;
  auto [left, left_out] = pool.CreateRef();
  queue.PushTask(Named("writer", std::move(left_out)));
  // The flush hands over an empty error, yet Increment cannot work with what is left, and its
  // result ends as {1, 1}.
  queue.Clear({});

  auto [result, result_out] = pool.CreateRef();
  queue.PushTask(MakeTask(Increment, left, std::move(result_out)));
  RunAll(queue);
  EXPECT_EQ(ran, "");
  EXPECT_EQ(ErrorOf(result), (ErrorInfo{1, 1}));
}

TEST_F(Tasks, AnExecutorServesItsQueuesInTurn) {
  TaskQueue a, b, removed;
  impl::TaskExecutor executor;
  ASSERT_EQ(executor.Init("both", {}), ZOX_OK);
  // Holds the thread back until every task is queued, as the order of running would otherwise
  // depend on timing.
  executor.Pause();
  for (TaskQueue* queue : {&removed, &a, &b}) executor.AddTaskQueue(*queue, 0);
  executor.RemoveTaskQueue(removed);
  removed.PushTask(Named("removed"));
  for (const char* name : {"A1", "A2", "A3"}) a.PushTask(Named(name));
  for (const char* name : {"B1", "B2", "B3"}) b.PushTask(Named(name));
  // A paused executor counts as idle even with tasks ready, so this returns.
  executor.WaitForIdle();
  EXPECT_TRUE(executor.IsPaused() && ran.empty());
  executor.Resume();
  executor.WaitForIdle();
  // The executor takes one task from a queue and then moves to the next, instead of emptying the
  // first.
  EXPECT_EQ(ran, "A1 B1 A2 B2 A3 B3 ");

  executor.RemoveAllTaskQueues();
  a.PushTask(Named("A4"));
  // The wake-up finds no queue to serve, so A4 is still there to be popped.
  executor.Signal();
  executor.WaitForIdle();
  EXPECT_NE(a.TryPopTask(), nullptr);
}

TEST_F(Tasks, ThreadsGetTheirNamesAndOptions) {
  std::vector<std::tuple<std::string, int, uint32_t>> threads;
  const PlatformSink<mosk_thread_attr_t> sink(
      [&](const mosk_thread_attr_t& attr) { threads.emplace_back(attr.name, attr.priority, attr.stack_size); });
  PipelineManager manager;
  TaskQueue& queue = AddQueue(manager, "fint");
  EXPECT_EQ(manager.AddTaskExecutors(queue, "two", 2, {ThreadOpts::kExplicit, 7, 1000}), ZOX_OK);
  EXPECT_EQ(manager.AddTaskExecutors(queue, "a rather long name", 1, {ThreadOpts::kInherit}), ZOX_OK);
  const int own = mosk_thread_get_priority(mosk_thread_get_id());
  // Each name gets the executor's index and is cut to 15 characters, which costs the long one its
  // index. With kInherit the priority is that of the thread that adds the executor.
  EXPECT_EQ(threads, (decltype(threads){{"fint 0", MOSK_THREAD_PRIORITY_DEFAULT, 32768},
                                        {"two 0", 7, 1000},
                                        {"two 1", 7, 1000},
                                        {"a rather long n", own, 32768}}));
}

TEST_F(Tasks, ExecutorsThatCannotAllBeAddedAreJoined) {
  PipelineManager manager;
  TaskQueue& own = *manager.CreateTaskQueue("own", {}).second;
  TaskQueue foreign;
  LogCapture log;
  platform_reset();
  EXPECT_EQ(manager.AddTaskExecutors(own, "odd", 1, {.stack_size = 1001}), ZOX_FAILED);
  EXPECT_TRUE(log.Contains("ApplyThreadStackSize: Failed to set thread stack size in attributes, ret: 1\n"));
  EXPECT_EQ(manager.AddTaskExecutors(foreign, "foreign", 2, {}), ZOX_FAILED);
  EXPECT_TRUE(log.Contains("was not created using this pipeline manager\n"));
  platform_fail("mosk_thread_create", 1, -3);
  EXPECT_EQ(manager.AddTaskExecutors(own, "second fails", 2, {}), ZOX_FAILED);
  EXPECT_TRUE(log.Contains("Init: Failed to launch executor thread, ret: -3\n"));
  // The odd stack size adds no join, as no thread was launched. The foreign queue adds two, as its
  // threads were already running when it was refused, and the failed pair adds one for its first
  // thread.
  EXPECT_EQ(platform_calls("mosk_thread_join"), 3u);
  EXPECT_EQ(manager.RemoveTaskExecutors(foreign), -1);
}

TEST_F(Tasks, WaitingForIdleFollowsAChainThroughTheQueues) {
  PipelineManager manager;
  TaskQueue* queues[] = {&AddQueue(manager), &AddQueue(manager), &AddQueue(manager)};
  auto [value, start] = pool.CreateRef();
  ASSERT_TRUE(start.TryAssignResource({}));
  for (int i = 100; i > 0; --i) {  // against the order in which the manager waits
    auto [next, next_out] = pool.CreateRef();
    queues[i % 3]->PushTask(MakeTask(Increment, value, std::move(next_out)));
    // Lets go of the previous value, so that its resource can return to the pool: 101 values have
    // to share two resources.
    value = next;
  }
  // Nothing in the chain could run until now. It starts from the resource's initial 0, so 100
  // increments give 100.
  start.Release();
  manager.WaitForIdle();
  EXPECT_TRUE(value.TryAssignResource({}) && *value == 100);
}

TEST_F(Tasks, ThatHaveNotRunAreDroppedByAFlushOrWithTheirOwner) {
  for (const bool destroy : {false, true}) {
    auto manager = std::make_unique<PipelineManager>();
    TaskQueue& first = AddQueue(*manager);
    manager->Pause();
    TaskQueue& last = AddQueue(*manager);  // starts paused
    auto [written, written_out] = pool.CreateRef();
    auto [result, result_out] = pool.CreateRef();
    last.PushTask(Named("writer", std::move(written_out)));
    first.PushTask(Named("reader", written, std::move(result_out)));
    if (destroy) {
      manager.reset();
    } else {
      manager->Flush({});
      // The flush does not lift the pause, so this task is ready but must not run.
      first.PushTask(Named("still paused"));
      manager->WaitForIdle();
    }
    EXPECT_EQ(ran, "");
    EXPECT_EQ(ErrorOf(written), ErrorInfo{});
    // Dropped tasks pass on an empty error, so their readers are served without a failure.
    EXPECT_EQ(ErrorOf(result), ErrorInfo{});
  }
}

TEST_F(Tasks, ADestroyedQueueWakesItsReadersAndLeavesItsSlot) {
  PipelineManager manager;
  TaskQueue& doomed = AddQueue(manager);
  TaskQueue& other = AddQueue(manager);
  auto [never, never_out] = pool.CreateRef();
  auto [written, written_out] = pool.CreateRef();
  // The test holds on to never_out, so this task cannot become ready, and only the end of its
  // queue releases its writer.
  doomed.PushTask(Named("writer", never, std::move(written_out)));
  other.PushTask(Named("reader", written));
  manager.DestroyTaskQueue(doomed);
  manager.WaitForIdle();
  EXPECT_EQ(ran, "reader ");
  // A queue made after the destruction still gets its executor and is known to the manager, unlike
  // a foreign one, for which the result is -1.
  EXPECT_EQ(manager.RemoveTaskExecutors(AddQueue(manager)), 0);
}

}  // namespace
}  // namespace gen_pipeline
