// The steps of the reference path on one block at a time, for whoever builds on or examines a single one. Frames are
// not drawn through them: they are thin forms over the same arithmetic (prediction.h, interpolate_rows.h, mc/lines.h).
//
// `r` and `c` are a block's row and column. An array of a block's pixels has 8 rows of 8, or in chroma 4 rows of 8
// bytes.
#pragma once

#include <array>
#include <cstdint>

#include "algo/interp/frame_interpolation.h"
#include "zox/types.h"

// The weights of the nine candidates of each pixel: entry (line * size + pixel) * 9 + candidate.
ZOX_API const std::array<uint8_t, 576> spatial_weight_lut;  // size 8
ZOX_API const std::array<uint8_t, 144> chroma_weight_lut;   // size 4, a pixel being a U,V pair
ZOX_API void ConstructSpatialWeightLUT(int32_t size, uint32_t* table);

// The nine scaled candidates of both fields. Those that leave the frame are reported, and stored like the others.
ZOX_API void get_mv_9candidates(const MvArrDesc_s* backward, const MvArrDesc_s* forward, int r, int c, int rows,
                                int cols, int width, int height, int backward_scale, int forward_scale,
                                mv16_t_* backward_candidates, mv16_t_* forward_candidates);

// Add the weighted candidates to the sums, which start at 0, and then divide those by the total weight.
// The first follows EdgeRule::kBlock and reports windows that leave the frame. The second is silent, and takes a pixel
// as it is where the one below or to the right of it lies outside.
ZOX_API void unidir_blend_mod(const FrameBuf* frame, const FrameBufDim* dim, const mv16_t_* candidates, int r, int c,
                              const uint8_t* luma_weights, const uint8_t* chroma_weights, uint32_t* luma_sums,
                              uint32_t* chroma_sums);
ZOX_API void unidir_blend(const FrameBuf* frame, const FrameBufDim* dim, const mv16_t_* candidates, int r, int c,
                          const uint8_t* luma_weights, const uint8_t* chroma_weights, uint32_t* luma_sums,
                          uint32_t* chroma_sums);

// The maps spread to the block's pixels.
ZOX_API void interpolate_blend_weights(const MvArrDesc_s* blend_map, const MvArrDesc_s* fb_map, int r, int c,
                                       uint8_t* next_weights, uint8_t* prev_weights, uint8_t* factors);

// The weights of next, corrected if `enable` is set, and 64 minus them. The gradients are strips of whole lines.
ZOX_API void compute_weights_fw_bw(int c, const uint8_t* next_gradients, const uint8_t* prev_gradients,
                                   const uint8_t* next_weights, const uint8_t* prev_weights, int enable,
                                   const small_object_controls_t* settings, uint8_t* weights, uint8_t* complements);

// Draws the visible part of the block from its four predictions.
ZOX_API void bidir_blend(const uint8_t* weights, const uint8_t* factors, const uint8_t* next_luma,
                         const uint8_t* prev_luma, const uint8_t* next_chroma, const uint8_t* prev_chroma, int r, int c,
                         int t_lfb, const FrameBuf* prev, const FrameBuf* next, const FrameBufDim* dim,
                         const FrameBuf* out);

// What these forms share with those of interp_kernels_sebu.h.
namespace zod::algo::interp {

// Of the strips that the forms are given.
constexpr int kCallerStripPitch = kMaxWidth;

// A table whose entry i is entry(i).
template <size_t kSize, class Entry>
constexpr std::array<uint8_t, kSize> MakeTable(Entry entry) {
  std::array<uint8_t, kSize> table{};
  for (size_t i = 0; i < kSize; ++i) table[i] = static_cast<uint8_t>(entry(static_cast<int>(i)));
  return table;
}

void ScaleCandidates(const MvArrDesc_s& field, Block block, int rows, int cols, int scale, mv16_t_* candidates);

// Spreads byte 0 or 1 of a map over the 8 lines of out.cols / 8 blocks from `first` on.
void SpreadBlocks(const MvArrDesc_s& map, int byte, Block first, mc::Plane<uint8_t> out);

// A rectangle of one plane to draw. All pointers name its first sample.
struct Patch {
  mc::Component component;
  int lines, width;
  const uint8_t *weights, *factors;  // always of luma pixels
  ptrdiff_t weight_pitch;
  const uint8_t *predicted_next, *predicted_prev;
  ptrdiff_t predicted_pitch;
  int fallback_phase;
};

// Draws the patch at byte `offset` of planes with the given stride.
void DrawPatch(const Patch& patch, const uint8_t* prev, const uint8_t* next, uint8_t* out, ptrdiff_t offset,
               ptrdiff_t stride);

}  // namespace zod::algo::interp
