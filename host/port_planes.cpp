/*
 * Finds the luma and chroma planes in a port's buffer: a brel::Frame supplies them for compressed
 * formats, stride and scanlines for all others.
 */
#include "host/port_planes.h"

namespace host {
namespace {

// Nothing for a linear format.
std::optional<brel::Coding> CodingOf(uint32_t color_format) {
  switch (color_format) {
    case KOLO_COLOR_NV12_BREL:
    case KOLO_COLOR_NV21_BREL:
      return brel::Coding::k8Bit;
    case KOLO_COLOR_P010_BREL:
      return brel::Coding::kP010;
    case KOLO_COLOR_TP10_BREL:
      return brel::Coding::kTp10;
    default:
      return std::nullopt;
  }
}

}  // namespace

PortPlanes::PortPlanes(const HostPortDesc& port, uint8_t* buffer) {
  if (const std::optional<brel::Coding> coding = CodingOf(port.color_format)) {
    compressed_.emplace(buffer, brel::Format{*coding, /*has_chroma=*/true}, port.width, port.height);
    luma = compressed_->luma();
    chroma = compressed_->chroma();
  } else {
    luma = {buffer, port.stride, port.width, port.height, brel::Coding::k8Bit};
    // Chroma starts after all scanlines, not after the last visible row: at a height of 1080,
    // Nv12Port gives 1088 scanlines, so it starts at row 1088.
    chroma = {luma.Row(port.scanlines), port.stride, port.width, port.height / 2u, brel::Coding::k8Bit};
  }
}

void PortPlanes::Finish() const {
  if (compressed_) compressed_->Finish();
}

}  // namespace host
