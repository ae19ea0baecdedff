// The kernels of motion estimation in their slow, obvious form.
#pragma once

#include <algorithm>
#include <array>
#include <cmath>

#include "algo/motion/affine_motion.h"
#include "algo/motion/motion_cases.h"
#include "support/kernel_twin.h"

namespace test::motion::plain {

// ---- Texture map ----

inline void TextureMap(const TwinCall& call) {
  for (int y = 0; y < call.height; ++y) {
    for (int x = 0; x < call.width; ++x) {
      // The reach is 2 pixels, or 1 when random is a multiple of 4, matching me_texture_dist2_en
      // in the twin. It shrinks near an edge so that no read leaves the picture; on the edge it is
      // 0 and the pixel becomes 255.
      const int room = std::min({x, y, call.width - 1 - x, call.height - 1 - y, call.random % 4 != 0 ? 2 : 1});
      const uint8_t* pixel = call.in[0] + y * call.stride + x;
      int largest = room == 0 ? 255 : 0;
      for (ptrdiff_t step = 1; step <= room; ++step) {
        for (const ptrdiff_t offset : {-step, step, -step * call.stride, step * call.stride}) {
          largest = std::max(largest, std::abs(*pixel - pixel[offset]));
        }
      }
      call.out[y * call.stride + x] = static_cast<uint8_t>(largest);
    }
  }
}

inline void TextureMapInHalves(const TwinCall& call) {
  const FrameBuf src = {const_cast<uint8_t*>(call.in[0])}, dst = {call.out};
  const FrameBufDim dim = {static_cast<uint32_t>(call.stride), static_cast<uint32_t>(call.width),
                           static_cast<uint32_t>(call.height)};
  const me_ctrl_t ctrl = {.me_texture_dist2_en = call.random % 4 != 0};
  SEBU_calc_sub_pixel_shift_image_bottom(&src, &dst, &dim, &ctrl);
  SEBU_calc_sub_pixel_shift_image_top(&src, &dst, &dim, &ctrl);
}

inline const KernelTwin kTextureTwin = {"texture map", TextureMap, TextureMapInHalves};

// ---- Low-resolution search ----

inline mv16_t_ SubPixelStep(const Level& cur, const Level& ref, int x, int y, int dx, int dy, const me_ctrl_t& ctrl) {
  // These are the Lucas-Kanade normal equations over an 8x8 window: a, d and c sum the gradient
  // products, ex and ey the pictures' difference times each gradient.
  int64_t a = 0, d = 0, c = 0, ex = 0, ey = 0;
  for (int i = 0; i < 64; ++i) {
    const int px = x + i % 8, py = y + i / 8, at = py * cur.frame.stride() + px;
    const int difference = cur.frame.luma(px, py) - ref.frame.luma(px + dx, py + dy);
    a += cur.gxx[at];
    d += cur.gyy[at];
    c += cur.gxy[at];
    ex += difference * cur.gx[at];
    ey += difference * cur.gy[at];
  }
  for (int64_t* sum : {&a, &d, &c}) *sum = (*sum + 512) >> 10;
  for (int64_t* sum : {&ex, &ey}) *sum = (*sum + 128) >> 8;
  // This is the Harris corner response with its factor in units of 1/256. A small response or a
  // zero determinant ends the step here, before the divisions by det.
  const int64_t det = a * d - c * c, response = det - ((a + d) * (a + d) * ctrl.me_lowres_corner_k >> 8);
  if (std::abs(response) < 4 * ctrl.me_lowres_corner_thr || det == 0) return {};
  // Cramer's rule. The two shifts leave a factor of 1024 / 256 = 4 and the Sobel weight divides by
  // 8, so 32 * 4 / 8 = 16 units make a pixel. A step beyond one pixel is dropped, not clamped.
  const int64_t ux = 32 * (ex * d - ey * c) / det, uy = 32 * (ey * a - ex * c) / det;
  return std::abs(ux) > 16 || std::abs(uy) > 16 ? mv16_t_{} : Mv16(ux, uy);
}

// The levels' means have kMeansPitchX8.
inline void SearchLowRes(const Level& cur, const Level& ref, const me_ctrl_t& ctrl, LowResField& out) {
  const int w = cur.frame.width(), h = cur.frame.height();
  // Blocks of 8x8 start every 4 pixels from 2 and report to cell (y + 2) / 4, so row and column 0
  // keep their content. The limit implies y <= h - 9, hence zero displacement is always a
  // candidate below.
  for (int y = 2; y + 2 < h - 6; y += 4) {
    for (int x = 2; x + 2 < w - 6; x += 4) {
      const auto sad_at = [&](const Level& other, int dx, int dy) -> int {
        return calc_mean_removed_sad_mean(&cur.frame.luma(x, y), &other.frame.luma(x + dx, y + dy), cur.frame.stride(),
                                          8, cur.means[y * kMeansPitchX8 + x],
                                          other.means[(y + dy) * kMeansPitchX8 + x + dx]);
      };
      // Comparing the block with itself moved by one pixel measures its texture. A flat block
      // gives 0, so it has no rivals and cannot be reliable.
      const int self = std::max({sad_at(cur, -1, 0), sad_at(cur, 0, -1), sad_at(cur, -1, -1), sad_at(cur, 1, -1)});
      std::vector<mv16_t_> list;
      int best_sad = 1000000, bx = 0, by = 0;
      for (int dy = -4; dy <= 4; ++dy) {
        for (int dx = -8; dx <= 8; ++dx) {
          if (y + dy < 0 || y + dy > h - 9 || x + dx < 0 || x + dx > w - 9) continue;
          const int sad = sad_at(ref, dx, dy);
          // Ties go to the smaller dy, then dx, read as unsigned bytes: 0 to 4 come before -4,
          // which counts as 252. So dx = 1 beats an equal dx = -1 although the loop meets -1
          // first.
          if (std::tuple(sad, dy & 255, dx & 255) < std::tuple(best_sad, by & 255, bx & 255)) {
            std::tie(best_sad, bx, by) = std::tuple(sad, dx, dy);
          }
          if (sad < self >> 1 && list.size() < 30) list.push_back(Mv16(dx, dy));
        }
      }
      int spread_x = 0, spread_y = 0;
      for (const mv16_t_ entry : list) {
        spread_x = std::max(spread_x, std::abs(bx - entry.x));
        spread_y = std::max(spread_y, std::abs(by - entry.y));
      }
      const mv16_t_ step = SubPixelStep(cur, ref, x, y, bx, by, ctrl), v = Mv16(16 * bx - step.x, 16 * by - step.y);
      // The window reaches 8 * 16 = 128 and 4 * 16 = 64, past these limits. A vector that they
      // change is stored but not marked reliable.
      const mv16_t_ held = Mv16(std::clamp<int>(v.x, -125, 125), std::clamp<int>(v.y, -61, 61));
      const bool reliable = spread_x + spread_y < ctrl.me_lowres_spread_thr && held == v &&
                            best_sad < (ctrl.me_lowres_sad_ratio * self) >> 3 && self > 8 * ctrl.me_lowres_texture_thr;
      out.mv((y + 2) / 4, (x + 2) / 4) = held;
      me_info_t& word = out.info((y + 2) / 4, (x + 2) / 4);
      word = (word & ~1) | reliable;
    }
  }
}

// ---- Affine fit, with the fixed controls ----

struct FitBlock {
  int y, x;
  mv16_t_ mv, pred;
  bool inlier;

