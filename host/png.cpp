/*
 * Turns a 4:2:0 frame into packed RGB and encodes that as PNG in memory with libpng's simplified
 * interface. The file is opened after the encoding has succeeded, so a picture that cannot be made
 * never touches the disk. If a later write fails, the OutputFile goes out of scope unfinished and
 * removes its part.
 */
#include "host/png.h"

#include <png.h>

#include <algorithm>
#include <cstdint>
#include <vector>

#include "host/output_file.h"

namespace host {
namespace {

using Bytes = std::vector<uint8_t>;

// The shares of red and blue in luma.
struct ColorMatrix {
  float red;
  float blue;
};

constexpr ColorMatrix kBt601 = {0.299f, 0.114f};
constexpr ColorMatrix kBt709 = {0.2126f, 0.0722f};
constexpr uint32_t kMaxBt601Width = 1024;
constexpr uint32_t kMaxBt601Height = 576;

// From 8-bit samples to a luma of 0 to 255 and a chroma of -127.5 to 127.5.
struct Range {
  float black;
  float luma_gain;
  float chroma_gain;
};

constexpr Range kFullRange = {0.0f, 1.0f, 1.0f};
// Luma 16 becomes 0 and 235 becomes 219 * 255 / 219 = 255; chroma 240 becomes 112 * 255 / 224 =
// 127.5.
constexpr Range kLimitedRange = {16.0f, 255.0f / 219, 255.0f / 224};
constexpr float kNeutralChroma = 128.0f;

// Adding 0.5 makes the cast round to nearest, and the clamp keeps it in range: 99.6 gives 100, -3
// gives 0, 300 gives 255.
uint8_t ToByte(float value) { return static_cast<uint8_t>(std::clamp(value + 0.5f, 0.0f, 255.0f)); }

Bytes ToRgb(const PlanarFrame& frame, ColorMatrix matrix, Range range) {
  const auto sample = [&](const uint8_t* row, uint32_t x) -> float {
    // Dividing by 4 brings 10 bits to the 8-bit scale that Range expects, without losing the
    // fraction: 65 becomes 16.25.
    return frame.bits() == 8 ? row[x] : reinterpret_cast<const uint16_t*>(row)[x] / 4.0f;
  };
  Bytes rgb;
  rgb.reserve(size_t{3} * frame.width() * frame.height());
  for (uint32_t y = 0; y < frame.height(); ++y) {
    for (uint32_t x = 0; x < frame.width(); ++x) {
      const float luma = (sample(frame.y_row(y), x) - range.black) * range.luma_gain;
      // One chroma sample serves a block of 2x2 pixels. At an odd width of 5, x = 4 reads sample
      // 2, the last of three.
      const float u = (sample(frame.u_row(y / 2), x / 2) - kNeutralChroma) * range.chroma_gain;
      const float v = (sample(frame.v_row(y / 2), x / 2) - kNeutralChroma) * range.chroma_gain;
      const float red = luma + 2 * (1 - matrix.red) * v;
      const float blue = luma + 2 * (1 - matrix.blue) * u;
      // Luma is the weighted sum of the three colours, so green is what red and blue leave of it.
      // With neutral chroma all three equal luma.
      const float green = (luma - matrix.red * red - matrix.blue * blue) / (1 - matrix.red - matrix.blue);
      rgb.insert(rgb.end(), {ToByte(red), ToByte(green), ToByte(blue)});
    }
  }
  return rgb;
}

}  // namespace

Status WritePng(const std::string& path, const PlanarFrame& frame, uint32_t clip_width, uint32_t clip_height,
                bool full_range) {
  const ColorMatrix matrix = clip_width <= kMaxBt601Width && clip_height <= kMaxBt601Height ? kBt601 : kBt709;
  const Bytes rgb = ToRgb(frame, matrix, full_range ? kFullRange : kLimitedRange);

  png_image image = {.version = PNG_IMAGE_VERSION,
                     .width = frame.width(),
                     .height = frame.height(),
                     .format = PNG_FORMAT_RGB,
                     .flags = PNG_IMAGE_FLAG_FAST};
  // An upper bound for the buffer; the call below lowers `size` to the bytes really used.
  png_alloc_size_t size = PNG_IMAGE_PNG_SIZE_MAX(image);
  Bytes png(size);
  if (!png_image_write_to_memory(&image, png.data(), &size, /*convert_to_8_bit=*/0, rgb.data(), /*row_stride=*/0,
                                 /*colormap=*/nullptr)) {
    return Failure("cannot make the picture ", path, ": ", image.message);
  }

  OutputFile file;
  if (Status status = file.Open(path); !status.ok()) return status;
  if (Status status = file.Write(png.data(), size); !status.ok()) return status;
  return file.Finish();
}

}  // namespace host
