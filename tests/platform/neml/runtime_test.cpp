// The neural runtime on random graphs, against the definition in neml/binary.h.
#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>

#include "neml.h"
#include "neml/binary.h"
#include "neml/graph.h"
#include "support/allocation_count.h"
#include "support/buffers.h"

namespace test {
namespace {

using Bytes = std::vector<uint8_t>;

// Weights are ordered by output, then input channel, then kernel row and column, which is the
// order in which Obvious reads them.
struct PlainLayer {
  neml::LayerHeader header;
  std::vector<int32_t> biases;
  std::vector<int16_t> weights;
};

struct PlainGraph {
  neml::GraphHeader header;
  std::vector<PlainLayer> layers;
};

// The number of inputs is missing because it follows from the layer before, or from the block size
// for the first layer.
struct LayerShape {
  uint32_t kernel, outputs;
};

// The shifts let the values spread over their range, and some beyond both of its ends.
PlainGraph RandomGraph(uint32_t block, const std::vector<LayerShape>& shapes) {
  // The seed is the number of layers, so a graph comes out the same on each run.
  Random random(shapes.size());
  PlainGraph graph = {{"graph", block, uint32_t(shapes.size())}};
  // A block of 2x2 pixels enters as four channels at one place.
  uint32_t inputs = block * block;
  for (const LayerShape& shape : shapes) {
    // Values between layers reach 4095, about 16 times a pixel's 255, so the first layer shifts by
    // 4 bits less and the last by 4 more. Kernels 3 and 1 give shifts of 8 and 15; in a single
    // layer the two corrections cancel. The comparison is by address, so shape must remain a
    // reference.
    const uint32_t shift = 11 + shape.kernel / 2 - 4 * (&shape == &shapes.front()) + 4 * (&shape == &shapes.back());
    PlainLayer layer = {{shape.kernel, inputs, shape.outputs, shift}};
    layer.biases.resize(shape.outputs);
    layer.weights.resize(shape.outputs * inputs * shape.kernel * shape.kernel);
    for (int32_t& bias : layer.biases) bias = random.Between(-100000, 100000);
    for (int16_t& weight : layer.weights) weight = random.Between(-2047, 2047);
    graph.layers.push_back(layer);
    inputs = shape.outputs;
  }
  return graph;
}

// Writes each graph as its header followed by its layers, and each layer as header, biases and
// weights. Room for the file header is left at the front and filled in last, when the total size
// is known. Without graphs, the result is a header that counts none.
Bytes BinaryOf(const std::vector<PlainGraph>& graphs) {
  Bytes bytes(sizeof(neml::BinaryHeader));
  const auto add = [&](const auto* values, size_t count) {
    bytes.insert(bytes.end(), reinterpret_cast<const uint8_t*>(values),
                 reinterpret_cast<const uint8_t*>(values + count));
    // Pads with zeros to a multiple of four, so three weights of 6 bytes take up 8.
    bytes.resize((bytes.size() + 3) / 4 * 4);
  };
  for (const PlainGraph& graph : graphs) {
    add(&graph.header, 1);
    for (const PlainLayer& layer : graph.layers) {
      add(&layer.header, 1);
      add(layer.biases.data(), layer.biases.size());
      add(layer.weights.data(), layer.weights.size());
    }
  }
  const neml::BinaryHeader header = {neml::kBinaryMagic, neml::kBinaryVersion, uint32_t(bytes.size()),
                                     uint32_t(graphs.size())};
  std::memcpy(bytes.data(), &header, sizeof header);
  return bytes;
}

// The three channels of a pixel differ, so a runtime that read another one than the first would
// give other results.
Bytes Noise(int width, int height) {
  Bytes pixels(width * height * 3);
  Random(width).Fill(pixels.data(), pixels.size());
  return pixels;
}

// Computes the reference by padding once and then letting the layers shrink the grid. With a width
// of 12, blocks of 2 and kernels 3 and 1, the reach is 1: the grid starts with 8 columns, the
// first layer leaves 6, and the second keeps them.
Bytes Obvious(const PlainGraph& graph, const Bytes& in, int width, int height) {
  const int block = graph.header.block;
  int reach = 0;
  for (const PlainLayer& layer : graph.layers) reach += layer.header.kernel / 2;

  int cols = width / block + 2 * reach, rows = height / block + 2 * reach;
  std::vector<int> values;  // by row, column, channel
  for (int place = 0; place < rows * cols; ++place) {
    for (int c = 0; c < block * block; ++c) {
      // Places in the border have coordinates outside the picture, and clamping repeats the edge
      // pixel, not the edge block: the block at column -1 covers x = -2 and -1, both read from
      // pixel 0. The factor 3 picks the first channel.
      const int x = (place % cols - reach) * block + c % block, y = (place / cols - reach) * block + c / block;
      values.push_back(in[(std::clamp(y, 0, height - 1) * width + std::clamp(x, 0, width - 1)) * 3]);
    }
  }
  for (const PlainLayer& layer : graph.layers) {
    // The width before shrinking is kept because values is still laid out by it.
    const int kernel = layer.header.kernel, inputs = layer.header.inputs, in_cols = cols;
    cols -= kernel - 1;
    rows -= kernel - 1;
    std::vector<int> next;
    for (int place = 0; place < rows * cols; ++place) {
      // The pointer runs on through the outputs of one place and starts over at the next, so the
      // loops below must stay in the order of the stored weights.
      const int16_t* weight = layer.weights.data();
      for (int sum : layer.biases) {
        for (int c = 0; c < inputs; ++c) {
          for (int y = place / cols; y < place / cols + kernel; ++y) {
            for (int x = 0; x < kernel; ++x) sum += *weight++ * values[(y * in_cols + place % cols + x) * inputs + c];
          }
        }
        // The shift rounds down, also for negative sums: -1 stays -1. Inner layers then clamp to
        // 0..4095, while the last one is centred on 128, so -28 becomes 100 and -200 becomes 0.
        sum >>= layer.header.shift;
        next.push_back(&layer == &graph.layers.back() ? std::clamp(sum + 128, 0, 255) : std::clamp(sum, 0, 4095));
      }
    }
    values = next;
  }
  return {values.begin(), values.end()};
}

TEST(Convolution, EveryFormEqualsTheObviousOne) {
  // Sides are in pixels and multiples of the block: 522x6 in blocks of 2 is 261x3 places. In the
  // last case five kernels of 5 reach 10 pixels each way, so a grid of 21x21 copies of one pixel
  // shrinks to a single place.
  const struct {
    const char* name;
    uint32_t block;
    std::vector<LayerShape> layers;
    int width, height;
  } kCases[] = {
      {"several tiles across", 1, {{5, 8}, {3, 8}, {3, 4}}, 509, 5},
      {"several tiles down", 1, {{5, 8}, {3, 8}, {3, 9}}, 7, 131},
      {"blocks", 2, {{3, 12}, {3, 12}, {3, 9}}, 522, 6},
      {"blocks, several tiles down", 2, {{5, 6}, {1, 2}}, 6, 134},
      {"odd numbers of channels", 1, {{1, 3}, {3, 5}, {5, 7}}, 65, 9},
      {"one layer", 1, {{3, 1}}, 254, 3},
      {"the longest reach around one pixel", 1, {{5, 2}, {5, 4}, {5, 2}, {5, 4}, {5, 6}}, 1, 1},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.name);
    const PlainGraph plain = RandomGraph(c.block, c.layers);
    const Bytes binary = BinaryOf({plain}), in = Noise(c.width, c.height);
    const Bytes expected = Obvious(plain, in, c.width, c.height);
    const std::vector<neml::Graph> graphs = neml::ReadGraphs(binary.data(), binary.size());
    ASSERT_EQ(graphs.size(), 1u);
    // Both forms must match to the byte; no tolerance is allowed for the faster one.
    for (const neml::ConvolveRow convolve : {neml::ConvolveRowPlain, neml::FastestConvolveRow()}) {
      Bytes out(expected.size());
      neml::Execute(graphs[0], in.data(), c.width, c.height, out.data(), convolve);
      EXPECT_EQ(out, expected);
    }
  }
}

// Each test gets its own log and backend. Load collects the contexts, and Run uses the newest of
// them.
class Runtime : public testing::Test {
 protected:
  static constexpr uint32_t kWidth = 12, kHeight = 132;

