// The sizes of the four planes of a compressed frame.
#include <cassert>

#include "brel_layout.h"

namespace brel {
namespace {

constexpr uint64_t UnitsOf(uint64_t value, uint32_t unit) { return (value + unit - 1) / unit; }
constexpr uint64_t RoundUp(uint64_t value, uint32_t unit) { return UnitsOf(value, unit) * unit; }

// From pixels to the bytes of a row, or to the rows of a plane. Each step rounds up.
struct ExtentRule {
  uint32_t align;
  uint32_t mult;
  uint32_t div1;
  uint32_t div2;
  uint32_t result_align;
};

struct PlaneRule {
  ExtentRule stride;
  ExtentRule scanlines;
};

// By coding, then by plane.
// clang-format off
constexpr PlaneRule kPlaneRules[][kNumPlanes] = {
    {   // 8-bit
        {{  1, 1, 1, 32,  64}, {1, 1, 1, 8, 16}},
        {{128, 1, 1,  1, 128}, {1, 1, 1, 1, 32}},
        {{  1, 1, 2, 16,  64}, {1, 1, 2, 8, 16}},
        {{  1, 1, 1,  1, 128}, {1, 1, 2, 1, 32}},
    }, {  // P010
        {{  1, 1, 1, 32,  64}, {1, 1, 1, 4, 16}},
        {{  1, 2, 1,  1, 256}, {1, 1, 1, 1, 16}},
        {{  1, 1, 2, 16,  64}, {1, 1, 2, 4, 16}},
        {{  1, 2, 1,  1, 256}, {1, 1, 2, 1, 16}},
    }, {  // TP10
        {{  1, 1, 1, 48,  64}, {1, 1, 1, 4, 16}},
        {{192, 4, 3,  1, 256}, {1, 1, 1, 1, 16}},
        {{  1, 1, 2, 24,  64}, {1, 1, 2, 4, 16}},
        {{192, 4, 3,  1, 256}, {1, 1, 2, 1, 16}},
    },
};
// clang-format on

uint32_t Apply(const ExtentRule& rule, uint32_t pixels) {
  const uint64_t scaled = RoundUp(pixels, rule.align) * rule.mult;
  return static_cast<uint32_t>(RoundUp(UnitsOf(UnitsOf(scaled, rule.div1), rule.div2), rule.result_align));
}

}  // namespace

Layout LayoutOf(Format format, uint32_t width, uint32_t height) {
  assert(width <= kMaxExtent && height <= kMaxExtent);
  const int num_planes = format.has_chroma ? kNumPlanes : kChromaMeta;
  Layout layout{};
  for (int index = 0; index < num_planes; ++index) {
    const PlaneRule& rule = kPlaneRules[static_cast<int>(format.coding)][index];
    PlaneLayout& plane = layout.planes[index];
    plane.offset = layout.size;
    plane.stride = Apply(rule.stride, width);
    plane.scanlines = Apply(rule.scanlines, height);
    plane.size = RoundUp(uint64_t{plane.stride} * plane.scanlines, kPlaneAlign);
    layout.size += plane.size;
  }
  return layout;
}

}  // namespace brel
