/*
 * Picks port sizes for clips and moves pixels between planar frames, which keep U and V in planes
 * of their own, and port buffers, where the two alternate in one plane. ChoosePort or
 * ChooseScalingPorts settles the sizes first; packing and unpacking then rely on a port being at
 * least as large as its frame. Packing fills the surplus on the right and at the bottom, and
 * unpacking drops it by looping over the frame's size alone. The frame's bit count selects the
 * sample type of the templates: bytes for 8 bits, 16-bit words otherwise.
 */
#include "host/frame_layout.h"

#include <algorithm>

#include "host/numbers.h"
#include "host/port_planes.h"
#include "host/session.h"
#include "sebu.h"

namespace host {
namespace {

// The library's limits; those of sides hold in either orientation.
constexpr uint32_t kMaxLongSide = 3840;
constexpr uint32_t kMaxShortSide = 2160;
constexpr uint32_t kMaxFullResLongSide = 1920;
constexpr uint32_t kMaxFullResShortSide = 1088;
constexpr uint32_t kMaxFullResArea = 1920 * 1080;  // a larger port opens at full resolution, but gets only copies
constexpr uint32_t kMinWidth = 250;
constexpr uint32_t kMinHeight = 122;
constexpr uint32_t kMinHalfResWidth = 498;
constexpr uint32_t kMinHalfResHeight = 242;
// And those of scaling.
constexpr uint32_t kMaxSideToScale = 2432;
constexpr uint32_t kMinScaledWidth = 512;
constexpr uint32_t kMinScaledHeight = 320;

// Above this area, real motion is often too fast for the vectors of full resolution.
constexpr uint32_t kMaxUsualFullResArea = 1280 * 720;
// At half resolution the engine draws straight into frames of whole blocks only; others cost a copy.
constexpr uint32_t kHalfResBlock = 16;

// Compares longer side with longer limit and shorter with shorter, so 1080x1920 passes wherever
// 1920x1080 does.
bool FitsIn(uint32_t width, uint32_t height, uint32_t long_side, uint32_t short_side) {
  return std::max(width, height) <= long_side && std::min(width, height) <= short_side;
}

// A port's rows hold a 10-bit sample at the top of a word.
constexpr int kTenBitShift = 6;
constexpr uint16_t kMaxTenBitSample = 1023;

uint8_t ToPort(uint8_t sample) { return sample; }
uint8_t ToClip(uint8_t sample) { return sample; }
// Without the cap, a sample of 1024 would shift to 65536 and wrap to 0, turning white into black;
// 1023 becomes 65472.
uint16_t ToPort(uint16_t sample) { return static_cast<uint16_t>(std::min(sample, kMaxTenBitSample) << kTenBitShift); }
uint16_t ToClip(uint16_t sample) { return sample >> kTenBitShift; }

template <typename Sample>
void InterleaveRow(const Sample* __restrict u, const Sample* __restrict v, Sample* __restrict uv, size_t count) {
  for (size_t x = 0; x < count; ++x) {
    uv[2 * x] = ToPort(u[x]);
    uv[2 * x + 1] = ToPort(v[x]);
  }
}

template <typename Sample>
void SplitRow(const Sample* __restrict uv, Sample* __restrict u, Sample* __restrict v, size_t count) {
  for (size_t x = 0; x < count; ++x) {
    u[x] = ToClip(uv[2 * x]);
    v[x] = ToClip(uv[2 * x + 1]);
  }
}

// The same for a row that lies `quarters` of a sample too far up and left: mixes each sample with those above it and
// on its left. The border's own samples stand for those beyond it.
SEBU_CLONES void SplitRowMovedBack(const uint8_t* __restrict above, const uint8_t* __restrict uv, uint8_t* __restrict u,
                                   uint8_t* __restrict v, size_t count, uint16_t quarters) {
  // The four weights add up to 16, so the sum is at most 4080 and fits 16 bits, and adding 8
  // rounds to the nearest. With `quarters` = 1 they are 9 for the sample itself, 3 each for left
  // and above, and 1 for the corner; with 2, each is 4.
  const uint16_t own = 4 - quarters;
  const auto mix = [=](size_t left, size_t x) {
    const uint16_t sum = own * own * uv[x] + own * quarters * (uv[left] + above[x]) + quarters * quarters * above[left];
    return static_cast<uint8_t>((sum + 8) / 16);
  };
  u[0] = mix(0, 0);
  v[0] = mix(1, 1);
  // U and V alternate, so the left neighbour of the same colour lies two places back, not one.
  for (size_t x = 1; x < count; ++x) {
    u[x] = mix(2 * x - 2, 2 * x);
    v[x] = mix(2 * x - 1, 2 * x + 1);
  }
}

template <typename Sample>
void Pack(const PlanarFrame& frame, const PortPlanes& planes) {
  const auto samples = [](const uint8_t* row) { return reinterpret_cast<const Sample*>(row); };
  const uint32_t width = frame.width();
  for (uint32_t y = 0; y < planes.luma.height; ++y) {
    const Sample* from = samples(frame.y_row(std::min(y, frame.height() - 1)));
    Sample* row = reinterpret_cast<Sample*>(planes.luma.Row(y));
    // The pointers are equal when the frame has borrowed this buffer's luma through ShareLuma.
    // That is done for 8 bits only, where ToPort changes nothing, so the copy can be left out.
    if (from != row) std::transform(from, from + width, row, [](Sample sample) { return ToPort(sample); });
    // Repeats the sample from the port's row, which is already shifted for 10 bits; the frame's
    // own is not.
    if (width < planes.luma.width) std::fill(row + width, row + planes.luma.width, row[width - 1]);
  }
  for (uint32_t y = 0; y < planes.chroma.height; ++y) {
    const uint32_t from = std::min(y, frame.chroma_height() - 1);
    Sample* row = reinterpret_cast<Sample*>(planes.chroma.Row(y));
    InterleaveRow(samples(frame.u_row(from)), samples(frame.v_row(from)), row, frame.chroma_width());
    // The plane's width counts U and V samples together. Reaching back by two repeats the last
    // pair in order; reaching back by one would put U into V.
    for (uint32_t x = 2 * frame.chroma_width(); x < planes.chroma.width; ++x) row[x] = row[x - 2];
  }
  planes.Finish();
}

template <typename Sample>
void UnpackLuma(const brel::Plane& luma, PlanarFrame& frame) {
  const auto samples = [](uint8_t* row) { return reinterpret_cast<Sample*>(row); };
  for (uint32_t y = 0; y < frame.height(); ++y) {
    const Sample* row = samples(luma.Row(y));
    Sample* to = samples(frame.y_row(y));
    if (to != row) std::transform(row, row + frame.width(), to, [](Sample sample) { return ToClip(sample); });
  }
}

template <typename Sample>
void Unpack(const PortPlanes& planes, PlanarFrame& frame) {
  const auto samples = [](uint8_t* row) { return reinterpret_cast<Sample*>(row); };
  UnpackLuma<Sample>(planes.luma, frame);
  for (uint32_t y = 0; y < frame.chroma_height(); ++y) {
    SplitRow(samples(planes.chroma.Row(y)), samples(frame.u_row(y)), samples(frame.v_row(y)), frame.chroma_width());
  }
}

// The library enlarges colour from the top left corner, and luma from the middle: by a factor f, the colour lies
// (f - 1) / 2 of its own samples too far up and left.
void UnpackEnlarged(const PortPlanes& planes, Scale scale, PlanarFrame& frame) {
  // Scale counts halves, so the shift of (f - 1) / 2 samples equals (scale - 2) / 4: one quarter
  // for a factor of 1.5 (0.25 samples) and two quarters for 2 (0.5 samples).
  const uint32_t quarters = static_cast<uint32_t>(scale) - static_cast<uint32_t>(Scale::kNone);
  UnpackLuma<uint8_t>(planes.luma, frame);
  for (uint32_t y = 0; y < frame.chroma_height(); ++y) {
    SplitRowMovedBack(planes.chroma.Row(y == 0 ? 0 : y - 1), planes.chroma.Row(y), frame.u_row(y), frame.v_row(y),
                      frame.chroma_width(), quarters);
  }
}

}  // namespace

// Half size is chosen for large frames, but only if the clip reaches its minimum without being
// extended. 1280x720 is exactly the usual area and stays at full size, while 1280x722 goes to
// half. 490x1900 exceeds the area too, but is narrower than 498 and so stays at full size.
Motion UsualMotion(uint32_t width, uint32_t height) {
  if (!FitsIn(width, height, kMaxFullResLongSide, kMaxFullResShortSide)) return Motion::kHalf;
  const uint32_t port_width = RoundUp(width, 2), port_height = RoundUp(height, 2);
  const bool half_serves = port_width >= kMinHalfResWidth && port_height >= kMinHalfResHeight;
  return half_serves && port_width * port_height > kMaxUsualFullResArea ? Motion::kHalf : Motion::kFull;
}

Status ChoosePort(uint32_t width, uint32_t height, Motion motion, HostPortDesc& port) {
  const auto too_large = [&](auto... rest) {
    return Failure("frames of ", width, "x", height, " are too large", rest...);
  };
  if (!FitsIn(width, height, kMaxLongSide, kMaxShortSide)) {
    return too_large("; the most is ", kMaxLongSide, "x", kMaxShortSide, " or ", kMaxShortSide, "x", kMaxLongSide);
  }
  if (motion == Motion::kHalf) {
    // The minimum is applied before the rounding, so the smallest port is 512x256. A height of
    // 1080 becomes 1088.
    port = Nv12Port(RoundUp(std::max(width, kMinHalfResWidth), kHalfResBlock),
                    RoundUp(std::max(height, kMinHalfResHeight), kHalfResBlock));
    return {};
  }
  port = Nv12Port(RoundUp(std::max(width, kMinWidth), 2), RoundUp(std::max(height, kMinHeight), 2));
  // The area is that of the port, after rounding. 1920x1088 passes the test of the sides but has
  // 2088960 pixels, more than 2073600, and is refused; 1904x1088 has 2071552 and passes. `port` is
  // already overwritten when this fails.
  if (!FitsIn(width, height, kMaxFullResLongSide, kMaxFullResShortSide) ||
      uint32_t{port.width} * port.height > kMaxFullResArea) {
    return too_large(" for --motion full; the most is 1920x1080 or 1080x1920");
  }
  return {};
}

Status ChooseScalingPorts(uint32_t width, uint32_t height, Scale scale, HostPortDesc& in_port, HostPortDesc& out_port) {
  const auto too_large = [&](auto... limit) {
    return Failure("frames of ", width, "x", height, " are too large to be enlarged; ", limit...);
  };
  if (std::max(width, height) > kMaxSideToScale) return too_large("the longest side is ", kMaxSideToScale);
  if (!FitsIn(Scaled(width, scale), Scaled(height, scale), kMaxLongSide, kMaxShortSide)) {
    return too_large("the most that can come out is ", kMaxLongSide, "x", kMaxShortSide, " or ", kMaxShortSide, "x",
                     kMaxLongSide);
  }
  const uint32_t step = scale == Scale::kTwo ? 2 : 4;  // so that both ports are even
  // At 1.5, a width of 200 grows in steps of 4 to 344, since 340 would come out as 510 and 344
  // gives 516. Rounding up cannot break the limits checked above: the largest sides they let
  // through, 2432 and 1440 at 1.5 or 1920 and 1080 at 2, are multiples of the step already.
  const auto extend = [&](uint32_t side, uint32_t min_scaled_side) {
    side = RoundUp(side, step);
    while (Scaled(side, scale) < min_scaled_side) side += step;
    return static_cast<uint16_t>(side);
  };
  in_port = BrelPort(extend(width, kMinScaledWidth), extend(height, kMinScaledHeight));
  out_port = BrelPort(Scaled(in_port.width, scale), Scaled(in_port.height, scale));
  return {};
}

// The allowance shrinks as the rate rises, and a bound belongs to the slower step: at a factor of
// 2, exactly 30 frames/s still gets the largest area. A scale other than kTwo is answered as 1.5.
uint32_t MaxAreaForNewFrames(Scale scale, double in_rate) {
  if (scale == Scale::kTwo) return in_rate <= 30 ? 1876598 : in_rate <= 45 ? 921600 : 518400;
  return in_rate <= 45 ? 2979840 : 1458000;
}

void PackFrame(const PlanarFrame& frame, const HostPortDesc& port, uint8_t* buffer) {
  (frame.bits() == 8 ? Pack<uint8_t> : Pack<uint16_t>)(frame, PortPlanes(port, buffer));
}

// The enlarged path does not look at the frame's bits, so such a frame has to have 8. The
// const_cast is there for PortPlanes; the buffer's rows are only read here.
void UnpackFrame(const uint8_t* buffer, const HostPortDesc& port, Scale scale, PlanarFrame& frame) {
  const PortPlanes planes(port, const_cast<uint8_t*>(buffer));
  if (scale != Scale::kNone) return UnpackEnlarged(planes, scale, frame);
  (frame.bits() == 8 ? Unpack<uint8_t> : Unpack<uint16_t>)(planes, frame);
}

// 10-bit luma cannot be shared, because the port's words are shifted by 6 and the clip's are not.
// A frame that borrows has its luma rows inside `buffer`, so the buffer has to outlive that use.
void ShareLuma(uint8_t* buffer, const HostPortDesc& port, PlanarFrame& frame) {
  const brel::Plane luma = PortPlanes(port, buffer).luma;
  if (frame.bits() == 8) frame.BorrowLuma(luma.data, luma.stride);
}

}  // namespace host
