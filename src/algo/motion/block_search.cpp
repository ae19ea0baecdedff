/*
 * Finds a motion vector for each 32x32 block by comparing pixels, and derives the vectors of its
 * 8x8 blocks. SearchBlocks goes row by row, gathers one or two candidates for a block, and either
 * tests them against the seed that the block came with or searches afresh. Costs include the
 * distance to the results above and to the left, which are read from out32 while it is being
 * filled, so the order of blocks affects the outcome. Source and target may have half the rows of
 * the frame; vectors count in rows of the frame even then. The functions at the end wrap whole
 * passes or single steps.
 */
#include "algo/motion/block_search.h"

#include <algorithm>
#include <cstring>

#include "algo/kernels/column_loop.h"
#include "algo/kernels/vtcm_checks.h"
#include "zox/memory/align.h"

namespace zod::algo {
namespace {

constexpr int kSide = 32;                 // of a block, in pixels of the frame
constexpr int kParts = kSide / kMeBlock;  // 8x8 blocks along it
constexpr int kHalfRows = kSide / 2;
constexpr int kReach = 2;             // of a search; vectors that differ by no more count as alike
constexpr int kHighestCost = 262142;  // what costs more has left the picture, and is not compared

// ---- Pixels ----

// Rows of a block without gaps between them: a sum over it is one loop of whole vectors.
template <int kRows>
struct alignas(64) Packed {
  // With fewer rows than kRows the rest of the array stays unset and must not be read.
  SEBU_INLINE Packed(const uint8_t* first, ptrdiff_t stride, int rows = kRows) {
    for (int y = 0; y < rows; ++y) std::memcpy(pixels + y * kSide, first + y * stride, kSide);
  }
  uint8_t pixels[kRows * kSide];
};

template <int kRows>
SEBU_INLINE int PackedSad(const uint8_t* a, const uint8_t* b) {
  int sum = 0;
  for (int i = 0; i < kRows * kSide; ++i) sum += std::abs(a[i] - b[i]);
  return sum;
}

// The sum of the distances from one grey level. The compiler knows a SAD only between two arrays.
template <int kRows>
SEBU_INLINE int SadToLevel(const uint8_t* pixels, uint8_t level) {
  alignas(64) uint8_t flat[kRows * kSide];
  for (uint8_t& pixel : flat) pixel = level;
  return PackedSad<kRows>(pixels, flat);
}

// A place found in the target: its vector in pixels of the frame, and the sum of absolute
// differences there.
struct Match {
  mv16_t_ vector;
  int sad;
};

// A block of the source with kRows rows, and the target in which it is looked for.
template <int kRows>
struct Block {
  // 1 for pictures of full height, 2 for half. A vector's y is divided by it to reach a picture
  // row, and multiplied by it on the way back.
  static constexpr int kRowStep = kSide / kRows;  // rows of the frame for each one of the pictures

  Block(const BlockSearch& search, int row, int col)
      : source(LumaView(*search.source, *search.dim)),
        target(LumaView(*search.target, *search.dim)),
        x(col * kSide),
        y(row * kRows) {}

  // Tests against the source's size, in picture rows.
  bool FitsAt(int left, int top) const {
    return left >= 0 && left + kSide <= source.cols && top >= 0 && top + kRows <= source.rows;
  }

