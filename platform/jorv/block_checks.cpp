#include "jorv/block_checks.h"

#include "brel_layout.h"
#include "jorv/mvr_engine.h"
#include "zox/image_fmt.h"

namespace jorv {
namespace {

constexpr uint32_t kBlockSize = 8;
constexpr uint32_t kCoarseBlockSize = 32;
constexpr uint32_t kMapElementBytes = 2;

struct Size {
  uint32_t width;
  uint32_t height;

  Size InCellsOf(uint32_t pixels) const { return {(width + pixels - 1) / pixels, (height + pixels - 1) / pixels}; }
  bool IsWholeBlocks(uint32_t block_size) const { return width % block_size == 0 && height % block_size == 0; }
  bool IsWithin(uint32_t max_width, uint32_t max_height) const {
    return width != 0 && height != 0 && width <= max_width && height <= max_height;
  }
};

bool IsAddressOf(const void* address, uint32_t element_bytes) {
  return address != nullptr && reinterpret_cast<uintptr_t>(address) % element_bytes == 0;
}

bool Holds(const void* address, const JorvBuffer& buffer, Size grid, uint32_t element_bytes) {
  return IsAddressOf(address, element_bytes) && buffer.stride % element_bytes == 0 &&
         buffer.stride >= grid.width * element_bytes && buffer.size >= uint64_t{buffer.stride} * grid.height;
}

bool HoldsCompressed(const JorvFrame& frame, brel::Format format, Size size) {
  return frame.size >= brel::LayoutOf(format, size.width, size.height).size;
}

bool HoldsLinear(const JorvFrame& frame, uint32_t width, uint32_t rows, uint32_t sample_bytes) {
  return frame.stride >= width && frame.size >= uint64_t{frame.stride} * sample_bytes * rows;
}

uint32_t VectorBytes(uint32_t mv_size) { return mv_size == JORV_MV_8BIT ? 2 : 4; }

// ---- FINT ----

bool IsFrame(const JorvfrcParam& param, const void* address, const JorvFrame& frame, uint32_t format, bool is_brel) {
  const Size size = {param.width, param.height};
  const bool ten_bit = param.pixel_width == JORVFRC_PIXEL_10BIT;
  const uint32_t sample_bytes = ten_bit ? 2 : 1;
  if (const auto compressed = brel::FormatOf(static_cast<image_fmt_t>(format))) {
    const bool packed = compressed->coding == brel::Coding::kTp10;
    const bool announced = is_brel && ten_bit == (compressed->coding != brel::Coding::k8Bit) &&
                           (!packed || param.format == JORV_FORMAT_TP10);
    return announced && compressed->has_chroma && IsAddressOf(address, packed ? sizeof(uint32_t) : sample_bytes) &&
           HoldsCompressed(frame, *compressed, size);
  }
  const bool known = ten_bit ? format == IMAGE_FMT_P010 : format == IMAGE_FMT_NV12 || format == IMAGE_FMT_NV21;
  const uint32_t rows = size.height + frame.extra_rows + size.height / 2;
  return !is_brel && known && IsAddressOf(address, sample_bytes) && HoldsLinear(frame, size.width, rows, sample_bytes);
}

bool FormatAgreesWithDepth(const JorvfrcParam& param) {
  if (param.pixel_width == JORVFRC_PIXEL_8BIT) return param.format == JORV_FORMAT_NV12;
  return param.pixel_width == JORVFRC_PIXEL_10BIT &&
         (param.format == JORV_FORMAT_P010 || param.format == JORV_FORMAT_TP10);
}

bool IsPossibleOutput(const JorvfrcParam& param, uint32_t i, Size grid) {
  const JorvfrcTail& tail = param.tail;
  return param.phase[i] <= kJorvfrcMaxPhase && param.fallback_phase[i] <= kJorvfrcMaxPhase &&
         IsFrame(param, tail.output[i], param.output[i], tail.output_format[i], param.output_is_brel) &&
         Holds(tail.forward[i], param.forward[i], grid, VectorBytes(param.mv_size)) &&
         Holds(tail.backward[i], param.backward[i], grid, VectorBytes(param.mv_size)) &&
         Holds(tail.blend[i], param.blend[i], grid, kMapElementBytes) &&
         Holds(tail.fallback[i], param.fallback[i], grid, kMapElementBytes);
}

bool IsPossibleInterpolation(const JorvfrcParam& param, Size size) {
  const uint32_t block_size = param.block_size == JORVFRC_BLOCK_16 ? 2 * kBlockSize : kBlockSize;
  bool possible = param.block_size <= JORVFRC_BLOCK_16 && param.mv_size <= JORV_MV_16BIT &&
                  param.candidates <= JORVFRC_1_CANDIDATE && param.num_outputs >= 1 &&
                  param.num_outputs <= kJorvfrcMaxOutputs && size.IsWholeBlocks(block_size);
  for (uint32_t i = 0; possible && i < param.num_outputs; ++i) {
    possible = IsPossibleOutput(param, i, size.InCellsOf(block_size));
  }
  return possible;
}

bool IsPossibleGradient(const JorvfrcParam& param, Size size) {
  const Size grid = size.InCellsOf(kJorvfrcGradientCell);
  return Holds(param.tail.forward_gradient, param.forward_gradient, grid, 1) &&
         Holds(param.tail.backward_gradient, param.backward_gradient, grid, 1);
}

// ---- MVR ----

bool IsLuma(const JorvmvrParam& param, const void* address, const JorvFrame& frame, Size size) {
  if (address == nullptr) return false;
  if (param.is_brel) return HoldsCompressed(frame, brel::k8BitLuma, size);
  return HoldsLinear(frame, size.width, size.height, 1);
}

}  // namespace

bool IsPossible(const JorvfrcParam& param) {
  const JorvfrcTail& tail = param.tail;
  const Size size = {param.width, param.height};
  const bool inputs = size.IsWithin(kJorvfrcMaxFrameSize, kJorvfrcMaxFrameSize) && size.IsWholeBlocks(kBlockSize) &&
                      FormatAgreesWithDepth(param) &&
                      IsFrame(param, tail.prev, param.prev, tail.prev_format, param.input_is_brel) &&
                      IsFrame(param, tail.next, param.next, tail.next_format, param.input_is_brel);
  if (!inputs || (param.stats_enable && tail.stats == nullptr)) return false;
  if (param.mode == JORVFRC_GRADIENT) return IsPossibleGradient(param, size);
  return param.mode == JORVFRC_INTERPOLATE && IsPossibleInterpolation(param, size);
}

bool IsPossible(const JorvmvrParam& param, bool full_size) {
  const JorvmvrTail& tail = param.tail;
  const Size size = {param.width, param.height};
  const bool known_codes = (param.format == JORV_FORMAT_NV12 || param.format == JORV_FORMAT_LUMA) &&
                           param.pass <= JORVMVR_PASS_2 && param.mv_size <= JORV_MV_16BIT;
  if (!known_codes || !size.IsWithin(kJorvmvrMaxFrameSize, kJorvmvrMaxFrameSize) || !size.IsWholeBlocks(kBlockSize))
    return false;
  if (param.stats_enable && tail.stats == nullptr) return false;

  const bool first = param.pass == JORVMVR_PASS_1;
  const Size frame = size.InCellsOf(FrameDivisor(param, full_size));
  const Size fine = size.InCellsOf(kBlockSize);
  const Size coarse = size.InCellsOf(kCoarseBlockSize);
  const uint32_t vector_bytes = VectorBytes(param.mv_size);
  const bool common = IsLuma(param, tail.prev, param.prev, frame) && IsLuma(param, tail.next, param.next, frame) &&
                      Holds(tail.forward8, param.forward8, fine, vector_bytes) &&
                      Holds(tail.backward8, param.backward8, fine, vector_bytes) &&
                      Holds(tail.cross_check_out, param.cross_check_out, fine, 1) &&
                      Holds(tail.forward_out, param.forward_out, first ? coarse : fine, vector_bytes) &&
                      Holds(tail.backward_out, param.backward_out, first ? coarse : fine, vector_bytes);
  if (first) return common;
  return common && Holds(tail.forward32, param.forward32, coarse, vector_bytes) &&
         Holds(tail.backward32, param.backward32, coarse, vector_bytes) &&
         Holds(tail.cross_check_in, param.cross_check_in, fine, 1) &&
         Holds(tail.records_out, param.records_out, fine, kJorvmvrRecordSize);
}

}  // namespace jorv
