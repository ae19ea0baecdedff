// Frame interpolation from its definition, pixel by pixel: the oracle of the fast code, with which it shares nothing.
#pragma once

#include <algorithm>
#include <cstdlib>
#include <vector>

#include "algo/interp/interp_case.h"

namespace test {

// Predicts the pixels of a picture between two frames twice, from the next and from the previous
// frame, and mixes the results. Draw goes line by line: it fills two lines of predictions, lets
// Weight divide the mix by their gradients and Spread find the share of the unmoved frames, and
// Blend joins them. vector_route selects different rules at edges and in the blocks IsInner
// accepts. The case is held by reference and must outlive the object.
class PlainInterpolation {
 public:
  PlainInterpolation(const InterpCase& given, bool vector_route)
      : given_(given),
        vector_route_(vector_route),
        width_(given.prev.width()),
        height_(given.prev.height()),
        rows_(given.backward.rows),
        cols_(given.backward.cols) {}

  void Draw(const AlgoFrame& out) const {
    const Side next = {given_.next, given_.backward, 256 - given_.t}, prev = {given_.prev, given_.forward, given_.t};
    // Whole block columns, even where the frame is narrower, since BoxGradient may read up to
    // index 8 * cols_ - 1.
    std::vector<int> from_next(8 * cols_), from_prev(8 * cols_);
    for (int y = 0; y < height_; ++y) {
      // Both lines must be complete before mixing: Weight reads up to five pixels to the right of
      // x.
      for (int x = 0; x < 8 * cols_; ++x) {
        from_next[x] = PredictLuma(next, x, y);
        from_prev[x] = PredictLuma(prev, x, y);
      }
      for (int x = 0; x < width_; ++x) {
        const int weight = Weight(from_next, from_prev, x, y), factor = Spread(given_.fallback, &mv_t_::x, x, y);
        out.luma(x, y) =
            Blend(weight, factor, from_next[x], from_prev[x], next.frame.luma(x, y), prev.frame.luma(x, y));
        if (x % 2 != 0 || y % 2 != 0) continue;
        // One luma pixel of even x and y settles weight and factor for both bytes of an
        // interleaved chroma pair.
        for (int byte : {x, x + 1}) {
          out.chroma(byte, y / 2) =
              Blend(weight, factor, PredictChroma(next, byte, y / 2), PredictChroma(prev, byte, y / 2),
                    next.frame.chroma(byte, y / 2), prev.frame.chroma(byte, y / 2));
        }
      }
    }
  }

 private:
  struct Side {
    const AlgoFrame& frame;
    const Vectors& vectors;
    int scale;
  };

  struct Place {
    int x, y, fx, fy;
  };

  bool IsInner(int r, int c) const { return r > 0 && r < rows_ - 1 && c >= 2; }

  Place CandidatePlace(const Side& side, int r, int c, int dy, int dx) const {
    const bool exists = r + dy >= 0 && r + dy < rows_ && c + dx >= 0 && c + dx < cols_;
    const int from_col = exists ? c + dx : c;
    const mv_t_ vector = side.vectors(exists ? r + dy : r, from_col);
    // In 1/256 pixel: vector.x = 3 at scale 128 gives -384, split into -2 whole pixels and 32/64,
    // that is -1.5.
    const int x = -vector.x * side.scale, y = -vector.y * side.scale;
    Place place = {8 * c + (x >> 8), 8 * r + (y >> 8), (x >> 2) & 63, (y >> 2) & 63};

    const bool line_rules = vector_route_ && IsInner(r, c);
    const bool minds_right = !line_rules || from_col == width_ / 8 - 1;
    // Odd rows count as the next even one: at height 1080 the bound is 133, so rows 133 and 134
    // mind the bottom and row 132 does not.
    const bool minds_bottom = !line_rules || r + r % 2 >= height_ / 8 - 2;
    const bool crosses = (minds_right && place.x + 8 > width_) || (minds_bottom && place.y + 8 > height_);
    if (line_rules && crosses) return {8 * c, 8 * r, 0, 0};
    if (minds_right && place.x + 8 >= width_) place.fx = 0;
    if (minds_bottom && place.y + 8 >= height_) place.fy = 0;
    return place;
  }

  // The three weights of a direction add up to 2 * size: for at = 3 of 8 they are 5, 8 and 3.
  // Hence the divisors 256 for luma and 64 for chroma.
  static int Ramp(int side, int at, int size) { return side < 0 ? size - at : side == 0 ? size : at; }

