// Post-processing of a 1920 x 1080 frame pair: pairs per second in each form, batches per pair, the stages' shares.
// To reach: 250 pairs/s on six workers, 100 in the sequential form, and two thirds of that in the reference form.
#include "algo/mv_post_proc/cmds.h"
#include "algo/mv_post_proc/memory.h"
#include "algo/mv_post_proc/pair.h"
#include "algo/mv_post_proc/rig.h"
#include "timing.h"

namespace {

namespace impl = zod::algo::mv_post_proc::impl;
using namespace test::post_proc;

constexpr int kWidth = 1920;
constexpr int kHeight = 1080;
constexpr mv_t_ kPan = {8, -4};
constexpr int kRuns = 40;
constexpr bench::Yardstick kRealTime = {"a frame at 60 Hz", 1000.0 / 60};

// A flow like the one the module makes, for running the stages one by one on the context that its last call left.
class StageRunner {
 public:
  StageRunner(Rig& rig, const Form& form) : c_(rig.ctx()), vtcm_(&c_.heap, &rig.resources.vtcm), form_(form) {
    Must(workers_.Init(&c_, rig.resources.workers, c_.num_workers));
  }

  int BatchesPerPair() {
    impl::PairFlow flow = NewFlow();
    Must(impl::RunPair(flow));
    return flow.batches;
  }

  // The refinement works in place, so each run gets the incoming vectors again.
  void ReportShares(double pair_ms) {
    Must(vtcm_.HeapTabSetup());
    impl::PairFlow flow = NewFlow();
    const auto load = [&] { impl::LoadVectors_cmd(&c_, nullptr); };
    const auto estimate = [&] {
      load();
      impl::MeZeroBuffers(c_);
      impl::MeStage(flow);
    };
    const double pyramid = bench::BestMs([&] { impl::Pyramid(flow, !form_.parallel()); }, kRuns);
    impl::Pyramid(flow, true);
    const double loaded = bench::BestMs(load, kRuns);
    const double estimated = bench::BestMs(estimate, kRuns);
    const double refined = bench::BestMs(
        [&] {
          estimate();
          impl::RefineStage(flow);
        },
        kRuns);
    bench::Report("    pyramid", pyramid, {{"the pair", pair_ms}});
    bench::Report("    motion estimation", estimated - loaded, {{"the pair", pair_ms}});
    bench::Report("    refinement and fallbacks", refined - estimated, {{"the pair", pair_ms}});
  }

 private:
  impl::PairFlow NewFlow() {
    using Kind = zod::algo::Form;
    return {c_, form_.use_ref ? Kind::ref : form_.parallel() ? Kind::par : Kind::seq, &workers_, &vtcm_};
  }

  impl::Ctx& c_;
  zod::algo::utils::HeapTabMgr vtcm_;
  zod::utils::ZodWorkers<impl::Ctx> workers_;
  const Form form_;
};

void ReportForm(const Form& form, bool engine, const test::Picture& a, const test::Picture& b) {
  Rig rig({.form = form, .width = kWidth, .height = kHeight, .stride = 2048, .me = true, .engine = engine},
          DefaultConfig());
  rig.Show(a, b);
  rig.FillNoisyVectors(kPan, 1);

  // The pan goes there and back, so that each pair's previous frame is the last one's next.
  const double ms = bench::BestMs(
      [&] {
        Must(rig.Process());
        std::swap(rig.in.frame_prev, rig.in.frame_next);
        std::swap(rig.vectors.pair.backward, rig.vectors.pair.forward);
      },
      kRuns);

  StageRunner stages(rig, form);
  char name[64];
  std::snprintf(name, sizeof(name), "%s, %s: %.0f pairs/s, %d batches", form.name, engine ? "engine" : "software",
                1000 / ms, stages.BatchesPerPair());
  bench::Report(name, ms, {kRealTime});
  stages.ReportShares(ms);
}

}  // namespace

int main() {
  zox_log_set_mask(ZOX_LOG_ERROR);
  const test::Scene scene = test::Pan(kPan.x, kPan.y);
  const test::Picture a = test::Draw(scene, 0, kWidth, kHeight), b = test::Draw(scene, 1, kWidth, kHeight);
  for (const bool engine : {false, true}) {
    for (const Form& form : {kReference, kSequential, kSixWorkers}) ReportForm(form, engine, a, b);
  }
}
