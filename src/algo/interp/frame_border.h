// Replaces the rim around black bars by the plain blend of the two frames at phase `t`, since vectors there drag the
// bars into the picture. The rim lies between `box`, the picture inside the bars, and `second_box`; mc::BorderBand says
// which samples belong to it. Every form writes exactly those.
#pragma once

#include <cstdint>

#include "mc/lines.h"
#include "zod_mv.h"
#include "zox/types.h"

ZOX_API void FrameBorderInterpolation(uint32_t t, const FrameBufDim* dim, const FrameBuf* prev, const FrameBuf* next,
                                      const black_border_coords_t* box, const black_border_coords_t* second_box,
                                      const FrameBuf* out);
ZOX_API void FrameBorderInterpolationLuma(uint32_t t, const FrameBufDim* dim, const FrameBuf* prev,
                                          const FrameBuf* next, const black_border_coords_t* box,
                                          const black_border_coords_t* second_box, const FrameBuf* out);
ZOX_API void FrameBorderInterpolationChroma(uint32_t t, const FrameBufDim* dim, const FrameBuf* prev,
                                            const FrameBuf* next, const black_border_coords_t* box,
                                            const black_border_coords_t* second_box, const FrameBuf* out);

// `quota` 1 to 4 is the top, bottom, left or right band, which may be blended at the same time; 0 is all four.
// A larger one, or a `t` above 255, is logged and nothing is written.
ZOX_API void SEBU_FrameBorderInterpolationLuma(uint32_t t, const FrameBufDim* dim, const FrameBuf* prev,
                                               const FrameBuf* next, const black_border_coords_t* box,
                                               const black_border_coords_t* second_box, const FrameBuf* out,
                                               uint32_t quota);
ZOX_API void SEBU_FrameBorderInterpolationChroma(uint32_t t, const FrameBufDim* dim, const FrameBuf* prev,
                                                 const FrameBuf* next, const black_border_coords_t* box,
                                                 const black_border_coords_t* second_box, const FrameBuf* out,
                                                 uint32_t quota);

// The same blend of the one byte at row `y` and column `x` of a plane.
ZOX_API void frame_border_interp_prev_next_blend_luma(uint32_t t, const FrameBufDim* dim, const FrameBuf* prev,
                                                      const FrameBuf* next, const FrameBuf* out, int y, int x);
ZOX_API void frame_border_interp_prev_next_blend_chroma(uint32_t t, const FrameBufDim* dim, const FrameBuf* prev,
                                                        const FrameBuf* next, const FrameBuf* out, int y, int x);

namespace zod::algo::interp {

constexpr uint32_t kAllBands = 0;  // as a quota
constexpr uint32_t kBands = 4;

// Whether the band of quota 1 to 4 has any sample, in either plane.
bool HasBorderBand(const FrameBufDim& dim, const black_border_coords_t& box, const black_border_coords_t& second_box,
                   uint32_t quota);

}  // namespace zod::algo::interp
