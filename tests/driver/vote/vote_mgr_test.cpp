// The vote manager over real modules: which requests it makes, when, and what a refusal leaves.
#include "driver/vote/vote_mgr.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "driver/config/config.h"
#include "driver/driver_rig.h"
#include "driver/vote/shared_table.h"
#include "driver/vote/vote_apply.h"
#include "support/log_capture.h"
#include "support/vote_recorder.h"

namespace driver_test {
namespace {

using namespace zod::driver::synchronous::impl;
using testing::ElementsAre;
using testing::HasSubstr;

// Clearing fixed_vote_en is what sends a vote to the table. A use case straight from Usecase()
// still gets its vote when no table could be built, while this one is refused.
zod_driver_usecase_params_t TableUsecase(uint32_t width, uint32_t height, double fps = 30,
                                         image_fmt_t fmt = IMAGE_FMT_NV12) {
  zod_driver_usecase_params_t usecase = Usecase(fmt, width, height);
  usecase.fixed_vote_en = 0;
  usecase.frame_rate_hint = fps;
  return usecase;
}

// The engines take a vote whatever they were opened for, so one small use case serves for all keys.
class Votes : public testing::Test {
 protected:
  void SetUp() override {
    platform_reset();
    zod_driver_usecase_params_t small = Usecase(IMAGE_FMT_NV12_BREL, 256, 192);
    small.breldma_shared_en = 0;  // the shared session would hold its vote back until a transfer
    const ModulesUsecaseConfig config = GetDriverModulesUsecaseConfig(kWithEngines, small, {}).second;
    ASSERT_EQ(modules.Init(GetDriverModulesConfig(kWithEngines).second), ZOX_OK);
    // The modules say how much scratch this configuration needs, and they are given the arena
    // before OpenUsecase, so the order of these calls matters.
    zod::utils::ScratchReq req;
    ASSERT_EQ(modules.GetScratchReq(config, req), ZOX_OK);
    scratch.emplace(req.size + 4096);
    zod::utils::ScratchArena arena;
    ASSERT_EQ(arena.Init(scratch->data(), scratch->size(), 128), ZOX_OK);
    ASSERT_EQ(modules.SetScratch(config, arena), ZOX_OK);
    ASSERT_EQ(modules.OpenUsecase(config), ZOX_OK);
    ASSERT_EQ(votes.Init(), ZOX_OK);
    // Drops what the set-up logged, since some tests compare the whole log text with a single
    // expected message.
    log.Clear();
  }

  // Tells the manager which engines count as open, derived from the use case and not from what
  // SetUp really opened. BREL DMA follows the input format, and MVR is off for the camera mode
  // that turns 2x into 1x, so such a use case sends no mvr request.
  void Set(const zod_driver_usecase_params_t& usecase) {
    const ModulesUsecaseConfig open = {.breldma_en = image_fmt_is_brel(usecase.in_fmt),
                                       .algo_top_en = true,
                                       .fint_en = true,
                                       .mvr_en = !usecase.camera_2x_into_1x_mv};
    ASSERT_EQ(votes.SetUsecaseVote(kWithEngines, usecase, open, modules), ZOX_OK);
  }

  // At twice the hinted rate.
  int Update(double hint = 0) { return votes.UpdateUsecaseVote({.interp_rate = 1, .frame_rate_hint = hint}); }

  // Those of 100 updates, counted from 1, that make requests.
  std::vector<int> UpdatesThatRequest(const std::function<double(int)>& hint_of) {
    std::vector<int> updates;
    for (int update = 1; update <= 100; ++update) {
      EXPECT_EQ(Update(hint_of(update)), ZOX_OK);
      // Take() also empties the recorder, so whatever it returns belongs to this update alone. For
      // the first update that includes anything recorded since the last Take(), such as during
      // Set().
      if (!seen.Take().empty()) updates.push_back(update);
    }
    return updates;
  }

