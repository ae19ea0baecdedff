// The obvious forms of the kernels on vector fields, for the tests and the benchmark.
#pragma once

#include <algorithm>
#include <cstdlib>

#include "support/fields.h"

namespace test::plain {

// The maker refers to the field, which must live and stay unclipped until the maker has been used.
inline FieldMaker<mv_t_> Clipped(const Vectors& field, int width, int height, black_border_coords_t box) {
  return [=, &field](int r, int c) {
    const bool in_box = r >= box.top / 8 && r < (box.bottom + 8) / 8 && c >= box.left / 8 && c < (box.right + 8) / 8;
    const black_border_coords_t bounds = in_box ? box : black_border_coords_t{0, height - 1, 0, width - 1};
    const auto clip = [](int component, int block, int first, int last) {
      // Keeps the block with a margin of 8 pixels inside the bounds, yet always allows zero: block
      // 20 with first = 140 may move back by 12, so 40 becomes 12.
      return -std::clamp(-component, std::min(0, first - (8 * block - 8)), std::max(0, last + 1 - (8 * block + 16)));
    };
    return Mv(clip(field(r, c).x, c, bounds.left, bounds.right), clip(field(r, c).y, r, bounds.top, bounds.bottom));
  };
}

// A full vector stays if its distance to the doubled half vector, |dx| + |dy|, is at most the
// threshold.
inline FieldMaker<mv_t_> Agreed(const Vectors& full, const Vectors& half, int threshold) {
  return [&full, &half, threshold](int r, int c) {
    const int x = 2 * half(r / 2, c / 2).x, y = 2 * half(r / 2, c / 2).y;
    if (std::abs(x - full(r, c).x) + std::abs(y - full(r, c).y) <= threshold) return full(r, c);
    return Mv(std::clamp(x, -127, 127), std::clamp(y, -127, 127));
  };
}

inline FieldMaker<mv_t_> Negated(const Vectors& field) {
  return [&field](int r, int c) { return Mv(-field(r, c).x, -field(r, c).y); };
}

// The limit must not be negative, as std::clamp needs ordered bounds.
inline FieldMaker<mv_t_> LimitedInY(const Vectors& field, int limit) {
  return [&field, limit](int r, int c) { return Mv(field(r, c).x, std::clamp<int>(field(r, c).y, -limit, limit)); };
}

inline FieldMaker<mv_t_> Medians(const Vectors& fine) {
  return [&fine](int r, int c) {
    int x[16], y[16];
    for (int i = 0; i < 16; ++i) {
      const int row = 4 * r + i / 4, col = 4 * c + i % 4;
      const mv_t_ vector = row < fine.rows && col < fine.cols ? fine(row, col) : mv_t_{};
      x[i] = vector.x;
      y[i] = vector.y;
    }
    std::sort(x, x + 16);
    std::sort(y, y + 16);
    // The lower of the two middle values, for x and y separately: eight zeros and eight fives give
    // 0.
    return Mv(x[7], y[7]);
  };
}

}  // namespace test::plain
