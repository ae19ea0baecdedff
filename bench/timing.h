// What all benchmarks share: a stopwatch, and result lines. Machines differ, so a result is a ratio to a yardstick
// measured in the same run: memcpy, the plain form of a kernel, or real time.
#pragma once

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstring>
#include <initializer_list>
#include <utility>
#include <vector>

#include "support/buffers.h"
#include "support/kernel_twin.h"

namespace bench {

inline double NowMs() {
  return std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now().time_since_epoch()).count();
}

// The times of `runs` calls in milliseconds, shortest first, after one call that warms memory and caches up.
template <class Work>
std::vector<double> SortedMs(Work&& work, int runs) {
  work();
  std::vector<double> times(runs);
  for (double& time : times) {
    const double start = NowMs();
    work();
    asm volatile("" ::: "memory");  // the work's stores count, even if nobody reads them
    time = NowMs() - start;
  }
  std::sort(times.begin(), times.end());
  return times;
}

template <class Work>
double BestMs(Work&& work, int runs = 50) {
  return SortedMs(work, runs).front();
}

template <class Work>
double MedianMs(Work&& work, int runs = 50) {
  return SortedMs(work, runs)[runs / 2];
}

// The medians of two kinds of work that take turns, so that a busy machine slows both alike.
template <class First, class Second>
std::pair<double, double> MediansInTurnsMs(First&& first, Second&& second, int turns, int runs_a_turn) {
  std::vector<double> first_ms, second_ms;
  for (int turn = 0; turn < turns; ++turn) {
    first_ms.push_back(MedianMs(first, runs_a_turn));
    second_ms.push_back(MedianMs(second, runs_a_turn));
  }
  std::sort(first_ms.begin(), first_ms.end());
  std::sort(second_ms.begin(), second_ms.end());
  return {first_ms[turns / 2], second_ms[turns / 2]};
}

inline double MemcpyMs(size_t bytes) {
  test::Buffer from(bytes), to(bytes);
  return BestMs([&] { std::memcpy(to.data(), from.data(), bytes); });
}

struct Yardstick {
  const char* name;
  double ms;
};

// Prints a line such as "downscale   0.081 ms   1.9 x memcpy   0.05 x plain form": the time over each yardstick's.
inline void Report(const char* name, double ms, std::initializer_list<Yardstick> yardsticks = {}) {
  std::printf("%-52s %9.3f ms", name, ms);
  for (const Yardstick& yardstick : yardsticks) std::printf("  %8.3f x %s", ms / yardstick.ms, yardstick.name);
  std::printf("\n");
}

// Times a kernel against its plain form and against a memcpy of one input plane.
inline void ReportTwin(const test::KernelTwin& twin, int width = 1920, int height = 1080) {
  test::TwinPlanes planes(twin, width, height);
  const test::TwinCall call = planes.Call();
  Report(twin.name, BestMs([&] { twin.fast(call); }),
         {{"memcpy", MemcpyMs(size_t{1} * width * height * twin.shape.bytes_per_sample)},
          {"plain form", BestMs([&] { twin.plain(call); }, 3)}});
}

}  // namespace bench
