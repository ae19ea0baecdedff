/*
 * Works out at which phases of an input interval outputs are due, and cuts that list into the
 * batches that single calls deliver. The set comes either from a fixed interpolation rate, with
 * evenly spaced phases, or from nominal frame rates, where an output clock runs through the
 * interval and its remainder is carried into the next. Intervals must therefore be fed in order
 * and once each, after Init. A batch cursor holds its own copy of the set manager, so a later
 * NextSet does not move it.
 */
#include "driver/outputs/output_set.h"

#include <algorithm>
#include <cassert>
#include <cmath>

#include "zox/os/log.h"
#include "zox/types.h"

namespace zod::driver::impl {
namespace {

constexpr double kMinFps = 0.1;
constexpr double kMaxFps = 1000.0;
// Seconds. An output this close to the next input belongs to the next interval.
constexpr double kIntervalEndMargin = 0.00001;

constexpr InterpPoint kPreviousInput{0.0, 0.0};
constexpr InterpPoint kNextInput{1.0, 1.0};

// The lower bounds below are written so that a NaN fails them.
int CheckFps(double fps, double max_fps) {
  if (!(fps >= kMinFps)) return ZOX_FAIL(ZOX_FAILED, "%s: Frame rate %lf is too low\n", fps);
  if (fps > max_fps) return ZOX_FAIL(ZOX_FAILED, "%s: Frame rate %lf is too high\n", fps);
  return ZOX_OK;
}

int CheckSnapThreshRatio(double ratio, double max_ratio) {
  if (!(ratio >= 0.0)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Snap threshold ratio %lf is too low\n", ratio);
  }
  if (ratio > max_ratio) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Snap threshold ratio %lf is too high\n", ratio);
  }
  return ZOX_OK;
}

// The use case's highest input rate, or `otherwise` when it names none.
double MaxInputFps(const OutputSetMgrParams& params, double otherwise) {
  if (params.max_nom_in_frame_rate == 0.0) return otherwise;
  return std::min(kMaxFps, params.max_nom_in_frame_rate);
}

}  // namespace

OutputSetMgrParams GetOutputSetMgrParams(const zod_driver_usecase_params_t& usecase) {
  return {static_cast<int32_t>(usecase.max_interp_rate), usecase.multi_out_batch_en != 0, kNumQuantLevels,
          usecase.advance_out_frame_seq != 0, usecase.max_nom_in_frame_rate};
}

void OutputSetMgr::Set::Add(InterpPoint point) {
  assert(num_points < static_cast<int>(points.size()));
  points[num_points++] = point;
}

// Keeps the true phase, which may lie slightly above 0 but still quantises to 0, so HasLeadingCopy
// recognises the point. When the copy is bypassed no point is added, and the flag remembers that
// there would have been one.
void OutputSetMgr::Set::AddPreviousInput(double phase, const zod_dynamic_ctrls_t& dyn) {
  input_copy_bypassed = dyn.input_copy_bypass != 0;
  if (!input_copy_bypassed) Add({phase, phase});
}

int OutputSetMgr::Init(const OutputSetMgrParams& params) {
  if (params.num_quant_levels <= 0) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Invalid number of quantization levels %d\n", params.num_quant_levels);
  }
  params_ = params;
  // Staying below 1 keeps the snap distance shorter than an output period, so at most one output
  // of an interval can snap to the next input. With 256 levels the limit is 255/256, about 0.996.
  max_snap_thresh_ratio_ = (params.num_quant_levels - 1.0) / params.num_quant_levels;
  Reset();
  return ZOX_OK;
}

void OutputSetMgr::Reset() {
  set_ = {};
  last_dyn_ctrls_ = {};
  next_out_time_ = 0.0;
  // When sets end with the next input, the clock's very first output, a copy of the previous
  // input, is left out.
  skip_first_out_ = params_.advance_out_frame_seq;
}

int OutputSetMgr::NextSet(const zod_dynamic_ctrls_t& dyn, bool eos) {
  const bool nominal = dyn.use_nom_frame_rate != 0;
  if (nominal != last_nom_frame_rate_en_) Reset();

  const int status = nominal ? SetInterpStateFromNomFrameRate(dyn, eos) : SetInterpStateFromInterpRate(dyn, eos);
  if (status != ZOX_OK) return status;

  // Stored only on success, because HasLeadingCopy reads the bypass control from here and it must
  // belong to the current set.
  last_dyn_ctrls_ = dyn;
  last_nom_frame_rate_en_ = nominal;
  return ZOX_OK;
}

