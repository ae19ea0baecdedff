// Execution. The output is cut into tiles. In a tile each row goes through all layers as soon as they have enough rows,
// so a layer keeps only its last `kernel` rows of input, and they stay in the nearest cache.
#include "neml/graph.h"

#include <algorithm>
#include <cstring>

#include "engine_pool/engine_pool.h"
#include "sebu.h"

namespace neml {
namespace {

constexpr int kTileHeight = 64;

// The luma of `count` pixels from column `left` on, with the edge repeated where they leave the row.
SEBU_CLONES void LoadLuma(const uint8_t* __restrict row, int width, int left, int count, int16_t* __restrict luma) {
  const int begin = std::max(-left, 0), end = std::min(count, width - left);
  std::fill(luma, luma + begin, row[0]);
  for (ptrdiff_t i = begin; i < end; ++i) luma[i] = row[(left + i) * kInputChannels];
  std::fill(luma + end, luma + count, row[(width - 1) * kInputChannels]);
}

SEBU_CLONES void PairWithNext(const int16_t* __restrict luma, int count, Pair* __restrict line) {
  for (ptrdiff_t i = 0; i < count; ++i) line[i] = {luma[i], luma[i + 1]};
}

// From lines to `channels` bytes for each place: four at a time, then the rest.
SEBU_CLONES void StoreRow(const Pair* __restrict lines, int width, int channels, uint8_t* __restrict out) {
  int channel = 0;
  for (; channel + 4 <= channels; channel += 4) {
    const Pair *low = lines + channel / 2 * kLineLength, *high = low + kLineLength;
    uint32_t fours[kTileWidth];
    for (ptrdiff_t x = 0; x < width; ++x) {
      fours[x] = low[x].first | low[x].second << 8 | high[x].first << 16 | uint32_t(high[x].second) << 24;
    }
    for (ptrdiff_t x = 0; x < width; ++x) std::memcpy(out + x * channels + channel, &fours[x], sizeof fours[x]);
  }
  for (; channel < channels; ++channel) {
    const Pair* line = lines + channel / 2 * kLineLength;
    for (ptrdiff_t x = 0; x < width; ++x) out[x * channels + channel] = channel % 2 ? line[x].second : line[x].first;
  }
}

// The first layer's input for `count` places from (left, y) on. They may lie outside the picture.
void LoadRow(const mc::Plane<const uint8_t>& in, int block, int left, int y, int count, Pair* lines) {
  for (int line = 0; line < block; ++line) {
    int16_t luma[2 * kLineLength];
    LoadLuma(in.Row(std::clamp(y * block + line, 0, in.rows - 1)), in.cols, left * block, count * block + 1, luma);
    if (block == 1) {
      PairWithNext(luma, count, lines);
    } else {
      std::memcpy(lines + line * kLineLength, luma, count * sizeof(Pair));
    }
  }
}

// The last rows that a layer was given.
class Window {
 public:
  Window() = default;
  Window(Pair* lines, int rows, int lines_per_row) : size_(rows) {
    for (int row = 0; row < rows; ++row) rows_[row] = lines + row * lines_per_row * kLineLength;
  }

  // Room for the next row, in place of the oldest.
  Pair* Advance() {
    std::rotate(rows_, rows_ + 1, rows_ + size_);
    ++given_;
    return rows_[size_ - 1];
  }
  bool full() const { return given_ >= size_; }
  const Pair* const* rows() const { return rows_; }

 private:
  Pair* rows_[kMaxKernel];
  int size_ = 0;
  int given_ = 0;
};

// Fills `out`, the tile whose first place is (left, top).
void ExecuteTile(const Graph& graph, ConvolveRow convolve, const mc::Plane<const uint8_t>& in, int left, int top,
                 const mc::Plane<uint8_t>& out) {
  alignas(64) Pair lines[kMaxLines * kLineLength] = {};  // a run may read past what was written
  Window windows[kMaxLines];
  const size_t layers = graph.layers.size();
  Pair* free_lines = lines;
  for (size_t i = 0; i <= layers; ++i) {
    const int rows = i < layers ? graph.layers[i].kernel : 1;
    windows[i] = Window(free_lines, rows, graph.LinesPerRow(i));
    free_lines += rows * graph.LinesPerRow(i) * kLineLength;
  }

  const int reach = graph.Reach();
  for (int y = -reach; y < out.rows + reach; ++y) {
    int width = out.cols + 2 * reach;
    LoadRow(in, graph.block, left - reach, top + y, width, windows[0].Advance());
    for (size_t i = 0; i < layers && windows[i].full(); ++i) {
      width -= graph.layers[i].kernel - 1;
      convolve(graph.layers[i], windows[i].rows(), windows[i + 1].Advance(), width);
    }
    if (y >= reach) StoreRow(windows[layers].rows()[0], out.cols, graph.outputs, out.Row(y - reach));
  }
}

}  // namespace

int Graph::Reach() const {
  int reach = 0;
  for (const Layer& layer : layers) reach += layer.kernel / 2;
  return reach;
}

int Graph::Lines() const {
  int lines = LinesPerRow(layers.size());
  for (size_t i = 0; i < layers.size(); ++i) lines += layers[i].kernel * LinesPerRow(i);
  return lines;
}

void Execute(const Graph& graph, const uint8_t* in, int width, int height, uint8_t* out, ConvolveRow convolve) {
  const mc::Plane<const uint8_t> picture = {in, width * kInputChannels, height, width};
  const int cols = width / graph.block, rows = height / graph.block;
  const ptrdiff_t stride = cols * graph.outputs;
  const int tile_cols = kTileWidth - 2 * graph.Reach();
  engine_pool::RunBands((cols + tile_cols - 1) / tile_cols, rows, kTileHeight, [&](int column, mc::RowRange band) {
    const int left = column * tile_cols;
    ExecuteTile(graph, convolve, picture, left, band.begin,
                {out + band.begin * stride + left * graph.outputs, stride, band.end - band.begin,
                 std::min(tile_cols, cols - left)});
  });
}

}  // namespace neml
