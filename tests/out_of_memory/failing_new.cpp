#include "failing_new.h"

#include <algorithm>
#include <atomic>
#include <cstddef>
#include <cstdlib>
#include <new>

namespace {

constexpr auto kRelaxed = std::memory_order_relaxed;  // any other order would hide races from the thread sanitizer

std::atomic<int64_t> good_left{-1};  // negative: nothing fails
std::atomic<int64_t> live{0};

void* TryAllocate(size_t size, std::align_val_t alignment = {}) {
  void* bytes = nullptr;
  const size_t align = std::max(static_cast<size_t>(alignment), alignof(std::max_align_t));
  if (good_left.fetch_sub(1, kRelaxed) == 0 || posix_memalign(&bytes, align, size) != 0) return nullptr;
  live.fetch_add(1, kRelaxed);
  return bytes;
}

void* Allocate(size_t size, std::align_val_t alignment = {}) {
  if (void* bytes = TryAllocate(size, alignment)) return bytes;
  throw std::bad_alloc();
}

void Free(void* bytes) {
  if (bytes != nullptr) live.fetch_sub(1, kRelaxed);
  std::free(bytes);
}

}  // namespace

void test::FailAllocationAfter(int64_t good) { good_left.store(good, kRelaxed); }
bool test::StopFailing() { return good_left.exchange(-1, kRelaxed) < 0; }
int64_t test::LiveAllocations() { return live.load(kRelaxed); }

// Every form, since the sanitizers' own do not call one another.
#define REPLACE_ALLOCATOR(New, Delete)                                                          \
  void* operator New(size_t size) { return Allocate(size); }                                    \
  void* operator New(size_t size, std::align_val_t align) { return Allocate(size, align); }     \
  void* operator New(size_t size, const std::nothrow_t&) noexcept { return TryAllocate(size); } \
  void* operator New(size_t size, std::align_val_t align, const std::nothrow_t&) noexcept {     \
    return TryAllocate(size, align);                                                            \
  }                                                                                             \
  void operator Delete(void* bytes) noexcept { Free(bytes); }                                   \
  void operator Delete(void* bytes, size_t) noexcept { Free(bytes); }                           \
  void operator Delete(void* bytes, std::align_val_t) noexcept { Free(bytes); }                 \
  void operator Delete(void* bytes, size_t, std::align_val_t) noexcept { Free(bytes); }         \
  void operator Delete(void* bytes, const std::nothrow_t&) noexcept { Free(bytes); }

REPLACE_ALLOCATOR(new, delete)
REPLACE_ALLOCATOR(new[], delete[])
