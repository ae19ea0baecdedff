#include "algo/kernels/band.h"

#include <algorithm>

#include "zox/os/log.h"

namespace zod::algo {

std::optional<mc::RowRange> QuotaBand(const char* kernel, int rows, int quota, int no_threads, BandSize size) {
  if (quota < 0 || quota > no_threads) {
    ZOX_LOG(ZOX_LOG_ERROR, "%s Error: quota %d is larger than no_threads %d!Aborting...\n", kernel, quota, no_threads);
    return std::nullopt;
  }
  rows = std::max(rows, 0);
  if (quota == 0 || no_threads == 1) return mc::RowRange{0, rows};

  const int band_rows = size == BandSize::kEven ? (rows / no_threads + 1) & ~1 : rows / no_threads;
  // Rounding up can carry a band other than the last past the end.
  return mc::RowRange{std::min((quota - 1) * band_rows, rows),
                      quota == no_threads ? rows : std::min(quota * band_rows, rows)};
}

}  // namespace zod::algo
