// Threads: `zox_thread_*` on a stack that the caller or the OS provides, `zox_threadx_*` on a stack
// that the library allocates and frees again at the join.
#pragma once

#include <cstdint>

#include "zox/types.h"

constexpr uint32_t ZOX_THREAD_MODE_DEFAULT = 1;
constexpr uint32_t ZOX_THREAD_MODE_ALTERNATE = 2;
constexpr uint32_t ZOX_THREAD_DEFAULT_STACK_SIZE = 32768;
constexpr uint32_t ZOX_THREAD_STACK_ALIGN = 8;  // of the address and of the size

// Must not be noexcept: mosk_thread_exit unwinds through it.
using zox_thread_fn_t = void (*)(void* arg);

struct zox_thread_attr_t {
  uint32_t priority = 0;       // 0 = the default of the OS
  char name[16] = {};          // empty = none
  void* stack_addr = nullptr;  // null = none
  uint32_t stack_size = 0;     // 0 = the default
  uint32_t thread_mode = ZOX_THREAD_MODE_DEFAULT;
};

struct zox_threadx_t {
  uint32_t thread;  // the id
  void* stack;      // owned
};

// Starts entry(arg) and returns the status of the OS. `attr` may be null.
ZOX_API int zox_thread_impl_create(uint32_t* thread, const zox_thread_attr_t* attr, zox_thread_fn_t entry, void* arg);
// Waits for the thread's end. `exit_status` may be null. Returns 0 whatever the OS says.
ZOX_API int zox_thread_impl_join(uint32_t thread, int32_t* exit_status);

// Starts entry(arg), and writes the stack's address and size into `attr` (which may be null).
// Returns -1 for any mode but ZOX_THREAD_MODE_DEFAULT, 1 for a stack size that is misaligned or
// cannot be allocated, else the status of the OS. After a failure the record is empty.
ZOX_API int zox_threadx_impl_create(zox_threadx_t* thread, zox_thread_attr_t* attr, zox_thread_fn_t entry, void* arg);
// Waits for the thread's end, frees its stack and empties the record. Returns 0 whatever the OS says.
ZOX_API int zox_threadx_impl_join(zox_threadx_t* thread, int32_t* exit_status);
