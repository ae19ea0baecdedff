// Shares the rows of an operation among the caller's threads:
//
//   if (!CheckGroupReady("pack_sebu_mt", threads)) return ZOX_FAILED;
//   RunBands(threads, kMaxBands, height, bytes_written, [&](Band band) { ... });
//
// The group is asked even where the work is too small to share, so that a refusal does not depend on a picture's size.
#pragma once

#include <algorithm>
#include <cstdint>

#include "zox/os/log.h"
#include "zox/plane_kernels.h"

namespace zox::plane {

inline constexpr uint32_t kMaxBands = 16;
// Waking a worker that sleeps takes about as long as writing this much.
inline constexpr uint64_t kLeastBandBytes = 1 << 20;

struct Band {
  uint32_t index;
  uint32_t first_row;
  uint32_t end_row;
};

inline uint32_t ThreadsNamed(const image_plane_thread_info_t* threads) { return threads ? threads->num_threads : 1; }

// Whether the group would take `jobs` jobs now. Wakes nobody.
inline bool GroupTakes(zox_thread_group_t* group, uint32_t jobs) {
  return zox_thread_group_execute(group, nullptr, 0, ZOX_THREAD_GROUP_WAIT) == ZOX_OK && jobs <= group->num_threads;
}

// No threads pass too.
inline bool CheckGroupReady(const char* reporter, const image_plane_thread_info_t* threads) {
  return threads == nullptr || GroupTakes(threads->thread_group, 1) ||
         ZOX_FAIL_AS(reporter, false, "%s: Failed to execute on thread group\n");
}

// Calls `work` for bands that cover the rows once, and waits for them. `bytes` measures their work, as bytes to copy.
template <class Work>
void RunBands(const image_plane_thread_info_t* threads, uint32_t most_bands, uint32_t rows, uint64_t bytes,
              const Work& work) {
  const uint32_t workers = threads ? std::min(threads->num_threads, threads->thread_group->num_threads) : 0;
  const uint32_t count = std::min<uint64_t>({workers, most_bands, kMaxBands, rows, bytes / kLeastBandBytes});
  if (count > 1) {
    struct Task {
      const Work* work;
      Band band;
      static void Run(void* task) { (*static_cast<Task*>(task)->work)(static_cast<Task*>(task)->band); }
    } tasks[kMaxBands];
    zox_thread_job_t jobs[kMaxBands];
    const uint32_t each = rows / count;
    for (uint32_t i = 0; i < count; ++i) {
      tasks[i] = {&work, {i, i * each, i + 1 < count ? (i + 1) * each : rows}};
      jobs[i] = {Task::Run, &tasks[i]};
    }
    if (zox_thread_group_execute(threads->thread_group, jobs, count, ZOX_THREAD_GROUP_WAIT) == ZOX_OK) return;
  }
  work(Band{0, 0, rows});
}

}  // namespace zox::plane
