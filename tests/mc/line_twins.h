// The functions of mc/lines.h beside their obvious forms, for the tests and the benchmark.
#pragma once

#include <algorithm>
#include <vector>

#include "mc/lines.h"
#include "support/kernel_twin.h"

namespace test::line_twins {

// One row of a call: three inputs of samples, weights, and the output.
template <class Sample>
struct Row {
  static constexpr int kShift = sizeof(Sample) == 1 ? 0 : 6;

  const Sample *a, *b;
  const uint8_t* weights;
  Sample* out;
  int width, phase;

  int Blend(int x) const { return ((a[x] >> kShift) * (256 - phase) + (b[x] >> kShift) * phase) / 256; }
  void StoreMix(int x, int from, int to) const { Store(x, (from * (64 - weights[x]) + to * weights[x] + 32) / 64); }
  void Store(int x, int value) const { out[x] = static_cast<Sample>(value << kShift); }
};

template <class Sample, class Work>
auto OnRows(Work work) {
  return [=](const TwinCall& call) {
    uint8_t weights[mc::kMaxLineWidth];
    for (int x = 0; x < call.width; ++x) weights[x] = call.in[2][x] % 65;
    for (ptrdiff_t at = 0; at < call.height * call.stride; at += call.stride) {
      work(Row<Sample>{reinterpret_cast<const Sample*>(call.in[0] + at),
                       reinterpret_cast<const Sample*>(call.in[1] + at), weights,
                       reinterpret_cast<Sample*>(call.out + at), call.width, static_cast<int>(call.random % 257)});
    }
  };
}

template <class Sample, class Work>
auto OnSamples(Work work) {
  return OnRows<Sample>([=](Row<Sample> row) {
    for (int x = 0; x < row.width; ++x) work(row, x);
  });
}

template <class Sample>
KernelTwin Mix(const char* name) {
  using R = Row<Sample>;
  return {name,
          OnSamples<Sample>([](R r, int x) { r.StoreMix(x, r.a[x] >> R::kShift, r.b[x] >> R::kShift); }),
          OnRows<Sample>([](R r) { mc::MixLine(r.a, r.b, r.weights, r.out, r.width); }),
          {.bytes_per_sample = sizeof(Sample)}};
}

template <class Sample>
KernelTwin Blend(const char* name) {
  using R = Row<Sample>;
  return {name,
          OnSamples<Sample>([](R r, int x) { r.Store(x, r.Blend(x)); }),
          OnRows<Sample>([](R r) { mc::BlendLine(r.a, r.b, r.phase, r.out, r.width); }),
          {.bytes_per_sample = sizeof(Sample)}};
}

template <class Sample>
KernelTwin MixWithBlend(const char* name) {
  using R = Row<Sample>;
  return {name,
          OnSamples<Sample>([](R r, int x) { r.StoreMix(x, r.out[x] >> R::kShift, r.Blend(x)); }),
          OnRows<Sample>([](R r) { mc::MixWithBlendLine(r.a, r.b, r.phase, r.weights, r.out, r.width); }),
          {.bytes_per_sample = sizeof(Sample)}};
}

inline int BytesPerBlock(const TwinCall& call) { return 1 + call.random % 2; }

inline void PlainSpread(const TwinCall& call) {
  const auto map = [&](int r, int c) {
    return std::min<int>(call.in[0][r * call.stride + c * BytesPerBlock(call)], 64);
  };
  for (int y = 0; y < call.height; ++y) {
    for (int x = 0; x < call.width; ++x) {
      const int r = y / 8, c = x / 8, i = y % 8, j = x % 8;
      const int left =
          ((8 - i) * (r > 0 && c > 0 ? map(r - 1, c - 1) : map(r, c)) + i * map(r, std::max(c - 1, 0))) / 8;
      const int right = ((8 - i) * map(std::max(r - 1, 0), c) + i * map(r, c)) / 8;
      call.out[y * call.stride + x] = static_cast<uint8_t>(((8 - j) * left + j * right) / 8);
    }
  }
}

inline void Spread(const TwinCall& call) {
  mc::MapCorners corners;
  for (int y = 0; y < call.height; ++y) {
    if (y % 8 == 0)
      mc::LoadMapCorners({call.in[0], call.stride, call.height, call.width / 8}, BytesPerBlock(call), y / 8, &corners);
    mc::SpreadMapLine(corners, y % 8, call.out + y * call.stride);
  }
}

inline const std::vector<KernelTwin> kTwins = {
    Mix<uint8_t>("MixLine, 8 bits"),
    Mix<uint16_t>("MixLine, 10 bits"),
    Blend<uint8_t>("BlendLine, 8 bits"),
    Blend<uint16_t>("BlendLine, 10 bits"),
    MixWithBlend<uint8_t>("MixWithBlendLine, 8 bits"),
    MixWithBlend<uint16_t>("MixWithBlendLine, 10 bits"),
    {"SpreadMapLine", PlainSpread, Spread, {.min_width = 8, .max_width = mc::kMaxLineWidth, .width_step = 8}},
};

}  // namespace test::line_twins
