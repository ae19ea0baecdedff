// Between a clip's planar frames and the frames of the library's ports. The library takes only even
// sizes from a minimum on: a frame is extended to that by repeating its last column and row, and
// cropped again on the way back.
#pragma once

#include <cstdint>

#include "host/planar_frame.h"
#include "host/status.h"
#include "kolo_svc.h"

namespace host {

// ---- Frames that keep their size ----

// The size at which motion is worked out. Half (KOLO_KEY_FORCE_HALF_RES) follows motion twice as fast and takes less
// time; full draws small sharp pictures a little better.
enum class Motion { kFull, kHalf };

// The better one for frames of this size.
Motion UsualMotion(uint32_t width, uint32_t height);
// Chooses the port for 8-bit frames of this size; fails for a size that is too large. 10 bits need a
// KOLO_COLOR_P010_BREL port of the same size.
Status ChoosePort(uint32_t width, uint32_t height, Motion motion, HostPortDesc& port);

// ---- Frames that are enlarged; 8 bits only ----

// The factor, in halves.
enum class Scale : uint32_t { kNone = 2, kOneAndAHalf = 3, kTwo = 4 };

// Rounded up.
constexpr uint32_t Scaled(uint32_t side, Scale scale) { return (side * static_cast<uint32_t>(scale) + 1) / 2; }

// Fails for a size that is too large.
Status ChooseScalingPorts(uint32_t width, uint32_t height, Scale scale, HostPortDesc& in_port, HostPortDesc& out_port);
// The most pixels of an input port between whose frames the library draws while it enlarges. Beyond that it
// repeats frames, and no flag tells.
uint32_t MaxAreaForNewFrames(Scale scale, double in_rate);

// ---- Packing. `port` was chosen for the frame's size and bits. ----

void PackFrame(const PlanarFrame& frame, const HostPortDesc& port, uint8_t* buffer);
// `scale` is what the frame was enlarged by: the library leaves such colour beside the luma, and this moves it back.
void UnpackFrame(const uint8_t* buffer, const HostPortDesc& port, Scale scale, PlanarFrame& frame);
// Lets `frame` borrow the buffer's luma rows, if they are alike. Those two then have no luma to copy.
void ShareLuma(uint8_t* buffer, const HostPortDesc& port, PlanarFrame& frame);

}  // namespace host
