/*
 * Predicts, weights and draws blocks either in groups 128 bytes wide or in pairs of whole block
 * rows, leaving sampling, weight correction and drawing to shared helpers. On the group path,
 * candidate vectors become predictions in slots, a transpose turns the slots into lines, and a
 * group blend draws those. On the row path, the line kernels fill slots for two block rows, a
 * transpose makes strips, and a line blend draws them with strips of weights. Nothing is kept
 * between calls: the caller owns the buffers and has to run the steps in that order.
 */
#include "algo/interp/interp_kernels_sebu.h"

#include <algorithm>
#include <cstring>

#include "algo/interp/interp_kernels.h"
#include "zox/memory/align.h"

using namespace zod::algo::interp;
using mc::Component;

namespace {

constexpr int kGroupBlocks = 16;
constexpr int kGroupWidth = kGroupBlocks * kBlockSize;
// Room for 128 blocks of 8 pixels on each line.
constexpr int kChunkPitch = 1024;
// Three blocks of 8 weights take 24 bytes of a row; the other 8 stay 0.
constexpr int kWindowPitch = 32;

// Chroma has half the lines but the same 8 bytes across, since U and V are interleaved.
constexpr int LinesOf(Component component) { return component == Component::kLuma ? kBlockSize : kChromaLines; }

// The pixels of `cols` blocks in whole groups.
int GroupedWidth(int cols) { return std::min(zox::AlignUp(std::max(cols, 0), kGroupBlocks) * kBlockSize, kMaxWidth); }

// ---- Prediction ----

// Where a window table has the weight of a candidate's sample.
constexpr int WindowIndex(Component component, int candidate, int sample) {
  // Rows follow the candidates' order, while columns are mirrored by 2 - candidate % 3. Luma
  // candidate 5, sample 10: row 1 * 8 + 1 = 9, column 0 * 8 + 2, so the index is 9 * 32 + 2 = 290.
  const int row = candidate / 3 * LinesOf(component) + sample / kBlockSize;
  return row * kWindowPitch + (2 - candidate % 3) * kBlockSize + sample % kBlockSize;
}

// Filled through WindowIndex, which PredictRowPair also reads with, so a change of layout there
// reaches both sides.
template <Component kComponent>
constexpr auto MakeWindowTable() {
  constexpr int kLines = LinesOf(kComponent);
  std::array<uint8_t, 3 * kLines * kWindowPitch> table{};
  for (int k = 0; k < kCandidates; ++k) {
    for (int i = 0; i < kLines * kBlockSize; ++i) {
      // The last argument turns a byte into a pixel: in luma it is the byte itself, in chroma byte
      // 5 gives 5 * 4 / 8 = 2, so that U and V of one pair get the same weight.
      table[WindowIndex(kComponent, k, i)] =
          CandidateWeight(kLines, k, i / kBlockSize, i % kBlockSize * kLines / kBlockSize);
    }
  }
  return table;
}

// One plane of one block: the sum over the candidates k of window(k) weighted by weight(k, sample).
template <Component kComponent, class WindowOfCandidate, class Weight>
void PredictPlane(mc::Plane<const uint8_t> plane, WindowOfCandidate window, Weight weight, uint8_t* out) {
  constexpr int kSamples = LinesOf(kComponent) * kBlockSize;
  constexpr int kWeightBits = kComponent == Component::kLuma ? kLumaWeightBits : kChromaWeightBits;
  // 16 bits are enough as long as the nine weights of a sample total no more than 256, for 255 *
  // 256 = 65280. Larger tables would wrap around.
  uint16_t sums[kSamples] = {};
  for (int k = 0; k < kCandidates; ++k) {
    uint8_t samples[kSamples];
    if constexpr (kComponent == Component::kLuma) {
      SampleLuma(plane, window(k), samples);
    } else {
      SampleChroma(plane, window(k), ChromaRounding::kDown, samples);
    }
    for (int i = 0; i < kSamples; ++i) sums[i] += samples[i] * weight(k, i);
  }
  // The shift drops the fraction; there is no rounding term, and adding one would change the
  // pixels.
  for (int i = 0; i < kSamples; ++i) out[i] = static_cast<uint8_t>(sums[i] >> kWeightBits);
}

// One past the last column that a line kernel produces.
int EndColumn(int first_col, int cols, int width) {
  // A partial block at the right edge counts only through cols == whole_cols + 1. With a width of
  // 1920, whole_cols is 240: cols of 240 or 241 are taken as they are, cols of 200 gives min(239,
  // 201) = 201, and cols of 300 gives 239.
  const int whole_cols = width / kBlockSize;
  // An end of 0 leaves the caller's loop empty for first columns 0 and 1.
  if (first_col < kFirstInnerColumn) return 0;
  const bool field_covers_frame = cols == whole_cols || cols == whole_cols + 1;
  return std::min(field_covers_frame ? cols : std::min(whole_cols - 1, cols + 1), kMvRowElements);
}

// Weights come from the window table and vectors straight from the field, so no list of candidates
// is built first. Luma and chroma share this body; only the sampler, the line count and the table
// differ.
template <Component kComponent>
void PredictRowPair(mc::Plane<const uint8_t> plane, FrameSize frame, ZODInterp::edge_type_y_t edge, Block first,
                    int cols, const MvArrDesc_s& field, int scale, const uint8_t* window_table, uint8_t* slots) {
  // Indexed by edge_type_y_t, so the order here has to follow the values of that enum.
  constexpr EdgeRule kRuleOfEdge[] = {EdgeRule::kLineAtTop, EdgeRule::kLineAtBottom, EdgeRule::kLine};
  constexpr int kSamples = LinesOf(kComponent) * kBlockSize;
  const EdgeRule rule = kRuleOfEdge[edge];
  for (int col = first.col; col < EndColumn(first.col, cols, frame.width); ++col) {
    for (int half = 0; half < 2; ++half) {
      const Block block = {first.row + half, col};
      const auto window = [&](int k) {
        // The vector is read at the candidate's own block but moves the window of the block being
        // predicted. Both positions go to ApplyEdgeRule.
        const Block from = CandidateBlock(block, k, field.rows, cols, rule);
        // Only the low 8 bits of the scale count, so 256 would act as 0.
        const mv16_t_ scaled = ScaledVector(field.at<mc::Mv>(from.row, from.col), static_cast<uint8_t>(scale));
        return ApplyEdgeRule(WindowOf(block, scaled), rule, block, from, frame);
      };
      const auto weight = [=](int k, int i) { return window_table[WindowIndex(kComponent, k, i)]; };
      // Rows r and r + 1 of a column lie next to each other, and columns count from 0 rather than
      // from first_col. In luma, column 3 of row r + 1 starts at (2 * 3 + 1) * 64 = 448. Slots
      // left of first_col are not written.
      PredictPlane<kComponent>(plane, window, weight, slots + (2 * col + half) * kSamples);
    }
  }
}

// ---- Moves ----

void SlotsToLines(const uint8_t* slots, mc::Plane<uint8_t> lines) {
  // The source is read straight through: all lines of one block column, then those of the next.
  // With 16 lines this takes both luma blocks that PredictRowPair stored for a column. Whole runs
  // of 8 bytes are copied, so lines.cols should be a multiple of 8.
  for (int x = 0; x < lines.cols; x += kBlockSize) {
    for (int y = 0; y < lines.rows; ++y, slots += kBlockSize) std::memcpy(lines.Row(y) + x, slots, kBlockSize);
  }
}

// The copy is needed because source and destination are the same memory in different orders. A
// luma group fills the buffer with 8 * 128 = 1024 bytes, a chroma group half of it.
void TransposeGroup(uint8_t* group, int lines) {
  uint8_t slots[kGroupBlocks * kLumaSamples];
  std::memcpy(slots, group, lines * kGroupWidth);
  SlotsToLines(slots, {group, kGroupWidth, lines, kGroupWidth});
}

// ---- Weights ----

struct ChunkPart {
  Block first;
  mc::Plane<uint8_t> lines;
};

// Splits the work by whole groups, so that two calls with parts 1 and 2 cover what part 0 does. A
// count of 100 makes 7 groups: part 1 takes blocks 0 to 47 and part 2 blocks 48 to 111. With a
// single group part 1 is empty and part 2 does it all.
ChunkPart PartOfChunk(int r, int first_col, int count, uint8_t* chunk, int part) {
  const int groups = zox::DivUp(count, kGroupBlocks);
  const int begin = (part == 2 ? groups / 2 : 0) * kGroupBlocks;
  // Rounding up to groups may pass the end of a map row, hence the cap at the columns that remain
  // after first_col.
  const int end = std::min((part == 1 ? groups / 2 : groups) * kGroupBlocks, kMvRowElements - first_col);
  return {{r, first_col + begin}, {chunk + begin * kBlockSize, kChunkPitch, kBlockSize, (end - begin) * kBlockSize}};
}

// Both bytes of a blend map, spread over `width` pixels.
struct SpreadWeights {
  SpreadWeights(const MvArrDesc_s& blend_map, Block first, int width) {
    SpreadBlocks(blend_map, 0, first, {next[0], kMaxWidth, kBlockSize, width});
    SpreadBlocks(blend_map, 1, first, {prev[0], kMaxWidth, kBlockSize, width});
  }

