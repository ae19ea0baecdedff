// This program's operator new, which counts and can be told to fail.
#pragma once

#include <cstdint>

namespace test {

// After `good` further allocations, on whichever threads, one fails.
void FailAllocationAfter(int64_t good);
// Takes that order back; returns whether it had been carried out.
bool StopFailing();

// Allocations that have not been freed.
int64_t LiveAllocations();

}  // namespace test
