// What the service's tests share: a session, a small moving clip, and process calls made by hand.
#pragma once

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <vector>

#include "host/session.h"
#include "support/log_capture.h"
#include "support/memory_clip.h"

namespace service_test {

using test::MemoryClip;
using test::Picture;
using test::PortFrame;
using testing::ElementsAre;
using testing::HasSubstr;

inline HostUsecaseParam Param(int64_t key, int64_t value) { return {.key = key, .value = value}; }
inline HostUsecaseParam PortParam(const HostPortDesc& port) {
  return {.key = KOLO_KEY_EXT_DOWNSCALE, .value_type = KOLO_VALUE_PORT, .port = port};
}

// The buffers and records of one process call, free to be wrong.
struct Call {
  std::vector<HostBufRef> inputs;
  std::vector<HostBufRef> outputs;
  std::vector<HostBufRef> metadata;
  HostFrameGroup out_group{};
  HostBufReq req{};

  uint32_t Run(const host::Session& session) {
    const HostFrameGroup in_group = {.bufs = inputs.data(),
                                     .num_bufs = static_cast<int32_t>(inputs.size()),
                                     .meta_bufs = metadata.data(),
                                     .num_meta_bufs = static_cast<int32_t>(metadata.size())};
    out_group.bufs = outputs.data();
    out_group.num_bufs = static_cast<int32_t>(outputs.size());
    return kolo_svc_process_zod(session.context(), &session.controls, nullptr, nullptr, &in_group, &out_group, &req);
  }
};

class ServiceTest : public testing::Test {
 protected:
  static constexpr int kWidth = 320;
  static constexpr int kHeight = 192;

  explicit ServiceTest(int width = kWidth, int height = kHeight) : port(host::Nv12Port(width, height)) {
    session.AddParam(KOLO_KEY_PIPELINE, KOLO_PIPELINE_SEQUENTIAL);  // most tests count inputs, calls or buffers
    session.fallbacks = host::Fallbacks::kAll;                      // the library's own defaults
    for (int time = 0; time < 5; ++time) {
      pictures.push_back(test::Draw(scene, time, width, height));
      in.emplace_back(port, pictures.back());
    }
    for (int i = 0; i < 7; ++i) out.emplace_back(port);
  }

  void Open() {
    ASSERT_EQ(session.Start(), KOLO_OK) << log.Text();
    ASSERT_EQ(session.Open(port), KOLO_OK) << log.Text();
  }

  MemoryClip Clip(int frames) const { return {port, {pictures.begin(), pictures.begin() + frames}}; }

  // The outputs of a whole stream.
  std::vector<Picture> Convert(int frames) {
    MemoryClip clip = Clip(frames);
    EXPECT_EQ(session.Run(clip), KOLO_OK) << log.Text();
    return clip.outputs;
  }

  // Expects that `disturb`, between the first and the second call of a stream, changes none of its pictures.
  template <typename Disturb>
  void ExpectStreamSurvives(Disturb disturb) {
    const std::vector<Picture> expected = Convert(4);
    MemoryClip clip = Clip(4);
    ASSERT_EQ(session.Step(clip), KOLO_OK);
    disturb();
    ASSERT_EQ(session.Run(clip), KOLO_OK) << log.Text();
    EXPECT_TRUE(clip.outputs == expected);
  }

  // A call with these frames of the clip, and the first `num_outputs` of `out`.
  Call CallWith(std::initializer_list<int> frames, int num_outputs = 2) const {
    Call call;
    for (const int frame : frames) call.inputs.push_back(in[frame].ref());
    for (int i = 0; i < num_outputs; ++i) call.outputs.push_back(out[i].ref());
    return call;
  }

  void ExpectRefusal(Call call, const char* message) {
    log.Clear();
    EXPECT_EQ(call.Run(session), KOLO_FAILED);
    EXPECT_TRUE(log.Contains(message)) << log.Text();
  }

  HostBufReq Requirement(uint32_t max = 0) const {
    HostBufReq req{};
    EXPECT_EQ(kolo_svc_get_inout_bufs_req_zod(session.context(), &session.controls, max, &req), KOLO_OK);
    return req;
  }

  // The picture is much nearer to the scene at that time than a plain mix of its neighbours is.
  void ExpectDrawnAt(const Picture& picture, double time) const {
    const Picture truth = test::Draw(scene, time, port.width, port.height);
    const int previous = static_cast<int>(time);
    const Picture mix =
        test::Blend(pictures[previous], pictures[previous + 1], static_cast<int>((time - previous) * 256));
    EXPECT_LT(4 * test::MeanSquaredError(picture.luma, truth.luma), test::MeanSquaredError(mix.luma, truth.luma))
        << "at time " << time;
  }

  LogCapture log;
  host::Session session;
  const HostPortDesc port;
  const test::Scene scene = test::Pan(10, -4);
  std::vector<Picture> pictures;
  std::vector<PortFrame> in;  // the pictures
  std::vector<PortFrame> out;
};

}  // namespace service_test
