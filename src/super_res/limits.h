// Operations on super_res_limits_t, the record in which every layer says which images it takes.
// A query returns 1 or 0, and 0 for a null argument.
#pragma once

#include <cstdint>

#include "super_res.h"
#include "zox/image.h"
#include "zox/image_limits.h"

// Limits that no image meets.
ZOX_API void super_res_limits_nullify(super_res_limits_t* limits);
// Every size, with all alignments 0.
ZOX_API void super_res_limits_universify(super_res_limits_t* limits);
// The area and the size alignment are dropped; the scanline alignment joins that of the height.
ZOX_API void super_res_get_limits_from_image_limits(ImageLimits from, super_res_limits_t* limits);
// `out` may be `a` or `b`. It is nullified when one of them is null.
ZOX_API void super_res_limits_get_intersection(const super_res_limits_t* a, const super_res_limits_t* b,
                                               super_res_limits_t* out);
ZOX_API void super_res_limits_log(const super_res_limits_t* limits, const char* tag);

ZOX_API uint32_t super_res_limits_query_width_compliant(const super_res_limits_t* limits, uint32_t width);
ZOX_API uint32_t super_res_limits_query_height_compliant(const super_res_limits_t* limits, uint32_t height);
ZOX_API uint32_t super_res_limits_query_res_compliant(const super_res_limits_t* limits, uint32_t width,
                                                      uint32_t height);
ZOX_API uint32_t super_res_limits_query_stride_compliant(const super_res_limits_t* limits, uint32_t stride);
ZOX_API uint32_t super_res_limits_query_addr_compliant(const super_res_limits_t* limits, uintptr_t address);
// The resolution and the strides of all planes.
ZOX_API uint32_t super_res_limits_query_image_fmt_desc_compliant(const super_res_limits_t* limits,
                                                                 const image_fmt_desc_t* desc);
// The above, and the address of plane 0.
ZOX_API uint32_t super_res_limits_query_image_compliant(const super_res_limits_t* limits, const image_t* image);

// The smallest value from the given one on that meets the minimum and the alignment; 0 for an alignment of 0.
ZOX_API uint32_t super_res_limits_get_upper_compliant_width(const super_res_limits_t* limits, uint32_t width);
ZOX_API uint32_t super_res_limits_get_upper_compliant_height(const super_res_limits_t* limits, uint32_t height);
ZOX_API uint32_t super_res_limits_get_upper_compliant_stride(const super_res_limits_t* limits, uint32_t stride);
