// The one engine session that all shared users of the process have together.
//
// It is sized for a worst case that every user states alike, is open while at least one user is awake, and
// carries the largest of their votes. Lock order: the map mutex, then the session mutex. A transfer holds only
// the second, so that others can vote, open and sleep meanwhile.
#include <algorithm>
#include <cstddef>
#include <new>
#include <optional>
#include <unordered_map>

#include "zox/brel/handle.h"
#include "zox/brel/impl_v3p0.h"
#include "zox/memory/align.h"
#include "zox/os/lock.h"
#include "zox/os/log.h"
#include "zox/os/no_throw.h"

namespace zox::breldma_app {
namespace {

// Whole tiles of every format.
constexpr uint32_t kWorstWidthAlign = 96;
constexpr uint32_t kWorstHeightAlign = 8;

mosk_mutex_t os_map_mutex = MOSK_MUTEX_INIT;
mosk_mutex_t os_session_mutex = MOSK_MUTEX_INIT;

struct SessionEntry {
  std::optional<VoteParams> vote;
  bool asleep = false;
};

struct SharedState {
  CMutex map_mutex{&os_map_mutex};  // guards the next two
  std::unordered_map<const BreldmaHandle*, SessionEntry> users;
  UsecaseParams worst;  // as the users state it

  // Guards every call on the engine. The engine is opened and closed, and the vote changed, under both mutexes,
  // so either is enough to look at them.
  CMutex session_mutex{&os_session_mutex};
  ImplV3p0 engine;
  std::optional<VoteParams> vote_in_force;
};

// Never destroyed: a handle may outlive the statics.
SharedState& State() {
  alignas(SharedState) static std::byte room[sizeof(SharedState)];
  static SharedState* const state = new (room) SharedState;
  return *state;
}

UsecaseParams AlignedToTiles(UsecaseParams worst) {
  worst.width = AlignUp(worst.width, kWorstWidthAlign);
  worst.height = AlignUp(worst.height, kWorstHeightAlign);
  return worst;
}

bool SameUsecase(const UsecaseParams& a, const UsecaseParams& b) {
  return a.fmt == b.fmt && a.width == b.width && a.height == b.height && a.relaxed_dims == b.relaxed_dims;
}

// Functions that take the state are called with its map mutex held.

Status CheckUsecaseParams(const SharedState& state, const UsecaseParams& worst, const UsecaseParams& requested) {
  if (!state.users.empty() && !SameUsecase(worst, state.worst)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Worst usecase params must be the same across all shared sessions\n");
  }
  int32_t worst_bytes = 0;
  if (const Status status = RequiredLockedL2Size(AlignedToTiles(worst), worst_bytes)) {
    return ZOX_FAIL(status, "%s: Could not get the L2 size requirement for the worst case\n");
  }
  int32_t requested_bytes = 0;
  if (const Status status = RequiredLockedL2Size(requested, requested_bytes)) {
    return ZOX_FAIL(status, "%s: Could not get the L2 size requirement for the requested usecase\n");
  }
  if (requested_bytes > worst_bytes) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Current usecase incompatible with worst usecase\n");
  }
  return ZOX_OK;
}

// Opens the engine for the first user that is awake, and closes it behind the last.
Status UpdateDmaState(SharedState& state, const UsecaseParams& worst, const BufDesc& scratch) {
  const bool needed =
      std::any_of(state.users.begin(), state.users.end(), [](const auto& user) { return !user.second.asleep; });
  if (needed == state.engine.IsOpen()) return ZOX_OK;

  LockGuard<CMutex> lock(state.session_mutex);
  if (needed) {
    if (const Status status = state.engine.Open(AlignedToTiles(worst), scratch)) {
      return ZOX_FAIL(status, "%s: Failed to open BRELDMA app\n");
    }
  } else if (const Status status = state.engine.Close()) {
    return ZOX_FAIL(status, "%s: Failed to close BRELDMA app\n");
  }
  state.vote_in_force.reset();
  return ZOX_OK;
}

// The largest clock and the largest bandwidth; nothing when nobody has voted.
std::optional<VoteParams> LargestVote(const SharedState& state) {
  VoteParams largest;
  bool anybody_voted = false;
  for (const auto& [key, entry] : state.users) {
    if (!entry.vote) continue;
    largest = {std::max(largest.clock, entry.vote->clock), std::max(largest.bandwidth, entry.vote->bandwidth)};
    anybody_voted = true;
  }
  return anybody_voted ? std::optional(largest) : std::nullopt;
}

Status UpdateDmaVoteImpl(SharedState& state) {
  if (!state.engine.IsOpen()) return ZOX_FAILED;
  const std::optional<VoteParams> vote = LargestVote(state);
  const std::optional<VoteParams>& in_force = state.vote_in_force;
  if (!vote || (in_force && in_force->clock == vote->clock && in_force->bandwidth == vote->bandwidth)) return ZOX_OK;

  LockGuard<CMutex> lock(state.session_mutex);
  if (const Status status = state.engine.Vote(*vote)) return ZOX_FAIL(status, "%s: Failed to vote\n");
  state.vote_in_force = vote;
  return ZOX_OK;
}

class SharedHandle final : public BreldmaHandle {
 public:
  ~SharedHandle() override {
    LockGuard<CMutex> lock(state_.map_mutex);
    if (FindEntry() == nullptr || CloseDmaAppImpl() == ZOX_OK) return;
    ZOX_ERROR("%s: Failed to close virtual DMA session\n");
    state_.users.erase(this);  // nobody could ever free this seat again
  }

