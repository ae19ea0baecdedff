// Trains the three upscaling networks, each on a thread of its own, and writes their integer weights as source text.
// It reads no file, and gives the same weights every time.
//
//   train_networks platform/networks/weights.h
#include <cstdio>
#include <fstream>
#include <future>
#include <memory>
#include <sstream>
#include <string>

#include "train_networks/network.h"

namespace train {
namespace {

constexpr int kPictures = 60;
constexpr uint64_t kSeed = 1;
constexpr int kMaxWeight = 2047;  // with inputs of up to 4095, no sum reaches 2^31

// The weights times `factor`, rounded. Those of a balanced layer keep their sums of 0: the ones that were rounded
// furthest take the steps.
template <class Layer>
std::vector<int> Integers(const Layer& layer, double factor) {
  std::vector<int> integers;
  for (const float weight : layer.weights()) integers.push_back(std::lround(weight * factor));
  if (!layer.balanced()) return integers;
  for (auto first = integers.begin(); first != integers.end(); first += Layer::kWeightsPerOutput) {
    const auto last = first + Layer::kWeightsPerOutput;
    while (const int sum = std::accumulate(first, last, 0)) {
      const int step = sum > 0 ? -1 : 1;
      const auto lack = [&](const int& value) {
        return step * (layer.weights()[&value - integers.data()] * factor - value);
      };
      *std::max_element(first, last, [&](const int& a, const int& b) { return lack(a) < lack(b); }) += step;
    }
  }
  return integers;
}

// `gain` is the integer outputs' unit over the inputs'. The bias only rounds: it is `rounding` steps of the output.
template <int kKernel, int kIn, int kOut>
std::string LayerText(const Layer<kKernel, kIn, kOut>& layer, double gain, double rounding) {
  int shift = 20;
  std::vector<int> weights;
  do {
    weights = Integers(layer, std::ldexp(gain, --shift));
  } while (std::any_of(weights.begin(), weights.end(), [](int weight) { return std::abs(weight) > kMaxWeight; }));

  std::ostringstream text;
  text << "    neml::StoredLayer<" << kKernel << ", " << kIn << ", " << kOut << ">{\n";
  text << "        .shift = " << shift << ",\n        .biases = {";
  for (int i = 0; i < kOut; ++i) text << (i > 0 ? ", " : "") << std::lround(std::ldexp(rounding, shift));
  text << "},\n        .weights = {";
  constexpr int kPerLine = kKernel == 3 ? 18 : 15;
  for (size_t i = 0; i < weights.size(); ++i) {
    text << (i % layer.kWeightsPerOutput % kPerLine == 0 ? "\n          " : " ") << weights[i] << ",";
  }
  text << "}}";
  return text.str();
}

template <int kNum, int kDen, int kFirstKernel, int kHidden>
std::string TrainedText(const std::vector<Picture>& pictures) {
  const auto network = std::make_unique<Network<kNum, kDen, kFirstKernel, kHidden>>(kSeed);
  network->Train(pictures);

  // Between the layers a level of luma is 4 steps. The last layer rounds up a little more than half, because the
  // bilinear picture is rounded down.
  std::ostringstream text;
  text << "\ninline constexpr auto kScale" << kNum << "Over" << kDen << " = neml::MakeBinary(\n"
       << "    \"scale_" << kNum << "_" << kDen << "\", /*block=*/" << kDen << ",\n"
       << LayerText(network->first(), 4, 0.5) << ",\n"
       << LayerText(network->second(), 1, 0.5) << ",\n"
       << LayerText(network->third(), 0.25, 0.75) << ");\n";
  return text.str();
}

std::string WeightsFile() {
  Random random(kSeed);
  std::vector<Picture> pictures;
  for (int i = 0; i < kPictures; ++i) pictures.push_back(DrawPicture(random));

  const auto start = [&](auto train) { return std::async(std::launch::async, train, std::cref(pictures)); };
  std::future<std::string> networks[] = {start(TrainedText<2, 1, 5, 8>), start(TrainedText<3, 1, 5, 8>),
                                         start(TrainedText<3, 2, 3, 12>)};
  std::string text =
      "// The networks, as context binaries. Written by tools/train_networks; do not edit.\n"
      "#pragma once\n\n#include \"neml/binary.h\"\n\n// clang-format off\nnamespace networks {\n";
  for (std::future<std::string>& network : networks) text += network.get();
  return text + "\n}  // namespace networks\n";
}

}  // namespace
}  // namespace train

int main(int argc, char** argv) {
  if (argc != 2 || argv[1][0] == '-') {
    std::fprintf(stderr, "usage: train_networks platform/networks/weights.h\n");
    return 2;
  }
  const std::string text = train::WeightsFile();
  if (!(std::ofstream(argv[1]) << text << std::flush)) {
    std::perror(argv[1]);
    return 1;
  }
  return 0;
}
