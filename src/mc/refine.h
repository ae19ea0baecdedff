// Makes the two vector fields of a frame pair trustworthy. The software algorithm and the refinement engine share it.
//
//   CrossCheck     is a vector confirmed by the vector of the other direction that it lands on?
//   RefineCoarse   32x32 blocks: each takes the best of 13 vectors around it, judged on the quarter-size frames
//   FineRefiner    8x8 blocks: each takes the best of its own vector and the nine 32x32 vectors around it
//
// Every call handles one direction and a range of block rows, and writes only into those rows: threads may share a
// field by rows. Vectors are in full-size pixels at both levels. Fields have at most 256 x 256 blocks.
#pragma once

#include <cstdint>

#include "mc/mv_lanes.h"
#include "mc/plane.h"
#include "mc/window_search.h"

namespace mc {

// A vector v passes when the vector o that it lands on has |v + o| <= offset + |v| * length_scale / 16,
// with |v| = |x| + |y|. A vector that leaves the field fails.
struct CrossCheckSettings {
  int length_scale = 3;  // 0 to 16
  int offset = 4;        // 0 to 63
  int block_log2 = 3;    // 1 to 5
};

// Sets the bit `mask` of a block's flags if its vector in `own` passes, and clears it if not; other bits stay.
// The grid is that of `own`. Word is uint8_t or uint16_t.
template <class Word>
void CrossCheck(Plane<const Mv> own, Plane<const Mv> other, const CrossCheckSettings& settings, RowRange rows,
                Plane<Word> flags, unsigned mask);

// Reads one direction's verdicts of the cross check from flags of either width.
class Verdicts {
 public:
  Verdicts() = default;
  Verdicts(Plane<const uint8_t> flags, unsigned mask) : bytes_(flags.data), stride_(flags.stride), mask_(mask) {}
  Verdicts(Plane<const uint16_t> flags, unsigned mask)
      : bytes_(reinterpret_cast<const uint8_t*>(flags.data) + (mask > 0xFF)),
        stride_(2 * flags.stride),
        step_(2),
        mask_(mask > 0xFF ? mask >> 8 : mask) {}

  bool Passed(int row, int col) const { return (bytes_[row * stride_ + col * step_] & mask_) != 0; }

 private:
  const uint8_t* bytes_ = nullptr;
  ptrdiff_t stride_ = 0;
  ptrdiff_t step_ = 1;
  unsigned mask_ = 0;
};

// What is added to a candidate's SAD. All are 0 to 65535.
struct CandidateCosts {
  int failed = 400;              // the candidate failed the cross check ...
  int failed_at_border = 20000;  // ... and comes from the outermost ring of its field
  int length_scale = 32;         // sixteenths of its length
  int deviation_scale = 0;       // sixteenths of its distance from the block's reference vector, if that one passed
};

// What a search at either level works on, for one direction. Backward: the blocks lie in the next frame and are
// looked for in the previous one; forward the other way round.
struct Search {
  Plane<const uint8_t> block_frame;
  Plane<const uint8_t> search_frame;  // of the same size
  Plane<const Mv> coarse;             // the 32x32 field, which supplies the candidates
  Verdicts coarse_verdicts;
  CandidateCosts costs;
  int pitch = 8;   // pixels of these frames from one block to the next: 8, but 4 for 8x8 blocks on half-size frames
  int window = 8;  // 8 to 16 pixels, centred on the block
};

// The whole cost of the candidate at (row, col) of `field`, for a block with the given reference vector.
int CandidateCost(Plane<const Mv> field, const Verdicts& verdicts, int row, int col, const CandidateCosts& costs,
                  Mv reference, bool reference_passed);

// The new vector of one 32x32 block. It keeps its vector if its window does not lie in the frame.
Mv RefineCoarseBlock(const Search& search, int row, int col);

// Writes the new vectors into `refined`, which is not the memory of `search.coarse`.
void RefineCoarse(const Search& search, RowRange rows, Plane<Mv> refined);

// What FineRefiner does beside the search.
struct FineOptions {
  bool full_size = false;  // the frames have full size, not half size
  bool match_self_sad = true;
  bool zero_sad = false;
  bool shift_sads = false;
  int measure_window = 8;  // pixels that the self-SADs and the zero and shift SADs cover: 8, or Search::window
};

// What was found for one 8x8 block. A measure that was not asked for, or not possible, keeps its value from here.
struct FineBlock {
  Mv vector;                           // the winner, or the old vector if the winner is within 2 pixels of it
  bool moved = true;                   // the winner is more than 4 pixels from the old vector, or there is none
  int8_t winner = -1;                  // its place in the list: the own vector if it passed, then the 32x32 ones
  uint16_t best_sad = 0;               // of the winner
  uint16_t best_total = kNoMatch;      // with its cost
  uint16_t self_sad = kNoMatch;        // texture of the block's window
  uint16_t match_self_sad = kNoMatch;  // texture of the winner's window
  uint16_t zero_sad = 0;               // at the same place of the other frame
  uint16_t shift_sad_h = 0;            // the better of one pixel left and right of that
  uint16_t shift_sad_v = 0;            // the better of one pixel up and down
};

// Refines 8x8 blocks. It remembers the candidates of the last row of 32x32 blocks, so give each thread its own, on
// its stack, and a run of whole rows:
//
//   FineRefiner refiner(search, options);
//   FineBlock found[kMaxFieldCols];
//   for (int row = rows.begin; row < rows.end; ++row) {
//     refiner.RefineRow(vectors, verdicts, row, found);
//     ...  // store found[0] to found[vectors.cols - 1]; a block reads no 8x8 vector but its own
//   }
class FineRefiner {
 public:
  FineRefiner(const Search& search, const FineOptions& options) : search_(search), options_(options) {}

  void RefineRow(Plane<const Mv> vectors, const Verdicts& verdicts, int row, FineBlock* found);
  FineBlock RefineBlock(Mv own, bool own_passed, int row, int col) const;

  struct Candidate {
    Mv vector;
    Mv step;  // in pixels of the frames
    int position;
    int cost;  // without the deviation
  };

  // The different vectors around one 32x32 block, which serve its 16 blocks.
  struct Neighbourhood {
    Candidate candidates[9];
    int count;
    Mv centre;
    bool centre_passed;
  };

 private:
  static constexpr int kMaxCoarseCols = kMaxFieldCols / 4;

  Search search_;
  FineOptions options_;
  int collected_row_ = -1;
  Neighbourhood neighbourhoods_[kMaxCoarseCols];
};

}  // namespace mc
