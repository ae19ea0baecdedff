// What is behind a handle of either engine: a prepared job, the thread that runs it, and the power state.
// The calls that both engines share are its operations; each returns a JorvStatus.
#pragma once

#include <condition_variable>
#include <cstdint>
#include <memory>
#include <mutex>
#include <thread>

namespace jorv {

inline constexpr uint32_t kConfigBufferSize = 4096;

// An engine with the blocks of its next run.
class Job {
 public:
  virtual ~Job() = default;
  virtual const char* name() const = 0;
  // Whether a whole run is prepared. Either way the next one has to be prepared anew.
  virtual bool TakePrepared() = 0;
  // On the device's thread.
  virtual int32_t Run() = 0;
};

class Device {
 public:
  explicit Device(std::unique_ptr<Job> job);
  ~Device();  // finishes a running job

  // The job, for Prepare to fill; null while a run has not been waited for, and in low power.
  Job* IdleJob() { return started_ || low_power_ ? nullptr : job_.get(); }

  int32_t RegisterBuffer(const void* buffer);
  int32_t Update();
  int32_t Wait();
  int32_t Vote(uint32_t thread_hz, uint32_t total_hz, uint32_t bytes_per_s) const;
  int32_t SetLowPower(bool low_power);

 private:
  void Serve();

  const std::unique_ptr<Job> job_;
  uint32_t num_buffers_ = 0;
  bool low_power_ = false;
  bool started_ = false;  // from Update to Wait

  std::mutex mutex_;  // guards the three below
  bool running_ = false;
  bool closing_ = false;
  int32_t status_ = 0;
  std::condition_variable changed_;
  std::thread thread_;
};

}  // namespace jorv
