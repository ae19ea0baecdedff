// A queue from one thread to another.
#pragma once

#include <condition_variable>
#include <deque>
#include <mutex>
#include <optional>

namespace host {

template <typename T>
class Channel {
 public:
  void Send(const T& item) {
    const std::lock_guard<std::mutex> lock(mutex_);
    items_.push_back(item);
    changed_.notify_one();
  }

  // From now on Receive no longer waits.
  void Close() {
    const std::lock_guard<std::mutex> lock(mutex_);
    closed_ = true;
    changed_.notify_one();
  }

  // Waits for the next item; nothing once the channel is closed and empty.
  std::optional<T> Receive() {
    std::unique_lock<std::mutex> lock(mutex_);
    changed_.wait(lock, [this] { return closed_ || !items_.empty(); });
    if (items_.empty()) return std::nullopt;
    const T item = items_.front();
    items_.pop_front();
    return item;
  }

 private:
  std::mutex mutex_;  // guards the last two
  std::condition_variable changed_;
  std::deque<T> items_;
  bool closed_ = false;
};

// Closes a channel at the end of a scope, so that its receiver does not wait for ever after a failure.
template <typename T>
class Closer {
 public:
  explicit Closer(Channel<T>& channel) : channel_(channel) {}
  ~Closer() { channel_.Close(); }

 private:
  Channel<T>& channel_;
};

}  // namespace host
