// A fixed set of worker threads. The controlling thread hands each of them at most one job, and
// then waits for all; it runs no job itself. A round allocates nothing, and enters the OS only to
// wake a worker that has gone to sleep.
//
//   zox_thread_group_attr_t attr;
//   zox_thread_group_attr_init(&attr, 4);
//   zox_thread_group_init(&group, &attr, ZOX_THREAD_GROUP_OWN_STACKS);
//   zox_thread_group_attr_destroy(&attr);
//   zox_thread_group_execute(&group, jobs, 4, ZOX_THREAD_GROUP_WAIT);   // any number of times
//   zox_thread_group_destroy(&group);
//
// Only the controlling thread calls these functions. They return 0, or 1 without a message for a
// null record and for what their comments name.
#pragma once

#include <cstdint>

#include "zox/thread.h"
#include "zox/types.h"

// `stack_mode` of zox_thread_group_init.
constexpr uint32_t ZOX_THREAD_GROUP_GIVEN_STACKS = 0;  // as the attributes name them
constexpr uint32_t ZOX_THREAD_GROUP_OWN_STACKS = 1;    // slices of one block that the group allocates

// `wait` of zox_thread_group_execute.
constexpr uint32_t ZOX_THREAD_GROUP_NO_WAIT = 0;
constexpr uint32_t ZOX_THREAD_GROUP_WAIT = 1;

struct zox_thread_group_attr_t {
  zox_thread_attr_t* attrs;  // one for each thread
  uint32_t num_threads;
};

// A job has no status: it reports through its argument.
struct zox_thread_job_t {
  zox_thread_fn_t fn;
  void* arg;
};

struct zox_thread_worker_t;

// All zero is a group without threads, which may be destroyed.
struct zox_thread_group_t {
  zox_thread_worker_t* workers;
  uint32_t num_threads;
  void* stack_block;    // with ZOX_THREAD_GROUP_OWN_STACKS, else null
  uint32_t num_active;  // workers that the last execute gave a job
  uint32_t busy;        // the last execute has not been waited for
};

// Default attributes for `num_threads` threads.
ZOX_API int zox_thread_group_attr_init(zox_thread_group_attr_t* gattr, uint32_t num_threads);
ZOX_API int zox_thread_group_attr_destroy(zox_thread_group_attr_t* gattr);

// One priority for all threads: that of the OS, a given one, that of the calling thread.
ZOX_API int zox_thread_group_attr_set_joint_priority_default(zox_thread_group_attr_t* gattr);
ZOX_API int zox_thread_group_attr_set_joint_priority(zox_thread_group_attr_t* gattr, uint32_t priority);
ZOX_API int zox_thread_group_attr_set_joint_priority_self(zox_thread_group_attr_t* gattr);

// Shares a block, or only a size, evenly among the threads. The block and each share must be
// multiples of ZOX_THREAD_STACK_ALIGN.
ZOX_API int zox_thread_group_attr_set_joint_stack(zox_thread_group_attr_t* gattr, void* block, uint32_t size);
ZOX_API int zox_thread_group_attr_set_joint_stack_size(zox_thread_group_attr_t* gattr, uint32_t total);

// Starts the workers, and writes each one's mode, and its stack where the group owns it, back into
// gattr->attrs. Passes on a failure of the OS; no thread is left running then.
ZOX_API int zox_thread_group_init(zox_thread_group_t* group, const zox_thread_group_attr_t* gattr, uint32_t stack_mode);
// Gives jobs[i] to worker i; with null `jobs` the workers only report back. Refused while the group
// is busy, and for more jobs than workers. Even 0 jobs make the group busy until the wait.
ZOX_API int zox_thread_group_execute(zox_thread_group_t* group, const zox_thread_job_t* jobs, uint32_t num_jobs,
                                     uint32_t wait);
// Returns when the jobs of the last execute are done; all that they wrote is then visible.
ZOX_API void zox_thread_group_wait(zox_thread_group_t* group);
// Waits, then ends the workers.
ZOX_API void zox_thread_group_destroy(zox_thread_group_t* group);
