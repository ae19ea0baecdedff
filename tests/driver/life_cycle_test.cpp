// Scratch, open, close and sleep.
#include <gtest/gtest.h>

#include "driver/driver_rig.h"
#include "platform_test.h"
#include "support/log_capture.h"

namespace driver_test {
namespace {

// Needs every module but super resolution.
zod_driver_usecase_params_t BusyUsecase() {
  zod_driver_usecase_params_t usecase = Usecase(IMAGE_FMT_NV12_BREL, 512, 384);
  usecase.force_half_res = 1;
  return usecase;
}

uint32_t EnginesInUse() { return platform_jorv_engines() + platform_brel_sessions() + platform_kova_usage().instances; }
uint32_t VisionEngineInUse() { return platform_kova_usage().sessions + platform_kova_usage().buffers; }

class LifeCycle : public ::testing::Test {
 protected:
  // Converts the clip with `disturb` between its frames, and compares with a run without.
  void ExpectUnaffectedBy(const std::function<void()>& disturb) {
    ASSERT_EQ(rig.Open(), ZOX_OK);
    ASSERT_EQ(rig.Convert(clip), ZOX_OK);
    const std::vector<Picture> expected = rig.Pictures();
    rig.complete_input = [&](InParams&) { disturb(); };
    ASSERT_EQ(rig.Convert(clip), ZOX_OK);
    EXPECT_TRUE(rig.Pictures() == expected);
  }

  const std::vector<Picture> clip = Clip(test::Pan(16, -8), 3, 512, 384);
  Rig rig{BusyUsecase()};
  LogCapture log;
};

TEST_F(LifeCycle, CallsOutOfOrderAreRefused) {
  InOutReq req;
  EXPECT_EQ(rig.driver.OpenUsecase(rig.usecase), ZOX_FAILED);
  EXPECT_EQ(rig.driver.Process({}, {}, rig.last_meta), ZOX_FAILED);
  EXPECT_EQ(rig.driver.GetInOutReq(rig.dyn, 1, false, req), ZOX_FAILED);
  ASSERT_EQ(rig.Open(), ZOX_OK);
  EXPECT_EQ(rig.driver.GetInOutReq(rig.dyn, 0, true, req), ZOX_FAILED);
  EXPECT_EQ(rig.driver.UnsetScratch(), ZOX_FAILED);
  EXPECT_EQ(log.Text(),
            "OpenUsecase: Failed to open the usecase, scratch is unset\n"
            "Process: Unable to process without an active usecase\n"
            "GetInOutReq: Unable to get in/out requirement without an active usecase\n"
            "GetInOutReq: num_in_avail must be positive when EOS is set\n"
            "UnsetScratch: Unable to unset scratch while the usecase is active\n");

  EXPECT_EQ(rig.driver.CloseUsecase(), ZOX_OK);
  EXPECT_EQ(EnginesInUse(), 0u);
  EXPECT_EQ(rig.driver.UnsetScratch(), ZOX_OK);
  EXPECT_EQ(VisionEngineInUse(), 0u);
}

TEST_F(LifeCycle, ScratchCannotBeReplacedUnderAnOpenUsecase) {
  ExpectUnaffectedBy([&] {
    Scratch other = rig.MakeScratch();
    EXPECT_EQ(rig.SetScratch(other), ZOX_FAILED);
  });
  EXPECT_TRUE(log.Contains("SetScratch: Unable to set scratch while the usecase is active\n"));
}

TEST_F(LifeCycle, SleepLeavesThePicturesAsTheyAre) {
  platform_reset();
  ExpectUnaffectedBy([&] {
    const uint32_t stops = platform_calls("kovaStopSession");
    EXPECT_EQ(rig.driver.EnterSleep(), ZOX_OK);
    EXPECT_GT(platform_calls("kovaStopSession"), stops);
    EXPECT_EQ(rig.driver.ExitSleep(), ZOX_OK);
  });
  EXPECT_EQ(platform_calls("nJorvfrcWrapper_VoteforLPM"), 2 * clip.size());

  // Closing needs no waking, and sleeping no use case.
  EXPECT_EQ(rig.driver.EnterSleep(), ZOX_OK);
  EXPECT_EQ(rig.driver.CloseUsecase(), ZOX_OK);
  EXPECT_EQ(rig.driver.ExitSleep(), ZOX_OK);
  EXPECT_EQ(rig.driver.EnterSleep(), ZOX_OK);
  EXPECT_TRUE(log.Empty()) << log.Text();
}

TEST_F(LifeCycle, AFailedHandOverLeavesNoScratchBehind) {
  const struct {
    const char* message;
    void (*spoil)(Scratch&);
  } cases[] = {
      {"is smaller than the required size", [](Scratch& s) { s.bufs.back().size -= 4096; }},
      {"Unable to initialize the BufDescScratchManager", [](Scratch& s) { s.bufs.pop_back(); }},
      {"The scratch arena must not have an offset", [](Scratch& s) { s.bufs[0].offset = 4096; }},
      {"Failed to allocate scratch for Mvr", [](Scratch& s) { s.bufs[0].size -= 1; }},
      {"Failed to register in linear image batch to DownScalerOcra", [](Scratch& s) { ++s.bufs.back().size; }},
      {"Failed to register optical flow MBI batch to OpticalFlowOcra", [](Scratch& s) { ++s.bufs[3].size; }},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.message);
    {
      Scratch first = rig.MakeScratch();
      ASSERT_EQ(rig.SetScratch(first), ZOX_OK);
      Scratch second = rig.MakeScratch();
      c.spoil(second);
      log.Clear();
      EXPECT_NE(rig.SetScratch(second), ZOX_OK);
    }
    EXPECT_TRUE(log.Contains(c.message)) << log.Text();
    EXPECT_EQ(VisionEngineInUse(), 0u);
    EXPECT_EQ(rig.driver.OpenUsecase(rig.usecase), ZOX_FAILED);
    EXPECT_TRUE(log.Contains("scratch is unset"));
  }
  ASSERT_EQ(rig.Open(), ZOX_OK);
  EXPECT_EQ(rig.Convert(clip), ZOX_OK);
}

TEST_F(LifeCycle, AFailedOpenClosesEverything) {
  const struct {
    const char* message;
    void (*spoil)(zod_driver_usecase_params_t&);
  } cases[] = {
      {"GetDataDesc: Unsupported pipeline mode 1", [](auto& u) { u.pipeline_mode = 1; }},
      {"CheckFrameSize: Frames of 1024x384 are too large", [](auto& u) { u.in_width = u.out_width = 1024; }},
      {"Unable to configure the in_copy_image batch", [](auto& u) { u.pipeline_mode = ZOD_PIPELINE_PARALLEL; }},
      {"Failed to open usecase for DownScalerOcra", [](auto&) { platform_fail("kovaInitScaledown", 0, -1); }},
      {"Failed to open usecase for DownScalerOcra", [](auto&) { platform_fail("kovaStartSession", 0, -1); }},
      {"Failed to open usecase for OpticalFlowOcra", [](auto&) { platform_fail("kovaInitOF", 0, -1); }},
      {"Failed to open usecase for OpticalFlowOcra", [](auto&) { platform_fail("kovaStartSession", 1, -1); }},
      {"Failed to open usecase for Fint", [](auto&) { platform_fail("hJorvfrcWrapper_AllocJorvfrc", 0, -1); }},
      {"Failed to open usecase for Mvr", [](auto&) { platform_fail("hJorvmvrWrapper_AllocJorvmvr", 0, -1); }},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.message);
    ASSERT_EQ(rig.Open(), ZOX_OK);
    platform_reset();
    zod_driver_usecase_params_t usecase = rig.usecase;
    c.spoil(usecase);
    log.Clear();
    EXPECT_NE(rig.driver.OpenUsecase(usecase), ZOX_OK);
    EXPECT_TRUE(log.Contains(c.message)) << log.Text();
    EXPECT_EQ(EnginesInUse(), 0u);
    EXPECT_EQ(rig.driver.Process({}, {}, rig.last_meta), ZOX_FAILED);
    EXPECT_TRUE(log.Contains("without an active usecase"));
    EXPECT_EQ(rig.SetScratch(rig.scratch), ZOX_OK);  // which takes the old one back first
  }
}

