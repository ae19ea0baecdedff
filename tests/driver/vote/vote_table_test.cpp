// What voting works out before any request: records, keys, the table, lookups and the window.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>
#include <set>

#include "driver/driver_rig.h"
#include "driver/vote/vote_lookup.h"
#include "driver/vote/vote_window.h"
#include "support/log_capture.h"

namespace driver_test {
namespace {

using namespace zod::driver::impl::vote;
using namespace zod::driver::synchronous::impl;
using testing::ElementsAre;

constexpr auto kMode0 = VoteLatencyMode::kMode0;
constexpr auto kMode1 = VoteLatencyMode::kMode1;
constexpr auto kMode2 = VoteLatencyMode::kMode2;
constexpr auto k8Bit = VoteFrameFmt::k8Bit;

// NaN counts as missing: the other number wins, and the result is NaN only when both sides are.
// Zeros of either sign compare equal, so the sign bit is checked, with the negative zero once on
// each side.
TEST(VoteRecords, TheMaximumPrefersNumbersAndThePositiveZero) {
  EXPECT_EQ(GetMaxVoteParams({1, NAN, 5, -1}, {2, 3, NAN, -2}), (VoteParams{2, 3, 5, -1}));
  const VoteParams max = GetMaxVoteParams({-0.0f, 0, NAN}, {0, -0.0f, NAN});
  EXPECT_FALSE(std::signbit(max.bandwidth) || std::signbit(max.bus_utilization));
  EXPECT_TRUE(std::isnan(max.mcps));
  EXPECT_EQ(GetMaxOcraVoteParams({1}, {2}).operational_fps, 2);
  EXPECT_EQ(GetMaxOcraVoteParams({1}, {NAN}).operational_fps, 1);
}

// The arguments are x, x0, x1, y0 and y1. At 20 the line from (0, 0) to (10, 100) reaches 200. The
// falling line would reach -100 and is held at 0. When both points share one x there is no slope,
// and y0 comes back as it is, even if negative.
TEST(VoteRecords, TheLineGoesOnBeyondItsPointsButNotBelowZero) {
  EXPECT_EQ(LinearInterp(20, 0, 10, 0, 100), 200);
  EXPECT_EQ(LinearInterp(20, 0, 10, 100, 0), 0);
  EXPECT_EQ(LinearInterp(20, 10, 10, -5, 100), -5);
}

// Turns the key into a tuple so that two keys compare in one step and a mismatch prints every
// value. A field left out here goes unchecked in the tests below.
auto Fields(const VoteUsecase& k) {
  return std::tuple(k.latency_mode, k.half_res_mode_en, k.input_frame_rate, k.output_frame_rate, k.fint_en, k.mvr_en,
                    k.gme_en, k.frame_fmt, k.brel_en, k.portrait_en, k.upscale_factor, k.interp_bypass_en,
                    k.frame_area);
}

TEST(VoteKey, SumsUpTheUsecase) {
  zod_driver_usecase_params_t upright = Usecase(IMAGE_FMT_NV12_BREL, 2160, 3840);
  upright.latency_mode = 1;
  // The input rate loses its fraction, giving 59, and the output rate is 16 times that whole
  // number: 59 * 16 = 944. The camera case gives 30 * 16 = 480 likewise.
  upright.frame_rate_hint = 59.94;
  upright.force_gme_disable = 1;
  EXPECT_EQ(Fields(GetVoteUsecase(kWithEngines, upright)),
            Fields({kMode1, true, 59, 944, true, true, false, k8Bit, true, true, 1, false, 8294400}));
  // With the use case options switched off in the driver parameters, force_gme_disable is ignored
  // and GME stays on.
  EXPECT_TRUE(GetVoteUsecase({.usecase_options_en = 0}, upright).gme_en);

  zod_driver_usecase_params_t camera = Usecase(IMAGE_FMT_NV21, 1920, 1080);
  // The area and the factor start from the input size: 1280 * 720 = 921600, and 1920 / 1280 = 1.5.
  // The camera flag is what turns MVR off in this key.
  camera.in_width = 1280;
  camera.in_height = 720;
  camera.camera_2x_into_1x_mv = 1;
  EXPECT_EQ(Fields(GetVoteUsecase(kWithEngines, camera)),
            Fields({kMode0, false, 30, 480, true, false, true, k8Bit, false, false, 1.5, false, 921600}));

  // Unknown modes and formats become kInvalid, which a lookup later refuses, and a rate too large
  // for the type stops at INT32_MAX. The zero frame size leaves the upscale factor at its default.
  EXPECT_EQ(Fields(GetVoteUsecase({}, {.latency_mode = 7, .frame_rate_hint = 1e300})),
            Fields({VoteLatencyMode::kInvalid, false, INT32_MAX, 0, false, false, true, VoteFrameFmt::kInvalid}));
}

TEST(VoteKey, TakesItsRatesFromTheCall) {
  // The input rate is cut to a whole number, but the output rate is worked out from the uncut
  // hint: 59.94 * 2 = 119.88 gives 120, not 118. Nominal rates act as a ratio, so 23.976 * 60 / 24
  // = 59.94 gives 60. A hint of 0 falls back on the 30 passed in, a nominal rate of 0 ends at
  // INT32_MAX, and NaN gives 0.
  const struct {
    zod_dynamic_ctrls_t dyn;
    double hint;
    std::pair<int32_t, int32_t> rates;
  } cases[] = {
      {FixedRate(1), 59.94, {59, 120}},
      {NominalRates(24, 60), 23.976, {23, 60}},
      {NominalRates(60, 120), 0, {30, 60}},
      {NominalRates(0, 60), 0, {30, INT32_MAX}},
      {FixedRate(1), NAN, {0, 0}},
      {FixedRate(1), 1e300, {INT32_MAX, INT32_MAX}},
      {FixedRate(1), -1e300, {INT32_MIN, INT32_MIN}},
  };
  for (auto [dyn, hint, rates] : cases) {
    dyn.frame_rate_hint = hint;
    EXPECT_EQ(GetVoteFrameRates(dyn, 30), rates) << hint;
  }
}

// Counts the nested maps by walking down to the area maps. Level 0 is the table itself and level
// 12 holds the leaves, which are copied in key order so that two parts of the table can be
// compared by position.
struct Census {
  std::vector<int> maps = std::vector<int>(13);  // of each level
  std::vector<FrameAreaMap> leaves;
  size_t entries = 0;

