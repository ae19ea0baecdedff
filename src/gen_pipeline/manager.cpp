/*
 * Keeps queues and executors in two tables of reusable slots and runs operations on the whole
 * pipeline under one mutex. A queue with ready tasks calls back into its slot, which raises a flag
 * and signals the executors listed there. WaitForIdle reads that flag to learn whether it needs
 * another pass. Flushing and destruction first bring the executors to a standstill, then clear the
 * queues.
 */
#include "gen_pipeline/manager.h"

#include <cstdio>

namespace gen_pipeline {
namespace {

using impl::TaskExecutor;

constexpr const char* kSource = "ZODDriver/libs/GenPipeline/src/gen_pipeline_manager";

// Takes the slot freed last, or grows the table when none is free. If slots 1 and then 2 of three
// were freed, the calls return 2, then 1, then a new slot 3. Growing may move the elements, so no
// reference into the table outlives this call.
template <typename Slot>
int AllocateSlot(std::vector<Slot>& slot_cont, int& free_head) {
  if (free_head < 0) {
    slot_cont.emplace_back();
    return static_cast<int>(slot_cont.size()) - 1;
  }
  const size_t slot = free_head;
  GEN_PIPELINE_ASSERT(kSource, 522, slot < slot_cont.size());
  free_head = std::exchange(slot_cont[slot].next_free, -1);
  return static_cast<int>(slot);
}

// Puts the slot on top of the stack and touches nothing else in it. Freeing the top slot a second
// time would link it to itself.
template <typename Slot>
void FreeSlot(std::vector<Slot>& slot_cont, int& free_head, size_t slot) {
  GEN_PIPELINE_ASSERT(kSource, 531, slot < slot_cont.size());
  slot_cont[slot].next_free = std::exchange(free_head, static_cast<int>(slot));
}

}  // namespace

// Clearing a queue wakes readers in others, whose callbacks signal their executors: those must live until then.
PipelineManager::~PipelineManager() {
  os::Guard guard(mutex_);
  PauseMain();
  ClearTaskQueues({});
  {
    os::Guard cb_guard(task_cb_mutex_);
    // From here a late callback finds an empty list and signals nobody, so the executors can go,
    // and after them the queues that they were given.
    for (TaskQueueCtx& ctx : task_queues_) ctx.executors_info.clear();
  }
  while (!executors_.empty()) executors_.pop_back();
  while (!task_queues_.empty()) task_queues_.pop_back();
}

// Each mutex keeps the result of its own setup in `init_status`, where 0 is success; this only
// reports the first failure.
int PipelineManager::Init() {
  if (const int status = mutex_.init_status) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Failed to initialize mutex, ret: %d\n", status);
  }
  if (const int status = task_cb_mutex_.init_status) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Failed to initialize task callback mutex, ret: %d\n", status);
  }
  return ZOX_OK;
}

// ---- Queues and executors ----

std::pair<int, TaskQueue*> PipelineManager::CreateTaskQueue(const char* name, const TaskQueue::Opts& opts) {
  auto queue = std::make_unique<TaskQueue>();  // before the guards: its destructor takes a lock of a lower rank
  os::Guard guard(mutex_);
  os::Guard cb_guard(task_cb_mutex_);
  const int slot = AllocateTaskQueueSlot();
  // The callback needs the slot's number, so the slot is taken before the queue is known to work.
  // After a failure it goes back with its queue pointer still null, as FreeTaskQueueSlot asserts.
  if (const int status = queue->Init(name, GetTaskReadyCallback(slot), opts)) {
    FreeTaskQueueSlot(slot);
    return {status, nullptr};
  }
  task_queues_[slot].queue = std::move(queue);
  return {ZOX_OK, task_queues_[slot].queue.get()};
}

