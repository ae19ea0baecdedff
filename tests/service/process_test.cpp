// Single process calls: their records, their metadata, and what they refuse.
#include <cmath>

#include "service_test.h"

namespace service_test {
namespace {

using Process = ServiceTest;

std::vector<int> MetaFlags(const HostBufReq& req) { return {req.meta, req.meta + req.num_meta * req.meta_stride}; }

TEST_F(Process, DescribesTheOutputBuffers) {
  const HostPortDesc full_hd = {1920, 1080, 2048, 1088, KOLO_COLOR_NV12, /*tag=*/77};
  ASSERT_EQ(session.Start(), KOLO_OK);
  ASSERT_EQ(session.Open(full_hd), KOLO_OK);
  const PortFrame input(full_hd), first(full_hd), second(full_hd);
  Call call = {{input.ref(), input.ref()}, {first.ref(), second.ref()}};
  ASSERT_EQ(call.Run(session), KOLO_OK);

  const HostFrameGroup& group = call.out_group;
  EXPECT_EQ(std::tuple(group.width, group.height, group.tag, group.num_attrs), std::tuple(1920, 1080, 77u, 2));
  for (uint32_t i : {0, 1}) {
    EXPECT_EQ(group.attrs[i].index, i);
    EXPECT_THAT(group.attrs[i].plane_stride, ElementsAre(2048, 2048, 0, 0));
    EXPECT_THAT(group.attrs[i].plane_size, ElementsAre(2228224, 1114112, 0, 0));
  }
}

TEST_F(Process, WritesNoMoreResultsThanTheGroupHolds) {
  Open();
  Call call = CallWith({0, 1}, 7);
  call.out_group.results[5].flags = 0xFF;
  ASSERT_EQ(call.Run(session), KOLO_OK);
  EXPECT_EQ(call.out_group.num_attrs, 6);
  EXPECT_EQ(call.out_group.results[5].flags, 0u);
  EXPECT_EQ(call.out_group.bufs, call.outputs.data());  // they lie where a seventh result would
  EXPECT_EQ(call.out_group.num_bufs, 7);
}

TEST_F(Process, OnlyEverSetsResultFlags) {
  Open();
  Call call = CallWith({0, 1});
  call.req.result_flags = 0x80;
  ASSERT_EQ(call.Run(session), KOLO_OK);
  EXPECT_EQ(call.req.result_flags, 0x80 | KOLO_RESULT_END_OF_SET);
}

TEST_F(Process, AListEndsAtAnEmptyEntry) {
  Open();
  Call call = CallWith({0, 1, 2});
  call.inputs[1].size = 0;
  ASSERT_EQ(call.Run(session), KOLO_OK);
  EXPECT_EQ(call.req.num_out_filled, 1);  // a stream of one frame
  EXPECT_TRUE(out[0].picture() == pictures[0]);
}

TEST_F(Process, RefusedBuffersLeaveTheStreamAlone) {
  Open();
  Call short_input = CallWith({2});
  short_input.inputs[0].size -= 1;
  Call short_output = CallWith({2});
  short_output.outputs[1].size -= 1;
  const std::pair<Call, const char*> cases[] = {
      {short_input, "Process: Unable to retrieve input images from kolo\n"},
      {short_output, "Process: Unable to retrieve output images from kolo\n"},
      {CallWith({0, 1, 2}), "PreProcessImpl: Provided input buffers do not meet driver requirements\n"},
      {CallWith({0, 1, 2, 3, 4, 0, 1}), "PreProcessImpl: Provided input buffers do not meet driver requirements\n"},
      {CallWith({0, 1}, 1), "PreProcessImpl: Provided output buffers do not meet driver requirements\n"},
      {CallWith({2}, 1), "PreProcessImpl: Provided output buffers do not meet driver requirements\n"},
  };
  ExpectStreamSurvives([&] {
    for (const auto& [call, message] : cases) ExpectRefusal(call, message);
  });
}

TEST_F(Process, RefusesNullListsAndTakesNegativeCountsForNone) {
  Open();
  const HostBufRef frames[] = {in[2].ref(), out[0].ref(), out[1].ref()};
  const HostFrameGroup inputs = {.bufs = frames, .num_bufs = 1};
  const HostFrameGroup outputs = {.bufs = frames + 1, .num_bufs = 2};
  const struct {
    HostFrameGroup in, out;
    const char* message = "Process: Null pointer received\n";
  } cases[] = {
      {{.num_bufs = 1}, outputs},
      {{.bufs = frames, .num_bufs = 1, .num_meta_bufs = 5}, outputs},
      {inputs, {.num_bufs = 2}},
      {inputs, {.bufs = frames + 1, .num_bufs = -1}, "Provided output buffers do not meet driver requirements"},
  };
  ExpectStreamSurvives([&] {
    for (auto c : cases) {
      log.Clear();
      HostBufReq req{};
      EXPECT_EQ(kolo_svc_process_zod(session.context(), &session.controls, nullptr, nullptr, &c.in, &c.out, &req),
                KOLO_FAILED);
      EXPECT_TRUE(log.Contains(c.message)) << log.Text();
      EXPECT_EQ(c.out.num_attrs, 0);
    }
  });
}

TEST_F(Process, TakesAnyHint) {
  session.AddParam(KOLO_KEY_FRAME_RATE_HINT, INT64_MAX);
  Open();
  for (const double hint : {double{NAN}, -1.0, 1e300}) {
    session.controls.frame_rate_hint = hint;
    EXPECT_EQ(Convert(2).size(), 3u) << hint;
  }
}

TEST_F(Process, RefusesASmallBufferForALayoutWhoseSizeWrapsIn32Bits) {
  const HostPortDesc huge = {1920, 1080, 65535, 43692, KOLO_COLOR_NV12};
  ASSERT_EQ(session.Start(), KOLO_OK);
  ASSERT_EQ(session.Open(huge), KOLO_OK);
  const test::Buffer memory(65536);
  const HostBufRef buffer = {memory.data(), 65536};
  ExpectRefusal({{buffer, buffer}, {buffer, buffer}}, "Process: Unable to retrieve input images from kolo\n");
}

TEST_F(Process, FlagsTheMetadataThatEachInputNeeds) {
  const HostUsecaseParam half_size = PortParam({kWidth / 2, kHeight / 2});
  const struct {
    std::vector<HostUsecaseParam> params;
    std::vector<int> flags;
    int16_t level = KOLO_LEVEL_HIGH;
  } cases[] = {
      {{}, {0, 0, 0, 0, 0, 0, 0, 0, 0, 0}},
      {{Param(KOLO_KEY_EXT_MBI, 0)}, {0, 0, 0, 0, 0, 1, 1, 1, 1, 0}},
      {{Param(KOLO_KEY_EXT_MBI, 0), Param(KOLO_KEY_MV_DIR, 1)}, {0, 0, 0, 0, 0, 1, 0, 1, 0, 0}},
      {{Param(KOLO_KEY_EXT_MBI, 1), Param(KOLO_KEY_MV_DIR, 2)}, {0, 0, 0, 0, 0, 0, 1, 0, 1, 0}},
      {{Param(KOLO_KEY_EXT_MBI, KOLO_MBI_GPU)}, {0, 0, 0, 0, 0, 1, 1, 0, 0, 0}},
      {{Param(KOLO_KEY_EXT_MBI, 0)}, {0, 0, 0, 0, 0, 0, 0, 0, 0, 0}, KOLO_LEVEL_BYPASS},
      {{half_size}, {0, 0, 0, 0, 0, 0, 0, 0, 0, 0}},  // of no use at full resolution
  };
  ASSERT_EQ(session.Start(), KOLO_OK);
  const std::vector<HostUsecaseParam> common = session.params;
  for (const auto& c : cases) {
    session.params = c.params;
    session.params.insert(session.params.end(), common.begin(), common.end());
    session.controls.level = c.level;
    ASSERT_EQ(session.Open(port), KOLO_OK) << log.Text();
    EXPECT_EQ(MetaFlags(Requirement()), c.flags) << &c - cases;
  }
  const HostBufReq max = Requirement(/*max=*/1);
  EXPECT_EQ(std::tuple(max.num_in, max.num_out, max.num_meta, max.meta_stride), std::tuple(4, 4, 4u, 5u));
}

// Metadata in which nothing moves, for the second of two inputs.
class HostMotion : public ServiceTest {
 protected:
  void SetUp() override {
    session.AddParam(KOLO_KEY_EXT_MBI, KOLO_MBI_CODEC_ALIGNED);
    Open();
    HostMbiProps props[2];
    ASSERT_EQ(kolo_svc_query_zod_mbi_req_zod(KOLO_MBI_CODEC_ALIGNED, &port, nullptr, 0, props), KOLO_OK);
    vectors = test::Buffer(props[0].size);
    const HostBufRef full = {vectors.data(), static_cast<int32_t>(props[0].size)};
    const HostBufRef low = {vectors.data(), static_cast<int32_t>(props[1].size)};
    start.metadata = {{}, {}, {}, {}, {}, full, full, low, low};
  }