  // Ends the recursion. For a FrameAreaMap this overload is preferred to the template, which would
  // otherwise try to descend into the votes.
  void Walk(const FrameAreaMap& leaf, int level) {
    ++maps[level];
    leaves.push_back(leaf);
    entries += leaf.size();
  }
  template <typename Map>
  void Walk(const Map& map, int level) {
    ++maps[level];
    for (const auto& entry : map) Walk(entry.second, level + 1);
  }
};

TEST(VoteTable, HasItsShape) {
  const VoteMap table = CreateVoteMapEkto();
  Census census;
  census.Walk(table, 0);
  ASSERT_THAT(census.maps, ElementsAre(1, 3, 4, 16, 26, 26, 36, 42, 82, 142, 278, 334, 374));

  const std::vector<FrameAreaMap>& leaves = census.leaves;
  std::set<int32_t> areas;
  int different = 0;
  for (size_t i = 0; i < leaves.size(); ++i) {
    for (const auto& entry : leaves[i]) areas.insert(entry.first);
    // Counts a leaf only if no earlier one equals it, so repeated leaves add one in total: 310
    // different ones among 374. For the first leaf the searched range is empty and it counts.
    different += std::count(&leaves[0], &leaves[i], leaves[i]) == 0;
  }
  EXPECT_EQ(areas.size(), 500u);
  EXPECT_EQ(different, 310);

  std::map<VoteLatencyMode, Census> modes;
  // The walk starts at level 1 because the map of one mode already lies below the table.
  for (const auto& [mode, by_half_res] : table) modes[mode].Walk(by_half_res, 1);
  EXPECT_EQ(modes[kMode0].entries, 480u);
  EXPECT_EQ(modes[kMode1].entries, 785u);
  EXPECT_EQ(modes[kMode2].entries, 798u);
  // Must hold before the loop below, which uses one index for both modes.
  ASSERT_EQ(modes[kMode1].leaves.size(), modes[kMode2].leaves.size());
  int equal_in_both = 0;
  for (size_t i = 0; i < modes[kMode1].leaves.size(); ++i) {
    equal_in_both += modes[kMode1].leaves[i] == modes[kMode2].leaves[i];
  }
  EXPECT_EQ(equal_in_both, 45);
  EXPECT_TRUE(CreateVoteMapDebug().empty());
}

TEST(VoteTable, HoldsTheReferenceVotes) {
  // Stands in the pumo place of the records whose upscale factor is 1; those with 1.5 have a real
  // pumo vote. The third and fourth records differ in their key only by the interpolation bypass,
  // which takes the mvr mcps from 6 to 0.
  constexpr VoteParams kIdle = {0, 0, 0, 0};
  // clang-format off
  const std::pair<VoteUsecase, VoteConfig> cases[] = {
      {{kMode0, 0, 30, 60, 1, 0, 1, k8Bit, 0, 0, 1, 0, 921600},
       {{5414.4, 12.049379, 325, 288}, kIdle, {61.126976, 100, 131.25, 65},
        {93.54984, 100, 13, 296}, {}, {93.54984, 100, 0, 296}, {178}}},
      {{kMode0, 0, 60, 120, 1, 1, 1, k8Bit, 0, 0, 1, 0, 2073600},
       {{14745.6, 19.317097, 1034, 796}, kIdle, {275.07138, 100, 614.4, 307},
        {667.2384, 100, 81, 1000}, {}, {667.2384, 100, 44, 1000}, {1250}}},
      {{kMode1, 1, 30, 30, 1, 1, 0, k8Bit, 1, 0, 1.5, 0, 1152000},
       {{1232.1594, 100, 197, 288}, {0, 100, 12, 499.2}, {122.639435, 100, 131.25, 65},
        {118.80137, 100, 7, 296}, {}, {118.80137, 100, 6, 296}}},
      {{kMode1, 1, 30, 30, 1, 1, 0, k8Bit, 1, 0, 1.5, 1, 1152000},
       {{1048.4951, 100, 88, 288}, {0, 100, 12, 499.2}, {78.33782, 100, 131.25, 65},
        {89.664825, 100, 43, 296}, {}, {89.664825, 100, 0, 296}}},
      {{kMode1, 1, 60, 120, 1, 1, 0, k8Bit, 1, 0, 1.5, 0, 1152000},
       {{34292.094, 43, 579, 854}, {0, 100, 46, 979.2}, {91.51507, 100, 614.4, 307},
        {708.78455, 100, 102, 1000}, {}, {708.78455, 100, 19, 1000}}},
      {{kMode1, 1, 30, 60, 1, 1, 1, k8Bit, 1, 1, 1, 0, 2667664},
       {{839.32904, 100, 263, 288}, kIdle, {47.191124, 100, 131.25, 65},
        {280.96613, 100, 50, 296}, {}, {280.96613, 100, 10, 296}}},
  };
  // clang-format on
  VoteMap table = CreateVoteMapEkto();
  // at() throws when the area is absent, whereas the index operator would insert an empty vote and
  // hide that the table lacks the entry. The bandwidth is printed to tell which record failed.
  for (const auto& [key, vote] : cases) EXPECT_EQ(LeafOf(table, key).at(key.frame_area), vote) << vote.zimb.bandwidth;
}

// One path for each of three output rates.
class VoteLookup : public testing::Test {
 protected:
  VoteLookup() {
    const struct {
      int32_t rate, area;
      float bandwidth;
    } entries[] = {{60, 100, 10}, {60, 200, 20}, {90, 100, 40}, {90, 300, 80}, {120, 50, 100}};
    // LeafOf makes the path down to the area map if it is not there yet, so each output rate gets
    // its own leaf. The one for 120 has a single area and thus nothing to interpolate between.
    for (const auto& entry : entries) LeafOf(table, Key(entry.rate))[entry.area].zimb.bandwidth = entry.bandwidth;
  }

