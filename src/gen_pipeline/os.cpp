/*
 * Ends the program on a failed assertion, and turns thread options into thread attributes. The
 * caller supplies the attributes with a default stack size, which applies when the options name
 * none.
 */
#include "gen_pipeline/os.h"

#include <cstdio>
#include <cstdlib>

namespace gen_pipeline::os {
namespace {

int ApplyThreadPriority(const ThreadOpts& opts, ThreadAttr& attr) {
  if (opts.priority_mode == ThreadOpts::kOsDefault) attr.attr.priority = 0;
  if (opts.priority_mode == ThreadOpts::kExplicit) attr.attr.priority = opts.priority;
  // Reads the priority of the calling thread, so this must run on the thread whose priority is to
  // be passed on.
  if (opts.priority_mode == ThreadOpts::kInherit) {
    const int priority = mosk_thread_get_priority(mosk_thread_get_id());
    if (priority == -1) {
      return ZOX_FAIL(ZOX_FAILED, "%s: Failed to set thread priority in attributes, ret: %d\n", ZOX_FAILED);
    }
    attr.attr.priority = priority;
  }
  return ZOX_OK;
}

int ApplyThreadStackSize(const ThreadOpts& opts, ThreadAttr& attr) {
  const uint32_t size = opts.stack_size != 0 ? opts.stack_size : attr.default_stack_size;
  // Sizes are not rounded up: one that is no multiple of the alignment fails, the default
  // included.
  if (size % ZOX_THREAD_STACK_ALIGN != 0) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Failed to set thread stack size in attributes, ret: %d\n", ZOX_FAILED);
  }
  attr.attr.stack_size = size;
  return ZOX_OK;
}

}  // namespace

void AssertionFailed(const char* source, int line, const char* condition) {
  std::fprintf(stderr, "%s:%d %s\n", source, line, condition);
  std::abort();
}

// The priority is already written when the stack size fails, so `attr` may be half changed after
// an error.
int ApplyThreadOpts(const ThreadOpts& opts, ThreadAttr& attr) {
  if (const int status = ApplyThreadPriority(opts, attr)) return status;
  return ApplyThreadStackSize(opts, attr);
}

}  // namespace gen_pipeline::os
