#include <gtest/gtest.h>

#include <vector>

#include "support/engine_road.h"
#include "support/pictures.h"
#include "support/quality_scenes.h"

namespace {

using namespace test;

class EngineRoadQuality : public testing::TestWithParam<QualityScene> {};

TEST_P(EngineRoadQuality, RecreatesDroppedFrames) {
  const Quality quality = MeasureQuality(DrawClip(GetParam().scene));
  EXPECT_GE(quality.luma, GetParam().least_psnr);
  EXPECT_GE(quality.chroma, quality.chroma_of_blend - 0.1);
}

INSTANTIATE_TEST_SUITE_P(Scenes, EngineRoadQuality, testing::ValuesIn(QualityScenes()),
                         [](const auto& info) { return info.param.name; });

TEST(EngineRoad, BlendsAtACutEvenBetweenBlackBars) {
  for (int bar : {0, 120}) {
    const Scene scene = [=](double x, double y, double time) {
      return y < bar || y >= 480 - bar ? 16 : Cut(1)(x, y, time);
    };
    const Picture previous = Draw(scene, 0, 640, 480), next = Draw(scene, 1, 640, 480);
    EXPECT_TRUE(EngineRoad(640, 480).Interpolate(previous, next) == Blend(previous, next, 128)) << bar;
  }
}

TEST(EngineRoad, DoesNotTakeHeavyGrainForACut) {
  Random random(1);
  const Scene clean = Pan(12, 0);
  const Scene grainy = [&](double x, double y, double time) { return clean(x, y, time) + random.Between(-16, 16); };
  const Quality quality =
      MeasureQuality({Draw(grainy, 0, 640, 480), Draw(clean, 1, 640, 480), Draw(grainy, 2, 640, 480)});
  EXPECT_GT(quality.luma, quality.luma_of_blend + 6);
}

}  // namespace
