#include "host/frame_layout.h"

#include <algorithm>
#include <cstring>

#include "host/session.h"
#include "zox/memory/align.h"

namespace host {
namespace {

// The library's limits, in either orientation. Above the full-resolution size it works out motion
// at half size, and the minimum then holds for the halves.
constexpr uint32_t kMaxLongSide = 3840;
constexpr uint32_t kMaxShortSide = 2160;
constexpr uint32_t kMaxFullResLongSide = 1920;
constexpr uint32_t kMaxFullResShortSide = 1088;
constexpr uint32_t kMaxFullResArea = 1920 * 1080;  // beyond it, at full resolution, frames are only repeated
constexpr uint32_t kMinWidth = 250;
constexpr uint32_t kMinHeight = 122;

bool FitsIn(uint32_t width, uint32_t height, uint32_t long_side, uint32_t short_side) {
  return std::max(width, height) <= long_side && std::min(width, height) <= short_side;
}

size_t LumaRowOffset(const HostPortDesc& port, uint32_t row) { return size_t{port.stride} * row; }
size_t ChromaRowOffset(const HostPortDesc& port, uint32_t row) { return LumaRowOffset(port, port.scanlines + row); }

void InterleaveRow(const uint8_t* __restrict u, const uint8_t* __restrict v, uint8_t* __restrict uv, size_t count) {
  for (size_t x = 0; x < count; ++x) {
    uv[2 * x] = u[x];
    uv[2 * x + 1] = v[x];
  }
}

void SplitRow(const uint8_t* __restrict uv, uint8_t* __restrict u, uint8_t* __restrict v, size_t count) {
  for (size_t x = 0; x < count; ++x) {
    u[x] = uv[2 * x];
    v[x] = uv[2 * x + 1];
  }
}

}  // namespace

Status ChoosePort(uint32_t width, uint32_t height, HostPortDesc& port) {
  if (!FitsIn(width, height, kMaxLongSide, kMaxShortSide)) {
    return Failure("frames of ", width, "x", height, " are too large; the most is ", kMaxLongSide, "x", kMaxShortSide,
                   " or ", kMaxShortSide, "x", kMaxLongSide);
  }
  const uint32_t scale = FitsIn(width, height, kMaxFullResLongSide, kMaxFullResShortSide) ? 1 : 2;
  const auto extend = [&](uint32_t side, uint32_t min_side) {
    return static_cast<uint16_t>(std::max(zox::AlignUp(side, 2), scale * min_side));
  };
  port = Nv12Port(extend(width, kMinWidth), extend(height, kMinHeight));
  return {};
}

bool NeedsForcedHalfRes(const HostPortDesc& port) {
  return FitsIn(port.width, port.height, kMaxFullResLongSide, kMaxFullResShortSide) &&
         uint32_t{port.width} * port.height > kMaxFullResArea;
}

void PackFrame(const PlanarFrame& frame, const HostPortDesc& port, uint8_t* nv12) {
  for (uint32_t y = 0; y < port.height; ++y) {
    uint8_t* row = nv12 + LumaRowOffset(port, y);
    std::memcpy(row, frame.y_row(std::min(y, frame.height() - 1)), frame.width());
    std::fill(row + frame.width(), row + port.width, row[frame.width() - 1]);
  }
  for (uint32_t y = 0; y < port.height / 2u; ++y) {
    uint8_t* row = nv12 + ChromaRowOffset(port, y);
    const uint32_t from = std::min(y, frame.chroma_height() - 1);
    InterleaveRow(frame.u_row(from), frame.v_row(from), row, frame.chroma_width());
    for (uint32_t x = 2 * frame.chroma_width(); x < port.width; ++x) row[x] = row[x - 2];
  }
}

void UnpackFrame(const uint8_t* nv12, const HostPortDesc& port, PlanarFrame& frame) {
  for (uint32_t y = 0; y < frame.height(); ++y)
    std::memcpy(frame.y_row(y), nv12 + LumaRowOffset(port, y), frame.width());
  for (uint32_t y = 0; y < frame.chroma_height(); ++y) {
    SplitRow(nv12 + ChromaRowOffset(port, y), frame.u_row(y), frame.v_row(y), frame.chroma_width());
  }
}

}  // namespace host