int OutputSetMgr::SetInterpStateFromInterpRate(const zod_dynamic_ctrls_t& dyn, bool eos) {
  const uint32_t rate = dyn.interp_rate;
  if (rate > static_cast<uint32_t>(params_.max_interp_rate)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Interpolation rate %u exceeds the maximum specified in the usecase %d\n", rate,
                    params_.max_interp_rate);
  }
  // The use case's maximum may itself exceed 32, so this second limit is what keeps the points
  // within the array.
  if (rate > kMaxInterpPoints) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Interpolation rate %u exceeds the maximum allowed internal rate %d\n", rate,
                    kMaxInterpPoints);
  }

  // Cleared only after the checks, so that a rejected rate leaves the current set in place.
  set_ = {};
  if (!params_.advance_out_frame_seq) set_.AddPreviousInput(0.0, dyn);
  if (eos) return ZOX_OK;

  for (uint32_t i = 1; i <= rate; ++i) {
    // Dividing by rate + 1 keeps the phases off both inputs: a rate of 3 gives 0.25, 0.5 and 0.75.
    const double phase = static_cast<double>(i) / (rate + 1);
    set_.Add({phase, phase});
  }
  if (params_.advance_out_frame_seq) set_.Add(kNextInput);
  return ZOX_OK;
}

int OutputSetMgr::CheckNomFrameRateParams(const zod_dynamic_ctrls_t& dyn) const {
  if (CheckFps(dyn.nom_input_frame_rate, MaxInputFps(params_, kMaxFps)) != ZOX_OK) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Invalid input fps\n");
  }
  if (CheckFps(dyn.nom_output_frame_rate, kMaxFps) != ZOX_OK) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Invalid output fps\n");
  }
  if (CheckSnapThreshRatio(dyn.snap_thresh_ratio, max_snap_thresh_ratio_) != ZOX_OK) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Invalid snap threshold ratio\n");
  }
  return ZOX_OK;
}

// Walks the output clock through the interval; what it overshoots is carried into the next one.
int OutputSetMgr::SetInterpStateFromNomFrameRate(const zod_dynamic_ctrls_t& dyn, bool eos) {
  if (CheckNomFrameRateParams(dyn) != ZOX_OK) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Invalid nominal frame rate params\n");
  }
  const double in_period = 1.0 / dyn.nom_input_frame_rate;
  const double out_period = 1.0 / dyn.nom_output_frame_rate;
  // With 60 outputs a second and a ratio of 0.5 this is about 8.3 ms. A ratio of 0 turns snapping
  // off, as the walk stops before the distance to the next input reaches 0.
  const double snap_distance = dyn.snap_thresh_ratio * out_period;
  const int max_interps = std::min(params_.max_interp_rate, kMaxInterpPoints);

  // Built aside, so that failing halfway for too many interpolations leaves the current set and
  // the clock as they were.
  Set set;
  int num_interps = 0;
  bool previous_input_seen = false;
  bool skip = skip_first_out_;
  double time = next_out_time_;
  // Going from 24 to 60 frames/s, the first interval has phases 0, 0.4 and 0.8 and carries 8.3 ms
  // over. The second has 0.2 and 0.6, and its next output falls on the following input, so it
  // carries 0.
  while (time < in_period - kIntervalEndMargin) {
    const double phase = time / in_period;
    if (skip) {
      // This output produces no point, but its period still has to pass on the clock below.
      skip = false;
    } else if (!previous_input_seen && Quantize(phase) == 0) {
      // At high output rates several outputs can quantise to phase 0; after the first of them the
      // rest no longer count as the previous input.
      previous_input_seen = true;
      set.AddPreviousInput(phase, dyn);
    } else if (eos) {
      // Without a next input nothing can be interpolated, so a stream whose carried output lies
      // past phase 0 ends with an empty set.
      break;
    } else if (in_period - time <= snap_distance) {
      // The picture is made at the next input's phase, while the time point keeps the output's
      // real place for the release metadata.
      set.Add({kNextInput.interp_point, phase});
    } else if (++num_interps > max_interps) {
      return ZOX_FAIL(ZOX_FAILED, "%s: Number of required interpolations %d is too high\n", num_interps);
    } else {
      set.Add({phase, phase});
    }
    time += out_period;
    if (eos) break;
  }
  set_ = set;

  if (eos) {
    next_out_time_ = 0.0;
    skip_first_out_ = params_.advance_out_frame_seq;
    return ZOX_OK;
  }
  // The walk may stop up to the margin short of the interval's end, which would make the
  // difference slightly negative.
  next_out_time_ = std::max(time - in_period, 0.0);
  // A skip that found no output in this interval waits for the next one that has some.
  skip_first_out_ = skip;
  if (!skip && params_.advance_out_frame_seq && NextOutputIsNextInput(dyn)) {
    set_.Add(kNextInput);
    skip_first_out_ = true;
  }
  return ZOX_OK;
}

