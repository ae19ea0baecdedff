/*
 * Reduces blocks of 8-bit pixels to sums of differences or deviations from a mean, and planes to
 * sliding-window means. The block measures run on SumOver, which walks a Shape row by row and
 * hands a lambda one offset that serves both blocks; calc_sad_8x8 goes to sebu::Sad8x8 instead.
 * Measures that remove a mean take two passes, Mean first and then the sum, unless the caller
 * supplies the means. The window means come from BoxMean, whose column sums live on its own stack,
 * so workers share no state beyond the planes.
 */
#include "algo/kernels/block_metrics.h"

#include <algorithm>
#include <cassert>
#include <cstdlib>

#include "algo/kernels/band.h"
#include "algo/kernels/column_loop.h"
#include "algo/kernels/vector_memory.h"
#include "mc/plane.h"
#include "sebu.h"

namespace {

struct Shape {
  ptrdiff_t stride;
  int rows;
  int cols;

  uint32_t Pixels() const { return static_cast<uint32_t>(rows * cols); }
};

// Adds up term(offset) over the offsets of a block's pixels.
template <class Term>
SEBU_INLINE uint32_t SumOver(Shape shape, Term term) {
  uint32_t sum = 0;
  for (int y = 0; y < shape.rows; ++y) {
#pragma GCC unroll 1  // a row that is unrolled first is no longer recognised as a SAD
    for (int x = 0; x < shape.cols; ++x) sum += term(y * shape.stride + x);
  }
  return sum;
}

SEBU_INLINE uint32_t Sad(const uint8_t* a, const uint8_t* b, Shape shape) {
  return SumOver(shape, [=](ptrdiff_t at) SEBU_LAMBDA { return std::abs(a[at] - b[at]); });
}

// The block needs at least one pixel, since the pixel count is the divisor.
int Mean(const uint8_t* block, Shape shape) {
  return static_cast<int>(SumOver(shape, [=](ptrdiff_t at) { return block[at]; }) / shape.Pixels());
}

// With a flat 100 in `a` and a flat 90 in `b`, `a_minus_b` is 10 and each term is 100 - 90 - 10 =
// 0.
uint32_t OffsetSad(const uint8_t* a, const uint8_t* b, Shape shape, int a_minus_b) {
  return SumOver(shape, [=](ptrdiff_t at) { return std::abs(a[at] - b[at] - a_minus_b); });
}

uint32_t MeanDeviation(const uint8_t* block, Shape shape, int mean) {
  const uint32_t sum = SumOver(shape, [=](ptrdiff_t at) { return std::abs(block[at] - mean); });
  // Adding half the divisor rounds to nearest: over 64 pixels a sum of 95 gives 127 / 64 = 1, a
  // sum of 96 gives 128 / 64 = 2.
  return (sum + shape.Pixels() / 2) / shape.Pixels();
}

// Fills `rows` of `out` from running sums down each column. A Sum holds the pixels of a whole window.
template <class Sum>
SEBU_INLINE void BoxMean(mc::Plane<const uint8_t> plane, int window_width, int window_height, mc::Plane<uint8_t> out,
                         mc::RowRange rows) {
  constexpr int kColumnsAtOnce = 2048;
  assert(window_width >= 1 && window_width <= kColumnsAtOnce);
  // A wide plane is done in vertical strips so that `columns` keeps a fixed size. For a window 8
  // wide a strip yields 2041 outputs from 2048 input columns, and the next strip starts at column
  // 2041, reading 7 columns again.
  const int outputs_at_once = kColumnsAtOnce - window_width + 1;
  const Sum window_pixels = static_cast<Sum>(window_width * window_height);
  Sum columns[kColumnsAtOnce];
  for (int first = 0; first < out.cols; first += outputs_at_once) {
    const int outputs = std::min(outputs_at_once, out.cols - first);
    const int width = outputs + window_width - 1;
    std::fill_n(columns, width, 0);
    // The first window_height - 1 rows only fill the sums; after that each row completes the
    // window that starts at `top`.
    for (int y = rows.begin; y < rows.end + window_height - 1; ++y) {
      const uint8_t* entering = plane.Row(y) + first;
      for (int x = 0; x < width; ++x) columns[x] += entering[x];

      const int top = y - window_height + 1;
      if (top < rows.begin) continue;
      uint8_t* means = out.Row(top) + first;
      // `columns` is captured by reference to spare a copy of the array. Columns that
      // ForEachColumn visits twice are harmless because the body assigns and does not accumulate.
      zod::algo::ForEachColumn(0, outputs, [=, &columns](ptrdiff_t x) SEBU_LAMBDA {
        Sum sum = 0;
        for (int i = 0; i < window_width; ++i) sum += columns[x + i];
        means[x] = static_cast<uint8_t>(sum / window_pixels);
      });
      // The top row leaves only after the means are written, so that the next entering row makes
      // up exactly window_height rows again.
      const uint8_t* leaving = plane.Row(top) + first;
      for (int x = 0; x < width; ++x) columns[x] -= leaving[x];
    }
  }
}

// Sixteen bits are enough here: 64 pixels of 255 add up to 16320.
SEBU_CLONES void BoxMean8x8(mc::Plane<const uint8_t> plane, mc::Plane<uint8_t> out, mc::RowRange rows) {
  BoxMean<uint16_t>(plane, 8, 8, out, rows);
}

}  // namespace

