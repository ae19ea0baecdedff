/*
 * Gives the engine uniform access to pictures that may be linear or compressed, in eight or ten
 * bits. CallerFrame turns a parameter block into a luma and a chroma plane over the caller's
 * memory. HeldFrame copies such planes into its own memory, with margins, half-pixel values and
 * tone sums, and can tell whether a caller's frame matches what it holds. Work is split into bands
 * of luma rows, and the matching chroma rows go with them.
 */
#include "jorv/frames.h"

#include <algorithm>
#include <atomic>
#include <cstring>

#include "engine_pool/engine_pool.h"
#include "sebu.h"

namespace jorv {
namespace {

using mc::Component;

constexpr int kBandRows = 32;  // of the luma

// Chroma has half the rows: luma rows 32 to 64 go with chroma rows 16 to 32. Bands must begin at
// even rows, or neighbours would not divide the chroma exactly.
mc::RowRange ChromaRows(mc::RowRange luma_rows) { return {luma_rows.begin / 2, luma_rows.end / 2}; }

void ReadRow(brel::Plane plane, int y, uint8_t* samples) { plane.ReadRow(y, samples); }

// The low six bits are cleared, so 0x12FF becomes 0x12C0. Held rows and rows read for comparison
// both pass through here, so stray low bits cannot make equal pictures differ.
SEBU_CLONES void ReadRow(brel::Plane plane, int y, uint16_t* samples) {
  plane.ReadRow(y, samples);
  for (uint32_t x = 0; x < plane.width; ++x) samples[x] &= 0xFFC0;
}

void CopyRows(brel::Plane from, brel::Plane to, mc::RowRange rows) {
  uint16_t deep_row[mc::kMaxLineWidth];
  for (int y = rows.begin; y < rows.end; ++y) {
    // An eight-bit target can be read into directly. Other codings go through a row of 16-bit
    // samples, which WriteRow converts.
    if (to.coding == brel::Coding::k8Bit) {
      ReadRow(from, y, to.Row(y));
    } else {
      ReadRow(from, y, deep_row);
      to.WriteRow(y, deep_row);
    }
  }
}

}  // namespace

CallerFrame::CallerFrame(const JorvfrcParam& param, const void* address, const JorvFrame& frame, uint32_t format) {
  uint8_t* const base = static_cast<uint8_t*>(const_cast<void*>(address));
  // For a compressed format the layout follows from width and height alone; the stride and extra
  // rows of the block are not used.
  if (const auto brel_format = brel::FormatOf(static_cast<image_fmt_t>(format))) {
    compressed_.emplace(base, *brel_format, param.width, param.height);
    luma_ = compressed_->luma();
    chroma_ = compressed_->chroma();
    return;
  }
  const bool deep = param.pixel_width == JORVFRC_PIXEL_10BIT;
  // The block counts its stride in samples, the plane in bytes: 1920 becomes 3840 at ten bits.
  const uint32_t stride = frame.stride * (deep ? 2 : 1);
  luma_ = {base, stride, param.width, param.height, deep ? brel::Coding::kP010 : brel::Coding::k8Bit};
  // Chroma starts extra_rows below the last luma row, at row 1088 for a height of 1080 and 8 extra
  // rows. Its two channels are interleaved at half resolution, so a row is as wide as a luma row.
  chroma_ = {luma_.Row(param.height + frame.extra_rows), stride, param.width, param.height / 2u, luma_.coding};
}

CallerFrame CallerFrame::Previous(const JorvfrcParam& param) {
  return {param, param.tail.prev, param.prev, param.tail.prev_format};
}

CallerFrame CallerFrame::Next(const JorvfrcParam& param) {
  return {param, param.tail.next, param.next, param.tail.next_format};
}

CallerFrame CallerFrame::Output(const JorvfrcParam& param, int index) {
  return {param, param.tail.output[index], param.output[index], param.tail.output_format[index]};
}

void CallerFrame::Finish() const {
  if (compressed_) compressed_->Finish();
}

void CallerFrame::CopyFrom(const CallerFrame& source) const {
  engine_pool::RunBands(luma_.height, kBandRows, [&](mc::RowRange rows) {
    CopyRows(source.luma_, luma_, rows);
    CopyRows(source.chroma_, chroma_, ChromaRows(rows));
  });
}

template <class Sample>
bool HeldPlane<Sample>::Resize(int rows, int cols, int channels) {
  const bool changed = planes_.Resize(rows, cols, mc::kPixelMargin);
  channels_ = channels;
  view_ = {Planes(), channels};
  return changed;
}

template <class Sample>
bool HeldPlane<Sample>::Equals(brel::Plane source, mc::RowRange rows) const {
  Sample row[mc::kMaxLineWidth];
  for (int y = rows.begin; y < rows.end; ++y) {
    // Only eight-bit linear rows have the same layout as the held copy and can be compared in
    // place. Others are first converted just as Load does it.
    const bool as_held = sizeof(Sample) == 1 && source.coding == brel::Coding::k8Bit;
    if (!as_held) ReadRow(source, y, row);
    const void* samples = as_held ? static_cast<const void*>(source.Row(y)) : row;
    if (std::memcmp(samples, view_.whole().Row(y), source.width * sizeof(Sample)) != 0) return false;
  }
  return true;
}

template <class Sample>
void HeldPlane<Sample>::Load(brel::Plane source, mc::RowRange rows) {
  const mc::Plane<Sample> whole = planes_.view(mc::kWhole);
  for (int y = rows.begin; y < rows.end; ++y) ReadRow(source, y, whole.Row(y));
  // Interleaved chroma repeats its edge in pairs, so that the two channels do not mix in the
  // margin.
  if (channels_ == 2) {
    mc::RepeatEdges<2>(whole, rows, mc::kPixelMargin);
  } else {
    mc::RepeatEdges<1>(whole, rows, mc::kPixelMargin);
  }
}

template <class Sample>
void HeldPlane<Sample>::FillHalfPixels(mc::RowRange rows) {
  mc::FillHalfPixels(Planes(), channels_, rows);
}

template <class Sample>
mc::HalfPixelPlanes<Sample> HeldPlane<Sample>::Planes() const {
  return {planes_.view(mc::kWhole), planes_.view(mc::kHalfRight), planes_.view(mc::kHalfDown),
          planes_.view(mc::kHalfBoth)};
}

template <class Sample>
void HeldFrame<Sample>::Resize(int width, int height) {
  // After a change of size the old samples mean nothing, so Equals has to fail until the next
  // Load. Luma alone decides, as the other planes get their size from the same width and height.
  if (luma_.Resize(height, width, 1)) loaded_ = false;
  chroma_.Resize(height / 2, width, 2);
  if (kDeep) shallow_luma_.Resize(height, width, 1);
}

template <class Sample>
bool HeldFrame<Sample>::Equals(const CallerFrame& source) const {
  // A frame that was never loaded equals nothing. The flag only goes from true to false, so bands
  // may clear it in any order, and bands that start later skip their comparison.
  std::atomic<bool> equal = loaded_;
  engine_pool::RunBands(luma_.view().whole().rows, kBandRows, [&](mc::RowRange rows) {
    if (equal && !(luma_.Equals(source.plane(Component::kLuma), rows) &&
                   chroma_.Equals(source.plane(Component::kChroma), ChromaRows(rows)))) {
      equal = false;
    }
  });
  return equal;
}

template <class Sample>
void HeldFrame<Sample>::Load(const CallerFrame& source) {
  const mc::Plane<const uint8_t> search_plane = search_luma().whole();
  mc::ToneSums sums;
  engine_pool::RunBands(search_plane.rows, kBandRows, [&](mc::RowRange rows) {
    luma_.Load(source.plane(Component::kLuma), rows);
    chroma_.Load(source.plane(Component::kChroma), ChromaRows(rows));
    if (kDeep) shallow_luma_.Load(source.plane(Component::kLuma), rows);
    // This must follow the loads above, because search_plane looks at the memory they have just
    // filled: the shallow copy for deep samples, the luma itself otherwise.
    sums.Add(search_plane, rows);
  });
  // A second sweep is needed because values between pixels at the edge of a band can depend on
  // rows that another band loads.
  engine_pool::RunBands(search_plane.rows, kBandRows, [&](mc::RowRange rows) {
    luma_.FillHalfPixels(rows);
    chroma_.FillHalfPixels(ChromaRows(rows));
    if (kDeep) shallow_luma_.FillHalfPixels(rows);
  });
  tones_ = sums.tones();
  loaded_ = true;
}

template class HeldFrame<uint8_t>;
template class HeldFrame<uint16_t>;

}  // namespace jorv
