// What the library refuses by itself; its good paths are shown through the adapters, in tests/engine.
#include <gtest/gtest.h>

#include "jorv.h"
#include "support/fint_run.h"

namespace test {
namespace {

class JorvCalls : public testing::Test {
 protected:
  ~JorvCalls() override { EXPECT_EQ(nJorvfrcWrapper_FreeJorvfrc(handle_), JORV_OK); }

  int32_t Prepare(const JorvfrcParam& param) const { return nJorvfrcWrapper_Prepare(handle_, &param); }

  Buffer config_{4096};
  FintRun run_{160, 64};
  const uintptr_t handle_ = hJorvfrcWrapper_AllocJorvfrc(config_.data(), 4096);
};

TEST_F(JorvCalls, PrepareRefusesBlocksThatWouldLeadOutsideTheirBuffers) {
  void (*const spoilers[])(JorvfrcParam&) = {
      [](JorvfrcParam& p) { p.width = 0; },
      [](JorvfrcParam& p) { p.height = 60; },
      [](JorvfrcParam& p) { p.num_outputs = 2; },
      [](JorvfrcParam& p) { p.fallback_phase[0] = 257; },
      [](JorvfrcParam& p) { p.next.size -= 1; },
      [](JorvfrcParam& p) { p.output[0].extra_rows += 1; },
      [](JorvfrcParam& p) { p.prev.stride = 152; },
      [](JorvfrcParam& p) { p.blend[0].size -= 1; },
      [](JorvfrcParam& p) { p.forward[0].stride = 38; },
      [](JorvfrcParam& p) { p.forward[0].stride = 41; },
      [](JorvfrcParam& p) { p.tail.blend[0] = static_cast<const uint8_t*>(p.tail.blend[0]) + 1; },
      [](JorvfrcParam& p) { p.tail.fallback[0] = nullptr; },
      [](JorvfrcParam& p) { p.tail.output_format[0] = IMAGE_FMT_P010; },
      [](JorvfrcParam& p) { p.tail.output_format[0] = IMAGE_FMT_NV12_BREL, p.output_is_brel = 1; },
      [](JorvfrcParam& p) { p.stats_enable = 1; },
      [](JorvfrcParam& p) { p.mode = JORVFRC_GRADIENT; },
  };
  for (size_t i = 0; i < std::size(spoilers); ++i) {
    JorvfrcParam param = run_.param;
    ASSERT_EQ(Prepare(param), JORV_OK);
    spoilers[i](param);
    EXPECT_EQ(Prepare(param), JORV_BAD_ARGUMENT) << i;
    EXPECT_EQ(nJorvfrcWrapper_Update(handle_), JORV_BAD_STATE) << i;
  }
}

TEST_F(JorvCalls, PrepareRefusesAPackedFrameThatTheFormatCodeDoesNotAnnounce) {
  FintRun run(160, 64, {IMAGE_FMT_P010, IMAGE_FMT_TP10_BREL});
  ASSERT_EQ(Prepare(run.param), JORV_OK);
  run.param.format = JORV_FORMAT_P010;
  EXPECT_EQ(Prepare(run.param), JORV_BAD_ARGUMENT);
}

TEST_F(JorvCalls, RunsOneJobAtATimeFromItsOwnCopyOfTheBlock) {
  const Picture picture = Draw(Pan(0, 0), 0, 160, 64);
  run_.previous.Write(picture);
  run_.next.Write(picture);
  JorvfrcParam param = run_.param;
  ASSERT_EQ(Prepare(param), JORV_OK);
  param = {};
  ASSERT_EQ(nJorvfrcWrapper_Update(handle_), JORV_OK);
  EXPECT_EQ(Prepare(run_.param), JORV_BAD_STATE);
  EXPECT_EQ(nJorvfrcWrapper_Wait(handle_), JORV_OK);
  EXPECT_TRUE(run_.output.Read() == picture);
  EXPECT_EQ(nJorvfrcWrapper_Update(handle_), JORV_BAD_STATE);

  EXPECT_EQ(nJorvfrcWrapper_VoteforLPM(handle_, 1), JORV_OK);
  EXPECT_EQ(Prepare(run_.param), JORV_BAD_STATE);
}

TEST_F(JorvCalls, NeedsAWholeConfigurationBuffer) {
  EXPECT_EQ(hJorvfrcWrapper_AllocJorvfrc(config_.data(), 4095), 0u);
  EXPECT_EQ(hJorvmvrWrapper_AllocJorvmvr(nullptr, 4096), 0u);
}

}  // namespace
}  // namespace test
