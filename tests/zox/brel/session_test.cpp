// The life of exclusive and shared sessions: opening, votes, sleep, and failures of the library.
#include <thread>

#include "brel_user.h"
#include "support/recorder.h"

namespace test {
namespace {

using testing::ElementsAre;
using testing::FieldsAre;
using testing::HasSubstr;
using testing::IsEmpty;

constexpr UsecaseParams kFullHd{kSmallNv12.fmt, 1920, 1080};

// Each test starts from a reset platform and must end without an open session. The check runs
// after the test body's locals are gone, so it also covers the closing that a BrelUser does when
// destroyed.
class BrelSession : public testing::Test {
 protected:
  BrelSession() { platform_reset(); }
  ~BrelSession() override { EXPECT_EQ(platform_brel_sessions(), 0u); }

  // Hands over the recorded votes and empties the record, so each expectation sees only the votes
  // since the last one.
  std::vector<PlatformBrelVote> TakeVotes() { return std::exchange(votes_.events, {}); }

  LogCapture log_;
  test::Recorder<PlatformBrelOpen> opens_;
  test::Recorder<PlatformBrelVote> votes_;
};

TEST_F(BrelSession, NothingWorksBeforeInit) {
  // Its own app is initialised, but here it only lends scratch and images to the bare app below.
  BrelUser frames;
  BreldmaApp app;
  const int statuses[] = {app.OpenUsecase(kSmallNv12, frames.scratch),
                          app.Encode(frames.linear.image, frames.compressed.image, {}),
                          app.Decode(frames.compressed.image, frames.linear.image, {}),
                          app.Pad(frames.compressed.image, {16}, {}),
                          app.Vote({}),
                          app.EnterSleep(),
                          app.ExitSleep(),
                          app.CloseUsecase()};
  EXPECT_THAT(statuses, testing::Each(1));
  EXPECT_EQ(log_.Count("from invalid state\n"), std::size(statuses));
}

TEST_F(BrelSession, SleepsWakesAndCloses) {
  for (const bool shared : {false, true}) {
    BrelUser user;
    // Without an open use case only coding fails. Sleeping, waking and closing have nothing to do
    // and succeed.
    EXPECT_EQ(user.Encode(), 1);
    EXPECT_EQ(user.app.EnterSleep(), 0);
    EXPECT_EQ(user.app.ExitSleep(), 0);
    EXPECT_EQ(user.app.CloseUsecase(), 0);
    ASSERT_EQ(shared ? user.OpenShared(kSmallNv12) : user.Open(), 0);
    // Waking while awake opens nothing, as the two opens counted below show: one from opening and
    // one from the real wake.
    EXPECT_EQ(user.app.ExitSleep(), 0);
    EXPECT_EQ(user.app.Vote({5, 6}), 0);
    EXPECT_EQ(user.Encode(), 0);
    EXPECT_THAT(TakeVotes(), ElementsAre(FieldsAre(5, 6)));

    EXPECT_EQ(user.app.EnterSleep(), 0);
    EXPECT_EQ(platform_brel_sessions(), 0u);
    // The refusal must come before any cache work, even with both flags set.
    EXPECT_EQ(user.app.Decode(user.compressed.image, user.linear.image, {true, true}), 1);
    EXPECT_EQ(platform_calls("mosk_mem_cache_clean"), 0u);
    EXPECT_EQ(user.app.ExitSleep(), 0);
    EXPECT_EQ(user.Decode(), 0);
    // Waking opens a new session but does not repeat the earlier vote.
    EXPECT_THAT(TakeVotes(), IsEmpty());
    EXPECT_THAT(std::exchange(opens_.events, {}), ElementsAre(FieldsAre(1, 96, 48), FieldsAre(1, 96, 48)));

    // Closing while asleep also cancels the wake: ExitSleep still returns 0 but opens nothing, so
    // decoding fails.
    EXPECT_EQ(user.app.EnterSleep(), 0);
    EXPECT_EQ(user.app.CloseUsecase(), 0);
    EXPECT_EQ(user.app.ExitSleep(), 0);
    EXPECT_EQ(user.Decode(), 1);
  }
}

TEST_F(BrelSession, AnInvalidUsecaseLeavesTheOpenOne) {
  const UsecaseParams bad_pair{{IMAGE_FMT_NV12, IMAGE_FMT_NV21_BREL}, 96, 48};
  const struct {
    UsecaseParams worst, requested;
    const char* message;
  } cases[] = {
      {kFullHd, bad_pair, "Failed to get image limits for the requested usecase\n"},
      {kFullHd,
       {kSmallNv12.fmt, 100, 48},
       "100x48 not compatible with the image format limits\nOpenUsecaseImpl: Invalid requested"},
      {bad_pair, kSmallNv12, "for the worst usecase\nOpenUsecaseImpl: Invalid worst usecase\n"},
      {{kSmallNv12.fmt, 4128, 48}, kSmallNv12, "CheckWorstUsecaseParams: Invalid worst usecase\n"},
      {kSmallNv12, kFullHd, "resolution is larger than what is specified in the worst usecase\n"},
  };
  // The open session is an exclusive one. Each refused shared open must leave it able to encode,
  // whether the worst or the requested use case was at fault.
  BrelUser user;
  ASSERT_EQ(user.Open(), 0);
  for (const auto& c : cases) {
    log_.Clear();
    EXPECT_EQ(user.app.OpenUsecaseShared(c.worst, c.requested, user.scratch), 1);
    EXPECT_THAT(log_.Text(), HasSubstr(c.message));
    EXPECT_EQ(user.Encode(), 0);
  }
  // Opening once more replaces the session and does not add a second.
  EXPECT_EQ(user.Open(), 0);
  EXPECT_EQ(platform_brel_sessions(), 1u);
}

TEST_F(BrelSession, ChecksTheScratch) {
  BrelUser user;
  // The size would do here, but the address is 128 bytes off. The next case has a good address and
  // is one byte short.
  EXPECT_EQ(user.app.OpenUsecase(kSmallNv12, {user.scratch.address + 128, 4096}), 1);
  EXPECT_TRUE(log_.Contains("CheckBufDesc: Provided scratch buffer address not aligned to 4096\n"));
  EXPECT_EQ(user.app.OpenUsecaseShared(kFullHd, kSmallNv12, {user.scratch.address, 4095}), 1);
  EXPECT_TRUE(log_.Contains("CheckBufDesc: Provided scratch buffer does not meet required size of 4096\n"));
  EXPECT_EQ(user.OpenShared(kSmallNv12), 0);  // the refused user has left no worst case behind
}

TEST_F(BrelSession, AStepThatTheLibraryFailsCanBeTriedAgain) {
  for (const bool shared : {false, true}) {
    BrelUser user;
    // Makes the named platform call return 7 once. The step must then return 1 and leave a state
    // from which the same step succeeds. The steps below build on each other, so their order
    // matters.
    const auto fails_once = [&](const char* call, auto step) {
      platform_fail(call, 0, 7);
      EXPECT_EQ(step(), 1) << call;
      EXPECT_EQ(step(), 0) << call;
    };
    fails_once("vpDmaApp3_open", [&] { return shared ? user.OpenShared(kFullHd) : user.Open(); });
    fails_once("nDmaApp3_encode", [&] { return user.Encode(); });
    // A shared vote reaches the library only with the next encode or decode, so the step does both
    // and counts a failure in either.
    fails_once("nDmaApp3_voteforClkBW", [&] { return user.app.Vote({1, 2}) != 0 ? 1 : user.Decode(); });
    // Going to sleep closes the session and waking opens one, so these steps meet the failures of
    // close and open.
    fails_once("nDmaApp3_close", [&] { return user.app.EnterSleep(); });
    EXPECT_EQ(platform_brel_sessions(), 0u);
    fails_once("vpDmaApp3_open", [&] { return user.app.ExitSleep(); });
    EXPECT_EQ(platform_brel_sessions(), 1u);
    fails_once("nDmaApp3_close", [&] { return user.app.CloseUsecase(); });
    EXPECT_EQ(platform_brel_sessions(), 0u);
  }
  // One message from each of the two modes.
  EXPECT_EQ(log_.Count("Encode: Failed to run breldma application encode, ret: 7\n"), 2u);
}

TEST_F(BrelSession, SharedUsersHaveOneSessionWithTheLargestVote) {
  BrelUser a, b;
  ASSERT_EQ(a.OpenShared(kFullHd), 0);
  ASSERT_EQ(b.OpenShared(kFullHd), 0);
  EXPECT_THAT(opens_.events, ElementsAre(FieldsAre(1, 1920, 1080)));

  // Shared votes are only noted at first. The next encode sends the larger of each field, so {100,
  // 200} and {150, 50} become 150 and 200, and the second encode sends nothing since nothing has
  // changed.
  EXPECT_EQ(a.app.Vote({100, 200}), 0);
  EXPECT_EQ(b.app.Vote({150, 50}), 0);
  EXPECT_THAT(votes_.events, IsEmpty());
  EXPECT_EQ(a.Encode(), 0);
  EXPECT_EQ(b.Encode(), 0);
  EXPECT_THAT(TakeVotes(), ElementsAre(FieldsAre(150, 200)));
  // A sleeping user's vote no longer counts, which leaves the 150 and 50 of b.
  EXPECT_EQ(a.app.EnterSleep(), 0);
  EXPECT_EQ(b.Encode(), 0);
  EXPECT_THAT(TakeVotes(), ElementsAre(FieldsAre(150, 50)));

  // A new session needs even an unchanged vote again.
  EXPECT_EQ(b.app.EnterSleep(), 0);
  EXPECT_EQ(platform_brel_sessions(), 0u);
  ASSERT_EQ(a.app.ExitSleep(), 0);
  EXPECT_EQ(a.app.Vote({150, 50}), 0);
  EXPECT_EQ(a.Encode(), 0);
  EXPECT_THAT(TakeVotes(), ElementsAre(FieldsAre(150, 50)));
}

TEST_F(BrelSession, SharedUsersMustStateTheSameWorstCase) {
  const UsecaseParams relaxed{kSmallNv12.fmt, 1000, 1002, true};
  BrelUser first, second;
  ASSERT_EQ(first.OpenShared(kFullHd), 0);
  // With its only user asleep there is no session, yet the stated worst case still binds others
  // until that user closes.
  ASSERT_EQ(first.app.EnterSleep(), 0);
  // Each differs from the first user's worst case in one respect: height, width, relaxed
  // dimensions or format.
  for (const UsecaseParams& other : {UsecaseParams{kSmallNv12.fmt, 1920, 1088},
                                     {kSmallNv12.fmt, 1952, 1080},
                                     {kSmallNv12.fmt, 1920, 1080, true},
                                     {{IMAGE_FMT_NV12, IMAGE_FMT_P010_BREL}, 1920, 1080}}) {
    EXPECT_EQ(second.OpenShared(other), 1);
  }
  EXPECT_EQ(log_.Count("Worst usecase params must be the same across all shared sessions\n"), 4u);

  ASSERT_EQ(first.app.CloseUsecase(), 0);
  EXPECT_EQ(second.OpenShared(relaxed), 0);
  // The session is opened for the worst case, not for the 96x48 requested. Relaxed dimensions of
  // 1000x1002 become 1056x1008, wider than the next multiple of 32, which is 1024.
  EXPECT_THAT(opens_.events.back(), FieldsAre(1, 1056, 1008));
}

TEST_F(BrelSession, ASessionThatWouldNotCloseIsNotLentToTheNextSharedUser) {
  const UsecaseParams p010{{IMAGE_FMT_P010, IMAGE_FMT_P010_BREL}, 1920, 1088};
  {
    BrelUser user;
    ASSERT_EQ(user.OpenShared(kSmallNv12), 0);
    // The close that fails is the one made when user is destroyed at the end of this block, so a
    // session without a user remains.
    platform_fail("nDmaApp3_close", 0, 7);
  }
  EXPECT_EQ(platform_brel_sessions(), 1u);

  BrelUser next(p010);
  // The leftover session has to be closed before a new one is opened. While that fails, the open
  // is refused and the library sees no second open; the retry then gets a session of its own
  // format and size.
  platform_fail("nDmaApp3_close", 0, 7);
  EXPECT_EQ(next.OpenShared(p010), 1);
  EXPECT_EQ(opens_.events.size(), 1u);
  ASSERT_EQ(next.OpenShared(p010), 0);
  EXPECT_THAT(opens_.events.back(), FieldsAre(4, 1920, 1088));
  EXPECT_EQ(platform_brel_sessions(), 1u);
}

TEST_F(BrelSession, ASharedUsecaseMustFitTheWorstCasesLockedCache) {
  BrelUser user;
  // Makes one of the library's answers about locked cache 1 << 20, or 1048576, so the requested
  // use case no longer fits the worst one although its resolution does.
  platform_fail("nDmaApp3_RequiredLockedL2", 1, 1 << 20);
  EXPECT_EQ(user.OpenShared(kFullHd), 1);
  EXPECT_TRUE(log_.Contains("Current usecase incompatible with worst usecase\n"));
}

TEST_F(BrelSession, SharedUsersComeAndGoOnTheirOwnThreads) {
  const auto work = [](uint32_t seed) {
    for (uint32_t round = 0; round < 50; ++round) {
      BrelUser user;
      // Seeds run from 100 to 149, 200 to 249 and 300 to 349, so no two rounds share content and a
      // mix-up between users would show.
      user.linear.Randomize(seed + round);
      const std::vector<uint8_t> original = user.linear.Bytes();
      // All threads state the same worst case, as sharing demands. Users come and go at any
      // moment, so a session may be opened, shared or closed while another thread is coding.
      ASSERT_EQ(user.OpenShared(kFullHd), 0);
      ASSERT_EQ(user.app.Vote({seed, round}), 0);
      ASSERT_EQ(user.Encode(), 0);
      ASSERT_EQ(user.app.EnterSleep(), 0);
      // Wipes the image, so only a decode from the compressed copy, in whatever session follows
      // the sleep, can restore it.
      user.linear.memory.Fill(0);
      ASSERT_EQ(user.app.ExitSleep(), 0);
      ASSERT_EQ(user.Decode(), 0);
      ASSERT_EQ(user.linear.Bytes(), original);
    }
  };
  std::thread threads[] = {std::thread(work, 100), std::thread(work, 200), std::thread(work, 300)};
  for (std::thread& thread : threads) thread.join();
}

}  // namespace
}  // namespace test
