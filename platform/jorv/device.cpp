/*
 * Runs a job on a thread of its own, one run at a time. Update takes the prepared run and raises
 * running_, Serve runs the job and stores its status, and Wait blocks until running_ falls and
 * returns that status. The mutex covers only what both threads touch; started_, low_power_ and
 * num_buffers_ belong to the calling side, so calls on one device must not overlap.
 */
#include "jorv/device.h"

#include <atomic>

#include "jorv.h"
#include "platform_test.h"

namespace {

std::atomic<uint32_t> num_devices{0};

}  // namespace

uint32_t platform_jorv_engines() { return num_devices; }

namespace jorv {

// The count rises only once the thread has started, so a constructor that throws leaves it
// unchanged.
Device::Device(std::unique_ptr<Job> job) : job_(std::move(job)), thread_(&Device::Serve, this) { ++num_devices; }

Device::~Device() {
  {
    std::lock_guard lock(mutex_);
    closing_ = true;
  }
  changed_.notify_all();
  thread_.join();
  --num_devices;
}

// The engines reach all memory, so only the number of ranges matters.
int32_t Device::RegisterBuffer(const void* buffer) {
  if (buffer == nullptr || num_buffers_ == kJorvMaxMetaBufs) return JORV_BAD_ARGUMENT;
  ++num_buffers_;
  return JORV_OK;
}

int32_t Device::Update() {
  // IdleJob is asked first, so an Update refused in low power does not use up the prepared run.
  if (IdleJob() == nullptr || !job_->TakePrepared()) return JORV_BAD_STATE;
  started_ = true;
  {
    std::lock_guard lock(mutex_);
    running_ = true;
  }
  changed_.notify_all();
  return JORV_OK;
}

int32_t Device::Wait() {
  if (!started_) return JORV_BAD_STATE;
  started_ = false;
  std::unique_lock lock(mutex_);
  changed_.wait(lock, [&] { return !running_; });
  return status_;
}

int32_t Device::Vote(uint32_t thread_hz, uint32_t total_hz, uint32_t bytes_per_s) const {
  PlatformSink<PlatformJorvVote>::Report({job_->name(), thread_hz, total_hz, bytes_per_s});
  return JORV_OK;
}

int32_t Device::SetLowPower(bool low_power) {
  if (started_) return JORV_BAD_STATE;
  low_power_ = low_power;
  return JORV_OK;
}

void Device::Serve() {
  std::unique_lock lock(mutex_);
  while (true) {
    changed_.wait(lock, [&] { return running_ || closing_; });
    // running_ is tested before closing, so a run already started is finished even if the
    // destructor has set closing_.
    if (!running_) return;
    lock.unlock();
    const int32_t status = job_->Run();
    lock.lock();
    status_ = status;
    running_ = false;
    changed_.notify_all();
  }
}

}  // namespace jorv
