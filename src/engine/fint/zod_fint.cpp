/*
 * Checks an interpolation or gradient request, translates it into the engine's own parameter
 * structures and passes it to fint_, which runs it. Both Process overloads finish their checks
 * before translating, so the conversion helpers dereference records and images without testing
 * them. The members of mc_config reach the engine with each run, while the candidate count and
 * fifo depth wait in ctrls_ from SetCtrls until an interpolation picks them up. A successful Init
 * must come before SetCtrls and Process, which otherwise fail without touching fint_.
 */
#include "engine/fint/zod_fint.h"

#include <algorithm>

#include "algo/core/mv_array.h"
#include "jorv.h"
#include "zox/os/log.h"
#include "zox/types.h"

namespace zod::fint {
namespace {

using MvInterp = zod_algo_mv_interp_out_t;

// Used where no vector field can tell the block size: for gradient runs and for an interpolation
// without records.
constexpr int32_t kDefaultBlkSize = 8;
constexpr uint32_t kLastAlgoImgFormat = 1;

zod_buf_prop_t ToBufProp(const hw::BufProp& prop) { return {.size = prop.size, .alignment = prop.align}; }
hw::BufDesc ToHwBuf(const zod_buf_desc_t& buf) { return {buf.address, buf.size}; }

// 0 for an unknown format. Maps count as 8-bit vectors: two bytes per block.
uint32_t MvCompByteWidth(const zod_algo_mv_desc_t& desc) {
  if (desc.format == kMvFormat8) return 1;
  return desc.format == kMvFormat16 ? 2 : 0;
}

// The engine takes one set of black borders for all outputs. A copy of the previous frame carries
// none, so they come from the first interpolation that is no such copy, if there is one.
const MvInterp& ReferenceInterp(const InterpInParams& in) {
  // Falls back to record 0 when each record has left_equiv set, so the caller must have at least
  // one record and no null among them. With left_equiv of 1, 0, 0 the result is record 1.
  const auto* const end = in.mv_interp + in.num_interps;
  const auto* const found = std::find_if(in.mv_interp, end, [](const MvInterp* mv) { return !mv->left_equiv; });
  return found != end ? **found : *in.mv_interp[0];
}

// ---- Checks ----

int32_t CheckCtrls(const Ctrls& ctrls) {
  if (!ZodFint::Fint::NumCandSupported(ctrls.num_candidates)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Unsupported number of candidates %d\n", ctrls.num_candidates);
  }
  if (!ZodFint::Fint::PrefetchFifoDepthSupported(ctrls.prefetch_fifo_depth)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Unsupported prefetch fifo depth %d\n", ctrls.prefetch_fifo_depth);
  }
  return ZOX_OK;
}

// A template because interpolation and gradient inputs are unrelated structs that share these
// member names. Later steps dereference all three pointers without a test.
template <class In>
int32_t CheckNullInputs(const In& in) {
  if (in.mc_config == nullptr) return ZOX_FAIL(ZOX_NULL_ARG, "%s: Null mc config\n");
  if (in.prev == nullptr || in.next == nullptr) return ZOX_FAIL(ZOX_NULL_ARG, "%s: Null input frame\n");
  return ZOX_OK;
}

// Indexes mv_interp up to num_interps, so the count must already be known to be at most
// kMaxInterps.
int32_t CheckNullInterps(const InterpInParams& in) {
  for (uint32_t i = 0; i < in.num_interps; ++i) {
    if (in.mv_interp[i] == nullptr) return ZOX_FAIL(ZOX_NULL_ARG, "%s: Null mv_interp at index %d\n", i);
  }
  return ZOX_OK;
}

// Leaves the format out on purpose: the maps are always 8-bit, while the vectors beside them may
// be 16-bit.
bool SameGrid(const zod_algo_mv_desc_t& a, const zod_algo_mv_desc_t& b) {
  return a.width == b.width && a.height == b.height;
}

// The reference is the backward field of record 0. For record 0 itself only the forward comparison
// can therefore fail, and for later records both can. One shared descriptor is needed because a
// run has a single block size, which GetBlkSize derives from record 0 alone.
int32_t CheckMetadata(const MvInterp& interp, const zod_algo_mv_desc_t& reference) {
  for (const zod_algo_mv_desc_t& desc : {interp.mv.backward.desc, interp.mv.forward.desc}) {
    if (MvCompByteWidth(desc) == 0) return ZOX_FAIL(ZOX_FAILED, "%s: Invalid mv format\n");
    if (desc != reference) return ZOX_FAIL(ZOX_FAILED, "%s: Mv descriptor not consistent with reference\n");
  }
  if (interp.blend_map.desc.format != kMvFormat8) return ZOX_FAIL(ZOX_FAILED, "%s: Invalid blend factors format\n");
  if (!SameGrid(interp.blend_map.desc, reference)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Blend factors descriptor not consistent with mv descriptor\n");
  }
  if (interp.fb_map.desc.format != kMvFormat8) return ZOX_FAIL(ZOX_FAILED, "%s: Invalid lf factors format\n");
  if (!SameGrid(interp.fb_map.desc, reference)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Lf factors descriptor not consistent with mv descriptor\n");
  }
  return ZOX_OK;
}

bool SameBox(const black_border_coords_t& a, const black_border_coords_t& b) {
  return a.top == b.top && a.bottom == b.bottom && a.left == b.left && a.right == b.right;
}

// Compares what the engine takes once per run. The boxes must match even if both records have
// valid at 0.
bool AgreeOnBorders(const zod_algo_pair_meta_t& a, const zod_algo_pair_meta_t& b) {
  return a.valid == b.valid && SameBox(a.bb_box, b.bb_box) && SameBox(a.bb_outer_box, b.bb_outer_box) &&
         a.grad_filter_mode == b.grad_filter_mode;
}

int32_t CheckInterpInParams(const InterpInParams& in) {
  // The order of these checks matters: the count bounds the array accesses, the null checks allow
  // the records to be dereferenced, and only then are their contents compared. With no records the
  // loops do nothing and mv_interp[0] is not read.
  if (in.num_interps > kMaxInterps) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Invalid number of interpolations %d specified\n", in.num_interps);
  }
  if (CheckNullInputs(in) || CheckNullInterps(in))
    return ZOX_FAIL(ZOX_NULL_ARG, "%s: Received NULL input parameters\n");
  for (uint32_t i = 0; i < in.num_interps; ++i) {
    if (CheckMetadata(*in.mv_interp[i], in.mv_interp[0]->mv.backward.desc)) {
      return ZOX_FAIL(ZOX_FAILED, "%s: Received invalid metadata parameters\n");
    }
  }
  for (uint32_t i = 0; i < in.num_interps; ++i) {
    const MvInterp& interp = *in.mv_interp[i];
    // Records with left_equiv set are exempt, since their borders are not used. With left_equiv of
    // 1, 0, 0, record 1 is the reference, record 2 must agree with it and record 0 may hold
    // anything.
    if (!interp.left_equiv && !AgreeOnBorders(interp.meta, ReferenceInterp(in).meta)) {
      return ZOX_FAIL(ZOX_FAILED, "%s: Invalid black border specifications\n");
    }
  }
  return ZOX_OK;
}

// Relies on CheckInterpInParams having bounded num_interps. Slots beyond that count may be null.
int32_t CheckInterpOutParams(const InterpOutParams& out, uint32_t num_interps) {
  for (uint32_t i = 0; i < num_interps; ++i) {
    if (out.output[i] == nullptr) {
      ZOX_ERROR("%s: Null output frame at index %d\n", i);
      return ZOX_FAIL(ZOX_NULL_ARG, "%s: Received NULL output parameters\n");
    }
  }
  return ZOX_OK;
}

int32_t CheckInterpParams(const InterpInParams& in, const InterpOutParams& out) {
  // The status is passed on rather than flattened to ZOX_FAILED, so a null argument stays
  // distinguishable for the caller of Process.
  if (const int32_t status = CheckInterpInParams(in)) {
    return ZOX_FAIL(status, "%s: Invalid interpolation input parameters\n");
  }
  if (const int32_t status = CheckInterpOutParams(out, in.num_interps)) {
    return ZOX_FAIL(status, "%s: Invalid interpolation output parameters\n");
  }
  return ZOX_OK;
}

int32_t CheckGradImage(const zod_algo_img_desc_t& desc, const image_t& frame) {
  if (desc.format > kLastAlgoImgFormat) return ZOX_FAIL(ZOX_FAILED, "%s: Unsupported format %ld\n", desc.format);
  // The division rounds down. With a cell of 4, a 1920x1080 frame needs a 480x270 gradient image,
  // and so does one 1083 rows high.
  const uint32_t width = frame.fmt_desc.width / kJorvfrcGradientCell;
  const uint32_t height = frame.fmt_desc.height / kJorvfrcGradientCell;
  if (desc.dim.width != width || desc.dim.height != height) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Invalid gradient image dimensions %dx%d, expected dimensions: %dx%d\n",
                    desc.dim.width, desc.dim.height, width, height);
  }
  return ZOX_OK;
}

