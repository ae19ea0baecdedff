// A host that gives no use-case key, no tuning and no controls gets twice the rate, drawn.
#include <gtest/gtest.h>

#include "host/session.h"
#include "support/memory_clip.h"

namespace {

using namespace test;

TEST(PlainHost, ConvertsAClipWithTheLibrarysDefaults) {
  constexpr int kWidth = 640, kHeight = 360, kFrames = 6;
  const Scene scene = Pan(12, -4);
  std::vector<Picture> pictures;
  for (int time = 0; time < kFrames; ++time) pictures.push_back(Draw(scene, time, kWidth, kHeight));
  const HostPortDesc port = host::Nv12Port(kWidth, kHeight);
  MemoryClip clip(port, pictures);

  host::Session session;
  session.params.clear();
  session.fallbacks = host::Fallbacks::kAll;
  session.controls = {};
  ASSERT_EQ(session.Start(), KOLO_OK);
  ASSERT_EQ(session.Open(port), KOLO_OK);
  ASSERT_EQ(session.Run(clip), KOLO_OK);

  ASSERT_EQ(clip.outputs.size(), 2u * kFrames - 1);
  for (int i = 0; i < kFrames; ++i) EXPECT_TRUE(clip.outputs[2 * i] == pictures[i]) << i;
  for (int i = 1; i + 1 < kFrames; ++i) {  // a first pair may be taken for a cut
    const Picture truth = Draw(scene, i + 0.5, kWidth, kHeight);
    EXPECT_GT(Psnr(MeanSquaredError(clip.outputs[2 * i + 1].luma, truth.luma)), 35) << i;
  }
}

}  // namespace
