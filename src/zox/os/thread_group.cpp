#include "zox/thread_group.h"

#include <malloc.h>

#include <cstdlib>
#include <new>

#include "mosk.h"
#include "zox/memory/align.h"
#include "zox/os/lock.h"

// A cache line each, so that a spinning worker does not slow down its neighbours.
struct alignas(64) zox_thread_worker_t {
  uint32_t thread = 0;
  // Written by the controller before the up on `start`, read by the worker after its down.
  bool exit_flag = false;
  zox_thread_job_t job = {};
  zox::FSem start;
  zox::FSem done;
};

namespace {

void RunWorker(void* record) {
  auto& worker = *static_cast<zox_thread_worker_t*>(record);
  for (;;) {
    worker.start.Down();
    if (worker.exit_flag) return;
    if (worker.job.fn != nullptr) worker.job.fn(worker.job.arg);
    worker.done.Up();
  }
}

bool SplitsIntoAlignedStacks(uint32_t size, uint32_t num_threads) {
  return size % (uint64_t{ZOX_THREAD_STACK_ALIGN} * num_threads) == 0;
}

// Allocates the block of all stacks, and writes each thread's slice into its attributes.
int AllocateStacks(const zox_thread_group_attr_t& gattr, void** block) {
  uint64_t total = 0;
  for (uint32_t i = 0; i < gattr.num_threads; ++i) {
    uint32_t& size = gattr.attrs[i].stack_size;
    if (size == 0) size = ZOX_THREAD_DEFAULT_STACK_SIZE;
    if (size % ZOX_THREAD_STACK_ALIGN != 0) return ZOX_FAILED;
    total += size;
  }
  if (!zox::FitsU32(total)) return ZOX_FAILED;
  *block = memalign(ZOX_THREAD_STACK_ALIGN, total);
  if (*block == nullptr) return ZOX_FAILED;

  auto* slice = static_cast<uint8_t*>(*block);
  for (uint32_t i = 0; i < gattr.num_threads; ++i) {
    gattr.attrs[i].stack_addr = slice;
    slice += gattr.attrs[i].stack_size;
  }
  return ZOX_OK;
}

// group->num_threads counts the workers that run, so that a half-built group can be destroyed.
int StartWorkers(zox_thread_group_t* group, const zox_thread_group_attr_t& gattr, uint32_t stack_mode) {
  group->workers = new (std::nothrow) zox_thread_worker_t[gattr.num_threads];
  if (group->workers == nullptr) return ZOX_FAILED;
  if (stack_mode == ZOX_THREAD_GROUP_OWN_STACKS) {
    if (const int status = AllocateStacks(gattr, &group->stack_block)) return status;
  }
  for (uint32_t i = 0; i < gattr.num_threads; ++i) {
    zox_thread_worker_t& worker = group->workers[i];
    gattr.attrs[i].thread_mode = ZOX_THREAD_MODE_DEFAULT;
    if (const int status = zox_thread_impl_create(&worker.thread, &gattr.attrs[i], RunWorker, &worker)) {
      return status;
    }
    ++group->num_threads;
  }
  return ZOX_OK;
}

}  // namespace

int zox_thread_group_attr_init(zox_thread_group_attr_t* gattr, uint32_t num_threads) {
  if (gattr == nullptr) return ZOX_FAILED;
  *gattr = {};
  if (num_threads == 0) return ZOX_OK;
  gattr->attrs = new (std::nothrow) zox_thread_attr_t[num_threads];
  if (gattr->attrs == nullptr) return ZOX_FAILED;
  gattr->num_threads = num_threads;
  return ZOX_OK;
}

int zox_thread_group_attr_destroy(zox_thread_group_attr_t* gattr) {
  if (gattr == nullptr) return ZOX_FAILED;
  delete[] gattr->attrs;
  *gattr = {};
  return ZOX_OK;
}

int zox_thread_group_attr_set_joint_priority_default(zox_thread_group_attr_t* gattr) {
  return zox_thread_group_attr_set_joint_priority(gattr, 0);
}

