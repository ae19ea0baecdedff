/*
 * Shrinks the luma of one image into another in parallel bands of rows. LumaOf gives linear and
 * compressed images the same plane form, so only the ends differ: a linear destination has its
 * padding filled band by band, a compressed one is finished once after the last band.
 */
#include "kova/scaledown.h"

#include <algorithm>
#include <optional>

#include "brel_layout.h"
#include "engine_pool/engine_pool.h"
#include "mc/shrink.h"

namespace kova {
namespace {

// Any factor that is allowed for an image must be one that the shrinking code can handle.
static_assert(kKovaMaxScaleFactor <= mc::kMaxShrinkFactor);

// The luma of a compressed image; nothing for a linear one.
std::optional<brel::Frame> CompressedLuma(const _kovaImage& image) {
  const _kovaImageInfo& info = image.info;
  if (info.format != KOVA_COLOR_BREL_LUMA && info.format != KOVA_COLOR_BREL_NV12) return std::nullopt;
  return brel::Frame(image.buffer->address, brel::k8BitLuma, info.width, info.height);
}

mc::Plane<uint8_t> LumaOf(const _kovaImage& image) {
  const int rows = image.info.height, cols = image.info.width;
  if (const auto frame = CompressedLuma(image)) return {frame->luma().data, frame->luma().stride, rows, cols};
  return {static_cast<uint8_t*>(image.buffer->address), image.info.stride[0], rows, cols};
}

// Row(y + 1) is where the stride of row y ends, so the last pixel is repeated up to there.
void FillPadding(mc::Plane<uint8_t> plane, mc::RowRange rows, int scanlines) {
  for (int y = rows.begin; y < rows.end; ++y) {
    std::fill(plane.Row(y) + plane.cols, plane.Row(y + 1), plane.At(y, plane.cols - 1));
  }
  if (rows.end != plane.rows) return;
  for (int y = plane.rows; y < scanlines; ++y) std::copy_n(plane.Row(plane.rows - 1), plane.stride, plane.Row(y));
}

}  // namespace

int32_t Scaledown(const _kovaImage& src, const _kovaImage& dst, bool bilinear) {
  if (const auto frame = CompressedLuma(src); frame && !frame->IsWritten()) return KOVA_BAD_FRAME;

  const mc::Plane<uint8_t> from = LumaOf(src), to = LumaOf(dst);
  const std::optional<brel::Frame> compressed = CompressedLuma(dst);
  engine_pool::RunBands(to.rows, 32, [&](mc::RowRange rows) {
    mc::Shrink(from, to, bilinear ? mc::ShrinkFilter::kBilinear : mc::ShrinkFilter::kArea, rows);
    // The scanlines follow from the plane: 2088960 bytes at a stride of 1920 are 1088 lines.
    if (!compressed) FillPadding(to, rows, dst.info.plane_size[0] / dst.info.stride[0]);
  });
  if (compressed) compressed->Finish();
  return KOVA_OK;
}

}  // namespace kova
