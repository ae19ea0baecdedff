/*
 * Works out a single block, from motion vectors to pixels, in steps that a caller chains.
 * get_mv_9candidates scales nine vectors per direction; unidir_blend or unidir_blend_mod turns
 * them into a weighted prediction from one frame; interpolate_blend_weights and
 * compute_weights_fw_bw prepare the weights of each pixel; bidir_blend mixes both predictions and
 * the fallback into the output. The predictions come out as 32-bit sums while bidir_blend reads
 * bytes, so they must be narrowed in between.
 */
#include "algo/interp/interp_kernels.h"

#include <algorithm>
#include <cstring>

#include "algo/core/views.h"

using namespace zod::algo::interp;

namespace {

constexpr int LutEntry(int size, int index) {
  const int pixel = index / kCandidates;
  return CandidateWeight(size, index % kCandidates, pixel / size, pixel % size);
}

FrameSize SizeOf(const FrameBufDim& dim) { return {static_cast<int>(dim.width), static_cast<int>(dim.height)}; }

// The bits are merged, so they tell that some candidate strays but not which one.
uint32_t OutsideBitsOfAll(const mv16_t_* candidates, Block block, FrameSize frame) {
  uint32_t outside = 0;
  for (int k = 0; k < kCandidates; ++k) outside |= OutsideBits(WindowOf(block, candidates[k]), block, frame);
  return outside;
}

using LumaSamples = uint8_t[kLumaSamples];

// `sample_luma` has the edge rule.
template <class SampleLumaFn>
void BlendCandidates(mc::Plane<const uint8_t> chroma_plane, const mv16_t_* candidates, Block block,
                     const uint8_t* luma_weights, const uint8_t* chroma_weights, uint32_t* luma_sums,
                     uint32_t* chroma_sums, SampleLumaFn sample_luma) {
  // The sums are added to, not set, so they must be zero on entry. Candidate k has to meet weight
  // k of each pixel, which ties the order of ScaleCandidates to that of the weight tables.
  for (int k = 0; k < kCandidates; ++k) {
    const Window window = WindowOf(block, candidates[k]);
    LumaSamples luma;
    uint8_t chroma[kChromaSamples];
    sample_luma(window, luma);
    SampleChroma(chroma_plane, window, ChromaRounding::kTowardsZero, chroma);
    for (int i = 0; i < kLumaSamples; ++i) luma_sums[i] += luma[i] * luma_weights[i * kCandidates + k];
    // Two neighbouring chroma bytes belong to one pixel and share its weights: bytes 6 and 7 both
    // use pixel 3, whose weights start at entry 27.
    for (int i = 0; i < kChromaSamples; ++i) chroma_sums[i] += chroma[i] * chroma_weights[i / 2 * kCandidates + k];
  }
  // Shifting once, after all candidates are in, loses less than shifting each product. The
  // fraction is cut off, not rounded.
  for (int i = 0; i < kLumaSamples; ++i) luma_sums[i] >>= kLumaWeightBits;
  for (int i = 0; i < kChromaSamples; ++i) chroma_sums[i] >>= kChromaWeightBits;
}

}  // namespace

// 576 is 8 x 8 pixels times 9 candidates, and 144 is 4 x 4 times 9. Both are filled at compile
// time, and a weight must fit a byte.
constexpr std::array<uint8_t, 576> spatial_weight_lut = MakeTable<576>([](int i) { return LutEntry(kBlockSize, i); });
constexpr std::array<uint8_t, 144> chroma_weight_lut = MakeTable<144>([](int i) { return LutEntry(kChromaLines, i); });

void ConstructSpatialWeightLUT(int32_t size, uint32_t* table) {
  // Without this test a negative size would still write, since its square is positive: -2 would
  // fill 36 entries.
  if (size <= 0) return;
  for (int i = 0; i < size * size * kCandidates; ++i) table[i] = LutEntry(size, i);
}

// Vectors that point outside are reported but handed back unchanged; dealing with the frame's edge
// is left to the blend that uses them.
void get_mv_9candidates(const MvArrDesc_s* backward, const MvArrDesc_s* forward, int r, int c, int rows, int cols,
                        int width, int height, int backward_scale, int forward_scale, mv16_t_* backward_candidates,
                        mv16_t_* forward_candidates) {
  ScaleCandidates(*backward, {r, c}, rows, cols, backward_scale, backward_candidates);
  ScaleCandidates(*forward, {r, c}, rows, cols, forward_scale, forward_candidates);
  ReportCandidatesOutOfRange({.next = OutsideBitsOfAll(backward_candidates, {r, c}, {width, height}),
                              .previous = OutsideBitsOfAll(forward_candidates, {r, c}, {width, height})});
}

