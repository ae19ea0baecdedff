// Per-block fields with known contents, in the shape of the algorithm's arrays.
//
//   test::Vectors vectors(rows, cols, test::PanVectors(8, -4));
//   SEBU_clip_mvy(vectors.desc(), 63);
#pragma once

#include <algorithm>
#include <cstring>
#include <functional>
#include <utility>
#include <vector>

#include "support/buffers.h"
#include "support/hashes.h"
#include "zod_mv.h"

namespace test {

// The element of block (row, col).
template <class T>
using FieldMaker = std::function<T(int row, int col)>;

// Owns exactly its rows, each of 256 elements. It counts as staged, so that both forms of a kernel take it.
template <class T>
class Field {
 public:
  Field() = default;
  Field(int rows, int cols, T fill = {}) : rows(rows), cols(cols), rows_(rows) {
    for (Row& row : rows_) std::fill_n(row.elements, kMvRowElements, fill);
  }
  Field(int rows, int cols, const FieldMaker<T>& make) : Field(rows, cols) { Fill(make); }

  T& operator()(int row, int col) { return rows_[row].elements[col]; }
  const T& operator()(int row, int col) const { return rows_[row].elements[col]; }
  bool Contains(int row, int col) const { return row >= 0 && row < rows && col >= 0 && col < cols; }
  const T& Nearest(int row, int col) const {
    return (*this)(std::clamp(row, 0, rows - 1), std::clamp(col, 0, cols - 1));
  }

  // Descriptors know no const: kernels that only read take the same kind.
  MvArrDesc_s* desc() const {
    desc_ = {const_cast<Row*>(rows_.data()), nullptr, staged, static_cast<int16_t>(rows), static_cast<int16_t>(cols)};
    return &desc_;
  }

  template <class Visit>
  void ForEach(Visit visit) const {
    for (int row = 0; row < rows; ++row) {
      for (int col = 0; col < cols; ++col) visit(row, col);
    }
  }

  template <class Make>
  void Fill(Make make) {
    ForEach([&](int row, int col) { (*this)(row, col) = make(row, col); });
  }

  // {row, column} of the blocks whose element satisfies `wanted`, row by row.
  template <class Wanted>
  std::vector<std::pair<int, int>> Where(Wanted wanted) const {
    std::vector<std::pair<int, int>> blocks;
    ForEach([&](int row, int col) {
      if (wanted((*this)(row, col))) blocks.emplace_back(row, col);
    });
    return blocks;
  }
  auto WithBits(unsigned bits) const {
    return Where([&](T word) { return (word & bits) != 0; });
  }

  uint32_t Hash() const { return Fnv1a(rows_.data(), sizeof(Row), sizeof(T) * cols, rows); }

  // Also compares what lies behind the last column.
  bool operator==(const Field& other) const {
    return rows_.size() == other.rows_.size() &&
           std::memcmp(rows_.data(), other.rows_.data(), sizeof(Row) * rows_.size()) == 0;
  }

  int rows = 0;
  int cols = 0;
  uint8_t staged = 1;

 private:
  struct alignas(128) Row {  // as the engines want it
    T elements[kMvRowElements];
  };

  std::vector<Row> rows_;
  mutable MvArrDesc_s desc_ = {};
};

using Vectors = Field<mv_t_>;

// Also makes the two bytes of a map's block.
inline mv_t_ Mv(int x, int y) { return {static_cast<int8_t>(x), static_cast<int8_t>(y)}; }

inline FieldMaker<mv_t_> PanVectors(int x, int y) {
  return [=](int, int) { return Mv(x, y); };
}

// (x, y) in the size x size blocks from (top, left) on; zero around them.
inline FieldMaker<mv_t_> SquareVectors(int top, int left, int size, int x, int y) {
  return [=](int row, int col) {
    return row >= top && row < top + size && col >= left && col < left + size ? Mv(x, y) : mv_t_{};
  };
}

// Components from -limit to limit, one vector for each region of region_rows x region_cols blocks.
inline FieldMaker<mv_t_> RandomVectors(uint32_t seed, int limit, int region_rows = 1, int region_cols = 1) {
  return [=](int row, int col) {
    const uint32_t place = (seed << 16) + row / region_rows * kMvRowElements + col / region_cols;
    const uint32_t scattered = place * 2654435761u;
    Random random((scattered ^ scattered >> 15) * 2246822519u);
    const int x = random.Between(-limit, limit);
    return Mv(x, random.Between(-limit, limit));
  };
}

}  // namespace test
