// An image together with its page-aligned memory, exactly as large as its planes.
#pragma once

#include <cstdio>
#include <cstdlib>
#include <vector>

#include "support/buffers.h"
#include "zox/image.h"

namespace test {

// A stride of 0 means tightly packed. A layout that cannot be built ends the program.
inline image_fmt_desc_t DescOf(image_fmt_t fmt, uint32_t width, uint32_t height, uint32_t stride = 0,
                               uint32_t scanlines = 0) {
  image_fmt_desc_t desc;
  const int status = stride == 0 ? image_fmt_get_desc_tp_(fmt, width, height, &desc)
                                 : image_fmt_get_desc_(fmt, width, height, stride, scanlines, true, &desc);
  if (status != ZOX_OK) {
    std::fprintf(stderr, "no layout for format %u at %ux%u\n", fmt, width, height);
    std::abort();
  }
  return desc;
}

inline buf_desc_t BufDescOf(const Buffer& buffer) {
  return {.fd = BUF_DESC_NO_FD, .addr = buffer.address(), .size = static_cast<uint32_t>(buffer.size())};
}

struct OwnedImage {
  explicit OwnedImage(const image_fmt_desc_t& desc, uint8_t fill = 0)
      : memory(image_fmt_desc_get_total_plane_size(&desc), fill) {
    const buf_desc_t buf = BufDescOf(memory);
    if (image_init(&image, &desc, &buf) != ZOX_OK) std::abort();
  }
  OwnedImage(const OwnedImage&) = delete;
  OwnedImage& operator=(const OwnedImage&) = delete;

  const image_plane_intf_t* planes() const { return &image.plane_intf; }
  uint8_t* Row(uint32_t plane, uint32_t y) const {
    return image_get_plane_ptr(&image, plane) + size_t{y} * image.fmt_desc.planes[plane].stride;
  }
  void Randomize(uint32_t seed) const { Random(seed).Fill(memory.data(), memory.size()); }
  std::vector<uint8_t> Bytes() const { return {memory.begin(), memory.end()}; }

  Buffer memory;
  image_t image{};
};

}  // namespace test
