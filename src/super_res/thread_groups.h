// Thread groups as super resolution uses them: at most 8 threads, on stacks out of the owner's scratch, at a priority
// relative to that of the thread that makes them. Statuses are 0, 1, or 2 for a null group.
#pragma once

#include <cstdint>

#include "zox/thread_group.h"
#include "zox/types.h"

// The threads share `stack_size` bytes evenly: those at `stack`, or of the heap when that is null. Their priority value
// is the caller's minus `priority_delta`.
ZOX_API int32_t super_res_thread_group_init(zox_thread_group_t* group, uint32_t num_threads, int32_t priority_delta,
                                            void* stack, uint32_t stack_size);
// One job a thread at most, and only after the last ones were waited for. Null `jobs` are no work.
ZOX_API int32_t super_res_thread_group_execute(zox_thread_group_t* group, uint32_t num_jobs,
                                               const zox_thread_job_t* jobs, uint32_t wait);
ZOX_API void super_res_thread_group_wait(zox_thread_group_t* group);
ZOX_API void super_res_thread_group_destroy(zox_thread_group_t* group);
