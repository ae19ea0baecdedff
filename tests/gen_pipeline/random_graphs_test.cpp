// Random graphs of tasks, with random delays at the locks and their order checked.
#include <gtest/gtest.h>

#include <algorithm>
#include <chrono>
#include <deque>
#include <random>
#include <thread>

#include "gen_pipeline/circular_pool.h"
#include "gen_pipeline/manager.h"

namespace gen_pipeline {
namespace {

std::atomic<uint32_t> g_thread_seed{0};

void CheckRankAndDelay(os::Rank rank, bool taking) {
  thread_local uint32_t held = 0;  // a bit for each rank
  thread_local std::minstd_rand random(++g_thread_seed);
  const uint32_t bit = 1u << static_cast<int>(rank);
  if (taking && held >= bit)
    ADD_FAILURE() << "rank " << static_cast<int>(rank) << " taken under 0x" << std::hex << held;
  held ^= bit;
  const uint32_t draw = random() % 300;
  if (draw == 0) std::this_thread::sleep_for(std::chrono::microseconds(5));
  if (draw % 10 == 1) std::this_thread::yield();
}

// Passes a task through, and counts what its queue does with it.
class CountedTask : public impl::TaskCoreIntf {
 public:
  struct Fate {
    std::atomic<int> runs{0}, invalidations{0};
  };

  CountedTask(Task task, Fate& fate) : task_(std::move(task)), fate_(fate) {}
  bool Prepare(std::function<void()> on_ready) override { return task_->Prepare(std::move(on_ready)); }
  void Run(int executor_id) override {
    ++fate_.runs;
    task_->Run(executor_id);
  }
  void Invalidate(const ErrorInfo& error) override {
    ++fate_.invalidations;
    task_->Invalidate(error);
  }

 private:
  Task task_;
  Fate& fate_;
};

// A value that a task is to write. Its resource then holds `stamp` for as long as anybody can read it.
struct Value {
  ReadRef<int> ref;
  int stamp = 0;
};

struct Body {
  int read_stamps[2];
  int stamp;
  bool fails;

  ErrorInfo operator()(ReadRef<int>& a, ReadRef<int>& b, WriteRef<int>& c, WriteRef<int>& d) const {
    if (const ErrorInfo error = CheckRefsAllowNull(a, b, c, d)) return error;
    if (c) *c = stamp;
    if (d) *d = stamp;
    EXPECT_TRUE((!a || *a == read_stamps[0]) && (!b || *b == read_stamps[1]));
    return TaskError(fails);
  }
};

class Graph {
 public:
  explicit Graph(uint32_t seed) : random_(seed), pools_(1 + Below(3)) {
    for (CircularPool<int>& pool : pools_) {
      for (int i = Below(3); i >= 0; --i) pool.AddResource(&resources_.emplace_back());
    }
    for (TaskQueue*& queue : queues_) {
      queue = manager_->CreateTaskQueue("queue", {.in_order = Below(8) == 0}).second;
      manager_->AddTaskExecutors(*queue, "executor", 1, {});
    }
  }

  // Calls end in any of the ways that there are; the last in the manager's end, with tasks pending and running.
  void Run() {
    for (int call = 0; call < 8; ++call) {
      PushTasks();
      if (Below(4) != 0) WaitAndExpectNoTaskReady();
      if (Below(4) != 0) manager_->Flush({});
    }
    PushTasks();
    manager_.reset();
    values_.clear();
    for (const CountedTask::Fate& fate : fates_) ASSERT_EQ(fate.runs + fate.invalidations, 1);
    // The pools' destructors assert that every resource is free, and the leak sanitizer sees the control blocks.
  }

  int NumRuns() const {
    return std::count_if(fates_.begin(), fates_.end(), [](const CountedTask::Fate& fate) { return fate.runs != 0; });
  }

 private:
  int Below(size_t limit) { return random_() % limit; }

  void PushTasks() {
    for (int i = Below(8); i >= 0; --i) {
      const int stamp = static_cast<int>(fates_.size()) + 1;
      const Value reads[] = {MaybeRead(), MaybeRead()};
      WriteRef<int> writes[] = {MaybeWrite(stamp), MaybeWrite(stamp)};
      Task task = MakeTask(Body{{reads[0].stamp, reads[1].stamp}, stamp, Below(12) == 0}, reads[0].ref, reads[1].ref,
                           std::move(writes[0]), std::move(writes[1]));
      queues_[Below(4)]->PushTask(std::make_unique<CountedTask>(std::move(task), fates_.emplace_back()));
      for (const size_t keep = Below(4); values_.size() > keep;) values_.pop_front();
    }
  }

  Value MaybeRead() { return values_.empty() || Below(3) == 0 ? Value{} : values_[Below(values_.size())]; }

  WriteRef<int> MaybeWrite(int stamp) {
    if (Below(2) == 0) return {};
    auto [reader, writer] = pools_[Below(pools_.size())].CreateRef();
    values_.push_back({reader, stamp});
    return std::move(writer);
  }

  // A wake-up that was lost would leave a task ready, to be thrown away by the next flush.
  void WaitAndExpectNoTaskReady() {
    manager_->WaitForIdle();
    const int runs = NumRuns();
    manager_->Resume();  // wakes every executor
    manager_->WaitForIdle();
    EXPECT_EQ(NumRuns(), runs);
  }

  std::mt19937 random_;
  std::deque<int> resources_;
  std::deque<CircularPool<int>> pools_;
  std::deque<Value> values_;
  std::deque<CountedTask::Fate> fates_;
  std::unique_ptr<PipelineManager> manager_ = std::make_unique<PipelineManager>();
  TaskQueue* queues_[4];
};

TEST(RandomGraphs, EveryTaskIsRunOrInvalidatedOnceAndEveryResourceComesBack) {
  constexpr int kGraphs = 100;
  os::lock_hook = CheckRankAndDelay;
  int runs = 0;
  for (uint32_t seed = 0; seed < kGraphs && !HasFailure(); ++seed) {
    SCOPED_TRACE(seed);
    Graph graph(seed);
    graph.Run();
    runs += graph.NumRuns();
  }
  os::lock_hook = nullptr;
  EXPECT_GT(runs, 10 * kGraphs);
}

}  // namespace
}  // namespace gen_pipeline