  // A call's tensors, for the graph `blocks_`.
  struct Call {
    // Nine outputs for each block of 2x2 pixels: 12 * 132 / 4 * 9 = 3564 bytes.
    Bytes pixels = Noise(kWidth, kHeight), result = Bytes(kWidth * kHeight / 4 * 9);
    uint32_t in_dims[4] = {1, kHeight, kWidth, 3}, out_dims[4] = {1, kHeight / 2, kWidth / 2, 9};
    // The tensors point into this same object, so a copied Call would still refer to the
    // dimensions and bytes of the original.
    neml_tensor_t in = TensorOf(in_dims, pixels), out = TensorOf(out_dims, result);
    uint32_t num_outputs = 1;
  };

  static neml_tensor_t TensorOf(const uint32_t* dims, Bytes& bytes) {
    return {.data_type = NEML_DATA_TYPE_UFIXED_8,
            .rank = 4,
            .dimensions = dims,
            .data = bytes.data(),
            .data_size = uint32_t(bytes.size())};
  }

  Runtime() {
    const neml_provider_t** providers;
    uint32_t count;
    NemlInterface_getProviders(&providers, &count);
    neml_ = providers[0];
    neml_->log_create(nullptr, NEML_LOG_LEVEL_WARN, &log_);
    neml_->backend_create(log_, nullptr, &backend_);
    // RandomGraph calls its graphs "graph"; another name lets a test tell this one from its
    // neighbour in a binary.
    std::strcpy(blocks_.header.name, "blocks");
  }
  ~Runtime() override {
    // Freed in the reverse order of creation: contexts, then the backend they were made on, then
    // its log.
    for (const neml_handle_t context : contexts_) EXPECT_EQ(neml_->context_free(context, nullptr), 0u);
    EXPECT_EQ(neml_->backend_free(backend_), 0u);
    EXPECT_EQ(neml_->log_free(log_), 0u);
  }

