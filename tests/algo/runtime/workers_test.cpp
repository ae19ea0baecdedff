// The thread group, the workers on it, and the flow on those.
#include <gtest/gtest.h>

#include <memory>
#include <vector>

#include "algo/runtime/flow.h"
#include "platform_test.h"
#include "support/allocation_count.h"
#include "support/buffers.h"
#include "support/log_capture.h"
#include "support/recorder.h"

namespace {

using namespace zod::algo;
using zod::utils::ZodThreadGroup;

constexpr uint32_t kStack = 64 * 1024;

// The stack is given as a size without memory, count * kStack being the total for the group.
// EXPECT is used since ASSERT would need a function that returns void.
std::unique_ptr<ZodThreadGroup> Threads(uint32_t count) {
  auto group = std::make_unique<ZodThreadGroup>();
  EXPECT_EQ(group->Init({count, nullptr, count * kStack}), ZOX_OK);
  return group;
}

struct Ctx {
  std::vector<int> quotas = std::vector<int>(7);  // [quota] = the count that came with it
};
using Workers = zod::utils::ZodWorkers<Ctx>;

// A command's result, and the thread on which it ran.
struct Job {
  int result = 0;
  uint32_t thread = 0;
  // Tells a command that returned 0 from one that was never called.
  bool ran = false;
};

int Run_cmd(Ctx*, void* arg) {
  auto& job = *static_cast<Job*>(arg);
  job.thread = mosk_thread_get_id();
  job.ran = true;
  return job.result;
}

// Bands of one batch carry different quotas, so they write different elements and need no lock.
int Band_cmd(Ctx* ctx, void* arg) {
  const auto& band = *static_cast<BandArg*>(arg);
  ctx->quotas[band.quota] = band.count;
  return 0;
}

// The joint stack is cut evenly, so the second thread's part starts kStack bytes in. A null stack
// takes the size path and a given one the memory path, as the two messages show; 100 bytes for six
// threads leave 16 each, which is refused.
TEST(AlgoThreadGroup, SharesTheCallersStackOrItsSize) {
  test::Buffer stack(2 * kStack);
  test::Recorder<mosk_thread_attr_t> threads;
  ZodThreadGroup group;
  ASSERT_EQ(group.Init({2, stack.data(), 2 * kStack}), ZOX_OK);
  ASSERT_EQ(threads.events.size(), 2u);
  EXPECT_EQ(threads.events[1].stack_addr, stack.data() + kStack);
  EXPECT_EQ(threads.events[1].stack_size, kStack);

  LogCapture log;
  EXPECT_EQ(ZodThreadGroup().Init({6, nullptr, 100}), ZOX_FAILED);
  EXPECT_EQ(ZodThreadGroup().Init({2, stack.data() + 1, 1024}), ZOX_FAILED);
  EXPECT_EQ(log.Text(),
            "set_joint_stack_size: Failed to set stack size for thread group, ret: 1\n"
            "set_joint_stack: Failed to set stack for thread group, ret: 1\n");
}

// The last argument is the block parameter, and 2 is no known value of it. The other refusal
// passes 3 where the group has 2 threads.
TEST(AlgoThreadGroup, RefusesWhatItCannotRun) {
  const auto group = Threads(2);
  LogCapture log;
  EXPECT_EQ(zod_thread_group_execute(nullptr, nullptr, 0, 0), ZOX_NULL_ARG);
  EXPECT_EQ(zod_thread_group_execute(group.get(), nullptr, 1, 2), ZOX_FAILED);
  EXPECT_EQ(zod_thread_group_execute(group.get(), nullptr, 3, 1), ZOX_FAILED);
  EXPECT_TRUE(log.Contains("Unrecognized block parameter 2\n"));
  EXPECT_TRUE(log.Contains("Failed to execute on thread group, ret: 1\n"));
  EXPECT_EQ(zod_thread_group_get_num_threads(nullptr), 0u);
}

// With three threads, three workers get one each and the caller runs no command. A fourth worker
// has no thread, so worker 0 moves to the caller and workers 1 to 3 take the threads that 0 to 2
// had; hence four[i + 1] matches three[i].
TEST(AlgoWorkers, TheCallerIsWorkerZeroWhenThereIsOneThreadTooFew) {
  const auto group = Threads(3);
  const auto run = [&](int count) {
    std::vector<Job> jobs(count);
    Workers workers;
    EXPECT_EQ(workers.Init(nullptr, *group, count), ZOX_OK);
    EXPECT_EQ(workers.ProcessCmds(), ZOX_OK);  // an empty batch
    for (int i = 0; i < count; ++i) workers.AddCmd(i, Run_cmd, &jobs[i]);
    EXPECT_EQ(workers.ProcessCmds(), ZOX_OK);
    return jobs;
  };
  run(0);
  const std::vector<Job> three = run(3), four = run(4);
  EXPECT_EQ(four[0].thread, mosk_thread_get_id());
  for (int i = 0; i < 3; ++i) {
    EXPECT_NE(three[i].thread, mosk_thread_get_id());
    EXPECT_EQ(four[i + 1].thread, three[i].thread);
  }
}

// Worker 2 gets the results 0, 9 and 4, worker 3 gets 5. The status is 9: the lowest failing
// worker decides, and within it the first failure, although its later command still runs and is
// logged.
TEST(AlgoWorkers, AllCommandsRunAndTheLowestWorkersFirstFailureCounts) {
  const auto group = Threads(4);
  Workers workers;
  workers.Init(nullptr, *group, 4);
  Job jobs[] = {{0}, {9}, {4}, {5}};
  for (int i = 0; i < 4; ++i) workers.AddCmd(i < 3 ? 2 : 3, Run_cmd, &jobs[i]);
  LogCapture log;
  EXPECT_EQ(workers.ProcessCmds(), 9);
  for (const Job& job : jobs) EXPECT_TRUE(job.ran);
  EXPECT_TRUE(log.Contains("ExecCmds: Failed to execute cmd 2 on worker 2, status: 4\n"));

  // Processing does not empty the queues, so the same commands give 9 again until ClearCmds.
  EXPECT_EQ(workers.ProcessCmds(), 9);
  workers.ClearCmds();
  EXPECT_EQ(workers.ProcessCmds(), ZOX_OK);
}

// One worker may run on the caller, so 6 workers need 5 threads and 2 need 1. Seven would fit on
// six threads by that rule, so its refusal comes from a separate limit of 6.
TEST(AlgoWorkers, Refusals) {
  const auto one = Threads(1), six = Threads(6);
  Workers workers;
  LogCapture log;
  EXPECT_EQ(workers.Init(nullptr, *one, 6), ZOX_FAILED);
  EXPECT_TRUE(log.Contains("Init: Not enough workers in the thread group to support 6 workers\n"));
  EXPECT_EQ(workers.Init(nullptr, *six, 7), ZOX_FAILED);
  EXPECT_EQ(workers.Init(nullptr, *six, -1), ZOX_FAILED);
  EXPECT_EQ(log.Count("Invalid number of workers"), 2u);

  ASSERT_EQ(workers.Init(nullptr, *one, 2), ZOX_OK);
  Job job;
  EXPECT_EQ(workers.AddCmd(2, Run_cmd, &job), ZOX_FAILED);
  EXPECT_EQ(workers.AddCmd(0, nullptr, &job), ZOX_NULL_ARG);
  // A worker's queue holds 20 commands, and the refused null command took no place in it.
  for (int i = 0; i < 20; ++i) EXPECT_EQ(workers.AddCmd(0, Run_cmd, &job), ZOX_OK);
  EXPECT_EQ(workers.AddCmd(0, Run_cmd, &job), ZOX_FAILED);

  zod_thread_group_execute(one.get(), nullptr, 0, 0);  // keeps the group busy
  // Worker 0 is the caller here, yet its commands must not run either when the group cannot be
  // started.
  EXPECT_EQ(workers.ProcessCmds(), ZOX_FAILED);
  EXPECT_FALSE(job.ran);
}

TEST(AlgoFlow, InParallelLanesWrapAroundTheWorkersAndStatusesAddUp) {
  const auto group = Threads(2);
  Ctx ctx;
  Workers workers;
  workers.Init(&ctx, *group, 2);
  Flow<Ctx> flow{ctx, Form::par, &workers};

  flow.bands(Band_cmd, 2);  // threads that are still starting do allocate
  const uint64_t allocations = test::AllocationCount();
  flow.bands(Band_cmd, 4);
  EXPECT_EQ(test::AllocationCount(), allocations);
  EXPECT_EQ(ctx.quotas, (std::vector<int>{0, 4, 4, 4, 4, 0, 0}));

  LogCapture log;
  Job a{1}, b, c, d{4};
  // Lane 2 wraps to the first of two workers, so a and c share a thread. This batch yields 1 and
  // the next 4, which add up to 5; with the two bands calls that makes 4 batches.
  flow.batch({{0, Run_cmd, &a}, {1, Run_cmd, &b}, {2, Run_cmd, &c}});
  flow.batch({{0, Run_cmd, &d}});
  EXPECT_NE(a.thread, b.thread);
  EXPECT_EQ(a.thread, c.thread);
  EXPECT_EQ(flow.status, 5);
  EXPECT_EQ(flow.batches, 4);
}

TEST(AlgoFlow, WithoutWorkersAllRunsOnTheCallerAndStatusesAddUp) {
  Ctx ctx;
  Flow<Ctx> flow{ctx, Form::seq};
  Job job{1};
  flow.batch({{3, Run_cmd, &job}});
  // Without workers the four bands become a single one, with quota 0 and count 1.
  flow.bands(Band_cmd, 4);
  EXPECT_EQ(job.thread, mosk_thread_get_id());
  EXPECT_EQ(ctx.quotas, (std::vector<int>{1, 0, 0, 0, 0, 0, 0}));
  EXPECT_EQ(flow.status, 1);
  // Called once for the two bands, so the status grows by 4 only once: 1 + 4 = 5.
  flow.bands([](Ctx*, void*) { return 4; }, 2);
  EXPECT_EQ(flow.status, 5);
}

TEST(AlgoFlow, BlocksGiveThemselvesBackAndTheReferenceNeedsNone) {
  zod_vtcm_ctx vtcm;
  const zod_vtcm_params request = {4096};
  ASSERT_EQ(zod_vtcm_init(&vtcm, &request), ZOX_OK);
  heap_tab_t heap;
  utils::HeapTabMgr scope(&heap, &vtcm);
  ASSERT_EQ(scope.HeapTabSetup(), ZOX_OK);
  Ctx ctx;
  Flow<Ctx> flow{ctx, Form::seq, nullptr, &scope};
  LogCapture log;
  {
    // Takes the whole 4096-byte heap, so even one more byte is refused, while the reference form
    // gets a valid block without any scope.
    const Block all = flow.block(4096, true);
    EXPECT_EQ(all.data(), zod_vtcm_get_ptr(&vtcm));
    EXPECT_FALSE(flow.block(1, false));
    EXPECT_TRUE((Flow<Ctx>{ctx, Form::ref}.block(1, false)));
  }
  EXPECT_EQ(heap_tab_get_total_used_size(&heap), 0u);
}

TEST(AlgoFlow, TracesInTheWordingOfItsForm) {
  LogCapture log(ZOX_LOG_LOW);
  Ctx ctx;
  // The wordings stand in the order ref, seq, par, and the null one for seq prints nothing, which
  // leaves two lines.
  for (const Form form : {Form::ref, Form::seq, Form::par})
    Flow<Ctx>{ctx, form}.lap({"a=%u n=%d", nullptr, "b=%u n=%d"}, 7);
  ASSERT_EQ(log.Count(" n=7"), 2u);
  EXPECT_EQ(log.Texts()[0][0], 'a');
  EXPECT_EQ(log.Texts()[1][0], 'b');
}

}  // namespace
