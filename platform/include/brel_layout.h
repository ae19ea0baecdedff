// The inside of a BREL-compressed frame: where its planes lie, and how to read and write them in place.
//
// | Plane, in this order, each rounded up to 4096 bytes | Content                                          |
// |-----------------------------------------------------|--------------------------------------------------|
// | luma metadata                                       | a byte per tile, all equal, naming the coding    |
// | luma                                                | rows of samples, in order                        |
// | chroma metadata, chroma                             | the same for interleaved chroma, in linear order |
//
// A luma-only format is the first two planes, so it also serves as a view of a whole frame. Offsets and strides
// do not change when the width is rounded up to tiles or the height to 8 or 16: use the size you were given.
//
//   const brel::Frame in(address, *brel::FormatOf(fmt), width, height);
//   if (!in.IsWritten()) return error;   // nobody wrote it, or in another coding
//   in.luma().ReadRow(y, row);           // or, unless it is TP10, straight from Row(y)
//   out.luma().WriteRow(y, row);         // or, unless it is TP10, straight to Row(y)
//   out.Finish();                        // once, after the last row
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>

#include "zox/image_fmt.h"

namespace brel {

enum class Coding : uint8_t {
  k8Bit,  // bytes
  kP010,  // 16-bit samples
  kTp10,  // the top ten bits of three 16-bit samples in bits 0-9, 10-19 and 20-29 of a little-endian word
};

struct Format {
  Coding coding;
  bool has_chroma;
};

constexpr Format k8BitFrame = {Coding::k8Bit, true};
constexpr Format k8BitLuma = {Coding::k8Bit, false};

// Nothing for a format that is not compressed.
constexpr std::optional<Format> FormatOf(image_fmt_t fmt) {
  switch (fmt) {
    case IMAGE_FMT_NV12_BREL:
    case IMAGE_FMT_NV21_BREL:
      return k8BitFrame;
    case IMAGE_FMT_NV12_Y_BREL:
    case IMAGE_FMT_NV21_Y_BREL:
      return k8BitLuma;
    case IMAGE_FMT_P010_BREL:
      return Format{Coding::kP010, true};
    case IMAGE_FMT_P010_Y_BREL:
      return Format{Coding::kP010, false};
    case IMAGE_FMT_TP10_BREL:
      return Format{Coding::kTp10, true};
    case IMAGE_FMT_TP10_Y_BREL:
      return Format{Coding::kTp10, false};
    default:
      return std::nullopt;
  }
}

// Samples by rows; the same in the luma and the chroma plane.
struct Tile {
  uint32_t width;
  uint32_t height;
};

constexpr Tile TileOf(Coding coding) {
  return {coding == Coding::kTp10 ? 48u : 32u, coding == Coding::k8Bit ? 8u : 4u};
}

// Sizes and offsets

enum PlaneIndex { kLumaMeta, kLuma, kChromaMeta, kChroma, kNumPlanes };

inline constexpr uint32_t kPlaneAlign = 4096;
inline constexpr uint32_t kMaxExtent = 1u << 28;  // a wider or higher frame takes more than 4 GiB

struct PlaneLayout {
  uint64_t offset;  // from the start of the frame
  uint64_t size;    // stride x scanlines, rounded up to kPlaneAlign
  uint32_t stride;  // bytes
  uint32_t scanlines;
};

struct Layout {
  PlaneLayout planes[kNumPlanes];  // the chroma entries of a luma-only format are zero
  uint64_t size;
};

// `width` and `height` are pixels, at most kMaxExtent.
Layout LayoutOf(Format format, uint32_t width, uint32_t height);

// Reading and writing

// TP10 rows from and to `count` linear samples. A last word that is not full repeats the last sample.
// 8-bit samples stand for the top eight bits.
void PackTp10Row(const uint16_t* samples, uint8_t* packed, uint32_t count);
void PackTp10Row(const uint8_t* samples, uint8_t* packed, uint32_t count);
void UnpackTp10Row(const uint8_t* packed, uint16_t* samples, uint32_t count);
void UnpackTp10Row(const uint8_t* packed, uint8_t* samples, uint32_t count);

// The luma or the chroma samples of a frame; a view.
struct Plane {
  uint8_t* data;
  uint32_t stride;  // bytes
  uint32_t width;   // samples; a chroma pair is two, so both planes have the frame's width
  uint32_t height;  // rows
  Coding coding;

  uint8_t* Row(uint32_t y) const { return data + size_t{y} * stride; }

  // `width` linear samples from or to row y, whatever the coding. Between depths, 8 bits are the top of 16.
  void ReadRow(uint32_t y, uint8_t* samples) const;
  void ReadRow(uint32_t y, uint16_t* samples) const;
  void WriteRow(uint32_t y, const uint8_t* samples) const;
  void WriteRow(uint32_t y, const uint16_t* samples) const;
};

// A compressed frame in memory of at least LayoutOf(...).size bytes; a view.
// Different rows may be read and written from different threads.
class Frame {
 public:
  Frame(void* base, Format format, uint32_t width, uint32_t height);

  Format format() const { return format_; }
  Plane luma() const;
  Plane chroma() const;  // of a luma-only format: no rows

  // For readers: does the metadata of each plane name this coding?
  bool IsWritten() const;
  // For writers: fills the last tiles by repeating the last column and row, and sets the metadata.
  void Finish() const;
  // Repeats the last luma row `rows` times and the last chroma row half as often.
  // False, with nothing written, when the planes have no room for that.
  bool AppendRows(uint32_t rows) const;

 private:
  uint8_t* Start(PlaneIndex index) const { return base_ + layout_.planes[index].offset; }

  uint8_t* base_;
  Format format_;
  uint32_t width_;
  uint32_t height_;
  Layout layout_;
};

}  // namespace brel
