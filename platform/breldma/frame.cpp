// A compressed frame as a whole: its metadata and the filling of its last tiles.
#include <cstring>
#include <initializer_list>

#include "brel_layout.h"

namespace brel {
namespace {

struct CodingFacts {
  uint8_t meta_byte;
  uint32_t tile_row_bytes;
};

constexpr CodingFacts kCodings[] = {{0xB1, 32}, {0xB4, 64}, {0xB7, 64}};  // 8-bit, P010, TP10

constexpr const CodingFacts& FactsOf(Coding coding) { return kCodings[static_cast<int>(coding)]; }

constexpr uint32_t kWidestTile = TileOf(Coding::kTp10).width;
constexpr uint32_t kLumaStep = 1;  // samples from a pixel to the next
constexpr uint32_t kChromaStep = 2;

// Repeats the last pixel of every row to the end of its tile.
void FillLastTileColumn(const Plane& plane, uint32_t step) {
  const uint32_t tile_width = TileOf(plane.coding).width;
  const uint32_t used = plane.width % tile_width;
  if (used < step) return;
  Plane tile = plane;
  tile.data += size_t{plane.width / tile_width} * FactsOf(plane.coding).tile_row_bytes;
  tile.width = tile_width;
  for (uint32_t y = 0; y < tile.height; ++y) {
    uint16_t samples[kWidestTile];
    tile.ReadRow(y, samples);
    for (uint32_t x = used; x < tile_width; ++x) samples[x] = samples[x - step];
    tile.WriteRow(y, samples);
  }
}

void RepeatLastRow(const Plane& plane, uint32_t times) {
  if (plane.height == 0) return;
  for (uint32_t i = 0; i < times; ++i) {
    std::memcpy(plane.Row(plane.height + i), plane.Row(plane.height - 1), plane.stride);
  }
}

void FillLastTiles(const Plane& plane, uint32_t step) {
  FillLastTileColumn(plane, step);
  const uint32_t tile_height = TileOf(plane.coding).height;
  RepeatLastRow(plane, (tile_height - plane.height % tile_height) % tile_height);
}

}  // namespace

Frame::Frame(void* base, Format format, uint32_t width, uint32_t height)
    : base_(static_cast<uint8_t*>(base)),
      format_(format),
      width_(width),
      height_(height),
      layout_(LayoutOf(format, width, height)) {}

Plane Frame::luma() const { return {Start(kLuma), layout_.planes[kLuma].stride, width_, height_, format_.coding}; }

Plane Frame::chroma() const {
  const uint32_t rows = format_.has_chroma ? height_ / 2 : 0;
  return {Start(kChroma), layout_.planes[kChroma].stride, width_, rows, format_.coding};
}

bool Frame::IsWritten() const {
  const uint8_t expected = FactsOf(format_.coding).meta_byte;
  return layout_.size != 0 && *Start(kLumaMeta) == expected && (!format_.has_chroma || *Start(kChromaMeta) == expected);
}

void Frame::Finish() const {
  FillLastTiles(luma(), kLumaStep);
  FillLastTiles(chroma(), kChromaStep);
  // Whole planes, so that rows appended later are covered too.
  for (const PlaneIndex meta : {kLumaMeta, kChromaMeta}) {
    std::memset(Start(meta), FactsOf(format_.coding).meta_byte, layout_.planes[meta].size);
  }
}

bool Frame::AppendRows(uint32_t rows) const {
  // The chroma plane always has at least half the scanlines of the luma plane.
  if (rows > layout_.planes[kLuma].scanlines - height_) return false;
  RepeatLastRow(luma(), rows);
  RepeatLastRow(chroma(), rows / 2);
  return true;
}

}  // namespace brel
