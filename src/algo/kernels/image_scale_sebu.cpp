// The vector names of image_scale.h: bands of rows, and zeros behind each row.
#include <cstring>

#include "algo/core/views.h"
#include "algo/kernels/band.h"
#include "algo/kernels/image_scale.h"
#include "algo/kernels/scale_rows.h"
#include "algo/kernels/vector_memory.h"
#include "sebu.h"
#include "zox/memory/align.h"

namespace scale = zod::algo::scale;
using zod::algo::BandSize;
using zod::algo::LumaView;
using zod::algo::QuotaBand;

namespace {

// Stays within the given rows, so a worker does not write into another's band.
void ClearTails(scale::Target plane, mc::RowRange rows) {
  for (int y = rows.begin; y < rows.end; ++y) zod::algo::ClearVectorTail(plane.Row(y), plane.cols, plane.stride);
}

// The bytes of the vectors that hold a row's pixels.
int WholeVectors(scale::Target plane) {
  // The stride is the upper limit, so that clearing or copying this many bytes does not run into
  // the next row.
  return static_cast<int>(std::min<ptrdiff_t>(zox::AlignUp(plane.cols, sebu::kVectorBytes), plane.stride));
}

// Clears what lies right of the `reduced` part of `dst` and repeats its last row in what lies below.
void CompleteReducedPlane(scale::Target dst, scale::Target reduced) {
  // The wider column count makes RepeatLastRow copy the padding too. The tails must be cleared
  // first, or the repeated rows would carry stale bytes behind their pixels.
  dst.cols = WholeVectors(dst);
  for (int y = 0; y < reduced.rows; ++y) std::memset(dst.Row(y) + reduced.cols, 0, dst.cols - reduced.cols);
  scale::RepeatLastRow(dst, reduced.rows);
}

// The last row of a 2:1 destination does not look beyond its own two source rows.
scale::Source RowsUnder(scale::Source src, int dst_rows) {
  // With 5 destination rows a source of 12 rows is cut to 10, so the filter for row 4 repeats
  // source row 9 in place of reading row 10.
  src.rows = std::min(src.rows, 2 * dst_rows);
  return src;
}

void HalveHeightWithTails(scale::Source src, scale::Target dst, mc::RowRange rows) {
  scale::HalveHeight(RowsUnder(src, dst.rows), dst, rows);
  ClearTails(dst, rows);
}

scale::Target ViewOf(const mirtGenBuffer& buffer) {
  return {buffer.data, static_cast<ptrdiff_t>(buffer.stride), static_cast<int>(buffer.height),
          static_cast<int>(buffer.width)};
}

}  // namespace

void SEBU_downscale_x2(const FrameBuf* src, const FrameBufDim* src_dim, const FrameBuf* dst, const FrameBufDim* dst_dim,
                       int quota, int no_threads) {
  scale::Source source = LumaView(*src, *src_dim);
  // The band counts source rows and is made even so that no pair is split between workers.
  const auto band = QuotaBand(__func__, source.rows, quota, no_threads, BandSize::kEven);
  if (!band) return;
  // An odd last row is paired with the row behind it, where the buffer has one.
  if (source.rows % 2 != 0 && src_dim->scanlines > src_dim->height) ++source.rows;

  scale::Target target = LumaView(*dst, *dst_dim);
  target.cols = source.cols / 2;
  // Both ends round up alike, so neighbouring bands meet without gap or overlap. A source of 1081
  // rows and 4 threads gives source bands of 270 rows, the last 810..1081, and output rows 0..135,
  // 135..270, 270..405 and 405..541.
  const mc::RowRange rows = {(band->begin + 1) / 2, (band->end + 1) / 2};
  scale::Halve(source, target, rows);
  ClearTails(target, rows);
}

void SEBU_downscale_x2_vrt_1(const FrameBuf* src, const FrameBufDim* src_dim, const FrameBuf* dst,
                             const FrameBufDim* dst_dim, int quota, int no_threads) {
  const scale::Target target = LumaView(*dst, *dst_dim);
  // The band counts destination rows here, so it needs no even size. A rejected quota leaves the
  // destination untouched.
  if (const auto band = QuotaBand(__func__, target.rows, quota, no_threads)) {
    HalveHeightWithTails(LumaView(*src, *src_dim), target, *band);
  }
}

// Does the whole height in one call. With equal strides, a separate band starting at output row 10
// would overwrite source row 10, which output row 5 still needs.
void SEBU_downscale_x2_vrt_1_inplace(const FrameBuf* plane, const FrameBufDim* src_dim, const FrameBufDim* dst_dim) {
  const scale::Target target = LumaView(*plane, *dst_dim);
  HalveHeightWithTails(LumaView(*plane, *src_dim), target, {0, target.rows});
}

