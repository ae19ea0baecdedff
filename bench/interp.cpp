// Software interpolation of one 1920x1080 frame through the module, by kind of motion and number of threads.
#include <string>

#include "algo/interp/plain_interpolation.h"
#include "algo/kernels/mv_kernels.h"
#include "timing.h"

namespace {

constexpr int kWidth = 1920, kHeight = 1080;

// Randomise takes the limit of the vectors and the size of the regions that share one.
struct Motion {
  const char* name;
  int limit, region_rows, region_cols;
};

// A region as large as the biggest field makes the whole picture move as one, while 1 x 1 lets
// neighbouring blocks differ.
constexpr Motion kMotions[] = {{"no motion", 0, 1, 1},
                               {"one pan", 24, MAX_MV_ROWS, MAX_MV_COLS},
                               {"regions of 12x9 blocks", 24, 9, 12},
                               {"each block its own vector", 24, 1, 1}};

}  // namespace

int main() {
  // Half as much again for chroma: 3,110,400 bytes in all.
  const double memcpy_ms = bench::MemcpyMs(kWidth * kHeight * 3 / 2);
  for (const Motion& motion : kMotions) {
    test::InterpCase given(kWidth, kHeight);
    given.Randomise(1, motion.limit, motion.region_rows, motion.region_cols);
    given.t = 100;
    // Both fields are clipped before anything is timed, so the plain form and the module start
    // from the same vectors.
    for (auto* field : {&given.backward, &given.forward}) ClipMVs(field->desc(), kWidth, kHeight, &given.box);
    const double plain_ms = bench::BestMs([&] { test::PlainInterpolation(given, true).Draw(given.out); }, 1);

    for (const test::InterpRoute& route : test::kInterpRoutes) {
      if (route.reference) continue;
      test::InterpModule module;
      // One checked call comes before the timed ones, whose status is not looked at.
      if (module.Config(given.Usecase(route.num_threads)) != ZOX_OK || module.Process(given) != ZOX_OK) return 1;
      bench::Report((std::string("interpolation, ") + motion.name + ", " + route.name).c_str(),
                    bench::BestMs([&] { module.Process(given); }), {{"memcpy", memcpy_ms}, {"plain form", plain_ms}});
    }
  }
}
