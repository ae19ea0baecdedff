// The residual post-processing beside its obvious form. The size of a call is the output's.
#pragma once

#include <algorithm>
#include <vector>

#include "image_plane/plane_twins.h"
#include "super_res/post_proc.h"

namespace plane_twins {

// Both forms of the kernel get the same mode. With `bytes` 1 the image has 8 bits a sample,
// otherwise 10 bits that lie in the upper part of a 16-bit word.
struct PostProcMode {
  // The side of the block of output pixels whose values lie next to each other in the tensor.
  int d2s;
  int bytes = 1;  // of a sample
  bool smooth = false;
  int value_bytes = 1;  // of a tensor value
};

// Anything within the limits; for half of the calls nothing is clipped.
inline super_res_post_proc_params_t RandomParams(const TwinCall& c, const PostProcMode& m) {
  // The seed comes from the call, so the plain and the fast form build equal parameters on their
  // own. The order of the draws is part of that.
  test::Random random(c.random);
  const auto up_to = [&](float most) { return most * (random.Between(0, 1000) / 1000.0f); };
  // For an odd `c.random` the clip range is the full -1 to 1. Otherwise `a` and `b` are its ends,
  // and min and max put them in order.
  const float reach = c.random % 2, a = up_to(2) - 1, b = up_to(2) - 1;
  return {up_to(0.04f),
          random.Between(-255, 255),
          {up_to(2), reach ? -1 : std::min(a, b), reach ? 1 : std::max(a, b)},
          m.smooth,
          m.bytes == 1 ? 8u : 10u};
}

inline void PlainPostProc(const TwinCall& c, const PostProcMode& m) {
  const super_res_post_proc_params_t p = RandomParams(c, m);
  // Fixed point: 16 fraction bits for the scale and 8 for the gain, so a product has 24. A scale
  // of 0.02 becomes 1311, a gain of 1 becomes 256.
  const int64_t scale = p.quant_scale * 65536 + 0.5, gain = p.ctrls.residual_gain * 256 + 0.5;
  const int64_t lowest = p.ctrls.residual_clip_lower * 16777216 + 0.5,
                highest = p.ctrls.residual_clip_upper * 16777216 + 0.5;
  // A residual of 1.0 is 1 << 24, and shifting by `fraction` turns it into 256 or 1024, the full
  // range of a sample.
  const int d = m.d2s, shift = m.bytes == 1 ? 0 : 6, fraction = 24 - p.bitwidth;
  std::vector<int> sums;
  for (int y = 0; y < c.height; ++y) {
    for (int x = 0; x < c.width; ++x) {
      // With d = 2, the pixel x = 5, y = 3 is value 8 + 2 + 1 = 11 of tensor row 1.
      const int64_t q = Get(c.in[0] + y / d * c.stride, x / d * d * d + y % d * d + x % d, m.value_bytes);
      // The residual alone is clipped, before the sample is added. With 10 for q plus offset,
      // scale 1311 and gain 256 it is 3356160, which is 51 in 8 bits.
      const int64_t sum = std::clamp((q + p.quant_offset) * scale * gain, lowest, highest) +
                          (Get(c.in[1] + y * c.stride, x, m.bytes) >> shift << fraction);
      sums.push_back(std::clamp<int64_t>(sum >> fraction, 0, (1 << p.bitwidth) - 1));
    }
  }
  // Smoothing reads finished sums, never smoothed neighbours, and repeats the edge pixels.
  const auto at = [&](int x, int y) {
    return sums[std::clamp(y, 0, c.height - 1) * c.width + std::clamp(x, 0, c.width - 1)];
  };
  const auto across = [&](int x, int y) { return at(x - 1, y) + 6 * at(x, y) + at(x + 1, y); };
  for (int y = 0; y < c.height; ++y) {
    for (int x = 0; x < c.width; ++x) {
      // The weights add up to 4 or 64, so a flat area keeps its value. The division drops the
      // remainder.
      const int value = !m.smooth || d == 1 ? at(x, y)
                        : d == 2            ? (at(x - 1, y - 1) + at(x, y - 1) + at(x - 1, y) + at(x, y)) / 4
                                            : (across(x, y - 1) + 6 * across(x, y) + across(x, y + 1)) / 64;
      Put(c.out + y * c.stride, x, m.bytes, value << shift);
    }
  }
}

// A tensor row is d2s times as long as an output row, and the shape makes room for it.
inline KernelTwin PostProcTwin(const char* name, PostProcMode m,
                               decltype(&super_res_post_proc) form = super_res_post_proc,
                               const image_plane_scratch_info_t* scratch = nullptr,
                               const image_plane_thread_info_t* threads = nullptr) {
  const auto fast = [=](const TwinCall& c) {
    const super_res_post_proc_params_t params = RandomParams(c, m);
    const auto tensor = Desc(c.width * m.d2s, c.height / m.d2s, m.value_bytes, c.stride),
               out = Desc(c.width, c.height, m.bytes, c.stride);
    form(&tensor, c.in[0], &out, c.in[1], &out, c.out, &params, scratch, threads);
  };
  return {name,
          [=](const TwinCall& c) { PlainPostProc(c, m); },
          fast,
          {m.d2s, 700 * m.d2s, m.d2s, m.d2s, 3 * m.d2s, m.d2s, m.bytes * m.d2s}};
}

}  // namespace plane_twins
