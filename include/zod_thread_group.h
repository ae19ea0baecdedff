// The algorithm's view of a thread group: threads that share one stack size and run at the
// priority of the thread that started them. One execution at a time; wait before the next.
#pragma once

#include <cstdint>

#include "zox/thread_group.h"
#include "zox/types.h"

namespace zod::utils {

// Standard layout with the utility group first: a pointer to one is a pointer to the other.
class ZOX_CLASS_API ZodThreadGroup {
 public:
  struct Opts {
    uint32_t num_threads;
    void* stack;          // null: the group allocates its own
    uint32_t stack_size;  // of all threads together; a multiple of 8 * num_threads
  };

  ZodThreadGroup() = default;
  ~ZodThreadGroup();
  ZodThreadGroup(const ZodThreadGroup&) = delete;
  ZodThreadGroup& operator=(const ZodThreadGroup&) = delete;

  // Starts the threads; call it once. A failure leaves none behind.
  int32_t Init(const Opts& opts);

  zox_thread_group_t* get() { return &group_; }
  const zox_thread_group_t* get() const { return &group_; }

 private:
  zox_thread_group_t group_{};
  bool initialized_ = false;
};

}  // namespace zod::utils

using zod_thread_group_t = zod::utils::ZodThreadGroup;

// 0 for null.
ZOX_API uint32_t zod_thread_group_get_num_threads(const zod_thread_group_t* group);

// Hands job i to thread i, and with `block` 1 waits for them all.
ZOX_API int32_t zod_thread_group_execute(zod_thread_group_t* group, const zox_thread_job_t* jobs, uint32_t num_jobs,
                                         uint32_t block);
ZOX_API void zod_thread_group_wait(zod_thread_group_t* group);
