/*
 * Holds recreated in-between frames to a least PSNR per scene, and checks how the engine tells a
 * cut from motion. Two parameterised suites draw each quality scene as a clip: one measures the
 * engine on its own, the other runs the clip through the service twice, with default settings and
 * with full search. The remaining tests drive the engine with constructed picture pairs, where a
 * cut must give an exact blend and grain must not.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

#include "support/engine_road.h"
#include "support/pictures.h"
#include "support/quality_scenes.h"
#include "support/service_road.h"

namespace {

using namespace test;

class EngineRoadQuality : public testing::TestWithParam<QualityScene> {};

TEST_P(EngineRoadQuality, RecreatesDroppedFrames) {
  const Quality quality = MeasureQuality(DrawClip(GetParam().scene));
  EXPECT_GE(quality.luma, GetParam().least_psnr);
  // Chroma has no fixed floor: it may fall at most 0.1 below what a plain blend of the neighbours
  // reaches.
  EXPECT_GE(quality.chroma, quality.chroma_of_blend - 0.1);
}

INSTANTIATE_TEST_SUITE_P(Scenes, EngineRoadQuality, testing::ValuesIn(QualityScenes()),
                         [](const auto& info) { return info.param.name; });

class ServiceQuality : public testing::TestWithParam<QualityScene> {};

TEST_P(ServiceQuality, RecreatesDroppedFramesWithAndWithoutTheOpticalFlow) {
  const std::vector<Picture> clip = DrawClip(GetParam().scene);
  EXPECT_GE(RemakeOddFrames(clip).Psnr(), GetParam().least_psnr);

  constexpr double kFlawless = 50;  // in the dark a full search gets no further
  const auto full_search = [](host::Session& session) { session.AddParam(KOLO_KEY_FULL_SEARCH_ME, 1); };
  // A scene that asks for 60 is held to 50 here, while one that asks for 38 keeps its 38.
  EXPECT_GE(RemakeOddFrames(clip, full_search).Psnr(), std::min(GetParam().least_psnr, kFlawless));
}

INSTANTIATE_TEST_SUITE_P(Scenes, ServiceQuality, testing::ValuesIn(QualityScenes()),
                         [](const auto& info) { return info.param.name; });

TEST(EngineRoad, BlendsAtACutEvenInTheDarkOrBetweenBlackBars) {
  const struct {
    int bar;
    double enlargement;
    double contrast;
  } cases[] = {{0, 1, 1}, {120, 1, 1}, {0, 4, 1.0 / 3}, {0, 4, 1.0 / 8}, {120, 4, 1.0 / 8}};
  for (const auto& c : cases) {
    const Scene cut = Dimmed(Cut(1), c.contrast);
    const Scene scene = [&](double x, double y, double time) {
      // With a bar of 120, rows 0 to 119 and 360 to 479 are a constant 16, so only the middle 240
      // rows show the cut.
      return y < c.bar || y >= 480 - c.bar ? 16 : cut(x / c.enlargement, y / c.enlargement, time);
    };
    const Picture previous = Draw(scene, 0, 640, 480), next = Draw(scene, 1, 640, 480);
    EXPECT_TRUE(EngineRoad(640, 480).Interpolate(previous, next) == Blend(previous, next, 128)) << &c - cases;
  }
}

TEST(EngineRoad, DoesNotTakeHeavyGrainForACut) {
  for (const double contrast : {1.0, 1.0 / 4}) {
    Random random(1);
    const Scene pan = Pan(12, 0), clean = Dimmed(pan, contrast);
    const Scene grainy =
        Dimmed([&](double x, double y, double time) { return pan(x, y, time) + random.Between(-16, 16); }, contrast);
    // Only the outer frames carry grain. The middle one is drawn clean, so the result is measured
    // against the motion and not against random noise.
    const Quality quality =
        MeasureQuality({Draw(grainy, 0, 640, 480), Draw(clean, 1, 640, 480), Draw(grainy, 2, 640, 480)});
    EXPECT_GT(quality.luma, quality.luma_of_blend + 6) << contrast;
  }
}

}  // namespace