int32_t CheckGradOutParams(const GradOutParams& out, const image_t& frame) {
  if (out.grad_fw == nullptr || out.grad_bw == nullptr) {
    ZOX_ERROR("%s: Null output gradient\n");
    return ZOX_FAIL(ZOX_NULL_ARG, "%s: Received NULL output parameters\n");
  }
  if (CheckGradImage(out.grad_fw->desc, frame)) return ZOX_FAIL(ZOX_FAILED, "%s: Invalid gradient forward image\n");
  if (CheckGradImage(out.grad_bw->desc, frame)) return ZOX_FAIL(ZOX_FAILED, "%s: Invalid gradient backward image\n");
  return ZOX_OK;
}

int32_t CheckGradParams(const GradInParams& in, const GradOutParams& out) {
  // This has to come first, because the output check below dereferences in.prev to learn the
  // expected size.
  if (const int32_t status = CheckNullInputs(in)) {
    ZOX_ERROR("%s: Received NULL input parameters\n");
    return ZOX_FAIL(status, "%s: Invalid gradient input parameters\n");
  }
  if (const int32_t status = CheckGradOutParams(out, *in.prev)) {
    return ZOX_FAIL(status, "%s: Invalid gradient output parameters\n");
  }
  return ZOX_OK;
}

// ---- From the algorithm's records to the engine's terms ----

