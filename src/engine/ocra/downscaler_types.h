// The parameters of the vision engine's downscaler, the same in all its layers.
#pragma once

#include <cstdint>

#include "engine/ocra/session_types.h"
#include "zox/image.h"

namespace zod::ocra::downscaler_alpha {

// Source and destination are of one family (NV12 or NV21, whole or luma alone), each linear or BREL.
class FmtDesc {
 public:
  constexpr FmtDesc() = default;
  constexpr FmtDesc(image_fmt_t src, image_fmt_t dst)
      : src_(static_cast<uint8_t>(src)), dst_(static_cast<uint8_t>(dst)) {}

  constexpr image_fmt_t src() const { return static_cast<image_fmt_t>(src_); }
  constexpr image_fmt_t dst() const { return static_cast<image_fmt_t>(dst_); }

 private:
  uint8_t src_ = 0;
  uint8_t dst_ = 0;
};

struct UsecaseParams {
  uint32_t reserved[3] = {};
  FmtDesc fmts;
  uint32_t max_src_width = 0;
  uint32_t max_src_height = 0;
  uint32_t min_dst_width = 0;
  uint32_t min_dst_height = 0;
  uint32_t actual_fps = kDefaultFps;
  uint32_t operational_fps = kDefaultFps;
};

enum class Interpolation : uint32_t { kAreaAverage = 0, kBilinear = 1 };

struct InParams {
  uint32_t reserved0 = 0;
  Interpolation interpolation = Interpolation::kAreaAverage;
  const image_t* src = nullptr;
  uint32_t reserved1 = 0;
};

struct OutParams {
  image_t* dst = nullptr;
};

// Over which images the data cache is flushed before the run.
struct ProcOpts {
  bool flush_src = false;
  bool flush_dst = false;
};

}  // namespace zod::ocra::downscaler_alpha
