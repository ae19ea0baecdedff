#include <type_traits>

#include "zod_thread_group.h"
#include "zox/os/log.h"

namespace zod::utils {
namespace {

static_assert(std::is_standard_layout_v<ZodThreadGroup>);

int32_t Failed(const char* step, const char* what, int result) {
  ZOX_LOG(ZOX_LOG_ERROR, "%s: Failed to %s, ret: %d\n", step, what, result);
  return ZOX_FAILED;
}

int32_t StartThreads(zox_thread_group_t* group, zox_thread_group_attr_t* attr, const ZodThreadGroup::Opts& opts) {
  if (opts.stack != nullptr) {
    if (const int result = zox_thread_group_attr_set_joint_stack(attr, opts.stack, opts.stack_size)) {
      return Failed("set_joint_stack", "set stack for thread group", result);
    }
  } else if (const int result = zox_thread_group_attr_set_joint_stack_size(attr, opts.stack_size)) {
    return Failed("set_joint_stack_size", "set stack size for thread group", result);
  }
  if (const int result = zox_thread_group_attr_set_joint_priority_self(attr)) {
    return Failed("set_joint_priority_self", "set priority self for thread group", result);
  }
  const uint32_t stack_mode = opts.stack != nullptr ? ZOX_THREAD_GROUP_GIVEN_STACKS : ZOX_THREAD_GROUP_OWN_STACKS;
  if (const int result = zox_thread_group_init(group, attr, stack_mode)) {
    return Failed("InitThreadGroup", "initialize thread group", result);
  }
  return ZOX_OK;
}

}  // namespace

ZodThreadGroup::~ZodThreadGroup() {
  if (initialized_) zox_thread_group_destroy(&group_);
}

int32_t ZodThreadGroup::Init(const Opts& opts) {
  zox_thread_group_attr_t attr;
  if (const int result = zox_thread_group_attr_init(&attr, opts.num_threads)) {
    return Failed(__func__, "create thread group attributes", result);
  }
  const int32_t status = StartThreads(&group_, &attr, opts);
  zox_thread_group_attr_destroy(&attr);
  initialized_ = status == ZOX_OK;
  return status;
}

}  // namespace zod::utils

uint32_t zod_thread_group_get_num_threads(const zod_thread_group_t* group) {
  return group != nullptr ? group->get()->num_threads : 0;
}

int32_t zod_thread_group_execute(zod_thread_group_t* group, const zox_thread_job_t* jobs, uint32_t num_jobs,
                                 uint32_t block) {
  if (group == nullptr) return ZOX_NULL_ARG;
  if (block != ZOX_THREAD_GROUP_NO_WAIT && block != ZOX_THREAD_GROUP_WAIT) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Unrecognized block parameter %d\n", block);
  }
  if (const int result = zox_thread_group_execute(group->get(), jobs, num_jobs, block)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Failed to execute on thread group, ret: %d\n", result);
  }
  return ZOX_OK;
}

void zod_thread_group_wait(zod_thread_group_t* group) {
  if (group != nullptr) zox_thread_group_wait(group->get());
}
