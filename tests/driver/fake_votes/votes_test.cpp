// What the driver asks of its vote manager, and what it does with the answers. This program is linked with a vote
// manager of its own in place of the driver's.
#include <gtest/gtest.h>

#include "driver/driver_rig.h"
#include "driver/vote/vote_mgr.h"
#include "platform_test.h"
#include "support/log_capture.h"

namespace {

struct FakeVotes {
  std::string calls;
  std::string failing;  // this call fails
  bool limit_exceeded = false;

  int Note(const std::string& call) {
    calls += call + " ";
    return call == failing ? ZOX_FAILED : ZOX_OK;
  }
} votes;

}  // namespace

namespace zod::driver::synchronous::impl {

VoteMgr::~VoteMgr() = default;
int VoteMgr::Init() { return votes.Note("init"); }
int VoteMgr::GetVoteConfigForUsecase(const zod_driver_params_t&, const zod_driver_usecase_params_t&,
                                     vote::VoteConfig&) {
  return votes.Note("config");
}
int VoteMgr::SetUsecaseVote(const zod_driver_params_t&, const zod_driver_usecase_params_t& usecase,
                            const ModulesUsecaseConfig& modules_usecase, DriverModules&) {
  return votes.Note(usecase.in_width != 0 && modules_usecase.fint_en ? "set" : "set-nothing");
}
void VoteMgr::UnsetUsecaseVote() { votes.Note("unset"); }
int VoteMgr::UpdateUsecaseVote(const zod_dynamic_ctrls_t&) { return votes.Note("update"); }
bool VoteMgr::IsVoteLimitExceeded() const { return votes.limit_exceeded; }

}  // namespace zod::driver::synchronous::impl

namespace driver_test {
namespace {

class Votes : public ::testing::Test {
 protected:
  ~Votes() override { votes = {}; }

  LogCapture log;
  const std::vector<Picture> clip = Clip(test::Pan(8, -4), 3, 256, 192);
  Rig rig{Usecase(IMAGE_FMT_NV12, 256, 192)};
};

TEST_F(Votes, FollowTheLifeCycleAndEachInput) {
  const auto calls_of = [](int status) { return status == ZOX_OK ? std::exchange(votes.calls, "") : "a failure"; };
  EXPECT_EQ(calls_of(rig.Open()), "init config set ");
  rig.dyn = FixedRate(7);  // two calls for each interval, and one for the end
  EXPECT_EQ(calls_of(rig.Convert(clip)), "update update update ");
  EXPECT_EQ(calls_of(rig.driver.EnterSleep()), "unset ");
  EXPECT_EQ(calls_of(rig.driver.ExitSleep()), "set ");
  EXPECT_EQ(calls_of(rig.driver.Reset()), "set ");
  EXPECT_EQ(calls_of(rig.driver.CloseUsecase()), "unset ");
  EXPECT_EQ(calls_of(rig.driver.Reset()), "set-nothing ");
}

TEST_F(Votes, OverTheLimitFramesAreRepeatedUntilItIsMetAgain) {
  ASSERT_EQ(rig.Open(), ZOX_OK);
  ASSERT_EQ(rig.Convert({clip[1], clip[2]}), ZOX_OK);
  const Picture interpolated = rig.Pictures().at(1);
  ASSERT_FALSE(interpolated == clip[1]);

  rig.outputs.clear();
  platform_reset();
  votes.limit_exceeded = true;
  ASSERT_EQ(rig.Feed(&clip[0]), ZOX_OK);
  ASSERT_EQ(rig.Feed(&clip[1]), ZOX_OK);
  EXPECT_EQ(platform_calls("kovaOF_Async"), 0u);
  votes.limit_exceeded = false;
  ASSERT_EQ(rig.Feed(&clip[2]), ZOX_OK);
  EXPECT_TRUE(rig.Pictures() == (std::vector{clip[0], clip[0], clip[1], interpolated}));
}

TEST_F(Votes, ARefusalFailsTheCallThatAsked) {
  for (const char* call : {"config", "set"}) {
    votes.failing = call;
    EXPECT_EQ(rig.Open(), ZOX_FAILED) << call;
    EXPECT_EQ(platform_jorv_engines(), 0u) << call;
  }
  votes.failing = "update";
  ASSERT_EQ(rig.Open(), ZOX_OK);
  EXPECT_EQ(rig.Feed(&clip[0]), ZOX_FAILED);
  EXPECT_TRUE(log.Contains("Process: Failed to update usecase vote\n"));
}

}  // namespace
}  // namespace driver_test