uint32_t calc_sad(const uint8_t* a, const uint8_t* b, int stride, int n) {
  return n == 8 ? calc_sad_8x8(a, b, stride) : Sad(a, b, {stride, n, n});
}

uint32_t calc_sad_8x8(const uint8_t* a, const uint8_t* b, int stride) { return sebu::Sad8x8(a, stride, b, stride); }

SEBU_CLONES uint32_t calc_sad_16x32(const uint8_t* a, const uint8_t* b, int stride) {
  return Sad(a, b, {stride, 16, 32});
}

SEBU_CLONES uint32_t calc_sad_32x32(const uint8_t* a, const uint8_t* b, int stride) {
  return Sad(a, b, {stride, 32, 32});
}

uint32_t calc_mean_removed_sad(const uint8_t* a, const uint8_t* b, int stride, int n) {
  return calc_mean_removed_sad_ex(a, b, stride, n, n);
}

uint32_t calc_mean_removed_sad_ex(const uint8_t* a, const uint8_t* b, int stride, int rows, int cols) {
  const Shape shape = {stride, rows, cols};
  return OffsetSad(a, b, shape, Mean(a, shape) - Mean(b, shape));
}

uint32_t calc_mean_removed_sad_mean(const uint8_t* a, const uint8_t* b, int stride, int n, int mean_a, int mean_b) {
  return OffsetSad(a, b, {stride, n, n}, mean_a - mean_b);
}

// With means in 0..255 a term is at most 510 and the sum at most 64 * 510 = 32640, so the cap
// matters only for means outside that range.
uint16_t Vorq_calc_mean_removed_sad_8x8_mean(const uint8_t* a, const uint8_t* b, int stride, int mean_a, int mean_b) {
  return static_cast<uint16_t>(std::min(calc_mean_removed_sad_mean(a, b, stride, 8, mean_a, mean_b), 0xFFFFu));
}

// Half the pixels 0 and half 255 give a truncated mean of 127, deviations of 127 and 128, and a
// rounded result of 128.
uint32_t calc_var(const uint8_t* block, int stride, int n) {
  return calc_var_mean(block, stride, n, Mean(block, {stride, n, n}));
}

uint32_t calc_var_vrt(const uint8_t* block, int stride, int n) {
  const Shape shape = {stride, n / 2, n};
  return MeanDeviation(block, shape, Mean(block, shape));
}

uint32_t calc_var_mean(const uint8_t* block, int stride, int n, int mean) {
  return MeanDeviation(block, {stride, n, n}, mean);
}

void calc_mean(const uint8_t* plane, int width, int height, int stride, int n, uint8_t* out, int out_stride) {
  calc_mean_ex(plane, width, height, stride, n, n, out, out_stride);
}

void calc_mean_ex(const uint8_t* plane, int width, int height, int stride, int window_width, int window_height,
                  uint8_t* out, int out_stride) {
  const mc::Plane<const uint8_t> source = {plane, stride, height, width};
  // One output per window position that fits: a 64 x 48 plane with an 8 x 8 window gives 57 x 41
  // means.
  const mc::Plane<uint8_t> means = {out, out_stride, height - window_height + 1, width - window_width + 1};
  if (means.rows <= 0) return;
  if (window_width == 8 && window_height == 8) {
    BoxMean8x8(source, means, {0, means.rows});
  } else {
    BoxMean<uint32_t>(source, window_width, window_height, means, {0, means.rows});
  }
}

void SEBU_calc_mean_8x8(const uint8_t* plane, int width, int height, int stride, uint8_t* out, int out_stride,
                        int quota, int no_threads) {
  const mc::Plane<uint8_t> means = {out, out_stride, height - 7, width - 7};
  // The bands divide one row fewer than there are. With 41 rows and 4 threads they are 10 rows
  // each, and the last grows from 30..40 to 30..41.
  auto band = zod::algo::QuotaBand(__func__, means.rows - 1, quota, no_threads);
  if (!band || means.rows <= 0 || means.cols <= 0) return;
  // Only the last band adds its closing row: in the others that is the next band's first, and two workers would write
  // it.
  if (quota == 0 || quota == no_threads) ++band->end;

  BoxMean8x8({plane, stride, height, width}, means, *band);
  for (int y = band->begin; y < band->end; ++y) zod::algo::ClearVectorTail(means.Row(y), means.cols, out_stride);
}
