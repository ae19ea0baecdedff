// A thread group for a scope.
#pragma once

#include <cstdint>
#include <stdexcept>

#include "zox/thread_group.h"

namespace test {

class ThreadGroup {
 public:
  explicit ThreadGroup(uint32_t workers) {
    zox_thread_group_attr_t attr = {};
    const bool failed = zox_thread_group_attr_init(&attr, workers) != 0 ||
                        zox_thread_group_init(&group_, &attr, ZOX_THREAD_GROUP_OWN_STACKS) != 0;
    zox_thread_group_attr_destroy(&attr);
    if (failed) throw std::runtime_error("no thread group");
  }
  ThreadGroup(const ThreadGroup&) = delete;
  ~ThreadGroup() { zox_thread_group_destroy(&group_); }

  zox_thread_group_t* get() { return &group_; }

 private:
  zox_thread_group_t group_ = {};
};

}  // namespace test
