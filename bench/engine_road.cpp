// The engines' speed and picture quality, on the shortest road through them.
//
//   bench_engine_road               the time of each stage at 1920x1080, and the PSNR of the made scenes
//   bench_engine_road CLIP.y4m ...  the same for clips: every second frame is dropped and made again
#include "support/engine_road.h"

#include <string>
#include <vector>

#include "clips.h"
#include "engine_pool/engine_pool.h"
#include "kova/scaledown.h"
#include "support/quality_scenes.h"
#include "timing.h"

namespace {

using bench::Clip;
using test::EngineRoad;

// One frame at 30 per second, about 33.3 ms, shown beside each stage's time.
constexpr double kIntervalMs = 1000.0 / 30;

// A stage is a member function of the road, so that TimeStages can call all of them in one loop on
// the same object.
struct Stage {
  const char* name;
  void (EngineRoad::*run)();
};

constexpr Stage kStages[] = {{"downscale, both frames", &EngineRoad::Downscale},
                             {"optical flow, both directions", &EngineRoad::FindFlow},
                             {"loader", &EngineRoad::LoadVectors},
                             {"interpolation: planes, vectors, picture", &EngineRoad::Draw}};

// The median time of each stage over the pairs (0, step), (step, 2 step) ...
std::vector<double> TimeStages(const Clip& clip, size_t step) {
  // One road serves the whole clip and takes its size from the first frame, so the clip must not
  // be empty.
  EngineRoad road(clip[0].width, clip[0].height);
  std::vector<std::vector<double>> times(std::size(kStages));
  // With step 2 and five frames the pairs are (0, 2) and (2, 4). The clip needs more than `step`
  // frames, because the median below reads an element of each list. Feed stays outside the timed
  // part.
  for (size_t next = step; next < clip.size(); next += step) {
    road.Feed(clip[next - step], clip[next]);
    for (size_t stage = 0; stage < times.size(); ++stage) {
      const double start = bench::NowMs();
      (road.*kStages[stage].run)();
      times[stage].push_back(bench::NowMs() - start);
    }
  }
  std::vector<double> medians;
  for (std::vector<double>& of_stage : times) {
    std::sort(of_stage.begin(), of_stage.end());
    // With an even number of pairs this is the upper of the two middle times: of four, the one at
    // index 2.
    medians.push_back(of_stage[of_stage.size() / 2]);
  }
  return medians;
}

void ReportSpeed(const Clip& clip, size_t step) {
  // The limit belongs to the engine pool and not to a road, so it is set before each round. The
  // run on one core comes first, and the raised limit then stays in force for whatever is measured
  // later.
  engine_pool::LimitThreads(1);
  const std::vector<double> on_one = TimeStages(clip, step);
  engine_pool::LimitThreads(INT32_MAX);
  const std::vector<double> on_all = TimeStages(clip, step);
  for (size_t stage = 0; stage < on_all.size(); ++stage) {
    bench::Report(kStages[stage].name, on_all[stage], {{"interval at 30/s", kIntervalMs}, {"one core", on_one[stage]}});
  }
}

void ReportLargeDownscale() {
  // The memcpy beside this result copies the large source, 8,294,400 bytes, and not the quarter of
  // it that is written.
  const test::Buffer large(3840 * 2160), small(1920 * 1080);
  test::KovaLuma from(large, 3840, 2160), to(small, 1920, 1080);
  bench::Report("downscale 3840x2160 to 1920x1080",
                bench::BestMs([&] { kova::Scaledown(from.image(), to.image(), false); }),
                {{"memcpy", bench::MemcpyMs(large.size())}});
}

void ReportQuality(const std::string& name, const Clip& clip) {
  const test::Quality quality = test::MeasureQuality(clip);
  std::printf("%-40s luma %5.2f dB (blend %5.2f)   chroma %5.2f dB (blend %5.2f)\n", name.c_str(), quality.luma,
              quality.luma_of_blend, quality.chroma, quality.chroma_of_blend);
}

}  // namespace

int main(int argc, char** argv) {
  for (int i = 1; i < argc; ++i) {
    const Clip clip = bench::ReadClip(argv[i]);
    ReportQuality(argv[i], clip);
    // Step 2 times the same distance between frames that the quality run bridges, as every second
    // frame is dropped there.
    ReportSpeed(clip, 2);
  }
  if (argc > 1) return 0;

  Clip clip;
  // Sixteen drawn frames at step 1 give fifteen pairs, so the median is a true middle one.
  for (int time = 0; time < 16; ++time) clip.push_back(test::Draw(test::ZoomAndTurn(1920, 1080), time, 1920, 1080));
  ReportSpeed(clip, 1);
  ReportLargeDownscale();
  for (const test::QualityScene& scene : test::QualityScenes()) ReportQuality(scene.name, test::DrawClip(scene.scene));
  return 0;
}
