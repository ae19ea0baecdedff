// Decides which output frames an input interval produces, and walks them in batches.
//
// An interval runs from the previous input (phase 0.0) to the next (1.0). Its outputs are its
// *set*; the outputs that one process call delivers are a *batch*. A pipeline uses the two like
// this:
//
//   set_mgr.NextSet(ctrls, eos);                          // once for each input
//   OutputBatchMgr batch = set_mgr.GetOutputBatchMgr();
//   ... deliver batch.num_out() outputs, then batch.NextBatch(), until batch.Exhausted()
//
// Both are plain values. The requirement queries work on copies, so asking changes nothing.
#pragma once

#include <array>
#include <cstdint>

#include "driver/records.h"

namespace zod::driver::impl {

// Phases are quantised to 0 (the previous input) ... kNumQuantLevels (the next input).
constexpr int kNumQuantLevels = 256;

struct OutputSetMgrParams {
  int32_t max_interp_rate = 0;      // most interpolated outputs in one interval
  bool multi_out_batch_en = false;  // batches of up to kMaxOutputs instead of one output
  int32_t num_quant_levels = kNumQuantLevels;
  // A set ends with the copy of the next input instead of beginning with that of the previous.
  bool advance_out_frame_seq = false;
  double max_nom_in_frame_rate = 0.0;  // frames/s; 0: none given
};

// The parameters with which every pipeline runs `usecase`.
OutputSetMgrParams GetOutputSetMgrParams(const zod_driver_usecase_params_t& usecase);

struct InterpPoint {
  double interp_point = 0.0;  // the phase at which the output is made
  double time_point = 0.0;    // its true place in the interval; differs only for a snapped output
};

class OutputBatchMgr;

class OutputSetMgr {
 public:
  static constexpr int kMaxInterpPoints = 32;

  int Init(const OutputSetMgrParams& params);
  // Back to the start of a stream.
  void Reset();
  // Moves on to the next interval; `eos`: there is no next input. A failure changes nothing,
  // except that a switch between fixed and nominal rates has restarted the output clock.
  int NextSet(const zod_dynamic_ctrls_t& dyn, bool eos);
  // A cursor over a copy of the current set, at its first output.
  OutputBatchMgr GetOutputBatchMgr() const;

  // Before the set these give the previous input's phase, past it the next input's.
  double GetInterpPoint(int i) const { return PointAt(i).interp_point; }
  double GetInterpTimePoint(int i) const { return PointAt(i).time_point; }
  int GetQuantInterpPoint(int i) const { return Quantize(GetInterpPoint(i)); }

  // The set begins with a copy of the previous input.
  bool HasLeadingCopy() const;
  // The outputs of the set without the leading copy.
  int NumInterpOutputs() const { return num_points() - (HasLeadingCopy() ? 1 : 0); }

  const OutputSetMgrParams& params() const { return params_; }
  int num_points() const { return set_.num_points; }
  // The set would have begun with a copy of the previous input, but the controls left it out.
  bool input_copy_bypassed() const { return set_.input_copy_bypassed; }
  const zod_dynamic_ctrls_t& last_dyn_ctrls() const { return last_dyn_ctrls_; }

 private:
  struct Set {
    // Room for a copy of an input at either end, and for an output that has snapped to the next input.
    std::array<InterpPoint, kMaxInterpPoints + 3> points{};
    int num_points = 0;
    bool input_copy_bypassed = false;

    void Add(InterpPoint point);
    void AddPreviousInput(double phase, const zod_dynamic_ctrls_t& dyn);
  };

  int SetInterpStateFromInterpRate(const zod_dynamic_ctrls_t& dyn, bool eos);
  int SetInterpStateFromNomFrameRate(const zod_dynamic_ctrls_t& dyn, bool eos);
  int CheckNomFrameRateParams(const zod_dynamic_ctrls_t& dyn) const;
  bool NextOutputIsNextInput(const zod_dynamic_ctrls_t& dyn) const;
  InterpPoint PointAt(int i) const;
  int Quantize(double phase) const;

  OutputSetMgrParams params_;
  Set set_;
  zod_dynamic_ctrls_t last_dyn_ctrls_{};
  bool last_nom_frame_rate_en_ = false;
  double max_snap_thresh_ratio_ = 0.0;
  // Nominal rates: seconds from the coming interval's previous input to the next output, and
  // whether that output has been delivered already, as the end of the set before.
  double next_out_time_ = 0.0;
  bool skip_first_out_ = false;
};

struct OutputBatchMgrParams {
  bool fixed_size = false;  // every batch has `size` outputs
  int32_t size = 0;
};

// Output `i` below is the i-th of the current batch.
class OutputBatchMgr {
 public:
  OutputBatchMgr() = default;
  OutputBatchMgr(const OutputSetMgr& set_mgr, OutputBatchMgrParams params);

  // Makes output `start` of the set the first of the batch.
  void UpdateBatchToOutIdx(int start);
  void NextBatch() { UpdateBatchToOutIdx(start_idx_ + num_out_); }

  const OutputSetMgr& set_mgr() const { return set_mgr_; }
  int start_idx() const { return start_idx_; }
  int num_out() const { return num_out_; }

  // Every output of the set has been delivered.
  bool Exhausted() const { return start_idx_ >= set_mgr_.num_points(); }
  // Some outputs of the set have been delivered, and some are owed.
  bool ContinuesSet() const { return start_idx_ != 0 && !Exhausted(); }
  bool EndsSet() const { return start_idx_ + num_out_ >= set_mgr_.num_points(); }

  bool IsLeadingCopy(int i) const { return i == 0 && start_idx_ == 0 && set_mgr_.HasLeadingCopy(); }
  // The place of an output among the interpolated outputs of the set, and of this batch. The
  // leading copy shares place 0 with the output after it.
  int InterpIdx(int i) const;
  int BatchInterpIdx(int i) const;
  // The outputs of the batch without the leading copy.
  int NumInterpOutputs() const { return num_out_ - (IsLeadingCopy(0) ? 1 : 0); }

 private:
  int FullBatchSize() const;

  OutputSetMgr set_mgr_;
  OutputBatchMgrParams params_;
  int start_idx_ = 0;
  int num_out_ = 0;
};

// The outputs of the next process call: the rest of `batch` (may be null), else the first batch of
// the set that `dyn` and `eos` would start.
int GetNumOutNext(const OutputSetMgr& set, const OutputBatchMgr* batch, const zod_dynamic_ctrls_t& dyn, bool eos,
                  int& num_out);

// The outputs of the first batch of a new stream.
int GetNumOutSteadyState(const OutputSetMgr& set, const zod_dynamic_ctrls_t& dyn, int& num_out);

}  // namespace zod::driver::impl
