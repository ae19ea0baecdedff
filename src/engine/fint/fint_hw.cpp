/*
 * Checks a request to the FINT engine, flushes the data cache over its buffers and starts the run.
 * Process first asks the adapter base whether its state allows a run; PrepareRun then validates
 * the request, flushes what ProcOpts selects and has the parameter block built and handed to the
 * engine, and StartRun comes last. The checks run in order of dependence: later ones dereference
 * images and divide by block sizes that earlier ones have accepted. Interpolation and gradient
 * runs share this path through overloads of the checks and flushes.
 */
#include "engine/fint/fint_hw.h"

#include "engine/fint/fint_param_block.h"
#include "engine/jorv/engine_impl.h"
#include "engine/jorv/run_buffers.h"
#include "jorv.h"
#include "zox/memory/align.h"
#include "zox/os/log.h"
#include "zox/types.h"

namespace zod::hw::fint {
namespace {

// The constructor passes this table to the Adapter base. Preparing a run is not in it:
// fint_param_block.cpp calls nJorvfrcWrapper_Prepare directly.
constexpr EngineLibrary kLibrary = {
    .name = "Fint",
    .wait_name = "Wait",
    .checks_null_config_buf = false,
    .config_buf_size = u32JorvfrcWrapper_GetConfigBuffSize,
    .alloc = hJorvfrcWrapper_AllocJorvfrc,
    .free = nJorvfrcWrapper_FreeJorvfrc,
    .register_buf = nJorvfrcWrapper_MetaBuf_Register,
    .update = nJorvfrcWrapper_Update,
    .wait = nJorvfrcWrapper_Wait,
    .vote = nJorvfrcWrapper_VoteforClkBw_2,
    .vote_low_power = nJorvfrcWrapper_VoteforLPM,
};

constexpr uint32_t kMinWidth = 160;
constexpr uint32_t kMinHeight = 64;
constexpr uint32_t kStrideAlignSamples = 256;
constexpr int32_t kMaxPrefetchFifoDepth = 256;
// Both demanded by CheckStats and reported by GetStatsBufProp, so a buffer sized from the latter
// passes the former.
constexpr uint32_t kStatsSize = 0x80000;
constexpr uint32_t kMapElementBytes = 2;

// Behind both the public GetImageLimits and the checks of Process, so a caller who allocates by
// the reported limits is judged by the same numbers. On failure the limits in the pair are left as
// constructed, so the status has to be looked at first.
std::pair<int32_t, ImageLimits> GetImageLimitsCommon(image_fmt_t fmt, int32_t blk_size) {
  ImageLimits limits;
  if (!Fint::BlkSizeSupported(blk_size)) return {ZOX_FAIL(ZOX_FAILED, "%s: Unsupported block size\n"), limits};
  if (!Fint::FmtSupported(fmt)) return {ZOX_FAIL(ZOX_FAILED, "%s: Unsupported format\n"), limits};
  limits.min_width = kMinWidth;
  limits.min_height = kMinHeight;
  limits.max_width = limits.max_height = kJorvfrcMaxFrameSize;
  limits.width_align = limits.height_align = limits.scanline_align = blk_size;
  // P010 keeps each sample in two bytes, so 256 samples make an alignment of 512 bytes there and
  // 256 bytes for the 8-bit formats.
  limits.stride_align = kStrideAlignSamples * (image_fmt_to_linear(fmt) == IMAGE_FMT_P010 ? 2 : 1);
  limits.addr_align = kEngineAddrAlign;
  return {ZOX_OK, limits};
}

// ---- Checks of both modes ----

// The elements of a field or map.
struct Grid {
  uint32_t columns;
  uint32_t rows;
};

// Cells are counted by whole division: a 1920x1088 frame has 120 by 68 elements at block size 16.
// A partial cell at an edge would not be counted, and cell_size must not be zero.
Grid GridOf(const image_t& frame, uint32_t cell_size) {
  return {frame.fmt_desc.width / cell_size, frame.fmt_desc.height / cell_size};
}

// Adds a stride rule to the general buffer check: the stride has to equal that of `reference`. A
// buffer passed as its own reference meets this rule trivially, which is how the first of a group
// is checked.
int32_t CheckMetaDataBuf(const FintMetaBuf& buf, Grid grid, uint64_t element_bytes, const FintMetaBuf& reference) {
  if (const int32_t status = hw::CheckMetaDataBuf(buf, grid.columns * element_bytes, grid.rows)) return status;
  if (buf.stride != reference.stride) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Metadata buffer stride mismatches reference stride\n");
  }
  return ZOX_OK;
}

// Called only when the request enables statistics; otherwise the descriptor may stay empty.
int32_t CheckStats(const BufDesc& stats) {
  if (stats.addr == 0) return ZOX_FAIL(ZOX_FAILED, "%s: Null stats buffer\n");
  if (!zox::IsAligned(stats.addr, kEngineAddrAlign) || stats.size < kStatsSize) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Provided stats buffer does not satisfy required buffer properties\n");
  }
  return ZOX_OK;
}

