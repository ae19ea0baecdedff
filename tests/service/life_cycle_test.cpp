// Init, scratch, open and close, low power.
#include <algorithm>

#include "service_test.h"

namespace service_test {
namespace {

class LifeCycle : public ServiceTest {
 protected:
  uint32_t SetScratch(const std::vector<HostScratchBuf>& bufs) {
    return kolo_svc_set_scratch_bufs_zod(session.context(), session.params.data(), session.params.size(), bufs.data(),
                                         bufs.size());
  }
};

TEST(Exports, RefuseNullPointers) {
  LogCapture log;
  const HostPortDesc port = host::Nv12Port(640, 480);
  uint32_t words[4] = {};
  HostBufReq req;
  HostMbiProps props[2];
  const uint32_t statuses[] = {
      kolo_svc_init_zod(nullptr, 0),
      kolo_svc_deinit_zod(nullptr),
      kolo_svc_get_scratch_bufs_req_zod(nullptr, nullptr, 0),
      kolo_svc_set_scratch_bufs_zod(nullptr, nullptr, 0, nullptr, 0),
      kolo_svc_unset_scratch_bufs_zod(nullptr),
      kolo_svc_open_zod(nullptr, 0, &port, &port, nullptr, 0),
      kolo_svc_close_zod(nullptr),
      kolo_svc_get_inout_bufs_req_zod(nullptr, nullptr, 0, &req),
      kolo_svc_process_zod(nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr),
      kolo_svc_process_reset_zod(nullptr),
      kolo_svc_lpm_zod(nullptr, 1),
      kolo_svc_get_perf_requirements_zod(nullptr, nullptr, nullptr, nullptr),
      kolo_svc_query_zod_mbi_req_zod(0, &port, nullptr, 0, nullptr),
      kolo_svc_get_tuning_params_zod(nullptr, 100000),
      kolo_svc_apply_tuning_params_frombuff_zod(nullptr, words, sizeof words),
  };
  EXPECT_THAT(statuses, testing::Each(KOLO_FAILED));
  kolo_svc_get_scratch_bufs_len_zod(nullptr, nullptr, 0, words, 4);
  kolo_svc_get_num_tuning_params_zod(nullptr);
  EXPECT_EQ(kolo_svc_query_zod_mbi_req_zod(0, nullptr, nullptr, 0, props), KOLO_NULL_PORT);
  EXPECT_EQ(log.Count("_zod: Null pointer received\n"), std::size(statuses) + 3);
}

TEST(Exports, AnswerTheQueriesThatNeedNoContext) {
  LogCapture log;
  kolo_svc_set_logflag_zod(ZOX_LOG_LOW);
  EXPECT_EQ(zox_log_get_mask(), ZOX_LOG_LOW | ZOX_LOG_ALWAYS);
  log.Clear();
  EXPECT_EQ(kolo_svc_get_ctx_size_zod(), 1u);
  EXPECT_EQ(log.Text(), "kolo_svc_get_ctx_size_zod: Enter\nkolo_svc_get_ctx_size_zod: Exit\n");

  EXPECT_EQ(kolo_svc_usecase_params_check_update_zod(nullptr, nullptr, 3), KOLO_OK);
  HostPerfReq perf = {1, {2, 3, 4, 5}, 6};
  EXPECT_EQ(kolo_svc_get_perf_requirements_zod(nullptr, nullptr, nullptr, &perf), KOLO_OK);
  EXPECT_EQ(perf.clock + perf.bandwidth, 0u);
  EXPECT_THAT(perf.reserved, ElementsAre(2, 3, 4, 5));
}

TEST_F(LifeCycle, RefusesNullPointersBesideTheContext) {
  Open();
  ZodServiceContext* context = session.context();
  ExpectStreamSurvives([&] {
    kolo_svc_get_scratch_bufs_len_zod(context, nullptr, 0, nullptr, 100);
    EXPECT_EQ(kolo_svc_set_scratch_bufs_zod(context, nullptr, 0, nullptr, 100), KOLO_FAILED);
    EXPECT_EQ(kolo_svc_open_zod(context, 0, &port, nullptr, nullptr, 0), KOLO_NULL_PORT);
    EXPECT_EQ(kolo_svc_get_inout_bufs_req_zod(context, nullptr, 0, nullptr), KOLO_FAILED);
    EXPECT_EQ(kolo_svc_process_zod(context, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr), KOLO_FAILED);
    EXPECT_EQ(log.Count(": Null pointer received\n"), 5u);
  });
}

TEST_F(LifeCycle, SizesTheScratchForTheWorstCase) {
  ASSERT_EQ(session.Start(), KOLO_OK);
  const std::vector<HostUsecaseParam>& params = session.params;
  EXPECT_EQ(kolo_svc_get_scratch_bufs_req_zod(session.context(), params.data(), params.size()), 10u) << log.Text();

  uint32_t sizes[11] = {};
  kolo_svc_get_scratch_bufs_len_zod(session.context(), params.data(), params.size(), sizes, 9);
  EXPECT_THAT(sizes, testing::Each(0));
  kolo_svc_get_scratch_bufs_len_zod(session.context(), params.data(), params.size(), sizes, 11);
  EXPECT_THAT(sizes, ElementsAre(testing::Gt(0), 25251840, 25251840, 13271040, 245760, 245760, 61440, 61440, 4423680,
                                 4423680, 0));

  const HostUsecaseParam unknown = Param(17, 0);
  EXPECT_EQ(kolo_svc_get_scratch_bufs_req_zod(session.context(), &unknown, 1), 0u);
}

TEST_F(LifeCycle, ScratchThatTheServiceRefusesDoesNotReachTheDriver) {
  ASSERT_EQ(session.Start(), KOLO_OK);
  std::vector<HostScratchBuf> bufs = session.scratch();
  bufs[3].address = static_cast<uint8_t*>(bufs[3].address) + 2048;
  EXPECT_EQ(SetScratch(bufs), KOLO_FAILED);
  EXPECT_TRUE(log.Contains("SetScratch: Received scratch buffer 3 not aligned to 4096\n"));
  bufs.pop_back();
  EXPECT_EQ(SetScratch(bufs), KOLO_FAILED);
  EXPECT_TRUE(log.Contains("SetScratch: Insufficient number of scratch buffers provided\n"));
  EXPECT_EQ(session.Open(port), KOLO_OK);
}

TEST_F(LifeCycle, AReplacementThatFailsLeavesNoScratch) {
  ASSERT_EQ(session.Start(), KOLO_OK);
  void (*const spoilers[])(std::vector<HostScratchBuf>&) = {
      [](auto& bufs) { bufs.back().size -= 4096; },
      [](auto& bufs) { bufs[0].size /= 2; },
      [](auto& bufs) { bufs[1].fd = -1; },
      [](auto& bufs) { bufs[1].offset = 4096; },
  };
  for (const auto spoil : spoilers) {
    std::vector<host::PageBuffer> memory;
    std::vector<HostScratchBuf> bufs = session.scratch();
    for (HostScratchBuf& buf : bufs) buf.address = memory.emplace_back(buf.size).data();
    ASSERT_EQ(SetScratch(bufs), KOLO_OK);
    spoil(bufs);
    EXPECT_EQ(SetScratch(bufs), KOLO_FAILED);
    memory.clear();

    log.Clear();
    EXPECT_EQ(session.Open(port), KOLO_FAILED);
    EXPECT_TRUE(log.Contains("scratch is unset"));
  }
  ASSERT_EQ(SetScratch(session.scratch()), KOLO_OK);
  ASSERT_EQ(session.Open(port), KOLO_OK);
  ExpectDrawnAt(Convert(2).at(1), 0.5);
}

TEST_F(LifeCycle, ScratchStaysWhileAUsecaseIsOpen) {
  Open();
  ExpectStreamSurvives([&] {
    EXPECT_EQ(SetScratch(session.scratch()), KOLO_FAILED);
    EXPECT_EQ(kolo_svc_unset_scratch_bufs_zod(session.context()), KOLO_FAILED);
  });
}

TEST_F(LifeCycle, ARefusedOpenLeavesTheStreamRunning) {
  Open();
  const HostPortDesc tight = {kWidth, kHeight, kWidth, kHeight};
  const HostPortDesc unknown_format = {kWidth, kHeight, kWidth, kHeight, 2};
  const HostUsecaseParam unknown_key = Param(17, 0);
  ExpectStreamSurvives([&] {
    log.Clear();
    EXPECT_EQ(kolo_svc_open_zod(session.context(), 0, &tight, &tight, &unknown_key, 1), KOLO_FAILED);
    EXPECT_EQ(kolo_svc_open_zod(session.context(), 0, &tight, &unknown_format, nullptr, 0), KOLO_FAILED);
    EXPECT_EQ(log.Text(),
              "ApplyUsecaseConfig: Unsupported usecase parameter key=17\n"
              "UpdateDriverUsecaseParams: Unable to apply usecase config\n"
              "GetImageFmtDesc: Unsupported pixel format\n"
              "OpenUsecase: Unable to set output image_fmt_desc_t\n");
  });
}

TEST_F(LifeCycle, AnOpenThatTheDriverRefusesLeavesNothingOpen) {
  Open();
  const std::pair<HostPortDesc, const char*> cases[] = {
      {{1920, 1080, 3840, 1088, KOLO_COLOR_P010},
       "VerifyConfiguration: Unsupported format 17, P010 linear format is not currently supported.\n"},
      {host::Nv12Port(248, 122), "Frames of 248x122 are too small, the least is 250x122\n"},
      {host::Nv12Port(0, 0), "Frames of 0x0 are too small"},
      {host::Nv12Port(2048, 240), "Frames of 2048x240 are too small, the least at half resolution is 498x242\n"},
      {host::Nv12Port(3842, 256), "Frames of 3842x256 are too large, the most is a side of 3840 and the area of"},
      {host::Nv12Port(3840, 2162), "Frames of 3840x2162 are too large"},
      {host::Nv12Port(2628, 3154), "Frames of 2628x3154 are too large, with padding they take 13381632 bytes and"},
  };
  for (const auto& [refused, message] : cases) {
    ASSERT_EQ(session.Open(port), KOLO_OK);
    log.Clear();
    EXPECT_EQ(session.Open(refused), KOLO_FAILED);
    EXPECT_TRUE(log.Contains(message)) << log.Text();
    EXPECT_EQ(CallWith({0, 1}).Run(session), KOLO_FAILED);
  }
}

TEST_F(LifeCycle, TheLeastSizesConvert) {
  ASSERT_EQ(session.Start(), KOLO_OK);
  for (const HostPortDesc& least : {host::Nv12Port(250, 122), host::Nv12Port(1922, 242), host::Nv12Port(498, 1922)}) {
    ASSERT_EQ(session.Open(least), KOLO_OK) << log.Text();
    MemoryClip clip(least,
                    {test::Draw(scene, 0, least.width, least.height), test::Draw(scene, 1, least.width, least.height)});
    ASSERT_EQ(session.Run(clip), KOLO_OK) << log.Text();
    EXPECT_FALSE(clip.outputs.at(1) == clip.outputs.at(0));
  }
}

TEST_F(LifeCycle, OneScratchServesManyUsecasesWhateverItHeld) {
  ASSERT_EQ(session.Start(), KOLO_OK);
  std::vector<Picture> first_outputs;
  uint32_t first_buffers = 0;
  for (int round = 0; round < 10; ++round) {
    ASSERT_EQ(session.Open(port), KOLO_OK);
    const std::vector<Picture> outputs = Convert(3);
    ASSERT_EQ(session.Close(), KOLO_OK);
    if (round == 0) {
      first_outputs = outputs;
      first_buffers = platform_kova_usage().buffers;
    }
    EXPECT_TRUE(outputs == first_outputs) << round;
    EXPECT_EQ(platform_kova_usage().buffers, first_buffers);
    EXPECT_EQ(platform_jorv_engines() + platform_kova_usage().instances, 0u);
    if (round == 4) {
      ASSERT_EQ(kolo_svc_unset_scratch_bufs_zod(session.context()), KOLO_OK);
      for (const HostScratchBuf& buf : session.scratch()) std::memset(buf.address, 0xA5, buf.size);
      ASSERT_EQ(SetScratch(session.scratch()), KOLO_OK);
    }
  }
}

TEST_F(LifeCycle, DeinitAloneGivesEverythingBack) {
  ASSERT_EQ(session.Start(), KOLO_OK);
  ASSERT_EQ(kolo_svc_unset_scratch_bufs_zod(session.context()), KOLO_OK);  // only its memory is wanted

  ZodServiceContext* context = nullptr;
  const std::vector<HostUsecaseParam>& params = session.params;
  const std::vector<HostScratchBuf>& bufs = session.scratch();
  ASSERT_EQ(kolo_svc_init_zod(&context, /*secure=*/1), KOLO_OK);
  ASSERT_EQ(kolo_svc_set_scratch_bufs_zod(context, params.data(), params.size(), bufs.data(), bufs.size()), KOLO_OK);
  ASSERT_EQ(kolo_svc_open_zod(context, 0, &port, &port, params.data(), params.size()), KOLO_OK);
  EXPECT_NE(platform_jorv_engines(), 0u);
  EXPECT_EQ(kolo_svc_deinit_zod(context), KOLO_OK);
  EXPECT_EQ(platform_jorv_engines() + platform_kova_usage().sessions + platform_kova_usage().buffers, 0u);
}

TEST_F(LifeCycle, LowPowerLeavesThePicturesAsTheyAre) {
  Open();
  ExpectStreamSurvives([&] {
    EXPECT_EQ(kolo_svc_lpm_zod(session.context(), 1), KOLO_OK);
    EXPECT_EQ(kolo_svc_lpm_zod(session.context(), 0), KOLO_OK);
  });
}

TEST_F(LifeCycle, AFailedChangeOfPowerIsRolledBack) {
  Open();
  ExpectStreamSurvives([&] {
    ASSERT_EQ(kolo_svc_lpm_zod(session.context(), 1), KOLO_OK);
    platform_reset();
    platform_fail("nJorvmvrWrapper_VoteforLPM", 0, -1);
    EXPECT_EQ(kolo_svc_lpm_zod(session.context(), 0), KOLO_FAILED);
    EXPECT_EQ(platform_calls("nJorvfrcWrapper_VoteforLPM"), 2u);  // woken, and put to sleep again
    ASSERT_EQ(kolo_svc_lpm_zod(session.context(), 0), KOLO_OK);

    platform_fail("nJorvmvrWrapper_VoteforLPM", 0, -1);
    EXPECT_EQ(kolo_svc_lpm_zod(session.context(), 1), KOLO_FAILED);
    EXPECT_TRUE(log.Contains("Lpm: Failed to enter sleep\n"));
  });
}

}  // namespace
}  // namespace service_test