int zox_thread_group_attr_set_joint_priority(zox_thread_group_attr_t* gattr, uint32_t priority) {
  if (gattr == nullptr) return ZOX_FAILED;
  for (uint32_t i = 0; i < gattr->num_threads; ++i) gattr->attrs[i].priority = priority;
  return ZOX_OK;
}

int zox_thread_group_attr_set_joint_priority_self(zox_thread_group_attr_t* gattr) {
  if (gattr == nullptr) return ZOX_FAILED;
  for (uint32_t i = 0; i < gattr->num_threads; ++i) {
    const int priority = mosk_thread_get_priority(mosk_thread_get_id());
    if (priority == -1) return ZOX_FAILED;
    gattr->attrs[i].priority = priority;
  }
  return ZOX_OK;
}

int zox_thread_group_attr_set_joint_stack(zox_thread_group_attr_t* gattr, void* block, uint32_t size) {
  if (gattr == nullptr) return ZOX_FAILED;
  if (gattr->num_threads == 0) return ZOX_OK;
  if (!zox::IsPointerAligned(block, ZOX_THREAD_STACK_ALIGN)) return ZOX_FAILED;
  if (const int status = zox_thread_group_attr_set_joint_stack_size(gattr, size)) return status;
  for (uint32_t i = 0; i < gattr->num_threads; ++i) {
    gattr->attrs[i].stack_addr = static_cast<uint8_t*>(block) + i * gattr->attrs[i].stack_size;
  }
  return ZOX_OK;
}

int zox_thread_group_attr_set_joint_stack_size(zox_thread_group_attr_t* gattr, uint32_t total) {
  if (gattr == nullptr) return ZOX_FAILED;
  if (gattr->num_threads == 0) return ZOX_OK;
  if (!SplitsIntoAlignedStacks(total, gattr->num_threads)) return ZOX_FAILED;
  for (uint32_t i = 0; i < gattr->num_threads; ++i) gattr->attrs[i].stack_size = total / gattr->num_threads;
  return ZOX_OK;
}

int zox_thread_group_init(zox_thread_group_t* group, const zox_thread_group_attr_t* gattr, uint32_t stack_mode) {
  if (group == nullptr || gattr == nullptr || stack_mode > ZOX_THREAD_GROUP_OWN_STACKS) return ZOX_FAILED;
  *group = {};
  if (gattr->num_threads == 0) return ZOX_OK;
  const int status = StartWorkers(group, *gattr, stack_mode);
  if (status != ZOX_OK) zox_thread_group_destroy(group);
  return status;
}

int zox_thread_group_execute(zox_thread_group_t* group, const zox_thread_job_t* jobs, uint32_t num_jobs,
                             uint32_t wait) {
  if (group == nullptr || wait > ZOX_THREAD_GROUP_WAIT) return ZOX_FAILED;
  if (num_jobs > group->num_threads || group->busy) return ZOX_FAILED;

  group->num_active = num_jobs;
  group->busy = 1;
  for (uint32_t i = 0; i < num_jobs; ++i) {
    group->workers[i].job = jobs != nullptr ? jobs[i] : zox_thread_job_t{};
    group->workers[i].start.Up();
  }
  if (wait == ZOX_THREAD_GROUP_WAIT) zox_thread_group_wait(group);
  return ZOX_OK;
}

void zox_thread_group_wait(zox_thread_group_t* group) {
  if (group == nullptr || !group->busy) return;
  for (uint32_t i = 0; i < group->num_active; ++i) group->workers[i].done.Down();
  group->busy = 0;
}

void zox_thread_group_destroy(zox_thread_group_t* group) {
  if (group == nullptr) return;
  zox_thread_group_wait(group);
  for (uint32_t i = 0; i < group->num_threads; ++i) {
    zox_thread_worker_t& worker = group->workers[i];
    worker.exit_flag = true;
    worker.start.Up();
    zox_thread_impl_join(worker.thread, nullptr);
  }
  std::free(group->stack_block);
  delete[] group->workers;
  *group = {};
}
