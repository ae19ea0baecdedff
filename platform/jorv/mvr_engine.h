// What the refinement engine does with a parameter block that Prepare has accepted: the steps of mc/refine.h, spread
// over the engine pool. They are those of the software refinement, so both give the same fields.
//
//   pass 1   8x8 cross check, 32x32 medians, their cross check, 32x32 refinement
//   pass 2   32x32 cross check, 8x8 refinement with its SAD records, 8x8 cross check
#pragma once

#include <cstdint>

#include "jorv.h"
#include "mc/refine.h"

namespace jorv {

// By how much the frames of a pass are smaller than the block's width and height.
constexpr int FrameDivisor(const JorvmvrParam& param, bool full_size) {
  return param.pass == JORVMVR_PASS_1 ? 4 : full_size ? 1 : 2;
}

class MvrEngine {
 public:
  // False when a compressed frame of the pass was never written.
  static bool CanRead(const JorvmvrParam& param, bool full_size);

  // For a pass whose frames can be read. Returns when the outputs are written.
  void Run(const JorvmvrParam& param, bool full_size);

 private:
  static_assert(kJorvmvrMaxFrameSize / 8 <= mc::kMaxFieldCols && kJorvmvrMaxFrameSize / 8 <= mc::kMaxFieldRows);

  // The engine works on its own fields of 8-bit vectors, whatever the size and stride of the caller's.
  template <class T>
  struct Field {
    T elements[mc::kMaxFieldRows * mc::kMaxFieldCols];
    mc::Plane<T> view(int rows, int cols) { return {elements, mc::kMaxFieldCols, rows, cols}; }
  };

  class Pass;

  Field<mc::Mv> fine_[2];  // backward, forward
  Field<mc::Mv> coarse_[2];
  Field<mc::Mv> refined_coarse_[2];
  Field<uint8_t> coarse_flags_[2];
};

}  // namespace jorv
