// What the fallbacks do to the pictures of the whole library. Every second frame is dropped and made again, for each of
// the host's choices. A line has the luma PSNR over the pairs that `cuts` does not repeat, and the repeated pairs.
//
//   bench_picture               the made scenes
//   bench_picture CLIP.y4m ...  real clips
#include "clips.h"
#include "support/quality_scenes.h"
#include "support/service_road.h"
#include "zox/log.h"

namespace {

using host::Fallbacks;

test::Remade Remake(const bench::Clip& clip, Fallbacks fallbacks) {
  return test::RemakeOddFrames(clip, [&](host::Session& session) {
    session.fallbacks = fallbacks;
    if (host::UsualMotion(clip[0].width, clip[0].height) == host::Motion::kHalf) {
      session.AddParam(KOLO_KEY_FORCE_HALF_RES, 1);
    }
  });
}

void Report(const std::string& name, const bench::Clip& clip) {
  const test::Remade none = Remake(clip, Fallbacks::kNone), cuts = Remake(clip, Fallbacks::kCuts),
                     all = Remake(clip, Fallbacks::kAll);
  std::printf("%s\n", name.c_str());
  for (const auto& [choice, remade] : {std::pair("none", &none), {"cuts", &cuts}, {"all", &all}}) {
    std::printf("  %-4s %6.2f dB%s", choice, remade->Psnr(cuts.repeated), remade->repeated.empty() ? "" : "   repeats");
    for (const int pair : remade->repeated) std::printf(" %d", pair);
    std::printf("\n");
  }
}

// The frames that are kept lie 100 pixels apart: only motion at half size reaches that far up or down.
bench::Clip LargeFastTilt() {
  bench::Clip clip;
  for (int time = 0; time < 7; ++time) clip.push_back(test::Draw(test::Pan(0, 50), time, 1920, 1080));
  return clip;
}

}  // namespace

int main(int argc, char** argv) {
  kolo_svc_set_logflag_zod(ZOX_LOG_ERROR);
  for (int i = 1; i < argc; ++i) Report(argv[i], bench::ReadClip(argv[i]));
  if (argc > 1) return 0;
  for (const test::QualityScene& scene : test::QualityScenes()) Report(scene.name, test::DrawClip(scene.scene));
  Report("LargeFastTilt", LargeFastTilt());
}
