// From an output's incoming fields to the plan by which it is drawn: the passes of mc/track.h, spread over the engine
// pool. It remembers the motion of the interval before.
#pragma once

#include <cstdint>

#include "engine_pool/work_plane.h"
#include "jorv/output_request.h"
#include "mc/tones.h"
#include "mc/track.h"

namespace jorv {

class Tracker {
 public:
  void Resize(int block_rows, int block_cols);

  // For a new pair of frames. `continues` says that its previous frame was the last pair's next frame.
  void BeginInterval(const mc::SubPixelView<uint8_t>& previous, const mc::SubPixelView<uint8_t>& next,
                     const mc::Tones& previous_tones, const mc::Tones& next_tones, bool continues);

  // The plan is valid until the next call.
  mc::Plane<const mc::BlockPlan> Plan(const OutputRequest& request);

 private:
  template <class T>
  using Field = engine_pool::WorkPlane<T>;

  // The motion at one moment of an interval.
  struct Motion {
    engine_pool::WorkMatchField field;
    int phase = 0;
    bool known = false;
  };

  template <class Pass>
  void RunPass(const Pass& pass) const;
  void ReadRequest(const OutputRequest& request);
  int ChooseAndWeigh(const mc::Tracking& tracking);
  void Improve(const mc::Tracking& tracking, bool large_blocks);

  mc::Moment moment_ = {};
  int fade_ = 0;  // the change of the mean luma
  mc::Believable believable_ = {};
  Motion now_;
  Motion before_;  // of the last output of the interval before
  engine_pool::WorkMatchField spare_;
  Field<mc::Rest> rest_;
  Field<mc::Vec> forward_;
  Field<mc::Vec> backward_;
  Field<mc::Carried> carried_;
  Field<mc::Vec> changes_;
  Field<mc::BlockPlan> plan_;
};

}  // namespace jorv
