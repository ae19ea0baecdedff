// The runtime's one operation: a row of a convolution.
//
// Channels go in pairs, which is what the processor multiplies in one step. A line holds one pair of channels for a
// row of a tile; the lines of a row follow each other.
#pragma once

#include <cstdint>
#include <vector>

namespace neml {

struct Pair {
  int16_t first, second;
};

constexpr int kMaxKernel = 5;
constexpr int kRun = 64;                      // places that are worked out together
constexpr int kTileWidth = 4 * kRun;          // places
constexpr int kLineLength = kTileWidth + 16;  // with room for the taps beyond the last place; whole cache lines

// Where one pair of inputs lies, seen from the output's place.
struct Tap {
  int row;     // of the kernel
  int offset;  // line * kLineLength + column
};

struct Layer {
  int kernel;
  int outputs;  // even
  int shift;
  int max;  // outputs are clamped to 0..max
  std::vector<Tap> taps;
  std::vector<Pair> weights;  // by tap, then output
  std::vector<int32_t> biases;
};

// Writes `width` places, rounded up to whole runs, into the lines at `out`. `rows` are the `kernel` rows of the input.
using ConvolveRow = void (*)(const Layer& layer, const Pair* const* rows, Pair* out, int width);

void ConvolveRowPlain(const Layer& layer, const Pair* const* rows, Pair* out, int width);
// The same bytes, by the fastest form that this machine has.
ConvolveRow FastestConvolveRow();

}  // namespace neml