  LumaPlane source;
  LumaPlane target;
  int x;
  int y;
};

// The best match up to kWithin pixels of the frame from `centre`; of equal ones the upper, then the left. The last
// row and column of positions are not searched. Without any position it is the centre, with kNoMatch.
template <int kWithin, int kRows>
SEBU_CLONES Match BestMatch(const Block<kRows>& block, mv16_t_ centre) {
  // At half height a reach of 2 pixels is one picture row either way, so the window has 3 rows but
  // 5 columns.
  constexpr int kRowStep = Block<kRows>::kRowStep, kWithinRows = kWithin / kRowStep;
  const int centre_x = block.x + centre.x, centre_y = block.y + centre.y / kRowStep;
  const int left = std::max(centre_x - kWithin, 0), right = std::min(centre_x + kWithin, block.target.cols - kSide - 1);
  const int top = std::max(centre_y - kWithinRows, 0);
  const int bottom = std::min(centre_y + kWithinRows, block.target.rows - kRows - 1);
  // The returned vector is brought to whole picture rows, as a found one would be: at half height
  // a y of 5 becomes 4.
  if (left > right || top > bottom) return {Mv16(centre.x, centre.y / kRowStep * kRowStep), kNoMatch};

  const Packed<kRows> own(&block.source.At(block.y, block.x), block.source.stride);
  // A single minimum thus settles the SAD, then the upper, then the left position. The largest SAD
  // is 1024 * 255 = 261120, which fits after the shift by 8; four bits suffice for windows of up
  // to 16 positions each way, so kWithin must not exceed 7.
  int best = INT32_MAX;  // the SAD, then four bits each for the row and the column in the window
  for (int x = left; x <= right; ++x) {
    // Each column of positions is packed once with all the rows that its positions need, and a
    // step down is then just 32 bytes further on.
    const Packed<kRows + 2 * kWithinRows> others(&block.target.At(top, x), block.target.stride, kRows + bottom - top);
    for (int row = 0; row <= bottom - top; ++row) {
      best = std::min(best, PackedSad<kRows>(own.pixels, others.pixels + row * kSide) << 8 | row << 4 | (x - left));
    }
  }
  // Takes the parts apart again: with row 3, column 1 and SAD 500, the match lies at top + 3 and
  // left + 1.
  return {Mv16(left + (best & 15) - block.x, (top + (best >> 4 & 15) - block.y) * kRowStep), best >> 8};
}

// How a block's contrast becomes the difference that its pixels may have, and how many may exceed it.
struct AcceptRule {
  int scale;
  int divisor;
  int least;
  int most;
  int mismatch_limit;
  int mismatches_outside;  // what a block that leaves the picture counts as
};

// Blocks of 16 rows have settings of their own. They hold 512 pixels, so the 1500 for leaving the
// picture is more than they could ever count.
template <int kRows>
AcceptRule AcceptRuleOf(const me_ctrl_t& c) {
  if (kRows == kSide)
    return {c.frme_diff_var_scale, 4, c.frme_diff_thr_min, c.frme_diff_thr_max, c.frme_similarity_thr_32, 1000};
  return {c.frme_diff_var_scale_vrt, 8,   c.frme_diff_thr_min_vrt, c.frme_diff_thr_max_vrt,
          c.frme_similarity_thr_16,  1500};
}

// Counts the pixels that differ by more than the block's contrast and the texture at their place explain.
template <int kRows>
SEBU_CLONES int CountMismatches(const Block<kRows>& block, mv16_t_ vector, const FrameBuf& map,
                                const AcceptRule& rule) {
  constexpr int kPixels = kRows * kSide;
  const int x = block.x + vector.x, y = block.y + vector.y / Block<kRows>::kRowStep;
  // Must come before the pixels are read, as the vector may point anywhere.
  if (!block.FitsAt(x, y)) return rule.mismatches_outside;

  const ptrdiff_t stride = block.source.stride;
  const Packed<kRows> own(&block.source.At(block.y, block.x), stride), other(&block.target.At(y, x), stride);
  // The map is read with the source's stride and position, so it must be laid out like the source.
  const Packed<kRows> texture(map.luma + block.y * stride + block.x, stride);
  // The distance from level 0 is the plain sum of the pixels, which gives the mean. The distance
  // from the mean then gives the mean absolute deviation, rounded to the nearest.
  const uint8_t mean = static_cast<uint8_t>(SadToLevel<kRows>(own.pixels, 0) / kPixels);
  const int deviation = (SadToLevel<kRows>(own.pixels, mean) + kPixels / 2) / kPixels;
  // The upper limit is applied last and wins if the two contradict each other. The clamp below
  // keeps the value within a byte.
  const int allowed = std::min(std::max(rule.scale * deviation / rule.divisor, rule.least), rule.most);
  const uint8_t allowance = static_cast<uint8_t>(std::clamp(allowed, 0, UINT8_MAX));

  // In bytes and without a comparison, which would be many times slower.
  const auto least = [](uint8_t a, uint8_t b) SEBU_LAMBDA { return a < b ? a : b; };
  // 16 bits are ample for at most 1024 pixels.
  uint16_t mismatches = 0;
  for (int i = 0; i < kPixels; ++i) {
    const uint8_t a = own.pixels[i], b = other.pixels[i];
    // Larger minus smaller gives the difference without leaving bytes, and taking away no more
    // than is there keeps it from wrapping. For 90 and 70, an allowance of 6 and a texture of 9,
    // it goes 20, 14, 5 and counts once; a texture of 14 would leave 0.
    uint8_t excess = (a > b ? a : b) - least(a, b);
    excess -= least(excess, allowance);
    excess -= least(excess, texture.pixels[i]);
    mismatches += least(excess, 1);
  }
  return mismatches;
}

// ---- Vectors ----

// A field can end a block earlier than the frame does.
template <class T>
T Nearest(const MvArrDesc_s& field, int row, int col) {
  // Only the far edges are limited: row and column must not be negative, nor the field empty.
  return field.at<T>(std::min(row, field.rows - 1), std::min(col, field.cols - 1));
}

bool AreAlike(mv16_t_ a, mv16_t_ b) { return std::abs(a.x - b.x) <= kReach && std::abs(a.y - b.y) <= kReach; }

// The 8x8 vectors of a block, a row of four in a register. At the field's edge there are fewer.
class Parts {
 public:
  // Lane i is present when column left_ + i exists: in a grid 10 wide, block column 2 starts at 8
  // and has two lanes. The grid's size is applied to every field passed later, so they must match
  // it.
  Parts(const Mv16ArrDesc_s& grid, int row, int col)
      : top_(row * kParts),
        left_(col * kParts),
        rows_(std::min(kParts, grid.rows - top_)),
        present_(_mm_cmplt_epi32(_mm_setr_epi32(0, 1, 2, 3), _mm_set1_epi32(grid.cols - left_))) {}

