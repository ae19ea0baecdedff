#include "super_res/thread_groups.h"

#include "zox/os/log.h"

// These messages name no function.
#define FAIL_STEP(format, ...) (ZOX_LOG(ZOX_LOG_ERROR, format, __VA_ARGS__), ZOX_FAILED)

namespace {

constexpr uint32_t kMaxThreads = 8;

int32_t StartThreads(zox_thread_group_t* group, zox_thread_group_attr_t& attr, int32_t priority_delta, void* stack,
                     uint32_t stack_size) {
  if (const int status = stack != nullptr ? zox_thread_group_attr_set_joint_stack(&attr, stack, stack_size)
                                          : zox_thread_group_attr_set_joint_stack_size(&attr, stack_size)) {
    return FAIL_STEP("Failed to set stack for thread group, ret: %d\n", status);
  }
  if (const int status = zox_thread_group_attr_set_joint_priority_self(&attr)) {
    return FAIL_STEP("Failed to set priority self for thread group, ret: %d\n", status);
  }
  if (priority_delta != 0) {
    if (attr.num_threads == 0) return FAIL_STEP("Failed to get priority for thread group, ret: %d\n", ZOX_FAILED);
    if (const int status = zox_thread_group_attr_set_joint_priority(&attr, attr.attrs[0].priority - priority_delta)) {
      return FAIL_STEP("Failed to adjust priority for thread group, ret: %d\n", status);
    }
  }
  const uint32_t mode = stack != nullptr ? ZOX_THREAD_GROUP_GIVEN_STACKS : ZOX_THREAD_GROUP_OWN_STACKS;
  if (const int status = zox_thread_group_init(group, &attr, mode)) {
    return FAIL_STEP("Failed to initialize thread group, ret: %d\n", status);
  }
  return ZOX_OK;
}

}  // namespace

int32_t super_res_thread_group_init(zox_thread_group_t* group, uint32_t num_threads, int32_t priority_delta,
                                    void* stack, uint32_t stack_size) {
  if (group == nullptr) return ZOX_NULL_ARG;
  if (num_threads > kMaxThreads) {
    return FAIL_STEP("Number of threads %lu requested exceeds the max allowed %d.\n", num_threads, kMaxThreads);
  }
  zox_thread_group_attr_t attr;
  if (const int status = zox_thread_group_attr_init(&attr, num_threads)) {
    return FAIL_STEP("Failed to create thread group attributes, ret: %d\n", status);
  }
  const int32_t status = StartThreads(group, attr, priority_delta, stack, stack_size);
  zox_thread_group_attr_destroy(&attr);
  return status;
}

int32_t super_res_thread_group_execute(zox_thread_group_t* group, uint32_t num_jobs, const zox_thread_job_t* jobs,
                                       uint32_t wait) {
  if (group == nullptr) return ZOX_NULL_ARG;
  if (jobs == nullptr) return ZOX_OK;
  const int status = zox_thread_group_execute(group, jobs, num_jobs, wait != 0);
  return status == ZOX_OK ? ZOX_OK : FAIL_STEP("Failed to execute thread group, ret: %d\n", status);
}

void super_res_thread_group_wait(zox_thread_group_t* group) { zox_thread_group_wait(group); }

void super_res_thread_group_destroy(zox_thread_group_t* group) { zox_thread_group_destroy(group); }
