// The threads that all software engines of the process share, one for each of up to 16 cores.
//
//   engine_pool::RunBands(plane.rows, 8, [&](mc::RowRange rows) { Filter(plane, rows); });
//
// Several engines may call at once. Results must not depend on which thread runs a task, or in which order: a pass
// reads only what earlier passes wrote.
#pragma once

#include <algorithm>

#include "mc/plane.h"

namespace engine_pool {

// Runs task(context, 0) to task(context, count - 1), on the calling thread too, and returns when all are done.
void Run(int count, void (*task)(const void* context, int index), const void* context);

template <class Task>
void Run(int count, const Task& task) {
  const auto call = [](const void* context, int index) { (*static_cast<const Task*>(context))(index); };
  Run(count, call, &task);
}

inline int CountBands(int rows, int band_rows) { return (rows + band_rows - 1) / band_rows; }
inline mc::RowRange Band(int index, int rows, int band_rows) {
  return {index * band_rows, std::min((index + 1) * band_rows, rows)};
}

// Cuts each of `planes` planes of `rows` rows into bands, and runs task(plane, band) for all of them.
template <class Task>
void RunBands(int planes, int rows, int band_rows, const Task& task) {
  Run(planes * CountBands(rows, band_rows),
      [&](int index) { task(index % planes, Band(index / planes, rows, band_rows)); });
}

template <class Task>
void RunBands(int rows, int band_rows, const Task& task) {
  RunBands(1, rows, band_rows, [&](int, mc::RowRange band) { task(band); });
}

// For tests and benchmarks: at most this many threads work on later runs, the caller included.
void LimitThreads(int threads);

}  // namespace engine_pool
