// The kernels of frame analysis at 1920 x 1080, each beside the copies of a luma plane that it may cost.
#include "algo/fallback/cases.h"
#include "algo/mv_post_proc/global_fields.h"
#include "timing.h"

namespace {

using namespace test;
using namespace test::fallback;

template <class Work>
void Time(const char* name, double copies_allowed, Work work) {
  // The copy is timed anew for each kernel, and the allowance follows from it: with 3 copies
  // allowed and 0.1 ms for a copy, the line shows 0.3 ms as allowed.
  const double copy_ms = bench::MemcpyMs(1920 * 1080);
  bench::Report(name, bench::BestMs(work, 200), {{"luma copy", copy_ms}, {"allowed", copies_allowed * copy_ms}});
}

}  // namespace

int main() {
  const McConfig config = DefaultConfig();
  Random random(1);
  const VectorPair mv = ObjectsWithOutliers(kRows, kCols, Mv(5, -3), 5, random);

  // Marks around a tenth of the rows.
  Update update(16, 40);
  // The order counts: the run without large motion comes last, and the marks it leaves in
  // update.info are the input of the kernels below.
  for (const int large_motion : {1, 0}) {
    update.large_motion = large_motion;
    const Words before = update.info;
    Time(large_motion ? "local update, large motion" : "local update", 3, [&] {
      // Run changes the marks in place, so each run starts from the saved ones. Putting them back
      // is part of the measured time.
      update.info = before;
      update.Run();
    });
  }
  // The factor map written here is read again by the small-object fallback, so these two must stay
  // in this order.
  Words info = update.info, map(kRows, kCols);
  Time("factor map", 0.7, [&] { FallbackFactorComputation(info.desc(), map.desc(), &kAllBlocks, &config, 0); });

  const Words blend(kRows, kCols, uint16_t{0x2020});
  // The bits are added to the marks already there: odd columns get the backward one, even columns
  // the forward one.
  for (const auto& [r, c] : Rectangle(40, 49, 80, 89)) info(r, c) |= c % 2 ? kInfoBwdSmallObject : kInfoFwdSmallObject;
  Time("small-object fallback", 1,
       [&] { ComputeSmallObjFB(&kAllBlocks, blend.desc(), info.desc(), &config, 128, nullptr, nullptr, map.desc()); });

  GlobalFields global;
  for (Stats* stats : {&global.prev, &global.next}) {
    stats->Fill([&](int, int) {
      return sad_comps_t{0, uint16_t(random.Between(100, 104)), uint16_t(random.Between(0, 150)), 200};
    });
  }
  global.forward.Fill([&](int r, int c) { return mv.fwd(r, c); });
  Time("local marks", 1,
       [&] { LocalFallback(info.desc(), global.prev.desc(), global.next.desc(), nullptr, &config, &global.c.gfb); });
  Time("global fallback", 2.5, [&] { GlobalFallback(&global.c); });
  // From here the same fields are used with the half-resolution vectors switched on. Any kernel
  // that should run without them has to be timed above this line.
  global.c.gfb_en_x2 = 2;
  global.c.has_mv_x2 = true;
  Time("global fallback with half-resolution vectors", 2.5, [&] { GlobalFallback(&global.c); });

  uint32_t n[3];
  Time("smart statistics", 1.4, [&] {
    smart_fallback_compute_mv_stats(mv.bwd.desc(), mv.fwd.desc(), &config.smart, kSmartFallbackAllRows, n, n + 1,
                                    n + 2);
  });
  Time("scroll analysis", 1, [&] { FallbackScrollMotion(mv.bwd.desc(), mv.fwd.desc()); });

  const BorderedFrame frame(1920, 1080, {0, 1079, 0, 1919});
  Time("black border, no bars", 1.5, [&] { frame.Detect(config, global.prev); });
}