  // Lanes beyond the edge are masked out and cannot spoil the answer.
  bool AreAllLike(const Mv16ArrDesc_s& field, mv16_t_ vector) const {
    __m128i unlike = _mm_setzero_si128();
    for (int row = 0; row < rows_; ++row) unlike |= ~Alike(Load(field, row), Four(vector));
    return _mm_movemask_epi8(unlike & present_) == 0;
  }

  void Copy(const Mv16ArrDesc_s& from, const Mv16ArrDesc_s& to) const {
    for (int row = 0; row < rows_; ++row) Store(to, row, Load(from, row));
  }

  // The same, with `vector` in place of those that are unlike it.
  void Correct(const Mv16ArrDesc_s& from, const Mv16ArrDesc_s& to, mv16_t_ vector) const {
    // Vectors within kReach of the new one stay as they are, so finer differences inside a block
    // survive.
    for (int row = 0; row < rows_; ++row) {
      const __m128i old = Load(from, row);
      Store(to, row, Select(Alike(old, Four(vector)), old, Four(vector)));
    }
  }

  void Fill(const Mv16ArrDesc_s& field, mv16_t_ vector) const {
    for (int row = 0; row < rows_; ++row) Store(field, row, Four(vector));
  }

 private:
  // Repeats the vector in all lanes, x in the lower half of each, as the fields hold it.
  static __m128i Four(mv16_t_ v) { return _mm_unpacklo_epi16(_mm_set1_epi16(v.x), _mm_set1_epi16(v.y)); }
  static __m128i Select(__m128i mask, __m128i a, __m128i b) { return (mask & a) | (~mask & b); }
  // Larger minus smaller is right as an unsigned number even where it passes 32767. The saturating
  // subtraction leaves 0 for distances up to 2, and the comparison over 32 bits demands this of x
  // and y together: distances 1 and 2 are alike, 3 and 0 are not.
  static __m128i Alike(__m128i a, __m128i b) {
    const __m128i distances = _mm_sub_epi16(_mm_max_epi16(a, b), _mm_min_epi16(a, b));
    return _mm_cmpeq_epi32(_mm_subs_epu16(distances, _mm_set1_epi16(kReach)), _mm_setzero_si128());
  }