// Only luma windows pass through the edge rule; chroma is sampled at the window as the vector
// gives it.
void unidir_blend_mod(const FrameBuf* frame, const FrameBufDim* dim, const mv16_t_* candidates, int r, int c,
                      const uint8_t* luma_weights, const uint8_t* chroma_weights, uint32_t* luma_sums,
                      uint32_t* chroma_sums) {
  const Block block = {r, c};
  BlendCandidates(zod::algo::ChromaView(*frame, *dim), candidates, block, luma_weights, chroma_weights, luma_sums,
                  chroma_sums, [&](Window window, LumaSamples& samples) {
                    SampleLuma(zod::algo::LumaView(*frame, *dim),
                               ApplyEdgeRule(window, EdgeRule::kBlock, block, block, SizeOf(*dim)), samples);
                  });
  // Judges the windows as they were before the edge rule, and reports at most once per call
  // however many candidates stray.
  if (OutsideBitsOfAll(candidates, block, SizeOf(*dim)) & kWindowOutside) ReportWindowOutside();
}

void unidir_blend(const FrameBuf* frame, const FrameBufDim* dim, const mv16_t_* candidates, int r, int c,
                  const uint8_t* luma_weights, const uint8_t* chroma_weights, uint32_t* luma_sums,
                  uint32_t* chroma_sums) {
  const mc::Plane<const uint8_t> luma = zod::algo::LumaView(*frame, *dim);
  BlendCandidates(zod::algo::ChromaView(*frame, *dim), candidates, {r, c}, luma_weights, chroma_weights, luma_sums,
                  chroma_sums, [&](Window window, LumaSamples& samples) {
                    LumaSamples whole_pixels;
                    SampleLuma(luma, window, samples);
                    // The same window with its fractions set to zero, which gives whole pixels to
                    // fall back on at the edge.
                    SampleLuma(luma, {window.x, window.y, 0, 0}, whole_pixels);
                    for (int i = 0; i < kLumaSamples; ++i) {
                      // A fractional sample also needs the pixels to its right and below. With 64
                      // columns and window.x = 58, column 4 of the block still has its neighbour
                      // at 63, but columns 5 to 7 would need 64 or more and take the whole pixel
                      // instead.
                      const int below = window.y + i / kBlockSize + 1, right = window.x + i % kBlockSize + 1;
                      if (below >= luma.rows || right >= luma.cols) samples[i] = whole_pixels[i];
                    }
                  });
}

void interpolate_blend_weights(const MvArrDesc_s* blend_map, const MvArrDesc_s* fb_map, int r, int c,
                               uint8_t* next_weights, uint8_t* prev_weights, uint8_t* factors) {
  // Byte 0 of a blend map entry weighs the next frame and byte 1 the previous one. Each output
  // receives 64 bytes without gaps.
  SpreadBlocks(*blend_map, 0, {r, c}, {next_weights, kBlockSize, kBlockSize, kBlockSize});
  SpreadBlocks(*blend_map, 1, {r, c}, {prev_weights, kBlockSize, kBlockSize, kBlockSize});
  SpreadBlocks(*fb_map, 0, {r, c}, {factors, kBlockSize, kBlockSize, kBlockSize});
}

void compute_weights_fw_bw(int c, const uint8_t* next_gradients, const uint8_t* prev_gradients,
                           const uint8_t* next_weights, const uint8_t* prev_weights, int enable,
                           const small_object_controls_t* settings, uint8_t* weights, uint8_t* complements) {
  for (int line = 0; line < kBlockSize; ++line) {
    const int in_block = line * kBlockSize, in_strip = line * kCallerStripPitch + c * kBlockSize;
    if (enable) {
      CorrectWeights({next_weights + in_block, next_gradients + in_strip},
                     {prev_weights + in_block, prev_gradients + in_strip}, {settings->weight_gain, settings->grad_gain},
                     weights + in_block, kBlockSize);
    } else {
      // Without correction the next frame's weights stand as they are; the previous weights,
      // gradients and settings are not read.
      std::memcpy(weights + in_block, next_weights + in_block, kBlockSize);
    }
  }
  // Each pair adds up to kFullWeight, whichever branch above filled the weights.
  for (int i = 0; i < kLumaSamples; ++i) complements[i] = static_cast<uint8_t>(mc::kFullWeight - weights[i]);
}