  // Lines are set only up to the width given to the constructor; the bytes after it are
  // uninitialized.
  uint8_t next[kBlockSize][kMaxWidth];
  uint8_t prev[kBlockSize][kMaxWidth];
};

// ---- Drawing. The kernels take the fallback phase as a byte ----

template <Component kComponent, int kWidth>
void DrawGroup(const uint8_t* weights, const uint8_t* factors, const uint8_t* next_group, const uint8_t* prev_group,
               int r, int c, ptrdiff_t stride, int weight_pitch, uint8_t t_lfb, const uint8_t* prev,
               const uint8_t* next, uint8_t* out) {
  constexpr int kLines = LinesOf(kComponent);
  // Only the planes are advanced to the group; weights, factors and predictions already have to
  // start there. Any block of the group may be named: c = 37 gives 37 / 16 * 128 = 256.
  DrawPatch({kComponent, kLines, kWidth, weights, factors, weight_pitch, next_group, prev_group, kGroupWidth, t_lfb},
            prev, next, out, r * kLines * stride + c / kGroupBlocks * kGroupWidth, stride);
}

// Weights, factors, predictions and planes all skip the same 16 bytes, so they stay aligned with
// each other. In luma the patch has 16 lines, so the weight strips need both block rows, while the
// functions that fill them write 8 lines a call.
void DrawRowPair(Component component, const uint8_t* weights, const uint8_t* factors, const uint8_t* next_strip,
                 const uint8_t* prev_strip, int cols, int r, ptrdiff_t stride, uint8_t t_lfb, const uint8_t* prev,
                 const uint8_t* next, uint8_t* out) {
  const int x = kFirstInnerColumn * kBlockSize;
  // Raising cols to 1 keeps the width positive: cols of 0 gives 128 - 16 = 112 instead of -16. For
  // cols of 20 it is 256 - 16 = 240.
  DrawPatch({component, 2 * LinesOf(component), GroupedWidth(std::max(cols, 1)) - x, weights + x, factors + x,
             kCallerStripPitch, next_strip + x, prev_strip + x, kCallerStripPitch, t_lfb},
            prev, next, out, r * LinesOf(component) * stride + x, stride);
}

}  // namespace