// The limits are taken from the format of `prev` alone, which is why the two images are compared
// with each other first. Later checks dereference `prev` without a null test and rely on this one
// having passed.
int32_t CheckInputImages(const image_t* prev, const image_t* next, int32_t blk_size) {
  if (prev == nullptr || next == nullptr) return ZOX_FAIL(ZOX_FAILED, "%s: Null images\n");
  if (const int32_t status = CheckImagesAlike(__func__, *prev, *next)) return status;
  const auto [status, limits] = GetImageLimitsCommon(prev->fmt_desc.fmt, blk_size);
  if (status != ZOX_OK) return ZOX_FAIL(status, "%s: Failed to get image limits\n");
  return CheckImagesAccepted(__func__, limits, *prev, *next);
}

// ---- Checks of an interpolation ----

// An inverted box is legal: that is how an all-black frame is described.
bool LiesInFrame(const BorderBox& box, const image_fmt_desc_t& frame) {
  // Box edges are inclusive, so the last legal value is one less than the size: 1919 for a width
  // of 1920. The sign is tested before the cast, which would turn -1 into a huge unsigned number.
  const auto below = [](int32_t value, uint32_t end) { return value >= 0 && static_cast<uint32_t>(value) < end; };
  return below(box.top, frame.height) && below(box.bottom, frame.height) && below(box.left, frame.width) &&
         below(box.right, frame.width);
}

// Reads the frame size through in.prev, so the input images must have been checked before.
int32_t CheckBlackBorders(const InterpInParams& in) {
  if (!LiesInFrame(in.bb_inner, in.prev->fmt_desc)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Invalid black border parameters provided\n");
  }
  if (!LiesInFrame(in.bb_outer, in.prev->fmt_desc)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Invalid black border outer parameters provided\n");
  }
  return ZOX_OK;
}

// The boxes are examined only if borders are enabled, so a caller without borders can leave them
// unset.
int32_t CheckInterpCtrls(const InterpInParams& in) {
  if (in.bb_en && CheckBlackBorders(in)) return ZOX_FAIL(ZOX_FAILED, "%s: Invalid black border controls\n");
  return ZOX_OK;
}

// Compares each record with record 0, which is compared with itself. The blocks of one round share
// a single vector size, and the buffers of one kind share a stride.
int32_t CheckInterpRecord(const FintInterpRecord& record, const FintInterpRecord& first, Grid grid) {
  if (record.mv_comp_byte_width != first.mv_comp_byte_width) {
    return ZOX_FAIL(ZOX_FAILED, "%s: mv_comp_byte_width must match across an interpolation round\n");
  }
  // A vector is an x and a y: with 2 bytes for each component it takes 4, so a row of 120 blocks
  // needs 480 bytes.
  const uint64_t vector_bytes = uint64_t{2} * record.mv_comp_byte_width;
  if (CheckMetaDataBuf(record.mv_fw, grid, vector_bytes, first.mv_fw)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Invalid forward motion vector field\n");
  }
  // Measured against this record's own forward field, which has just been matched to the first
  // record's. Thus the vector fields of both directions have one stride throughout the round.
  if (CheckMetaDataBuf(record.mv_bw, grid, vector_bytes, record.mv_fw)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Invalid backward motion vector field\n");
  }
  if (CheckMetaDataBuf(record.blend_map, grid, kMapElementBytes, first.blend_map)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Invalid blend map\n");
  }
  if (CheckMetaDataBuf(record.fallback_map, grid, kMapElementBytes, first.fallback_map)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Invalid fallback map\n");
  }
  return ZOX_OK;
}

// The order matters: the block size is settled before GridOf divides by it, and the images before
// the border check and the grid read in.prev.
int32_t CheckInterpInParams(const InterpInParams& in) {
  if (!Fint::BlkSizeSupported(in.blk_size)) return ZOX_FAIL(ZOX_FAILED, "%s: Invalid block size %d\n", in.blk_size);
  if (CheckInputImages(in.prev, in.next, in.blk_size)) return ZOX_FAIL(ZOX_FAILED, "%s: Invalid input images\n");
  if (CheckInterpCtrls(in)) return ZOX_FAIL(ZOX_FAILED, "%s: Invalid interpolation controls\n");
  // Has to precede the loop, because `record` holds only kMaxInterps entries; the output loop
  // relies on this bound as well.
  if (in.num_interps > kMaxInterps) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Invalid number of interpolations %d requested\n", in.num_interps);
  }
  for (uint32_t i = 0; i < in.num_interps; ++i) {
    if (CheckInterpRecord(in.record[i], in.record[0], GridOf(*in.prev, in.blk_size))) {
      return ZOX_FAIL(ZOX_FAILED, "%s: Invalid single interpolation input parameters at index %d\n", i);
    }
  }
  return ZOX_OK;
}

