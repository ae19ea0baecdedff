// The local fallback marks of a frame pair: where many blocks match poorly in both directions.
#include <algorithm>

#include "algo/core/blk_info.h"
#include "algo/fallback/fallback.h"
#include "algo/fallback/measures.h"
#include "algo/kernels/column_loop.h"
#include "algo/kernels/window_sums.h"

using namespace zod::algo;

namespace {

// Sets kInfoLocalFallback on blocks whose 7x7 surroundings hold enough poor matches, backward and
// forward alike. LocalFallback first flags the poor matches of the whole field, because the window
// around a row also reaches into the rows below it. It then slides the window down, and compares
// its counts with a limit that falls as the global factor rises.
constexpr int kWindow = 7;

// A match is poor when its SAD exceeds what the block's own texture explains. The outermost blocks are left out.
SEBU_CLONES void FlagPoorMatches(const uint64_t* stats, int cols, DirectionBits bits, FallbackConfig config,
                                 blk_info_t* info) {
  ForEachColumn<32>(1, cols - 1, [=](ptrdiff_t col) SEBU_LAMBDA {
    const bool passed = info[col] & bits.passed;
    const uint16_t offset = passed ? config.FBK_SAD_THR_REL_OFFSET : config.FBK_SAD_THR_UNREL_OFFSET;
    const uint16_t scale = passed ? config.FBK_SELFSAD_THR_REL_SCALE : config.FBK_SELFSAD_THR_UNREL_SCALE;
    // The scale is in sixteenths: with an offset of 100, a scale of 8 and a self SAD of 400, a SAD
    // is large from 301 on.
    info[col] |= SadOf(stats[col]) > offset + (SelfSadOf(stats[col]) * scale >> 4) ? bits.large_sad : 0;
  });
}

SEBU_CLONES void CountFlags(const blk_info_t* info, int cols, uint16_t* counts) {
  ForEachColumn(0, cols, [=](ptrdiff_t col) SEBU_LAMBDA {
    // One 16-bit value carries both counts through the window sums; a window holds at most 49 of
    // either.
    counts[col] = TwoCounts(Has(info[col], kInfoBwdLargeSad), Has(info[col], kInfoFwdLargeSad));
  });
}

SEBU_CLONES void MarkCrowded(const uint16_t* counts, int cols, int16_t crowd, blk_info_t* info) {
  ForEachColumn(0, cols, [=](ptrdiff_t col) SEBU_LAMBDA {
    // The lower count decides: 40 poor matches backward and 5 forward count as 5.
    info[col] |= std::min(First(counts[col]), Second(counts[col])) >= crowd ? kInfoLocalFallback : 0;
  });
}

}  // namespace

void LocalFallback(MvArrDesc_s* info_field, const MvArrDesc_s* stats_prev_x1, const MvArrDesc_s* stats_next_x1,
                   const MvArrDesc_s*, const McConfig* cfg, const GlobalFallbackResult* gfb_result) {
  const FallbackConfig& config = cfg->fallback;
  const int rows = info_field->rows, cols = info_field->cols;
  for (int row = 1; row < rows - 1; ++row) {
    blk_info_t* info = info_field->row<blk_info_t>(row);
    FlagPoorMatches(stats_prev_x1->row<uint64_t>(row), cols, BitsOf(kForward), config, info);
    FlagPoorMatches(stats_next_x1->row<uint64_t>(row), cols, BitsOf(kBackward), config, info);
  }

  const int factor = std::min<int>(gfb_result->factor, kFullFallback);
  // With limits of 40 and 20, half the full factor asks for 30 blocks. The cap on `factor` keeps
  // the result from passing FBK_LFB_THR_MIN.
  const int crowd = config.FBK_LFB_THR_MAX - (config.FBK_LFB_THR_MAX - config.FBK_LFB_THR_MIN) * factor / kFullFallback;
  WindowSums flags(rows, cols, kWindow, kWindow);
  for (int row = 0; row < rows; ++row) {
    const uint16_t* counts =
        flags.Around(row, [&](int r, uint16_t* values) { CountFlags(info_field->row<blk_info_t>(r), cols, values); });
    MarkCrowded(counts, cols, crowd, info_field->row<blk_info_t>(row));
  }
}
