// The arithmetic of post_proc.h, for a request that has passed its checks.
#pragma once

#include <cstddef>
#include <cstdint>

#include "super_res/post_proc.h"

namespace zod::super_res {

struct PostProcArgs {
  const image_plane_desc_t* tensor_desc;
  const void* tensor;
  const image_plane_desc_t* bilinear_desc;
  const void* bilinear;
  const image_plane_desc_t* out_desc;
  void* out;
  const super_res_post_proc_params_t* params;

  uint32_t D2s() const { return out_desc->width == 0 ? 0 : tensor_desc->width / out_desc->width; }
  bool Smooths() const { return params->smooth != 0 && D2s() > 1; }
};

// Room for the three unfiltered rows around the one that is being smoothed. Row y lies in line y mod 3.
struct LineWindow {
  static constexpr uint32_t kLines = 3;

  uint8_t* base;
  size_t stride;

  uint8_t* Line(size_t y) const { return base + y % kLines * stride; }
};

// Writes the output rows from `first_row` to before `end_row`. Only smoothing uses the window.
void PostProcRows(const PostProcArgs& args, size_t first_row, size_t end_row, LineWindow window);

}  // namespace zod::super_res