// Each unit of the box becomes `scale` pixels. What overflows stays outside every frame.
hw::fint::BorderBox ScaleBox(const black_border_coords_t& box, int64_t scale) {
  // The products are formed in 64 bits and clamped, so a large box or scale cannot wrap round to a
  // coordinate inside the frame.
  const auto fit = [](int64_t value) { return static_cast<int32_t>(std::clamp<int64_t>(value, INT32_MIN, INT32_MAX)); };
  const auto first = [&](int64_t unit) { return fit(unit * scale); };
  // Bottom and right are inclusive, so the last pixel of a unit is one before the start of the
  // next. With a scale of 4, a box from unit 2 to unit 5 covers pixels 8 to 23.
  const auto last = [&](int64_t unit) { return fit((unit + 1) * scale - 1); };
  return {first(box.top), last(box.bottom), first(box.left), last(box.right)};
}

// An element is two components, so a 16-bit vector takes 4 bytes and an 8-bit one or a map entry
// takes 2. The stride comes from the fixed kMvRowElements and not from the field's width, so rows
// of a narrow field are padded.
hw::MetaBuf ToMetaBuf(const zod_algo_mv_t& field) {
  const uint32_t element_bytes = 2 * MvCompByteWidth(field.desc);
  return {reinterpret_cast<uintptr_t>(field.arrays.level[0].data),
          MvArrDescGetSize(element_bytes, field.desc.width, field.desc.height), element_bytes * kMvRowElements};
}

hw::MetaBuf ToMetaBuf(const zod_algo_img_t& image) {
  return {reinterpret_cast<uintptr_t>(image.frame.luma), image.desc.dim.luma_size, image.desc.dim.stride};
}

// The component width is read from the backward field and stands for the forward one too, which
// holds because CheckMetadata has compared both with the same reference.
hw::fint::FintInterpRecord ToRecord(const MvInterp& interp) {
  return {.phase = static_cast<uint32_t>(interp.interp_pos),
          .lf_phase = static_cast<uint32_t>(interp.interp_pos_lfb),
          .mv_fw = ToMetaBuf(interp.mv.forward),
          .mv_bw = ToMetaBuf(interp.mv.backward),
          .mv_comp_byte_width = MvCompByteWidth(interp.mv.backward.desc),
          .blend_map = ToMetaBuf(interp.blend_map),
          .fallback_map = ToMetaBuf(interp.fb_map)};
}

// Empty fields give the block size 0, which the adapter refuses.
int32_t GetBlkSize(const InterpInParams& in, int32_t& blk_size) {
  // A frame 1920 wide with 240 columns gives blocks of 8, while 7 columns are refused because of
  // the remainder of 2. The test for 0 columns also guards both divisions. Record 0 is read here,
  // so there must be one.
  const uint32_t columns = in.mv_interp[0]->mv.backward.desc.width;
  const uint32_t width = in.prev->fmt_desc.width;
  if (columns != 0 && width % columns != 0) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Image width not divisible by motion vector width\n");
  }
  blk_size = columns != 0 ? static_cast<int32_t>(width / columns) : 0;
  return ZOX_OK;
}

