// The last votes, and their maximum field by field: it rises at once, and falls only when the higher votes have left.
#pragma once

#include <cstddef>
#include <utility>
#include <vector>

#include "driver/vote/vote_config.h"

namespace zod::driver::impl::vote {

class VoteWindowManager {
 public:
  // Makes an empty window for `size` votes. Nothing else allocates.
  int Init(int size);
  void Reset();

  // Appends `vote`, or for null the newest vote once more, which fails while there is none.
  // Returns {status, the maximum has changed}.
  std::pair<int, bool> UpdateVoteWindow(const VoteConfig* vote);
  // Fails while the window is empty.
  int GetMaxVote(VoteConfig& out) const;

  int GetWindowSize() const { return static_cast<int>(ring_.size()); }
  // Logs every vote and the maximum at ZOX_LOG_MEDIUM.
  void VoteWindowDebug() const;

 private:
  // Where the vote of this index is kept; 0 is the oldest.
  size_t Slot(size_t index) const { return (oldest_ + index) % ring_.size(); }

  std::vector<VoteConfig> ring_;
  size_t oldest_ = 0;
  size_t count_ = 0;
  VoteConfig max_;
};

}  // namespace zod::driver::impl::vote
