/*
 * Runs tasks from a list of queues on one thread, while other threads change the list, pause the
 * thread or wait until it sleeps. Two locks split the state: mutex_ covers the list, the position
 * in it and the flags for pause and end, and idle_mutex_ ties idle_ to the semaphore's count.
 * AddTaskQueue, Resume and the destructor change the first part, release its lock and then call
 * Signal, so the woken thread finds the change.
 */
#include "gen_pipeline/task_executor.h"

#include <algorithm>

namespace gen_pipeline::impl {
namespace {

constexpr const char* kSource = "ZODDriver/libs/GenPipeline/src/gen_pipeline_task_executor";

}  // namespace

// done_ is set before the signal: a thread woken earlier could find no request, sleep again and
// never be joined. The condition goes last, as the thread uses it until it ends.
TaskExecutor::~TaskExecutor() {
  if (thread_started_) {
    {
      os::Guard guard(mutex_);
      SetDone();
    }
    Signal();
    if (const int status = zox_threadx_impl_join(&thread_, nullptr)) {
      ZOX_LOG(ZOX_LOG_FATAL, "%s: Failed to join executor thread, ret: %d\n", __func__, status);
    }
  }
  if (idle_cond_valid_) mosk_cond_destroy(&idle_cond_);
}

int TaskExecutor::Init(const char* name, const Opts& opts) {
  thread_opts_ = opts.thread_opts;
  if (const int status = mutex_.init_status) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Failed to initialize mutex, ret: %d\n", status);
  }
  if (const int status = idle_mutex_.init_status) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Failed to initialize idle mutex, ret: %d\n", status);
  }
  if (const int status = wake_sem_.init_status) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Failed to initialize semaphore, ret: %d\n", status);
  }
  {
    // Has to come before the thread starts, whose first act is TryEnterIdleState with its
    // broadcast.
    os::Guard guard(idle_mutex_);
    mosk_cond_init(&idle_cond_);
    idle_cond_valid_ = true;
  }

  os::ThreadAttr attr;
  if (const int status = os::ApplyThreadOpts(thread_opts_, attr)) {
    return ZOX_FAIL(status, "%s: Failed to apply thread options to attributes\n");
  }
  os::CopyName(name_, name);
  os::CopyName(attr.attr.name, name);
  if (const int status = zox_threadx_impl_create(&thread_, &attr.attr, ThreadFunc, this)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Failed to launch executor thread, ret: %d\n", status);
  }
  thread_started_ = true;
  return ZOX_OK;
}

// ---- The thread ----

void TaskExecutor::ThreadFunc(void* executor) { static_cast<TaskExecutor*>(executor)->ExecutorThreadFunc(); }

void TaskExecutor::ExecutorThreadFunc() {
  TryEnterIdleState();
  bool ran = false;  // in this pass
  for (;;) {
    os::Guard guard(mutex_);
    GEN_PIPELINE_ASSERT(kSource, 290, next_task_queue_ <= task_queue_info_.size());
    if (IsDone()) return;

    if (paused_ || next_task_queue_ == task_queue_info_.size()) {
      // A pass that ran something is followed by another at once. With two tasks in A and one in
      // B, the passes run A and B, then A, then nothing, and the third ends in sleep.
      const bool sleep = paused_ || !ran;
      next_task_queue_ = 0;
      ran = false;
      guard.Unlock();
      if (sleep) TryEnterIdleState();
      continue;
    }

    // Copied, because the vector may change once the lock is gone. The pop stays under the lock,
    // so this thread no longer touches a queue after RemoveTaskQueue has returned.
    const TaskQueueInfo entry = task_queue_info_[next_task_queue_++];
    const Task task = entry.queue->TryPopTask();
    guard.Unlock();
    if (task) {
      task->Run(entry.executor_id);
      ran = true;
    }
  }
}

// Takes the surplus tokens before the caller looks at its queues: after it, one of them could be a task's only signal.
void TaskExecutor::TryEnterIdleState() {
  os::Guard guard(idle_mutex_);
  const bool signalled = wake_sem_.TryDown();
  if (!signalled) {
    idle_ = true;
    mosk_cond_broadcast(&idle_cond_);
  }
  // Down must wait without the lock, which Signal needs to raise the count.
  guard.Unlock();
  if (!signalled) wake_sem_.Down();
  while (wake_sem_.TryDown()) {
  }
}

// ---- For other threads ----

// One critical section: between the two steps the thread could call itself idle with a task ready.
void TaskExecutor::Signal() {
  os::Guard guard(idle_mutex_);
  idle_ = false;
  wake_sem_.Up();
}

// idle_ stays false while the thread is at work, so a task that calls this on its own executor
// waits forever. Without a started thread it returns at once.
void TaskExecutor::WaitForIdle() {
  os::Guard guard(idle_mutex_);
  while (!idle_ && thread_started_) mosk_cond_wait(&idle_cond_, &idle_mutex_.os_mutex);
}

void TaskExecutor::AddTaskQueue(TaskQueue& queue, int executor_id) {
  {
    os::Guard guard(mutex_);
    task_queue_info_.push_back({&queue, executor_id});
  }
  Signal();
}

void TaskExecutor::RemoveTaskQueue(TaskQueue& queue) {
  os::Guard guard(mutex_);
  GEN_PIPELINE_ASSERT(kSource, 138, next_task_queue_ <= task_queue_info_.size());
  const auto is_queue = [&](const TaskQueueInfo& entry) { return entry.queue == &queue; };
  const auto first = task_queue_info_.begin();
  // Entries before the position pull it down: with A, B, C and position 2, removing A leaves B, C
  // and position 1, so C is still next.
  next_task_queue_ -= std::count_if(first, first + next_task_queue_, is_queue);
  task_queue_info_.erase(std::remove_if(first, task_queue_info_.end(), is_queue), task_queue_info_.end());
}

void TaskExecutor::RemoveAllTaskQueues() {
  os::Guard guard(mutex_);
  next_task_queue_ = 0;
  task_queue_info_.clear();
}

void TaskExecutor::Pause() {
  PauseAsync();
  WaitForIdle();
}

void TaskExecutor::PauseAsync() {
  os::Guard guard(mutex_);
  SetPause(true);
}

void TaskExecutor::Resume() {
  {
    os::Guard guard(mutex_);
    if (paused_) next_task_queue_ = 0;
    SetPause(false);
  }
  // Needed even if tasks signalled during the pause: the paused thread used up those tokens
  // without looking at a queue.
  Signal();
}

bool TaskExecutor::IsPaused() {
  os::Guard guard(mutex_);
  return paused_;
}

}  // namespace gen_pipeline::impl
