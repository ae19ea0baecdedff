// Writes a frame as a PNG picture, to be looked at. It has 8 bits, whatever the frame has.
#pragma once

#include <string>

#include "host/planar_frame.h"
#include "host/status.h"

namespace host {

// A clip does not name its colour matrix: as players do, this takes BT.601 up to 1024x576, else BT.709. The size is
// that of the input clip, since an enlarged frame keeps its colours.
Status WritePng(const std::string& path, const PlanarFrame& frame, uint32_t clip_width, uint32_t clip_height,
                bool full_range);

}  // namespace host
