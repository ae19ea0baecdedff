// A graph, ready to run: read from a context binary (binary.h), executed on all cores. Integers only, so every machine
// gives the same bytes.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <vector>

#include "neml/convolve.h"

namespace neml {

constexpr int kInputChannels = 3;  // Y, U, V; only the luma is read
constexpr int kMaxReach = 10;      // pixels
constexpr int kMaxLines = 48;      // what a tile may keep on the stack

struct Graph {
  std::string name;
  int block;
  int outputs;  // channels of the output tensor
  std::vector<Layer> layers;

  // How many places to each side an output depends on.
  int Reach() const;
  // The lines of a row that layer `index` reads; behind the last layer, of a row of the result.
  int LinesPerRow(size_t index) const { return index == 0 ? block : layers[index - 1].outputs / 2; }
  // All layers' `kernel` rows of input, and one of the result.
  int Lines() const;
};

// None for a binary that is cut or damaged, or holds a graph beyond the limits above. May throw std::bad_alloc.
std::vector<Graph> ReadGraphs(const void* binary, size_t size);

// `in` has `width` x `height` pixels, multiples of the block. `out` gets `graph.outputs` bytes for each place.
// Allocates nothing once the engine pool runs.
void Execute(const Graph& graph, const uint8_t* in, int width, int height, uint8_t* out,
             ConvolveRow convolve = FastestConvolveRow());

}  // namespace neml
