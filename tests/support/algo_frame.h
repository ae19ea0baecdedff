// Pixels in the algorithm's records. Each plane is an allocation of its own with exactly the visible rows, so that the
// address sanitizer sees a read before or behind it.
//
//   AlgoFrame   both planes at a stride that the modules accept; a pixel is luma(x, y)
//   Luma        one plane without padding that can be copied, for kernels on the block grid; a pixel is (y, x)
#pragma once

#include <algorithm>
#include <functional>
#include <vector>

#include "support/buffers.h"
#include "zod_algo_desc.h"
#include "zox/memory/align.h"

namespace test {

using PixelMaker = std::function<int(int x, int y)>;  // the low byte counts

class AlgoFrame {
 public:
  // `stride` 0: the width rounded up to 128.
  AlgoFrame(int width, int height, uint8_t fill = 0, uint32_t stride = 0) {
    const uint32_t rows = height;
    if (stride == 0) stride = zox::AlignUp(width, kFrameAlign);
    luma_ = Buffer(stride * rows, fill);
    chroma_ = Buffer(stride * (rows / 2), fill);
    img_.desc.dim = {stride, static_cast<uint32_t>(width), rows, rows, 2 * zox::DivUp(rows, 16), stride * rows};
    img_.frame = {.luma = luma_.data(), .chroma = chroma_.data()};
  }

  void FillLuma(const PixelMaker& make) { Fill(luma_, height(), make); }
  void FillChroma(const PixelMaker& make) { Fill(chroma_, height() / 2, make); }
  // The padding, too.
  void FillRandom(uint32_t seed) {
    Random random(seed);
    random.Fill(luma_.data(), luma_.size());
    random.Fill(chroma_.data(), chroma_.size());
  }

  int width() const { return static_cast<int>(dim()->width); }
  int height() const { return static_cast<int>(dim()->height); }
  int stride() const { return static_cast<int>(dim()->stride); }
  uint8_t& luma(int x, int y) const { return luma_[y * stride() + x]; }
  uint8_t& chroma(int x, int y) const { return chroma_[y * stride() + x]; }

  const FrameBufDim* dim() const { return &img_.desc.dim; }
  const FrameBuf* buf() const { return &img_.frame; }
  zod_algo_img_t* img() { return &img_; }

 private:
  void Fill(const Buffer& plane, int rows, const PixelMaker& make) {
    for (int y = 0; y < rows; ++y) {
      for (int x = 0; x < width(); ++x) plane[y * stride() + x] = static_cast<uint8_t>(make(x, y));
    }
  }

  Buffer luma_, chroma_;
  zod_algo_img_t img_ = {};
};

// Noise to begin with. It counts as staged, so that both forms of a kernel take it.
class Luma {
 public:
  Luma() = default;
  Luma(int width, int height, uint32_t noise_seed) : width(width), height(height), pixels_(width * height) {
    Random(noise_seed).Fill(pixels_.data(), pixels_.size());
  }

  uint8_t& operator()(int y, int x) { return pixels_[y * width + x]; }
  int operator()(int y, int x) const { return pixels_[y * width + x]; }

  // The edge pixels repeat.
  Luma MovedBy(int dx, int dy) const {
    Luma moved = *this;
    for (int y = 0; y < height; ++y) {
      for (int x = 0; x < width; ++x) {
        moved(y, x) = (*this)(std::clamp(y - dy, 0, height - 1), std::clamp(x - dx, 0, width - 1));
      }
    }
    return moved;
  }

  FrameBuf* frame() { return &(frame_ = {.luma = pixels_.data(), .staged = staged}); }
  FrameBufDim* dim() {
    const uint32_t w = width, h = height;
    return &(dim_ = {.stride = w, .width = w, .height = h, .scanlines = h, .luma_size = w * h});
  }

  int width = 0;
  int height = 0;
  uint8_t staged = 1;

 private:
  std::vector<uint8_t> pixels_;
  FrameBuf frame_ = {};
  FrameBufDim dim_ = {};
};

}  // namespace test