  int Error() const { return Distance(pred, mv); }
  // A long prediction excuses its error: an error of 4 needs a length above 1020.
  bool Fits(int limit) const { return Error() < limit || Length(pred) > 255 * Error(); }
};

inline void KeepCommonest(std::vector<FitBlock>& blocks) {
  // Vectors fall into 32x32 bins, 8 units wide, and each of the 900 inner bins is scored with its
  // eight neighbours. A component of 20 goes to bin 2 + 16 = 18 and counts for centres 17 to 19.
  const auto near = [](const FitBlock& b, int qx, int qy) {
    return std::abs(std::clamp(b.mv.x >> 3, -16, 15) + 16 - qx) <= 1 &&
           std::abs(std::clamp(b.mv.y >> 3, -16, 15) + 16 - qy) <= 1;
  };
  size_t most = 0;
  int peak = 0;
  for (int at = 0; at < 900; ++at) {
    size_t count = 0;
    for (const FitBlock& b : blocks) count += near(b, 1 + at % 30, 1 + at / 30);
    if (count > most) std::tie(most, peak) = std::pair(count, at);
  }
  for (FitBlock& b : blocks) b.inlier = most <= blocks.size() / 4 || near(b, 1 + peak % 30, 1 + peak / 30);
}

// Returns the inliers' count and mean error.
inline std::pair<int, int> Fit(std::vector<FitBlock>& blocks, AffineModel& model) {
  using Column = std::array<__int128, 3>;
  // Least squares over (y, x, 1) for the targets y + mv.y and x + mv.x: m is the symmetric matrix,
  // right the two right-hand sides. Integers of 128 bits keep the determinants exact until they
  // become doubles.
  Column m[3] = {}, right[2] = {};
  int n = 0, sx = 0, sy = 0;
  for (const FitBlock& b : blocks) {
    if (!b.inlier) continue;
    const int p[] = {b.y, b.x, 1};
    for (int i = 0; i < 9; ++i) m[i / 3][i % 3] += p[i / 3] * p[i % 3];
    for (int i = 0; i < 6; ++i) right[i / 3][i % 3] += p[i % 3] * (i < 3 ? b.y + b.mv.y : b.x + b.mv.x);
    std::tie(n, sx, sy) = std::tuple(n + 1, sx + b.mv.x, sy + b.mv.y);
  }
  const auto det = [](Column a, Column b, Column c) {
    return static_cast<double>(a[0] * (b[1] * c[2] - b[2] * c[1]) - a[1] * (b[0] * c[2] - b[2] * c[0]) +
                               a[2] * (b[0] * c[1] - b[1] * c[0]));
  };
  const int divisor = std::max(n, 1);
  const mv16_t_ mean = Mv16(sx / divisor, sy / divisor);
  const AffineModel translation = {{1, 0, 1.f * mean.y, 0, 1, 1.f * mean.x}};
  model = translation;
  // Too few or collinear inliers give a zero determinant, and the model stays the mean
  // translation. Otherwise entry i has column i % 3 replaced by right-hand side i / 3.
  for (int i = 0; i < 6 && det(m[0], m[1], m[2]) != 0; ++i) {
    Column with[] = {m[0], m[1], m[2]};
    with[i % 3] = right[i / 3];
    model.a[i] = det(with[0], with[1], with[2]) / det(m[0], m[1], m[2]);
  }
  int affine_error = 0, translation_error = 0;
  for (FitBlock& b : blocks) {
    const float *a = model.a, y = b.y, x = b.x;
    // Outliers get a prediction too, since they may return in the next pass. Regrouping the float
    // sums can change their rounding and so the floor.
    b.pred = Mv16(std::floor((a[5] + (a[3] * y + a[4] * x)) - x), std::floor((a[2] + (a[0] * y + a[1] * x)) - y));
    affine_error += b.inlier * b.Error();
    translation_error += b.inlier * Distance(mean, b.mv);
  }
  const int ea = affine_error / divisor, et = translation_error / divisor;
  // The translation wins only if both mean errors are at most 2 and the affine one is not smaller:
  // 2 against 2 picks the translation, affine 1 against 2 stays affine.
  if (et > 2 || ea > 2 || ea < et) return {n, ea};
  model = translation;
  for (FitBlock& b : blocks) b.pred = mean;
  return {n, et};
}

// Of all blocks of a 1920 x 1080 frame's field.
inline std::array<AffineModel, 3> FitModels(const Wide& mv) {
  std::vector<FitBlock> blocks;
  mv.ForEach([&](int r, int c) { blocks.push_back({64 * r + 32 - 540, 64 * c + 32 - 960, mv(r, c)}); });
  std::array<AffineModel, 3> slots;
  int supports[3] = {};
  for (int search = 0; search < 5; ++search) {
    KeepCommonest(blocks);
    AffineModel model;
    for (int pass = 0;; ++pass) {
      const auto [n, error] = Fit(blocks, model);
      if (error < 3 || pass >= 20) break;
      int bins[64] = {}, last = 0;
      for (const FitBlock& b : blocks) {
        ++bins[std::min(b.Error(), 63)];
        bins[0] += b.Error() != 0 && b.Fits(0);
      }
      // last becomes the error that covers three quarters of the inlier count. With n = 8 and 3, 2
      // and 1 blocks in bins 0, 1 and 2, the sum reaches 6 at 2, so blocks with an error below 2
      // stay.
      for (int sum = bins[0]; last < 62 && sum < (n > 3 ? 3 * n / 4 : n);) sum += bins[++last];
      for (FitBlock& b : blocks) b.inlier = b.Fits(std::max(last, 1));
    }
    // Blocks that the model explains leave the list, so the next search finds the motion of the
    // rest. Fewer than 4 count as no support but leave it too.
    const auto explained = std::remove_if(blocks.begin(), blocks.end(), [](const FitBlock& b) { return b.Fits(5); });
    const int count = blocks.end() - explained, support = count < 4 ? 0 : count;
    blocks.erase(explained, blocks.end());
    if (support > supports[0]) {
      slots = {model, slots[0], slots[1]};
      supports[0] = support;
    } else if (support > supports[1]) {
      slots = {slots[0], model, slots[1]};
      supports[1] = support;
    } else if (support > supports[2]) {
      slots[2] = model;
      supports[2] = support;
    }
  }
  return slots;
}

// ---- Dominant translation ----

inline uint32_t CandidateSad(const AlgoFrame& source, const AlgoFrame& target, mv16_t_ v, int clip) {
  uint32_t sum = 0;
  for (int y = 16; y < source.height() - 16; ++y) {
    const uint8_t *own = &source.luma(0, y), *other = &target.luma(v.x, y + v.y);
    for (int x = 32; x < source.width() - 32; ++x) sum += std::min(std::abs(own[x] - other[x]), clip);
  }
  return sum;
}

// ---- Block search ----

struct Block {
  int SadAt(int dx, int dy) const {
    if (x + dx < 0 || x + dx >= s.source.width() - 32 || y + dy < 0 || y + dy >= s.source.height() - s.rows)
      return 100000000;
    return (s.rows == 16 ? calc_sad_16x32 : calc_sad_32x32)(&s.source.luma(x, y), &s.target.luma(x + dx, y + dy),
                                                            s.source.stride());
  }

