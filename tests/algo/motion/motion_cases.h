// Pictures and fields for the kernels of motion estimation, shared by the tests and the benchmark.
#pragma once

#include <ostream>
#include <utility>
#include <vector>

#include "algo/kernels/block_metrics.h"
#include "algo/motion/block_fields.h"
#include "algo/motion/block_search.h"
#include "algo/motion/lowres_search.h"
#include "algo/motion/subpel.h"
#include "support/algo_frame.h"
#include "support/block_fields.h"
#include "support/fields.h"

// GoogleTest finds PrintTo by argument-dependent lookup, so it stands at global scope with mv16_t_
// and not in test::motion.
inline void PrintTo(mv16_t_ v, std::ostream* out) { *out << "(" << v.x << ", " << v.y << ")"; }

namespace test::motion {

using namespace zod::algo;
using Wide = Field<mv16_t_>;

// A const object without an initialiser compiles only because me_ctrl_t initialises its own
// members; this one holds those defaults.
inline const me_ctrl_t kControls;

inline AlgoFrame Painted(int width, int height, const PixelMaker& make) {
  AlgoFrame frame(width, height);
  frame.FillLuma(make);
  return frame;
}

// Two such pictures differ by a pure shift: what NoiseFrom(a, b) shows at (x, y), NoiseFrom(c, d)
// shows at (x + a - c, y + b - d).
inline PixelMaker NoiseFrom(int left, int top) {
  return [=](int x, int y) { return Noise(x + left, y + top); };
}

inline int Ramps(int x, int y) { return 7 * x + 13 * y + x * y; }

// Patches of 32x32 that are flat, striped, soft or noisy, so that matches tie, have rivals or are clear.
inline int Patchwork(int x, int y) {
  // Callers that warp the picture pass slightly negative coordinates, for which / and % round
  // towards zero. The offset makes them positive, and as a multiple of 32 it leaves the patch
  // borders in place.
  x += 256;
  y += 256;
  const int soft = (Noise(x / 2, y / 2) + Noise((x + 1) / 3, (y + 1) / 3) + Noise(x / 5, y / 4)) / 3;
  const int kinds[] = {90, x / 2 % 2 * 200, Noise(0, y), soft, soft, soft / 8, Noise(x, y), Noise(x, y) / 128 * 255};
  return kinds[Noise(x / 32, y / 32) % 8];
}

inline FieldMaker<mv16_t_> Everywhere(int x, int y) {
  return [=](int, int) { return Mv16(x, y); };
}

inline std::pair<int, int> SumOf(const Wide& field) {
  std::pair<int, int> sum;
  field.ForEach([&](int r, int c) { sum = {sum.first + field(r, c).x, sum.second + field(r, c).y}; });
  return sum;
}

inline auto Holding(const Wide& field, int x, int y) {
  return field.Where([=](mv16_t_ v) { return v == Mv16(x, y); });
}

// A picture with its gradients and box means.
struct Level {
  Level(int width, int height, const PixelMaker& make, int pitch = kMeansPitchX8)
      : frame(Painted(width, height, make)), means(pitch * height) {
    calc_gradients(frame.buf(), frame.dim(), &grad);
    SEBU_calc_mean_8x8(frame.buf()->luma, width, height, frame.stride(), means.data(), pitch, 0, 1);
  }

  AlgoFrame frame;
  std::vector<uint8_t> means;
  size_t size = frame.stride() * frame.height();
  std::vector<uint16_t> image = std::vector<uint16_t>(size);
  std::vector<int32_t> gxx = std::vector<int32_t>(size), gyy = gxx, gxy = gxx;
  // The odd filling makes a border pixel that calc_gradients leaves unwritten show up in the sums
  // of the gradient test.
  std::vector<int16_t> gx = std::vector<int16_t>(size, 0x5A5A), gy = gx;
  // These pointers lead into the vectors above, which therefore have to be declared first and must
  // not be resized later.
  me_grad_t grad = {frame.dim()->width, frame.dim()->height, frame.dim()->stride, image.data(), gxx.data(),
                    gyy.data(),         gxy.data(),          gx.data(),           gy.data()};
};

struct LowResField {
  // Sizes round up, so 137 x 23 pixels give 35 columns and 6 rows. Cells that a search skips keep
  // zero vectors and the given word.
  explicit LowResField(const AlgoFrame& frame, me_info_t word = 0)
      : mv((frame.height() + 3) / 4, (frame.width() + 3) / 4), info(mv.rows, mv.cols, word) {}
  bool operator==(const LowResField& other) const { return mv == other.mv && info == other.info; }

  Wide mv;
  Words info;
};

// All that a block search reads and writes. `rows` is a block's height in the pictures: 16 or 32.
struct BlockCase {
  // A block has 4x4 cells in in8 at either height, so a cell covers 8 columns and 4 or 8 picture
  // rows.
  BlockCase(int width, int height, const PixelMaker& from, const PixelMaker& to, int rows = 16)
      : rows(rows),
        source(Painted(width, height, from)),
        target(Painted(width, height, to)),
        map(width, height),
        in8(zox::DivUp(height * 4, rows), zox::DivUp(width, 8)) {
    calc_sub_pixel_shift_image(source.buf(), map.buf(), source.dim(), &ctrl);
  }

  // Call this after filling in8 and before each search. The seeds come from in8, the search reads
  // neighbours from out32, which must start at zero, and (-999, 999) exposes cells of out8 that
  // were never written.
  void Prepare() {
    Find_32x32_mv(in8.desc(), seed32.desc());
    out8 = Wide(in8.rows, in8.cols, Mv16(-999, 999));
    out32 = Wide(seed32.rows, seed32.cols);
  }

  // For the drivers; `rest` are the arguments after the low-resolution info.
  template <class Driver, class... Rest>
  void Call(Driver driver, Rest... rest) const {
    driver(source.buf(), target.buf(), source.dim(), map.buf(), global.desc(), nullptr, out8.desc(), out32.desc(),
           in8.desc(), seed32.desc(), nullptr, lowres.desc(), lowres_info.desc(), rest...);
  }
  void Search() const { Call(full_res_motion_estimation_DRUSKGME_3_hr_vrt_multi, prepass.desc(), &ctrl, mode); }

  int rows;
  AlgoFrame source, target, map;
  Wide in8, out8;
  Wide seed32{zox::DivUp(in8.rows, 4), zox::DivUp(in8.cols, 4)};
  Wide out32, global = seed32, prepass = seed32;
  Wide lowres{zox::DivUp(seed32.rows, 2), zox::DivUp(seed32.cols, 2)};
  Words lowres_info{lowres.rows, lowres.cols};
  me_ctrl_t ctrl;
  int mode = 1;
};

}  // namespace test::motion
