#include "mc/predict.h"

#include <algorithm>
#include <cstring>

#include "sebu.h"

// The windows of a row's even blocks lie side by side without a gap, and so do those of its odd blocks. So a strip is
// four layers of whole lines: two of the block row above and two of the one below. The layers are gathered first; then
// one flat loop over each line adds them up.
namespace mc {
namespace {

constexpr int kBlock = 8;    // samples across, in luma and in interleaved chroma
constexpr int kWindow = 16;  // the same
constexpr int kRim = (kWindow - kBlock) / 2;
constexpr int kPieceBlocks = 32;  // a strip is drawn in pieces whose layers fit the first-level cache
constexpr int kLead = 32;         // samples of a layer before the piece's first, room for the block to its left
constexpr int kLayerWidth = kLead + kPieceBlocks * kBlock + kLead;

template <Component kComponent>
struct Geometry {
  static constexpr bool kChroma = kComponent == Component::kChroma;
  static constexpr int kBlockPixels = kChroma ? kBlock / 2 : kBlock;  // each way

  // The weight of pixel i of a window, in sixteenths.
  static constexpr int Ramp(int i) { return (2 * std::min(i, 2 * kBlockPixels - 1 - i) + 1) * (kChroma ? 2 : 1); }
  static constexpr int RampOfSample(int i) { return Ramp(kChroma ? i / 2 : i); }