void SEBU_downscale_x4x2_1(const FrameBuf* src, const FrameBufDim* src_dim, const FrameBuf* dst,
                           const FrameBufDim* dst_dim) {
  const scale::Source source = LumaView(*src, *src_dim);
  const scale::Target reduced = scale::ReducedPart(source, LumaView(*dst, *dst_dim), 4, 2);
  // The filter works on the reduced part only; CompleteReducedPlane then gets the full destination
  // to fill what is left over.
  scale::QuarterWidthHalveHeight(RowsUnder(source, reduced.rows), reduced);
  CompleteReducedPlane(LumaView(*dst, *dst_dim), reduced);
}

void SEBU_downscale_x4_ver1(const FrameBuf* src, const FrameBufDim* src_dim, const FrameBuf* dst,
                            const FrameBufDim* dst_dim, const FrameBuf*, const FrameBufDim*) {
  const scale::Source source = LumaView(*src, *src_dim);
  const scale::Target reduced = scale::ReducedPart(source, LumaView(*dst, *dst_dim), 4, 4);
  scale::Quarter(source, reduced);
  CompleteReducedPlane(LumaView(*dst, *dst_dim), reduced);
}

// Does without the steps of CompleteReducedPlane and does not check the sizes, so the result is 0
// in every case.
int ScaleDownx4_smooth(const mirtGenBuffer* src, const mirtGenBuffer* dst, uint8_t*, uint32_t) {
  scale::Quarter(ViewOf(*src), scale::ReducedPart(ViewOf(*src), ViewOf(*dst), 4, 4));
  return 0;
}

void SEBU_lpf_half_3x3_quota(const FrameBuf* src, const FrameBuf* dst, const FrameBufDim* dim,
                             const int8_t* coefficients, int quota, int no_threads) {
  const scale::Source source = LumaView(*src, *dim);
  const scale::Target target = LumaView(*dst, *dim);
  // The last row is left out of the bands because it is copied, not filtered. With 1080 rows and 4
  // threads the bands split 1079 rows: the first filters 1..269, the last 807..1079.
  const int last_row = source.rows - 1;
  const auto band = QuotaBand(__func__, last_row, quota, no_threads);
  if (!band || source.rows == 0) return;

  const mc::RowRange rows = {std::max(band->begin, 1), band->end};
  scale::LowPass(source, target, coefficients, rows);
  ClearTails(target, rows);
  // Each rim row has one writer: the first band copies the top, the last band the bottom, and
  // quota 0 does both. The copy spans whole vectors, so the bytes behind these two rows come from
  // the source and are not zeros.
  if (quota <= 1) std::memcpy(target.Row(0), source.Row(0), WholeVectors(target));
  if (quota == 0 || quota == no_threads) std::memcpy(target.Row(last_row), source.Row(last_row), WholeVectors(target));
}

// A ten-tap sum is at most 64 * 255 = 16320 and fits a 16-bit element. The step of 2 interleaves
// the rows.
void downscale_x4_horiz_pair(const uint8_t* row_a, const uint8_t* row_b, int width, uint16_t* slot) {
  scale::QuarterRowSums(row_a, width, slot, 2);
  scale::QuarterRowSums(row_b, width, slot + 1, 2);
}

void SEBU_downscale_x4_horiz_pair_out_8bits(const uint8_t* row_a, const uint8_t* row_b, int width, uint16_t* slot) {
  downscale_x4_horiz_pair(row_a, row_b, width, slot);
  // The division comes first because a row yields width / 4 results: a width of 10 gives 2 per row
  // and 4 elements, where width / 2 would give 5.
  for (int i = 0; i < width / 4 * 2; ++i) {
    slot[i] = static_cast<uint16_t>(scale::RoundedShift(slot[i], scale::kTenTapBits));
  }
}

void downscale_x4_vertical_pass(const uint16_t* upper, const uint16_t* middle, const uint16_t* lower, int offset,
                                int count, uint8_t* out) {
  // Five slots of two rows each supply the ten taps, topmost first: tap 7 reads the second row of
  // slot 3.
  const uint16_t* const slots[5] = {upper, upper + offset, middle, middle + offset, lower};
  for (int x = 0; x < count; ++x) {
    uint32_t sum = 0;
    for (int tap = 0; tap < 10; ++tap) sum += scale::kTenTaps[tap] * slots[tap / 2][2 * x + tap % 2];
    // Both passes are scaled back here in one shift, so the slots must hold the unrounded sums.
    // Sums of 16320 throughout give exactly 255; the 8-bit slots would come out far too dark, with
    // 255 ending as 4.
    out[x] = static_cast<uint8_t>(std::min(scale::RoundedShift(sum, 2 * scale::kTenTapBits), 255u));
  }
}
