// One thread that serves a list of queues in turn, one task from each, and sleeps when a whole pass has found nothing.
// Whoever makes a task ready calls Signal. Requests to pause or to end are seen between two tasks.
#pragma once

#include <vector>

#include "gen_pipeline/os.h"
#include "gen_pipeline/task_queue.h"

namespace gen_pipeline::impl {

class TaskExecutor {
 public:
  struct Opts {
    ThreadOpts thread_opts;
  };

  // Ends the thread after the task in hand. Nobody may call Signal any more.
  ~TaskExecutor();

  // Starts the thread.
  int Init(const char* name, const Opts& opts);

  // `executor_id` is handed to the tasks of this queue.
  void AddTaskQueue(TaskQueue& queue, int executor_id);
  // A task that is running runs to its end.
  void RemoveTaskQueue(TaskQueue& queue);
  void RemoveAllTaskQueues();

  void Signal();
  // Until the thread sleeps and no signal is pending. Tasks that wait for references do not count.
  void WaitForIdle();

  void Pause();
  void PauseAsync();
  // Begins again at the first queue.
  void Resume();
  bool IsPaused();

  const char* name() const { return name_; }

 private:
  struct TaskQueueInfo {
    TaskQueue* queue;
    int executor_id;
  };

  static void ThreadFunc(void* executor);
  void ExecutorThreadFunc();
  void TryEnterIdleState();

  // With `mutex_` held.
  void SetPause(bool paused) { paused_ = paused; }
  void SetDone() { done_ = true; }
  bool IsDone() const { return done_; }

  os::Name name_ = "";
  ThreadOpts thread_opts_;
  zox_threadx_t thread_{};
  bool thread_started_ = false;

  zox::FSem wake_sem_;
  os::RankedMutex<os::Rank::kExecutorIdle, zox::Mutex> idle_mutex_;  // guards these three
  mosk_cond_t idle_cond_;
  bool idle_cond_valid_ = false;
  bool idle_ = true;

  os::RankedMutex<os::Rank::kExecutor, zox::Mutex> mutex_;  // guards all below
  bool done_ = false;
  bool paused_ = false;
  std::vector<TaskQueueInfo> task_queue_info_;
  size_t next_task_queue_ = 0;
};

}  // namespace gen_pipeline::impl
