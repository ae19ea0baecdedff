/*
 * Draws one frame by the vector rules on one, two or four threads, giving each thread every n-th
 * block row. FrameInterpolationCommon_mt picks an entry by thread count; the entry refuses null
 * pointers, then hands DrawBlockRows the thread's index as first row and the thread count as step.
 * The calls for one frame share the two records without changing them, and each uses the scratch
 * at its own index, so they can run in any order.
 */
#include "algo/interp/frame_interpolation_sebu.h"

#include <algorithm>

#include "zox/os/log.h"

namespace ZODInterp {
namespace {

// The phases must fit a byte, and so must their distances from 256.
FrameInterpolationParams WithClippedPhases(const char* driver, const FrameInterpolationParams& params) {
  // Works on a copy, since the threads of a frame share the caller's record. A t of 0 becomes 1,
  // because 256 - 0 would not fit a byte, and 256 becomes 255.
  FrameInterpolationParams clipped = params;
  clipped.t = std::clamp(params.t, 1, 255);
  clipped.t_lfb = std::clamp(params.t_lfb, 1, 255);
  if (clipped.t != params.t) ZOX_LOG(ZOX_LOG_LOW, "%s: t not in range and was clipped to %d\n", driver, clipped.t);
  if (clipped.t_lfb != params.t_lfb) {
    ZOX_LOG(ZOX_LOG_LOW, "%s: t_lfb not in range and was clipped to %d\n", driver, clipped.t_lfb);
  }
  return clipped;
}

// One thread's rows of a frame that several share.
int FrameInterpolationCommon_main(const FrameInterpolationParams& params, const FrameInterpolationCommonArgs& args,
                                  int thread_index, int num_threads) {
  // Must come before args.thread is indexed. A surplus index counts as success.
  if (thread_index < 0 || thread_index >= num_threads) return ZOX_OK;
  ZOX_TRACE("%s: t=%d \n", params.t);
  ZOX_TRACE("%s: t_lfb=%d \n", params.t_lfb);
  zod::algo::interp::DrawBlockRows(WithClippedPhases(__func__, params), zod::algo::interp::kVectorRules, thread_index,
                                   num_threads, args.thread[thread_index].scratch);
  return ZOX_OK;
}

}  // namespace

int FrameInterpolationCommon_st_main(const FrameInterpolationParams* params,
                                     const FrameInterpolationCommonThreadArgs* args) {
  ZOX_TRACE("%s\n");
  if (params == nullptr || args == nullptr) return ZOX_FAIL(ZOX_FAILED, "%s: Invalid arguments.");
  zod::algo::interp::DrawBlockRows(WithClippedPhases(__func__, *params), zod::algo::interp::kVectorRules, 0, 1,
                                   args->scratch);
  return ZOX_OK;
}

int FrameInterpolationCommon_m(const FrameInterpolationParams* params, const FrameInterpolationCommonArgs* args,
                               int32_t thread_index) {
  ZOX_TRACE("%s\n");
  if (params == nullptr || args == nullptr) return ZOX_FAIL(ZOX_FAILED, "%s: Invalid arguments.");
  // The step is the fixed 2 and not args->num_threads, so thread[0] and thread[1] must both have
  // scratch.
  return FrameInterpolationCommon_main(*params, *args, thread_index, 2);
}

int FrameInterpolationCommon_m_in4threads(const FrameInterpolationParams* params,
                                          const FrameInterpolationCommonArgs* args, int32_t thread_index) {
  ZOX_TRACE("%s\n");
  if (params == nullptr || args == nullptr) return ZOX_FAIL(ZOX_FAILED, "%s: Invalid arguments.");
  return FrameInterpolationCommon_main(*params, *args, thread_index, 4);
}

}  // namespace ZODInterp

int FrameInterpolationCommon(const FrameInterpolationParams* params, const FrameInterpolationCommonArgs* args) {
  // A null args is passed on as a null thread record, which the callee refuses.
  return ZODInterp::FrameInterpolationCommon_st_main(params, args != nullptr ? &args->thread[0] : nullptr);
}

int FrameInterpolationCommon_mt(const FrameInterpolationParams* params, const FrameInterpolationCommonArgs* args,
                                int32_t thread_index) {
  if (args == nullptr) return ZOX_FAILED;
  switch (args->num_threads) {
    case 1:
      // The function called here takes no index and draws the whole frame, so any other index must
      // end here or the frame would be drawn again.
      return thread_index == 0 ? FrameInterpolationCommon(params, args) : ZOX_OK;
    case 2:
      return ZODInterp::FrameInterpolationCommon_m(params, args, thread_index);
    case 4:
      return ZODInterp::FrameInterpolationCommon_m_in4threads(params, args, thread_index);
    default:
      return ZOX_OK;
  }
}