  static VoteUsecase Key(int32_t rate = 60, int32_t area = 100) {
    return {.input_frame_rate = 30, .output_frame_rate = rate, .upscale_factor = 1, .frame_area = area};
  }
  // Changes one field of a key that is known to be found, so a failed lookup can only come from
  // the level of that field.
  template <typename Field, typename Value>
  static VoteUsecase KeyWith(Field VoteUsecase::*field, Value value) {
    VoteUsecase key = Key();
    key.*field = value;
    return key;
  }
  // Clears the log but not vote and metadata, so a test can tell whether a failed lookup wrote to
  // them.
  int Find(const VoteUsecase& key) {
    log.Clear();
    return FindLinearInterpVoteConfig(table, key, vote, metadata);
  }

  LogCapture log;
  VoteMap table;
  VoteConfig vote;
  VoteMetadata metadata;
};

TEST_F(VoteLookup, InterpolatesByAreaThenByRate) {
  // Rates 75 and 150 show both steps: area 150 gives 15 on the path for 60 and 50 on the path for
  // 90, and halfway between them lies 32.5. Areas and rates outside the table take the nearest
  // end: area 250 at 60 counts as 20, so rate 80 gives 20 + 2/3 * (70 - 20) = 53.33. The largest
  // area is interpolated by rate too and cut: 266.67 becomes 266.
  const struct {
    int32_t rate, area;
    float bandwidth;
    int32_t max_area;
  } cases[] = {{60, 150, 15, 200},         {48, 125, 12.5, 200}, {75, 150, 32.5, 250}, {90, 200, 60, 300},
               {80, 250, 53.333332f, 266}, {100, 175, 70, 216},  {200, 500, 100, 50}};
  for (const auto& c : cases) {
    ASSERT_EQ(Find(Key(c.rate, c.area)), ZOX_OK);
    EXPECT_EQ(vote.zimb.bandwidth, c.bandwidth) << c.rate;
    EXPECT_EQ(metadata, (VoteMetadata{c.rate, c.max_area})) << c.rate;
    EXPECT_EQ(log.Text(), "");
  }
}

TEST_F(VoteLookup, TakesTheNextInputRateAndTheNearestFactor) {
  LeafOf(table, KeyWith(&VoteUsecase::input_frame_rate, 60))[100].zimb.bandwidth = 60;
  for (const float factor : {1.5f, 2.0f})
    LeafOf(table, KeyWith(&VoteUsecase::upscale_factor, factor))[100].zimb.bandwidth = factor;
  const auto bandwidth = [&](const VoteUsecase& key) { return Find(key) == ZOX_OK ? vote.zimb.bandwidth : -1; };

  // A rate between two entries takes the higher one, so 31 is served by 60 and not by the nearer
  // 30. Above the last entry the last one serves.
  for (const auto& [rate, expected] : {std::pair{24, 10}, {31, 60}, {100, 60}}) {
    EXPECT_EQ(bandwidth(KeyWith(&VoteUsecase::input_frame_rate, rate)), expected) << rate;
  }
  // The nearest factor counts only within about 0.2. As floats, 0.8 lies just under that distance
  // from 1 and is served, while 1.2 and 2.2 lie just over it and fail. 1.75 is 0.25 from both
  // neighbours. A result of -1 marks a failed lookup.
  const std::pair<float, float> factors[] = {{0, -1},     {0.8f, 10},  {1.1f, 10}, {1.2f, -1}, {4 / 3.0f, 1.5},
                                             {1.6f, 1.5}, {1.75f, -1}, {1.9f, 2},  {2.1f, 2},  {2.2f, -1}};
  for (const auto& [factor, expected] : factors) {
    EXPECT_EQ(bandwidth(KeyWith(&VoteUsecase::upscale_factor, factor)), expected) << factor;
  }
}

TEST_F(VoteLookup, ServesABypassWithTheNormalVoteAndDumpsIt) {
  // A second capture is needed because the fixture's own does not receive the dump: ordinary
  // lookups leave that log empty.
  LogCapture dump(ZOX_LOG_MEDIUM);
  ASSERT_EQ(Find(KeyWith(&VoteUsecase::interp_bypass_en, true)), ZOX_OK);
  // Two of each, because the paths for the output rates below and above are looked up separately,
  // even when the rate matches an entry exactly. Each falls back on its own.
  EXPECT_EQ(dump.Count("FindMapIter: Unable to find appropriate entry in the map\n"), 2u);
  EXPECT_EQ(dump.Count("VoteMapLookup: FrameAreaMap with interp bypass enabled not found"), 2u);
  EXPECT_THAT(dump.Text(),
              testing::HasSubstr("=== Final Vote ===\nZimb bandwidth(mbps): 10.000000 bus utilization: 100."));
  EXPECT_THAT(dump.Text(),
              testing::EndsWith("--- Final Vote Metadata ---\nOutput frame rate: 60\nMax frame area: 200\n"));
}

TEST_F(VoteLookup, NamesWhatIsMissingAndWritesNothing) {
  const std::string no_entry = "FindMapIter: Unable to find appropriate entry in the map\n";
  const std::string level = no_entry + "VoteMapLookup: Unable to retrieve the ";
  const std::string path = "FindLinearInterpFrameAreaVoteConfig: Unable to perform vote map lookup for ";
  using Key = VoteUsecase;
  // Each key breaks one level. Invalid values are refused before the search, the levels down to
  // brel name themselves, and a missing portrait entry leaves just the general message. The search
  // stops at the lower rate's path, so the upper one is not mentioned.
  const std::pair<Key, std::string> cases[] = {
      {KeyWith(&Key::latency_mode, VoteLatencyMode::kInvalid), "CheckVoteUsecase: Invalid vote usecase latency mode\n"},
      {KeyWith(&Key::frame_fmt, VoteFrameFmt::kInvalid), "CheckVoteUsecase: Invalid vote usecase frame format\n"},
      {KeyWith(&Key::latency_mode, kMode1), level + "HalfResModeEnMap with latency mode = 1\n"},
      {KeyWith(&Key::half_res_mode_en, true), level + "FpsMap with half res mode enable = 1\n"},
      {KeyWith(&Key::fint_en, true), level + "MvrEnMap with fint enable = 1\n"},
      {KeyWith(&Key::mvr_en, true), level + "GmeEnMap with mvr enable = 1\n"},
      {KeyWith(&Key::frame_fmt, VoteFrameFmt::kTp10), level + "FrameFmtMap with frame format = 2\n"},
      {KeyWith(&Key::brel_en, true), level + "PortraitEnMap with brel enable = 1\n"},
      {KeyWith(&Key::portrait_en, true), no_entry},
      {KeyWith(&Key::upscale_factor, 2), "FindMapIterNearest: Unable to find appropriate entry in the map\n"},
  };
  for (const auto& [key, messages] : cases) {
    EXPECT_EQ(Find(key), ZOX_FAILED);
    EXPECT_EQ(log.Text(), messages + path + "lowerbound output frame rate path\n");
  }

  // Now the lower path succeeds and the upper one fails. The vote already found for 60 must not
  // leak out, which the two checks at the end confirm. The class name is needed because Key is an
  // alias for the type in this test.
  LeafOf(table, VoteLookup::Key(90)).clear();
  EXPECT_EQ(Find(VoteLookup::Key(75)), ZOX_FAILED);
  EXPECT_THAT(log.Texts(), ElementsAre("VoteMapLookup: Unable to retrieve the VoteConfig pair with frame area = 100\n",
                                       path + "upperbound output frame rate path\n"));
  EXPECT_EQ(vote, VoteConfig{});
  EXPECT_EQ(metadata, VoteMetadata{});
}

TEST(VoteWindow, KeepsTheMaximumOfTheLastVotes) {
  LogCapture log(ZOX_LOG_MEDIUM);
  VoteWindowManager window;
  ASSERT_EQ(window.Init(3), ZOX_OK);
  // The refused size leaves the window of three as it was: the steps below and the three dumped
  // entries depend on it.
  EXPECT_EQ(window.Init(0), ZOX_FAILED);
  VoteConfig max;
  EXPECT_EQ(window.GetMaxVote(max), ZOX_FAILED);
  EXPECT_EQ(window.UpdateVoteWindow(nullptr).first, ZOX_FAILED);

  // The NaN and the -1 sit in the last field, and the maximum shows 0 for both.
  const VoteConfig high = {.zimb = {9, 10, 1, NAN}}, low = {.zimb = {5, 20, 1, -1}};
  const struct {
    const VoteConfig* vote;
    bool changed;
    VoteParams max;
  } steps[] = {{&high, true, {9, 10, 1, 0}},
               {&low, true, {9, 20, 1, 0}},
               {nullptr, false, {9, 20, 1, 0}},
               {nullptr, true, {5, 20, 1, 0}},
               {&low, false, {5, 20, 1, 0}}};
  // A null vote moves the window on without a new vote. The high one enters at step 1 and is still
  // among the last three at step 3. It leaves at step 4, so the bandwidth falls from 9 to 5 and a
  // change is reported. The last step brings in a low vote but alters nothing.
  for (const auto& step : steps) {
    EXPECT_EQ(window.UpdateVoteWindow(step.vote), std::pair(int{ZOX_OK}, step.changed));
    EXPECT_EQ(window.GetMaxVote(max), ZOX_OK);
    EXPECT_EQ(max.zimb, step.max);
  }
  window.VoteWindowDebug();
  EXPECT_EQ(log.Count("*** Idx"), 3u);
}

}  // namespace
}  // namespace driver_test
