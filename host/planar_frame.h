// An 8-bit 4:2:0 frame as a clip holds it: the Y, U and V planes one after the other, without padding.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

namespace host {

class PlanarFrame {
 public:
  PlanarFrame(uint32_t width, uint32_t height)
      : width_(width), height_(height), bytes_(luma_size() + 2 * chroma_size()) {}

  uint32_t width() const { return width_; }
  uint32_t height() const { return height_; }
  uint32_t chroma_width() const { return (width_ + 1) / 2; }
  uint32_t chroma_height() const { return (height_ + 1) / 2; }

  uint8_t* data() { return bytes_.data(); }
  const uint8_t* data() const { return bytes_.data(); }
  size_t size() const { return bytes_.size(); }

  uint8_t* y_row(uint32_t row) { return data() + size_t{row} * width_; }
  uint8_t* u_row(uint32_t row) { return data() + luma_size() + size_t{row} * chroma_width(); }
  uint8_t* v_row(uint32_t row) { return u_row(row) + chroma_size(); }
  const uint8_t* y_row(uint32_t row) const { return const_cast<PlanarFrame*>(this)->y_row(row); }
  const uint8_t* u_row(uint32_t row) const { return const_cast<PlanarFrame*>(this)->u_row(row); }
  const uint8_t* v_row(uint32_t row) const { return const_cast<PlanarFrame*>(this)->v_row(row); }

  bool operator==(const PlanarFrame& other) const { return width_ == other.width_ && bytes_ == other.bytes_; }

 private:
  size_t luma_size() const { return size_t{width_} * height_; }
  size_t chroma_size() const { return size_t{chroma_width()} * chroma_height(); }

  uint32_t width_;
  uint32_t height_;
  std::vector<uint8_t> bytes_;
};

}  // namespace host
