// The utility library: what every frame pays for copies and for handing out work.
#include "support/thread_group.h"
#include "timing.h"
#include "zox/mem.h"
#include "zox/thread_group.h"

namespace {

constexpr uint32_t kWidth = 1920;
constexpr uint32_t kHeight = 1080;

// Wanted: at most 1.2 x memcpy.
void ReportRectangleCopies() {
  constexpr uint32_t kRows = kHeight * 3 / 2;  // of an NV12 frame
  constexpr uint32_t kPaddedStride = 2048;
  const test::Buffer tight(kWidth * kRows), padded(kPaddedStride * kRows);
  const bench::Yardstick frame_copy = {"memcpy", bench::MemcpyMs(tight.size())};
  const auto pad = [&] { zox_opt_memcpy_rect(padded.data(), kWidth, kRows, kPaddedStride, tight.data(), kWidth); };
  const auto unpad = [&] { zox_opt_memcpy_rect(tight.data(), kWidth, kRows, kWidth, padded.data(), kPaddedStride); };
  bench::Report("zox_opt_memcpy_rect, stride 1920 to 2048", bench::BestMs(pad), {frame_copy});
  bench::Report("zox_opt_memcpy_rect, stride 2048 to 1920", bench::BestMs(unpad), {frame_copy});
}

// Wanted on an idle machine: at most 5 microseconds a round, which is 5 ms for the line.
void ReportThreadGroup() {
  constexpr uint32_t kThreads = 6;
  constexpr int kRounds = 1000;
  test::ThreadGroup group(kThreads);
  const std::vector<zox_thread_job_t> jobs(kThreads, {[](void*) {}, nullptr});
  const auto rounds = [&] {
    for (int i = 0; i < kRounds; ++i) {
      zox_thread_group_execute(group.get(), jobs.data(), kThreads, ZOX_THREAD_GROUP_WAIT);
    }
  };
  bench::Report("thread group, 1000 rounds of six empty jobs", bench::BestMs(rounds, 10));
}

}  // namespace

int main() {
  ReportRectangleCopies();
  ReportThreadGroup();
}