  test::Buffer vectors;
  Call start = CallWith({0, 1});
};

TEST_F(HostMotion, ComesWithTheSecondInputAlsoWhenAStreamStartsUnannounced) {
  ASSERT_EQ(start.Run(session), KOLO_OK) << log.Text();
  EXPECT_THAT(MetaFlags(start.req), ElementsAre(1, 1, 1, 1, 0));
  ASSERT_EQ(start.Run(session), KOLO_OK) << log.Text();

  Call next = CallWith({2});
  next.metadata = {start.metadata.begin() + KOLO_NUM_META_KINDS, start.metadata.end()};
  EXPECT_EQ(next.Run(session), KOLO_OK) << log.Text();
}

TEST_F(HostMotion, IsRefusedWhenABufferIsMissingOrWrong) {
  const std::pair<HostBufRef, const char*> cases[] = {
      {{nullptr, 4096}, "InitMbi: Invalid mbi buffer provided\n"},
      {{vectors.data(), 16}, "Failed to initialize backward MBI at index 6\n"},
      {{vectors.data(), -1}, "Failed to initialize backward MBI at index 6\n"},
      {{nullptr, 0}, "Received null source MBI\n"},
  };
  for (const auto& [buffer, message] : cases) {
    Call call = start;
    call.metadata[6] = buffer;
    ExpectRefusal(call, message);
  }
  start.metadata.pop_back();
  ExpectRefusal(start, "low-res backward MBI at index 8, meta array of size 8 is too short\n");
}

// The first two inputs, each with a copy at half size.
class HostDownscale : public ServiceTest {
 protected:
  HostDownscale() : ServiceTest(2 * kWidth, 2 * kHeight) {
    session.AddParam(KOLO_KEY_FORCE_HALF_RES, 1);
    start.metadata.resize(2 * KOLO_NUM_META_KINDS);
    for (int time : {0, 1}) {
      const auto half_scene = [&](double x, double y, double t) { return scene(2 * x + 0.5, 2 * y + 0.5, t); };
      halves.emplace_back(half_port, test::Draw(half_scene, time, kWidth, kHeight));
      start.metadata[time * KOLO_NUM_META_KINDS + KOLO_META_DOWNSCALED_FRAME] = halves.back().ref();
    }
  }