  // From quarter pixels of the luma to those of this component. A tie goes to the half pixel, which is sharper.
  static constexpr int Scaled(int offset) { return kChroma ? (offset + (offset >> 1 & 1)) >> 1 : offset; }
};

// One frame's windows of the even or the odd blocks of a row. Weights count in 1/65536 and hold for all lines.
template <class Sample>
struct Layer {
  alignas(64) Sample lines[kBlock][kLayerWidth];
  alignas(64) uint16_t weights[kLayerWidth];
};

// What one block row adds to a piece of a strip.
template <class Sample>
struct RowLayers {
  Layer<Sample> previous[2];
  Layer<Sample> next[2];
  alignas(64) uint16_t blend_weights[kLayerWidth];
};

// The previous frame's means are rounded up and the next frame's down, so that the picture does not get brighter:
// worth 2 dB on a clean pan.
enum class Rounding { kUp, kDown };

SEBU_INLINE void CopyMean(const uint8_t* a, const uint8_t* b, Rounding rounding, uint8_t* to) {
  const __m128i first = sebu::Load16(a), second = sebu::Load16(b);
  const __m128i excess = _mm_and_si128(_mm_xor_si128(first, second), _mm_set1_epi8(rounding == Rounding::kDown));
  _mm_storeu_si128(reinterpret_cast<__m128i*>(to), _mm_subs_epu8(_mm_avg_epu8(first, second), excess));
}

// Ten-bit samples have six bits to spare.
SEBU_INLINE void CopyMean(const uint16_t* a, const uint16_t* b, Rounding, uint16_t* __restrict to) {
#pragma GCC unroll 1
  for (int x = 0; x < kWindow; ++x) to[x] = static_cast<uint16_t>((a[x] + b[x] + 1) >> 1);
}

// Gathers the half windows that block row `row` has in the strip, for the blocks of a piece and one more on each side.
// Blocks beyond the field repeat the nearest one.
template <class Geo, class Sample>
void GatherRow(const Canvas<Sample>& canvas, Plane<const BlockPlan> plan, int strip, int row, int first_col,
               int end_col, RowLayers<Sample>& layers) {
  constexpr int kQuarters = 4 * Geo::kBlockPixels;
  for (int col = first_col - 1; col <= end_col; ++col) {
    const BlockPlan& block = plan.At(std::clamp(row, 0, plan.rows - 1), std::clamp(col, 0, plan.cols - 1));
    const int start = kLead + (col - first_col) * kBlock - kRim;
    const auto gather = [&](const SubPixelView<Sample>& frame, Vec offset, Rounding rounding, int weight,
                            Layer<Sample>& layer) {
      const Tap<Sample> tap = frame.At(col * kQuarters - kQuarters / 2 + Geo::Scaled(offset.x),
                                       strip * kQuarters - kQuarters / 2 + Geo::Scaled(offset.y));
      const ptrdiff_t stride = sebu::Afresh(frame.stride());
      tap.FetchAhead((col & (Geo::kBlockPixels - 1)) * stride);
      for (int y = 0; y < Geo::kBlockPixels; ++y) {
        CopyMean(tap.first + y * stride, tap.second + y * stride, rounding, &layer.lines[y][start]);
      }
      static constexpr auto kRamp = [] {
        std::array<uint16_t, kWindow> ramp = {};
        for (int x = 0; x < kWindow; ++x) ramp[x] = static_cast<uint16_t>(Geo::RampOfSample(x));
        return ramp;
      }();
      const auto share = static_cast<uint16_t>(weight * block.confidence);
#pragma GCC unroll 1
      for (int x = 0; x < kWindow; ++x) layer.weights[start + x] = static_cast<uint16_t>(kRamp[x] * share);
    };
    const int next_weight = block.next_weight;
    gather(canvas.previous, block.path.to_previous, Rounding::kUp, kFullWeight - next_weight, layers.previous[col & 1]);
    gather(canvas.next, block.path.to_next, Rounding::kDown, next_weight, layers.next[col & 1]);
  }

  for (int x = kLead; x < kLead + (end_col - first_col) * kBlock; ++x) {
    const auto of_pair = [&](int parity) {
      return layers.previous[parity].weights[x] + layers.next[parity].weights[x];
    };
    layers.blend_weights[x] = static_cast<uint16_t>(std::min(65536 - of_pair(0) - of_pair(1), 65535));
  }
}

// All sums are 16-bit numbers with the sample in the high bits.
SEBU_INLINE uint16_t ToHighBits(uint8_t sample) { return static_cast<uint16_t>(sample << 8); }
SEBU_INLINE uint16_t ToHighBits(uint16_t sample) { return sample; }
SEBU_INLINE uint16_t Weigh(uint16_t value, uint16_t weight) {
  return static_cast<uint16_t>(uint32_t{value} * weight >> 16);
}

template <class Sample>
SEBU_INLINE Sample FromHighBits(uint16_t sum) {
  constexpr int kLostInWeighing = 4;  // each product is rounded down
  return sizeof(Sample) == 1 ? static_cast<uint16_t>(sum + 128 + kLostInWeighing) >> 8
                             : (sum + 32 + kLostInWeighing) & 0xFFC0;
}

template <class Sample>
void AddLayers(const RowLayers<Sample>& upper, const RowLayers<Sample>& lower, int line, int lower_sixteenths,
               const Sample* previous, const Sample* next, int phase, Sample* __restrict out, int count) {
  const auto lower_weight = static_cast<uint16_t>(lower_sixteenths << 12);
  const auto upper_weight = static_cast<uint16_t>((16 - lower_sixteenths) << 12);
  const auto to_next = static_cast<uint16_t>(std::min(phase << 8, 65535));
  const auto to_previous = static_cast<uint16_t>(std::min((kFullPhase - phase) << 8, 65535));
  for (int x = 0; x < count; ++x) {
    const uint16_t blend = Weigh(ToHighBits(previous[x]), to_previous) + Weigh(ToHighBits(next[x]), to_next);
    const auto of_layer = [&](const Layer<Sample>& layer) {
      return Weigh(ToHighBits(layer.lines[line][kLead + x]), layer.weights[kLead + x]);
    };
    const auto of_row = [&](const RowLayers<Sample>& row) {
      return static_cast<uint16_t>(of_layer(row.previous[0]) + of_layer(row.previous[1]) + of_layer(row.next[0]) +
                                   of_layer(row.next[1]) + Weigh(blend, row.blend_weights[kLead + x]));
    };
    out[x] = FromHighBits<Sample>(Weigh(of_row(upper), upper_weight) + Weigh(of_row(lower), lower_weight));
  }
}

template <Component kComponent, class Sample>
[[gnu::flatten]] SEBU_CLONES void DrawStrip(const Canvas<Sample>& canvas, Plane<const BlockPlan> plan, int phase,
                                            int strip) {
  using Geo = Geometry<kComponent>;
  RowLayers<Sample> upper, lower;
  for (int first_col = 0; first_col < plan.cols; first_col += kPieceBlocks) {
    const int end_col = std::min(first_col + kPieceBlocks, plan.cols);
    GatherRow<Geo>(canvas, plan, strip, strip - 1, first_col, end_col, upper);
    GatherRow<Geo>(canvas, plan, strip, strip, first_col, end_col, lower);
    for (int line = 0; line < Geo::kBlockPixels; ++line) {
      const int y = strip * Geo::kBlockPixels - Geo::kBlockPixels / 2 + line, x = first_col * kBlock;
      if (y < 0 || y >= canvas.out.rows) continue;
      AddLayers(upper, lower, line, Geo::Ramp(line), &canvas.previous.whole().At(y, x), &canvas.next.whole().At(y, x),
                phase, &canvas.out.At(y, x), (end_col - first_col) * kBlock);
    }
  }
}

template <class Sample>
void Draw(const Canvas<Sample>& canvas, Plane<const BlockPlan> plan, int phase, RowRange strips) {
  for (int strip = strips.begin; strip < strips.end; ++strip) {
    if (canvas.component == Component::kLuma) {
      DrawStrip<Component::kLuma>(canvas, plan, phase, strip);
    } else {
      DrawStrip<Component::kChroma>(canvas, plan, phase, strip);
    }
  }
}

}  // namespace

void DrawStrips(const Canvas<uint8_t>& canvas, Plane<const BlockPlan> plan, int phase, RowRange strips) {
  Draw(canvas, plan, phase, strips);
}

void DrawStrips(const Canvas<uint16_t>& canvas, Plane<const BlockPlan> plan, int phase, RowRange strips) {
  Draw(canvas, plan, phase, strips);
}

}  // namespace mc
