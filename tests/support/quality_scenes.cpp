#include "support/quality_scenes.h"

#include "support/engine_road.h"

namespace test {
namespace {

constexpr int kWidth = 640;
constexpr int kHeight = 480;
constexpr int kFrames = 21;

}  // namespace

Quality MeasureQuality(const std::vector<Picture>& clip) {
  EngineRoad road(clip[0].width, clip[0].height);
  Quality errors = {};
  int count = 0;
  for (size_t i = 1; i + 1 < clip.size(); i += 2, ++count) {
    const Picture made = road.Interpolate(clip[i - 1], clip[i + 1]), blend = Blend(clip[i - 1], clip[i + 1], 128);
    errors.luma += MeanSquaredError(made.luma, clip[i].luma);
    errors.luma_of_blend += MeanSquaredError(blend.luma, clip[i].luma);
    errors.chroma += MeanSquaredError(made.chroma, clip[i].chroma);
    errors.chroma_of_blend += MeanSquaredError(blend.chroma, clip[i].chroma);
  }
  return {Psnr(errors.luma / count), Psnr(errors.luma_of_blend / count), Psnr(errors.chroma / count),
          Psnr(errors.chroma_of_blend / count)};
}

std::vector<QualityScene> QualityScenes() {
  const struct {
    const char* name;
    Scene scene;
    double contrast;
    double least_psnr;
  } rows[] = {
      {"Pan", Pan(-5.3, -2.2), 1, 48},
      {"FastPan", Pan(-22, -9), 1, 47},
      {"DarkFastPan", Pan(-22, -9), 1.0 / 8, 55},
      {"Disc", Disc(kWidth, kHeight), 1, 43},
      {"DimDisc", Disc(kWidth, kHeight), 1.0 / 3, 52},
      {"ZoomAndTurn", ZoomAndTurn(kWidth, kHeight), 1, 48},
      {"Balls", Balls(), 1, 33},
      {"Fade", Fade(), 1, 47},
      {"StillWithNoise", StillWithNoise(), 1, 41.3},
      {"Overlay", Overlay(kWidth, kHeight), 1, 35},
  };
  std::vector<QualityScene> scenes;
  for (const auto& row : rows) scenes.push_back({row.name, Dimmed(row.scene, row.contrast), row.least_psnr});
  return scenes;
}

std::vector<Picture> DrawClip(const Scene& scene) {
  std::vector<Picture> clip;
  for (int time = 0; time < kFrames; ++time) clip.push_back(Draw(scene, time, kWidth, kHeight));
  return clip;
}

}  // namespace test
