// The shortest way from two frames to the one between them: downscaler, optical flow, the loader, and the interpolation
// engine, with nothing of the algorithm in between. It is the gauge of the engines' picture quality.
#pragma once

#include "jorv/frc_engine.h"
#include "kova/flow.h"
#include "support/buffers.h"
#include "support/fint_run.h"
#include "support/pictures.h"

namespace test {

// A buffer as a linear luma image of the vision engine, without padding at the end of its rows.
class KovaLuma {
 public:
  KovaLuma(const Buffer& buffer, uint32_t width, uint32_t height)
      : memory_{.size = static_cast<uint32_t>(buffer.size()), .address = buffer.data()}, info_{KOVA_COLOR_LUMA, width,
                                                                                               height,          1,
                                                                                               memory_.size,    {width},
                                                                                               {memory_.size}} {}

  _kovaImage image() { return {&memory_, info_}; }

 private:
  _kovaMem memory_;
  _kovaImageInfo info_;
};

class EngineRoad {
 public:
  // Width and height are multiples of 8, and at most 1920.
  EngineRoad(int width, int height);

  Picture Interpolate(const Picture& previous, const Picture& next);

  // Its steps, for the benchmark to time.
  void Feed(const Picture& previous, const Picture& next);
  void Downscale();
  void FindFlow();
  void LoadVectors();
  void Draw();
  Picture Drawn() const { return run_.output.Read(); }

 private:
  FintRun run_;
  int flow_height_;
  Buffer halves_[2];
  Buffer records_[2];
  kova::FlowEngine flow_;
  jorv::FrcEngine fint_;
};

}  // namespace test