  __m128i* Address(const Mv16ArrDesc_s& field, int row) const {
    return reinterpret_cast<__m128i*>(&field.at<mv16_t_>(top_ + row, left_));
  }
  // Reads four vectors even at the edge, so the memory of a row has to reach to a multiple of
  // four.
  __m128i Load(const Mv16ArrDesc_s& field, int row) const { return _mm_loadu_si128(Address(field, row)); }
  void Store(const Mv16ArrDesc_s& field, int row, __m128i four) const {
    // Lanes past the edge are written back with what they held.
    _mm_storeu_si128(Address(field, row), Select(present_, four, Load(field, row)));
  }

  const int top_;
  const int left_;
  const int rows_;
  const __m128i present_;
};

// The functions for a single block need this test, because Parts assumes at least one row and
// column inside the grid.
bool IsInGrid(const BlockSearch& s, int row, int col) {
  return row * kParts < s.out8->rows && col * kParts < s.out8->cols;
}

// ---- The steps ----

struct Candidates {
  // Borrows both arrays. The full search does not read may_win_at_once, which may then be null.
  const mv16_t_* vectors;
  const int32_t* may_win_at_once;
  int count;
};

// Adds at most two entries to an empty list and one to any other, so the arrays need that much
// room. A low-resolution entry covers 64 pixels, hence the halved row and column.
SEBU_INLINE void AppendCandidates(const BlockSearch& s, int row, int col, mv16_t_* vectors, int32_t* flags,
                                  int& count) {
  const me_ctrl_t& ctrl = *s.ctrl;
  const auto append = [&](mv16_t_ vector, int32_t flag) {
    vectors[count] = vector;
    flags[count++] = flag;
  };
  if (ctrl.me_lowres_cand_en) return append(Nearest<mv16_t_>(*s.lowres, row / 2, col / 2), 0);
  if (count == 0 && ctrl.frme_global_lrme_en == 1 && (Nearest<me_info_t>(*s.lowres_info, row / 2, col / 2) & kMeKept)) {
    append(Nearest<mv16_t_>(*s.lowres, row / 2, col / 2), ctrl.frme_lrme_early_accept_en);
  }
  // Global vectors count in steps of four pixels, and the candidates in pixels.
  const mv16_t_ global = Nearest<mv16_t_>(*s.global, row, col);
  append(Mv16(4 * global.x, 4 * global.y), ctrl.frme_global_early_accept_en);
}

// In the first row and column the block's own old entry stands in for the neighbour.
template <int kRows>
bool BeatsSeed(const BlockSearch& s, const Block<kRows>& block, int row, int col, const Match& match, mv16_t_ seed) {
  const auto cost = [&](const Match& m, int weight) {
    return m.sad + weight * (Distance(m.vector, s.out32->at<mv16_t_>(std::max(row - 1, 0), col)) +
                             Distance(m.vector, s.out32->at<mv16_t_>(row, std::max(col - 1, 0))));
  };
  // The seed is judged at its own place, without a search around it. If its cost is above
  // kHighestCost, the match does not win by cost, however good it is. On equal costs the seed
  // stays. With weights of 4, a seed with SAD 900 and distance 3 costs 912 and beats a match with
  // 880 and 10, which costs 920.
  const int seed_cost = cost(BestMatch<0>(block, seed), s.ctrl->frme_smooth_weight_ref);
  return seed_cost <= kHighestCost && seed_cost > cost(match, s.ctrl->frme_smooth_weight_cand);
}

// Refines the vector that a block came with. A candidate replaces it by costing less or, in mode
// 1, by explaining the pixels well enough, which ends the loop. `searches` is shared by the blocks
// of a pass and limits the total work.
template <int kRows>
SEBU_INLINE void SeededStep(const BlockSearch& s, int row, int col, const Candidates& candidates, int& searches) {
  const Block<kRows> block(s, row, col);
  const Parts parts(*s.out8, row, col);
  const mv16_t_ seed = s.seed32->at<mv16_t_>(row, col);
  mv16_t_ result = seed;
  bool has_won = false;

  // A block that the picture's edge cuts is not compared; it keeps its seed and its incoming
  // vectors.
  const int count = block.FitsAt(block.x, block.y) ? candidates.count : 0;
  for (int i = 0; i < count; ++i) {
    mv16_t_ tested = seed;
    // A candidate near the seed is not worth a search, and the seed itself is tested in its place.
    // The same happens once the budget is spent.
    if (!AreAlike(candidates.vectors[i], seed) && searches <= s.budget) {
      ++searches;
      const Match match = BestMatch<kReach>(block, candidates.vectors[i]);
      // Kept even if it loses on cost, since the test of the pixels below can still accept it.
      tested = match.vector;
      if (BeatsSeed(s, block, row, col, match, seed)) {
        result = tested;
        has_won = true;
      }
    }
    if (s.mode != 1 || candidates.may_win_at_once[i] != 1) continue;
    // Where the incoming vectors are good, winning would change nothing, and the block is done without a pixel read.
    if (i == count - 1 && tested == result && (has_won || parts.AreAllLike(*s.in8, tested))) break;
    const AcceptRule rule = AcceptRuleOf<kRows>(*s.ctrl);
    // Here the number of differing pixels decides alone, whatever the costs said, and later
    // candidates are not looked at.
    if (CountMismatches(block, tested, *s.map, rule) < rule.mismatch_limit) {
      result = tested;
      has_won = true;
      break;
    }
  }

  // Written before the next block is begun, which reads it as its left neighbour.
  s.out32->at<mv16_t_>(row, col) = result;
  if (has_won) {
    parts.Correct(*s.in8, *s.out8, result);
  } else {
    parts.Copy(*s.in8, *s.out8);
  }
}

// Only the last candidate counts.
mv16_t_ SearchFromScratch(const BlockSearch& s, int row, int col, const Candidates& candidates) {
  // The border of a field is never searched. The pre-pass field's size sets the limits for both.
  const auto inner = [&](const Mv16ArrDesc_s& field, int r, int c) {
    // Nearest then also limits the place to the field in question, which may be the smaller one.
    return Nearest<mv16_t_>(field, std::max(std::min(r, s.prepass->rows - 2), 1),
                            std::max(std::min(c, s.prepass->cols - 2), 1));
  };
  const mv16_t_ coarse = inner(*s.lowres, row / 2, col / 2), in_halves = inner(*s.prepass, row, col);
  // The pre-pass vectors are in half pixels. The division cuts towards zero: -3 becomes -1.
  const mv16_t_ fine = Mv16(in_halves.x / 2, in_halves.y / 2);
  const Block<kHalfRows> block(s, row, col);
  // Neither of these results is compared with any pixels: a cut block takes the coarse vector, and
  // one without candidates stands still.
  if (!block.FitsAt(block.x, block.y)) return coarse;
  if (candidates.count == 0) return {};

  struct Choice {
    mv16_t_ vector;
    int cost;
  };
  const auto around = [&](mv16_t_ centre, int weight) -> Choice {
    const Match match = BestMatch<kReach>(block, centre);
    // A missing neighbour costs nothing here, whereas BeatsSeed uses the block's old entry.
    const int to_left = col > 0 ? Distance(match.vector, s.out32->at<mv16_t_>(row, col - 1)) : 0;
    const int to_upper = row > 0 ? Distance(match.vector, s.out32->at<mv16_t_>(row - 1, col)) : 0;
    return {match.vector, match.sad + weight * (to_left + to_upper)};
  };
  Choice best = around(fine, s.ctrl->frme_smooth_weight_ref);
  // Closer than 2 pixels each way, the two windows would largely overlap, so the second search is
  // saved.
  if (std::abs(coarse.x - fine.x) >= 2 || std::abs(coarse.y - fine.y) >= 2) {
    const Choice other = around(coarse, s.ctrl->frme_smooth_weight_ref);
    if (other.cost < best.cost) best = other;
  }
  const Choice candidate = around(candidates.vectors[candidates.count - 1], s.ctrl->frme_smooth_weight_cand);
  // The candidate has to be strictly cheaper. If even the better of the other two is above
  // kHighestCost, it is not considered and that vector stays.
  return candidate.cost < best.cost && best.cost <= kHighestCost ? candidate.vector : best.vector;
}

void FullSearchStep(const BlockSearch& s, int row, int col, const Candidates& candidates) {
  const mv16_t_ result = SearchFromScratch(s, row, col, candidates);
  s.out32->at<mv16_t_>(row, col) = result;
  // All 8x8 blocks get the same vector, as this way has no incoming ones to keep.
  Parts(*s.out8, row, col).Fill(*s.out8, result);
}

}  // namespace

void SearchBlocks(const BlockSearch& s, int pass) {
  const int rows = zox::DivUp<int>(s.out8->rows, kParts), cols = zox::DivUp<int>(s.out8->cols, kParts);
  // The middle row belongs to both passes: of 5 rows the upper pass does 0 to 2 and the lower 2 to
  // 4. Any other value of `pass` covers all rows.
  const int middle = zox::DivUp(rows, 2) - 1;
  const int begin = pass == kLowerPass ? std::max(middle, 0) : 0, end = pass == kUpperPass ? middle + 1 : rows;
  // Starts at 0 for each pass, so each has the whole budget for itself.
  int searches = 0;
  for (int row = begin; row < end; ++row) {
    for (int col = 0; col < cols; ++col) {
      // Two places are enough, as the list is empty when AppendCandidates is called.
      mv16_t_ vectors[2];
      int32_t flags[2];
      Candidates candidates = {vectors, flags, 0};
      AppendCandidates(s, row, col, vectors, flags, candidates.count);
      if (!s.half_height) {
        SeededStep<kSide>(s, row, col, candidates, searches);
      } else if (s.ctrl->me_full_search_en) {
        FullSearchStep(s, row, col, candidates);
      } else {
        SeededStep<kHalfRows>(s, row, col, candidates, searches);
      }
    }
  }
}

}  // namespace zod::algo

