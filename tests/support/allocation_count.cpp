#include "support/allocation_count.h"

#include <atomic>
#include <cstddef>
#include <cstdlib>
#include <new>

namespace {
std::atomic<uint64_t> allocations{0};
}

uint64_t test::AllocationCount() { return allocations.load(std::memory_order_relaxed); }

#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)

// The sanitizers keep their own allocator, and report to a hook.
extern "C" int __sanitizer_install_malloc_and_free_hooks(void (*on_malloc)(const volatile void*, size_t),
                                                         void (*on_free)(const volatile void*));

[[maybe_unused]] static const int hooks = __sanitizer_install_malloc_and_free_hooks(
    [](const volatile void*, size_t) { allocations.fetch_add(1, std::memory_order_relaxed); },
    [](const volatile void*) {});

#else

// The library's other forms of `new` call one of these two, and its `delete` calls free.
void* operator new(size_t size, std::align_val_t alignment) {
  allocations.fetch_add(1, std::memory_order_relaxed);
  void* bytes = nullptr;
  if (posix_memalign(&bytes, static_cast<size_t>(alignment), size) != 0) throw std::bad_alloc();
  return bytes;
}

void* operator new(size_t size) { return operator new (size, std::align_val_t{alignof(std::max_align_t)}); }

#endif
