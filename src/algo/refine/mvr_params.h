// Describes the algorithm's frames and fields to the refinement engine's adapter.
//
//   MvrData data;   // owns the images that the records point to: keep it until the engine has finished
//   data.Translate(in1, out1, config, hw_in.pass1, hw_out.pass1);
//   data.Translate(in2, out2, config, hw_in.pass2, hw_out.pass2);
//
// All pointers are borrowed. Here, as in the engine, the FORWARD field of a pair comes first.
#pragma once

#include <cstdint>
#include <optional>

#include "engine/mvr/mvr_hw.h"
#include "zod_mv.h"
#include "zox/image/image_obj.h"
#include "zox/types.h"

namespace zod::mvr::utils {

struct InParamsPass1 {
  FrameBufDim dim;  // of the quarter-size frames
  const FrameBuf* prev;
  const FrameBuf* next;
  const MvArrDesc_s* mv[2];  // 8x8
};

struct OutParamsPass1 {
  const MvArrDesc_s* mv[2];  // refined 32x32
  const MvArrDesc_s* xchk;   // a byte per 8x8 block
  hw::mvr::BufDesc stats;
};

struct InParamsPass2 {
  bool full_res;  // the frames have full size, not half size
  FrameBufDim dim;
  const FrameBuf* prev;
  const FrameBuf* next;
  const MvArrDesc_s* mv[4];    // the 8x8 fields, then the 32x32 fields of pass 1
  const MvArrDesc_s* xchk_in;  // of pass 1
};

struct OutParamsPass2 {
  const MvArrDesc_s* mv[2];    // refined 8x8
  const MvArrDesc_s* xchk;     // a byte per block
  const MvArrDesc_s* results;  // a mvr_blk_result_t per block
  hw::mvr::BufDesc stats;
};

// The functions return ZOX_OK, or ZOX_FAILED without having written the adapter's records. Nothing is allocated.
// A field beyond 256 x 240 blocks gets the size 0, which the adapter refuses.
class ZOX_CLASS_API MvrData {
 public:
  // An image points into itself, so it is built in its slot and never moved.
  using ImageSlot = std::optional<Image<BufNoAllocPolicy>>;

  ~MvrData();

  // Each replaces the two images of its own pass.
  int32_t Translate(const InParamsPass1& in, const OutParamsPass1& out, const hw::mvr::MvrConfig& config,
                    hw::mvr::MvrInParamsPass1& hw_in, hw::mvr::MvrOutParamsPass1& hw_out);
  int32_t Translate(const InParamsPass2& in, const OutParamsPass2& out, const hw::mvr::MvrConfig& config,
                    hw::mvr::MvrInParamsPass2& hw_in, hw::mvr::MvrOutParamsPass2& hw_out);

  // The halves of Translate.
  int32_t TranslateParams(const InParamsPass1& in, const hw::mvr::MvrConfig& config, hw::mvr::MvrInParamsPass1& hw_in);
  int32_t TranslateParams(const InParamsPass2& in, const hw::mvr::MvrConfig& config, hw::mvr::MvrInParamsPass2& hw_in);
  static int32_t TranslateParams(const OutParamsPass1& out, hw::mvr::MvrOutParamsPass1& hw_out);
  static int32_t TranslateParams(const OutParamsPass2& out, hw::mvr::MvrOutParamsPass2& hw_out);

 private:
  // The last is destroyed first.
  ImageSlot pass2_prev_;
  ImageSlot pass2_next_;
  ImageSlot pass1_prev_;
  ImageSlot pass1_next_;
};

}  // namespace zod::mvr::utils