// Six of the nine weights are derived from the three stored ones. The step is both the distance
// between candidates and the number of bytes produced, and the table repeats every 128 bytes.
void SEBU_unidir_blend9(const uint8_t* candidates, const uint8_t* blend_table, int candidate_step, uint8_t* group) {
  constexpr int kOwn = 64;
  for (int i = 0; i < candidate_step; ++i) {
    const uint8_t* entry = blend_table + i % kGroupWidth;
    const int corner = entry[0], above = entry[kGroupWidth], left = entry[2 * kGroupWidth];
    // The nine add up to 256 whatever the three inputs are. With corner 4, above 20 and left 12
    // the rows are 4, 20, 16, then 12, 64, 52, then 8, 44, 36.
    const int weights[3][3] = {{corner, above, above - corner},
                               {left, kOwn, kOwn - left},
                               {left - corner, kOwn - above, kOwn - left - above + corner}};
    int sum = 0;
    for (int k = 0; k < kCandidates; ++k) sum += weights[k / 3][k % 3] * candidates[k * candidate_step + i];
    group[i] = static_cast<uint8_t>(sum >> kLumaWeightBits);
  }
}

void SEBU_transpose_to_128x8b(uint8_t* luma_group) { TransposeGroup(luma_group, kBlockSize); }

