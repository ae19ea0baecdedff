/*
 * Shrinks 8-bit planes by two or four and smooths them with 3x3 filters, all in integer
 * arithmetic. The 2:1 functions work on the source rows directly. The 4:1 functions go through a
 * Segment: FillSegment gathers samples and repeats the edge ones, ReduceSegment applies ten
 * mirrored taps, and the caller's `store` decides how the sum is rounded. Functions with a
 * RowRange write just those rows but read neighbouring source rows outside it, so bands give the
 * same pixels as one whole run.
 */
#include "algo/kernels/scale_rows.h"

#include <cstring>

#include "algo/kernels/column_loop.h"
#include "algo/kernels/image_scale.h"

// The casts to uint16_t tell the compiler that 16-bit lanes are enough.

namespace zod::algo::scale {
namespace {

// Repeats the edge rows: row -1 is row 0. The source must have at least one row.
SEBU_INLINE const uint8_t* ClampedRow(Source src, int y) { return src.Row(std::clamp(y, 0, src.rows - 1)); }

// ---- 2:1 ----

// 1 2 1 around pixel 2x, which has both neighbours.
SEBU_INLINE uint16_t ThreeTapsAtEven(const uint8_t* row, ptrdiff_t x) {
  // The pair's first pixel is in the low byte. Two overlapping loads supply all three pixels: 10,
  // 20, 30 give 10 + 2 * 20 + 30 = 80.
  const uint16_t left_and_middle = LoadPixelPair(row + 2 * x - 1);
  const uint16_t middle_and_right = LoadPixelPair(row + 2 * x);
  return static_cast<uint16_t>((left_and_middle & 0xFF) + 2 * (middle_and_right & 0xFF) + (middle_and_right >> 8));
}

// A whole output pixel, wherever it lies.
SEBU_INLINE uint8_t HalvedPixel(Source src, int y, int x) {
  // Neighbours outside the source add nothing while the divisor stays 16. In a corner the weights
  // left are 4 + 2 + 2 + 1 = 9, so an even 160 becomes 90. The masks in Halve treat missing rows
  // alike.
  int sum = 0;
  for (int dy = -1; dy <= 1; ++dy) {
    for (int dx = -1; dx <= 1; ++dx) {
      if (src.Contains(2 * y + dy, 2 * x + dx)) sum += kBinomial3x3[3 * dy + dx + 4] * src.At(2 * y + dy, 2 * x + dx);
    }
  }
  return static_cast<uint8_t>(sum / 16);
}

// Weights 1 3 3 1, rounded: 10, 20, 30, 40 give (10 + 150 + 40 + 4) / 8 = 25. The largest sum,
// 2044, fits 16 bits.
SEBU_INLINE uint8_t FourTaps(uint8_t a, uint8_t b, uint8_t c, uint8_t d) {
  return static_cast<uint8_t>(static_cast<uint16_t>(a + 3 * (b + c) + d + 4) / 8);
}

// ---- 4:1 ----

// Rows are reduced in segments, so that buffers on the stack serve any width.
constexpr int kSegment = 512;  // output columns
// Output column x takes source columns 4x - 3 to 4x + 6, which lie evenly around the middle of its
// four pixels.
constexpr int kTapsBefore = 3;
constexpr int kSegmentGroups = kSegment + 2;  // ten taps reach into the third group of four samples

// The samples under `count` output columns from `first` on: index 0 is source column 4 * first - kTapsBefore.
struct Segment {
  int first;
  int count;
  // 16 bits wide, because Quarter stores unrounded column sums here rather than pixels.
  uint16_t samples[4 * kSegmentGroups];
};

// Fills the segment with sample(x), and with the edge samples outside 0..width.
template <class Sample>
SEBU_INLINE void FillSegment(Segment& segment, int width, Sample sample) {
  const int origin = 4 * segment.first - kTapsBefore;
  const int length = 4 * (segment.count + 2);
  // Only the first segment starts left of the source: its origin is -3, so indices 0 to 2 repeat
  // column 0.
  const int begin = std::max(-origin, 0);
  // For a width of 16 and 4 output columns, `length` is 24 and `end` is 19. Index 18 holds column
  // 15, and indices 19 to 23 repeat it.
  const int end = std::min(width - origin, length);
  uint16_t* samples = segment.samples;
  ForEachColumn(begin, end, [=](ptrdiff_t i) SEBU_LAMBDA { samples[i] = sample(origin + i); });
  std::fill(samples, samples + begin, samples[begin]);
  std::fill(samples + end, samples + length, samples[end - 1]);
}

// Calls store(i, sum) with the ten-tap sum of each column of the segment; a Sum holds 64 samples.
template <class Sum, class Store>
SEBU_INLINE void ReduceSegment(const Segment& segment, Store store) {
  uint16_t phases[4][kSegmentGroups];  // every fourth sample, so that the taps below read neighbouring lanes
  ForEachColumn<32>(0, segment.count + 2, [&](ptrdiff_t group) SEBU_LAMBDA {
    for (int phase = 0; phase < 4; ++phase) phases[phase][group] = segment.samples[4 * group + phase];
  });
  ForEachColumn(0, segment.count, [&phases, store](ptrdiff_t i) SEBU_LAMBDA {
    Sum sum = 0;
#pragma GCC unroll 5
    for (int tap = 0; tap < 5; ++tap) {
      // Taps 0 and 9 share a weight, and so on inwards, so five multiplications do. Tap 9 lies in
      // phase 1 of group i + 2, which is why two groups more than `count` are filled.
      const int mirrored = 9 - tap;
      const uint16_t pair = phases[tap % 4][i + tap / 4] + phases[mirrored % 4][i + mirrored / 4];
      sum += static_cast<Sum>(pair * kTenTaps[tap]);
    }
    store(i, sum);
  });
}

SEBU_INLINE void FillSegmentFromRow(Segment& segment, const uint8_t* row, int width) {
  FillSegment(segment, width, [row](ptrdiff_t x) SEBU_LAMBDA { return row[x]; });
}

SEBU_INLINE void QuarterRowRounded(Segment& segment, const uint8_t* row, int width, uint8_t* out) {
  FillSegmentFromRow(segment, row, width);
  ReduceSegment<uint16_t>(segment, [out](ptrdiff_t i, uint16_t sum) SEBU_LAMBDA {
    out[i] = static_cast<uint8_t>(static_cast<uint16_t>(sum + (1 << (kTenTapBits - 1))) >> kTenTapBits);
  });
}

// ---- Low-pass ----

SEBU_INLINE uint16_t ThreeTaps(const uint8_t* middle) {
  return static_cast<uint16_t>(middle[-1] + 2 * middle[0] + middle[1]);
}

SEBU_INLINE void BinomialRow(const uint8_t* row, ptrdiff_t stride, uint8_t* out, int width) {
  // The first and last columns lack a neighbour and are left to LowPass.
  ForEachColumn(1, width - 1, [=](ptrdiff_t x) SEBU_LAMBDA {
    const uint16_t sum = ThreeTaps(row + x - stride) + 2 * ThreeTaps(row + x) + ThreeTaps(row + x + stride);
    out[x] = static_cast<uint8_t>(sum / 16);
  });
}

SEBU_INLINE void WeightedRow(const uint8_t* row, ptrdiff_t stride, const int8_t* coefficients, uint8_t* out,
                             int width) {
  ForEachColumn(1, width - 1, [=](ptrdiff_t x) SEBU_LAMBDA {
    int sum = 0;
#pragma GCC unroll 9
    // Taps run row by row through the 3x3 square: tap 5 is in the middle row, one pixel to the
    // right.
    for (int tap = 0; tap < 9; ++tap) sum += coefficients[tap] * row[(tap / 3 - 1) * stride + x + tap % 3 - 1];
    // Signed coefficients can take the sum out of range on either side: 5000 >> 4 is 312 and is
    // stored as 255.
    out[x] = static_cast<uint8_t>(std::clamp(sum >> 4, 0, 255));
  });
}

}  // namespace

SEBU_CLONES void Halve(Source src, Target dst, mc::RowRange rows) {
  // With 7 source and 4 output columns this is 3: output column 3 would need source column 7 and
  // is left to HalvedPixel. With 8 source columns it is 4, and no column is left over.
  const int inner_end = std::min(dst.cols, src.cols / 2);  // the columns before it have a right neighbour
  if (dst.cols <= 0) return;
  for (int y = rows.begin; y < rows.end; ++y) {
    const uint8_t* above = ClampedRow(src, 2 * y - 1);
    const uint8_t* middle = src.Row(2 * y);
    const uint8_t* below = ClampedRow(src, 2 * y + 1);
    // ClampedRow keeps the loads inside the plane, and the mask then removes the row that does not
    // exist.
    const uint16_t above_mask = y > 0 ? 0xFFFF : 0;
    const uint16_t below_mask = 2 * y + 1 < src.rows ? 0xFFFF : 0;
    uint8_t* out = dst.Row(y);
    ForEachColumn(1, inner_end, [=](ptrdiff_t x) SEBU_LAMBDA {
      const uint16_t sum = (ThreeTapsAtEven(above, x) & above_mask) + 2 * ThreeTapsAtEven(middle, x) +
                           (ThreeTapsAtEven(below, x) & below_mask);
      out[x] = static_cast<uint8_t>(sum / 16);
    });
    out[0] = HalvedPixel(src, y, 0);
    if (inner_end < dst.cols) out[inner_end] = HalvedPixel(src, y, inner_end);
  }
}

SEBU_CLONES void HalveHeight(Source src, Target dst, mc::RowRange rows) {
  const int width = dst.cols;
  for (int y = rows.begin; y < rows.end; ++y) {
    const uint8_t* a = ClampedRow(src, 2 * y - 1);
    const uint8_t* b = ClampedRow(src, 2 * y);
    const uint8_t* c = ClampedRow(src, 2 * y + 1);
    const uint8_t* d = ClampedRow(src, 2 * y + 2);
    uint8_t* out = dst.Row(y);
    for (int x = 0; x < width; ++x) out[x] = FourTaps(a[x], b[x], c[x], d[x]);
  }
}

SEBU_CLONES void QuarterWidthHalveHeight(Source src, Target dst) {
  if (dst.rows <= 0) return;
  Segment segment;
  // Four slots suffice, as each output row needs four consecutive source rows and the next one
  // reuses two of them.
  uint8_t reduced[4][kSegment];  // source row y lies in slot (y + 1) % 4
  for (segment.first = 0; segment.first < dst.cols; segment.first += kSegment) {
    segment.count = std::min(kSegment, dst.cols - segment.first);
    for (int row = -1; row <= 2 * dst.rows; ++row) {
      QuarterRowRounded(segment, ClampedRow(src, row), src.cols, reduced[(row + 1) % 4]);
      // An output row is complete at each even row from 2 on. At row 2, slots 0 to 3 hold rows -1
      // to 2, which make output row 0.
      if (row < 2 || row % 2 != 0) continue;
      const uint8_t* a = reduced[(row - 2) % 4];
      const uint8_t* b = reduced[(row - 1) % 4];
      const uint8_t* c = reduced[row % 4];
      const uint8_t* d = reduced[(row + 1) % 4];
      uint8_t* out = dst.Row(row / 2 - 1) + segment.first;
      ForEachColumn(0, segment.count, [=](ptrdiff_t x) SEBU_LAMBDA { out[x] = FourTaps(a[x], b[x], c[x], d[x]); });
    }
  }
}

// Down first: nothing is rounded between the passes, and only a quarter of the rows is then left to take apart.
SEBU_CLONES void Quarter(Source src, Target dst) {
  Segment segment;
  for (int y = 0; y < dst.rows; ++y) {
    const uint8_t* rows[10];
    for (int tap = 0; tap < 10; ++tap) rows[tap] = ClampedRow(src, 4 * y - kTapsBefore + tap);
    for (segment.first = 0; segment.first < dst.cols; segment.first += kSegment) {
      segment.count = std::min(kSegment, dst.cols - segment.first);
      FillSegment(segment, src.cols, [rows](ptrdiff_t x) SEBU_LAMBDA {
        uint16_t sum = 0;
#pragma GCC unroll 5
        for (int tap = 0; tap < 5; ++tap) sum += static_cast<uint16_t>(rows[tap][x] + rows[9 - tap][x]) * kTenTaps[tap];
        return sum;
      });
      uint8_t* out = dst.Row(y) + segment.first;
      ReduceSegment<uint32_t>(segment, [out](ptrdiff_t i, uint32_t sum) SEBU_LAMBDA {
        // Both passes have scaled the sum by kTenTapBits, so a single shift removes both and
        // rounds once.
        out[i] = static_cast<uint8_t>(RoundedShift(sum, 2 * kTenTapBits));
      });
    }
  }
}

// Writes width / 4 unrounded sums, `step` entries apart, so the caller can interleave rows. At a
// width of 18 there are 4 sums, and the last two pixels serve only as taps.
void QuarterRowSums(const uint8_t* row, int width, uint16_t* sums, int step) {
  Segment segment;
  for (segment.first = 0; segment.first < width / 4; segment.first += kSegment) {
    segment.count = std::min(kSegment, width / 4 - segment.first);
    FillSegmentFromRow(segment, row, width);
    uint16_t* out = sums + segment.first * step;
    ReduceSegment<uint16_t>(segment, [out, step](ptrdiff_t i, uint16_t sum) SEBU_LAMBDA { out[i * step] = sum; });
  }
}

SEBU_CLONES void LowPass(Source src, Target dst, const int8_t* coefficients, mc::RowRange rows) {
  const bool binomial = std::memcmp(coefficients, kBinomial3x3, sizeof(kBinomial3x3)) == 0;
  const int width = dst.cols;
  if (width <= 0) return;
  for (int y = rows.begin; y < rows.end; ++y) {
    const uint8_t* row = src.Row(y);
    uint8_t* out = dst.Row(y);
    // These rows lack a neighbour and are copied. The test is on the plane's rows, not on the
    // band's.
    if (y == 0 || y == src.rows - 1) {
      std::memcpy(out, row, width);
      continue;
    }
    if (binomial) {
      BinomialRow(row, src.stride, out, width);
    } else {
      WeightedRow(row, src.stride, coefficients, out, width);
    }
    out[0] = row[0];
    out[width - 1] = row[width - 1];
  }
}

SEBU_CLONES void LowPassHalveHeight(Source src, Target work, Target dst, mc::RowRange rows) {
  const int width = dst.cols;
  const auto filtered = [&](int y) { return work.Row((y + 1) % 4); };
  // Each band filters its first rows itself and so needs four rows of `work` that no other band
  // uses.
  int next_to_filter = 2 * rows.begin - 1;
  for (int y = rows.begin; y < rows.end; ++y) {
    // The first output row filters four rows, each later one two more.
    for (; next_to_filter <= 2 * y + 2; ++next_to_filter) {
      const int row = std::clamp(next_to_filter, 0, src.rows - 1);
      // With a stride of 0, whatever row LowPass writes lands in the chosen slot.
      LowPass(src, {filtered(next_to_filter), /*stride=*/0, src.rows, width}, kBinomial3x3, {row, row + 1});
    }
    const uint8_t* a = filtered(2 * y - 1);
    const uint8_t* b = filtered(2 * y);
    const uint8_t* c = filtered(2 * y + 1);
    const uint8_t* d = filtered(2 * y + 2);
    uint8_t* out = dst.Row(y);
    ForEachColumn(0, width, [=](ptrdiff_t x) SEBU_LAMBDA { out[x] = FourTaps(a[x], b[x], c[x], d[x]); });
  }
}

void RepeatLastRow(Target dst, int filled_rows) {
  // Without a filled row there is nothing to repeat. With 5 of 8 rows filled, rows 5 to 7 become
  // copies of row 4.
  if (filled_rows <= 0) return;
  for (int y = filled_rows; y < dst.rows; ++y) std::memcpy(dst.Row(y), dst.Row(filled_rows - 1), dst.cols);
}

}  // namespace zod::algo::scale
