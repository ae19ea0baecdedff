/*
 * Fills one JorvmvrParam per requested pass and hands it to the engine. PreparePassImpl goes
 * through the passes in order; for each, a builder lets BeginBlock write the shared part (frames,
 * unrefined 8x8 fields, cross-check output, settings) and then adds what only its own pass has.
 * Each Put call is given two destinations for a buffer, its own entry and the matching one in the
 * block's tail. Frame pointers are dereferenced without a test, so they must have been checked
 * before.
 */
#include "engine/mvr/mvr_param_block.h"

#include <algorithm>
#include <iterator>

#include "engine/jorv/run_buffers.h"
#include "zox/os/log.h"
#include "zox/types.h"

namespace zod::hw::mvr {
namespace {

// Converts to the linear form first, so a format and its non-linear variants get the same code.
// NV12 and NV21, which differ only in the order of the chroma bytes, share one too. An unlisted
// format yields JORV_FORMAT_OTHER, not a failure.
JorvFormat FormatCode(image_fmt_t fmt) {
  switch (image_fmt_to_linear(fmt)) {
    case IMAGE_FMT_NV12:
    case IMAGE_FMT_NV21:
      return JORV_FORMAT_NV12;
    case IMAGE_FMT_NV12_Y:
    case IMAGE_FMT_NV21_Y:
      return JORV_FORMAT_LUMA;
    default:
      return JORV_FORMAT_OTHER;
  }
}

// Takes the format from `prev` alone, so `next` must have the same one.
void PutFrames(const image_t& prev, const image_t& next, JorvmvrParam& block) {
  block.format = FormatCode(prev.fmt_desc.fmt);
  block.is_brel = image_fmt_is_brel(prev.fmt_desc.fmt);
  Put(prev, block.prev, block.tail.prev);
  Put(next, block.next, block.tail.next);
  block.prev.extra_rows = block.next.extra_rows = 0;  // this engine never looks for the chroma
}

int32_t PutConfig(const MvrConfig& config, JorvmvrParam& block) {
  if (!GetMvSizeCode(config.mv_comp_byte_width, block.mv_size)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Failed to get Mv size selection\n");
  }
  // The casts keep 16 bits, so each dimension must be at most 65535; 65544 would arrive as 8.
  block.width = static_cast<uint16_t>(config.width);
  block.height = static_cast<uint16_t>(config.height);

  block.cross_check32 = {config.xchk32_l1_norm_scale, config.xchk32_thr_offset};
  block.cross_check8 = {config.xchk8_l1_norm_scale, config.xchk8_thr_offset};
  block.refine32_unreliable_cost = config.ref32_unrel_fixed_cost;
  block.refine32_border_cost = config.ref32_border_fixed_cost;
  block.refine32_length_cost = config.ref32_mv_mag_cost_scale;
  block.refine32_deviation_cost = config.ref32_mv_bias_cost_scale;
  block.refine8_unreliable_cost = config.ref8_unrel_fixed_cost;
  block.refine8_border_cost = config.ref8_border_fixed_cost;
  block.refine8_length_cost = config.ref8_mv_mag_cost_scale;
  block.refine8_deviation_cost = config.ref8_mv_bias_cost_scale;

  block.stats_enable = config.stats_en;
  block.reliable_check_threshold = config.reliable_check_threshold;
  block.reliable_check_shift = config.reliable_check_shift_amount;
  block.start_interp_mv_magnitude = config.start_interp_mv_mag;

  block.engine_switch0 = config.engine_switches[0];
  block.engine_switch1 = config.engine_switches[1];
  block.engine_option = config.engine_option;
  std::copy(std::begin(config.engine_settings), std::end(config.engine_settings), block.engine_settings);
  std::copy(std::begin(config.engine_limits), std::end(config.engine_limits), block.engine_limits);
  std::copy(std::begin(config.engine_extras), std::end(config.engine_extras), block.engine_extras);
  block.constant_one = 1;
  std::fill(std::begin(block.constant_ones), std::end(block.constant_ones), 1);
  return ZOX_OK;
}

// Starts a block with what both passes have.
template <class In, class Out>
int32_t BeginBlock(JorvmvrPass pass, PassId request, const In& in, const Out& out, JorvmvrParam& block) {
  // PreparePassImpl declares the block without an initializer. Clearing it here makes whatever a
  // pass leaves out, such as the statistics buffer without stats_en, reach the engine as zero.
  block = {};
  block.pass = pass;
  // Looks at the whole request, not at `pass`: with kBoth, the blocks of both passes carry the
  // flag.
  block.both_passes = request == PassId::kBoth;
  PutFrames(*in.prev, *in.next, block);
  Put(in.mv8.fw, block.forward8, block.tail.forward8);
  Put(in.mv8.bw, block.backward8, block.tail.backward8);
  Put(out.xchk, block.cross_check_out, block.tail.cross_check_out);
  if (in.config.stats_en) Put(out.stats, block.stats, block.tail.stats);
  return PutConfig(in.config, block);
}

void PutOutputFields(const MvrMvBidir& fields, JorvmvrParam& block) {
  Put(fields.fw, block.forward_out, block.tail.forward_out);
  Put(fields.bw, block.backward_out, block.tail.backward_out);
}

}  // namespace

int32_t BuildPass1Block(const MvrInParams& in, const MvrOutParams& out, JorvmvrParam& block) {
  if (const int32_t status = BeginBlock(JORVMVR_PASS_1, in.pass, in.pass1, out.pass1, block)) return status;
  PutOutputFields(out.pass1.mv32, block);
  return ZOX_OK;
}

int32_t BuildPass2Block(const MvrInParams& in, const MvrOutParams& out, JorvmvrParam& block) {
  if (const int32_t status = BeginBlock(JORVMVR_PASS_2, in.pass, in.pass2, out.pass2, block)) return status;
  block.full_size = in.pass2.full_res;
  // Read from pass 2's own inputs even with kBoth. Nothing here links them to the outputs of pass
  // 1, so the caller has to name the same buffers in both places.
  Put(in.pass2.mv32.fw, block.forward32, block.tail.forward32);
  Put(in.pass2.mv32.bw, block.backward32, block.tail.backward32);
  Put(in.pass2.xchk, block.cross_check_in, block.tail.cross_check_in);
  PutOutputFields(out.pass2.mv8, block);
  Put(out.pass2.results, block.records_out, block.tail.records_out);
  return ZOX_OK;
}

// Stops at the first failure and doesn't take back a pass 1 that was already handed over. With
// kPass2 the first entry is skipped and a single block is built.
int32_t PreparePassImpl(uintptr_t handle, const MvrInParams& in, const MvrOutParams& out) {
  const struct {
    int32_t number;
    bool requested;
    decltype(&BuildPass1Block) build;
  } passes[] = {{1, RunsPass1(in.pass), BuildPass1Block}, {2, RunsPass2(in.pass), BuildPass2Block}};

  for (const auto& pass : passes) {
    if (!pass.requested) continue;
    JorvmvrParam block;
    if (pass.build(in, out, block) != ZOX_OK) {
      return ZOX_FAIL(ZOX_FAILED, "%s: Failed to get Mvr engine algo info for pass %d\n", pass.number);
    }
    // Only BuildPass2Block sets full_size, so pass 1 hands over the zero left by the clearing in
    // BeginBlock.
    if (const int32_t ret = nJorvmvrWrapper_Prepare(handle, &block, block.full_size)) {
      return ZOX_FAIL(ZOX_FAILED, "%s: Failed to prepare Mvr engine for pass %d, ret: %d\n", pass.number, ret);
    }
  }
  return ZOX_OK;
}

}  // namespace zod::hw::mvr