  // The centre counts rows of the pictures.
  std::pair<mv16_t_, int> Window(int cx, int cy) const {
    std::pair best(Mv16(cx, step * cy), 100000000);
    // dy counts picture rows and step converts them to vector units, so both block heights reach 2
    // units up and down, with 3 rows of candidates at height 16 and 5 at height 32. The strict
    // comparison keeps the first of equal sums.
    for (int dy = cy - 2 / step; dy <= cy + 2 / step; ++dy) {
      for (int dx = cx - 2; dx <= cx + 2; ++dx) {
        if (const int sad = SadAt(dx, dy); sad < best.second) best = {Mv16(dx, step * dy), sad};
      }
    }
    return best;
  }

  bool Fits(int left, int top) const {
    return left >= 0 && left + 32 <= s.source.width() && top >= 0 && top + s.rows <= s.source.height();
  }

  bool Accepts(mv16_t_ t) const {
    if (!Fits(x + t.x, y + t.y / step)) return false;
    const int deviation = (s.rows == 16 ? calc_var_vrt : calc_var)(&s.source.luma(x, y), s.source.stride(), 32);
    // A deviation of 20 gives 5 at height 16 and 15 at height 32. The map raises this limit pixel
    // by pixel, and the block passes with fewer than 18 of 512 or 52 of 1024 pixels above it.
    const int threshold = std::clamp(s.rows == 16 ? 2 * deviation / 8 : 3 * deviation / 4, 1, 25);
    int count = 0;
    for (int py = y; py < y + s.rows; ++py) {
      const uint8_t *own = &s.source.luma(x, py), *other = &s.target.luma(x + t.x, py + t.y / step),
                    *map = &s.map.luma(x, py);
      for (int i = 0; i < 32; ++i) count += std::abs(other[i] - own[i]) > threshold + map[i];
    }
    return count < (s.rows == 16 ? 18 : 52);
  }

