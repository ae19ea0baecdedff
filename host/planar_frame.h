// A 4:2:0 frame as a clip holds it: the Y, U and V planes one after the other, without padding.
// A sample of 10 bits is the low end of a 16-bit word.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

namespace host {

class PlanarFrame {
 public:
  PlanarFrame(uint32_t width, uint32_t height, uint32_t bits = 8)
      : width_(width), height_(height), bits_(bits), bytes_(luma_size() + 2 * chroma_size()) {}

  uint32_t width() const { return width_; }
  uint32_t height() const { return height_; }
  uint32_t bits() const { return bits_; }  // 8 or 10
  uint32_t chroma_width() const { return (width_ + 1) / 2; }
  uint32_t chroma_height() const { return (height_ + 1) / 2; }
  size_t luma_row_bytes() const { return width_ * sample_bytes(); }
  size_t chroma_size() const { return chroma_row_bytes() * chroma_height(); }  // bytes of U, or of V

  // From now on the luma rows are those at `rows`, which the frame does not own, and no longer those in data().
  void BorrowLuma(uint8_t* rows, size_t stride) {
    borrowed_luma_ = rows;
    luma_stride_ = stride;
  }

  uint8_t* data() { return bytes_.data(); }
  const uint8_t* data() const { return bytes_.data(); }
  size_t size() const { return bytes_.size(); }

  uint8_t* y_row(uint32_t row) { return (borrowed_luma_ != nullptr ? borrowed_luma_ : data()) + row * luma_stride_; }
  uint8_t* u_row(uint32_t row) { return data() + luma_size() + row * chroma_row_bytes(); }
  uint8_t* v_row(uint32_t row) { return u_row(row) + chroma_size(); }
  const uint8_t* y_row(uint32_t row) const { return const_cast<PlanarFrame*>(this)->y_row(row); }
  const uint8_t* u_row(uint32_t row) const { return const_cast<PlanarFrame*>(this)->u_row(row); }
  const uint8_t* v_row(uint32_t row) const { return const_cast<PlanarFrame*>(this)->v_row(row); }

  bool operator==(const PlanarFrame& other) const { return width_ == other.width_ && bytes_ == other.bytes_; }

 private:
  size_t sample_bytes() const { return bits_ == 8 ? 1 : 2; }
  size_t chroma_row_bytes() const { return chroma_width() * sample_bytes(); }
  size_t luma_size() const { return luma_row_bytes() * height_; }

  uint32_t width_;
  uint32_t height_;
  uint32_t bits_;
  std::vector<uint8_t> bytes_;
  uint8_t* borrowed_luma_ = nullptr;
  size_t luma_stride_ = luma_row_bytes();
};

}  // namespace host