  const HostPortDesc half_port = host::Nv12Port(kWidth, kHeight);
  std::vector<PortFrame> halves;
  Call start = CallWith({0, 1});
};

TEST_F(HostDownscale, WithALayoutFixedAtOpen) {
  session.params.push_back(PortParam(half_port));
  Open();
  EXPECT_THAT(MetaFlags(Requirement()), ElementsAre(0, 0, 0, 0, 1, 0, 0, 0, 0, 1));
  for (int stream = 0; stream < 2; ++stream) {  // the second starts unannounced
    ASSERT_EQ(start.Run(session), KOLO_OK) << log.Text();
    ExpectDrawnAt(out[1].picture(), 0.5);
  }

  Call wrong = start;
  wrong.metadata[9].size = -1;
  ExpectRefusal(wrong, "Failed to initialize external downscale image at index 9\n");
  wrong.metadata.pop_back();
  ExpectRefusal(wrong, "image at index 9, meta array of size 9 is too short\n");
  session.controls.ext_ds_stride = 1024;
  ExpectRefusal(start, "External downscale image stride and scanlines expected to be 0\n");
}

TEST_F(HostDownscale, WithALayoutFromTheControls) {
  session.params.push_back(PortParam({kWidth, kHeight}));
  Open();
  ExpectRefusal(start, "UpdateImageFmtDescExtDs: Unable to set external downscale image_fmt_desc_t\n");
  session.controls.valid = 0;
  ExpectRefusal(start, "Process: External downscale image format descriptor is unset\n");

  session.controls.valid = 1;
  session.controls.ext_ds_stride = half_port.stride;
  session.controls.ext_ds_scanlines = half_port.scanlines;
  ASSERT_EQ(start.Run(session), KOLO_OK) << log.Text();
  ExpectDrawnAt(out[1].picture(), 0.5);
  session.controls = {};
  EXPECT_EQ(start.Run(session), KOLO_OK) << log.Text();
}

}  // namespace
}  // namespace service_test
