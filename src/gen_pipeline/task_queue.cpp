/*
 * Moves tasks through linked lists from pending to ready to whoever pops them. PushTask takes a
 * task out of its handle, and a new handle in TryPopTask or InvalidateTasks takes it up again, so
 * in between the lists own it. Where the locks nest, the order is push, pending, ready.
 */
#include "gen_pipeline/task_queue.h"

namespace gen_pipeline {

using impl::TaskCoreIntf;

int TaskQueue::Init(const char* name, std::function<void(int)> ready_callback, const Opts& opts) {
  if (push_mutex_.init_status != ZOX_OK || pending_mutex_.init_status != ZOX_OK || ready_mutex_.init_status != ZOX_OK) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Failed to initialize mutex\n");
  }
  ready_callback_ = std::move(ready_callback);
  opts_ = opts;
  os::CopyName(name_, name);
  return ZOX_OK;
}

void TaskQueue::PushTask(Task&& task) {
  TaskCoreIntf* pushed = task.release();
  if (pushed == nullptr) return;
  // Held through Prepare, so that Clear cannot delete the task meanwhile. The task is listed first
  // because its callback may come as soon as Prepare has it, and MoveReadyTasks expects it in a
  // list.
  os::Guard push_guard(push_mutex_);
  {
    os::Guard pending_guard(pending_mutex_);
    pending_tasks_.Append(pushed->node_);
  }
  if (pushed->Prepare(GetTaskPrepareCallback(pushed))) OnTaskReady(*pushed);
}

std::function<void()> TaskQueue::GetTaskPrepareCallback(TaskCoreIntf* task) {
  return [this, task] { OnTaskReady(*task); };
}

void TaskQueue::OnTaskReady(TaskCoreIntf& task) {
  const int num_ready = MoveReadyTasks(task);  // from here on the task may be gone
  if (num_ready > 0 && ready_callback_) ready_callback_(num_ready);
}

int TaskQueue::MoveReadyTasks(TaskCoreIntf& task) {
  os::Guard pending_guard(pending_mutex_);
  // During Clear the task belongs to invalidated_tasks_ and must stay there.
  if (clearing_) return 0;
  os::Guard ready_guard(ready_mutex_);
  TaskList& task_node = task.node_;
  GEN_PIPELINE_ASSERT("ZODDriver/libs/GenPipeline/src/gen_pipeline_task_queue", 205, !task_node.unlinked());
  if (!opts_.in_order) {
    task_node.Unlink();
    ready_tasks_.Append(task_node);
    return 1;
  }

  task.ready_ = true;
  int count = 0;
  // With A, B and C pushed in this order and B ready first, B is only marked and the count is 0.
  // When A follows, both move and the count is 2.
  for (; !pending_tasks_.unlinked() && pending_tasks_.next->data->ready_; ++count) {
    ready_tasks_.Append(*pending_tasks_.PopFront());
  }
  return count;
}

Task TaskQueue::TryPopTask() {
  os::Guard guard(ready_mutex_);
  const TaskList* node = ready_tasks_.PopFront();
  return Task(node != nullptr ? node->data : nullptr);
}

void TaskQueue::Clear(ErrorInfo error) {
  os::Guard push_guard(push_mutex_);
  {
    os::Guard pending_guard(pending_mutex_);
    os::Guard ready_guard(ready_mutex_);
    clearing_ = true;
    TransferTasks(ready_tasks_, invalidated_tasks_);
    TransferTasks(pending_tasks_, invalidated_tasks_);
  }
  // Runs without the pending and ready locks, so a task that reports ready meanwhile can get in,
  // see clearing_ and leave.
  InvalidateTasks(invalidated_tasks_, error);
  os::Guard pending_guard(pending_mutex_);
  clearing_ = false;
}

void TaskQueue::TransferTasks(TaskList& from, TaskList& to) {
  while (TaskList* node = from.PopFront()) to.Append(*node);
}

void TaskQueue::InvalidateTasks(TaskList& tasks, ErrorInfo error) {
  while (const TaskList* node = tasks.PopFront()) Task(node->data)->Invalidate(error);
}

}  // namespace gen_pipeline
