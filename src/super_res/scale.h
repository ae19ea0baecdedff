// The scale factors, and the sample sizes of the formats that are scaled.
#pragma once

#include <cstdint>

#include "zox/image_fmt.h"

struct super_res_scale_t {
  // Of a size that is a multiple of the granule, the scaled size is exact and even.
  constexpr uint32_t Granule() const { return den << (num & 1); }
  constexpr uint32_t Apply(uint32_t size) const { return static_cast<uint32_t>(uint64_t{size} * num / den); }

  uint32_t num;
  uint32_t den;
};

// In the order in which they are tried.
inline constexpr super_res_scale_t super_res_scale_factors[] = {{1, 1}, {2, 1}, {3, 1}, {3, 2}};

// The scaled size, cut to a whole number and then rounded up to an even one.
uint32_t get_out_dim(uint32_t dim, const super_res_scale_t* scale);
// The first factor whose get_out_dim gives both output sizes. Returns 1, and leaves `scale`, when there is none.
int32_t get_scale_factor(uint32_t out_width, uint32_t out_height, uint32_t in_width, uint32_t in_height,
                         super_res_scale_t* scale);

// Of the linear 4:2:0 formats and their single planes; 0 for all others.
int32_t get_bitwidth_from_image_fmt(image_fmt_t fmt);
int32_t get_bytes_per_comp_from_image_fmt(image_fmt_t fmt);