void SEBU_transpose_to_128x4b(uint8_t* chroma_group) { TransposeGroup(chroma_group, kChromaLines); }

// The phase narrows from int to a byte on its way into DrawGroup, so 300 would arrive as 44.
#define ZOD_DEFINE_GROUP_BLEND(name, component, width)                                                             \
  void name(const uint8_t* weights, const uint8_t* factors, const uint8_t* next_group, const uint8_t* prev_group,  \
            int r, int c, int stride, int weight_pitch, int t_lfb, const uint8_t* prev, const uint8_t* next,       \
            uint8_t* out) {                                                                                        \
    DrawGroup<component, width>(weights, factors, next_group, prev_group, r, c, stride, weight_pitch, t_lfb, prev, \
                                next, out);                                                                        \
  }
ZOD_DEFINE_GROUP_BLEND(SEBU_bidir_blend_Y, Component::kLuma, kGroupWidth)
ZOD_DEFINE_GROUP_BLEND(SEBU_bidir_blend_UV, Component::kChroma, kGroupWidth)
ZOD_DEFINE_GROUP_BLEND(SEBU_bidir_blend_first8_Y, Component::kLuma, kGroupWidth / 2)
ZOD_DEFINE_GROUP_BLEND(SEBU_bidir_blend_first8_UV, Component::kChroma, kGroupWidth / 2)