  static bool Near(mv16_t_ a, mv16_t_ b) { return std::abs(a.x - b.x) <= 2 && std::abs(a.y - b.y) <= 2; }

  std::vector<std::pair<mv16_t_, int>> Candidates() const {
    const mv16_t_ coarse = s.lowres(r / 2, c / 2), global = Mv16(4 * s.global(r, c).x, 4 * s.global(r, c).y);
    if (s.ctrl.me_lowres_cand_en) return {{coarse, 0}};
    if (s.lowres_info(r / 2, c / 2) >> 15 && s.ctrl.frme_global_lrme_en == 1) return {{coarse, 1}, {global, 1}};
    return {{global, 1}};
  }

  void Seeded(int& searches) const {
    // On the top or left edge the distance is taken to the block's own cell in out32, which still
    // holds its value from before this call.
    const auto smooth = [&](mv16_t_ v) {
      return Distance(v, s.out32(r > 0 ? r - 1 : r, c)) + Distance(v, s.out32(r, c > 0 ? c - 1 : c));
    };
    const mv16_t_ seed = s.seed32(r, c);
    mv16_t_ result = seed;
    bool changed = false;
    if (Fits(x, y)) {
      const int seed_cost = 32 * smooth(Mv16(seed.x, seed.y / step * step)) + SadAt(seed.x, seed.y / step);
      for (const auto& [k, flag] : Candidates()) {
        mv16_t_ t = seed;
        // The count is shared by all blocks of a pass. Once it exceeds the budget, later blocks
        // can only have their seed tested by Accepts.
        if (!Near(k, seed) && searches <= s.ctrl.frme_sad_budget) {
          ++searches;
          const auto [found, sad] = Window(k.x, k.y / step);
          t = found;
          // A seed outside the picture costs more than 262142, so cost alone never replaces it;
          // Accepts still can.
          if (seed_cost <= 262142 && seed_cost > sad + 32 * smooth(t)) std::tie(result, changed) = std::pair(t, true);
        }
        if (s.mode == 1 && flag == 1 && Accepts(t)) {
          std::tie(result, changed) = std::pair(t, true);
          break;
        }
      }
    }
    Store(result, [&](mv16_t_ old) { return !changed || Near(old, result); });
  }

