// Per-block fields with known contents, in the shape of the algorithm's arrays.
//
//   test::Field<mv_t_> vectors(rows, cols, test::PanVectors(8, -4));
//   SEBU_clip_mvy(vectors.desc(), 63);
#pragma once

#include <functional>

#include "support/buffers.h"
#include "zod_mv.h"

namespace test {

// The element of block (row, col).
template <class T>
using FieldMaker = std::function<T(int row, int col)>;

// Owns exactly its rows, each of 256 elements.
template <class T>
class Field {
 public:
  Field(int rows, int cols, uint8_t fill = 0)
      : bytes_(sizeof(T) * kMvRowElements * rows, fill),
        desc_{.data = bytes_.data(), .rows = static_cast<int16_t>(rows), .cols = static_cast<int16_t>(cols)} {}
  Field(int rows, int cols, const FieldMaker<T>& make) : Field(rows, cols) { Fill(make); }

  void Fill(const FieldMaker<T>& make) {
    for (int row = 0; row < rows(); ++row) {
      for (int col = 0; col < cols(); ++col) at(row, col) = make(row, col);
    }
  }

  int rows() const { return desc_.rows; }
  int cols() const { return desc_.cols; }
  T& at(int row, int col) const { return desc_.at<T>(row, col); }
  MvArrDesc_s* desc() { return &desc_; }
  const MvArrDesc_s* desc() const { return &desc_; }

  // What lies behind the columns counts, too.
  bool operator==(const Field& other) const {
    return bytes_.size() == other.bytes_.size() && std::memcmp(bytes_.data(), other.bytes_.data(), bytes_.size()) == 0;
  }

 private:
  Buffer bytes_;
  MvArrDesc_s desc_;
};

// Also makes the two bytes of a map's block.
constexpr mv_t_ Vector(int x, int y) { return {static_cast<int8_t>(x), static_cast<int8_t>(y)}; }

inline FieldMaker<mv_t_> PanVectors(int x, int y) {
  return [=](int, int) { return Vector(x, y); };
}

// (x, y) in the size x size blocks from (top, left) on; zero around them.
inline FieldMaker<mv_t_> SquareVectors(int top, int left, int size, int x, int y) {
  return [=](int row, int col) {
    return row >= top && row < top + size && col >= left && col < left + size ? Vector(x, y) : mv_t_{};
  };
}

// Components from -limit to limit, one vector for each region of region_rows x region_cols blocks.
inline FieldMaker<mv_t_> RandomVectors(uint32_t seed, int limit, int region_rows = 1, int region_cols = 1) {
  return [=](int row, int col) {
    const uint32_t place = (seed << 16) + row / region_rows * kMvRowElements + col / region_cols;
    const uint32_t scattered = place * 2654435761u;
    Random random((scattered ^ scattered >> 15) * 2246822519u);
    const int x = random.Between(-limit, limit);
    return Vector(x, random.Between(-limit, limit));
  };
}

}  // namespace test