namespace ZODInterp {

constexpr std::array<uint8_t, 576> kLumaWeightsByCandidate = MakeTable<576>(
    [](int i) { return CandidateWeight(kBlockSize, i / kLumaSamples, i / kBlockSize % kBlockSize, i % kBlockSize); });
// Each run of 128 bytes holds one candidate's 32 weights four times over. The factor 4 brings
// chroma weights to the total of 256 that SEBU_unidir_blend9 works with.
constexpr std::array<uint8_t, 384> kChromaBlendTable = MakeTable<384>([](int i) {
  constexpr int kStoredCandidates[] = {0, 1, 3};
  return 4 * CandidateWeight(kChromaLines, kStoredCandidates[i / kGroupWidth], i / kBlockSize % kChromaLines,
                             i % kBlockSize / 2);
});
constexpr std::array<uint8_t, 768> kLumaWindowTable = MakeWindowTable<Component::kLuma>();
constexpr std::array<uint8_t, 384> kChromaWindowTable = MakeWindowTable<Component::kChroma>();

void SEBU_get_mv_9candidates(const MvArrDesc_s* backward, const MvArrDesc_s* forward, int r, int c, int rows, int cols,
                             int, int, int backward_scale, int forward_scale, mv_t_* backward_whole,
                             mv_t_* forward_whole, mv16_t_* backward_scaled, mv16_t_* forward_scaled) {
  SEBU_get_mv_9candidates_bw(backward, r, c, rows, cols, 0, 0, backward_scale, backward_whole, backward_scaled);
  SEBU_get_mv_9candidates_fw(forward, r, c, rows, cols, 0, 0, forward_scale, forward_whole, forward_scaled);
}

void SEBU_get_mv_9candidates_bw(const MvArrDesc_s* field, int r, int c, int rows, int cols, int, int, int scale,
                                mv_t_* whole, mv16_t_* scaled) {
  ScaleCandidates(*field, {r, c}, rows, cols, static_cast<uint8_t>(scale), scaled);
  for (int k = 0; k < kCandidates; ++k) {
    // The shift rounds toward minus infinity, so -300 becomes -2 and not -1.
    whole[k] = {static_cast<int8_t>(scaled[k].x >> 8), static_cast<int8_t>(scaled[k].y >> 8)};
  }
}

void SEBU_get_mv_9candidates_fw(const MvArrDesc_s* field, int r, int c, int rows, int cols, int, int, int scale,
                                mv_t_* whole, mv16_t_* scaled) {
  SEBU_get_mv_9candidates_bw(field, r, c, rows, cols, 0, 0, scale, whole, scaled);
}

void SEBU_unidir_blend_y(const uint8_t* luma, int stride, int width, int height, const mv16_t_* scaled, int r, int c,
                         const uint8_t* weights_by_candidate, uint8_t* group) {
  const Block block = {r, c};
  PredictPlane<Component::kLuma>(
      {luma, stride, height, width},
      [=](int k) {
        // The block itself stands in for the candidate's origin, as only vectors are passed in and
        // their source blocks are not known here.
        return ApplyEdgeRule(WindowOf(block, scaled[k]), EdgeRule::kBlock, block, block, {width, height});
      },
      [=](int k, int i) { return weights_by_candidate[k * kLumaSamples + i]; },
      group + c % kGroupBlocks * kLumaSamples);
}

void SEBU_unidir_get_UV8x4blocks_prefetch(const uint8_t* chroma, int stride, const mv_t_* whole, int r, int c,
                                          uint8_t* candidates, int width, int height) {
  for (int k = 0; k < kCandidates; ++k) {
    uint8_t samples[kChromaSamples];
    // The window is given in luma pixels, while the plane has half the frame's lines and as many
    // bytes across as luma.
    SampleChroma({chroma, stride, height / 2, width}, {c * kBlockSize + whole[k].x, r * kBlockSize + whole[k].y},
                 ChromaRounding::kDown, samples);
    // Candidate 2 of column 37 goes to (2 * 16 + 5) * 32 = 1184. This is the layout
    // SEBU_unidir_blend9 reads with a step of 512.
    std::memcpy(candidates + (k * kGroupBlocks + c % kGroupBlocks) * kChromaSamples, samples, kChromaSamples);
  }
}

template <edge_type_y_t kEdge>
void SEBU_process_line_y_main(const uint8_t* luma, int stride, int height, int width, int r, int first_col, int cols,
                              const MvArrDesc_s* field, int scale, const uint8_t* window_table, uint8_t* slots,
                              uint32_t*, uint32_t*, uint16_t*) {
  PredictRowPair<Component::kLuma>({luma, stride, height, width}, {width, height}, kEdge, {r, first_col}, cols, *field,
                                   scale, window_table, slots);
}

template <edge_type_y_t kEdge>
void SEBU_process_line_uv_main(const uint8_t* chroma, int stride, int height, int width, int r, int first_col, int cols,
                               const MvArrDesc_s* field, int scale, const uint8_t* window_table, uint8_t* slots) {
  // The plane has height / 2 lines, but the frame size stays that of luma, because blocks and
  // vectors are placed in luma pixels.
  PredictRowPair<Component::kChroma>({chroma, stride, height / 2, width}, {width, height}, kEdge, {r, first_col}, cols,
                                     *field, scale, window_table, slots);
}

// Copies whole groups from column 0 on, including slots that the line kernel did not write, so the
// buffer has to be readable that far: cols of 20 reads 32 columns of 128 bytes.
void SEBU_transpose_line_y(int cols, const uint8_t* slots, uint8_t* strip) {
  SlotsToLines(slots, {strip, kCallerStripPitch, 2 * kBlockSize, GroupedWidth(cols)});
}

void SEBU_transpose_line_uv(int cols, const uint8_t* slots, uint8_t* strip) {
  SlotsToLines(slots, {strip, kCallerStripPitch, 2 * kChromaLines, GroupedWidth(cols)});
}

// Spreading starts at the part's own first block and writing at its own place in the chunk, so the
// parts touch separate bytes.
void SEBU_compute_weights_bw(const MvArrDesc_s* blend_map, int r, int first_col, int count, uint8_t* chunk, int part) {
  const auto [first, lines] = PartOfChunk(r, first_col, count, chunk, part);
  const SpreadWeights spread(*blend_map, first, lines.cols);
  for (int line = 0; line < kBlockSize; ++line) {
    PlainWeights(spread.next[line], spread.prev[line], /*lift_zero=*/true, lines.Row(line), lines.cols);
  }
}

void SEBU_compute_lf_weights(const MvArrDesc_s* fb_map, int r, int first_col, int count, uint8_t* chunk, int part) {
  const auto [first, lines] = PartOfChunk(r, first_col, count, chunk, part);
  SpreadBlocks(*fb_map, 0, first, lines);
}

void SEBU_compute_lf_weights_line(const MvArrDesc_s* fb_map, int r, uint8_t* strip) {
  mc::Plane<const uint8_t> map = MapView(*fb_map);
  // Widens only this local view: the whole map row is read, whatever width the descriptor gives.
  map.cols = kMvRowElements;
  mc::MapCorners corners;
  mc::LoadMapCorners(map, 2, r, &corners);
  // The upper left corner of a block is the upper right one of its left neighbour. Column 0 has no
  // such neighbour and repeats its own upper right.
  for (int col = 0; col < map.cols; ++col) corners.upper_left[col] = corners.upper_right[std::max(col - 1, 0)];
  for (int line = 0; line < kBlockSize; ++line) mc::SpreadMapLine(corners, line, strip + line * kCallerStripPitch);
}

void SEBU_compute_grad_line(const uint8_t* src, int src_pitch, uint8_t* dst, int dst_pitch, int first_x, int width,
                            int lines) {
  const int begin = zox::AlignDown(first_x, kGroupWidth);
  const int end = std::min(zox::AlignUp(width, kGroupWidth), kMaxWidth);
  const int last = std::min({VectorGradientEnd(width), src_pitch - 1, kMaxWidth});
  // Nothing is written when the start lies past the last vector, as with first_x 256 and width
  // 200. Without this the negative length would become a huge size in memcpy.
  if (begin >= end) return;
  for (int line = 0; line < lines; ++line) {
    uint8_t gradients[kMaxWidth];
    GradientLine(src + line * src_pitch, first_x, last, gradients, end);
    // Going through a local line leaves the bytes of dst outside begin to end untouched.
    std::memcpy(dst + line * dst_pitch + begin, gradients + begin, end - begin);
  }
}

void SEBU_compute_weights_line_bw(const MvArrDesc_s* blend_map, int r, int cols, const uint8_t* next_gradients,
                                  const uint8_t* prev_gradients, const small_object_controls_t* settings,
                                  uint8_t* strip) {
  const SpreadWeights spread(*blend_map, {r, 0}, GroupedWidth(cols));
  for (int line = 0; line < kBlockSize; ++line) {
    // Both gradient strips have to be filled beforehand, with lines kCallerStripPitch apart, for
    // the same block row.
    const int start = line * kCallerStripPitch;
    CorrectWeights({spread.next[line], next_gradients + start}, {spread.prev[line], prev_gradients + start},
                   {settings->weight_gain, settings->grad_gain}, strip + start, GroupedWidth(cols));
  }
}

// The two flags select nothing in the body; they are only part of the name that callers link to.
template <bool, bool>
void SEBU_bidir_blend_line_Y(const uint8_t* weights, const uint8_t* factors, const uint8_t* next_strip,
                             const uint8_t* prev_strip, int cols, int r, int stride, int t_lfb, const uint8_t* prev,
                             const uint8_t* next, uint8_t* out) {
  DrawRowPair(Component::kLuma, weights, factors, next_strip, prev_strip, cols, r, stride, t_lfb, prev, next, out);
}

template <bool, bool>
void SEBU_bidir_blend_line_UV(const uint8_t* weights, const uint8_t* factors, const uint8_t* next_strip,
                              const uint8_t* prev_strip, int cols, int r, int stride, int t_lfb, const uint8_t* prev,
                              const uint8_t* next, uint8_t* out) {
  DrawRowPair(Component::kChroma, weights, factors, next_strip, prev_strip, cols, r, stride, t_lfb, prev, next, out);
}

// The instances.
using LumaLineKernel = decltype(SEBU_process_line_y_main<EDGE_NONE>);
using ChromaLineKernel = decltype(SEBU_process_line_uv_main<EDGE_NONE>);
using LineBlend = decltype(SEBU_bidir_blend_line_Y<true, true>);
// The templates are defined in a source file, so callers can link only to the instances listed
// here. A new edge type needs a line for luma and one for chroma.
template LumaLineKernel SEBU_process_line_y_main<EDGE_TOP>;
template LumaLineKernel SEBU_process_line_y_main<EDGE_BOTTOM>;
template LumaLineKernel SEBU_process_line_y_main<EDGE_NONE>;
template ChromaLineKernel SEBU_process_line_uv_main<EDGE_TOP>;
template ChromaLineKernel SEBU_process_line_uv_main<EDGE_BOTTOM>;
template ChromaLineKernel SEBU_process_line_uv_main<EDGE_NONE>;
template LineBlend SEBU_bidir_blend_line_Y<true, true>;
// Shares the luma blend's function type, so the two signatures have to change together.
template LineBlend SEBU_bidir_blend_line_UV<true, false>;

}  // namespace ZODInterp
