// Shows that something allocates nothing: take AllocationCount() before and after it.
#pragma once

#include <cstdint>

namespace test {

// Heap allocations of all threads so far. Under the sanitizers these are all allocations, otherwise those by `new`.
uint64_t AllocationCount();

}  // namespace test
