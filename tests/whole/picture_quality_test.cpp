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

TEST(EngineRoad, IsNoWorseThanABlendAtACut) {
  const Scene scene = Cut(10);
  const Quality quality = MeasureQuality({Draw(scene, 8, 640, 480), Draw(scene, 9, 640, 480), Draw(scene, 10, 640, 480)});
  EXPECT_GE(quality.luma, quality.luma_of_blend - 0.05);
}

}  // namespace