  void FromScratch() const {
    // std::clamp needs its lower bound to be no greater than its upper one, so prepass must have
    // at least 3 rows and 3 columns.
    const int last_row = s.prepass.rows - 2, last_col = s.prepass.cols - 2;
    const mv16_t_ a = s.lowres(std::clamp(r / 2, 1, last_row), std::clamp(c / 2, 1, last_col));
    const mv16_t_ b = s.prepass(std::clamp(r, 1, last_row), std::clamp(c, 1, last_col));
    const auto search = [&](int cx, int cy) {
      const auto [t, sad] = Window(cx, cy);
      return std::pair(t, sad + (c > 0 ? 32 * Distance(t, s.out32(r, c - 1)) : 0) +
                              (r > 0 ? 32 * Distance(t, s.out32(r - 1, c)) : 0));
    };
    mv16_t_ result = a;
    for (const auto& [k, flag] : Candidates()) {
      if (!Fits(x, y)) break;
      auto reference = search(b.x / 2, b.y / 4);
      const auto by_a = search(a.x, a.y / 2), by_k = search(k.x, k.y / 2);
      if ((std::abs(a.x - b.x / 2) >= 2 || std::abs(a.y - b.y / 2) >= 2) && by_a.second < reference.second)
        reference = by_a;
      result = by_k.second < reference.second && reference.second <= 262142 ? by_k.first : reference.first;
    }
    Store(result, [](mv16_t_) { return false; });
  }

  template <class Stays>
  void Store(mv16_t_ result, Stays stays) const {
    s.out32(r, c) = result;
    for (int i = 0; i < 16; ++i) {
      const int row = 4 * r + i / 4, col = 4 * c + i % 4;
      if (s.out8.Contains(row, col)) s.out8(row, col) = stays(s.in8(row, col)) ? s.in8(row, col) : result;
    }
  }

  BlockCase& s;
  int r, c;
  int x = 32 * c, y = s.rows * r, step = 32 / s.rows;
};

inline void SearchPass(BlockCase& s, int first_row, int end_row) {
  int searches = 0;
  for (int r = first_row; r < end_row; ++r) {
    for (int c = 0; c < s.out32.cols; ++c) {
      s.ctrl.me_full_search_en&& s.rows == 16 ? Block{s, r, c}.FromScratch() : Block{s, r, c}.Seeded(searches);
    }
  }
}

inline void SearchTwoPasses(BlockCase& s) {
  // With 40 rows in out8 and 10 in out32, middle is 5: rows 4 to 9 run first, then 0 to 4. Row 4
  // runs twice, and only the second time sees the finished row 3 above it, so swapping the passes
  // can change the vectors.
  const int middle = (s.out8.rows + 7) / 8;
  SearchPass(s, middle - 1, s.out32.rows);
  SearchPass(s, 0, middle);
}

}  // namespace test::motion::plain
