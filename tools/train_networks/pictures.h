// What the networks learn from: drawn pictures of overlapping shapes, which have edges and sizes much as real ones do,
// and the scalers that make small pictures of them.
#pragma once

#include <algorithm>
#include <vector>

#include "train_networks/random.h"

namespace train {

// A square of luma, 0 to 255.
struct Picture {
  explicit Picture(int side, float value = 0) : side(side), pixels(side * side, value) {}

  float& At(int x, int y) { return pixels[y * side + x]; }
  // Places outside are moved to the nearest one inside.
  float Nearest(int x, int y) const { return pixels[std::clamp(y, 0, side - 1) * side + std::clamp(x, 0, side - 1)]; }

  int side;
  std::vector<float> pixels;
};

constexpr int kPictureSide = 600;

// Of whole numbers, with the softness and noise of a camera.
Picture DrawPicture(Random& random);

enum class Filter { kArea, kCubic, kLanczos };

// Shrinks or enlarges to whole numbers. Centred, as other scalers are: pixel x of the result lies at
// (x + 0.5) * picture.side / side - 0.5.
Picture Resize(const Picture& picture, int side, Filter filter);

}  // namespace train
