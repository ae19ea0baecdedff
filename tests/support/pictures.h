// The one maker of pictures with known motion, for tests, benchmarks and the sample clip.
// All have texture everywhere and no long slope in brightness, which frame analysis would take for a fade.
//
//   test::Picture frame = test::Draw(test::Pan(8, -4), /*time=*/1, 640, 480);
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <vector>

namespace test {

// An endless texture, 40 to 220, with features of 3, 7 and 24 pixels.
double Texture(double x, double y);

// The brightness at (x, y) at a time that counts in frames.
using Scene = std::function<double(double x, double y, double time)>;

Scene Pan(double dx, double dy);           // the texture moves by (dx, dy) each frame
Scene Disc(int width, int height);         // a disc moves by (7, 3) over a ground that moves by (-2, 0)
Scene ZoomAndTurn(int width, int height);  // 1 % and 0.01 rad each frame, about the centre
Scene Balls();                             // seven small, bright and fast ones over a slow pan
Scene Fade();                              // a slow pan that loses 2 % of its brightness each frame
Scene StillWithNoise();                    // nothing moves, but each frame has its own noise of 3 grey levels
Scene Overlay(int width, int height);      // a still checkerboard, like a subtitle, over a pan
Scene Cut(double time_of_cut);             // one pan, then another one that has nothing in common with it

// The scene with that share of its contrast, towards black.
Scene Dimmed(const Scene& scene, double contrast);

// An NV12 frame without padding.
struct Picture {
  int width = 0;
  int height = 0;
  std::vector<uint8_t> luma;
  std::vector<uint8_t> chroma;  // U and V interleaved: height / 2 rows of `width` bytes

  bool operator==(const Picture& other) const { return luma == other.luma && chroma == other.chroma; }
  void CopyTo(uint8_t* to_luma, uint8_t* to_chroma, size_t stride) const;
  static Picture Blank(int width, int height, uint8_t value = 0);
  static Picture From(const uint8_t* luma, const uint8_t* chroma, size_t stride, int width, int height);
};

// Width and height are even. The colours follow the brightness, so they move with it.
Picture Draw(const Scene& scene, double time, int width, int height);

double MeanSquaredError(const std::vector<uint8_t>& a, const std::vector<uint8_t>& b);
double Psnr(double mean_squared_error);  // dB; infinite for 0

// The mix of two pictures without any motion: what interpolation has to beat. `phase` is 0 (previous) to 256 (next).
Picture Blend(const Picture& previous, const Picture& next, int phase);

}  // namespace test
