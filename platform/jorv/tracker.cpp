/*
 * Works out, for each output, how every block is to be drawn, and carries the motion found in one
 * interval over to the next. BeginInterval comes first for a pair of frames, then Plan for each
 * output in it. Plan reads the request, chooses vectors and weighs the evidence for them, and, if
 * they earn any trust, improves and judges them and lays the paths. The steps run one after
 * another, each spread over bands of rows, because later ones use whole fields of earlier ones.
 */
#include "jorv/tracker.h"

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <utility>

#include "engine_pool/engine_pool.h"

namespace jorv {
namespace {

constexpr int kBandRows = 2;

}  // namespace

// The match fields trade places by swapping, so they must all have the same size. The fields with
// a margin can be read past the edge of the grid.
void Tracker::Resize(int block_rows, int block_cols) {
  for (auto* field : {&now_.field, &before_.field, &spare_}) field->Resize(block_rows, block_cols);
  for (auto* field : {&forward_, &backward_, &changes_}) field->Resize(block_rows, block_cols, mc::kFieldMargin);
  carried_.Resize(block_rows, block_cols, mc::kFieldMargin);
  rest_.Resize(block_rows, block_cols);
  plan_.Resize(block_rows, block_cols);
}

template <class Pass>
void Tracker::RunPass(const Pass& pass) const {
  engine_pool::RunBands(plan_.view().rows, kBandRows, pass);
}

void Tracker::BeginInterval(const mc::SubPixelView<uint8_t>& previous, const mc::SubPixelView<uint8_t>& next,
                            const mc::Tones& previous_tones, const mc::Tones& next_tones, bool continues) {
  moment_ = {previous, next, 0};
  fade_ = std::abs(next_tones.mean - previous_tones.mean);
  believable_ = mc::BelievableFor(previous_tones, next_tones);
  // The last output's motion becomes the earlier one without a copy. It stays known only if it was
  // trusted and the frames follow on; an interval without outputs leaves nothing known.
  std::swap(before_, now_);
  before_.known &= continues;
  now_.known = false;
  RunPass([&](mc::RowRange rows) { mc::MeasureRest(moment_, rest_.view(), rows); });
}

mc::Plane<const mc::BlockPlan> Tracker::Plan(const OutputRequest& request) {
  // Set before `tracking` is built from the moment, and kept in `now_` for the next interval's
  // elapsed time.
  const int phase = moment_.phase = now_.phase = request.phase();
  const mc::Tracking tracking = {moment_, rest_.view(), {forward_.view(), backward_.view()}};
  const mc::Plane<mc::BlockPlan> plan = plan_.view();
  ReadRequest(request);
  const int trust = ChooseAndWeigh(tracking);
  now_.known = trust > 0;
  // Without trust the plan stays as ReadRequest left it.
  if (!now_.known) return plan;

  Improve(tracking, request.has_large_blocks());
  // Taken after Improve, whose swaps change the storage behind `now_.field`.
  const mc::MatchField motion = now_.field.view();
  const mc::Plane<mc::Vec> changes = before_.known ? changes_.view() : mc::Plane<mc::Vec>{};
  RunPass([&](mc::RowRange rows) {
    mc::RestoreObjects(tracking, carried_.view(), motion, rows);
    mc::JudgeVectors(tracking, fade_, trust, motion, plan, rows);
    if (before_.known) {
      // The rest of the earlier interval plus the part of this one: from a half there to a quarter
      // here is three quarters of an interval.
      const int elapsed = mc::kFullPhase - before_.phase + phase;
      mc::MeasureChanges(motion.vectors, before_.field.view().vectors, elapsed, changes, rows);
    }
  });
  // A separate round, since PlanPaths is given whole fields and the bands above are still changing
  // them.
  RunPass([&](mc::RowRange rows) { mc::PlanPaths(phase, motion.vectors, changes, plan, rows); });
  return plan;
}

// Leaves the plan of a cut: no confidence anywhere, so a plain blend.
void Tracker::ReadRequest(const OutputRequest& request) {
  const mc::Plane<mc::BlockPlan> plan = plan_.view();
  RunPass([&](mc::RowRange rows) {
    // Must come before the weights, which set a single member of each block.
    std::fill(plan.Row(rows.begin), plan.Row(rows.end), mc::BlockPlan{});
    request.ReadBlendWeights(plan, rows);
    request.ReadProposals(forward_.view(), backward_.view(), rows);
  });
}

// Returns the trust in the chosen vectors.
int Tracker::ChooseAndWeigh(const mc::Tracking& tracking) {
  // Atomic because the bands add to them at the same time; they are read once all tasks are done.
  std::atomic<int> changing = 0, baffled = 0;
  // One more task beside the bands, and the first to start, since it cannot be split.
  const int rows = plan_.view().rows;
  // Task 0 carries the proposals, and task n handles band n - 1.
  engine_pool::Run(1 + engine_pool::CountBands(rows, kBandRows), [&](int task) {
    if (task == 0) return mc::CarryProposals(tracking, carried_.view());
    const mc::RowRange band = engine_pool::Band(task - 1, rows, kBandRows);
    mc::ChooseVectors(tracking, now_.field.view(), band);
    const mc::Evidence evidence = mc::WeighEvidence(tracking, believable_, now_.field.view(), band);
    changing += evidence.changing;
    baffled += evidence.baffled;
  });
  return mc::TrustOf({changing, baffled}, rows * plan_.view().cols);
}

// Each pass reads one field and writes the other before they are swapped, so the result does not
// depend on the order of the bands.
void Tracker::Improve(const mc::Tracking& tracking, bool large_blocks) {
  const auto improve = [&](const auto& pass) {
    RunPass([&](mc::RowRange band) { pass(now_.field.view(), spare_.view(), band); });
    std::swap(now_.field, spare_);
  };
  // The proposals are exact to a pixel, those of large blocks to two.
  for (int step = large_blocks ? 4 : 2; step >= 2; step /= 2) {
    // Large blocks are polished with step 4 and then 2, the others with step 2 alone.
    improve([&](auto in, auto out, auto band) { mc::PolishVectors(tracking, step, in, out, band); });
  }
  improve([&](auto in, auto out, auto band) { mc::LookFarther(tracking, in, out, band); });
}

}  // namespace jorv