using namespace zod::algo;

void full_res_motion_estimation_DRUSKGME_3_hr_vrt_multi(
    const FrameBuf* source, const FrameBuf* target, const FrameBufDim* dim, const FrameBuf* map,
    const Mv16ArrDesc_s* global, const Mv16ArrDesc_s*, const Mv16ArrDesc_s* out8, const Mv16ArrDesc_s* out32,
    const Mv16ArrDesc_s* in8, const Mv16ArrDesc_s* seed32, const MeInfoArrDesc_s*, const Mv16ArrDesc_s* lowres,
    const MeInfoArrDesc_s* lowres_info, const Mv16ArrDesc_s* prepass, const me_ctrl_t* ctrl, int mode) {
  SearchBlocksInTwoPasses({source, target, dim, map, out8, out32, in8, seed32, ctrl, mode, ctrl->frme_sad_budget_vrt,
                           /*half_height=*/true, global, lowres, lowres_info, prepass});
}

void SEBU_full_res_motion_estimation_DRUSKGME_3_hr_vrt_vtcm_all(
    const FrameBuf* source, const FrameBuf* target, const FrameBufDim* dim, const FrameBuf* map,
    const Mv16ArrDesc_s* global, const Mv16ArrDesc_s*, const Mv16ArrDesc_s* out8, const Mv16ArrDesc_s* out32,
    const Mv16ArrDesc_s* in8, const Mv16ArrDesc_s* seed32, const MeInfoArrDesc_s*, const Mv16ArrDesc_s* lowres,
    const MeInfoArrDesc_s* lowres_info, const Mv16ArrDesc_s* prepass, const me_ctrl_t* ctrl, int mode, void* vtcm,
    uint32_t vtcm_size, int pass) {
  // The work area is checked but not handed on; the blocks are packed on the stack.
  if (!IsWorkArea(vtcm, vtcm_size, kBlockSearchWorkArea))
    return ZOX_ERROR("%s Error: Min 455KB VTCM needed!Aborting...\n");
  SearchBlocks({source, target, dim, map, out8, out32, in8, seed32, ctrl, mode, ctrl->frme_sad_budget,
                /*half_height=*/true, global, lowres, lowres_info, prepass},
               pass);
}

