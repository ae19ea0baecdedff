// The pairs of vector fields that tests and benchmarks share.
// All count as staged, so that both forms of a kernel take them.
#pragma once

#include <algorithm>
#include <cstring>
#include <utility>
#include <vector>

#include "support/algo_frame.h"
#include "support/buffers.h"
#include "support/fields.h"
#include "zod_mc_config.h"
#include "zod_mv.h"

namespace test {

using Words = Field<uint16_t>;
using Blocks = std::vector<std::pair<int, int>>;

// All four sides belong to it.
inline Blocks Rectangle(int top, int bottom, int left, int right) {
  Blocks blocks;
  for (int row = top; row <= bottom; ++row) {
    for (int col = left; col <= right; ++col) blocks.emplace_back(row, col);
  }
  return blocks;
}

inline mv_t_ Reversed(mv_t_ v) { return Mv(-v.x, -v.y); }

inline McConfig DefaultConfig() {
  McConfig config;
  zod_mc_config_setup(&config, {.strength = kMcStrengthDefault, .smart_fb_strength = 4, .local_fb_strength = 5});
  return config;
}

struct VectorPair {
  Vectors bwd;
  Vectors fwd;

  Vectors& operator[](uint32_t dir) { return dir == 0 ? bwd : fwd; }
  bool operator==(const VectorPair& other) const { return bwd == other.bwd && fwd == other.fwd; }
};

inline VectorPair UniformMotion(int rows, int cols, mv_t_ backward = {}) {
  return {Vectors(rows, cols, backward), Vectors(rows, cols, Reversed(backward))};
}

// 256 x 128: a square of 6 x 6 blocks moves 16 pixels to the right.
inline VectorPair MovingObject() {
  VectorPair pair = UniformMotion(16, 32);
  for (auto [row, col] : Rectangle(5, 10, 12, 17)) pair.bwd(row, col) = Mv(-16, 0);
  for (auto [row, col] : Rectangle(5, 10, 10, 15)) pair.fwd(row, col) = Mv(16, 0);
  return pair;
}

// 240 x 136: patches of five motions, with outliers in the forward field.
inline VectorPair Patchwork() {
  constexpr mv_t_ kMotions[] = {{0, 0}, {-6, 4}, {10, -6}, {-24, 12}, {40, 20}};
  VectorPair pair = UniformMotion(17, 30);
  pair.bwd.ForEach([&](int row, int col) {
    const int k = row / 4 + 2 * (col / 5);
    pair.bwd(row, col) = kMotions[k % 5];
    pair.fwd(row, col) = Reversed(kMotions[(k + (row * col % 7 == 0)) % 5]);
  });
  return pair;
}

// Objects that move over a ground with the vector `ground`. So many percent of the vectors are wild: zero, a little
// off, or anything from -128 to 127.
inline VectorPair ObjectsWithOutliers(int rows, int cols, mv_t_ ground, int wild_percent, Random& random) {
  VectorPair pair = UniformMotion(rows, cols, ground);
  for (int object = 0; object < 12; ++object) {
    const mv_t_ v = object % 4 == 0 ? mv_t_{} : Mv(random.Between(-40, 40), random.Between(-24, 24));
    const int top = random.Between(0, rows - 1), left = random.Between(0, cols - 1);
    for (auto [row, col] : Rectangle(top, top + rows / 6, left, left + cols / 6)) {
      if (pair.bwd.Contains(row, col)) pair.bwd(row, col) = v;
      if (pair.fwd.Contains(row + v.y / 8, col + v.x / 8)) pair.fwd(row + v.y / 8, col + v.x / 8) = Reversed(v);
    }
  }
  for (Vectors* field : {&pair.bwd, &pair.fwd}) {
    field->Fill([&](int row, int col) {
      const mv_t_ v = (*field)(row, col);
      if (random.Between(0, 99) >= wild_percent) return v;
      const mv_t_ choices[] = {{},
                               Mv(v.x + random.Between(-6, 6), v.y + random.Between(-6, 6)),
                               Mv(random.Byte(), random.Byte()),
                               Mv(random.Byte() < 128 ? -128 : 127, random.Byte() < 128 ? -128 : 127)};
      return choices[random.Between(0, 3)];
    });
  }
  return pair;
}

// What a SEBU_ kernel is given as its work area.
struct WorkArea {
  static constexpr uint32_t kSize = 16384;
  static inline uint8_t bytes[kSize];
};

}  // namespace test
