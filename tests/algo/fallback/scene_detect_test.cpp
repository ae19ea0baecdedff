/*
 * Checks the life of a scene detector: init loads a classifier library, config prepares it,
 * process classifies one frame, and term unloads it. The first two tests use FakeClassifier, which
 * scripts the library's statuses and answers and records how often it was opened. The last test
 * does without the fake and feeds flat grey pictures through the same calls, where only a jump in
 * tone between frames may raise the flag.
 */
#include "algo/fallback/scene_detect.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "support/fake_classifier.h"
#include "support/log_capture.h"

namespace test {
namespace {

using testing::ElementsAre;

// Leaves no context, whatever the pointer held.
void ExpectInitToFail(const std::vector<std::string>& messages) {
  LogCapture log;
  // Any non-null address serves; it is only compared, so a pointer that init left untouched cannot
  // pass for a cleared one.
  zod_scene_detect_ctx_t* ctx = reinterpret_cast<zod_scene_detect_ctx_t*>(&log);
  EXPECT_EQ(zod_scene_detect_init(&ctx), ZOX_FAILED);
  EXPECT_EQ(ctx, nullptr);
  EXPECT_EQ(log.Texts(), messages);
}

TEST(SceneDetect, AFailedInitLeavesNothingLoaded) {
  FakeClassifier fake;
  fake.init_status = 3;
  ExpectInitToFail({"zod_scene_detect_init: Error initializing scene detect\n"});
  fake.library.symbols.erase("mobilenet_dsp_term");
  ExpectInitToFail({"load_symbol: Unable to access symbol [mobilenet_dsp_term]. Error: no such symbol",
                    "zod_scene_detect_init: Unable to resolve symbols: no such symbol"});
  // Without symbols the fake has no library to open at all, which is why the count of opens stays
  // at two.
  fake.library.symbols.clear();
  ExpectInitToFail({"zod_scene_detect_init: dlopen error: no such library"});
  EXPECT_EQ(fake.library.opens, 2);
  EXPECT_FALSE(fake.library.IsOpen());
  EXPECT_EQ(zod_scene_detect_init(nullptr), ZOX_FAILED);
}

TEST(SceneDetect, RunsOnlyWhenConfiguredAndHoldsPowerOnlyMeanwhile) {
  FakeClassifier fake;
  std::vector<PlatformPowerRequest> requests;
  PlatformSink<PlatformPowerRequest> sink([&](const PlatformPowerRequest& request) { requests.push_back(request); });
  zod_scene_detect_ctx_t* ctx;
  ASSERT_EQ(zod_scene_detect_init(&ctx), ZOX_OK);
  const auto classify = [&](zod_scene_detect_ctx_t* context) {
    // 9 is neither answer, so it shows when process returned without writing the flag.
    uint8_t flag = 9;
    const int status = zod_scene_detect_process(context, nullptr, 0, &flag);
    EXPECT_EQ(platform_power_clients(), 0u);
    return std::pair<int, int>(status, flag);
  };
  uint32_t size = 5;
  EXPECT_EQ(zod_scene_detect_get_scratch_requirements(nullptr, 8, 8, &size), ZOX_FAILED);
  EXPECT_EQ(zod_scene_detect_get_scratch_requirements(ctx, 8, 8, nullptr), ZOX_FAILED);
  EXPECT_EQ(size, 5u);
  EXPECT_EQ(classify(nullptr), std::pair(1, 9));

  // A failed config blocks process only until one has succeeded; the last round fails again and
  // process still runs.
  for (const auto& [config_status, runs] : {std::pair(1, false), {0, true}, {1, true}}) {
    fake.config_status = config_status;
    EXPECT_EQ(zod_scene_detect_config(ctx, 1920, 1080, nullptr, 0), config_status);
    EXPECT_EQ(classify(ctx), runs ? std::pair(0, 0) : std::pair(1, 9));
  }
  EXPECT_THAT(fake.frame_record, ElementsAre(1080, 1920, 1920, 1080, 0));
  fake.answers = {FakeClassifier::kFailure, FakeClassifier::kChange};
  EXPECT_EQ(classify(ctx), std::pair(1, 0));
  EXPECT_EQ(classify(ctx), std::pair(0, 1));

  std::array<uint8_t, 120> burst = {7};
  burst[9] = 16, burst[16] = 1, burst[20] = 7;
  // Two runs in the loop and the two scripted answers make four; the calls refused before
  // classification ask for no power.
  ASSERT_EQ(requests.size(), 4u);
  EXPECT_TRUE(requests[0].client == ctx && requests[0].bytes == burst);

  // A failed term keeps the library open, and term can then be called again.
  for (const int status : {1, 0}) {
    fake.term_status = status;
    EXPECT_EQ(zod_scene_detect_term(ctx), status);
    EXPECT_EQ(fake.library.IsOpen(), status != 0);
  }
}

TEST(SceneClassifier, SeesAChangeOfTonesSinceTheLastFrame) {
  zod_scene_detect_ctx_t* ctx;
  ASSERT_EQ(zod_scene_detect_init(&ctx), ZOX_OK);
  uint32_t size;
  ASSERT_EQ(zod_scene_detect_get_scratch_requirements(ctx, 1920, 1080, &size), ZOX_OK);
  std::vector<uint8_t> scratch(size), frame(2048 * 1080 * 3 / 2);
  EXPECT_EQ(zod_scene_detect_config(ctx, 1920, 1080, scratch.data(), size - 1), ZOX_FAILED);
  const auto is_change = [&](uint8_t grey) {
    for (int y = 0; y < 1080; ++y) std::fill_n(&frame[y * 2048], 1920, grey);
    std::fill(frame.begin() + 2048 * 1080, frame.end(), frame.back() + 100);  // the chroma does not count
    uint8_t flag;
    EXPECT_EQ(zod_scene_detect_process(ctx, frame.data(), frame.size(), &flag), ZOX_OK);
    return flag;
  };
  for (int configuration = 0; configuration < 2; ++configuration) {
    ASSERT_EQ(zod_scene_detect_config(ctx, 1920, 1080, scratch.data(), size), ZOX_OK);
    // A braced list is evaluated from left to right, so the frames arrive in this order.
    // Configuring again forgets the last frame: 60 after the previous round's 180 is no change.
    EXPECT_THAT((std::vector{is_change(60), is_change(60), is_change(180), is_change(180)}), ElementsAre(0, 0, 1, 0));
  }
  uint8_t flag;
  EXPECT_EQ(zod_scene_detect_process(ctx, frame.data(), 1920 * 1080 * 3 / 2 - 1, &flag), ZOX_FAILED);
  EXPECT_EQ(zod_scene_detect_process(ctx, nullptr, frame.size(), &flag), ZOX_FAILED);
  EXPECT_EQ(zod_scene_detect_term(ctx), ZOX_OK);
}

}  // namespace
}  // namespace test
