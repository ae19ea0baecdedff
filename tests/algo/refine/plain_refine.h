// The refinement kernels written the obvious way, block by block: the oracle of the tests, the yardstick of the bench.
#pragma once

#include <algorithm>
#include <cstdlib>
#include <vector>

#include "algo/core/blk_info.h"
#include "support/block_fields.h"

namespace plain_refine {

using namespace test;
using Sads = Field<sad_comps_t>;

// Direction 0 refines blocks of next by searching prev, direction 1 blocks of prev by searching
// next.
struct Frames {
  Luma prev;
  Luma next;
};

// All that the kernels read and write.
struct Pair {
  // Members are initialised in declaration order, so rows, cols and mv32 must stay ahead of the
  // fields sized from them. The coarse grid is rounded up: 29 rows give 8. before starts at {9,
  // 9}, so no block counts as still until a caller changes it. The frames stay empty for the
  // caller to fill.
  explicit Pair(const VectorPair& vectors)
      : rows(vectors.bwd.rows),
        cols(vectors.bwd.cols),
        mv(vectors),
        mv32(UniformMotion((rows + 3) / 4, (cols + 3) / 4)),
        before(UniformMotion(rows, cols, {9, 9})),
        info(rows, cols),
        info32(mv32.bwd.rows, mv32.bwd.cols),
        stats{Sads(rows, cols), Sads(rows, cols)},
        zero(rows, cols),
        match(rows, cols) {
    // Each coarse vector is the top left one of its 4 by 4 group. Rounding up keeps this in range:
    // with 29 rows the last group starts at row 28.
    for (int dir : {0, 1}) mv32[dir].Fill([&](int r, int c) { return mv[dir](4 * r, 4 * c); });
  }

  // The flag is read at each call, so changing it later switches the frames for the kernels too.
  Frames& frames8() { return cfg.ref8.EN_MVR_FULLRES_NO_OVERLAP ? full : half; }

