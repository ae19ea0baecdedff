// Owns the task queues and the executors of one pipeline; start reading the library here.
//
//   PipelineManager manager;                               // Init, then for each queue:
//   auto [status, queue] = manager.CreateTaskQueue("copy", {});
//   manager.AddTaskExecutors(*queue, "copy", 1, {});
//
//   auto [reader, writer] = pool.CreateRef();              // circular_pool.h, ref.h
//   queue->PushTask(MakeTask(Fill{}, std::move(writer)));  // task_core.h
//   other->PushTask(MakeTask(Use{}, reader));              // runs when Fill has released
//
//   manager.WaitForIdle();                                 // all that can run has run
//   manager.Flush({});                                     // the rest is dropped
//
// The order of all locks stands in os.h.
#pragma once

#include <memory>
#include <utility>
#include <vector>

#include "gen_pipeline/task_executor.h"
#include "gen_pipeline/task_queue.h"

namespace gen_pipeline {

class PipelineManager {
 public:
  // Drops the tasks that have not run, so their pools must still exist.
  ~PipelineManager();

  int Init();

  // {status, queue}
  std::pair<int, TaskQueue*> CreateTaskQueue(const char* name, const TaskQueue::Opts& opts);
  // With its executors and its tasks.
  void DestroyTaskQueue(TaskQueue& queue);
  // Starts `count` threads named "<name> <index>"; after a failure none of them is left.
  int AddTaskExecutors(TaskQueue& queue, const char* name, int count, const ThreadOpts& opts);
  // Returns the queue's slot, or -1 for a queue of another manager.
  int RemoveTaskExecutors(TaskQueue& queue);

  // Until every task that can run has run. Those that wait for references are not waited for.
  void WaitForIdle();
  // Returns when the tasks in hand have ended.
  void Pause();
  void PauseAsync();
  void Resume();
  // Lets the running tasks end, and invalidates all others with `error`. A paused manager stays paused.
  void Flush(ErrorInfo error);

 private:
  static constexpr int kNoSlot = -1;

  // Slots keep their index, which a queue's ready callback holds. The free ones form a stack through `next_free`.
  struct ExecutorCtx {
    std::unique_ptr<impl::TaskExecutor> executor;
    int ref_cnt = 0;  // the queues that it serves
    int next_free = kNoSlot;
  };
  struct ExecutorInfo {
    impl::TaskExecutor* executor;
    int slot;
  };
  struct TaskQueueCtx {
    std::unique_ptr<TaskQueue> queue;
    std::vector<ExecutorInfo> executors_info;
    int next_free = kNoSlot;
  };

  std::function<void(int)> GetTaskReadyCallback(int slot);
  bool ExchangeTaskReady();

  // With `mutex_` held.
  int GetTaskQueueSlot(const TaskQueue& queue) const;
  int RemoveTaskExecutorsMain(TaskQueue& queue);
  void ForEachExecutor(void (impl::TaskExecutor::*operation)());
  void PauseMain();
  void ClearTaskQueues(const ErrorInfo& error);
  int AllocateExecutorSlot();
  void FreeExecutorSlot(int slot);
  // With both mutexes held.
  int AllocateTaskQueueSlot();
  void FreeTaskQueueSlot(int slot);

  os::RankedMutex<os::Rank::kManager> mutex_;  // held by every operation; guards all below but `task_ready_`
  std::vector<ExecutorCtx> executors_;
  int free_executor_slot_ = kNoSlot;
  int free_task_queue_slot_ = kNoSlot;
  bool paused_ = false;

  // All that a ready callback takes. It guards `task_ready_`, and is held too for changes to `task_queues_`.
  os::RankedMutex<os::Rank::kManagerCallback> task_cb_mutex_;
  std::vector<TaskQueueCtx> task_queues_;
  bool task_ready_ = false;
};

}  // namespace gen_pipeline
