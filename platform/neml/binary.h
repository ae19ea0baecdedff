// The context binary: the form in which the runtime is given its graphs. Little-endian; every record starts at a
// multiple of 4 bytes.
//
//   BinaryHeader
//   for each graph:   GraphHeader
//                     for each layer:   LayerHeader, biases, weights
//
// A graph is a chain of convolutions over the luma. It works on places: single pixels, or blocks of 2 x 2 whose pixels
// are four channels, row by row. The picture is first extended by repeating its edge; no layer pads. A layer gives
//   (bias + sum of weight * input) >> shift,
// clamped to 0..4095, which is the activation. The last one adds 128 and clamps to 0..255 instead.
#pragma once

#include <cstdint>

namespace neml {

constexpr uint32_t kBinaryMagic = 0x4c4d454e;  // "NEML"
constexpr uint32_t kBinaryVersion = 1;

struct BinaryHeader {
  uint32_t magic;
  uint32_t version;
  uint32_t size;  // bytes, with this header
  uint32_t num_graphs;
};

struct GraphHeader {
  char name[16];   // ends with NUL
  uint32_t block;  // the side of a place: 1 or 2
  uint32_t num_layers;
};

struct LayerHeader {
  uint32_t kernel;  // its side: 1, 3 or 5
  uint32_t inputs;
  uint32_t outputs;
  uint32_t shift;
};

static_assert(sizeof(BinaryHeader) == 16 && sizeof(GraphHeader) == 24 && sizeof(LayerHeader) == 16);

// ---- Binaries as constants ----

template <uint32_t kKernel, uint32_t kInputs, uint32_t kOutputs>
struct StoredLayer {
  uint32_t kernel = kKernel, inputs = kInputs, outputs = kOutputs;
  uint32_t shift;
  int32_t biases[kOutputs];
  int16_t weights[kOutputs * kInputs * kKernel * kKernel];  // by output, input, row, column
};

// One graph of three layers.
template <class First, class Second, class Third>
struct StoredBinary {
  BinaryHeader header;
  GraphHeader graph;
  First first;
  Second second;
  Third third;

  // Each is one multiplication for each place.
  constexpr uint32_t CountWeights() const {
    return (sizeof first.weights + sizeof second.weights + sizeof third.weights) / sizeof(int16_t);
  }
};

template <class... Layers>
constexpr StoredBinary<Layers...> MakeBinary(const char* name, uint32_t block, const Layers&... layers) {
  StoredBinary<Layers...> binary = {
      {kBinaryMagic, kBinaryVersion, sizeof binary, 1}, {{}, block, sizeof...(layers)}, layers...};
  for (int i = 0; name[i] != '\0'; ++i) binary.graph.name[i] = name[i];
  return binary;
}

}  // namespace neml