int AddFullResCandidate(const Mv16ArrDesc_s* global, const Mv16ArrDesc_s* lowres, const MeInfoArrDesc_s* lowres_info,
                        int r, int c, const me_ctrl_t* ctrl, mv16_t_* cand, int32_t* flags, int* count) {
  // Only the fields that AppendCandidates reads are filled in; the rest are null or 0.
  AppendCandidates({.ctrl = ctrl, .global = global, .lowres = lowres, .lowres_info = lowres_info}, r, c, cand, flags,
                   *count);
  return *count;
}

// Does one block, and nothing when it lies outside out8. `searches` is read and raised, so the
// caller sets it to 0 once and passes it on from block to block.
void FullResSearch32x32(const FrameBuf* source, const FrameBuf* target, const FrameBufDim* dim, const FrameBuf* map,
                        const Mv16ArrDesc_s* out8, const Mv16ArrDesc_s* out32, const Mv16ArrDesc_s* in8,
                        const Mv16ArrDesc_s* seed32, int r, int c, const me_ctrl_t* ctrl, const mv16_t_* cand,
                        const int32_t* flags, int count, int mode, int* searches) {
  const BlockSearch search = {source, target, dim, map, out8, out32, in8, seed32, ctrl, mode, ctrl->frme_sad_budget};
  if (IsInGrid(search, r, c)) SeededStep<kSide>(search, r, c, {cand, flags, count}, *searches);
}

