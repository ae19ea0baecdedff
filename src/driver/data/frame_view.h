// Second looks at a frame's buffer: rounded up to whole blocks, or its luma alone. A view keeps the frame's own stride
// and scanlines, copies no pixel and allocates nothing.
#pragma once

#include <optional>

#include "zox/image.h"
#include "zox/image/image_obj.h"

namespace zod::driver::impl {

using FrameView = std::optional<Image<BufNoAllocPolicy>>;

// Null for an empty view.
inline image_t* ImageOf(FrameView& view) { return view ? &view->image : nullptr; }

// `desc` with width and height rounded up. Fails when its stride or scanlines have no room for that.
int GetResAlignedImageFmtDesc(const image_fmt_desc_t& desc, int width_align, int height_align, image_fmt_desc_t& out);

// A null frame leaves the view empty, and is no failure.
int InitResAlignedImage(const image_t* frame, int w_align, int h_align, FrameView& view);
int InitLumaImg(const image_t& frame, FrameView& view);

}  // namespace zod::driver::impl
