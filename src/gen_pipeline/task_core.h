// Tasks: one step of a pipeline each, which runs when all its references are served. A task is made of a body and its
// references:
//
//   struct Add {
//     int amount;                                                         // parameters, copied at the push
//     ErrorInfo operator()(ReadRef<int>& from, WriteRef<int>& to) const {
//       if (const ErrorInfo error = CheckRefs(from, to)) return error;
//       *to = *from + amount;
//       return {};
//     }
//   };
//   queue.PushTask(MakeTask(Add{3}, reader, std::move(writer)));
//
// Afterwards the references are released. If the body fails or throws they are invalidated with its error, which so
// reaches every task that reads what this one should have written. A body may push tasks, but never calls the manager:
// that would wait for it.
#pragma once

#include <functional>
#include <memory>
#include <tuple>
#include <type_traits>
#include <utility>

#include "gen_pipeline/list_node.h"
#include "gen_pipeline/ref.h"
#include "zox/os/no_throw.h"

namespace gen_pipeline {

// A task's own failure; `status` 0 is none.
constexpr ErrorInfo TaskError(int status = ZOX_FAILED) { return {1, static_cast<uint32_t>(status)}; }

class TaskQueue;

namespace impl {

// A task as its queue sees it. It is prepared, then run or invalidated, then deleted.
class TaskCoreIntf {
 public:
  // Requests the references. Either all are served and it returns true, or it calls `on_ready` later, once.
  virtual bool Prepare(std::function<void()> on_ready) = 0;
  // `executor_id` counts among the executors of the task's queue.
  virtual void Run(int executor_id) = 0;
  virtual void Invalidate(const ErrorInfo& error) = 0;
  virtual ~TaskCoreIntf() = default;

 private:
  friend class gen_pipeline::TaskQueue;

  CircularListNode<TaskCoreIntf*> node_{this};
  bool ready_ = false;  // in an in-order queue: it waits only for the tasks before it
};

template <typename Body, typename... Refs>
class TaskCore final : public TaskCoreIntf {
 public:
  template <typename... Args>
  explicit TaskCore(Body body, Args&&... refs) : body_(std::move(body)), refs_(std::forward<Args>(refs)...) {}

  ~TaskCore() override {
    ForEachRef([](auto& ref) { ref.Release(); });
  }

  // Neither this nor OnRefAssigned may read the task after its last unlock, unless it is the one to report the task as
  // ready: an executor may have run and deleted it already.
  bool Prepare(std::function<void()> on_ready) override {
    if (os::Guard guard(mutex_); prepared_) return num_assigned_refs_ == kNumRefs;
    prepare_callback_ = std::move(on_ready);
    ForEachRef([this](auto& ref) {
      if (ref.TryAssignResource([this](RefInfo) { OnRefAssigned(); })) OnRefAssigned();
    });
    os::Guard guard(mutex_);
    prepared_ = true;
    return num_assigned_refs_ == kNumRefs;
  }

  void Run(int) override {
    ForEachRef([](auto& ref) {
      const bool assigned = ref.TryAssignResource({});
      GEN_PIPELINE_ASSERT("ZODDriver/libs/GenPipeline/src/gen_pipeline_task_core", 210, assigned);
      // A writer that was flushed without an error leaves neither a resource nor a status.
      if (!ref && !ref.GetErrorInfo()) ref.Invalidate(TaskError());
    });
    const ErrorInfo error = zox::NoThrow(__func__, TaskError(), [this] { return std::apply(body_, refs_); });
    if (error) return Invalidate(error);
    ForEachRef([](auto& ref) { ref.Release(); });
  }

  void Invalidate(const ErrorInfo& error) override {
    ForEachRef([&](auto& ref) { ref.Invalidate(error); });
  }

 private:
  static constexpr uint32_t kNumRefs = sizeof...(Refs);

  template <typename Function>
  void ForEachRef(Function function) {
    std::apply([&](auto&... refs) { (function(refs), ...); }, refs_);
  }

  void OnRefAssigned() {
    os::Guard guard(mutex_);
    const bool completes = ++num_assigned_refs_ == kNumRefs && prepared_;
    guard.Unlock();
    if (completes && prepare_callback_) prepare_callback_();
  }

  Body body_;
  std::tuple<Refs...> refs_;
  std::function<void()> prepare_callback_;

  os::RankedMutex<os::Rank::kTask> mutex_;  // guards these two
  bool prepared_ = false;
  uint32_t num_assigned_refs_ = 0;
};

}  // namespace impl

using Task = std::unique_ptr<impl::TaskCoreIntf>;

// The references stand in the order of the body's arguments. If the task cannot be allocated, none has been moved from.
template <typename Body, typename... Refs>
Task MakeTask(Body body, Refs&&... refs) {
  return std::make_unique<impl::TaskCore<Body, std::decay_t<Refs>...>>(std::move(body), std::forward<Refs>(refs)...);
}

}  // namespace gen_pipeline
