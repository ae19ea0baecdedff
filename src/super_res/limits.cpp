/*
 * Builds, combines and applies records of image limits: a range for width and height, and
 * alignments for width, height, address and stride. The queries build on one another, from a
 * single value through the resolution and the format description to a whole image, and the null
 * check in the innermost ones serves the outer ones too. The functions that round a value up have
 * no such check and need a valid record.
 */
#include "super_res/limits.h"

#include <algorithm>

#include "zox/memory/align.h"
#include "zox/memory/scratch.h"
#include "zox/os/log.h"

void super_res_limits_nullify(super_res_limits_t* limits) {
  // The values follow the order of the fields: minimums, maximums, alignments. A size would have
  // to be at least UINT32_MAX and at most 0.
  if (limits != nullptr) *limits = {UINT32_MAX, UINT32_MAX, 0, 0, UINT32_MAX, UINT32_MAX, UINT32_MAX, UINT32_MAX};
}

void super_res_limits_universify(super_res_limits_t* limits) {
  if (limits != nullptr) *limits = {.max_width = UINT32_MAX, .max_height = UINT32_MAX};
}

// A height has to meet both the height and the scanline alignment, hence their least common
// multiple: 4 and 6 give 12.
void super_res_get_limits_from_image_limits(ImageLimits from, super_res_limits_t* limits) {
  if (limits == nullptr) return;
  *limits = {.min_width = from.min_width,
             .min_height = from.min_height,
             .max_width = from.max_width,
             .max_height = from.max_height,
             .width_alignment = from.width_align,
             .height_alignment = zox::Lcm(from.height_align, from.scanline_align),
             .addr_alignment = from.addr_align,
             .stride_alignment = from.stride_align};
}

// The larger minimum, the smaller maximum and the common multiple of the alignments win. Widths 64
// to 4096 by 4 and 128 to 8192 by 6 give 128 to 4096 by 12. Ranges that don't overlap end with a
// minimum above the maximum, which no size meets. For addresses the larger alignment covers the
// smaller, as long as both are powers of two.
void super_res_limits_get_intersection(const super_res_limits_t* a, const super_res_limits_t* b,
                                       super_res_limits_t* out) {
  if (a == nullptr || b == nullptr || out == nullptr) return super_res_limits_nullify(out);
  *out = {.min_width = std::max(a->min_width, b->min_width),
          .min_height = std::max(a->min_height, b->min_height),
          .max_width = std::min(a->max_width, b->max_width),
          .max_height = std::min(a->max_height, b->max_height),
          .width_alignment = zox::Lcm(a->width_alignment, b->width_alignment),
          .height_alignment = zox::Lcm(a->height_alignment, b->height_alignment),
          .addr_alignment = std::max(a->addr_alignment, b->addr_alignment),
          .stride_alignment = zox::Lcm(a->stride_alignment, b->stride_alignment)};
}

void super_res_limits_log(const super_res_limits_t* limits, const char* tag) {
  if (limits == nullptr) return;
  ZOX_LOG(ZOX_LOG_LOW,
          "%s: min_width: %lu, min_height: %lu, max_width: %lu, max_height: %lu, width_alignment: %lu, "
          "height_alignment: %lu stride_alignment: %lu, addr_alignment: %lu\n",
          tag, limits->min_width, limits->min_height, limits->max_width, limits->max_height, limits->width_alignment,
          limits->height_alignment, limits->stride_alignment, limits->addr_alignment);
}

uint32_t super_res_limits_query_width_compliant(const super_res_limits_t* limits, uint32_t width) {
  return limits != nullptr && width >= limits->min_width && width <= limits->max_width &&
         zox::IsAligned(width, limits->width_alignment);
}

uint32_t super_res_limits_query_height_compliant(const super_res_limits_t* limits, uint32_t height) {
  return limits != nullptr && height >= limits->min_height && height <= limits->max_height &&
         zox::IsAligned(height, limits->height_alignment);
}

uint32_t super_res_limits_query_res_compliant(const super_res_limits_t* limits, uint32_t width, uint32_t height) {
  return super_res_limits_query_width_compliant(limits, width) &&
         super_res_limits_query_height_compliant(limits, height);
}

uint32_t super_res_limits_query_stride_compliant(const super_res_limits_t* limits, uint32_t stride) {
  return limits != nullptr && zox::IsAligned(stride, limits->stride_alignment);
}

// The mask works for powers of two only. With an alignment of 256 it is 255, so 0x1100 passes and
// 0x1180 leaves 0x80.
uint32_t super_res_limits_query_addr_compliant(const super_res_limits_t* limits, uintptr_t address) {
  return limits != nullptr && (address & (uintptr_t{limits->addr_alignment} - 1)) == 0;
}

uint32_t super_res_limits_query_image_fmt_desc_compliant(const super_res_limits_t* limits,
                                                         const image_fmt_desc_t* desc) {
  // The plane count is checked before it bounds the walk over `planes`. With no planes the
  // resolution alone decides.
  if (desc == nullptr || desc->num_planes > kMaxImagePlanes) return 0;
  return super_res_limits_query_res_compliant(limits, desc->width, desc->height) &&
         std::all_of(desc->planes, desc->planes + desc->num_planes, [=](const image_plane_desc_t& plane) {
           return super_res_limits_query_stride_compliant(limits, plane.stride);
         });
}

uint32_t super_res_limits_query_image_compliant(const super_res_limits_t* limits, const image_t* image) {
  if (image == nullptr || !super_res_limits_query_image_fmt_desc_compliant(limits, &image->fmt_desc)) return 0;
  // An image without planes has no address to check.
  return image->fmt_desc.num_planes == 0 ||
         super_res_limits_query_addr_compliant(limits, reinterpret_cast<uintptr_t>(image_get_plane_ptr(image, 0)));
}

// The minimum is applied before rounding, so the result meets both: with a minimum of 100 and an
// alignment of 64, a width of 30 becomes 100 and then 128. The maximum isn't consulted, so the
// caller must compare the result with it.
uint32_t super_res_limits_get_upper_compliant_width(const super_res_limits_t* limits, uint32_t width) {
  return zox::AlignUpOrZero(std::max(width, limits->min_width), limits->width_alignment);
}

uint32_t super_res_limits_get_upper_compliant_height(const super_res_limits_t* limits, uint32_t height) {
  return zox::AlignUpOrZero(std::max(height, limits->min_height), limits->height_alignment);
}

// Strides have no minimum in the record, so this only rounds up.
uint32_t super_res_limits_get_upper_compliant_stride(const super_res_limits_t* limits, uint32_t stride) {
  return zox::AlignUpOrZero(stride, limits->stride_alignment);
}
