#include "zox/thread.h"

#include <malloc.h>

#include <cstdlib>
#include <cstring>

#include "mosk.h"

namespace {

constexpr int kUnsupportedMode = -1;

mosk_thread_attr_t ToOsAttr(const zox_thread_attr_t& attr) {
  mosk_thread_attr_t os_attr;
  if (attr.priority != 0) os_attr.priority = static_cast<uint16_t>(attr.priority);
  if (attr.stack_size != 0) os_attr.stack_size = attr.stack_size;
  if (attr.stack_addr != nullptr) os_attr.stack_addr = attr.stack_addr;
  std::memcpy(os_attr.name, attr.name, strnlen(attr.name, sizeof(os_attr.name) - 1));
  if (attr.thread_mode == ZOX_THREAD_MODE_DEFAULT || attr.thread_mode == ZOX_THREAD_MODE_ALTERNATE) {
    os_attr.thread_mode = static_cast<uint16_t>(attr.thread_mode);
  }
  return os_attr;
}

void FreeStackAndEmpty(zox_threadx_t* thread) {
  std::free(thread->stack);
  *thread = {};
}

}  // namespace

int zox_thread_impl_create(uint32_t* thread, const zox_thread_attr_t* attr, zox_thread_fn_t entry, void* arg) {
  const mosk_thread_attr_t os_attr = ToOsAttr(attr != nullptr ? *attr : zox_thread_attr_t{});
  return mosk_thread_create(thread, &os_attr, entry, arg);
}

int zox_thread_impl_join(uint32_t thread, int32_t* exit_status) {
  mosk_thread_join(thread, exit_status);
  return ZOX_OK;
}

int zox_threadx_impl_create(zox_threadx_t* thread, zox_thread_attr_t* attr, zox_thread_fn_t entry, void* arg) {
  *thread = {};
  zox_thread_attr_t default_attr;
  if (attr == nullptr) attr = &default_attr;
  if (attr->thread_mode != ZOX_THREAD_MODE_DEFAULT) return kUnsupportedMode;

  const uint32_t stack_size = attr->stack_size != 0 ? attr->stack_size : ZOX_THREAD_DEFAULT_STACK_SIZE;
  if (stack_size % ZOX_THREAD_STACK_ALIGN != 0) return ZOX_FAILED;
  thread->stack = memalign(ZOX_THREAD_STACK_ALIGN, stack_size);
  if (thread->stack == nullptr) return ZOX_FAILED;

  attr->stack_addr = thread->stack;
  attr->stack_size = stack_size;
  const int status = zox_thread_impl_create(&thread->thread, attr, entry, arg);
  if (status != ZOX_OK) FreeStackAndEmpty(thread);
  return status;
}

int zox_threadx_impl_join(zox_threadx_t* thread, int32_t* exit_status) {
  const int status = zox_thread_impl_join(thread->thread, exit_status);
  FreeStackAndEmpty(thread);
  return status;
}
