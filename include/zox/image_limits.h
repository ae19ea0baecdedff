// Which frames an engine accepts. The default accepts everything; `&=` narrows one record by another, so that
// a frame made by GetAlignedImageFmtDesc suits every engine of a use case. An alignment of 0 passes nothing.
#pragma once

#include <cstdint>

#include "zox/image.h"
#include "zox/types.h"

struct ZOX_CLASS_API ImageLimits {
  uint32_t min_width = 0;
  uint32_t min_height = 0;
  uint32_t max_width = UINT32_MAX;
  uint32_t max_height = UINT32_MAX;
  uint64_t max_area = uint64_t{UINT32_MAX} * UINT32_MAX;
  uint32_t width_align = 1;
  uint32_t height_align = 1;
  uint32_t stride_align = 1;    // bytes, every plane
  uint32_t scanline_align = 1;  // rows, plane 0
  uint32_t addr_align = 1;      // of the buffer; a power of two
  uint32_t size_align = 1;      // of the buffer; a power of two

  // Larger minimums, smaller maximums, least common multiples of the alignments.
  ImageLimits& operator&=(const ImageLimits& other);

  // Size range, area, width and height alignment.
  bool ImageResCompatible(uint32_t width, uint32_t height) const;
  // The above, and for linear formats the strides and scanlines.
  bool ImageFmtDescCompatible(const image_fmt_desc_t& desc) const;
  // The above, and the buffer's address and size.
  bool ImageCompatible(const image_t& image) const;

  // The smallest layout with aligned stride and scanlines; chroma gets half the aligned scanlines.
  // The size itself is neither checked nor rounded. Returns the status of the descriptor builders.
  int32_t GetAlignedImageFmtDesc(image_fmt_t fmt, uint32_t width, uint32_t height, image_fmt_desc_t& out) const;
};