  Status Open(const UsecaseParams& worst, const UsecaseParams& requested, const BufDesc& scratch) override {
    LockGuard<CMutex> lock(state_.map_mutex);
    return NoThrow(__func__, ZOX_FAILED, [&] { return OpenDmaAppImpl(worst, requested, scratch); });
  }

  Status Close() override {
    LockGuard<CMutex> lock(state_.map_mutex);
    return CloseDmaAppImpl();
  }

  Status Encode(const UsecaseParams& usecase, const image_t& linear, image_t& brel) override {
    return Transfer([&](ImplV3p0& engine) { return engine.Encode(usecase, linear, brel); });
  }

  Status Decode(const UsecaseParams& usecase, const image_t& brel, image_t& linear) override {
    return Transfer([&](ImplV3p0& engine) { return engine.Decode(usecase, brel, linear); });
  }

  Status Pad(const UsecaseParams& usecase, image_t& brel, const PaddingParams& padding) override {
    return Transfer([&](ImplV3p0& engine) { return engine.Pad(usecase, brel, padding); });
  }

  Status Vote(const VoteParams& vote) override {
    LockGuard<CMutex> lock(state_.map_mutex);
    state_.users[this].vote = vote;
    return ZOX_OK;
  }

  Status EnterSleep() override {
    LockGuard<CMutex> lock(state_.map_mutex);
    return EnterSleepImpl();
  }

  Status ExitSleep() override {
    LockGuard<CMutex> lock(state_.map_mutex);
    return ExitSleepImpl();
  }

  bool IsOpen() const override {
    LockGuard<CMutex> lock(state_.map_mutex);
    const SessionEntry* entry = FindEntry();
    return entry != nullptr && !entry->asleep;
  }

 private:
  Status UpdateDmaVote() {
    LockGuard<CMutex> lock(state_.map_mutex);
    if (const Status status = UpdateDmaVoteImpl(state_)) return ZOX_FAIL(status, "%s: Failed set BRELDMA vote\n");
    return ZOX_OK;
  }

  // The engine stays open between the two locks, because this user is awake.
  template <typename Operation>
  Status Transfer(Operation operation) {
    if (const Status status = UpdateDmaVote()) return status;
    LockGuard<CMutex> lock(state_.session_mutex);
    return operation(state_.engine);
  }

  // The rest runs under the map mutex.

  SessionEntry* FindEntry() const {
    const auto found = state_.users.find(this);
    return found != state_.users.end() ? &found->second : nullptr;
  }

  // Changes this user's entry, and puts it back when the engine cannot follow.
  Status ChangeEntry(SessionEntry& entry, const SessionEntry& changed) {
    const SessionEntry before = std::exchange(entry, changed);
    const Status status = UpdateDmaState(state_, state_.worst, scratch_);
    if (status != ZOX_OK) entry = before;
    return status;
  }

  Status OpenDmaAppImpl(const UsecaseParams& worst, const UsecaseParams& requested, const BufDesc& scratch) {
    if (const Status status = CheckUsecaseParams(state_, worst, requested)) return status;
    if (state_.users.empty()) {  // a session that would not close behind its last user may not suit this one
      if (const Status status = UpdateDmaState(state_, worst, scratch)) return status;
    }
    state_.users[this] = {};
    if (const Status status = UpdateDmaState(state_, worst, scratch)) {
      state_.users.erase(this);
      return ZOX_FAIL(status, "%s: Failed to update BRELDMA state\n");
    }
    state_.worst = worst;
    scratch_ = scratch;
    return ZOX_OK;
  }

  Status CloseDmaAppImpl() {
    SessionEntry* entry = FindEntry();
    if (entry == nullptr) return ZOX_FAIL(ZOX_FAILED, "%s: Did not find entry in the session map\n");
    // To the engine, a user that leaves is one that sleeps.
    if (const Status status = ChangeEntry(*entry, {.asleep = true})) {
      return ZOX_FAIL(status, "%s: Failed to update DMA state\n");
    }
    state_.users.erase(this);
    return ZOX_OK;
  }

  Status EnterSleepImpl() {
    SessionEntry* entry = FindEntry();
    if (entry == nullptr) return ZOX_FAIL(ZOX_FAILED, "%s: Did not find entry in the session map\n");
    if (const Status status = ChangeEntry(*entry, {.asleep = true})) {
      return ZOX_FAIL(status, "%s: Failed to update DMA state\n");
    }
    return ZOX_OK;
  }

  Status ExitSleepImpl() {
    SessionEntry* entry = FindEntry();
    if (entry == nullptr) return ZOX_FAIL(ZOX_FAILED, "%s: Exit sleep called on unopened usecase\n");
    if (ChangeEntry(*entry, {.asleep = false}) != ZOX_OK) return ZOX_FAIL(ZOX_FAILED, "%s: Failed to update DMA state");
    return ZOX_OK;
  }

  SharedState& state_ = State();
  BufDesc scratch_;  // the engine is opened with the scratch of whoever finds it closed
};

}  // namespace

std::unique_ptr<BreldmaHandle> MakeSharedHandle() {
  return std::unique_ptr<BreldmaHandle>(new (std::nothrow) SharedHandle);
}

}  // namespace zox::breldma_app
