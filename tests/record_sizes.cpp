// The sizes and offsets that records have on a 32-bit host. This file is compiled with -mx32 and never run.
#include <cstddef>

static_assert(sizeof(void*) == 4);

// Buffers and threads

// Images and compressed frames

// User DMA

// Algorithm records

// Algorithm modules

// Engines

// Driver

// Host records
