// The projection kernels written the obvious way, block by block: the oracle of the tests, the yardstick of the bench.
#pragma once

#include <algorithm>
#include <array>
#include <cstdlib>
#include <tuple>

#include "algo/refine/plain_refine.h"
#include "support/block_fields.h"

namespace plain_project {

using namespace test;
using plain_refine::Bit;
using plain_refine::IsZero;
using plain_refine::Length;
using plain_refine::SetBit;

// All that the kernels read and write. The maps have the cover weight in the low byte.
struct Output {
  // The members are initialized in the order of their declaration, so box can use width and
  // height. The box is inclusive on all sides. The cross-check runs last, as it needs cfg and
  // fills info.
  Output(const VectorPair& vectors, uint32_t t)
      : rows(vectors.bwd.rows),
        cols(vectors.bwd.cols),
        width(8 * cols),
        height(8 * rows),
        box{0, height - 1, 0, width - 1},
        t(t),
        source(vectors),
        projected(UniformMotion(rows, cols)),
        info(rows, cols),
        snapshot(rows, cols),
        flags(rows, cols),
        raw(rows, cols),
        blend(rows, cols) {
    plain_refine::CrossCheck(source, info, cfg.xchk8);
  }

  int rows;
  int cols;
  int width;
  int height;
  black_border_coords_t box;
  int t;
  McConfig cfg = DefaultConfig();
  VectorPair source;
  VectorPair projected;
  Words info;
  Words snapshot;
  Words flags;
  Words raw;
  Words blend;
};

// The part of a vector component covered at phase t of 256, rounded with halves going up. At t =
// 100 a component of 32 gives 20 for dir 0 (19.5) and 13 for dir 1 (12.5).
inline int Way(const Output& s, int dir, int component) { return (128 + (dir ? s.t : 256 - s.t) * component) >> 8; }

// Moves one vector to the block where its centre lands and keeps it there if it ranks before the
// vector already held.
inline void ProjectBlock(Output& s, int dir, int r, int c) {
  const auto rank = [](bool passed, mv_t_ v) {
    // The lowest rank wins: passed vectors first, then shorter ones, then by the bytes of y and x.
    // The last two settle equal lengths, so the result doesn't depend on the order of the blocks.
    return std::tuple(!passed, v.x * v.x + v.y * v.y, uint8_t(v.y), uint8_t(v.x));
  };
  const mv_t_ v = s.source[dir](r, c);
  // At t = 0 a dir 0 vector with x = 32 takes column 3 to (28 + 32) >> 3 = 7. The shift rounds
  // down, so a centre left of the frame gets a negative column and is rejected below.
  const int tr = (8 * r + 4 + Way(s, dir, v.y)) >> 3, tc = (8 * c + 4 + Way(s, dir, v.x)) >> 3;
  if (!s.info.Contains(tr, tc)) return;
  uint16_t& there = s.info(tr, tc);
  const bool passed = Bit(s.info(r, c), 11 + dir);
  // An equal rank leaves the holder in place. Equal vectors from two blocks never meet here, as
  // they land as far apart as they started.
  if (Bit(there, 2 * dir) && rank(Bit(there, 2 * dir + 1), s.projected[dir](tr, tc)) <= rank(passed, v)) return;
  s.projected[dir](tr, tc) = v;
  SetBit(there, 2 * dir);
  SetBit(there, 2 * dir + 1, passed);
  // The flag comes from the block that the vector left, not from the one it reaches.
  SetBit(s.flags(tr, tc), 7 + dir, Bit(s.info(r, c), 7 + dir));
}

// From the last block to the first, since the order must not matter.
inline void Project(Output& s) {
  for (int dir : {0, 1}) s.info.ForEach([&](int r, int c) { ProjectBlock(s, dir, s.rows - 1 - r, s.cols - 1 - c); });
}

// Steps back along each vector and marks the block in map if the vector found there differs
// enough. Bits 0 and 1 are the reliable marks of the two directions, bits 2 and 3 the unreliable
// ones.
inline void FindDivergence(Output& s, int dir, Field<uint8_t>& map) {
  const OcclusionConfig& p = s.cfg.occlusion;
  const auto box = p.OCCLU_EN_BORDER_OCCL ? s.box : black_border_coords_t{0, s.height - 1, 0, s.width - 1};
  const int top = box.top / 8, bottom = box.bottom / 8, left = box.left / 8, right = box.right / 8;
  for (int r = top; r <= bottom; ++r) {
    for (int c = left; c <= right; ++c) {
      const mv_t_ v = s.source[dir](r, c);
      // At t = 0 both directions step by their whole vector; Way would give 0 for dir 1.
      const int y = 8 * r + 4 - (s.t ? Way(s, dir, v.y) : v.y), x = 8 * c + 4 - (s.t ? Way(s, dir, v.x) : v.x);
      bool reliable = Bit(s.info(r, c), 11 + dir);
      // If the 8 by 8 area reached isn't wholly inside the box there is nothing to compare, and
      // the block is marked on its own reliability alone.
      if (y - 4 >= 8 * top && y + 4 <= 8 * (bottom + 1) && x - 4 >= 8 * left && x + 4 <= 8 * (right + 1)) {
        const mv_t_ o = s.source[dir](y >> 3, x >> 3);
        const int by_length = Length(v.x, v.y) * p.OCCLU_L1_NORM_SCALE >> p.OCCLU_L1_NORM_SHIFT;
        // The minimum is applied last, so it wins if it is larger than the maximum.
        const int threshold = std::max<int>(std::min<int>(by_length, p.OCCLU_MAX_DIV_THR), p.OCCLU_MIN_DIV_THR);
        // A vector that goes further along the same direction is no divergence: for v = (8, 0), o
        // = (12, 0) gives 96 > 64 and is skipped.
        if (Length(o.x - v.x, o.y - v.y) <= threshold || o.x * v.x + o.y * v.y > v.x * v.x + v.y * v.y) continue;
        reliable &= Bit(s.info(y >> 3, x >> 3), 11 + dir);
      }
      map(r, c) |= (reliable ? 1 : 4) << dir;
    }
  }
}

// The elements with one of `bits` in the window around (r, c).
template <class T>
int Count(const Field<T>& field, int r, int c, int reach, int bits) {
  // Positions outside the field count as nothing, and an element with several of the bits counts
  // once.
  int count = 0;
  for (int y = r - reach; y <= r + reach; ++y) {
    for (int x = c - reach; x <= c + reach; ++x) count += field.Contains(y, x) && (field(y, x) & bits) != 0;
  }
  return count;
}

// Turns the marks into cover bits by a weighted vote over 5 by 5 blocks. The neighbours' info is
// read only for bits 11 and 12, which aren't written here, so the order of the blocks doesn't
// matter.
inline void Consolidate(Output& s, const Field<uint8_t>& map) {
  const OcclusionConfig& p = s.cfg.occlusion;
  s.info.ForEach([&](int r, int c) {
    if (map(r, c) == 0) return;
    const auto score = [&](int dir) {
      return Count(map, r, c, 2, 1 << dir) * p.OCCLU_REL_MV_WEIGHT +
             Count(map, r, c, 2, 4 << dir) * p.OCCLU_UNREL_MV_WEIGHT;
    };
    const int s0 = score(0), s1 = score(1), p0 = Count(s.info, r, c, 2, 0x800), p1 = Count(s.info, r, c, 2, 0x1000);
    uint16_t& word = s.info(r, c);
    // Equal scores take this branch. If p0 > p1 then nothing is set, since the other branch is no
    // longer tried.
    if (s1 >= p.OCCLU_CONSOLIDATION_THR && s1 >= s0 && !Bit(word, 6)) {
      if (p0 <= p1) SetBit(word, s.t ? 10 : 6);
    } else if (s0 >= p.OCCLU_CONSOLIDATION_THR && s0 >= s1 && !Bit(word, 5) && p1 <= p0) {
      SetBit(word, s.t ? 9 : 5);
    }
  });
}

inline void CoverMap(Output& s) {
  Field<uint8_t> map(s.rows, s.cols);
  for (int dir : {0, 1}) FindDivergence(s, dir, map);
  Consolidate(s, map);
  // FixOcclusions and FixOverlays decide by this copy, so the bits they set in info don't
  // influence later blocks.
  s.snapshot = s.info;
}

// Gives marked blocks without a passed vector the reverse of the other direction's vector: the
// projected one if there is one, else the source vector at the block that the full vector points
// to.
inline void FixOcclusions(Output& s) {
  for (int dir : {0, 1}) {
    s.info.ForEach([&](int r, int c) {
      const uint16_t word = s.snapshot(r, c);
      if (!Bit(word, 6 - dir) || Bit(word, 2 * dir + 1)) return;
      const int tr = (8 * r + 4 + s.source[dir](r, c).y) >> 3, tc = (8 * c + 4 + s.source[dir](r, c).x) >> 3;
      const bool other_occupied = Bit(word, 2 - 2 * dir);
      if (!other_occupied && !s.info.Contains(tr, tc)) return;
      s.projected[dir](r, c) = Reversed(other_occupied ? s.projected[1 - dir](r, c) : s.source[1 - dir](tr, tc));
      SetBit(s.info(r, c), 2 * dir);
    });
  }
}

// The inverse of ProjectBlock: column 7 with x = 32 at t = 0 leads back to (60 - 32) >> 3 = 3. The
// result may lie outside the frame, so callers check it.
inline std::pair<int, int> Origin(Output& s, int dir, int r, int c) {
  const mv_t_ v = s.projected[dir](r, c);
  return {(8 * r + 4 - Way(s, dir, v.y)) >> 3, (8 * c + 4 - Way(s, dir, v.x)) >> 3};
}

inline void FillAndMark(Output& s) {
  const ProjectionConfig& p = s.cfg.projection;
  for (int dir : {0, 1}) {
    s.info.ForEach([&](int r, int c) {
      // An empty block takes its own source vector and flag, but its occupied bit stays clear.
      if (!Bit(s.info(r, c), 2 * dir)) {
        s.projected[dir](r, c) = s.source[dir](r, c);
        SetBit(s.flags(r, c), 7 + dir, Bit(s.info(r, c), 7 + dir));
      }
      if (!Bit(s.info(r, c), 6 - dir)) return;
      const auto [tr, tc] = Origin(s, dir, r, c);
      if (!s.info.Contains(tr, tc) || !Bit(s.info(tr, tc), 11 + dir)) return;
      const mv_t_ v = s.projected[dir](r, c), o = s.source[dir](tr, tc);
      // The allowed difference grows with the length of the vector.
      if (Length(v.x - o.x, v.y - o.y) >= p.PRJ_L1_NORM_OFFSET + (Length(v.x, v.y) >> p.PRJ_L1_NORM_SHIFT)) {
        SetBit(s.info(r, c), 15);
      }
    });
  }
}

inline int MedianOf(std::array<std::pair<int, int>, 9> values_and_weights) {
  int total = 0;
  for (auto [value, weight] : values_and_weights) total += weight;
  // Without weights the loop below would stop at once and return the smallest value instead of the
  // centre.
  if (total == 0) return values_and_weights[4].first;
  std::sort(values_and_weights.begin(), values_and_weights.end());
  int i = 0;
  // Stops where the running weight reaches half the total, rounded up: nine weights of 1 need 5,
  // which is the fifth value.
  for (int sum = values_and_weights[0].second; sum < (total + 1) / 2;) sum += values_and_weights[++i].second;
  return values_and_weights[i].first;
}

inline void Median(Output& s) {
  const ProjectionConfig& p = s.cfg.projection;
  for (int dir : {0, 1}) {
    // The window reads unfiltered vectors, so a result never feeds its neighbours.
    const Vectors copy = s.projected[dir];
    copy.ForEach([&](int r, int c) {
      if (r == 0 || c == 0 || r == s.rows - 1 || c == s.cols - 1 || Bit(s.info(r, c), 2 * dir + 1)) return;
      std::array<std::pair<int, int>, 9> xs, ys;
      for (int i = 0; i < 9; ++i) {
        const int y = r + i / 3 - 1, x = c + i % 3 - 1;
        const int weight = Bit(s.info(y, x), 2 * dir + 1) ? p.PRJ_REL_MV_WEIGHT : p.PRJ_UNREL_MV_WEIGHT;
        xs[i] = {copy(y, x).x, weight};
        ys[i] = {copy(y, x).y, weight};
      }
      // x and y are filtered apart, so the result can be a vector that no neighbour has.
      s.projected[dir](r, c) = Mv(MedianOf(xs), MedianOf(ys));
    });
  }
}

inline void FixOverlays(Output& s) {
  for (int dir : {0, 1}) {
    s.info.ForEach([&](int r, int c) {
      const uint16_t word = s.snapshot(r, c);
      // An unmarked block with a passed vector is left alone.
      if (!Bit(word, 6 - dir) && !Bit(word, 10 - dir) && Bit(word, 2 * dir) && Bit(word, 2 * dir + 1)) return;
      const auto [tr, tc] = Origin(s, dir, r, c);
      if (!s.info.Contains(tr, tc) || Length(s.projected[dir](r, c).x, s.projected[dir](r, c).y) <= 8) return;
      bool hit = false;
      for (int i = 0; i < 9; ++i) {
        const int y = tr + i / 3 - 1, x = tc + i % 3 - 1;
        // Looks for a still, passed block in the 3 by 3 window around the origin, which may reach
        // over the edge of the frame.
        hit |= Bit(s.snapshot.Nearest(y, x), 11 + dir) && IsZero(s.source[dir].Nearest(y, x));
      }
      if (!hit) return;
      if (dir == 0) {
        s.info(r, c) = (s.info(r, c) | 0x20) & ~0x440;
        // Tells the pass for dir 1 that dir 0 had a hit here, so dir 0 must run first. If both
        // hit, the block becomes still and counts as passed in both directions.
        SetBit(s.flags(r, c), 5);
      } else if (Bit(s.flags(r, c), 5)) {
        s.projected.bwd(r, c) = s.projected.fwd(r, c) = {};
        s.info(r, c) |= 0x0A;
      } else {
        s.info(r, c) = (s.info(r, c) | 0x40) & ~0x220;
      }
    });
  }
}

inline void Factors(Output& s) {
  // Overwrites the copy made by CoverMap, so FixOverlays has to run before this step. Counting in
  // the copy keeps new marks from spreading in the loop below.
  s.snapshot = s.info;
  s.info.ForEach([&](int r, int c) {
    if (s.snapshot(r, c) & 0x660) return;
    const int uncover = Count(s.snapshot, r, c, 1, 0x220), cover = Count(s.snapshot, r, c, 1, 0x440);
    if (uncover >= s.cfg.blend.BLENDWGT_OCCL_THR && uncover > cover) SetBit(s.info(r, c), 9);
    if (cover >= s.cfg.blend.BLENDWGT_OCCL_THR && cover > uncover) SetBit(s.info(r, c), 10);
  });
  s.raw.Fill([&](int r, int c) {
    // A 5 by 5 window counts at most 25, so the halved indices run from 0 to 12. The new marks are
    // included.
    const int v = s.cfg.blend.blend_wgt_table[Count(s.info, r, c, 2, 0x220) / 2][Count(s.info, r, c, 2, 0x440) / 2];
    return (64 - v) | v << 8;
  });
}

inline void Modulate(Output& s) {
  s.blend.Fill([&](int r, int c) {
    const int cover = s.raw(r, c) & 0xFF, uncover = s.raw(r, c) >> 8;
    // A weight of 64 at phase 256 gives index 16, the highest; at phase 128 it gives 8.
    const int v = s.cfg.blend.blend_norm_table[(cover * s.t + 128) >> 10][(uncover * (256 - s.t) + 128) >> 10];
    return v | (64 - v) << 8;
  });
}

}  // namespace plain_project
