// What the interpolation engine does with a parameter block that Prepare has accepted.
//
// For each output that is no plain copy: the tracker turns the incoming fields into a plan, mc/predict.h draws it, the
// fallback map mixes a blend without motion in, and the rim of black bars is blended. The block's gains, its gradient
// option and its number of candidates have no effect on this way of drawing.
#pragma once

#include <cstdint>

#include "engine_pool/work_plane.h"
#include "jorv.h"
#include "jorv/frames.h"
#include "jorv/output_request.h"
#include "jorv/tracker.h"

namespace jorv {

// The engine for one depth: a sample is a uint8_t, or a uint16_t whose high ten bits count.
template <class Sample>
class Interpolator {
 public:
  int32_t Run(const JorvfrcParam& param);

 private:
  void Resize(const JorvfrcParam& param);
  void Hold(const CallerFrame& previous, const CallerFrame& next);
  void Draw(const JorvfrcParam& param, const OutputRequest& request, const CallerFrame& output);
  mc::Canvas<Sample> CanvasOf(mc::Component component, const CallerFrame& output) const;

  HeldFrame<Sample> previous_;
  HeldFrame<Sample> next_;
  Tracker tracker_;
  engine_pool::WorkPlane<uint8_t> fallback_factors_;
  engine_pool::WorkPlane<Sample> unpacked_[2];  // luma and chroma of an output that cannot be drawn in place
};

class FrcEngine {
 public:
  // Returns when the outputs are written, with a JorvStatus. After a failure they are untouched.
  int32_t Run(const JorvfrcParam& param);

 private:
  Interpolator<uint8_t> shallow_;
  Interpolator<uint16_t> deep_;
};

}  // namespace jorv
