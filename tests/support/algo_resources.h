// The worker threads and the fast memory that a module of the algorithm is given for a call.
#pragma once

#include <cstdlib>
#include <vector>

#include "zod_algo_desc.h"
#include "zod_thread_group.h"
#include "zod_vtcm.h"

namespace test {

struct AlgoResources {
  explicit AlgoResources(uint32_t threads = 6, uint32_t vtcm_size = 4 << 20) {
    const zod_vtcm_params request = {.size = vtcm_size};
    if (workers.Init({.num_threads = threads, .stack_size = threads * (512 << 10)}) != ZOX_OK ||
        zod_vtcm_init(&vtcm, &request) != ZOX_OK || zod_vtcm_acquire(&vtcm, kVtcmTimeoutUs) != ZOX_OK) {
      std::abort();
    }
    // Under the sanitizers a thread allocates while it starts: let that be over before anybody counts.
    const std::vector<zox_thread_job_t> nothing(threads, {[](void*) {}, nullptr});
    zod_thread_group_execute(&workers, nothing.data(), threads, /*block=*/1);
  }
  ~AlgoResources() { zod_vtcm_destroy(&vtcm); }

  zod::utils::ZodThreadGroup workers;
  zod_vtcm_ctx vtcm;
  zod_algo_resource_desc_t desc = {&workers, &vtcm};
};

}  // namespace test
