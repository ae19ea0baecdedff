// The entries of the vector route by thread count. They trust the frame's width; FrameInterpolation checks it first.
// Each returns ZOX_OK, or ZOX_FAILED for a null argument. An index that the thread count does not have draws nothing.
#pragma once

#include <cstdint>

#include "algo/interp/frame_interpolation.h"
#include "zox/types.h"

// Chooses by args->num_threads.
ZOX_API int FrameInterpolationCommon_mt(const FrameInterpolationParams* params,
                                        const FrameInterpolationCommonArgs* args, int32_t thread_index);

// The whole frame on the calling thread.
ZOX_API int FrameInterpolationCommon(const FrameInterpolationParams* params, const FrameInterpolationCommonArgs* args);

namespace ZODInterp {

// One, two and four threads.
ZOX_CXX_API int FrameInterpolationCommon_st_main(const FrameInterpolationParams* params,
                                                 const FrameInterpolationCommonThreadArgs* args);
ZOX_CXX_API int FrameInterpolationCommon_m(const FrameInterpolationParams* params,
                                           const FrameInterpolationCommonArgs* args, int32_t thread_index);
ZOX_CXX_API int FrameInterpolationCommon_m_in4threads(const FrameInterpolationParams* params,
                                                      const FrameInterpolationCommonArgs* args, int32_t thread_index);

}  // namespace ZODInterp
