// One convolution while it learns: forwards, backwards, and the step that changes its weights.
//
// It works on patches. A channel of a patch is one flat array, so a tap is an offset. Taps that leave a row wrap into
// the next; that spoils only the patch's border, which the error leaves out.
#pragma once

#include <array>
#include <cmath>
#include <numeric>

#include "sebu.h"
#include "train_networks/random.h"

namespace train {

constexpr int kPatchSide = 40;
constexpr int kPatchArea = kPatchSide * kPatchSide;

// Sums are kept apart by lane, so their order, and with it the result, is the same for vectors of any width.
constexpr int kLanes = 16;
using Lanes = float __attribute__((vector_size(kLanes * sizeof(float)), aligned(4)));

class alignas(64) Channel {
 public:
  float& operator[](int at) { return values_[kMargin + at]; }
  float operator[](int at) const { return values_[kMargin + at]; }
  Lanes& From(int at) { return *reinterpret_cast<Lanes*>(values_ + kMargin + at); }
  const Lanes& From(int at) const { return *reinterpret_cast<const Lanes*>(values_ + kMargin + at); }

 private:
  static constexpr int kMargin = 96;  // zeros, for the taps before the first and after the last place
  float values_[kPatchArea + 2 * kMargin] = {};
};

template <int kChannels>
using Patch = std::array<Channel, kChannels>;

template <int kKernel, int kIn, int kOut>
class Layer {
 public:
  static constexpr int kReach = kKernel / 2;
  static constexpr int kTaps = kKernel * kKernel;
  static constexpr int kWeightsPerOutput = kIn * kTaps;
  using Weights = std::array<float, kOut * kWeightsPerOutput>;  // by output, input, row, column

  // A `balanced` layer keeps each output's weights at sum 0: it is blind to the picture's brightness.
  Layer(Random& random, double spread, bool balanced = false) : balanced_(balanced) {
    for (float& weight : weights_) weight = random.Normal(spread * std::sqrt(2.0 / kWeightsPerOutput));
    Balance(weights_);
  }

  const Weights& weights() const { return weights_; }
  bool balanced() const { return balanced_; }

  SEBU_INLINE void Forward(const Patch<kIn>& in, Patch<kOut>& out) const {
    Convolve<kIn, kOut>(in, out, [this](int from, int to, int tap) { return weights_[Index(to, from, tap)]; });
  }

  // From the error's slope at the outputs to that at the inputs.
  SEBU_INLINE void Backward(const Patch<kOut>& out_slope, Patch<kIn>& in_slope) const {
    Convolve<kOut, kIn>(out_slope, in_slope,
                        [this](int from, int to, int tap) { return weights_[Index(from, to, kTaps - 1 - tap)]; });
  }

  // Adds a patch to the gradient: a row of taps for a few outputs at a time, as many sums as fit into registers.
  SEBU_INLINE void Learn(const Patch<kIn>& in, const Patch<kOut>& out_slope) {
    constexpr int kGroup = kOut % 4 == 0 ? 4 : 3;
    static_assert(kOut % kGroup == 0);
    for (int first = 0; first < kOut; first += kGroup) {
      for (int i = 0; i < kIn; ++i) {
        for (int tap = 0; tap < kTaps; tap += kKernel) {
          Lanes sums[kGroup][kKernel] = {};
          for (int at = 0; at < kPatchArea; at += kLanes) {
            for (int o = 0; o < kGroup; ++o) {
              for (int x = 0; x < kKernel; ++x)
                sums[o][x] += out_slope[first + o].From(at) * in[i].From(at + Offset(tap) + x);
            }
          }
          for (int o = 0; o < kGroup; ++o) {
            for (int x = 0; x < kKernel; ++x) gradient_[Index(first + o, i, tap + x)] += sums[o][x];
          }
        }
      }
    }
  }

  // Moves the weights against the gradient by Adam's rule, and clears it. Steps count from 1.
  void Step(int step, double rate) {
    constexpr double kMeanMemory = 0.9, kSquareMemory = 0.999;
    Weights gradient{};
    for (size_t i = 0; i < gradient.size(); ++i) {
      for (int lane = 0; lane < kLanes; ++lane) gradient[i] += gradient_[i][lane];
      gradient_[i] = Lanes{};
    }
    Balance(gradient);
    const double mean_share = 1 - std::pow(kMeanMemory, step), square_share = 1 - std::pow(kSquareMemory, step);
    for (size_t i = 0; i < gradient.size(); ++i) {
      mean_[i] += (1 - kMeanMemory) * (gradient[i] - mean_[i]);
      square_[i] += (1 - kSquareMemory) * (gradient[i] * gradient[i] - square_[i]);
      weights_[i] -= rate * mean_[i] / mean_share / (std::sqrt(square_[i] / square_share) + 1e-8);
    }
    Balance(weights_);
  }

 private:
  static constexpr int Index(int out, int in, int tap) { return (out * kIn + in) * kTaps + tap; }
  static constexpr int Offset(int tap) { return (tap / kKernel - kReach) * kPatchSide + tap % kKernel - kReach; }

  template <int kFrom, int kTo, class Weight>
  static SEBU_INLINE void Convolve(const Patch<kFrom>& in, Patch<kTo>& out, const Weight& weight) {
    for (int at = 0; at < kPatchArea; at += kLanes) {
      Lanes sums[kTo] = {};
      for (int from = 0; from < kFrom; ++from) {
#pragma GCC unroll 25
        for (int tap = 0; tap < kTaps; ++tap) {
          for (int to = 0; to < kTo; ++to) sums[to] += weight(from, to, tap) * in[from].From(at + Offset(tap));
        }
      }
      for (int to = 0; to < kTo; ++to) out[to].From(at) = sums[to];
    }
  }

  void Balance(Weights& values) const {
    if (!balanced_) return;
    for (auto output = values.begin(); output != values.end(); output += kWeightsPerOutput) {
      const float mean = std::accumulate(output, output + kWeightsPerOutput, 0.0) / kWeightsPerOutput;
      for (int i = 0; i < kWeightsPerOutput; ++i) output[i] -= mean;
    }
  }

  bool balanced_;
  Weights weights_;
  Weights mean_{}, square_{};  // of the recent gradients
  Lanes gradient_[kOut * kWeightsPerOutput] = {};
};

}  // namespace train