// One critical section, or WaitForIdle could see neither the flag nor a busy executor. One signal serves any number of
// tasks.
std::function<void(int)> PipelineManager::GetTaskReadyCallback(int slot) {
  // Clearing a queue can run this on a thread that holds `mutex_`, so it must not take that one.
  // It looks the slot up by index at each call, since the table may have moved its elements.
  return [this, slot](int) {
    os::Guard cb_guard(task_cb_mutex_);
    task_ready_ = true;
    for (const ExecutorInfo& info : task_queues_[slot].executors_info) info.executor->Signal();
  };
}

void PipelineManager::DestroyTaskQueue(TaskQueue& queue) {
  os::Guard guard(mutex_);
  const int slot = RemoveTaskExecutorsMain(queue);
  if (slot == kNoSlot) return;
  task_queues_[slot].queue.reset();  // no callback reads this pointer, and clearing the queue may call some
  // Taken only now: a callback run by the reset above would wait for a lock that its own thread
  // holds.
  os::Guard cb_guard(task_cb_mutex_);
  FreeTaskQueueSlot(slot);
}

// The threads start before the lock is taken and belong to a local vector until they are
// registered, so an early return deletes them all. For "copy" and a count of 2 they are "copy 0"
// and "copy 1"; a further call counts from 0 again.
int PipelineManager::AddTaskExecutors(TaskQueue& queue, const char* name, int count, const ThreadOpts& opts) {
  std::vector<std::unique_ptr<TaskExecutor>> executors;
  for (int i = 0; i < count; ++i) {
    char executor_name[64];
    std::snprintf(executor_name, sizeof executor_name, "%s %d", name, i);
    executors.push_back(std::make_unique<TaskExecutor>());
    if (const int status = executors.back()->Init(executor_name, {opts})) return status;
  }

  os::Guard guard(mutex_);
  const int queue_slot = GetTaskQueueSlot(queue);
  if (queue_slot == kNoSlot) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Task queue %p was not created using this pipeline manager\n", &queue);
  }
  for (std::unique_ptr<TaskExecutor>& executor : executors) {
    // Comes before the executor gets its queue, so that it takes no task while the manager is
    // paused.
    if (paused_) executor->Pause();
    // Held until the executor is listed: a queue that reports ready tasks meanwhile waits here,
    // then finds the executor and signals it.
    os::Guard cb_guard(task_cb_mutex_);
    std::vector<ExecutorInfo>& executors_info = task_queues_[queue_slot].executors_info;
    const int slot = AllocateExecutorSlot();
    // The executor's number within this queue is its position in the list: the first gets 0, the
    // next 1.
    executor->AddTaskQueue(queue, static_cast<int>(executors_info.size()));
    executors_info.push_back({executor.get(), slot});
    executors_[slot].executor = std::move(executor);
    ++executors_[slot].ref_cnt;
  }
  return ZOX_OK;
}

int PipelineManager::RemoveTaskExecutors(TaskQueue& queue) {
  os::Guard guard(mutex_);
  return RemoveTaskExecutorsMain(queue);
}

int PipelineManager::RemoveTaskExecutorsMain(TaskQueue& queue) {
  const int queue_slot = GetTaskQueueSlot(queue);
  if (queue_slot == kNoSlot) return kNoSlot;
  os::Guard cb_guard(task_cb_mutex_);
  // Callbacks signal with this mutex held. Once the list has been taken, no signal to these
  // executors is under way or can follow, so they may be deleted after the unlock.
  const std::vector<ExecutorInfo> taken = std::exchange(task_queues_[queue_slot].executors_info, {});
  cb_guard.Unlock();

  for (const ExecutorInfo& info : taken) info.executor->RemoveTaskQueue(queue);
  for (const ExecutorInfo& info : taken) {
    // An executor goes with its last queue: a count of 2 falls to 1 and it stays, a count of 1
    // falls to 0 and it is deleted.
    if (--executors_[info.slot].ref_cnt != 0) continue;
    executors_[info.slot].executor.reset();
    FreeExecutorSlot(info.slot);
  }
  return queue_slot;
}

// ---- The whole pipeline ----

