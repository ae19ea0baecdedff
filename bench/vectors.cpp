// Refinement, projection and whole outputs at 1920 x 1080: objects on a panning ground, a tenth of the vectors wild.
// A kernel's line covers both directions.
#include <string>

#include "algo/mv_interp/output.h"
#include "algo/mv_interp/rig.h"
#include "algo/refine/refine_twins.h"
#include "timing.h"

namespace {

using namespace test;
using namespace zod::algo;
using namespace zod::algo::mv_interp::impl;
using refine_twins::Pair;

// One vector stands for a block of 8 x 8 pixels, so the fields have 135 rows and 240 columns.
constexpr int kWidth = 1920, kHeight = 1080, kRows = kHeight / 8, kCols = kWidth / 8;
constexpr int kWildPercent = 10;

// The kernels work in place, so each run gets a fresh copy of `start`, outside the stopwatch.
template <class State, class Work>
double BestMsFrom(const State& start, Work work, int runs) {
  double best = 1e9;
  // The copy back from `start` is in the loop's last clause, after the time has been taken. There
  // is no warming run here; a slow first run drops out because the shortest time wins.
  for (State state = start; runs-- > 0; state = start) {
    const double begin = bench::NowMs();
    work(state);
    best = std::min(best, bench::NowMs() - begin);
  }
  return best;
}

// A twin need not have a `named` form, and then its `vector` form is timed. The plain form gets
// just two runs.
template <class State, class Twin>
void ReportTwin(const Twin& twin, const State& start) {
  bench::Report(twin.name, BestMsFrom(start, twin.named ? twin.named : twin.vector, 30),
                {{"plain form", BestMsFrom(start, twin.obvious, 2)}});
}

// The job of one worker: it finds the rows of its band from the quota and the count, and refines
// these rows in both directions. `s` is shared by all bands, `arg` is the band.
int RefineBand_cmd(Pair* s, void* arg) {
  const BandArg& band = *static_cast<BandArg*>(arg);
  const mc::RowRange rows = Refine8Band(s->rows, band.quota, band.count);
  const FramePair frames = {*s->half.prev.frame(), *s->half.next.frame(), *s->half.prev.dim()};
  for (uint32_t dir : {kBackward, kForward}) {
    Refine8Rows({*s->mv[dir].desc(), *s->mv32[dir].desc(), *s->info.desc(), *s->info32.desc(), *s->stats[dir].desc(),
                 *s->zero.desc(), *s->match.desc()},
                frames, s->cfg, Refine8Form::kVector, dir, rows);
  }
  return ZOX_OK;
}

void ReportRefine8OnWorkers(const Pair& start) {
  AlgoResources resources;
  const auto on = [&](Form form) {
    // The workers are set up within the timed work and for both forms, so the cost of starting
    // them is part of both results.
    const auto refine = [&](Pair& s) {
      zod::utils::ZodWorkers<Pair> workers;
      workers.Init(&s, resources.workers, 6);
      Flow<Pair>{s, form, &workers}.bands(RefineBand_cmd, 6);
    };
    return BestMsFrom(start, refine, 30);
  };
  // Runs the same band function without the workers' help, as the yardstick for the second line.
  const double one_thread = on(Form::seq);
  bench::Report("8x8 refinement, vector form", one_thread);
  bench::Report("8x8 refinement, vector form, six workers", on(Form::par), {{"one thread", one_thread}});
}

// Needs the SADs that the 8x8 refinement leaves in `s`. The memcpy is sized by bytes for each
// block: 32 bytes x 135 x 240 are 1,036,800 bytes.
void ReportTranslations(Pair& s) {
  Field<uint8_t> flags(kRows, kCols);
  Field<mvr_blk_result_t> results(kRows, kCols);
  const auto report = [](const char* name, size_t bytes_per_block, auto work) {
    bench::Report(name, bench::BestMs(work), {{"memcpy", bench::MemcpyMs(bytes_per_block * kRows * kCols)}});
  };
  report("engine's cross-check flags", 2, [&] { TranslateMvrXchkInfo(flags.desc(), s.info.desc()); });
  report("engine's large-SAD flags", 32, [&] { TranslateMvrLargeSadResults(results.desc(), s.info.desc()); });
  report("engine's SADs", 32, [&] {
    TranslateMvrSadResults(results.desc(), s.stats[1].desc(), s.stats[0].desc(), s.zero.desc(), s.match.desc());
  });
}

void ReportRefinement() {
  using namespace refine_twins;
  Random random(1);
  Pair pair = RandomPair(kWidth, kHeight, kWildPercent, random);
  ReportRefine8OnWorkers(pair);
  for (const Twin* twin : {&kCrossCheck, &kRefine32, &kRefine8, &kSmallObjects, &kOverlays, &kCrosshair}) {
    ReportTwin(*twin, pair);
    // ReportTwin works on copies and leaves `pair` unchanged, so without this call the SADs would
    // never reach it.
    if (twin == &kRefine8) twin->named(pair);  // the later steps read its SADs
  }
  ReportTranslations(pair);
}

void ReportCoverMapParts(project_twins::Output& s) {
  Field<uint8_t> map(kRows, kCols);
  const auto search = [&] {
    for (int dir : {0, 1}) project_twins::VectorDivergence(s, dir, map);
  };
  const auto plain_search = [&] {
    for (int dir : {0, 1}) plain_project::FindDivergence(s, dir, map);
  };
  const auto consolidate = [&] {
    SEBU_CoverUncoverMap_border_nodiv_vtcm(&map(0, 0), s.info.desc(), s.t, &s.cfg.occlusion, 0, 1);
  };
  // The searches go first, because they fill the map that the consolidation then reads.
  bench::Report("  divergence search", bench::BestMs(search), {{"plain form", bench::BestMs(plain_search, 2)}});
  bench::Report("  consolidation", bench::BestMs(consolidate),
                {{"plain form", bench::BestMs([&] { plain_project::Consolidate(s, map); }, 2)}});
}

// Takes the state by value, since the steps change it and the caller still needs the original for
// whole outputs.
void ReportProjection(project_twins::Output state) {
  for (const project_twins::Twin* twin : project_twins::kSteps) {
    ReportTwin(*twin, state);
    // The parts are timed before the step itself runs on `state`, so they start from the same
    // input as the whole step.
    if (twin == &project_twins::kCoverMap) ReportCoverMapParts(state);
    // Carries the state forward: each step is timed on what the steps before it produced, so the
    // order of kSteps matters.
    twin->named(state);
  }
}

// Runs the two stages of an output by hand, because the count of batches is kept in the flow.
// Nothing here fills the context in the rig's scratch memory, so the rig must have processed an
// output before. Returns -1 if the workers or the heap cannot be set up.
int BatchesPerOutput(test::mv_interp::Rig& rig) {
  auto& ctx = *reinterpret_cast<MvInterpCtx*>(rig.scratch.data());
  zod::utils::ZodWorkers<MvInterpCtx> workers;
  utils::HeapTabMgr scope(&ctx.heap, ctx.vtcm);
  if (workers.Init(&ctx, rig.resources.workers, 6) != ZOX_OK || scope.HeapTabSetup() != ZOX_OK) return -1;
  Flow<MvInterpCtx> flow{ctx, Form::par, &workers, &scope};
  MVProjection(flow, 128);
  MVInterpolationProcessing(flow, 128);
  return flow.batches;
}

void ReportOutputs(const project_twins::Output& pair) {
  using namespace test::mv_interp;
  for (const auto& form : {kReference, kSequential, kSixWorkers}) {
    // Each form gets a rig of its own, but the same vectors, so the times can be compared.
    Rig rig(form, kWidth, kHeight);
    rig.SetPair(pair);
    const double ms = bench::MedianMs([&] { rig.Process(0, 128); }, 200);
    // An output that takes 5 ms shows as 0.300 x real time, since 60 Hz leaves 16.7 ms, and as 200
    // outputs per second.
    bench::Report((std::string("one output, ") + form.name).c_str(), ms, {{"real time at 60 Hz", 1000 / 60.0}});
    std::printf("  %.0f outputs per second\n", 1000 / ms);
    if (!form.use_ref && form.threads > 1) std::printf("  %d batches per output\n", BatchesPerOutput(rig));
  }
}

}  // namespace

int main() {
  ReportRefinement();
  Random random(2);
  const project_twins::Output pair = project_twins::RandomOutput(kRows, kCols, kWildPercent, 128, random);
  ReportProjection(pair);
  ReportOutputs(pair);
}