void FullResSearch16x32(const FrameBuf* source, const FrameBuf* target, const FrameBufDim* dim, const FrameBuf* map,
                        const Mv16ArrDesc_s* out8, const Mv16ArrDesc_s* out32, const Mv16ArrDesc_s* in8,
                        const Mv16ArrDesc_s* seed32, int r, int c, const me_ctrl_t* ctrl, const mv16_t_* cand,
                        const int32_t* flags, int count, int mode, int* searches) {
  const BlockSearch search = {
      source, target, dim, map, out8, out32, in8, seed32, ctrl, mode, ctrl->frme_sad_budget_vrt};
  if (IsInGrid(search, r, c)) SeededStep<kHalfRows>(search, r, c, {cand, flags, count}, *searches);
}

void FullResSearch_hr_vrt(const FrameBuf* source, const FrameBuf* target, const FrameBufDim* dim,
                          const Mv16ArrDesc_s* out8, const Mv16ArrDesc_s* out32, const Mv16ArrDesc_s* lowres,
                          const Mv16ArrDesc_s* prepass, int r, int c, const me_ctrl_t* ctrl, const mv16_t_* cand,
                          const int32_t*, int count) {
  // The seed, the incoming vectors, the map and the mode stay empty, as the full search reads none
  // of them.
  const BlockSearch search = {.source = source,
                              .target = target,
                              .dim = dim,
                              .out8 = out8,
                              .out32 = out32,
                              .ctrl = ctrl,
                              .lowres = lowres,
                              .prepass = prepass};
  if (IsInGrid(search, r, c)) FullSearchStep(search, r, c, {cand, nullptr, count});
}
