/*
 * Draws synthetic pictures and rescales them. DrawPicture paints shapes over one another on a
 * float canvas three times as wide as its result, averages that down, blurs it, adds noise and
 * only then rounds, so values may leave 0 to 255 on the way. Averaging, blurring and the cubic and
 * Lanczos scalers all go through Filtered, with different weights and reaches. Drawing takes its
 * numbers from one shared generator, so adding or reordering a draw changes everything drawn after
 * it.
 */
#include "train_networks/pictures.h"

#include <cmath>
#include <numeric>

namespace train {
namespace {

// ---- Filters ----

// Filters to `side` pixels in both directions. `weight` takes a distance of up to `reach` pixels of `in`.
template <class Weight>
Picture Filtered(const Picture& in, int side, double reach, const Weight& weight) {
  std::vector<int> first(side);
  std::vector<std::vector<double>> weights(side);
  for (int at = 0; at < side; ++at) {
    // From 600 to 300 pixels, output 0 is centred at 0.5, between inputs 0 and 1. Sample positions
    // may fall outside the input; they are moved inside when read.
    const double centre = (at + 0.5) * in.side / side - 0.5;
    first[at] = std::ceil(centre - reach);
    for (int from = first[at]; from <= centre + reach; ++from) weights[at].push_back(weight(std::abs(from - centre)));
    // With weights that sum to 1 a flat area keeps its grey, so `weight` needs no scale of its
    // own.
    const double total = std::accumulate(weights[at].begin(), weights[at].end(), 0.0);
    for (double& share : weights[at]) share /= total;
  }
  const auto mix = [&](int at, const auto& sample) {
    double sum = 0;
    for (size_t i = 0; i < weights[at].size(); ++i) sum += weights[at][i] * sample(first[at] + i);
    return sum;
  };

  Picture out(side);
  // One table of weights serves both directions because pictures are square. `row` holds the
  // input's columns mixed for this y, still at the input's width.
  std::vector<double> row(in.side);
  for (int y = 0; y < side; ++y) {
    for (int x = 0; x < in.side; ++x) row[x] = mix(y, [&](int from) { return in.Nearest(x, from); });
    for (int x = 0; x < side; ++x)
      out.At(x, y) = mix(x, [&](int from) { return row[std::clamp(from, 0, in.side - 1)]; });
  }
  return out;
}

// When shrinking, the weight is how much of an input pixel the output pixel covers. From 600 to
// 400, output 0 spans 1.5 pixels: inputs 0 and 1 weigh 1 and 0.5, or 2/3 and 1/3 once divided.
Picture Averaged(const Picture& in, int side) {
  const double reach = 0.5 * in.side / side + 0.5;
  return Filtered(in, side, reach, [&](double distance) { return std::min(reach - distance, 1.0); });
}

// `sigma` may be 0: only the centre pixel is then in reach, and the test for 0 avoids 0 / 0.
Picture Blurred(const Picture& in, double sigma) {
  return Filtered(in, in.side, 4 * sigma,
                  [&](double d) { return d == 0 ? 1 : std::exp(-d * d / (2 * sigma * sigma)); });
}

// Holds for distances up to 2 and does not fall to 0 beyond, so the caller's reach must end it
// there; likewise Lanczos at 3.
double Cubic(double d) { return d < 1 ? (1.5 * d - 2.5) * d * d + 1 : ((-0.5 * d + 2.5) * d - 4) * d + 2; }
double Sinc(double d) { return d == 0 ? 1 : std::sin(M_PI * d) / (M_PI * d); }
double Lanczos(double d) { return Sinc(d) * Sinc(d / 3); }

Picture Rounded(Picture picture) {
  for (float& pixel : picture.pixels) pixel = std::clamp(std::round(pixel), 0.0f, 255.0f);
  return picture;
}

// ---- Shapes ----

constexpr int kCanvasSide = 3 * kPictureSide;  // all lengths below are pixels of the canvas
constexpr int kShapes = 4000;
constexpr int kBackgroundShapes = 60;

struct Shape {
  double x, y, angle;
  bool round;
  double half_length, half_width;
  double edge = 1;  // the width over which it fades out
  double grey;
  double slope = 0;    // the change of grey from its centre to its end
  double stripes = 0;  // their amplitude
  double period = 1;
};

// The initialisers run in the order written, which keeps the sequence of draws fixed.
Shape RandomShape(Random& random, double size, double contrast) {
  enum { kDisc, kBox, kBar };
  const int kind = random.Below(3);
  Shape shape = {
      .x = random.Between(0, kCanvasSide),
      .y = random.Between(0, kCanvasSide),
      .angle = random.Between(0, 2 * M_PI),
      .round = kind == kDisc,
      .half_length = kind == kBar ? 3 * size : size,
      .half_width = kind == kDisc  ? size
                    : kind == kBox ? size * random.Between(0.3, 1)
                                   : random.Between(1, 6),
      .grey = 128 + contrast * random.Between(-112, 112),
  };
  if (random.OneIn(2)) shape.edge = random.Between(1, 12);
  if (random.OneIn(2)) shape.slope = contrast * random.Between(-40, 40);
  if (random.OneIn(5)) {
    shape.stripes = contrast * random.Between(0, 30);
    shape.period = random.Between(9, 60);
  }
  return shape;
}

void Draw(const Shape& shape, Picture& canvas) {
  const double cos = std::cos(shape.angle), sin = std::sin(shape.angle);
  const double length = shape.half_length + shape.edge, width = shape.half_width + shape.edge;
  const double reach_x = std::abs(cos) * length + std::abs(sin) * width;
  const double reach_y = std::abs(sin) * length + std::abs(cos) * width;
  const auto inside = [](double at) { return std::clamp<int>(at, 0, kCanvasSide); };
  for (int y = inside(shape.y - reach_y), bottom = inside(shape.y + reach_y + 1); y < bottom; ++y) {
    for (int x = inside(shape.x - reach_x), right = inside(shape.x + reach_x + 1); x < right; ++x) {
      const double along = (x - shape.x) * cos + (y - shape.y) * sin,
                   across = (y - shape.y) * cos - (x - shape.x) * sin;
      const double depth = shape.round
                               ? shape.half_length - std::sqrt(along * along + across * across)
                               : std::min(shape.half_length - std::abs(along), shape.half_width - std::abs(across));
      // Coverage is half on the outline, where `depth` is 0, and runs out half an edge outside it.
      // A bar of half width 1 with an edge of 12 peaks at 0.5 + 1/12, so it stays translucent.
      if (2 * depth <= -shape.edge) continue;
      double grey = shape.grey + shape.slope * along / shape.half_length;
      if (shape.stripes != 0) grey += shape.stripes * std::sin(2 * M_PI * along / shape.period);
      canvas.At(x, y) += std::min(0.5 + depth / shape.edge, 1.0) * (grey - canvas.At(x, y));
    }
  }
}

}  // namespace

Picture DrawPicture(Random& random) {
  Picture canvas(kCanvasSide, 128);
  const double contrast = random.Between(0.2, 1);
  // Sizes run from 12 to 600. Three quarters of the draws give 12 to 24 and 3/16 give 24 to 48: a
  // quarter as many, of four times the area.
  for (int i = 0; i < kShapes; ++i) {
    // Shapes of each octave of sizes cover the same area, so the picture looks alike at every scale.
    const double size =
        i < kBackgroundShapes ? random.Between(150, 450) : 12 / std::sqrt(random.Between(1.0 / 2500, 1));
    Draw(RandomShape(random, size, contrast), canvas);
  }
  Picture picture = Blurred(Averaged(canvas, kPictureSide), random.Between(0, 1.2));
  const double noise = random.Between(0, 1);
  // Added after the blur, which would otherwise smooth it away.
  for (float& pixel : picture.pixels) pixel += random.Normal(noise);
  return Rounded(std::move(picture));
}

Picture Resize(const Picture& picture, int side, Filter filter) {
  if (filter == Filter::kArea) return Rounded(Averaged(picture, side));
  const bool cubic = filter == Filter::kCubic;
  // Shrinking widens the filter with the ratio, so no input pixel is skipped: from 600 to 300 the
  // cubic reaches 4 pixels each way. Enlarging leaves it at its own width.
  const double stretch = std::max(1.0 * picture.side / side, 1.0);
  const auto weight = [&](double distance) { return (cubic ? Cubic : Lanczos)(distance / stretch); };
  return Rounded(Filtered(picture, side, (cubic ? 2 : 3) * stretch, weight));
}

}  // namespace train
