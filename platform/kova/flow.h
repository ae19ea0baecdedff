// The optical flow of the vision engine: the passes of mc/search.h, spread over the engine pool.
#pragma once

#include <cstdint>

#include "engine_pool/work_plane.h"
#include "kova.h"
#include "mc/search.h"

namespace kova {

class FlowEngine {
 public:
  // Both images are linear and of one size. Writes the records described in kova.h; `backward` may be null.
  int32_t Run(const _kovaImage& ref, const _kovaImage& cur, uint32_t* forward, uint32_t* backward);

 private:
  static constexpr int kLevels = 4;

  // Index 0 is the reference image and the search that starts from it, index 1 the current image and the way back.
  struct Level {
    engine_pool::WorkPlane<uint8_t, 2> pictures;
    engine_pool::WorkMatchField fields[2];
    engine_pool::WorkMatchField spare_fields[2];
  };

  void Resize(int width, int height);
  void BuildPyramids(const _kovaImage& ref, const _kovaImage& cur);
  void SearchLevel(int index, int directions);
  mc::FlowLevel Pictures(int index, int direction) const;

  Level levels_[kLevels];  // the finest first
  int gain_ = 1;           // see mc::FlowLevel
};

}  // namespace kova
