// Between a clip's planar frames and the library's NV12 frames. The library takes only even sizes
// from a minimum on: a frame is extended to that by repeating its last column and row, and cropped
// again on the way back.
#pragma once

#include <cstdint>

#include "host/planar_frame.h"
#include "host/status.h"
#include "kolo_svc.h"

namespace host {

// Chooses the port for frames of this size; fails for a size that is too large.
Status ChoosePort(uint32_t width, uint32_t height, HostPortDesc& port);
// Frames of this port are drawn only with KOLO_KEY_FORCE_HALF_RES.
bool NeedsForcedHalfRes(const HostPortDesc& port);

// `port` was chosen for the frame's size.
void PackFrame(const PlanarFrame& frame, const HostPortDesc& port, uint8_t* nv12);
void UnpackFrame(const uint8_t* nv12, const HostPortDesc& port, PlanarFrame& frame);

}  // namespace host
