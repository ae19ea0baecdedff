/*
 * Blends two frames into a third along the four bands of a picture's border. Each exported
 * function packs the arguments for one plane into a PlaneBlend, which gets the area of a band from
 * Band and passes it with views of the three frames to mc::BlendArea. The forms with a quota check
 * their ranges first, the others rely on the caller. The single-byte forms take the same path with
 * an area of one byte. No state is kept between calls.
 */
#include "algo/interp/frame_border.h"

#include "algo/core/views.h"
#include "zox/os/log.h"

using mc::Component;
using zod::algo::interp::kAllBands;
using zod::algo::interp::kBands;

namespace {

// `quota` must be 1 to 4 here, since it indexes the sides from 1; kAllBands would read in front of
// the array. OverBands therefore passes its loop counter instead of the quota it was given.
mc::Area Band(const FrameBufDim& dim, const black_border_coords_t& box, const black_border_coords_t& second_box,
              uint32_t quota, Component component) {
  const mc::Border border = {.inner = {box.top, box.bottom, box.left, box.right},
                             .outer = {second_box.top, second_box.bottom, second_box.left, second_box.right},
                             .width = static_cast<int>(dim.width),
                             .height = static_cast<int>(dim.height)};
  return mc::BorderBand(border, mc::kAllSides[quota - 1], component);
}

// One plane of the three frames.
struct PlaneBlend {
  // Holds only pointers to the caller's frames and sizes, so it must not outlive the call that
  // builds it.
  Component component;
  uint32_t t;
  const FrameBufDim* dim;
  const FrameBuf *prev, *next, *out;

  // `area` is in rows and bytes of the chosen plane, so a chroma area must already be in chroma
  // units. Band sees to that by taking the component.
  void Over(mc::Area area) const {
    const auto view = component == Component::kLuma ? zod::algo::LumaView : zod::algo::ChromaView;
    mc::BlendArea(view(*prev, *dim), view(*next, *dim), static_cast<int>(t), view(*out, *dim), area);
  }

  void OverBands(const black_border_coords_t* box, const black_border_coords_t* second_box, uint32_t quota) const {
    for (uint32_t band = 1; band <= kBands; ++band) {
      // A quota of 0 matches on each pass and blends all four bands; 1 to 4 matches once.
      if (quota == kAllBands || quota == band) Over(Band(*dim, *box, *second_box, band, component));
    }
  }
};

// Logs at most one error: a `t` of 300 with a quota of 9 reports only `t`. The return value covers
// both.
bool CheckRanges(const char* function, uint32_t t, uint32_t quota) {
  if (t > 255) {
    ZOX_LOG(ZOX_LOG_ERROR, "ERROR %s invalid t[0..255]\n", function);
  } else if (quota > kBands) {
    ZOX_LOG(ZOX_LOG_ERROR, "ERROR %s invalid quota[0..4]\n", function);
  }
  return t <= 255 && quota <= kBands;
}

}  // namespace

// Luma and chroma are separate planes, so the order of the two calls does not affect the result.
void FrameBorderInterpolation(uint32_t t, const FrameBufDim* dim, const FrameBuf* prev, const FrameBuf* next,
                              const black_border_coords_t* box, const black_border_coords_t* second_box,
                              const FrameBuf* out) {
  FrameBorderInterpolationLuma(t, dim, prev, next, box, second_box, out);
  FrameBorderInterpolationChroma(t, dim, prev, next, box, second_box, out);
}

// `t` is not checked on this path; the caller has to keep it within 0 to 255.
void FrameBorderInterpolationLuma(uint32_t t, const FrameBufDim* dim, const FrameBuf* prev, const FrameBuf* next,
                                  const black_border_coords_t* box, const black_border_coords_t* second_box,
                                  const FrameBuf* out) {
  PlaneBlend{Component::kLuma, t, dim, prev, next, out}.OverBands(box, second_box, kAllBands);
}

void FrameBorderInterpolationChroma(uint32_t t, const FrameBufDim* dim, const FrameBuf* prev, const FrameBuf* next,
                                    const black_border_coords_t* box, const black_border_coords_t* second_box,
                                    const FrameBuf* out) {
  PlaneBlend{Component::kChroma, t, dim, prev, next, out}.OverBands(box, second_box, kAllBands);
}

void SEBU_FrameBorderInterpolationLuma(uint32_t t, const FrameBufDim* dim, const FrameBuf* prev, const FrameBuf* next,
                                       const black_border_coords_t* box, const black_border_coords_t* second_box,
                                       const FrameBuf* out, uint32_t quota) {
  // Returns before anything is written, so the output stays as it was. __func__ is passed on so
  // that the log names the exported function.
  if (!CheckRanges(__func__, t, quota)) return;
  PlaneBlend{Component::kLuma, t, dim, prev, next, out}.OverBands(box, second_box, quota);
}

void SEBU_FrameBorderInterpolationChroma(uint32_t t, const FrameBufDim* dim, const FrameBuf* prev, const FrameBuf* next,
                                         const black_border_coords_t* box, const black_border_coords_t* second_box,
                                         const FrameBuf* out, uint32_t quota) {
  if (!CheckRanges(__func__, t, quota)) return;
  PlaneBlend{Component::kChroma, t, dim, prev, next, out}.OverBands(box, second_box, quota);
}

void frame_border_interp_prev_next_blend_luma(uint32_t t, const FrameBufDim* dim, const FrameBuf* prev,
                                              const FrameBuf* next, const FrameBuf* out, int y, int x) {
  // Areas are half open, so y to y + 1 and x to x + 1 is exactly one byte. Neither is checked
  // against the plane.
  PlaneBlend{Component::kLuma, t, dim, prev, next, out}.Over({y, y + 1, x, x + 1});
}

void frame_border_interp_prev_next_blend_chroma(uint32_t t, const FrameBufDim* dim, const FrameBuf* prev,
                                                const FrameBuf* next, const FrameBuf* out, int y, int x) {
  PlaneBlend{Component::kChroma, t, dim, prev, next, out}.Over({y, y + 1, x, x + 1});
}

// Goes through the same Band as the blending, so the answer agrees with what OverBands would
// write. The chroma band is worked out only if the luma band is empty. A quota of 0 is not
// allowed.
bool zod::algo::interp::HasBorderBand(const FrameBufDim& dim, const black_border_coords_t& box,
                                      const black_border_coords_t& second_box, uint32_t quota) {
  return !Band(dim, box, second_box, quota, Component::kLuma).Empty() ||
         !Band(dim, box, second_box, quota, Component::kChroma).Empty();
}
