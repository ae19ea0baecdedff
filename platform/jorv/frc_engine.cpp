/*
 * Draws the outputs of an interpolation run, or measures gradients instead if the block asks for
 * that. Run checks the inputs, fits the work planes to the picture, and then copies an input or
 * draws for each output. Before the first drawn output, Hold brings the engine's copies and the
 * tracker up to date with the caller's two frames. These copies outlive the run, so consecutive
 * intervals load only one new frame. Draw works in two parallel sweeps, of which the second relies
 * on the first being complete.
 */
#include "jorv/frc_engine.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <new>
#include <utility>

#include "engine_pool/engine_pool.h"
#include "mc/lines.h"
#include "mc/predict.h"

namespace jorv {
namespace {

using mc::Component;

constexpr int kBandRows = 2;  // block rows

bool IsPacked(const CallerFrame& frame) { return frame.plane(Component::kLuma).coding == brel::Coding::kTp10; }

// A chroma block has half the lines of a luma block, so both cover the same part of the picture.
int LinesPerBlock(Component component) { return component == Component::kLuma ? mc::kBlockSize : mc::kBlockSize / 2; }

// The mean of |right - left| + |below - above| over each cell, at most 255.
void WriteGradients(mc::Plane<const uint8_t> luma, void* address, const JorvBuffer& buffer) {
  // A ramp that rises by 2 per pixel to the right gives 4 + 0 at each pixel, hence a mean of 4.
  // The sum can reach 510, so the mean is capped to fit a byte. Pixels at the picture's edge read
  // one sample outside it, which needs the repeated margin of the held plane.
  constexpr int kCell = kJorvfrcGradientCell;
  engine_pool::Run(luma.rows / kCell, [&](int row) {
    uint8_t* cells = static_cast<uint8_t*>(address) + size_t{buffer.stride} * row;
    for (int col = 0; col < luma.cols / kCell; ++col) {
      int sum = 0;
      for (int y = row * kCell; y < (row + 1) * kCell; ++y) {
        for (int x = col * kCell; x < (col + 1) * kCell; ++x) {
          sum += std::abs(luma.At(y, x + 1) - luma.At(y, x - 1)) + std::abs(luma.At(y + 1, x) - luma.At(y - 1, x));
        }
      }
      cells[col] = static_cast<uint8_t>(std::min(sum / (kCell * kCell), 255));
    }
  });
}

template <class Sample>
void MixFallback(const mc::Canvas<Sample>& canvas, const mc::MapCorners& factors, int block_row, int phase) {
  const int lines = LinesPerBlock(canvas.component);
  uint8_t weights[mc::kMaxLineWidth];
  for (int line = 0; line < lines; ++line) {
    mc::SpreadMapLine(factors, line * mc::kBlockSize / lines, weights);
    if (canvas.component == Component::kChroma) mc::ToChromaWeights(weights, canvas.out.cols);
    const int y = block_row * lines + line;
    mc::MixWithBlendLine(canvas.previous.whole().Row(y), canvas.next.whole().Row(y), phase, weights, canvas.out.Row(y),
                         canvas.out.cols);
  }
}

template <class Sample>
void BlendRim(const mc::Canvas<Sample>& canvas, const JorvfrcParam& param, int phase, mc::RowRange lines) {
  const auto box = [](JorvfrcBox b) { return mc::Box{b.top, b.bottom, b.left, b.right}; };
  const mc::Border border = {box(param.inner_box), box(param.outer_box), param.width, param.height};
  for (mc::Side side : mc::kAllSides) {
    mc::Area area = mc::BorderBand(border, side, canvas.component);
    // Each block row blends only its own lines, so parallel rows do not touch the same output.
    // Where a band misses these lines, row_begin ends up at or past row_end.
    area.row_begin = std::max(area.row_begin, lines.begin);
    area.row_end = std::min(area.row_end, lines.end);
    mc::BlendArea(canvas.previous.whole(), canvas.next.whole(), phase, canvas.out, area);
  }
}

}  // namespace

template <class Sample>
int32_t Interpolator<Sample>::Run(const JorvfrcParam& param) {
  const CallerFrame previous = CallerFrame::Previous(param), next = CallerFrame::Next(param);
  // Both inputs are checked before anything is written, which is what keeps the outputs untouched
  // on failure.
  if (!previous.IsReadable() || !next.IsReadable()) return JORV_BAD_FRAME;
  try {
    // Running out of memory halfway would leave planes of differing sizes. The handler therefore
    // drops everything held, and the next run allocates and loads from scratch.
    Resize(param);
  } catch (const std::bad_alloc&) {
    *this = {};
    return JORV_NO_MEMORY;
  }

  if (param.mode == JORVFRC_GRADIENT) {
    Hold(previous, next);
    WriteGradients(previous_.search_luma().whole(), param.tail.forward_gradient, param.forward_gradient);
    WriteGradients(next_.search_luma().whole(), param.tail.backward_gradient, param.backward_gradient);
    return JORV_OK;
  }

  // Hold compares whole pictures, so it runs at most once per call, and not at all if all outputs
  // are plain copies. In that case the held frames remain those of an earlier run.
  bool held = false;
  for (int index = 0; index < param.num_outputs; ++index) {
    const OutputRequest request(param, index);
    const CallerFrame output = CallerFrame::Output(param, index);
    if (request.RepeatsPrevious()) {
      output.CopyFrom(previous);
    } else if (request.RepeatsNext()) {
      output.CopyFrom(next);
    } else {
      if (!std::exchange(held, true)) Hold(previous, next);
      Draw(param, request, output);
    }
    output.Finish();
  }
  return JORV_OK;
}

template <class Sample>
void Interpolator<Sample>::Resize(const JorvfrcParam& param) {
  const int block_rows = param.height / mc::kBlockSize, block_cols = param.width / mc::kBlockSize;
  previous_.Resize(param.width, param.height);
  next_.Resize(param.width, param.height);
  tracker_.Resize(block_rows, block_cols);
  fallback_factors_.Resize(block_rows, block_cols);
  // Packed samples cannot be drawn in place, so these planes take the drawing until WriteRow packs
  // it.
  if (param.format == JORV_FORMAT_TP10) {
    unpacked_[0].Resize(param.height, param.width);
    unpacked_[1].Resize(param.height / 2, param.width);
  }
}

// The frames are known again by their content alone: the caller's buffers take turns, and it may seek.
template <class Sample>
void Interpolator<Sample>::Hold(const CallerFrame& previous, const CallerFrame& next) {
  // After the frames 1 and 2, a run with 2 and 3 finds 2 in next_, swaps it into previous_ and
  // loads only 3. A further run with 2 and 3 returns early and keeps the tracker's state. A jump
  // to 7 and 8 loads both.
  const bool continues = next_.Equals(previous);
  if (continues) {
    std::swap(previous_, next_);
  } else if (previous_.Equals(previous) && next_.Equals(next)) {
    return;  // more outputs of the same interval
  } else {
    previous_.Load(previous);
  }
  next_.Load(next);
  // The tracker must see the frames after the swap and the loads. The last argument tells it
  // whether this interval directly follows the one before.
  tracker_.BeginInterval(previous_.search_luma(), next_.search_luma(), previous_.tones(), next_.tones(), continues);
}

template <class Sample>
mc::Canvas<Sample> Interpolator<Sample>::CanvasOf(Component component, const CallerFrame& output) const {
  const brel::Plane plane = output.plane(component);
  // The plane's stride is in bytes and the canvas's in samples: 3840 bytes are 1920 deep samples.
  // For a packed output this view is built but not used.
  const mc::Plane<Sample> in_place = {reinterpret_cast<Sample*>(plane.data),
                                      static_cast<ptrdiff_t>(plane.stride / sizeof(Sample)),
                                      static_cast<int>(plane.height), static_cast<int>(plane.width)};
  return {component, previous_.view(component), next_.view(component),
          IsPacked(output) ? unpacked_[component == Component::kChroma].view() : in_place};
}

template <class Sample>
void Interpolator<Sample>::Draw(const JorvfrcParam& param, const OutputRequest& request, const CallerFrame& output) {
  const mc::Plane<const mc::BlockPlan> plan = tracker_.Plan(request);
  const mc::Canvas<Sample> canvases[] = {CanvasOf(Component::kLuma, output), CanvasOf(Component::kChroma, output)};
  const mc::Plane<uint8_t> factors = fallback_factors_.view();

  // There is one strip more than there are block rows, while the factors have only plan.rows rows.
  // With 68 rows, a last band of strips 68 to 69 therefore reads the empty range 68 to 68.
  engine_pool::RunBands(plan.rows + 1, kBandRows, [&](mc::RowRange strips) {
    for (const auto& canvas : canvases) mc::DrawStrips(canvas, plan, request.phase(), strips);
    request.ReadFallbackFactors(factors, {strips.begin, std::min(strips.end, plan.rows)});
  });

  // This sweep goes over lines that the strips have drawn and reads the complete factor map, so it
  // may start only when the first has ended. Within a row the order matters as well: the mix
  // changes the drawing, the rim is blended over both, and only finished lines are packed.
  engine_pool::Run(plan.rows, [&](int block_row) {
    mc::MapCorners corners;
    mc::LoadMapCorners(factors, 1, block_row, &corners);
    for (const auto& canvas : canvases) {
      const int height = LinesPerBlock(canvas.component);
      const mc::RowRange lines = {block_row * height, (block_row + 1) * height};
      // With no weight at any corner the mix would change nothing, so the row is skipped.
      if (!corners.all_zero) MixFallback(canvas, corners, block_row, request.fallback_phase());
      if (param.black_border_enable) BlendRim(canvas, param, request.phase(), lines);
      if (!IsPacked(output)) continue;
      for (int y = lines.begin; y < lines.end; ++y) output.plane(canvas.component).WriteRow(y, canvas.out.Row(y));
    }
  });
}

// Each depth keeps its own held frames and tracker, so a change of depth does not disturb what the
// other has stored.
int32_t FrcEngine::Run(const JorvfrcParam& param) {
  const int32_t status = param.pixel_width == JORVFRC_PIXEL_10BIT ? deep_.Run(param) : shallow_.Run(param);
  // No statistics are gathered; the caller's buffer is only zeroed, and only after a run that
  // succeeded.
  if (status == JORV_OK && param.stats_enable) std::memset(param.tail.stats, 0, param.stats.size);
  return status;
}

}  // namespace jorv