int32_t GetInterpHwCtrls(const InterpInParams& in, const Ctrls& ctrls, hw::fint::InterpInParams& hw_in) {
  // The gains, the gradient option and the controls apply with or without records; the rest is
  // derived from the records.
  hw_in.weight_gain = in.mc_config->interp.weight_gain;
  hw_in.gradient_gain = in.mc_config->interp.grad_gain;
  hw_in.gradient_option = in.mc_config->interp.fint_grad_setting;
  hw_in.num_candidates = ctrls.num_candidates;
  hw_in.prefetch_fifo_depth = ctrls.prefetch_fifo_depth;
  hw_in.blk_size = kDefaultBlkSize;
  // Without records there is no reference and no grid to read, so the default block size and the
  // initial border values of hw_in stay as they are.
  if (in.num_interps == 0) return ZOX_OK;

  const zod_algo_pair_meta_t& meta = ReferenceInterp(in).meta;
  const int32_t scale = in.bb_scale != 0 ? in.bb_scale : 1;
  hw_in.bb_en = meta.valid != 0;
  hw_in.bb_inner = ScaleBox(meta.bb_box, scale);
  hw_in.bb_outer = ScaleBox(meta.bb_outer_box, scale);
  hw_in.grad_filter_en = meta.grad_filter_mode != 0;
  // Overwrites the default block size set above.
  if (GetBlkSize(in, hw_in.blk_size)) return ZOX_FAIL(ZOX_FAILED, "%s: Failed to get block size\n");
  return ZOX_OK;
}

int32_t GetInterpHwInParams(const InterpInParams& in, const Ctrls& ctrls, hw::fint::InterpInParams& hw_in) {
  if (GetInterpHwCtrls(in, ctrls, hw_in)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Failed to get interpolation hardware controls\n");
  }
  hw_in.prev = in.prev;
  hw_in.next = in.next;
  // Fills the slots from 0 without gaps, in the order of the caller's records, so that record i
  // belongs to output i.
  for (uint32_t i = 0; i < in.num_interps; ++i) hw_in.record[i] = ToRecord(*in.mv_interp[i]);
  hw_in.num_interps = in.num_interps;
  hw_in.stats_en = in.stats_en;
  return ZOX_OK;
}

}  // namespace

zod_buf_prop_t ZodFint::GetConfigBufProp() { return ToBufProp(Fint::GetConfigBufProp()); }

zod_buf_prop_t ZodFint::GetStatsBufProp() { return ToBufProp(Fint::GetStatsBufProp()); }

int32_t ZodFint::Init() {
  const int32_t status = fint_.Init();
  // A repeated Init that fails clears the flag again, which blocks SetCtrls and Process. Neither
  // outcome resets ctrls_, so earlier controls carry over.
  initialized_ = status == ZOX_OK;
  return status;
}

int32_t ZodFint::RegisterBuf(const zod_buf_desc_t& buf) { return fint_.RegisterBuf(ToHwBuf(buf)); }

int32_t ZodFint::Acquire(const zod_buf_desc_t& config_buf) { return fint_.Acquire(ToHwBuf(config_buf)); }

int32_t ZodFint::SetCtrls(const Ctrls& ctrls) {
  if (!initialized_) return ZOX_FAILED;
  if (CheckCtrls(ctrls)) return ZOX_FAIL(ZOX_FAILED, "%s: Invalid interpolation ctrls\n");
  // Only stored here; the engine sees them with the next interpolation.
  ctrls_ = ctrls;
  return ZOX_OK;
}

int32_t ZodFint::Process(hw::ProcMode mode, const InterpInParams& in, const InterpOutParams& out,
                         const hw::fint::ProcOpts& opts) {
  if (!initialized_) return ZOX_FAILED;
  // Returned unchanged so that a null argument keeps its own status. The translation below depends
  // on this check having passed.
  if (const int32_t status = CheckInterpParams(in, out)) return status;
  hw::fint::InterpInParams hw_in;
  if (GetInterpHwInParams(in, ctrls_, hw_in)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Failed to get interp hardware input parameters\n");
  }
  hw::fint::InterpOutParams hw_out;
  // Only the first num_interps outputs were checked for null, so no more than those are copied.
  std::copy_n(out.output, in.num_interps, hw_out.output);
  // Passed along even when stats_en is false; the flag in hw_in tells whether statistics are
  // wanted.
  hw_out.stats = ToHwBuf(out.stats);
  return fint_.Process(mode, hw_in, hw_out, opts);
}

int32_t ZodFint::Process(hw::ProcMode mode, const GradInParams& in, const GradOutParams& out,
                         const hw::fint::ProcOpts& opts) {
  if (!initialized_) return ZOX_FAILED;
  if (const int32_t status = CheckGradParams(in, out)) return status;
  // A gradient run has no vector field to derive a block size from and does not use ctrls_.
  const hw::fint::GradInParams hw_in = {.gradient_option = in.mc_config->interp.fint_grad_setting,
                                        .blk_size = kDefaultBlkSize,
                                        .prev = in.prev,
                                        .next = in.next,
                                        .stats_en = in.stats_en};
  const hw::fint::GradOutParams hw_out = {
      .grad_fw = ToMetaBuf(*out.grad_fw), .grad_bw = ToMetaBuf(*out.grad_bw), .stats = ToHwBuf(out.stats)};
  return fint_.Process(mode, hw_in, hw_out, opts);
}

}  // namespace zod::fint
