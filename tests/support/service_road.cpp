#include "support/service_road.h"

#include <algorithm>
#include <cstdlib>

#include "support/memory_clip.h"

namespace test {

std::vector<Picture> ConvertClip(const std::vector<Picture>& clip, const SessionSetup& setup,
                                 const SessionSetup& tune) {
  const HostPortDesc port = host::Nv12Port(clip[0].width, clip[0].height);
  MemoryClip frames(port, clip);
  host::Session session;
  if (setup) setup(session);
  if (session.Start() != KOLO_OK) std::abort();
  if (tune) tune(session);
  if (session.Open(port) != KOLO_OK || session.Run(frames) != KOLO_OK) std::abort();
  return std::move(frames.outputs);
}

std::vector<int> RepeatedPairs(const std::vector<Picture>& clip, const std::vector<Picture>& doubled) {
  std::vector<int> pairs;
  for (size_t pair = 0; pair + 1 < clip.size(); ++pair) {
    if (doubled.at(2 * pair + 1) == clip[pair] && !(clip[pair] == clip[pair + 1])) pairs.push_back(pair);
  }
  return pairs;
}

double Remade::Psnr(const std::vector<int>& without) const {
  double sum = 0;
  for (size_t pair = 0; pair < luma_errors.size(); ++pair) {
    if (std::count(without.begin(), without.end(), pair) == 0) sum += luma_errors[pair];
  }
  return test::Psnr(sum / (luma_errors.size() - without.size()));
}

Remade RemakeOddFrames(const std::vector<Picture>& clip, const SessionSetup& setup) {
  std::vector<Picture> kept;
  for (size_t i = 0; i < clip.size(); i += 2) kept.push_back(clip[i]);
  const std::vector<Picture> made = ConvertClip(kept, setup);

  Remade remade = {.repeated = RepeatedPairs(kept, made)};
  for (size_t i = 1; i + 1 < clip.size(); i += 2) {
    remade.luma_errors.push_back(MeanSquaredError(made.at(i).luma, clip[i].luma));
  }
  return remade;
}

}  // namespace test