// An output must have the input's size and the same linear format, but it may differ from the
// input in being BREL or linear.
int32_t CheckOutputImage(const image_t* output, const image_t* first_output, const InterpInParams& in) {
  if (output == nullptr || first_output == nullptr) return ZOX_FAIL(ZOX_FAILED, "%s: Null output image\n");
  const image_fmt_desc_t& desc = output->fmt_desc;
  const image_fmt_desc_t& input = in.prev->fmt_desc;
  if (desc.width != input.width) return ZOX_FAIL(ZOX_FAILED, "%s: Output image width mismatches input\n");
  if (desc.height != input.height) return ZOX_FAIL(ZOX_FAILED, "%s: Output image height mismatches input\n");
  if (image_fmt_to_linear(desc.fmt) != image_fmt_to_linear(input.fmt)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Invalid output image format based on provided input image format\n");
  }
  // The parameter block has one output layout for the whole round, taken from output 0, so mixed
  // formats could not be expressed.
  if (desc.fmt != first_output->fmt_desc.fmt) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Output formats must match across interpolation rounds\n");
  }
  const auto [status, limits] = GetImageLimitsCommon(desc.fmt, in.blk_size);
  if (status != ZOX_OK) return ZOX_FAIL(status, "%s: Failed to get image limits\n");
  if (!EngineAccepts(limits, *output)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Provided output frame not compatible with the image limits\n");
  }
  return ZOX_OK;
}

// Must run after CheckInterpInParams, which bounds num_interps and makes sure that in.prev can be
// read.
int32_t CheckInterpOutParams(const InterpInParams& in, const InterpOutParams& out) {
  for (uint32_t i = 0; i < in.num_interps; ++i) {
    if (CheckOutputImage(out.output[i], out.output[0], in)) {
      ZOX_ERROR("%s: Invalid output image\n");
      return ZOX_FAIL(ZOX_FAILED, "%s: Invalid single interpolation output parameters at index %d\n", i);
    }
  }
  if (in.stats_en && CheckStats(out.stats)) return ZOX_FAIL(ZOX_FAILED, "%s: Invalid stats buffer\n");
  return ZOX_OK;
}

int32_t CheckProcParams(const InterpInParams& in, const InterpOutParams& out) {
  if (CheckInterpInParams(in)) return ZOX_FAIL(ZOX_FAILED, "%s: Invalid interpolation input parameters\n");
  if (CheckInterpOutParams(in, out)) return ZOX_FAIL(ZOX_FAILED, "%s: Invalid interpolation output parameters\n");
  return ZOX_OK;
}

// ---- Checks of a gradient run ----

int32_t CheckGradInParams(const GradInParams& in) {
  if (!Fint::BlkSizeSupported(in.blk_size)) return ZOX_FAIL(ZOX_FAILED, "%s: Invalid block size\n");
  if (CheckInputImages(in.prev, in.next, in.blk_size)) return ZOX_FAIL(ZOX_FAILED, "%s: Invalid input images\n");
  return ZOX_OK;
}

// The field has one element per gradient cell whatever the block size: with cells of 4x4 pixels, a
// 1920x1088 frame gives 480 by 272 one-byte elements.
int32_t CheckGradOutParams(const GradInParams& in, const GradOutParams& out) {
  const Grid grid = GridOf(*in.prev, kJorvfrcGradientCell);
  // The forward field is its own reference, so only its size and the general rules count here; the
  // backward field then has to share its stride.
  if (CheckMetaDataBuf(out.grad_fw, grid, 1, out.grad_fw)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Invalid forward gradient field\n");
  }
  if (CheckMetaDataBuf(out.grad_bw, grid, 1, out.grad_fw)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Invalid backward gradient field\n");
  }
  if (in.stats_en && CheckStats(out.stats)) return ZOX_FAIL(ZOX_FAILED, "%s: Invalid stats buffer\n");
  return ZOX_OK;
}

int32_t CheckProcParams(const GradInParams& in, const GradOutParams& out) {
  if (CheckGradInParams(in)) return ZOX_FAIL(ZOX_FAILED, "%s: Invalid gradient input parameters\n");
  if (CheckGradOutParams(in, out)) return ZOX_FAIL(ZOX_FAILED, "%s: Invalid gradient output parameters\n");
  return ZOX_OK;
}

// ---- Cache maintenance ----

