// The algorithm's records as the views of mc/plane.h, on which the kernels' cores work.
//
//   const mc::Plane<uint16_t> info = FieldView<uint16_t>(info_set.level[0]);
#pragma once

#include <cstdint>

#include "mc/plane.h"
#include "zod_mv.h"

namespace zod::algo {

// A per-block array whose elements are of type T, which may be const.
template <class T>
mc::Plane<T> FieldView(const MvArrDesc_s& level) {
  return {static_cast<T*>(level.data), kMvRowElements, level.rows, level.cols};
}

// mc/ knows no record of the algorithm, so it has its own name for the two bytes of a mv_t_.
static_assert(sizeof(mc::Mv) == sizeof(mv_t_) && offsetof(mc::Mv, y) == offsetof(mv_t_, y));
inline mc::Plane<mc::Mv> MvView(const MvArrDesc_s& level) { return FieldView<mc::Mv>(level); }

inline mc::Plane<uint8_t> LumaView(const FrameBuf& frame, const FrameBufDim& dim) {
  return {frame.luma, static_cast<ptrdiff_t>(dim.stride), static_cast<int>(dim.height), static_cast<int>(dim.width)};
}

// Columns count bytes: two for each pair of pixels.
inline mc::Plane<uint8_t> ChromaView(const FrameBuf& frame, const FrameBufDim& dim) {
  return {frame.chroma, static_cast<ptrdiff_t>(dim.stride), static_cast<int>(dim.height / 2),
          static_cast<int>(dim.width)};
}

}  // namespace zod::algo
