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

class MvrEngine {
 public:
  // Returns when the outputs are written, with a JorvStatus. After a failure they are untouched.
  int32_t Run(const JorvmvrParam& param, bool full_size);

 private:
  static constexpr int kMaxRows = 240;

  // The engine works on its own fields of 8-bit vectors, whatever the size and stride of the caller's.
  template <class T>
  struct Field {
    T elements[kMaxRows * mc::kMaxFieldCols];
    mc::Plane<T> view(int rows, int cols) { return {elements, mc::kMaxFieldCols, rows, cols}; }
  };

  class Pass;

  Field<mc::Mv> fine_[2];  // backward, forward
  Field<mc::Mv> coarse_[2];
  Field<mc::Mv> refined_coarse_[2];
  Field<uint8_t> coarse_flags_[2];
};

}  // namespace jorv
