/*
 * Matches picture sizes to the supported scale factors and tells the sample size of a format.
 */
#include "super_res/scale.h"

#include "zox/memory/align.h"

// With 3/2, a size of 853 gives 1279 and then 1280.
uint32_t get_out_dim(uint32_t dim, const super_res_scale_t* scale) { return (scale->Apply(dim) + 1) & ~1u; }

int32_t get_scale_factor(uint32_t out_width, uint32_t out_height, uint32_t in_width, uint32_t in_height,
                         super_res_scale_t* scale) {
  for (const super_res_scale_t& factor : super_res_scale_factors) {
    if (get_out_dim(in_width, &factor) == out_width && get_out_dim(in_height, &factor) == out_height) {
      *scale = factor;
      return ZOX_OK;
    }
  }
  return ZOX_FAILED;
}

int32_t get_bitwidth_from_image_fmt(image_fmt_t fmt) {
  // Relies on the formats of each depth having consecutive values.
  if (fmt >= IMAGE_FMT_NV12 && fmt <= IMAGE_FMT_NV21_VU) return 8;
  return fmt >= IMAGE_FMT_P010 && fmt <= IMAGE_FMT_P010_UV ? 10 : 0;
}

// 10 bits take 2 bytes, and 0 bits stay 0.
int32_t get_bytes_per_comp_from_image_fmt(image_fmt_t fmt) { return zox::DivUp(get_bitwidth_from_image_fmt(fmt), 8); }