void bidir_blend(const uint8_t* weights, const uint8_t* factors, const uint8_t* next_luma, const uint8_t* prev_luma,
                 const uint8_t* next_chroma, const uint8_t* prev_chroma, int r, int c, int t_lfb, const FrameBuf* prev,
                 const FrameBuf* next, const FrameBufDim* dim, const FrameBuf* out) {
  const FrameSize frame = SizeOf(*dim);
  const ptrdiff_t stride = dim->stride;
  const int x = c * kBlockSize;
  // The last block may stick out: with a frame width of 100, block 12 starts at 96 and draws 4
  // pixels. The lower bound keeps a block beyond the edge from passing a negative width on to
  // memcpy.
  const int width = std::clamp(frame.width - x, 0, kBlockSize);
  DrawPatch({mc::Component::kLuma, std::min(frame.height - r * kBlockSize, kBlockSize), width, weights, factors,
             kBlockSize, next_luma, prev_luma, kBlockSize, t_lfb},
            prev->luma, next->luma, out->luma, r * kBlockSize * stride + x, stride);
  // Chroma bytes come in pairs, so an odd width is rounded up: 5 becomes 6. A line count below
  // zero needs no clamp, as the loop of DrawPatch then does not run.
  DrawPatch({mc::Component::kChroma, std::min(frame.height / 2 - r * kChromaLines, kChromaLines), (width + 1) / 2 * 2,
             weights, factors, kBlockSize, next_chroma, prev_chroma, kBlockSize, t_lfb},
            prev->chroma, next->chroma, out->chroma, r * kChromaLines * stride + x, stride);
}

namespace zod::algo::interp {

void ScaleCandidates(const MvArrDesc_s& field, Block block, int rows, int cols, int scale, mv16_t_* candidates) {
  for (int k = 0; k < kCandidates; ++k) {
    const Block from = CandidateBlock(block, k, rows, cols, EdgeRule::kBlock);
    candidates[k] = ScaledVector(field.at<mc::Mv>(from.row, from.col), scale);
  }
}

void SpreadBlocks(const MvArrDesc_s& map, int byte, Block first, mc::Plane<uint8_t> out) {
  // A negative width would turn into a huge size in the memcpy below.
  if (out.cols <= 0) return;
  mc::Plane<const uint8_t> view = MapView(map);
  view.data += byte;
  // Cuts the map after the last block needed. For first.col = 3 and 16 output columns, 5 blocks
  // are spread and bytes 24 to 39 copied. out.cols should be a multiple of kBlockSize, and the end
  // of the copied range must not pass kMaxWidth.
  view.cols = first.col + out.cols / kBlockSize;
  mc::MapCorners corners;
  mc::LoadMapCorners(view, 2, first.row, &corners);
  for (int line = 0; line < kBlockSize; ++line) {
    uint8_t whole_line[kMaxWidth];
    mc::SpreadMapLine(corners, line, whole_line);
    std::memcpy(out.Row(line), whole_line + first.col * kBlockSize, out.cols);
  }
}

void DrawPatch(const Patch& patch, const uint8_t* prev, const uint8_t* next, uint8_t* out, ptrdiff_t offset,
               ptrdiff_t stride) {
  const bool chroma = patch.component == mc::Component::kChroma;
  for (int line = 0; line < patch.lines; ++line, offset += stride) {
    const ptrdiff_t in_weights = (chroma ? 2 * line : line) * patch.weight_pitch;
    const ptrdiff_t in_predicted = line * patch.predicted_pitch;
    uint8_t weights[kMaxWidth], factors[kMaxWidth];
    // Copied because ToChromaWeights changes its buffer in place and the caller's weights are
    // const. patch.width must not exceed kMaxWidth.
    std::memcpy(weights, patch.weights + in_weights, patch.width);
    std::memcpy(factors, patch.factors + in_weights, patch.width);
    if (chroma) {
      mc::ToChromaWeights(weights, patch.width);
      mc::ToChromaWeights(factors, patch.width);
    }
    mc::MixLine(patch.predicted_prev + in_predicted, patch.predicted_next + in_predicted, weights, out + offset,
                patch.width);
    // Mixes the plain blend of the two frames into what MixLine has just written to out, so the
    // two calls cannot swap places.
    mc::MixWithBlendLine(prev + offset, next + offset, patch.fallback_phase, factors, out + offset, patch.width);
  }
}

}  // namespace zod::algo::interp
