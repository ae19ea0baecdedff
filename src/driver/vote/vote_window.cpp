/*
 * Keeps the newest votes in a ring and recomputes their field-by-field maximum on each update, so
 * that reading it is a plain copy. Init must succeed before the first vote, because Slot divides
 * by the ring's size.
 */
#include "driver/vote/vote_window.h"

#include <cassert>

#include "zox/os/log.h"
#include "zox/types.h"

namespace zod::driver::impl::vote {
namespace {

// Not the default vote, whose bus utilisation of 100 would win every maximum.
constexpr VoteParams kZero = {0, 0, 0, 0};
constexpr VoteConfig kZeroVote = {kZero, kZero, kZero, kZero, kZero, kZero};

}  // namespace

int VoteWindowManager::Init(int size) {
  if (size < 1) return ZOX_FAIL(ZOX_FAILED, "%s: Vote window size must be positive\n");
  ring_.resize(size);
  Reset();
  return ZOX_OK;
}

void VoteWindowManager::Reset() {
  oldest_ = count_ = 0;
  max_ = kZeroVote;
}

std::pair<int, bool> VoteWindowManager::UpdateVoteWindow(const VoteConfig* vote) {
  if (vote == nullptr && count_ == 0) return {ZOX_FAILED, false};
  assert(!ring_.empty());
  // In a full ring Slot(count_) wraps round to the oldest vote and replaces it. With size 3 and
  // oldest_ 1, Slot(3) is 1, and oldest_ then moves on to 2.
  ring_[Slot(count_)] = vote != nullptr ? *vote : ring_[Slot(count_ - 1)];
  if (count_ < ring_.size()) {
    ++count_;
  } else {
    oldest_ = Slot(1);
  }

  const VoteConfig previous_max = std::exchange(max_, kZeroVote);
  // Starts again from zero, because the vote that left may have been the one that held the maximum
  // up.
  for (size_t i = 0; i < count_; ++i) max_ = GetMaxVoteConfig(max_, ring_[Slot(i)]);
  return {ZOX_OK, max_ != previous_max};
}

int VoteWindowManager::GetMaxVote(VoteConfig& out) const {
  if (count_ == 0) return ZOX_FAIL(ZOX_FAILED, "%s: Vote window is empty\n");
  out = max_;
  return ZOX_OK;
}

void VoteWindowManager::VoteWindowDebug() const {
  ZOX_LOG(ZOX_LOG_MEDIUM, "Contents of all vote configs within vote window of size %d\n", GetWindowSize());
  for (size_t i = 0; i < count_; ++i) {
    ZOX_LOG(ZOX_LOG_MEDIUM, "*** Idx %d: ***\n", i);
    VoteConfigDebug(ring_[Slot(i)], nullptr);
  }
  VoteConfigDebug(max_, "Max vote within a window");
}

}  // namespace zod::driver::impl::vote
