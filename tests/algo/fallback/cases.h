// The fields on which the fallback kernels are tested and timed; unless said, those of a 1920 x 1080 frame.
#pragma once

#include "algo/fallback/border_search.h"
#include "algo/fallback/fallback_sebu.h"
#include "algo/kernels/image_stats.h"
#include "support/block_fields.h"

namespace test::fallback {

using namespace zod::algo;
using Stats = Field<sad_comps_t>;

constexpr int kRows = 135;
constexpr int kCols = 240;
constexpr black_border_coords_t kAllBlocks = {0, kRows - 1, 0, kCols - 1};
constexpr uint16_t kBothPassed = kInfoBwdPassed | kInfoFwdPassed;

// The backward vectors lead back.
inline VectorPair ForwardMotion(const FieldMaker<mv_t_>& forward, int rows = kRows, int cols = kCols) {
  return {Vectors(rows, cols, [&](int r, int c) { return Reversed(forward(r, c)); }), Vectors(rows, cols, forward)};
}

// The obvious form of a window's sum.
template <class Value>
int SumAround(const Words& grid, int row, int col, int reach, Value value) {
  int sum = 0;
  for (int r = row - reach; r <= row + reach; ++r) {
    for (int c = col - reach; c <= col + reach; ++c) sum += grid.Contains(r, c) ? value(r, c) : 0;
  }
  return sum;
}

// Each bit has its own density in each patch of blocks, and behind the last column all are set.
inline Words RandomWords(int rows, int cols, Random& random) {
  Words words(rows, cols, uint16_t{0xFFFF});
  const FieldMaker<mv_t_> patches[] = {RandomVectors(random.Byte(), 127, 9, 11),
                                       RandomVectors(random.Byte(), 127, 13, 7)};
  words.Fill([&](int r, int c) {
    uint16_t word = 0;
    for (int bit = 0; bit < 16; ++bit) {
      const mv_t_ patch = patches[bit % 2](r, c);
      word |= (random.Byte() < static_cast<uint8_t>(patch.x * (bit + 1) + patch.y)) << bit;
    }
    return word;
  });
  return words;
}

// All arguments of the local fallback update. The working fields begin dirty.
struct Update {
  // A slow pan with texture in every fourth block, and a rectangle from block (10, 20) on where nothing matches.
  Update(int bad_rows, int bad_cols, int rows = kRows, int cols = kCols)
      : info(rows, cols, kBothPassed),
        flags(rows, cols),
        aux(rows, cols, [](int r, int c) { return (r + c) % 4 == 0; }),
        mv(UniformMotion(rows, cols, Mv(-5, 3))),
        backup(rows, cols, uint16_t{0xABCD}),
        snapshot(backup),
        copy(UniformMotion(rows, cols, Mv(99, 99))) {
    for (const auto& [r, c] : Rectangle(10, 9 + bad_rows, 20, 19 + bad_cols)) {
      info(r, c) = 0;
      flags(r, c) = kPrjBwdLargeSad | kPrjFwdLargeSad;
    }
  }

  void Run(decltype(UpdateLocalFbk)* update = UpdateLocalFbk) {
    update(info.desc(), flags.desc(), aux.desc(), backup.desc(), snapshot.desc(), mv.fwd.desc(), mv.bwd.desc(),
           copy.fwd.desc(), copy.bwd.desc(), &config, &factor, &escalate, large_motion, edges, mean_fwd.x, mean_fwd.y,
           mean_bwd.x, mean_bwd.y, 128);
  }

  Words info, flags, aux;
  VectorPair mv;
  Words backup, snapshot;
  VectorPair copy;
  McConfig config = DefaultConfig();
  int32_t factor = 0;
  int32_t escalate = 1;
  int32_t large_motion = 0;
  int32_t edges = 8100;
  mv_t_ mean_fwd = {};
  mv_t_ mean_bwd = {};
};

// A textured picture in `box` and black around it, with its block statistics.
struct BorderedFrame {
  BorderedFrame(int width, int height, black_border_coords_t box, int black = 16)
      : frame(width, height), stats((height + 7) / 8, (width + 7) / 8) {
    frame.FillLuma([&](int x, int y) {
      return y >= box.top && y <= box.bottom && x >= box.left && x <= box.right ? 90 + (7 * x + 13 * y) % 64 : black;
    });
    Measure();
  }

  void Measure() {
    ComputeBlockStats(frame.buf()->luma, *frame.dim(), *stats.desc(), {0, frame.height() / 8});
    ClearOuterBlockStats(*frame.dim(), *stats.desc());
  }

  black_border_coords_t Detect(const McConfig& config, const Stats& previous,
                               decltype(black_border_detect_seq)* detect = black_border_detect_seq) const {
    black_border_coords_t box;
    detect(&box, nullptr, 1, nullptr, previous.desc(), frame.buf(), stats.desc(), frame.dim(), &config);
    return box;
  }

  AlgoFrame frame;
  Stats stats;
};

}  // namespace test::fallback
