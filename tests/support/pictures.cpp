#include "support/pictures.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace test {
namespace {

// 0 to 1, unrelated from one point of the lattice to the next.
double LatticeNoise(int i, int j) {
  uint32_t hash = 374761393u * i + 668265263u * j;
  hash = (hash ^ hash >> 13) * 1274126177u;
  hash ^= hash >> 16;
  return (hash & 65535) / 65535.0;
}

double SmoothNoise(double x, double y) {
  const auto ease = [](double f) { return f * f * (3 - 2 * f); };
  const int i = static_cast<int>(x) - (x < static_cast<int>(x)), j = static_cast<int>(y) - (y < static_cast<int>(y));
  const double right = ease(x - i), down = ease(y - j);
  const auto along_row = [&](int row) { return LatticeNoise(i, row) * (1 - right) + LatticeNoise(i + 1, row) * right; };
  return along_row(j) * (1 - down) + along_row(j + 1) * down;
}

uint8_t ToPixel(double value) { return static_cast<uint8_t>(std::clamp(value + 0.5, 0.0, 255.0)); }

void CopyRows(const uint8_t* from, size_t from_stride, uint8_t* to, size_t to_stride, int bytes, int rows) {
  for (int y = 0; y < rows; ++y) std::memcpy(to + y * to_stride, from + y * from_stride, bytes);
}

}  // namespace

double Texture(double x, double y) {
  return 40 + 80 * SmoothNoise(x / 24, y / 24) + 60 * SmoothNoise(x / 7 + 50, y / 7) +
         40 * SmoothNoise(x / 3, y / 3 + 90);
}

Scene Pan(double dx, double dy) {
  return [=](double x, double y, double time) { return Texture(x - dx * time, y - dy * time); };
}

Scene Disc(int width, int height) {
  return [=](double x, double y, double time) {
    const double dx = x - (0.2 * width + 7 * time), dy = y - (0.4 * height + 3 * time), radius = height / 8.0;
    return dx * dx + dy * dy < radius * radius ? 255 - Texture(dx + 900, dy + 300) : Texture(x + 2 * time, y);
  };
}

Scene ZoomAndTurn(int width, int height) {
  return [=](double x, double y, double time) {
    const double angle = 0.01 * time, zoom = 1 + 0.01 * time;
    const double dx = (x - width / 2.0) / zoom, dy = (y - height / 2.0) / zoom;
    const double cos = std::cos(angle), sin = std::sin(angle);
    return Texture(dx * cos - dy * sin + 2000, dx * sin + dy * cos + 2000);
  };
}

Scene Balls() {
  return [](double x, double y, double time) {
    for (int ball = 0; ball < 7; ++ball) {
      const double dx = x - (40 + (21 - ball) * time), dy = y - (50 + 62 * ball), radius = 6 + 2 * ball;
      if (dx * dx + dy * dy < radius * radius) return 250 - 60 * std::hypot(dx, dy) / radius;
    }
    return 0.7 * Texture(x / 2 + 1.5 * time, y / 2);
  };
}

Scene Fade() {
  return [](double x, double y, double time) { return Texture(x + 2 * time, y) * (1 - 0.02 * time); };
}

Scene StillWithNoise() {
  return [](double x, double y, double time) {
    return Texture(x, y) + 6 * LatticeNoise(static_cast<int>(x + 7919 * time), static_cast<int>(y)) - 3;
  };
}

Scene Overlay(int width, int height) {
  return [=](double x, double y, double time) {
    const bool covered = y >= height - 80 && y < height - 40 && x >= width / 4 && x < width * 3 / 4;
    if (!covered) return Texture(x + 5 * time, y + 1.5 * time);
    return (static_cast<int>(x) / 8 + static_cast<int>(y) / 8) % 2 != 0 ? 235.0 : 16.0;
  };
}

Scene Cut(double time_of_cut) {
  return [=](double x, double y, double time) {
    return time < time_of_cut ? Texture(x + 3 * time, y) : 255 - Texture(1.3 * x + 5000, 1.1 * y + 700 + 2 * time);
  };
}

Scene Dimmed(const Scene& scene, double contrast) {
  return [=](double x, double y, double time) { return 16 + (scene(x, y, time) - 16) * contrast; };
}

void Picture::CopyTo(uint8_t* to_luma, uint8_t* to_chroma, size_t stride) const {
  CopyRows(luma.data(), width, to_luma, stride, width, height);
  CopyRows(chroma.data(), width, to_chroma, stride, width, height / 2);
}

Picture Picture::Blank(int width, int height, uint8_t value) {
  const size_t area = size_t{1} * width * height;
  return {width, height, std::vector<uint8_t>(area, value), std::vector<uint8_t>(area / 2, value)};
}

Picture Picture::From(const uint8_t* luma, const uint8_t* chroma, size_t stride, int width, int height) {
  Picture picture = Blank(width, height);
  CopyRows(luma, stride, picture.luma.data(), width, width, height);
  CopyRows(chroma, stride, picture.chroma.data(), width, width, height / 2);
  return picture;
}

Picture Draw(const Scene& scene, double time, int width, int height) {
  Picture picture = Picture::Blank(width, height);
  for (int y = 0; y < height; ++y) {
    for (int x = 0; x < width; ++x) picture.luma[y * width + x] = ToPixel(scene(x, y, time));
  }
  for (int y = 0; y < height / 2; ++y) {
    for (int x = 0; x < width; x += 2) {
      const uint8_t* above = &picture.luma[2 * y * width + x];
      const double tint = (above[0] + above[1] + above[width] + above[width + 1]) / 4.0 - 128;
      picture.chroma[y * width + x] = ToPixel(128 - tint / 2);
      picture.chroma[y * width + x + 1] = ToPixel(128 + tint / 3);
    }
  }
  return picture;
}

double MeanSquaredError(const std::vector<uint8_t>& a, const std::vector<uint8_t>& b) {
  int64_t sum = 0;
  for (size_t i = 0; i < a.size(); ++i) sum += (a[i] - b[i]) * (a[i] - b[i]);
  return static_cast<double>(sum) / a.size();
}

double Psnr(double mean_squared_error) { return 10 * std::log10(255 * 255 / mean_squared_error); }

Picture Blend(const Picture& previous, const Picture& next, int phase) {
  const auto mix = [=](uint8_t a, uint8_t b) {
    return static_cast<uint8_t>((a * (256 - phase) + b * phase + 128) >> 8);
  };
  Picture blend = previous;
  std::transform(previous.luma.begin(), previous.luma.end(), next.luma.begin(), blend.luma.begin(), mix);
  std::transform(previous.chroma.begin(), previous.chroma.end(), next.chroma.begin(), blend.chroma.begin(), mix);
  return blend;
}

}  // namespace test
