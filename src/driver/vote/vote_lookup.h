// Finds the vote of a key in the table. Each level is matched exactly, except these:
//
//   input_frame_rate    the next rate at or above it, else the highest
//   output_frame_rate   the two rates around it; each begins a path of its own, and both must lead to a leaf
//   upscale_factor      the nearest factor, at most 0.2 away
//   interp_bypass_en    the normal vote serves where there is none for the bypass
//   frame_area          the two areas around it
//
// The vote is interpolated by area on each path, then by output rate between the paths. Beyond the table's ends it is
// that of the end. Nothing here allocates.
#pragma once

#include <utility>

#include "driver/vote/vote_table.h"

namespace zod::driver::impl::vote {

// `out` and `metadata` are written only on success.
int FindLinearInterpVoteConfig(const VoteMap& table, const VoteUsecase& key, VoteConfig& out, VoteMetadata& metadata);

struct VoteMapPathOpts {
  bool use_upper_bound = false;  // follow the output rate at or above the key's, not the one below
};

struct VoteMapLookupResult {
  int32_t status = 0;
  int32_t output_frame_rate = 0;  // of the path taken
  int32_t max_frame_area = 0;     // of the leaf reached
  // The leaf's entries around the key's area.
  std::pair<int32_t, VoteConfig> lower;
  std::pair<int32_t, VoteConfig> upper;
};

// Follows one path.
VoteMapLookupResult VoteMapLookup(const VoteMap& table, const VoteUsecase& key, const VoteMapPathOpts& opts);

}  // namespace zod::driver::impl::vote
