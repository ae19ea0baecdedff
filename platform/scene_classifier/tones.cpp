// In place of a trained network: a frame begins a new scene when its tones are distributed unlike those of the frame
// that was given before. This misses a cut between pictures of equal tones, and takes a long fade for a change.
#include <cstdlib>
#include <cstring>
#include <new>

#include "scene_classifier.h"

namespace {

constexpr int kOk = 0;
constexpr int kFailed = 1;
constexpr uint32_t kScratchBytes = 4096;
constexpr float kChangeAbove = 0.35f;

constexpr int kBands = 8;
constexpr int kLevels = 32;
constexpr int kSampleStep = 17;

struct Tones {
  int32_t counts[kBands][kLevels];
};
static_assert(sizeof(Tones) <= kScratchBytes);

struct Network {
  void* last_tones = nullptr;  // in the scratch, at any alignment; null until configured
  bool has_last = false;
  uint64_t least_frame_bytes = 0;
};

// The stride is not told, but equal runs of bytes are horizontal bands whatever it is.
Tones CountTones(const uint8_t* luma, size_t bytes) {
  Tones tones = {};
  const size_t run = bytes / kBands;
  for (int band = 0; band < kBands; ++band) {
    for (size_t i = 0; i < run; i += kSampleStep) ++tones.counts[band][luma[band * run + i] * kLevels / 256];
  }
  return tones;
}

// The share of samples that would have to change their level, 0 to 1.
float Distance(const Tones& a, const Tones& b) {
  int64_t different = 0, all = 0;
  for (int band = 0; band < kBands; ++band) {
    for (int level = 0; level < kLevels; ++level) {
      different += std::abs(a.counts[band][level] - b.counts[band][level]);
      all += a.counts[band][level] + b.counts[band][level];
    }
  }
  return all == 0 ? 0 : static_cast<float>(different) / static_cast<float>(all);
}

}  // namespace

int mobilenet_dsp_init(void** network, void* init_area) {
  if (network == nullptr || init_area == nullptr) return kFailed;
  *network = new (std::nothrow) Network;
  return *network != nullptr ? kOk : kFailed;
}

int mobilenet_dsp_get_scratch_requirements(void* network, const uint32_t frame[5], uint32_t* bytes) {
  if (network == nullptr || frame == nullptr || bytes == nullptr) return kFailed;
  *bytes = kScratchBytes;
  return kOk;
}

int mobilenet_dsp_config(void* network, const uint32_t frame[5], void* scratch, uint32_t bytes) {
  if (network == nullptr || frame == nullptr || scratch == nullptr || bytes < kScratchBytes) return kFailed;
  const uint64_t pixels = uint64_t{frame[0]} * frame[1];
  *static_cast<Network*>(network) = {.last_tones = scratch, .least_frame_bytes = pixels + pixels / 2};
  return kOk;
}

int mobilenet_dsp_execute(void* handle, const uint8_t* frame, uint32_t bytes, float* scores, uint32_t score_bytes) {
  Network* const network = static_cast<Network*>(handle);
  if (network == nullptr || network->last_tones == nullptr || frame == nullptr || bytes < network->least_frame_bytes ||
      scores == nullptr || score_bytes < 2 * sizeof(float)) {
    return kFailed;
  }
  // Luma only: at half resolution nobody writes the chroma.
  const Tones tones = CountTones(frame, size_t{bytes} * 2 / 3);
  Tones last = tones;
  if (network->has_last) std::memcpy(&last, network->last_tones, sizeof last);
  std::memcpy(network->last_tones, &tones, sizeof tones);
  network->has_last = true;

  scores[0] = kChangeAbove;
  scores[1] = Distance(tones, last);
  return kOk;
}

int mobilenet_dsp_term(void* network) {
  delete static_cast<Network*>(network);
  return network != nullptr ? kOk : kFailed;
}
