// The plane kernels beside their obvious forms. The size of a call is the output's; a smaller input is read from the
// same rows.
#pragma once

#include <algorithm>
#include <cstring>
#include <utility>
#include <vector>

#include "support/kernel_twin.h"
#include "zox/plane_kernels.h"

namespace plane_twins {

using test::KernelTwin;
using test::TwinCall;

// Fixes the denominator of the bytes per pixel at 1 and repeats the height in the last field.
inline image_plane_desc_t Desc(uint32_t width, uint32_t height, uint32_t bpp, uint32_t stride) {
  return {width, height, bpp, 1, stride, height};
}

// Number `index` of a row of numbers of 1 or 2 bytes.
inline int Get(const uint8_t* row, int index, int bytes) {
  // The low byte comes first, so the bytes 0x34, 0x12 read as 0x1234.
  return bytes == 1 ? row[index] : row[2 * index] | row[2 * index + 1] << 8;
}

// Higher bits are dropped without a check: 302 stored in 1 byte becomes 46.
inline void Put(uint8_t* row, int index, int bytes, int value) {
  for (int i = 0; i < bytes; ++i) row[index * bytes + i] = value >> 8 * i;
}

// ---- Upscale. Planar output lies in the upper and the lower half of the call's rows.

struct Scaling {
  // The output has num pixels for denom of the input, so 3 and 2 mean a factor of 1.5. Components
  // are spread evenly over the planes, which is why their number must be divisible by in_planes
  // and by out_planes.
  int num, denom;
  int bytes = 1;
  int components = 1;
  int in_planes = 1;
  int out_planes = 1;
};

// Bilinear scaling in integers. Output column x lies at x * denom / num in the input, and the
// remainder is the weight of the right neighbour in num-ths; rows work alike. At 3/2, x = 1 gives
// column 0 with weights 1 and 2. Values of 10 bits sit in the upper bits of 2 bytes, hence the
// shift by 6.
inline void PlainUpscale(const TwinCall& c, const Scaling& s) {
  const int height = c.height / s.out_planes, shift = s.bytes == 1 ? 0 : 6;
  const int last_x = c.width * s.denom / s.num - 1, last_y = height * s.denom / s.num - 1;
  for (int k = 0; k < s.components; ++k) {
    // Clamping to the last column and row repeats the border where a neighbour is missing.
    // Component k is in plane k % in_planes: with two planes, component 1 of pixel x is number (2
    // * x + 1) / 2 = x of the second.
    const auto in = [&](int x, int y) {
      const uint8_t* row = c.in[k % s.in_planes] + std::min(y, last_y) * c.stride;
      return Get(row, (std::min(x, last_x) * s.components + k) / s.in_planes, s.bytes) >> shift;
    };
    for (int y = 0; y < height; ++y) {
      for (int x = 0; x < c.width; ++x) {
        const int i = x * s.denom / s.num, fx = x * s.denom % s.num, j = y * s.denom / s.num, fy = y * s.denom % s.num;
        const int sum = (s.num - fy) * ((s.num - fx) * in(i, j) + fx * in(i + 1, j)) +
                        fy * ((s.num - fx) * in(i, j + 1) + fx * in(i + 1, j + 1));
        // The weights add up to num * num. For 9 the division is replaced by 114 / 1024, slightly
        // more than 1 / 9, so a flat 600 becomes 5400 * 114 / 1024 = 601. A flat 1023 would become
        // 1024, which is why the minimum is needed.
        const int value = std::min(s.num == 2 ? sum / 4 : sum * 114 / 1024, s.bytes == 1 ? 255 : 1023);
        Put(c.out + (k % s.out_planes * height + y) * c.stride, (x * s.components + k) / s.out_planes, s.bytes,
            value << shift);
      }
    }
  }
}

inline KernelTwin UpscaleTwin(const char* name, Scaling s,
                              decltype(&image_plane_upscale_bilinear) form = image_plane_upscale_bilinear) {
  const auto fast = [=](const TwinCall& c) {
    const uint32_t height = c.height / s.out_planes, bits = s.bytes == 1 ? 8 : 10, pixel = s.bytes * s.components;
    const auto in_desc = Desc(c.width * s.denom / s.num, height * s.denom / s.num, pixel / s.in_planes, c.stride);
    const auto out_desc = Desc(c.width, height, pixel / s.out_planes, c.stride);
    // Both input pointers are filled in even for a joined input; the plane count that follows
    // tells how many are meant.
    const image_plane_upscale_pix_layout_t in = {{const_cast<uint8_t*>(c.in[0]), const_cast<uint8_t*>(c.in[1])},
                                                 uint32_t(s.in_planes),
                                                 bits,
                                                 uint32_t(s.components)};
    const image_plane_upscale_pix_layout_t out = {
        {c.out, c.out + height * c.stride}, uint32_t(s.out_planes), bits, uint32_t(s.components)};
    form(&in_desc, &in, &out_desc, &out, nullptr, nullptr);
  };
  // The unit for the height: at 3/2 with two output planes it is 6, which leaves 3 rows to a
  // plane, made from 2 input rows.
  const int rows = s.num * s.out_planes;
  return {name,
          [=](const TwinCall& c) { PlainUpscale(c, s); },
          fast,
          {s.num, 1030 * s.num / s.denom, s.num, rows, 3 * rows, rows, s.bytes * s.components / s.out_planes, 128}};
}

// ---- Packing. Plane k starts k / 4 rows' widths into input k % 4; with `gaps` the last planes may be missing.

inline KernelTwin PackTwin(const char* name, int planes, int bytes, bool gaps = false,
                           decltype(&image_plane_pack) form = image_plane_pack) {
  // The random number sets how many planes are present, from 0 to all of them. The missing ones
  // are at the end, the one place where the kernel accepts them, and the plain form writes 0 for
  // them.
  const auto plane = [=](const TwinCall& c, int k) {
    return gaps && k >= int(c.random % (planes + 1)) ? nullptr : c.in[k % 4] + k / 4 * c.width * bytes;
  };
  const auto plain = [=](const TwinCall& c) {
    for (int y = 0; y < c.height; ++y) {
      for (int i = 0; i < c.width * planes; ++i) {
        const uint8_t* in = plane(c, i % planes);
        Put(c.out + y * c.stride, i, bytes, in ? Get(in + y * c.stride, i / planes, bytes) : 0);
      }
    }
  };
  const auto fast = [=](const TwinCall& c) {
    const void* in[32];
    for (int k = 0; k < planes; ++k) in[k] = plane(c, k);
    const auto in_desc = Desc(c.width, c.height, bytes, c.stride),
               out_desc = Desc(c.width * planes, c.height, bytes, c.stride);
    form(&in_desc, in, planes, &out_desc, c.out, nullptr, nullptr);
  };
  // One output pixel takes a number from each plane, so a sample is planes * bytes wide.
  return {name, plain, fast, {.max_width = 1100, .max_height = 3, .bytes_per_sample = planes * bytes}};
}

// ---- Downshift.

inline KernelTwin DownshiftTwin(const char* name, int in_bytes, int out_bytes) {
  // The lowest random bit chooses lsb_aligned, so the shift is drawn from the bits above it. The
  // range includes the full width: 0 to 16 for 2-byte input.
  const auto shift = [=](const TwinCall& c) { return c.random / 2 % (8 * in_bytes + 1); };
  const auto plain = [=](const TwinCall& c) {
    for (int y = 0; y < c.height; ++y) {
      for (int x = 0; x < c.width; ++x) {
        const int value = Get(c.in[0] + y * c.stride, x, in_bytes) >> shift(c);
        Put(c.out + y * c.stride, x, out_bytes, out_bytes < in_bytes && c.random % 2 == 0 ? value >> 8 : value);
      }
    }
  };
  const auto fast = [=](const TwinCall& c) {
    const auto in = Desc(c.width, c.height, in_bytes, c.stride), out = Desc(c.width, c.height, out_bytes, c.stride);
    image_plane_downshift(&in, c.in[0], &out, c.out, shift(c), c.random % 2, nullptr);
  };
  return {name, plain, fast, {.bytes_per_sample = in_bytes}};
}

// ---- Edge fill of a copy of the input, with margins of up to a third of it. Neighbouring rows may share margins; a
// right one then hides the left one below it.

inline KernelTwin EdgeTwin(const char* name, int bpp, int unit_elems,
                           decltype(&image_plane_edge_apply) form = image_plane_edge_apply) {
  // Both forms call this with the same seed, so they get the same margins and stride and start
  // from the same copy. The margins must be drawn in a fixed order, which the braces guarantee.
  const auto prepare = [=](const TwinCall& c) {
    test::Random random(c.random);
    const auto margin = [&](int side) { return uint32_t(random.Between(0, side / 3)); };
    const image_plane_edge_config_t m = {IMAGE_PLANE_EDGE_CLAMP, margin(c.height), margin(c.height),
                                         margin(c.width),        margin(c.width),  uint32_t(unit_elems)};
    // Bringing the rows closer by at most the smaller side margin makes margins overlap without
    // reaching a neighbouring row's inner pixels.
    const ptrdiff_t stride = c.stride - random.Between(0, std::min(m.left, m.right)) * bpp;
    for (int y = 0; y < c.height; ++y) std::memcpy(c.out + y * stride, c.in[0] + y * c.stride, c.width * bpp);
    return std::pair(m, stride);
  };
  const auto plain = [=](const TwinCall& c) {
    const auto [m, stride] = prepare(c);
    const int unit = unit_elems * bpp, left = m.left * bpp, width = (c.width - m.left - m.right) * bpp;
    // The left margins of all rows go first, so that the second pass can overwrite them where a
    // right margin shares their bytes.
    for (const auto& [begin, end] : {std::pair(-left, 0), std::pair(0, c.width * bpp - left)}) {
      for (int y = 0; y < c.height; ++y) {
        const uint8_t* row = c.in[0] + std::clamp<int>(y, m.top, c.height - m.bottom - 1) * c.stride + left;
        // q counts bytes from the start of the inner row. With a unit of 3, q = -1 maps to byte 2,
        // the end of the first unit, and q = width maps to width - 3, the start of the last one.
        // Reading from c.in keeps filled margins from feeding into others.
        for (int q = begin; q < end; ++q) {
          c.out[y * stride + left + q] = row[q < 0       ? (q % unit + unit) % unit
                                             : q < width ? q
                                                         : width - unit + (q - width) % unit];
        }
      }
    }
  };
  const auto fast = [=](const TwinCall& c) {
    const auto [m, stride] = prepare(c);
    const auto inner = Desc(c.width - m.left - m.right, c.height - m.top - m.bottom, bpp, stride);
    form(&inner, c.out + m.top * stride + m.left * bpp, &m, 0, nullptr);
  };
  // Two margins of up to a third leave at least unit_elems of the 3 * unit_elems columns, so a
  // whole unit remains to repeat.
  return {name, plain, fast, {.min_width = 3 * unit_elems, .bytes_per_sample = bpp}};
}

}  // namespace plane_twins
