/*
 * Translates checked interpolation and gradient requests into the one parameter block that the
 * engine library takes. BeginBlock clears the block and fills what both modes share, the mode's
 * own builder adds its buffers and settings, and PrepareImplMain passes the result to the library.
 * Images and buffers go through Put, which gets both a main entry and its counterpart in the
 * block's tail.
 */
#include "engine/fint/fint_param_block.h"

#include <algorithm>

#include "engine/jorv/run_buffers.h"
#include "zox/os/log.h"
#include "zox/types.h"

namespace zod::hw::fint {
namespace {

// One index runs over the request's records and outputs and over the block's arrays, so their
// lengths must agree.
static_assert(kMaxInterps == kJorvfrcMaxOutputs);

// Starts a block with what both modes have. The gradient mode counts its input format as its output's.
template <class In>
void BeginBlock(JorvfrcMode mode, const In& in, image_fmt_t output_fmt, const BufDesc& stats, FintParamBlock& block) {
  const image_fmt_desc_t& desc = in.prev->fmt_desc;
  const bool ten_bit = image_fmt_to_linear(desc.fmt) == IMAGE_FMT_P010;
  // Packing on either side decides the format: a P010 input with a TP10_BREL output is announced
  // as TP10. Which side is BREL is told by the two flags below.
  const bool packed = desc.fmt == IMAGE_FMT_TP10_BREL || output_fmt == IMAGE_FMT_TP10_BREL;

  // Clears everything first, so that fields of the other mode, unused output slots and disabled
  // statistics stay zero. It must therefore come before any other write to the block.
  block = {};
  block.mode = mode;
  block.width = static_cast<uint16_t>(desc.width);
  block.height = static_cast<uint16_t>(desc.height);
  block.format = packed ? JORV_FORMAT_TP10 : ten_bit ? JORV_FORMAT_P010 : JORV_FORMAT_NV12;
  block.pixel_width = ten_bit ? JORVFRC_PIXEL_10BIT : JORVFRC_PIXEL_8BIT;
  block.input_is_brel = image_fmt_is_brel(desc.fmt);
  block.output_is_brel = image_fmt_is_brel(output_fmt);
  Put(*in.prev, block.prev, block.tail.prev);
  Put(*in.next, block.next, block.tail.next);
  block.tail.prev_format = desc.fmt;
  block.tail.next_format = in.next->fmt_desc.fmt;
  block.gradient_option = static_cast<uint16_t>(in.gradient_option);
  block.stats_enable = in.stats_en;
  // The statistics descriptor was checked only if statistics are enabled, so it is not passed on
  // otherwise.
  if (in.stats_en) Put(stats, block.stats, block.tail.stats);
}

// An impossible phase stays impossible in 16 bits, for the engine to refuse.
uint16_t PhaseEntry(uint32_t phase) { return static_cast<uint16_t>(std::min<uint32_t>(phase, UINT16_MAX)); }

void PutInterpolation(uint32_t i, const FintInterpRecord& record, const image_t& output, FintParamBlock& block) {
  Put(output, block.output[i], block.tail.output[i]);
  block.tail.output_format[i] = output.fmt_desc.fmt;
  Put(record.mv_fw, block.forward[i], block.tail.forward[i]);
  Put(record.mv_bw, block.backward[i], block.tail.backward[i]);
  Put(record.blend_map, block.blend[i], block.tail.blend[i]);
  Put(record.fallback_map, block.fallback[i], block.tail.fallback[i]);
  // Clamping matters for values past 16 bits: a bare cast would turn 65792 into 256, a legal
  // phase, whereas the clamp gives 65535.
  block.phase[i] = PhaseEntry(record.phase);
  block.fallback_phase[i] = PhaseEntry(record.lf_phase);
}

JorvfrcBox BoxEntry(const BorderBox& box) {
  return {static_cast<uint16_t>(box.top), static_cast<uint16_t>(box.bottom), static_cast<uint16_t>(box.left),
          static_cast<uint16_t>(box.right)};
}

// Anything other than 9 or 5 yields the code for one candidate, so the count must have passed
// NumCandSupported first.
JorvfrcCandidates CandidatesCode(int32_t num_candidates) {
  if (num_candidates == 9) return JORVFRC_9_CANDIDATES;
  return num_candidates == 5 ? JORVFRC_5_CANDIDATES : JORVFRC_1_CANDIDATE;
}

int32_t PutAlgoInfo(const InterpInParams& in, FintParamBlock& block) {
  // Record 0 speaks for the whole round, because the adapter has refused records with differing
  // vector sizes.
  if (!GetMvSizeCode(in.record[0].mv_comp_byte_width, block.mv_size)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Failed to get Mv size selection\n");
  }
  if (!Fint::NumCandSupported(in.num_candidates)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Failed to get number of candidates selection\n");
  }
  if (in.copy_prev) {
    ZOX_ERROR("%s: Copy previous option currently unsupported\n");
    return ZOX_FAIL(ZOX_FAILED, "%s: Failed to get frame bypass setting\n");
  }
  if (!Fint::PrefetchFifoDepthSupported(in.prefetch_fifo_depth)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Failed to get prefetch fifo depth config\n");
  }
  block.black_border_enable = in.bb_en;
  block.inner_box = BoxEntry(in.bb_inner);
  block.outer_box = BoxEntry(in.bb_outer);
  // A plain choice between two is enough, since the adapter accepts no block sizes but 8 and 16.
  block.block_size = in.blk_size == 8 ? JORVFRC_BLOCK_8 : JORVFRC_BLOCK_16;
  block.candidates = CandidatesCode(in.num_candidates);
  block.weight_gain = static_cast<uint16_t>(in.weight_gain);
  block.gradient_gain = static_cast<uint16_t>(in.gradient_gain);
  block.gradient_filter_enable = in.grad_filter_en;
  // Stored in units of 32: a depth of 96 becomes 3, and the largest, 256, becomes 8. The check
  // above guarantees that nothing is rounded off.
  block.prefetch_fifo_depth = in.prefetch_fifo_depth / kPrefetchFifoUnit;
  return ZOX_OK;
}

int32_t PrepareImplMain(uintptr_t handle, const FintParamBlock& block) {
  if (const int32_t ret = nJorvfrcWrapper_Prepare(handle, &block)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Failed to prepare Fint engine, ret: %d\n", ret);
  }
  return ZOX_OK;
}

}  // namespace

// Needs at least one interpolation, because the output layout is read from output 0. On failure
// the block is only partly filled and must not be handed on.
int32_t BuildParamBlock(const InterpInParams& in, const InterpOutParams& out, FintParamBlock& block) {
  BeginBlock(JORVFRC_INTERPOLATE, in, out.output[0]->fmt_desc.fmt, out.stats, block);
  block.num_outputs = static_cast<uint16_t>(in.num_interps);
  for (uint32_t i = 0; i < in.num_interps; ++i) PutInterpolation(i, in.record[i], *out.output[i], block);
  return PutAlgoInfo(in, block);
}

// Cannot fail: the settings that PutAlgoInfo may refuse belong to interpolation alone.
void BuildParamBlock(const GradInParams& in, const GradOutParams& out, FintParamBlock& block) {
  BeginBlock(JORVFRC_GRADIENT, in, in.prev->fmt_desc.fmt, out.stats, block);
  Put(out.grad_fw, block.forward_gradient, block.tail.forward_gradient);
  Put(out.grad_bw, block.backward_gradient, block.tail.backward_gradient);
}

// If the settings are refused, the library is not called.
int32_t PrepareImplMain(uintptr_t handle, const InterpInParams& in, const InterpOutParams& out) {
  FintParamBlock block;
  if (BuildParamBlock(in, out, block)) return ZOX_FAIL(ZOX_FAILED, "%s: Failed to get Fint engine algo info\n");
  return PrepareImplMain(handle, block);
}

int32_t PrepareImplMain(uintptr_t handle, const GradInParams& in, const GradOutParams& out) {
  FintParamBlock block;
  BuildParamBlock(in, out, block);
  return PrepareImplMain(handle, block);
}

}  // namespace zod::hw::fint
