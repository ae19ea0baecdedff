// Which frames of a clip are repeated, and that the host's choice of fallbacks spoils no others.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>

#include "support/quality_scenes.h"
#include "support/service_road.h"

namespace {

using namespace test;
using host::Fallbacks;
using testing::ElementsAre;
using testing::IsEmpty;
using Clip = std::vector<Picture>;

Clip ClipOf(const Scene& scene, int frames) {
  Clip clip;
  for (int time = 0; time < frames; ++time) clip.push_back(Draw(scene, time, 640, 480));
  return clip;
}

std::vector<int> Repeats(const Clip& clip, const SessionSetup& setup) {
  return RepeatedPairs(clip, ConvertClip(clip, setup));
}

std::vector<QualityScene> ScenesWithoutCuts() {
  std::vector<QualityScene> scenes = QualityScenes();
  scenes.push_back({"FastTilt", Pan(0, 25)});
  scenes.push_back(
      {"TiltOutOfRange", [](double x, double y, double t) { return Texture(x, y + 40 * std::min(t, 4.0)); }});
  scenes.push_back({"DiscOverBlack", [](double x, double y, double t) {
                      return std::hypot(x - 200 - 7 * t, y - 200 - 3 * t) < 90 ? Texture(x - 7 * t, y - 3 * t) : 16;
                    }});
  return scenes;
}

class WithoutCuts : public testing::TestWithParam<QualityScene> {};
INSTANTIATE_TEST_SUITE_P(, WithoutCuts, testing::ValuesIn(ScenesWithoutCuts()),
                         [](const auto& info) { return info.param.name; });

TEST_P(WithoutCuts, TheHostsChoiceDoesNoHarm) {
  const Clip clip = ClipOf(GetParam().scene, 13);
  const Remade none = RemakeOddFrames(clip, With(Fallbacks::kNone)),
               cuts = RemakeOddFrames(clip, With(Fallbacks::kCuts));
  EXPECT_THAT(cuts.repeated, IsEmpty());
  EXPECT_GE(cuts.Psnr(), none.Psnr() - 0.1);
}

TEST(Fallbacks, ACutIsRepeatedAndNeverMixed) {
  const Clip clip = ClipOf(Cut(3), 6);
  EXPECT_THAT(Repeats(clip, With(Fallbacks::kNone)), IsEmpty());
  for (const Fallbacks choice : {Fallbacks::kCuts, Fallbacks::kAll}) {
    EXPECT_THAT(Repeats(clip, With(choice)), ElementsAre(2));
    const Clip outputs = ConvertClip(clip, [&](host::Session& session) {
      session.fallbacks = choice;
      session.controls = host::ControlsFor(30, 75);
    });
    for (const int output : {5, 6, 7}) {  // at 2.0, 2.4 and 2.8
      EXPECT_LT(MeanSquaredError(outputs[output].luma, clip[output < 7 ? 2 : 3].luma), 1) << output;
    }
  }
}

TEST(Fallbacks, AFlashIsTwoCuts) {
  Clip clip = ClipOf(Pan(12, 0), 7);
  clip[3] = Picture::Blank(640, 480, 235);
  for (const Fallbacks choice : {Fallbacks::kCuts, Fallbacks::kAll})
    EXPECT_THAT(Repeats(clip, With(choice)), ElementsAre(2, 3));
}

TEST(Fallbacks, OnlyThePresetsSeeACutInTheDark) {
  const Clip clip = ClipOf([cut = Cut(3)](double x, double y, double t) { return 50 + (cut(x, y, t) - 128) / 5; }, 6);
  EXPECT_THAT(Repeats(clip, With(Fallbacks::kCuts)), IsEmpty());
  EXPECT_THAT(Repeats(clip, With(Fallbacks::kAll)), ElementsAre(2));
}

void WithSmartFallback(host::Session& session) {
  session.fallbacks = Fallbacks::kAll;
  session.controls.smart_fb_level = 40;
}

TEST(Fallbacks, TheSmartOneRepeatsSlowMotion) {
  const Clip slow = ClipOf(Pan(4, 0), 4);
  EXPECT_THAT(Repeats(slow, With(Fallbacks::kCuts)), IsEmpty());
  EXPECT_THAT(Repeats(slow, WithSmartFallback), ElementsAre(0, 1, 2));
  EXPECT_THAT(Repeats(ClipOf(Pan(8, 0), 4), WithSmartFallback), IsEmpty());
}

TEST(Fallbacks, TheSceneFallbackHoldsForAWhileAfterACut) {
  const Scene bright = Pan(8, 0), dark = Dimmed(Pan(8, 0), 0.4);
  const Clip clip =
      ClipOf([&](double x, double y, double t) { return t < 3 ? bright(x, y, t) : dark(x + 900, y, t); }, 10);
  const auto tune = [](host::Session& session) {
    EXPECT_EQ(session.Tune("FRCTUNE_SCENE_FB_EN", 1), KOLO_OK);
    EXPECT_EQ(session.Tune("FRCTUNE_SCENE_FB_FRAME_COUNTER", 4), KOLO_OK);
  };
  EXPECT_THAT(RepeatedPairs(clip, ConvertClip(clip, WithSmartFallback, tune)), ElementsAre(2, 3, 4, 5, 6));
}

}  // namespace
