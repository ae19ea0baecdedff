// How a kernel that takes (quota, no_threads) finds its share of the rows.
//
// Quota q of n, counted from 1, is the q-th band; the last one runs to the end. Quota 0, or n = 1, is all rows.
#pragma once

#include <optional>

#include "mc/plane.h"

namespace zod::algo {

enum class BandSize {
  kAny,   // rows / n
  kEven,  // rows / n + 1, rounded down to even: for kernels that work on pairs of rows
};

// The band, which may be empty, inside 0..rows. A quota outside 0..no_threads is logged in the name of `kernel`.
std::optional<mc::RowRange> QuotaBand(const char* kernel, int rows, int quota, int no_threads,
                                      BandSize size = BandSize::kAny);

}  // namespace zod::algo