// A task can wake an executor that the pass has left behind already.
void PipelineManager::WaitForIdle() {
  os::Guard guard(mutex_);
  // Drops reports from before this call; the first pass visits every executor anyway.
  ExchangeTaskReady();
  do {
    // Say the pass has left A and waits for B, whose task makes one ready for A. The flag is then
    // set, and a second pass waits for A.
    ForEachExecutor(&TaskExecutor::WaitForIdle);
  } while (ExchangeTaskReady());
}

// Whether a queue has reported ready tasks since the last call.
bool PipelineManager::ExchangeTaskReady() {
  os::Guard cb_guard(task_cb_mutex_);
  return std::exchange(task_ready_, false);
}

void PipelineManager::Pause() {
  os::Guard guard(mutex_);
  PauseMain();
  // Outlasts this call: executors added later start paused, and Flush does not resume the others.
  paused_ = true;
}

void PipelineManager::PauseAsync() {
  os::Guard guard(mutex_);
  ForEachExecutor(&TaskExecutor::PauseAsync);
  paused_ = true;
}

void PipelineManager::Resume() {
  os::Guard guard(mutex_);
  ForEachExecutor(&TaskExecutor::Resume);
  paused_ = false;
}

void PipelineManager::Flush(ErrorInfo error) {
  os::Guard guard(mutex_);
  PauseMain();
  ClearTaskQueues(error);
  // PauseMain leaves `paused_` alone, so it still tells what the caller last asked for.
  if (!paused_) ForEachExecutor(&TaskExecutor::Resume);
}

// Asks all executors to pause before waiting for any, so they wind down together: three tasks with
// 10 ms left take about 10 ms, not 30.
void PipelineManager::PauseMain() {
  ForEachExecutor(&TaskExecutor::PauseAsync);
  ForEachExecutor(&TaskExecutor::WaitForIdle);
}

void PipelineManager::ClearTaskQueues(const ErrorInfo& error) {
  for (const TaskQueueCtx& ctx : task_queues_) {
    if (ctx.queue) ctx.queue->Clear(error);
  }
}

void PipelineManager::ForEachExecutor(void (TaskExecutor::*operation)()) {
  for (const ExecutorCtx& ctx : executors_) {
    // A freed slot stays in the table with a null pointer.
    if (ctx.executor) (*ctx.executor.*operation)();
  }
}

// ---- Slots ----

int PipelineManager::GetTaskQueueSlot(const TaskQueue& queue) const {
  for (size_t slot = 0; slot < task_queues_.size(); ++slot) {
    if (task_queues_[slot].queue.get() == &queue) return static_cast<int>(slot);
  }
  return kNoSlot;
}

int PipelineManager::AllocateTaskQueueSlot() {
  const int slot = AllocateSlot(task_queues_, free_task_queue_slot_);
  GEN_PIPELINE_ASSERT(kSource, 541, !task_queues_[slot].queue);
  return slot;
}

void PipelineManager::FreeTaskQueueSlot(int slot) {
  FreeSlot(task_queues_, free_task_queue_slot_, slot);
  GEN_PIPELINE_ASSERT(kSource, 548, !task_queues_[slot].queue);
  GEN_PIPELINE_ASSERT(kSource, 549, task_queues_[slot].executors_info.empty());
}

int PipelineManager::AllocateExecutorSlot() {
  const int slot = AllocateSlot(executors_, free_executor_slot_);
  GEN_PIPELINE_ASSERT(kSource, 557, !executors_[slot].executor);
  return slot;
}

// The count must be 0 because AddTaskExecutors counts up from what it finds; a leftover would keep
// the next executor alive after its last queue.
void PipelineManager::FreeExecutorSlot(int slot) {
  FreeSlot(executors_, free_executor_slot_, slot);
  GEN_PIPELINE_ASSERT(kSource, 564, !executors_[slot].executor);
  GEN_PIPELINE_ASSERT(kSource, 565, executors_[slot].ref_cnt == 0);
}

}  // namespace gen_pipeline