// The carried time would quantise to phase 0, even in the shortest interval that may follow.
bool OutputSetMgr::NextOutputIsNextInput(const zod_dynamic_ctrls_t& dyn) const {
  const double fps = MaxInputFps(params_, dyn.nom_input_frame_rate);
  // At 30 frames/s and 256 levels the limit is about 0.13 ms. Using the highest permitted input
  // rate, where one is given, makes the answer hold for whichever rate the next interval has.
  return next_out_time_ < 1.0 / (fps * params_.num_quant_levels);
}

OutputBatchMgr OutputSetMgr::GetOutputBatchMgr() const { return OutputBatchMgr(*this, {}); }

bool OutputSetMgr::HasLeadingCopy() const {
  // The bypass test is needed besides the phase: with the copy left out, the first point can be an
  // interpolated output that also quantises to 0.
  return last_dyn_ctrls_.input_copy_bypass == 0 && num_points() > 0 && GetQuantInterpPoint(0) == 0;
}

InterpPoint OutputSetMgr::PointAt(int i) const {
  if (i < 0) return kPreviousInput;
  return i < set_.num_points ? set_.points[i] : kNextInput;
}

int OutputSetMgr::Quantize(double phase) const {
  // Converting a NaN to int is undefined, so it gets a value that matches no level. Other phases
  // round down: 0.4 of 256 levels is 102.
  if (std::isnan(phase)) return -1;
  return static_cast<int>(std::floor(phase * params_.num_quant_levels));
}

OutputBatchMgr::OutputBatchMgr(const OutputSetMgr& set_mgr, OutputBatchMgrParams params)
    : set_mgr_(set_mgr), params_(params) {
  UpdateBatchToOutIdx(0);
}

void OutputBatchMgr::UpdateBatchToOutIdx(int start) {
  start_idx_ = start;
  // The start index has to be set first, as both calls read it. The last batch takes what remains,
  // and past the end the size is 0 rather than negative.
  num_out_ = Exhausted() ? 0 : std::min(FullBatchSize(), set_mgr_.num_points() - start);
}

int OutputBatchMgr::FullBatchSize() const {
  if (params_.fixed_size) return params_.size;
  if (set_mgr_.params().multi_out_batch_en) return kMaxOutputs;
  return IsLeadingCopy(0) ? 2 : 1;  // one interpolation a call; the copy rides along
}

int OutputBatchMgr::InterpIdx(int i) const { return std::max(start_idx_ + i - (set_mgr_.HasLeadingCopy() ? 1 : 0), 0); }

int OutputBatchMgr::BatchInterpIdx(int i) const { return std::max(i - (IsLeadingCopy(0) ? 1 : 0), 0); }

int GetNumOutNext(const OutputSetMgr& set, const OutputBatchMgr* batch, const zod_dynamic_ctrls_t& dyn, bool eos,
                  int& num_out) {
  if (batch != nullptr && !batch->Exhausted()) {
    num_out = batch->num_out();
    return ZOX_OK;
  }
  OutputSetMgr next = set;
  if (const int status = next.NextSet(dyn, eos)) {
    return ZOX_FAIL(status, "%s: Failed to update output set manager to the next set\n");
  }
  num_out = next.GetOutputBatchMgr().num_out();
  return ZOX_OK;
}

int GetNumOutSteadyState(const OutputSetMgr& set, const zod_dynamic_ctrls_t& dyn, int& num_out) {
  OutputSetMgr fresh = set;
  // Drops the carried clock time, so the answer does not depend on how far the running stream has
  // got.
  fresh.Reset();
  return GetNumOutNext(fresh, nullptr, dyn, false, num_out);
}

}  // namespace zod::driver::impl