  int PredictLuma(const Side& side, int x, int y) const {
    int sum = 0;
    for (int dy = -1; dy <= 1; ++dy) {
      for (int dx = -1; dx <= 1; ++dx) {
        const Place at = CandidatePlace(side, y / 8, x / 8, dy, dx);
        const auto pixel = [&](int right, int down) {
          return side.frame.luma(std::clamp(at.x + x % 8 + right, 0, width_ - 1),
                                 std::clamp(at.y + y % 8 + down, 0, height_ - 1));
        };
        // Down first, then across, each rounded on its own; the other order could give other
        // values.
        const int left = ((64 - at.fy) * pixel(0, 0) + at.fy * pixel(0, 1) + 32) >> 6;
        const int right = ((64 - at.fy) * pixel(1, 0) + at.fy * pixel(1, 1) + 32) >> 6;
        sum += (((64 - at.fx) * left + at.fx * right + 32) >> 6) * Ramp(dy, y % 8, 8) * Ramp(dx, x % 8, 8);
      }
    }
    return sum / 256;
  }

  int PredictChroma(const Side& side, int byte, int y) const {
    int sum = 0;
    for (int dy = -1; dy <= 1; ++dy) {
      for (int dx = -1; dx <= 1; ++dx) {
        const Place at = CandidatePlace(side, y / 4, byte / 8, dy, dx);
        // The two halvings part at negative odd rows: -3 becomes -2 by the shift and -1 by the
        // division.
        const int line = std::clamp((vector_route_ ? at.y >> 1 : at.y / 2) + y % 4, 0, height_ / 2 - 1);
        const int pair = std::clamp((at.x >> 1) + byte % 8 / 2, 0, (width_ - 1) / 2);
        sum += side.frame.chroma(2 * pair + byte % 2, line) * Ramp(dy, y % 4, 4) * Ramp(dx, byte % 8 / 2, 4);
      }
    }
    return sum / 64;
  }

  // Interpolates between four corners, the block's own value being the bottom right one; at i = j
  // = 0 the upper left neighbour's value comes out whole.
  static int Spread(const Vectors& map, int8_t mv_t_::*byte, int x, int y) {
    const int r = y / 8, c = x / 8, i = y % 8, j = x % 8;
    const int own = map(r, c).*byte;
    const int top_left = r > 0 && c > 0 ? map(r - 1, c - 1).*byte : own;
    const int left = ((8 - i) * top_left + i * (map(r, std::max(c - 1, 0)).*byte)) / 8;
    const int right = ((8 - i) * (map(std::max(r - 1, 0), c).*byte) + i * own) / 8;
    return ((8 - j) * left + j * right) / 8;
  }

  int BoxGradient(const std::vector<int>& line, int x) const {
    const int last = vector_route_ && (width_ - 1) % 128 != 0 ? width_ - 1 : 8 * cols_ - 1;
    int sum = 0;
    // Nothing left of 17 counts, so the sum is 0 up to x = 12.
    for (int u = std::max(x - 4, 17); u <= x + 4 && u < last; ++u) sum += std::abs(line[u - 1] - line[u + 1]);
    return std::min(sum >> 1, 255);
  }

  int Weight(const std::vector<int>& from_next, const std::vector<int>& from_prev, int x, int y) const {
    const int next = Spread(given_.blend, &mv_t_::x, x, y), prev = Spread(given_.blend, &mv_t_::y, x, y);
    if (!IsInner(y / 8, x / 8)) return vector_route_ && next + prev == 0 ? 1 : next;
    const small_object_controls_t& gains = given_.config.interp;
    const int difference = BoxGradient(from_next, x) - BoxGradient(from_prev, x);
    // With next = prev = 32, weight_gain 4, grad_gain 2 and a difference of 20, gain is 64 and
    // step 20, so the weight falls from 32 to 12.
    const int gain = std::min(std::min(next, prev) * gains.weight_gain >> 2, 64) * gains.grad_gain;
    const int step = std::min(gain * std::abs(difference) / 64, 64);
    return std::clamp(difference > 0 ? next - step : next + step, 0, next + prev);
  }

  uint8_t Blend(int weight, int factor, int predicted_next, int predicted_prev, int next, int prev) const {
    // A factor of 0 leaves this moved part alone, 64 only the still one.
    const int moved = (weight * predicted_next + (64 - weight) * predicted_prev + 32) / 64;
    const int still = (given_.t_lfb * next + (256 - given_.t_lfb) * prev) / 256;
    return static_cast<uint8_t>((moved * (64 - factor) + still * factor + 32) / 64);
  }

  const InterpCase& given_;
  const bool vector_route_;
  const int width_, height_, rows_, cols_;
};

}  // namespace test
