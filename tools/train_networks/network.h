// A network of three convolutions for the scale kNum / kDen, and its training.
//
// Its places are blocks of kDen x kDen input pixels. At each it gives what the kNum x kNum pixels of the bilinear
// picture lack. There are no biases, so a flat area gives 0 and twice the contrast gives twice the detail.
#pragma once

#include <vector>

#include "train_networks/layer.h"
#include "train_networks/pictures.h"

namespace train {

constexpr float kUnit = 64;  // levels of luma that are 1 at the network's input and output

template <int kNum, int kDen, int kFirstKernel, int kHidden>
class Network {
 public:
  static constexpr int kIn = kDen * kDen, kOut = kNum * kNum;

  explicit Network(uint64_t seed)
      : random_(seed), first_(random_, 1, /*balanced=*/true), second_(random_, 1), third_(random_, 0.1) {}

  const auto& first() const { return first_; }
  const auto& second() const { return second_; }
  const auto& third() const { return third_; }

  void Train(const std::vector<Picture>& originals) {
    constexpr int kSteps = 12000, kPatchesPerStep = 64;
    constexpr double kFirstRate = 0.003;
    constexpr Filter kFilters[] = {Filter::kArea, Filter::kCubic, Filter::kLanczos};

    std::vector<Example> examples;
    for (const Picture& original : originals) examples.push_back(MakeExample(original, kFilters[examples.size() % 3]));
    for (int step = 1; step <= kSteps; ++step) {
      for (int i = 0; i < kPatchesPerStep; ++i) LearnPatch(examples[random_.Below(examples.size())]);
      const double rate = kFirstRate * (1 + std::cos(M_PI * step / kSteps)) / 2;
      first_.Step(step, rate);
      second_.Step(step, rate);
      third_.Step(step, rate);
    }
  }

 private:
  static constexpr int kPlaces = kPictureSide / kNum;  // along a picture's side
  static constexpr int kReach = kFirstKernel / 2 + 2;

  // A picture of places for each channel.
  struct Example {
    std::vector<Picture> in{kIn, Picture(kPlaces)};
    std::vector<Picture> wanted{kOut, Picture(kPlaces)};
  };

  // As the plane kernels enlarge, before they cut off the fraction. It is not centred, and the network makes up for
  // that.
  static float Bilinear(const Picture& small, int out_x, int out_y) {
    const int x = out_x * kDen / kNum, right = out_x * kDen % kNum, y = out_y * kDen / kNum,
              below = out_y * kDen % kNum;
    const auto row = [&](int at) { return small.Nearest(x, at) * (kNum - right) + small.Nearest(x + 1, at) * right; };
    return (row(y) * (kNum - below) + row(y + 1) * below) / kOut;
  }

  static Example MakeExample(const Picture& original, Filter filter) {
    const Picture small = Resize(original, kPlaces * kDen, filter);
    Example example;
    for (int y = 0; y < small.side; ++y) {
      for (int x = 0; x < small.side; ++x) {
        example.in[y % kDen * kDen + x % kDen].At(x / kDen, y / kDen) = (small.Nearest(x, y) - 128) / kUnit;
      }
    }
    for (int y = 0; y < original.side; ++y) {
      for (int x = 0; x < original.side; ++x) {
        const float lack = original.Nearest(x, y) - Bilinear(small, x, y);
        example.wanted[y % kNum * kNum + x % kNum].At(x / kNum, y / kNum) = lack / kUnit;
      }
    }
    return example;
  }

  // Clears `values` where `gates` is not positive.
  static SEBU_INLINE void Gate(Patch<kHidden>& values, const Patch<kHidden>& gates) {
    for (int c = 0; c < kHidden; ++c) {
      for (int at = 0; at < kPatchArea; at += kLanes) {
        values[c].From(at) = gates[c].From(at) > 0 ? values[c].From(at) : Lanes{};
      }
    }
  }

  // Adds the gradient of the squared error of one random patch to the layers.
  SEBU_CLONES void LearnPatch(const Example& example) {
    const int left = random_.Below(kPlaces - kPatchSide + 1), top = random_.Below(kPlaces - kPatchSide + 1);
    const auto row_of = [&](const Picture& picture, int y) { return &picture.pixels[(top + y) * kPlaces + left]; };
    for (int c = 0; c < kIn; ++c) {
      for (int y = 0; y < kPatchSide; ++y) std::copy_n(row_of(example.in[c], y), kPatchSide, &in_[c][y * kPatchSide]);
    }

    first_.Forward(in_, hidden_[0]);
    Gate(hidden_[0], hidden_[0]);
    second_.Forward(hidden_[0], hidden_[1]);
    Gate(hidden_[1], hidden_[1]);
    third_.Forward(hidden_[1], out_);

    for (int c = 0; c < kOut; ++c) {
      for (int y = kReach; y < kPatchSide - kReach; ++y) {
        const float* wanted = row_of(example.wanted[c], y);
        for (int x = kReach; x < kPatchSide - kReach; ++x) {
          error_[c][y * kPatchSide + x] = out_[c][y * kPatchSide + x] - wanted[x];
        }
      }
    }

    third_.Learn(hidden_[1], error_);
    third_.Backward(error_, slope_[1]);
    Gate(slope_[1], hidden_[1]);
    second_.Learn(hidden_[0], slope_[1]);
    second_.Backward(slope_[1], slope_[0]);
    Gate(slope_[0], hidden_[0]);
    first_.Learn(in_, slope_[0]);
  }

  Random random_;
  Layer<kFirstKernel, kIn, kHidden> first_;
  Layer<3, kHidden, kHidden> second_;
  Layer<3, kHidden, kOut> third_;

  Patch<kIn> in_;
  Patch<kHidden> hidden_[2], slope_[2];
  Patch<kOut> out_, error_;  // the error's border stays 0
};

}  // namespace train
