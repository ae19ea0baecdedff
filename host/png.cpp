#include "host/png.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <string_view>
#include <vector>

#include "host/file.h"

namespace host {
namespace {

using Bytes = std::vector<uint8_t>;

// ---- Colours ----

// The shares of red and blue in luma.
struct ColorMatrix {
  float red;
  float blue;
};

constexpr ColorMatrix kBt601 = {0.299f, 0.114f};
constexpr ColorMatrix kBt709 = {0.2126f, 0.0722f};
constexpr uint32_t kMaxBt601Height = 576;

// From samples to a luma of 0 to 255 and a chroma of -127.5 to 127.5.
struct Range {
  float black;
  float luma_gain;
  float chroma_gain;
};

constexpr Range kFullRange = {0.0f, 1.0f, 1.0f};
constexpr Range kLimitedRange = {16.0f, 255.0f / 219, 255.0f / 224};
constexpr float kNeutralChroma = 128.0f;

uint8_t ToByte(float value) { return static_cast<uint8_t>(std::clamp(value + 0.5f, 0.0f, 255.0f)); }

// Rows of red, green and blue, each behind the byte that names its filter.
Bytes RgbRows(const PlanarFrame& frame, ColorMatrix matrix, Range range) {
  constexpr uint8_t kNoFilter = 0;
  Bytes rows;
  rows.reserve((size_t{3} * frame.width() + 1) * frame.height());
  for (uint32_t y = 0; y < frame.height(); ++y) {
    rows.push_back(kNoFilter);
    for (uint32_t x = 0; x < frame.width(); ++x) {
      const float luma = (frame.y_row(y)[x] - range.black) * range.luma_gain;
      const float u = (frame.u_row(y / 2)[x / 2] - kNeutralChroma) * range.chroma_gain;
      const float v = (frame.v_row(y / 2)[x / 2] - kNeutralChroma) * range.chroma_gain;
      const float red = luma + 2 * (1 - matrix.red) * v;
      const float blue = luma + 2 * (1 - matrix.blue) * u;
      const float green = (luma - matrix.red * red - matrix.blue * blue) / (1 - matrix.red - matrix.blue);
      rows.insert(rows.end(), {ToByte(red), ToByte(green), ToByte(blue)});
    }
  }
  return rows;
}

// ---- The file ----

void AppendBigEndian32(Bytes& bytes, uint32_t value) {
  for (int shift = 24; shift >= 0; shift -= 8) bytes.push_back(static_cast<uint8_t>(value >> shift));
}

void AppendLittleEndian16(Bytes& bytes, size_t value) {
  bytes.insert(bytes.end(), {static_cast<uint8_t>(value), static_cast<uint8_t>(value >> 8)});
}

constexpr std::array<uint32_t, 256> MakeCrcTable() {
  constexpr uint32_t kPolynomial = 0xEDB88320;
  std::array<uint32_t, 256> table{};
  for (uint32_t byte = 0; byte < table.size(); ++byte) {
    table[byte] = byte;
    for (int bit = 0; bit < 8; ++bit) table[byte] = (table[byte] >> 1) ^ (table[byte] & 1 ? kPolynomial : 0);
  }
  return table;
}

uint32_t Crc32(const uint8_t* bytes, size_t size) {
  static constexpr std::array<uint32_t, 256> kTable = MakeCrcTable();
  uint32_t crc = ~0u;
  for (size_t i = 0; i < size; ++i) crc = kTable[(crc ^ bytes[i]) & 0xFF] ^ (crc >> 8);
  return ~crc;
}

uint32_t Adler32(const Bytes& bytes) {
  constexpr uint32_t kModulus = 65521;
  uint32_t sum = 1;
  uint32_t sum_of_sums = 0;
  for (const uint8_t byte : bytes) {
    sum = (sum + byte) % kModulus;
    sum_of_sums = (sum_of_sums + sum) % kModulus;
  }
  return sum_of_sums << 16 | sum;
}

// A zlib stream of "stored" blocks.
Bytes StoreInZlibStream(const Bytes& data) {
  constexpr size_t kMaxBlockSize = 0xFFFF;
  Bytes stream = {0x78, 0x01};  // deflate, 32 KiB window, no dictionary
  for (size_t start = 0; start < data.size(); start += kMaxBlockSize) {
    const size_t size = std::min(kMaxBlockSize, data.size() - start);
    const bool is_last = start + size == data.size();
    stream.push_back(is_last);
    AppendLittleEndian16(stream, size);
    AppendLittleEndian16(stream, ~size);
    stream.insert(stream.end(), data.begin() + start, data.begin() + start + size);
  }
  AppendBigEndian32(stream, Adler32(data));
  return stream;
}

void AppendChunk(Bytes& png, std::string_view type, const Bytes& data) {
  AppendBigEndian32(png, static_cast<uint32_t>(data.size()));
  const size_t start = png.size();
  png.insert(png.end(), type.begin(), type.end());
  png.insert(png.end(), data.begin(), data.end());
  AppendBigEndian32(png, Crc32(&png[start], png.size() - start));
}

Bytes ImageHeader(const PlanarFrame& frame) {
  constexpr uint8_t kBitDepth = 8;
  constexpr uint8_t kRgb = 2;
  Bytes header;
  AppendBigEndian32(header, frame.width());
  AppendBigEndian32(header, frame.height());
  header.insert(header.end(), {kBitDepth, kRgb, /*compression=*/0, /*filtering=*/0, /*interlace=*/0});
  return header;
}

}  // namespace

Status WritePng(const std::string& path, const PlanarFrame& frame, bool full_range) {
  const ColorMatrix matrix = frame.height() <= kMaxBt601Height ? kBt601 : kBt709;
  Bytes png = {0x89, 'P', 'N', 'G', '\r', '\n', 0x1A, '\n'};
  AppendChunk(png, "IHDR", ImageHeader(frame));
  AppendChunk(png, "IDAT", StoreInZlibStream(RgbRows(frame, matrix, full_range ? kFullRange : kLimitedRange)));
  AppendChunk(png, "IEND", {});

  File file;
  if (Status status = file.OpenToWrite(path); !status.ok()) return status;
  if (Status status = file.Write(png.data(), png.size()); !status.ok()) return status;
  return file.Close();
}

}  // namespace host
