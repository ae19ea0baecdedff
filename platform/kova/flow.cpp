/*
 * Estimates the motion between two pictures, block by block, and writes it as packed records. Run
 * sizes the work planes, builds a pyramid of halved pictures, and searches from the coarsest level
 * to the finest, each level starting from the vectors of the one above it; the finest vectors are
 * then refined to half pixels and packed. Each step is spread over the engine pool in bands of
 * rows, and needs the step before it to be complete. The levels and the gain are members that
 * every run overwrites, so one engine can do only one run at a time.
 */
#include "kova/flow.h"

#include <algorithm>
#include <atomic>
#include <new>

#include "engine_pool/engine_pool.h"
#include "mc/shrink.h"
#include "mc/tones.h"

namespace kova {
namespace {

constexpr int kBandRows = 2;  // block rows of one task
// When more of a level's blocks are lost, the pictures have nothing in common and there is nothing to find.
constexpr int kCutPercent = 25;

// Each component is scaled by 16 and kept as 12-bit two's complement, x in the low half and y in
// the high half. The limit of 2032 is 127 * 16, the last multiple of 16 below 2048, where the sign
// bit would flip. For example, x = 3 and y = -1 give 48 and -16, that is 0x030 and 0xFF0, and the
// record 0x0FF00030.
uint32_t RecordOf(mc::Vec half_pixels) {
  const auto component = [](int value) { return static_cast<uint32_t>(std::clamp(value * 16, -2032, 2032)) & 0xFFF; };
  return component(half_pixels.x) | component(half_pixels.y) << 16;
}

}  // namespace

int32_t FlowEngine::Run(const _kovaImage& ref, const _kovaImage& cur, uint32_t* forward, uint32_t* backward) {
  try {
    // Only the work planes are covered by the handler; when they do not fit, neither output has
    // been touched yet.
    Resize(ref.info.width, ref.info.height);
  } catch (const std::bad_alloc&) {
    return KOVA_NO_MEMORY;
  }
  // Both directions share each pass: the small levels would leave cores idle otherwise.
  const int directions = backward != nullptr ? 2 : 1;
  // Must come before any search: it sets gain_ as well as the pictures, and Pictures() hands both
  // to every pass.
  BuildPyramids(ref, cur);
  for (int index = kLevels - 1; index >= 0; --index) SearchLevel(index, directions);

  uint32_t* const outputs[] = {forward, backward};
  // In records, not bytes, because it is added to a uint32_t pointer below.
  const size_t pitch = kovaFlowPitch(ref.info.width) / sizeof(uint32_t);
  const int block_rows = ref.info.height / kKovaFlowBlockSize;
  engine_pool::RunBands(directions, block_rows, kBandRows, [&](int direction, mc::RowRange rows) {
    const mc::MatchField field = levels_[0].fields[direction].view();
    mc::RefineToHalfPixel(Pictures(0, direction), field, rows);
    for (int row = rows.begin; row < rows.end; ++row) {
      // Only the field's columns are written; whatever the pitch leaves at the end of a row stays
      // as it was.
      const mc::Vec* vectors = field.vectors.Row(row);
      std::transform(vectors, vectors + field.vectors.cols, outputs[direction] + row * pitch, RecordOf);
    }
  });
  return KOVA_OK;
}

void FlowEngine::Resize(int width, int height) {
  for (Level& level : levels_) {
    // Rounded up, so that a partial block at the bottom or right edge still has a vector.
    const int rows = (height + mc::kFlowBlockSize - 1) / mc::kFlowBlockSize;
    const int cols = (width + mc::kFlowBlockSize - 1) / mc::kFlowBlockSize;
    level.pictures.Resize(height, width, mc::kPixelMargin);
    for (int i = 0; i < 2; ++i) {
      level.fields[i].Resize(rows, cols);
      // The same size as the field, because SearchLevel swaps the two.
      level.spare_fields[i].Resize(rows, cols);
    }
    width /= 2;
    height /= 2;
  }
}

void FlowEngine::BuildPyramids(const _kovaImage& ref, const _kovaImage& cur) {
  const _kovaImage* const images[] = {&ref, &cur};
  mc::ToneSums sums[2];
  // A band goes through all levels at once, so it is a whole number of rows on the coarsest.
  engine_pool::RunBands(2, ref.info.height, 4 << (kLevels - 1), [&](int which, mc::RowRange rows) {
    const _kovaImage& image = *images[which];
    const mc::Plane<uint8_t> finest = levels_[0].pictures.view(which);
    for (int y = rows.begin; y < rows.end; ++y) {
      std::copy_n(static_cast<const uint8_t*>(image.buffer->address) + size_t{image.info.stride[0]} * y, finest.cols,
                  finest.Row(y));
    }
    mc::RepeatEdges(finest, rows, mc::kPixelMargin);
    sums[which].Add(finest, rows);
    for (int index = 1; index < kLevels; ++index) {
      const mc::Plane<uint8_t> picture = levels_[index].pictures.view(which);
      // A band of rows 32 to 64 becomes 16 to 32, 8 to 16 and 4 to 8, so neighbouring bands still
      // meet without gap or overlap. A last band that ends at 1000 ends at 500, 250 and 125, which
      // are the heights that Resize gave these levels.
      rows = {rows.begin / 2, rows.end / 2};
      mc::Halve(levels_[index - 1].pictures.view(which), picture, rows);
      mc::RepeatEdges(picture, rows, mc::kPixelMargin);
    }
  });
  // Needs the sums of both whole pictures, hence after the bands.
  gain_ = mc::kToneUnit / mc::GreyLevelFor(sums[0].tones(), sums[1].tones());
}

// Fills the level's fields for the given directions. The coarsest level has nothing to inherit and
// searches everywhere; the others take over the coarser vectors, and the middle ones also search
// again for blocks that were lost. Smoothing follows on every level.
void FlowEngine::SearchLevel(int index, int directions) {
  Level& level = levels_[index];
  const mc::Plane<mc::Vec> grid = level.fields[0].view().vectors;
  const auto field = [&](int direction) { return level.fields[direction].view(); };
  const auto spare = [&](int direction) { return level.spare_fields[direction].view(); };
  // Not to be called on the coarsest level, where index + 1 is past the end of levels_.
  const auto coarser = [&](int direction) { return levels_[index + 1].fields[direction].view().vectors; };
  const auto run_pass = [&](const auto& pass) {
    engine_pool::RunBands(directions, grid.rows, kBandRows,
                          [&](int direction, mc::RowRange rows) { pass(Pictures(index, direction), direction, rows); });
  };

  if (index == kLevels - 1) {
    run_pass([&](auto pictures, int direction, auto rows) { mc::SearchEverywhere(pictures, field(direction), rows); });
  } else {
    // Bands of one direction add to the same count from several threads. The totals are read only
    // once that pass is over.
    std::atomic<int> lost[2] = {};
    run_pass([&](auto pictures, int direction, auto rows) {
      lost[direction] += mc::InheritVectors(pictures, coarser(direction), field(direction), rows);
    });
    if (index > 0 && lost[0] + lost[1] > 0) {
      run_pass([&](auto pictures, int direction, auto rows) {
        // With 10 rows of 20 blocks the limit is 25 * 200 = 5000: 50 lost blocks are still
        // searched for, 51 are not. Each direction is judged by itself.
        if (lost[direction] * 100 > kCutPercent * grid.rows * grid.cols) return;
        mc::FindLostThings(pictures, coarser(direction), field(direction), rows);
      });
    }
  }
  // On the finest level, which is three quarters of the work, a second pass does not show in the pictures.
  for (int passes = index == 0 ? 1 : 2; passes > 0; --passes) {
    run_pass([&](auto pictures, int direction, auto rows) {
      mc::SmoothVectors(pictures, field(direction), spare(direction), rows);
    });
    // Makes the smoothed vectors the current ones for the next pass, the finer level or the
    // output. It has to wait for all bands, since each of them looks up both fields anew.
    std::swap(level.fields, level.spare_fields);
  }
}

// The picture that the search starts from comes first: the reference for direction 0, the current
// image for direction 1.
mc::FlowLevel FlowEngine::Pictures(int index, int direction) const {
  const Level& level = levels_[index];
  return {level.pictures.view(direction), level.pictures.view(1 - direction), index == 0, gain_};
}

}  // namespace kova