  int rows;
  int cols;
  McConfig cfg = DefaultConfig();
  VectorPair mv;
  VectorPair mv32;
  VectorPair before;
  Words info;
  Words info32;
  Sads stats[2];  // by direction: of the next frame, of the previous frame
  // c1 is the SAD without motion, c2 the smaller one of a shift by a pixel left or right, c3 the
  // same for up and down.
  Sads zero;
  // The self SAD of the matched block, stored crosswise: c0 belongs to direction 1 and c1 to
  // direction 0.
  Sads match;
  Frames full;
  Frames half;
  Frames quarter;
  // When set, the zero count of the overlay test and the crosshair thresholds ignore before.
  bool first_frame = false;
};

inline int Length(int x, int y) { return std::abs(x) + std::abs(y); }
inline bool IsZero(mv_t_ v) { return v.x == 0 && v.y == 0; }
inline bool Bit(uint16_t word, int bit) { return (word >> bit & 1) != 0; }
// Clears the bit first, so passing false resets it; the other bits stay.
inline void SetBit(uint16_t& word, int bit, bool on = true) { word = (word & ~(1 << bit)) | on << bit; }

inline void CrossCheck(VectorPair& mv, Words& info, const CrossCheckConfig& x) {
  const int s = x.BLK_SIZE_LOG2;
  info.ForEach([&](int r, int c) {
    for (int dir : {0, 1}) {
      const mv_t_ v = mv[dir](r, c);
      // Moves the block centre by the vector and finds the block it lands in. With s = 3, column 2
      // and v.x = 13 give (16 + 4 + 13) >> 3 = 4. The shift rounds down, so a point left of the
      // picture gives a negative column, which Contains rejects.
      const int tr = ((r << s) + (1 << s) / 2 + v.y) >> s, tc = ((c << s) + (1 << s) / 2 + v.x) >> s;
      const mv_t_ o = mv[1 - dir].Nearest(tr, tc);
      const int tolerance = x.THR_OFFSET + (Length(v.x, v.y) * x.L1_NORM_SCALE >> 4);
      // Matching vectors point opposite ways, so their sum is near zero: (13, 0) and (-12, 1)
      // leave a length of 2. The tolerance grows with the vector, by L1_NORM_SCALE sixteenths of
      // its length. Bit 11 holds the verdict of direction 0, bit 12 that of direction 1.
      SetBit(info(r, c), 11 + dir, info.Contains(tr, tc) && Length(v.x + o.x, v.y + o.y) <= tolerance);
    }
  });
}

// Checks no bounds; callers clamp or skip blocks so that both squares lie inside their pictures.
inline int Sad(const Luma& a, int ay, int ax, const Luma& b, int by, int bx, int size) {
  int sum = 0;
  for (int y = 0; y < size; ++y) {
    for (int x = 0; x < size; ++x) sum += std::abs(a(ay + y, ax + x) - b(by + y, bx + x));
  }
  return sum;
}

// Measures texture: the block against itself moved by one pixel down, right and both, taking the
// largest. A flat block gives 0. The compared square is one pixel smaller, so all reads stay
// within size by size.
inline int SelfSad(const Luma& a, int y, int x, int size) {
  return std::max({Sad(a, y, x, a, y + 1, x, size - 1), Sad(a, y, x, a, y, x + 1, size - 1),
                   Sad(a, y, x, a, y + 1, x + 1, size - 1)});
}

struct Candidate {
  mv_t_ v;
  int cost;
};

// Prices a neighbour's vector without looking at pixels; positions outside the field add nothing.
// Scales are in sixteenths: (8, -4) at magnitude scale 4 costs 12 * 4 >> 4 = 3. Failing the
// cross-check adds a fixed cost, and the distance to ref counts only if ref passed its own check.
inline void AddCandidate(std::vector<Candidate>& list, const Vectors& field, const Words& info, int dir, int r, int c,
                         mv_t_ ref, bool ref_passed, const RefineConfig& p) {
  if (!field.Contains(r, c)) return;
  const mv_t_ v = field(r, c);
  const bool border = r == 0 || c == 0 || r == field.rows - 1 || c == field.cols - 1;
  int cost = Length(v.x, v.y) * p.MV_MAG_COST_SCALE >> 4;
  if (!Bit(info(r, c), 11 + dir)) cost += border ? p.BORDER_FIXED_COST : p.UNREL_FIXED_COST;
  if (ref_passed) cost += Length(v.x - ref.x, v.y - ref.y) * p.MV_BIAS_COST_SCALE >> 4;
  list.push_back({v, cost});
}

struct Winner {
  bool found = false;
  mv_t_ v = {};
  int sad = 0;
  int y = 0;
  int x = 0;
};

// Returns the candidate with the lowest SAD plus cost, or found = false if none stays below 60000.
// The SAD covers 8 by 8 pixels whatever size is, so size must be at least 8 for the clamp to keep
// reads inside. Both pictures must have the same dimensions.
inline Winner Best(const std::vector<Candidate>& list, const Luma& own, const Luma& other, int y, int x, int size,
                   int shrink) {
  Winner best;
  int best_total = 60000;
  for (const Candidate& candidate : list) {
    // Scales the vector down to the picture with rounding: with shrink 2, 5 becomes 1 and -3
    // becomes -1.
    const int oy = std::clamp(y + ((candidate.v.y + (1 << shrink) / 2) >> shrink), 0, own.height - size);
    const int ox = std::clamp(x + ((candidate.v.x + (1 << shrink) / 2) >> shrink), 0, own.width - size);
    const int sad = Sad(own, y, x, other, oy, ox, 8);
    // On a tie the earlier candidate stays, so the order of the list is part of the result.
    if (sad + candidate.cost >= best_total) continue;
    best_total = sad + candidate.cost;
    best = {true, candidate.v, sad, oy, ox};
  }
  return best;
}

inline void Refine32(Pair& s) {
  // Pairs of dx, dy. The own block is the seventh, so on a tie the six before it win.
  constexpr int kOffsets[13][2] = {{-1, -2}, {1, -2}, {-2, -1}, {0, -1}, {2, -1}, {-1, 0}, {0, 0},
                                   {1, 0},   {-2, 1}, {0, 1},   {2, 1},  {-1, 2}, {1, 2}};
  const RefineConfig& p = s.cfg.ref32;
  std::vector<Candidate> list;
  for (int dir : {0, 1}) {
    // Candidates come from this copy. Read from the field itself, they would include vectors
    // already refined and depend on the scan order.
    const Vectors old = s.mv32[dir];
    const Luma &own = dir ? s.quarter.prev : s.quarter.next, &other = dir ? s.quarter.next : s.quarter.prev;
    old.ForEach([&](int r, int c) {
      const int margin = (p.BLK_SIZE - p.BLK_STRIDE) / 2, y = p.BLK_STRIDE * r - margin, x = p.BLK_STRIDE * c - margin;
      // A block that sticks out of the picture is skipped and keeps its vector, unlike in
      // Refine8Block, which moves it inside.
      if (y < 0 || x < 0 || y > own.height - p.BLK_SIZE || x > own.width - p.BLK_SIZE) return;
      list.clear();
      for (const auto& [dx, dy] : kOffsets) {
        AddCandidate(list, old, s.info32, dir, r + dy, c + dx, old(r, c), Bit(s.info32(r, c), 11 + dir), p);
      }
      const Winner best = Best(list, own, other, y, x, p.BLK_SIZE, 2);
      if (best.found) s.mv32[dir](r, c) = best.v;
    });
  }
}

// Refines one fine block from its own vector and nine coarse ones. It writes only this block's
// entries and reads no fine neighbour, so blocks can go in any order. vector_form follows the
// vector kernel where it differs: self SADs over 8 pixels, small-object marks regardless of the
// setting, no shifted SADs.
inline void Refine8Block(Pair& s, int dir, int r, int c, bool vector_form, std::vector<Candidate>& list) {
  const RefineConfig& p = s.cfg.ref8;
  const Luma &own = dir ? s.frames8().prev : s.frames8().next, &other = dir ? s.frames8().next : s.frames8().prev;
  const mv_t_ old = s.mv[dir](r, c);
  const bool passed = Bit(s.info(r, c), 11 + dir);
  list.clear();
  // The own vector joins only if it passed the check, and comes first, so it wins ties.
  if (passed) list.push_back({old, Length(old.x, old.y) * p.MV_MAG_COST_SCALE >> 4});
  for (int dx : {-1, 0, 1}) {
    for (int dy : {-1, 0, 1}) {
      // Distances are measured from the own vector if it passed, otherwise from the coarse vector
      // over this block, provided that one passed.
      AddCandidate(list, s.mv32[dir], s.info32, dir, r / 4 + dy, c / 4 + dx,
                   passed ? old : s.mv32[dir].Nearest(r / 4, c / 4),
                   passed || Bit(s.info32.Nearest(r / 4, c / 4), 11 + dir), p);
    }
  }
  const int margin = (p.BLK_SIZE - p.BLK_STRIDE) / 2, last_y = own.height - p.BLK_SIZE, last_x = own.width - p.BLK_SIZE;
  // With size 8 and stride 4 the margin is 2: row 5 starts at 18, and row 0 would start at -2 and
  // is moved to 0.
  const int y = std::clamp(p.BLK_STRIDE * r - margin, 0, last_y), x = std::clamp(p.BLK_STRIDE * c - margin, 0, last_x);
  const Winner best = Best(list, own, other, y, x, p.BLK_SIZE, p.EN_MVR_FULLRES_NO_OVERLAP ? 0 : 1);

  const int size = vector_form ? 8 : p.BLK_SIZE;
  const bool small_objects = vector_form || s.cfg.fallback.FBK_SMALL_OBJ_FB_EN;
  const int distance = std::max(std::abs(best.v.x - old.x), std::abs(best.v.y - old.y));
  // From (10, 0), a best vector of (12, 0) changes nothing, (13, 1) replaces the old one, and (15,
  // 0) replaces it and also sets the mark below. The SAD stored is that of the best vector, even
  // where the old one stays.
  if (best.found && distance > 2) s.mv[dir](r, c) = best.v;
  SetBit(s.info(r, c), 7 + dir, small_objects && (!best.found || distance > 4));
  s.stats[dir](r, c).c2 = best.sad;
  s.stats[dir](r, c).c3 = SelfSad(own, y, x, size);
  // Without a match the value is 60000, which leaves the own self SAD as the smaller one in
  // SmallObjects.
  sad_comps_t& match = s.match(r, c);
  (dir ? match.c0 : match.c1) = best.found && small_objects ? SelfSad(other, best.y, best.x, size) : 60000;
  match.c2 = match.c3 = 0;
  // The SADs without motion are needed once for a block, so only direction 0 computes them.
  if (dir == 1 || !p.EN_COMPUTE_TEMP) return;
  const auto shifted = [&](int dy, int dx) { return Sad(own, y, x, other, y + dy, x + dx, size); };
  // A shift by one pixel needs room on all four sides; blocks at the edge get 0 instead.
  const bool shifts = !vector_form && y > 0 && x > 0 && y < last_y && x < last_x;
  s.zero(r, c).c1 = shifted(0, 0);
  s.zero(r, c).c2 = shifts ? std::min(shifted(0, -1), shifted(0, 1)) : 0;
  s.zero(r, c).c3 = shifts ? std::min(shifted(-1, 0), shifted(1, 0)) : 0;
}

inline void Refine8(Pair& s, bool vector_form) {
  std::vector<Candidate> list;
  s.info.ForEach([&](int r, int c) {
    for (int dir : {0, 1}) Refine8Block(s, dir, r, c, vector_form, list);
  });
}

// Has to follow Refine8, whose SADs and bits 7 and 8 it uses up. A block is marked if its best SAD
// is large against the weaker of the two textures: with t = 300, m = 200 and a factor of 2, any
// SAD from 400 on passes, if it also reaches MIN_PIX_SAD_THR.
inline void SmallObjects(Pair& s, bool vector_form) {
  const RefineConfig& p = s.cfg.ref8;
  s.info.ForEach([&](int r, int c) {
    for (int dir : {0, 1}) {
      const int64_t sad = s.stats[dir](r, c).c2, t = s.stats[dir](r, c).c3;
      const int64_t m = dir ? s.match(r, c).c0 : s.match(r, c).c1;
      const bool judged = (vector_form || s.cfg.fallback.FBK_SMALL_OBJ_FB_EN) && !Bit(s.info(r, c), 7 + dir);
      // Cleared only after judged has read it, and also for blocks that are not judged.
      SetBit(s.info(r, c), 7 + dir, false);
      if (!judged || sad < p.MIN_PIX_SAD_THR || std::min(t, m) * p.SMJ_SCALE_FACTOR > sad) continue;
      if (p.EN_SML_MARK && 2 * t <= m) continue;
      SetBit(s.info(r, c), 13 + dir);
      if (!p.EN_SML_MARK) continue;
      // The mark spreads to four neighbours, but not up into row 0 or left into column 0: block
      // (1, 1) marks only (2, 1) and (1, 2). Judging does not read these bits, so the spread
      // cannot run on.
      if (r + 1 < s.rows) SetBit(s.info(r + 1, c), 13 + dir);
      if (c + 1 < s.cols) SetBit(s.info(r, c + 1), 13 + dir);
      if (r >= 2) SetBit(s.info(r - 1, c), 13 + dir);
      if (c >= 2) SetBit(s.info(r, c - 1), 13 + dir);
    }
  });
}

inline bool Bit15Around(const Words& info, int r, int c) {
  bool any = false;
  for (int i = 0; i < 9; ++i) any |= Bit(info.Nearest(r + i / 3 - 1, c + i % 3 - 1), 15);
  return any;
}

// Also sets bits 11 and 12, so the zero vectors count as cross-checked in both directions.
inline void ZeroBlock(Pair& s, int r, int c) {
  s.mv.bwd(r, c) = s.mv.fwd(r, c) = {};
  s.info(r, c) |= 0x1800;
}

inline bool IsOverlayCandidate(const Pair& s, int r, int c) {
  const auto& p = s.cfg.interp;
  const int z = s.zero(r, c).c1, h = s.zero(r, c).c2, v = s.zero(r, c).c3;
  const int sb = s.stats[0](r, c).c2, tb = s.stats[0](r, c).c3, sf = s.stats[1](r, c).c2, tf = s.stats[1](r, c).c3;
  if (z >= p.osd_zero_sad_max) return false;
  if (p.osd_sel == 0) {
    // Standing still must beat a shift by a pixel: z = 100 with h = 250 and v = 180 passes the
    // first test, as 250 > 200, and the second if the margin is at most 80.
    return (std::max(h, v) > 2 * z || std::max(h, v) - p.osd_shift_margin_max > z) &&
           z <= std::min(h, v) - p.osd_shift_margin_min && sb > p.osd_best_sad_min;
  }
  return (tf > p.osd_self_sad_min && tb > p.osd_self_sad_min && std::max(sb, sf) > p.osd_best_sad_min) ||
         (IsZero(s.before.bwd(r, c)) && IsZero(s.before.fwd(r, c)) && sb > p.osd_best_sad_min &&
          tf > p.osd_still_self_sad_min && tb > p.osd_still_self_sad_min);
}

inline bool IsOverlayConfirmed(const Pair& s, int r, int c) {
  const auto& p = s.cfg.interp;
  const auto zeros = [&](const Vectors& field) {
    int count = 0;
    // Covers 5 rows by 9 columns around the block; past the edge the nearest block counts again.
    for (int i = 0; i < 45; ++i) count += IsZero(field.Nearest(r + i / 9 - 2, c + i % 9 - 4));
    return count;
  };
  const int now = std::min(zeros(s.mv.bwd), zeros(s.mv.fwd));
  const int before = s.first_frame ? 0 : std::min(zeros(s.before.bwd), zeros(s.before.fwd));
  const int z = s.zero(r, c).c1;
  const auto [lo, hi] = std::minmax(s.stats[0](r, c).c2, s.stats[1](r, c).c2);
  return (z <= lo && z < hi - p.osd_confirm_margin && (before >= p.osd_prev_zero_cnt || now >= p.osd_zero_cnt)) ||
         (IsZero(s.mv.bwd(r, c)) && IsZero(s.mv.fwd(r, c))) ||
         (IsZero(s.before.bwd(r, c)) && IsZero(s.before.fwd(r, c)) && now >= p.osd_still_zero_cnt &&
          z <= lo + p.osd_still_margin);
}

inline void Overlays(Pair& s) {
  const auto& p = s.cfg.interp;
  const Blocks inner = Rectangle(1, s.rows - 2, 1, s.cols - 2);
  // All marks are set before any vector is zeroed, because the confirmation counts zero vectors
  // around the block and would otherwise count those made here.
  for (auto [r, c] : inner) SetBit(s.info(r, c), 15, IsOverlayCandidate(s, r, c) && IsOverlayConfirmed(s, r, c));
  s.info.ForEach([&](int r, int c) {
    if (!Bit15Around(s.info, r, c)) return;
    const int z = s.zero(r, c).c1, lo = std::min(s.stats[0](r, c).c2, s.stats[1](r, c).c2);
    const mv_t_ b = s.mv.bwd(r, c), f = s.mv.fwd(r, c);
    const bool fast = std::abs(b.x + b.y) > p.osd_mv_mag_max || std::abs(f.x + f.y) > p.osd_mv_mag_max;
    // A marked block is zeroed outright, its neighbours only if standing still is about as good as
    // the best match.
    if (Bit(s.info(r, c), 15) || z <= lo + p.osd_clear_margin || (fast && z <= lo + p.osd_clear_margin_moving)) {
      ZeroBlock(s, r, c);
    }
  });
  // Drops bits 15 and 4 inside the outer ring; bit 15 was needed only until the zeroing was done.
  for (auto [r, c] : inner) s.info(r, c) &= 0x7FEF;
}

inline bool PatchShowsCrosshair(Pair& s, int y, int x) {
  const Luma &prev = s.full.prev, &next = s.full.next;
  const int r = (y + 4) / 8, c = (x + 4) / 8;
  int t1 = 45, t3 = 15, t4 = 30, limit1 = 8, limit2 = 8;
  if (!s.first_frame && IsZero(s.before.bwd(r, c)) && IsZero(s.before.fwd(r, c))) {
    t1 = 35, t3 = 12, t4 = 50, limit1 = 7, limit2 = 7;
  }
  // Within 8 pixels of the picture centre the test is easier. t4 is not set here, so it stays 50
  // for a block that was still before and 30 otherwise.
  if (std::abs(y + 4 - prev.height / 2) <= 8 && std::abs(x + 4 - prev.width / 2) <= 8) {
    t1 = 25, t3 = 10, limit1 = 3, limit2 = 7;
  }
  int count1 = 0, count2 = 0;
  for (int i = 0; i < 64; ++i) {
    const auto gradient = [&](const Luma& p, mv_t_ v) {
      // Starting at most at size - 9 leaves room for 8 pixels and the one beyond that the gradient
      // needs.
      const int py = std::clamp(y + v.y, 0, p.height - 9) + i / 8, px = std::clamp(x + v.x, 0, p.width - 9) + i % 8;
      return std::pair(p(py, px) - p(py, px + 1), p(py, px) - p(py + 1, px));
    };
    const auto [dx1, dy1] = gradient(next, {});
    const auto [dx2, dy2] = gradient(prev, {});
    const auto [dx3, dy3] = gradient(next, s.mv.fwd(r, c));
    const auto [dx4, dy4] = gradient(prev, s.mv.bwd(r, c));
    const int d0 = Length(dx1 - dx2, dy1 - dy2);
    // Says how much worse the gradients agree along the motion than in place. Large values in both
    // directions mean a pattern that stands still while the vectors move.
    const int da = Length(dx1 - dx4, dy1 - dy4) - d0, db = Length(dx2 - dx3, dy2 - dy3) - d0;
    // Pixels with hardly any gradient in either frame say nothing and are not counted.
    if (Length(dx1, dy1) <= 10 || Length(dx2, dy2) <= 10) continue;
    count1 += da > t1 && db > t1 && d0 < 50;
    count2 += da > t3 && db > t3 && d0 < t4;
  }
  return count1 > limit1 || count2 > limit2;
}

inline void Crosshair(Pair& s) {
  // 11 patches of 8 pixels make 88, so 44 lie on each side of the centre. The picture must be at
  // least that large. For 256 by 160, top is 36, and the first patch belongs to block row (36 + 4)
  // / 8 = 5.
  const int top = s.full.prev.height / 2 - 44, left = s.full.prev.width / 2 - 44;
  const Blocks patches = Rectangle(0, 10, 0, 10);
  for (auto [j, i] : patches) {
    if (PatchShowsCrosshair(s, top + 8 * j, left + 8 * i)) SetBit(s.info((top + 4) / 8 + j, (left + 4) / 8 + i), 15);
  }
  // A second pass, since the patch test reads vectors that ZeroBlock clears and the neighbour test
  // needs all marks. Only blocks under the patches are zeroed.
  for (auto [j, i] : patches) {
    const int r = (top + 4) / 8 + j, c = (left + 4) / 8 + i;
    if (Bit15Around(s.info, r, c)) ZeroBlock(s, r, c);
  }
  for (int r = 1; r < s.rows - 1; ++r) {
    for (int c = 1; c < s.cols - 1; ++c) SetBit(s.info(r, c), 15, false);
  }
}

}  // namespace plain_refine
