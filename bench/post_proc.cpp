// The residual post-processing of super resolution to 3840 x 2160 on one core, against a copy of the output plane.
#include "super_res/post_proc_twins.h"
#include "timing.h"

int main() {
  using namespace plane_twins;
  constexpr int kWidth = 3840, kHeight = 2160;
  const std::pair<const char*, PostProcMode> modes[] = {{"post-processing, factor 2", {2}},
                                                        {"post-processing, factor 3", {3}},
                                                        {"post-processing, factor 2, smoothed", {2, 1, true}},
                                                        {"post-processing, factor 3, smoothed", {3, 1, true}},
                                                        {"post-processing, factor 2, 10 bit", {2, 2}}};
  for (const auto& [name, mode] : modes) {
    // Twin and planes are made anew for each mode, outside the stopwatch.
    const KernelTwin twin = PostProcTwin(name, mode);
    const test::TwinPlanes planes(twin, kWidth, kHeight);
    // The time is the best of 50 runs after an untimed one. The yardstick copies 3840 x 2160 x
    // mode.bytes, which is 8,294,400 bytes at one byte a sample, so the ratio tells how many such
    // copies the kernel costs.
    bench::Report(name, bench::BestMs([&] { twin.fast(planes.Call()); }),
                  {{"memcpy", bench::MemcpyMs(kWidth * kHeight * mode.bytes)}});
  }
}
