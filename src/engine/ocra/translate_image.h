// From image formats, descriptors and images to the records of the KOVA library.
#pragma once

#include <cstdint>

#include "engine/ocra/session_bufs.h"
#include "kova.h"
#include "zox/image.h"

namespace zod::ocra::utils {

struct TranslateImageOpts {
  bool nv21_as_nv12 = false;
};

// For users that only work on luma, where the order of the chroma samples makes no difference.
inline constexpr TranslateImageOpts kIgnoreChromaOrder = {.nv21_as_nv12 = true};

int32_t TranslateImageFmt(image_fmt_t fmt, kovaColorFormat& color, const TranslateImageOpts& opts);
int32_t TranslateImageFmtDesc(const image_fmt_desc_t& desc, _kovaImageInfo& info, const TranslateImageOpts& opts);

// The image must start exactly where one of `bufs` starts.
int32_t TranslateImage(const image_t& image, _kovaImage& record, const BufQueue& bufs, const TranslateImageOpts& opts);

}  // namespace zod::ocra::utils
