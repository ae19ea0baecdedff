#include "engine_pool/engine_pool.h"

#include <pthread.h>
#include <unistd.h>

#include <array>
#include <atomic>
#include <chrono>
#include <climits>
#include <condition_variable>
#include <exception>
#include <mutex>
#include <optional>
#include <thread>
#include <vector>

#include "immortal.h"
#include "offer_core.h"

namespace engine_pool {
namespace {

// A frame is dozens of short passes. Threads that slept between them took two to three times as long.
constexpr std::chrono::microseconds kSpinTime{100};

constexpr int kMaxThreads = 16;  // a pass has too little work for more

// Lets threads wait for a condition on atomics: spinning at first, then asleep.
class Signal {
 public:
  template <class Condition>
  void Await(const Condition& holds) {
    auto now = std::chrono::steady_clock::now();
    for (const auto bedtime = now + kSpinTime; now < bedtime; now = OfferCore(now)) {
      if (holds()) return;
    }
    std::unique_lock lock(mutex_);
    ++sleepers_;
    changed_.wait(lock, holds);
    --sleepers_;
  }

  // After the change to the atomics.
  void Notify() {
    if (sleepers_ == 0) return;
    { std::lock_guard lock(mutex_); }  // a sleeper is now either before its test or inside its wait
    changed_.notify_all();
  }

 private:
  std::mutex mutex_;
  std::condition_variable changed_;
  std::atomic<int> sleepers_{0};
};

// The tasks of a job that fall to one thread. Neighbouring tasks read the same rows, and the same rows as in the pass
// before: so the owner works through them from the front, and only threads that are through with their own help out,
// from the back.
class alignas(64) Share {
 public:
  void Fill(int begin, int end) { left_ = Range{begin, end}; }

  std::optional<int> Claim(bool own) {
    for (Range left = left_; !left.IsEmpty();) {
      const Range rest = own ? Range{left.begin + 1, left.end} : Range{left.begin, left.end - 1};
      if (left_.compare_exchange_weak(left, rest)) return own ? left.begin : rest.end;
    }
    return std::nullopt;
  }

 private:
  struct alignas(8) Range {
    int begin;
    int end;
    bool IsEmpty() const { return begin == end; }
  };
  std::atomic<Range> left_{Range{0, 0}};
};

// One call of Run. The plain members are written before the shares are filled and read only by a thread that has
// claimed a task; the job cannot end under that thread.
struct alignas(64) Job {
  std::atomic<bool> in_use{false};
  std::atomic<int> unfinished{0};
  void (*task)(const void*, int) = nullptr;
  const void* context = nullptr;
  std::array<Share, kMaxThreads> shares;
};

int CountThreads() {
  cpu_set_t usable;
  if (sched_getaffinity(0, sizeof usable, &usable) != 0) return kMaxThreads;  // more cores than the set holds
  return std::min(CPU_COUNT(&usable), kMaxThreads);
}

class Pool {
 public:
  Pool() {
    try {
      for (int number = 1; number < num_shares_; ++number) {
        workers_.emplace_back([this, number] { Serve(number); });
        pthread_setname_np(workers_.back().native_handle(), "engine_pool");
      }
    } catch (const std::exception&) {
      // No more threads to be had. Callers work on their own jobs, so any number of workers will do.
    }
    // Starting a thread allocates, which must not reach into a later run.
    job_done_.Await([this] { return started_ == workers_.size(); });

    // The pool is never destroyed, but its threads end with the process, or when the library is unloaded.
    static const struct Stopper {
      Pool* pool;
      pid_t process;
      ~Stopper() {
        if (getpid() == process) pool->StopWorkers();  // a forked child does not have them
      }
    } stopper{this, getpid()};
  }

  // From here on every caller works alone.
  void StopWorkers() {
    stopping_ = true;
    work_posted_.Notify();
    for (std::thread& worker : workers_) worker.join();
    workers_ = std::vector<std::thread>();
  }

  void Run(int count, void (*task)(const void*, int), const void* context) {
    Job* job = count > 1 ? TakeFreeJob() : nullptr;
    if (job == nullptr) {
      for (int index = 0; index < count; ++index) task(context, index);
      return;
    }
    job->task = task;
    job->context = context;
    job->unfinished = count;
    for (int i = 0; i < num_shares_; ++i) job->shares[i].Fill(count * i / num_shares_, count * (i + 1) / num_shares_);
    ++jobs_posted_;
    work_posted_.Notify();
    WorkOn(*job, 0);
    job_done_.Await([job] { return job->unfinished == 0; });
    job->in_use = false;
  }

  void LimitThreads(int threads) { thread_limit_ = threads; }

 private:
  Job* TakeFreeJob() {
    for (Job& job : jobs_) {
      if (!job.in_use.exchange(true)) return &job;
    }
    return nullptr;
  }

  void WorkOn(Job& job, int number) {
    int done = 0;
    for (int i = 0; i < num_shares_; ++i) {
      Share& share = job.shares[(number + i) % num_shares_];
      for (; const std::optional<int> index = share.Claim(/*own=*/i == 0); ++done) job.task(job.context, *index);
    }
    if (done > 0 && (job.unfinished -= done) == 0) job_done_.Notify();
  }

  void Serve(int number) {
    ++started_;
    job_done_.Notify();
    for (uint32_t seen = 0;;) {
      work_posted_.Await([&] { return stopping_ || jobs_posted_ != seen; });
      if (stopping_) return;
      seen = jobs_posted_;
      for (Job& job : jobs_) {
        if (job.in_use && number < thread_limit_) WorkOn(job, number);
      }
    }
  }

  const int num_shares_ = CountThreads();
  std::array<Job, 8> jobs_;  // a ninth caller at the same time works alone
  std::atomic<uint32_t> jobs_posted_{0};
  Signal work_posted_;
  Signal job_done_;
  std::atomic<int> thread_limit_{INT_MAX};
  std::atomic<size_t> started_{0};
  std::atomic<bool> stopping_{false};
  std::vector<std::thread> workers_;
};

Pool& ThePool() { return Immortal<Pool>(); }

}  // namespace

void Run(int count, void (*task)(const void*, int), const void* context) { ThePool().Run(count, task, context); }

void LimitThreads(int threads) { ThePool().LimitThreads(threads); }

}  // namespace engine_pool