void CleanCaches(const InterpInParams& in, const InterpOutParams& out, const ProcOpts& opts) {
  if (opts.clean_inputs) {
    for (const image_t* frame : {in.prev, in.next}) FlushCache(*frame);
  }
  // The option stands in the loop condition, so no record is visited when metadata cleaning is
  // off. Only the first num_interps records are flushed, since those are the ones that were
  // checked.
  for (uint32_t i = 0; opts.clean_metadata && i < in.num_interps; ++i) {
    const FintInterpRecord& record = in.record[i];
    for (const FintMetaBuf& buf : {record.mv_fw, record.mv_bw, record.blend_map, record.fallback_map}) FlushCache(buf);
  }
  for (uint32_t i = 0; opts.clean_outputs && i < in.num_interps; ++i) FlushCache(*out.output[i]);
  if (opts.clean_stats && in.stats_en) FlushCache(out.stats);
}

void CleanCaches(const GradInParams& in, const GradOutParams& out, const ProcOpts& opts) {
  if (opts.clean_inputs) {
    for (const image_t* frame : {in.prev, in.next}) FlushCache(*frame);
  }
  if (opts.clean_metadata) {
    // In this mode the metadata are what the engine writes, so clean_metadata covers the gradient
    // fields and clean_outputs has no effect.
    for (const FintMetaBuf& field : {out.grad_fw, out.grad_bw}) FlushCache(field);
  }
  if (opts.clean_stats && in.stats_en) FlushCache(out.stats);
}

// The part of Process, under its name, that lies between its state check and the start of the engine, in either mode.
template <class In, class Out>
int32_t PrepareRun(uintptr_t handle, const In& in, const Out& out, const ProcOpts& opts) {
  // The checks come first because the flushes dereference the images and use the buffer
  // descriptors. The flushes in turn come before the engine is prepared and started, while it is
  // not yet working on this request's memory.
  if (CheckProcParams(in, out)) return ZOX_FAIL_AS("Process", ZOX_FAILED, "%s: Invalid process parameters\n");
  CleanCaches(in, out, opts);
  if (const int32_t status = PrepareImplMain(handle, in, out)) {
    return ZOX_FAIL_AS("Process", status, "%s: Failed to prepare Fint engine\n");
  }
  return ZOX_OK;
}

}  // namespace

// Judged by the linear form, so a BREL format is accepted whenever its linear counterpart is.
bool Fint::FmtSupported(image_fmt_t fmt) {
  const image_fmt_t linear = image_fmt_to_linear(fmt);
  return linear == IMAGE_FMT_NV12 || linear == IMAGE_FMT_NV21 || linear == IMAGE_FMT_P010;
}

bool Fint::BlkSizeSupported(int32_t blk_size) { return blk_size == 8 || blk_size == 16; }

bool Fint::NumCandSupported(int32_t num_candidates) {
  return num_candidates == 1 || num_candidates == 5 || num_candidates == 9;
}

// Accepts the multiples of 32 from 0 to 256, both ends included; 48 is refused. The parameter
// block stores the depth in these units, so a remainder would be lost there.
bool Fint::PrefetchFifoDepthSupported(int32_t depth) {
  return depth >= 0 && depth <= kMaxPrefetchFifoDepth && depth % kPrefetchFifoUnit == 0;
}

std::pair<int32_t, ImageLimits> Fint::GetImageLimits(image_fmt_t fmt, int32_t blk_size) {
  return GetImageLimitsCommon(fmt, blk_size);
}

// The size is asked of the engine library at each call, while the statistics buffer has a fixed
// size.
BufProp Fint::GetConfigBufProp() { return {u32JorvfrcWrapper_GetConfigBuffSize(), kEngineAddrAlign}; }

BufProp Fint::GetStatsBufProp() { return {kStatsSize, kEngineAddrAlign}; }

Fint::Fint() : Adapter(kLibrary) {}

int32_t Fint::Process(ProcMode mode, const InterpInParams& in, const InterpOutParams& out, const ProcOpts& opts) {
  if (const int32_t status = CheckProcState()) return status;
  // Returns before the parameters are checked, so an empty request succeeds even with null images.
  // The block builder needs this as well, since it reads output 0 and record 0 unconditionally.
  if (in.num_interps == 0) return ZOX_OK;
  if (const int32_t status = PrepareRun(handle(), in, out, opts)) return status;
  return StartRun(mode);
}

// Has no count to test: a gradient run always handles one pair of frames.
int32_t Fint::Process(ProcMode mode, const GradInParams& in, const GradOutParams& out, const ProcOpts& opts) {
  if (const int32_t status = CheckProcState()) return status;
  if (const int32_t status = PrepareRun(handle(), in, out, opts)) return status;
  return StartRun(mode);
}

}  // namespace zod::hw::fint
