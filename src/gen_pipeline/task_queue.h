// Holds tasks until their references are served, then hands them to executors in the order in which they became ready.
//
//   PushTask -> pending -> ready -> TryPopTask            or, from either list:  Clear
//
// Any thread may call any operation.
#pragma once

#include <functional>

#include "gen_pipeline/task_core.h"

namespace gen_pipeline {

class TaskQueue {
 public:
  struct Opts {
    bool in_order = false;  // tasks become ready in the order of their pushes
  };

  ~TaskQueue() { Clear({}); }

  // `ready_callback` gets the number of tasks that have just become ready, on the thread that made them so.
  int Init(const char* name, std::function<void(int)> ready_callback, const Opts& opts);

  void PushTask(Task&& task);
  // Empty when no task is ready.
  Task TryPopTask();
  // Invalidates and deletes every task: the ready ones, then the pending ones.
  void Clear(ErrorInfo error);

  const char* name() const { return name_; }

 private:
  using TaskList = impl::CircularListNode<impl::TaskCoreIntf*>;

  std::function<void()> GetTaskPrepareCallback(impl::TaskCoreIntf* task);
  void OnTaskReady(impl::TaskCoreIntf& task);
  int MoveReadyTasks(impl::TaskCoreIntf& task);
  static void TransferTasks(TaskList& from, TaskList& to);
  static void InvalidateTasks(TaskList& tasks, ErrorInfo error);

  os::Name name_ = "";
  Opts opts_;
  std::function<void(int)> ready_callback_;

  os::RankedMutex<os::Rank::kQueuePush> push_mutex_;  // keeps PushTask and Clear apart, and guards the next
  TaskList invalidated_tasks_;

  os::RankedMutex<os::Rank::kQueuePending> pending_mutex_;  // guards these two
  TaskList pending_tasks_;
  bool clearing_ = false;

  os::RankedMutex<os::Rank::kQueueReady> ready_mutex_;  // guards the next
  TaskList ready_tasks_;
};

}  // namespace gen_pipeline
