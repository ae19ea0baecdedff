// From a context binary to graphs. All that execution relies on is checked here.
#include <cstdlib>
#include <cstring>
#include <optional>

#include "neml/binary.h"
#include "neml/graph.h"

namespace neml {
namespace {

// The largest value a layer can be given: activations are clamped to it, and the luma reaches only
// 255.
constexpr int kMaxHidden = 4095;
constexpr int kMaxResult = 255;
constexpr int kResultZero = 128;
// 128 << 23 is 1073741824; one more bit would make it 2147483648, just beyond int32_t.
constexpr uint32_t kMaxShift = 23;  // kResultZero, shifted, still fits

// Copies records out of bytes that it does not own. Each read is checked against what is left
// before anything is copied, and a failed one does not move the position.
class Reader {
 public:
  Reader(const void* bytes, size_t size) : next_(static_cast<const uint8_t*>(bytes)), left_(size) {}

  template <class Record>
  bool Read(Record& record) {
    return Read(&record, sizeof record);
  }
  template <class T>
  bool Read(std::vector<T>& values, size_t count) {
    // Dividing cannot overflow as a product could, and testing before the resize keeps a false
    // count from asking for a huge allocation.
    if (count > left_ / sizeof(T)) return false;
    values.resize(count);
    return Read(values.data(), count * sizeof(T));
  }
  bool AtEnd() const { return left_ == 0; }

 private:
  bool Read(void* to, size_t bytes) {
    // Three weights take 6 bytes but use up 8. The padding must be present even after the last
    // record.
    const size_t padded = (bytes + 3) / 4 * 4;
    if (padded > left_) return false;
    std::memcpy(to, next_, bytes);
    next_ += padded;
    left_ -= padded;
    return true;
  }

  const uint8_t* next_;
  size_t left_;
};

// Lists the taps of `layer`, with their weights. The two values of a pair are neighbouring channels; where the input is
// the luma alone they are neighbouring pixels instead. What has no partner gets the weight 0.
void AddTaps(Layer& layer, const LayerHeader& header, const std::vector<int16_t>& stored, bool pixel_pairs) {
  const int kernel = header.kernel, inputs = header.inputs, outputs = header.outputs;
  // Asking beyond the stored channels or columns gives 0. In a luma layer with kernel 3, the taps
  // start at columns 0 and 2, and the second pairs column 2 with a column 3 that does not exist.
  const auto weight = [&](int out, int in, int row, int col) -> int16_t {
    return out < outputs && in < inputs && col < kernel ? stored[((out * inputs + in) * kernel + row) * kernel + col]
                                                        : 0;
  };
  for (int row = 0; row < kernel; ++row) {
    for (int in = 0; in < inputs; in += 2) {
      for (int col = 0; col < kernel; col += pixel_pairs ? 2 : 1) {
        layer.taps.push_back({row, in / 2 * kLineLength + col});
        // Runs over the padded number of outputs, because ConvolveRow steps by that number from
        // tap to tap.
        for (int out = 0; out < layer.outputs; ++out) {
          const int16_t partner = pixel_pairs ? weight(out, in, row, col + 1) : weight(out, in + 1, row, col);
          layer.weights.push_back({weight(out, in, row, col), partner});
        }
      }
    }
  }
}

// Adds the next layer to `graph`.
bool ReadLayer(Reader& reader, Graph& graph, bool last) {
  LayerHeader header;
  if (!reader.Read(header)) return false;
  if (header.kernel % 2 == 0 || header.kernel > kMaxKernel || header.shift > kMaxShift) return false;
  // While reading, graph.outputs is the number of channels that the layer before delivers. The
  // limit of 96 also keeps the products below small.
  if (header.inputs != uint32_t(graph.outputs) || header.outputs == 0 || header.outputs > 2 * kMaxLines) return false;

  const size_t per_output = header.inputs * header.kernel * header.kernel;
  std::vector<int32_t> biases;
  std::vector<int16_t> weights;
  if (!reader.Read(biases, header.outputs) || !reader.Read(weights, header.outputs * per_output)) return false;

  // Adding 128 << shift before the shift equals adding 128 after it, so the last layer needs no
  // code of its own in ConvolveRow.
  const int32_t zero = last ? kResultZero << header.shift : 0;
  for (size_t out = 0; out < header.outputs; ++out) {
    int64_t largest_sum = std::llabs(biases[out]) + zero;
    // Takes every input at its maximum and every weight by its size, so no partial sum can
    // overflow, whatever the order of adding. Sixteen weights of 32767 give 2146893840 and still
    // fit without a bias; a seventeenth would not.
    for (size_t i = 0; i < per_output; ++i) largest_sum += std::abs(weights[out * per_output + i]) * kMaxHidden;
    if (largest_sum > INT32_MAX) return false;
    biases[out] += zero;
  }
  // Outputs are computed in pairs, so 3 become 4 with a channel of zeros. graph.outputs below
  // stays 3, which is what the next layer must name as its inputs.
  if (biases.size() % 2 != 0) biases.push_back(0);

  Layer layer = {.kernel = int(header.kernel),
                 .outputs = int(biases.size()),
                 .shift = int(header.shift),
                 .max = last ? kMaxResult : kMaxHidden,
                 .biases = biases};
  AddTaps(layer, header, weights, graph.layers.empty() && graph.block == 1);
  graph.layers.push_back(std::move(layer));
  graph.outputs = header.outputs;
  // ExecuteTile has fixed arrays of kMaxLines lines and windows. Each layer needs at least one
  // line and the result another, so this also limits a graph to 47 layers.
  return graph.Reach() * graph.block <= kMaxReach && graph.Lines() <= kMaxLines;
}

std::optional<Graph> ReadGraph(Reader& reader) {
  GraphHeader header;
  if (!reader.Read(header) || std::memchr(header.name, '\0', sizeof header.name) == nullptr) return {};
  if ((header.block != 1 && header.block != 2) || header.num_layers == 0) return {};
  // Before the first layer, the outputs are the pixels of a place: 1, or 4 for blocks of 2 x 2.
  Graph graph = {.name = header.name, .block = int(header.block), .outputs = int(header.block * header.block)};
  for (uint32_t left = header.num_layers; left > 0; --left) {
    if (!ReadLayer(reader, graph, left == 1)) return {};
  }
  return graph;
}

}  // namespace

std::vector<Graph> ReadGraphs(const void* binary, size_t size) {
  Reader reader(binary, size);
  BinaryHeader header;
  if (!reader.Read(header)) return {};
  if (header.magic != kBinaryMagic || header.version != kBinaryVersion || header.size != size) return {};
  std::vector<Graph> graphs;
  // Nothing is reserved for num_graphs: a false number simply ends at the first read that fails.
  while (graphs.size() < header.num_graphs) {
    std::optional<Graph> graph = ReadGraph(reader);
    if (!graph) return {};
    graphs.push_back(std::move(*graph));
  }
  if (!reader.AtEnd()) return {};
  return graphs;
}

}  // namespace neml