  bool Load(const Bytes& binary) {
    neml_handle_t context;
    if (neml_->context_create_from_binary(backend_, nullptr, nullptr, binary.data(), binary.size(), &context,
                                          nullptr)) {
      return false;
    }
    // Reached only on success, so the destructor does not free a handle that was never set.
    contexts_.push_back(context);
    return true;
  }

  // In the context that was loaded last.
  bool Run(const char* name, Call& call) {
    neml_handle_t graph;
    return neml_->graph_retrieve(contexts_.back(), name, &graph) == 0 &&
           neml_->graph_execute(graph, &call.in, 1, &call.out, call.num_outputs, nullptr, nullptr) == 0;
  }

  // Four channels in, nine out, which is what the tensors of Call are sized for.
  PlainGraph blocks_ = RandomGraph(2, {{3, 2}, {1, 9}});

 private:
  const neml_provider_t* neml_;
  neml_handle_t log_, backend_;
  std::vector<neml_handle_t> contexts_;
};

TEST_F(Runtime, RunsTheNamedGraphWithoutAllocating) {
  const Bytes binary = BinaryOf({RandomGraph(1, {{1, 1}}), blocks_});
  ASSERT_TRUE(Load(binary));
  Call call;
  // "block" is only the beginning of a name in the binary, so names must be compared to their end.
  EXPECT_FALSE(Run("block", call));
  // Counted after Call has made its buffers and before Obvious makes its own, so that just the
  // retrieval and the execution are measured.
  const uint64_t allocations = AllocationCount();
  EXPECT_TRUE(Run("blocks", call));
  EXPECT_EQ(AllocationCount(), allocations);
  EXPECT_EQ(call.result, Obvious(blocks_, call.pixels, kWidth, kHeight));
}

TEST_F(Runtime, RefusesTensorsThatDoNotFit) {
  // Each entry spoils one property of a fresh call. Where dimensions change, data_size mostly
  // follows, as in 3564 / 9 * 4 = 1584, so that the shape itself must be refused. Swapped sides
  // keep the same product anyway.
  const std::pair<const char*, void (*)(Call&)> kCases[] = {
      {"sides swapped", [](Call& c) { std::swap(c.out_dims[1], c.out_dims[2]); }},
      {"other outputs", [](Call& c) { c.out_dims[3] = 4, c.out.data_size = c.out.data_size / 9 * 4; }},
      {"luma alone", [](Call& c) { c.in_dims[3] = 1, c.in.data_size /= 3; }},
      {"half a block", [](Call& c) { ++c.in_dims[1], c.in.data_size += kWidth * 3; }},
      {"empty", [](Call& c) { c.in_dims[2] = c.out_dims[2] = c.in.data_size = c.out.data_size = 0; }},
      {"too little data", [](Call& c) { --c.out.data_size; }},
      {"no data", [](Call& c) { c.in.data = nullptr; }},
      {"rank 3", [](Call& c) { c.out.rank = 3; }},
      {"16 bits", [](Call& c) { c.in.data_type = 0x0416; }},
      {"no output", [](Call& c) { c.num_outputs = 0; }},
  };
  const Bytes binary = BinaryOf({blocks_});
  ASSERT_TRUE(Load(binary));
  for (const auto& [name, spoil] : kCases) {
    Call call;
    spoil(call);
    EXPECT_FALSE(Run("blocks", call)) << name;
  }
}

TEST_F(Runtime, RefusesACutBinaryAlsoWhenItsSizeAgrees) {
  const Bytes whole = BinaryOf({blocks_});
  for (uint32_t size = 0; size < whole.size(); ++size) {
    Bytes cut(whole.begin(), whole.begin() + size);
    EXPECT_FALSE(Load(cut)) << size;
    // A shorter piece has no complete header whose size could be corrected.
    if (size < sizeof(neml::BinaryHeader)) continue;
    // Now the stored size agrees with the length, so the missing part has to be noticed while
    // reading the graphs.
    std::memcpy(&cut[offsetof(neml::BinaryHeader, size)], &size, sizeof size);
    EXPECT_FALSE(Load(cut)) << size;
  }
}

// Only names, biases and weights can change unnoticed, and then the graph still runs.
TEST_F(Runtime, RefusesADamagedWordInAnyHeader) {
  const Bytes sound = BinaryOf({blocks_});
  const size_t name = sizeof(neml::BinaryHeader), first = name + sizeof(neml::GraphHeader);
  // Between the two layer headers lie 2 biases and 2 * 4 * 9 = 72 weights, 8 + 144 bytes. That is
  // a multiple of four, so there is no padding to count.
  const size_t second = first + sizeof(neml::LayerHeader) + 2 * sizeof(int32_t) + 2 * 4 * 9 * sizeof(int16_t);
  for (size_t at = 0; at < sound.size(); at += 4) {
    const auto within = [at](size_t begin, size_t size) { return at >= begin && at < begin + size; };
    const bool in_name = within(name, sizeof blocks_.header.name);
    const bool in_header = at < first + sizeof(neml::LayerHeader) || within(second, sizeof(neml::LayerHeader));
    for (const uint32_t word : {0x41u, 0x7fffffffu, 0x80000000u, 0xffffffffu}) {
      Bytes binary = sound;
      std::memcpy(&binary[at], &word, sizeof word);
      // A refusal is fine for any word. A changed name may load, but then the graph can no longer
      // be found as "blocks", so such binaries are not run.
      if (!Load(binary) || in_name) continue;
      EXPECT_FALSE(in_header) << at << ": " << word;
      Call call;
      EXPECT_TRUE(Run("blocks", call));
    }
  }
}

TEST_F(Runtime, RefusesGraphsThatItCannotRun) {
  PlainGraph overflowing = RandomGraph(2, {{3, 2}}), nameless = blocks_;
  // The count stays at 72, so the layout remains correct and only the possible size of the sums is
  // left to object to.
  overflowing.layers[0].weights.assign(2 * 4 * 9, INT16_MIN);
  // Fills the field to its last byte, leaving no terminating zero.
  std::memset(nameless.header.name, 'x', sizeof nameless.header.name);
  const std::pair<const char*, PlainGraph> kCases[] = {
      {"no layers", RandomGraph(1, {})},
      {"no outputs", RandomGraph(1, {{3, 0}})},
      {"even kernel", RandomGraph(1, {{2, 4}})},
      {"large kernel", RandomGraph(1, {{7, 4}})},
      {"large blocks", RandomGraph(3, {{1, 4}})},
      {"reach of 12 pixels", RandomGraph(2, {{5, 2}, {5, 2}, {5, 2}})},
      {"too many channels", RandomGraph(1, {{3, 32}, {3, 4}})},
      {"sums beyond 32 bits", overflowing},
      {"name without end", nameless},
  };
  // The sound graph comes first, so a single bad one must make the whole binary fail, even behind
  // a good one.
  for (const auto& [name, graph] : kCases) EXPECT_FALSE(Load(BinaryOf({blocks_, graph}))) << name;
  EXPECT_FALSE(Load(BinaryOf({})));
}

}  // namespace
}  // namespace test