  LogCapture log;
  // Declared before the modules and so destroyed after them, because the arena passed to
  // SetScratch points into this buffer. In the same way votes goes first, while the recorder and
  // the modules it was given still exist.
  std::optional<test::Buffer> scratch;
  DriverModules modules;
  test::VoteRecorder seen;
  VoteMgr votes;
};

// Exact comparison works for 154.5, which binary floating point can hold, but 124.1 has no exact
// form and needs the float comparison. With only FINT supported, the 1920x1080 case at 60 drops
// from 1250 to 125.
TEST_F(Votes, TheOpenLearnsTheVisionEnginesRateAndRequestsNothing) {
  const auto rate = [&](const zod_driver_usecase_params_t& usecase, const zod_driver_params_t& params = kWithEngines) {
    vote::VoteConfig config;
    EXPECT_EQ(votes.GetVoteConfigForUsecase(params, usecase, config), ZOX_OK);
    return config.ocra.operational_fps;
  };
  EXPECT_EQ(rate(TableUsecase(1280, 720)), 178);
  EXPECT_EQ(rate(TableUsecase(1920, 1080, 60)), 1250);
  EXPECT_EQ(rate(TableUsecase(1920, 1080, 60), {.fint_supported = 1}), 125);
  EXPECT_FLOAT_EQ(rate(TableUsecase(1440, 1080, 24)), 124.1);
  EXPECT_EQ(rate(TableUsecase(3840, 2160)), 154.5);
  EXPECT_EQ(rate(Usecase(IMAGE_FMT_NV12, 1280, 720), kWithoutEngines), 1250) << "the fixed vote";
  EXPECT_EQ(seen.Take(), "");
}

TEST_F(Votes, ASteadyStreamVotesOnceAndEndsItsClientOnce) {
  // The requests are table votes in other units. The 60 to 120 record for 1920x1080 holds
  // bandwidth 14745.6, bus utilization 19.317097, mcps 1034 and mcps per thread 796. It goes out
  // as 14745600000, 20 (rounded up), 1034 and 796. For frc and mvr all the numbers are multiplied
  // by a million, so 81 becomes 81000000.
  const std::pair<zod_driver_usecase_params_t, const char*> cases[] = {
      {TableUsecase(1920, 1080, 60),
       "dcvs apptype zimb{796, 1034, 14745600000, 20} "
       "frc{1000000000, 81000000, 667238400} mvr{1000000000, 44000000, 667238400} "},
      {TableUsecase(1920, 1080),
       "dcvs apptype zimb{403, 517, 8371200000, 20} "
       "frc{444000000, 41000000, 333619200} mvr{444000000, 22000000, 333619200} "},
      {TableUsecase(1920, 1080, 30, IMAGE_FMT_NV12_BREL),
       "dcvs apptype zimb{403, 517, 8371200000, 20} brel{245760000, 125488552} "
       "frc{444000000, 41000000, 270674976} mvr{444000000, 22000000, 270674976} "},
  };
  for (const auto& [usecase, requests] : cases) {
    Set(usecase);
    // 101 updates outlast the 32-update window three times over, so a vote repeated when old
    // entries leave the window would show up as extra requests.
    for (int i = 0; i < 101; ++i) ASSERT_EQ(Update(), ZOX_OK);
    EXPECT_EQ(seen.Take(), requests);
    // The second call finds nothing left to end, so one "end" is recorded for both. FINT and MVR
    // get no closing request of their own.
    votes.UnsetUsecaseVote();
    votes.UnsetUsecaseVote();
    EXPECT_EQ(seen.Take(), "end ");
  }
  EXPECT_EQ(Update(), ZOX_FAILED);
  EXPECT_EQ(log.Text(), "UpdateUsecaseVote: Expected modules to be active prior to voting\n");
}

// The sixth update drops from 700 to 288 at once. The fixed vote is therefore not held for 32
// updates the way a table vote is. The new numbers are the table's 1280x720 record for 30 to 60,
// with bus utilization 12.05 sent as 13.
TEST_F(Votes, ACameraGetsTheFixedVoteForFiveUpdates) {
  zod_driver_usecase_params_t camera = TableUsecase(1280, 720);
  camera.camera_2x_into_1x_mv = camera.camera_vote_en = 1;
  Set(camera);
  for (int i = 0; i < 5; ++i) ASSERT_EQ(Update(), ZOX_OK);
  EXPECT_EQ(seen.Take(), "dcvs apptype zimb{700, 1298, 3212966144, 100} frc{472000000, 789000000, 3253568768} ");
  ASSERT_EQ(Update(), ZOX_OK);
  EXPECT_EQ(seen.Take(), "dcvs apptype zimb{288, 325, 5414400000, 13} frc{296000000, 13000000, 93549840} ");
}

// A vote counts for 32 updates, its own included. The single 60 at update 5 covers updates 5 to
// 36, so the lower vote goes out at 37. In the second run the last 60 is at update 10 and covers
// up to 41, hence 42. The second Set() also starts a new window, since update 1 requests again.
TEST_F(Votes, RiseAtOnceAndFall32UpdatesLater) {
  Set(TableUsecase(1920, 1080));
  EXPECT_THAT(UpdatesThatRequest([](int update) { return update == 5 ? 60 : 30; }), ElementsAre(1, 5, 37));
  Set(TableUsecase(1920, 1080));
  EXPECT_THAT(UpdatesThatRequest([](int update) { return update <= 10 ? 60 : 30; }), ElementsAre(1, 42));
}

TEST_F(Votes, ARefusalSparesTheOtherEnginesAndIsForgottenWithTheUsecase) {
  const struct {
    const char* call;
    uint32_t good_calls;
    const char *requests, *message;
  } cases[] = {
      {"PLON_power_set", 0, "!dcvs frc mvr ", "SetZimbVote: PLON_power_set failed to disable DCVS\n"},
      {"PLON_power_set", 1, "dcvs !apptype frc mvr end ", "SetZimbVote: Failed to set Zimb vote\n"},
      {"nJorvfrcWrapper_VoteforClkBw_2", 0, "dcvs apptype zimb mvr end ", "SetFintVote: Unable to apply a fint vote\n"},
  };
  for (const auto& c : cases) {
    Set(TableUsecase(1920, 1080));
    seen.Take();
    // Lets good_calls calls through, then makes one call return 1. With one good call
    // PLON_power_set accepts dcvs and refuses apptype.
    platform_fail(c.call, c.good_calls, 1);
    EXPECT_EQ(Update(), ZOX_FAILED);
    // The same rates again succeed without a retry: the names below cover both updates and hold no
    // engine twice. Only a new Set() makes the refused engine get its vote.
    EXPECT_EQ(Update(), ZOX_OK);
    EXPECT_EQ(seen.TakeNames(), c.requests);
    EXPECT_TRUE(log.Contains(c.message)) << log.Text();

    Set(TableUsecase(1920, 1080));
    EXPECT_EQ(Update(), ZOX_OK);
    EXPECT_EQ(seen.TakeNames(), "dcvs apptype zimb frc mvr ");
  }
}

TEST_F(Votes, TheLimitFollowsTheRates) {
  zod_driver_usecase_params_t upscale = TableUsecase(1280, 720, 30, IMAGE_FMT_NV12_BREL);
  upscale.out_width = 2560;
  upscale.out_height = 1440;
  upscale.latency_mode = upscale.force_gme_disable = 1;
  Set(upscale);
  // The limit belongs to the rates of the latest update. It clears on the third one, although the
  // window still holds the higher vote from the second.
  for (const double hint : {30, 60, 30}) {
    ASSERT_EQ(Update(hint), ZOX_OK);
    EXPECT_EQ(votes.IsVoteLimitExceeded(), hint == 60);
  }
  // Only the start is compared, because the rise to 60 adds requests of its own. The pumo request
  // appears because this use case scales its output up.
  EXPECT_THAT(seen.TakeNames(), testing::StartsWith("dcvs apptype zimb pumo brel frc mvr "));
}

TEST_F(Votes, AFrameOverTheLimitGetsTheBypassVoteWhichLeavesMvrIdle) {
  for (const uint32_t width : {1280, 1920}) {
    zod_driver_usecase_params_t upscale = TableUsecase(width, 1080, 30, IMAGE_FMT_NV12_BREL);
    upscale.out_width = 2 * width;
    upscale.out_height = 2160;
    upscale.latency_mode = upscale.force_gme_disable = 1;
    Set(upscale);
    // A rate of 0 asks for no interpolated frames, yet that alone does not select the bypass vote:
    // the 1280 wide frame keeps the normal one. Only the 1920 wide frame, which is over the limit,
    // gets the record with an mvr mcps of 0.
    ASSERT_EQ(votes.UpdateUsecaseVote(FixedRate(0)), ZOX_OK);
    EXPECT_EQ(votes.IsVoteLimitExceeded(), width == 1920);
    EXPECT_EQ(seen.Take().find("mvr{296000000, 0, ") != std::string::npos, width == 1920);
  }
}

TEST_F(Votes, RatesThatLeaveTheTableFailOneUpdateOnly) {
  zod_driver_usecase_params_t usecase = TableUsecase(3840, 2160, 30, IMAGE_FMT_NV12_BREL);
  usecase.latency_mode = usecase.force_gme_disable = 1;
  Set(usecase);
  ASSERT_EQ(Update(), ZOX_OK);
  seen.Take();
  EXPECT_EQ(Update(90), ZOX_FAILED);
  // False means that the failed update did not replace the remembered rates. The manager still
  // holds 30 to 60, so the next ordinary update has nothing to change and requests nothing.
  EXPECT_FALSE(votes.ShouldUpdateVoteConfig(FixedRate(1)));
  EXPECT_EQ(Update(), ZOX_OK);
  EXPECT_EQ(seen.Take(), "");
}

TEST_F(Votes, OnlyMvrTakesAFieldOfZeroAndLargeValuesSaturate) {
  // The third field, mcps, is the zero one. MVR has to accept it because table records such as the
  // 1280x720 one carry an mvr mcps of 0. The bandwidth of 4300 would be 4300000000, more than 32
  // bits hold, so it is sent as 4294967295.
  const vote::VoteParams idle = {4300, 100, 0, 250};
  EXPECT_EQ(SetZimbVote(this, {.zimb = idle}), ZOX_FAILED);
  EXPECT_EQ(SetBreldmaVote(modules.breldma_app(), idle), ZOX_FAILED);
  EXPECT_EQ(SetFintVote(modules.fint(), idle), ZOX_FAILED);
  EXPECT_EQ(log.Count("CheckVoteParams: Invalid vote params mcps: 0.000000, mcps_per_thread: 250.000000"), 3u);
  EXPECT_EQ(SetMvrVote(modules.mvr(), idle), ZOX_OK);
  EXPECT_EQ(seen.Take(), "mvr{250000000, 0, 4294967295} ");
}

// The votes are empty as well, but the messages speak of the missing module, so that check comes
// before the one on the values. Zimb logs twice, once for the cause and once for the failed vote.
TEST_F(Votes, AMissingModuleIsRefusedByName) {
  EXPECT_EQ(SetZimbVote(nullptr, {}), ZOX_FAILED);
  EXPECT_EQ(SetBreldmaVote(nullptr, {}), ZOX_FAILED);
  EXPECT_EQ(SetFintVote(nullptr, {}), ZOX_FAILED);
  EXPECT_EQ(SetMvrVote(nullptr, {}), ZOX_FAILED);
  EXPECT_THAT(log.Texts(),
              ElementsAre("SetZimbVote: Null vote context provided\n", "SetZimbVote: Failed to set Zimb vote\n",
                          "SetBreldmaVote: Null breldma module provided\n", "SetFintVote: Null fint module provided\n",
                          "SetMvrVote: Null mvr module provided\n"));
}

TEST(PowerRequests, HaveExactlyTheseBytes) {
  using Bytes = std::array<uint8_t, 120>;
  // Writes each value from its lowest byte upwards and leaves all other bytes zero. For example
  // 1034, which is 0x040a, at offset 16 puts 0x0a there and 0x04 at 17. As all 120 bytes are
  // compared, a stray byte anywhere in a request fails the test.
  const auto bytes = [](std::initializer_list<std::pair<int, uint64_t>> fields) {
    Bytes all{};
    for (auto [offset, value] : fields) {
      for (; value != 0; value >>= 8) all[offset++] = value & 0xff;
    }
    return all;
  };
  std::vector<Bytes> seen;
  PlatformSink<PlatformPowerRequest> sink([&](const auto& request) { seen.push_back(request.bytes); });
  // Fractions are treated differently by field: bus utilization 19.3 is rounded up to 20, while
  // 1034.7 and 979.2 lose their fraction and become 1034 and 979.
  ASSERT_EQ(SetZimbVote(this, {.zimb = {14745.6, 19.3, 1034.7, 796}, .pumo = {0, 0, 46, 979.2}}), ZOX_OK);
  EXPECT_EQ(PLON_power_destroy_client(this), 0);
  EXPECT_THAT(
      seen,
      ElementsAre(
          bytes({{0, 5}, {9, 1}}), bytes({{0, 3}, {8, 4}}),
          bytes({{0, 1}, {8, 1}, {12, 796}, {16, 1034}, {20, 1}, {24, 14745600000}, {32, 20}, {34, 1}, {36, 100}}),
          bytes({{0, 14}, {10, 1}, {20, 46}, {24, 979}})));
}

void FailTheFirstBuildOfTheTable() {
  LogCapture log(ZOX_LOG_LOW);
  VoteMgr without_table, another;
  platform_fail("mosk_thread_create", 0, 7);
  EXPECT_EQ(without_table.Init(), ZOX_FAILED);
  EXPECT_THAT(log.Text(), HasSubstr("CreateVoteMapOnThread: Failed to create thread, ret: 7\n"
                                    "CreateVoteMap: Failed to create vote map on thread\n"));
  const zod_driver_usecase_params_t usecase = TableUsecase(1280, 720);
  vote::VoteConfig config;
  DriverModules modules;
  EXPECT_EQ(without_table.GetVoteConfigForUsecase(kWithEngines, usecase, config), ZOX_FAILED);
  // This use case keeps its fixed vote and so needs no table. The one before it does need the
  // table and is refused.
  EXPECT_EQ(without_table.GetVoteConfigForUsecase(kWithEngines, Usecase(IMAGE_FMT_NV12, 1280, 720), config), ZOX_OK);
  // Opening a use case without a table succeeds, and the absence is reported only by the update.
  // Together with the lookup above that makes the two messages counted below.
  EXPECT_EQ(without_table.SetUsecaseVote(kWithEngines, usecase, {}, modules), ZOX_OK);
  EXPECT_EQ(without_table.UpdateUsecaseVote(FixedRate(1)), ZOX_FAILED);
  EXPECT_EQ(log.Count(": Expected vote map to be set prior to voting\n"), 2u);

  log.Clear();
  // The manager whose Init() failed may simply call it again. Its second try builds the table and
  // the other manager shares it: generation is logged once, though each Init() logs its cycles.
  for (VoteMgr* votes : {&without_table, &another}) {
    EXPECT_EQ(votes->Init(), ZOX_OK);
    EXPECT_EQ(votes->GetVoteConfigForUsecase(kWithEngines, usecase, config), ZOX_OK);
  }
  EXPECT_EQ(log.Count("operator(): Generating EKTO vote map\n"), 1u);
  EXPECT_EQ(log.Count("CreateVoteMap: Create vote map cycles: "), 2u);
  EXPECT_EQ(CreateVoteMap(), CreateVoteMap());
}

// In a process of its own, since the table outlives a test.
TEST(SharedVoteTable, IsBuiltOnceAndAgainOnlyAfterAFailure) {
  // This style starts the test binary afresh for the child, so no table built by an earlier test
  // is inherited, as it would be with a plain fork.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  // Failed expectations in the child do not reach the parent by themselves, so HasFailure() is
  // passed on as the exit code, and 0 means that none failed.
  EXPECT_EXIT((FailTheFirstBuildOfTheTable(), std::exit(HasFailure())), testing::ExitedWithCode(0), "");
}

}  // namespace
}  // namespace driver_test