TEST_F(LifeCycle, AUsecaseCannotUseAModuleThatTheWorstCaseLeftOut) {
  rig.worst_case.full_search_me_en = 1;
  EXPECT_EQ(rig.Open(), ZOX_FAILED);
  EXPECT_TRUE(log.Contains("ApplyOpToModule: Failed to open usecase for inactive module OpticalFlowOcra\n"));
}

TEST(Driver, DestructionWhileOpenGivesEverythingBack) {
  LogCapture log;
  {
    Rig rig(BusyUsecase());
    ASSERT_EQ(rig.Open(), ZOX_OK);
    EXPECT_GT(EnginesInUse(), 0u);
    log.Clear();
  }
  EXPECT_EQ(EnginesInUse() + VisionEngineInUse(), 0u);
  EXPECT_TRUE(log.Empty()) << log.Text();
}

TEST(Driver, TheScratchOfTheWorstCaseServesOtherUsecases) {
  Rig rig(Usecase(IMAGE_FMT_NV12, 1920, 1080));
  rig.worst_case = ServiceWorstCase(rig.usecase);
  std::vector<zod_buf_prop_t> props(10);
  ASSERT_EQ(rig.driver.GetScratchReq(rig.worst_case, props.data(), props.size()), ZOX_OK);
  std::vector<uint32_t> sizes;
  for (size_t i = 1; i < props.size(); ++i) sizes.push_back(props[i].size);
  EXPECT_EQ(sizes,
            (std::vector<uint32_t>{25251840, 25251840, 13271040, 245760, 245760, 61440, 61440, 4423680, 4423680}));

  ASSERT_EQ(rig.Open(), ZOX_OK);
  for (const image_fmt_t fmt : {IMAGE_FMT_NV12, IMAGE_FMT_NV21_BREL, IMAGE_FMT_P010_BREL, IMAGE_FMT_TP10_BREL}) {
    for (const auto& [width, height] :
         {std::pair{1920, 1088}, {1088, 1920}, {1440, 1440}, {3840, 2160}, {2160, 3840}}) {
      EXPECT_EQ(rig.driver.OpenUsecase(Usecase(fmt, width, height)), ZOX_OK) << fmt << " " << width << "x" << height;
    }
  }
}

}  // namespace
}  // namespace driver_test
