/*
 * Runs motion vector refinement in one or two passes on frames that are smaller than the
 * configured size by a pass-dependent factor. Process checks the adapter state, then the images
 * and fields of each requested pass, flushes the caches that the options select, builds the
 * parameter block through PreparePassImpl and starts the run. ShapeOf is the common source of
 * field sizes, both for the checks and for callers who ask through GetMetaDataShape. Pass 1 writes
 * the 32x32 vectors and a crosscheck field, the kinds of input that pass 2 takes beside the 8x8
 * vectors.
 */
#include "engine/mvr/mvr_hw.h"

#include "engine/jorv/engine_impl.h"
#include "engine/jorv/run_buffers.h"
#include "engine/mvr/mvr_param_block.h"
#include "jorv.h"
#include "zox/memory/align.h"
#include "zox/os/log.h"
#include "zox/types.h"

namespace zod::hw::mvr {
namespace {

constexpr EngineLibrary kLibrary = {
    .name = "Mvr",
    .wait_name = "Wait()",
    .checks_null_config_buf = true,
    .config_buf_size = u32JorvmvrWrapper_GetConfigBuffSize,
    .alloc = hJorvmvrWrapper_AllocJorvmvr,
    .free = nJorvmvrWrapper_FreeJorvmvr,
    .register_buf = nJorvmvrWrapper_MetaBuf_Register,
    .update = nJorvmvrWrapper_Update,
    .wait = nJorvmvrWrapper_Wait,
    .vote = nJorvmvrWrapper_VoteforClkBw_2,
    .vote_low_power = nJorvmvrWrapper_VoteforLPM,
};

constexpr uint32_t kBlockSize = 8;
constexpr uint32_t kCoarseBlockSize = 32;
// This and the maximum are at full resolution; GetImageLimitsCommon divides them by the downscale
// factor.
constexpr uint32_t kMinFrameSize = 160;
constexpr uint32_t kMaxFrameSize = 2048;
static_assert(kMaxFrameSize <= kJorvmvrMaxFrameSize, "the engine must run all that the limits admit");
constexpr uint32_t kFrameStrideAlign = 256;
constexpr uint32_t kMetaSizeAlign = 256;
constexpr int32_t kPass1DsFactor = 4;

// On failure the limits keep their default values, so a caller must look at the status first.
std::pair<int32_t, ImageLimits> GetImageLimitsCommon(image_fmt_t fmt, int32_t ds_factor) {
  ImageLimits limits;
  if (ds_factor != 1 && ds_factor != 2 && ds_factor != 4) {
    return {ZOX_FAIL(ZOX_FAILED, "%s: Unsupported downscale factor %d\n", ds_factor), limits};
  }
  if (!Mvr::ImageFmtSupported(fmt)) return {ZOX_FAIL(ZOX_FAILED, "%s: Unsupported format %d\n", fmt), limits};
  // A factor of 4 gives frames from 40 to 512 with dimensions in multiples of 2, and a factor of 1
  // gives 160 to 2048 in multiples of 8. Stride and address alignment concern memory and do not
  // shrink with the image.
  limits.min_width = limits.min_height = kMinFrameSize / ds_factor;
  limits.max_width = limits.max_height = kMaxFrameSize / ds_factor;
  limits.width_align = limits.height_align = kBlockSize / ds_factor;
  limits.stride_align = kFrameStrideAlign;
  limits.addr_align = kEngineAddrAlign;
  return {ZOX_OK, limits};
}

// In 64 bits, since the vector size of a request is only checked when its block is built.
struct Shape {
  uint64_t row_bytes;
  uint32_t rows;
};

Shape ShapeOf(MetaDataId id, uint32_t width, uint32_t height, uint32_t mv_comp_byte_width) {
  // Partial blocks at the edges count as whole ones. At 1920x1080 with 2-byte components, the 8x8
  // field has 240 elements of 4 bytes, so 960 bytes in each of 135 rows. The 32x32 field has 240
  // bytes in each of 34 rows, although 1080 / 32 is only 33.75.
  const auto grid = [&](uint32_t block_size, uint64_t element_bytes) {
    return Shape{zox::DivUp(width, block_size) * element_bytes, zox::DivUp(height, block_size)};
  };
  const uint64_t vector_bytes = uint64_t{2} * mv_comp_byte_width;
  switch (id) {
    case MetaDataId::kMv8x8:
      return grid(kBlockSize, vector_bytes);
    case MetaDataId::kMv32x32:
      return grid(kCoarseBlockSize, vector_bytes);
    case MetaDataId::kCrossCheck:
      return grid(kBlockSize, 1);
    case MetaDataId::kSad:
      return grid(kBlockSize, kJorvmvrRecordSize);
  }
  // Reached only by a value outside the cases above.
  return {0, 0};
}

// The total is rounded up to kMetaSizeAlign: 135 rows with a stride of 960 make 129600 bytes, so
// the buffer must have at least 129792.
int32_t CheckField(const MvrMetaBuf& field, MetaDataId id, const MvrConfig& config) {
  const Shape shape = ShapeOf(id, config.width, config.height, config.mv_comp_byte_width);
  return CheckMetaDataBuf(field, shape.row_bytes, shape.rows, kMetaSizeAlign);
}

int32_t CheckMvBidirGeneric(const MvrMvBidir& fields, MetaDataId id, const MvrConfig& config) {
  if (fields.fw.stride != fields.bw.stride) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Forward and backward motion vector fields must have matching strides\n");
  }
  if (CheckField(fields.fw, id, config)) return ZOX_FAIL(ZOX_FAILED, "%s: Invalid forward motion vector field\n");
  if (CheckField(fields.bw, id, config)) return ZOX_FAIL(ZOX_FAILED, "%s: Invalid backward motion vector field\n");
  return ZOX_OK;
}

// Address 0 passes the alignment test, so it is refused separately, unless the library wants no
// statistics memory at all.
bool IsStatsBufValid(const BufDesc& stats) {
  const BufProp prop = Mvr::GetStatsBufProp();
  return stats.size >= prop.size && zox::IsAligned(stats.addr, prop.align) && (stats.addr != 0 || prop.size == 0);
}

// The configuration holds the full-resolution size, while the images are ds_factor times smaller
// in both directions. A configured 1920x1080 means 480x270 images at a factor of 4.
int32_t CheckImages(const image_t* prev, const image_t* next, const MvrConfig& config, int32_t ds_factor) {
  if (prev == nullptr || next == nullptr) return ZOX_FAIL(ZOX_FAILED, "%s: Null images\n");
  // The factors in use are 1, 2 and 4, so multiples of 8 make the divisions below exact.
  if (!zox::IsAligned(config.width, kBlockSize) || !zox::IsAligned(config.height, kBlockSize)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Frame width and height must be aligned to %dx%d\n", kBlockSize, kBlockSize);
  }
  if (const int32_t status = CheckImagesAlike(__func__, *prev, *next)) return status;

  const image_fmt_desc_t& desc = prev->fmt_desc;
  // Strides are compared only for formats that are not brel, in line with LayoutFitsBlock and
  // FrameEntry, which do not read the plane layout of the others.
  if (!image_fmt_is_brel(desc.fmt) && desc.planes[0].stride != next->fmt_desc.planes[0].stride) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Image strides mismatch\n");
  }
  if (config.width / ds_factor != desc.width) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Incorrect image width %lu for ds_factor %d\n", desc.width, ds_factor);
  }
  if (config.height / ds_factor != desc.height) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Incorrect image height %lu for ds_factor %d\n", desc.height, ds_factor);
  }
  // The limits of the previous frame's format serve for both, because CheckImagesAlike has already
  // required equal formats.
  const auto [status, limits] = GetImageLimitsCommon(desc.fmt, ds_factor);
  if (status != ZOX_OK) return ZOX_FAIL(status, "%s: Failed to get image limits\n");
  return CheckImagesAccepted(__func__, limits, *prev, *next);
}

// All field shapes derive from the full-resolution configuration, even though this pass reads
// quarter-size images.
int32_t CheckPass1Params(const MvrInParamsPass1& in, const MvrOutParamsPass1& out) {
  const MvrConfig& config = in.config;
  if (CheckImages(in.prev, in.next, config, kPass1DsFactor)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Invalid input prev/next images\n");
  }
  if (CheckMvBidirGeneric(in.mv8, MetaDataId::kMv8x8, config)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Invalid input MV 8x8 unrefined field\n");
  }
  if (CheckMvBidirGeneric(out.mv32, MetaDataId::kMv32x32, config)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Invalid output MV 32x32 refined field\n");
  }
  if (CheckField(out.xchk, MetaDataId::kCrossCheck, config)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Invalid output crosscheck 8x8 unrefined field\n");
  }
  // The statistics buffer may be left empty when stats_en is off; CleanCaches follows the same
  // condition.
  if (config.stats_en && !IsStatsBufValid(out.stats)) return ZOX_FAIL(ZOX_FAILED, "%s: Invalid stats buffer\n");
  return ZOX_OK;
}

int32_t CheckPass2Params(const MvrInParamsPass2& in, const MvrOutParamsPass2& out) {
  const MvrConfig& config = in.config;
  // Pass 2 takes half-size images unless full_res is set.
  if (CheckImages(in.prev, in.next, config, in.full_res ? 1 : 2)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Invalid input prev/next images\n");
  }
  if (CheckMvBidirGeneric(in.mv8, MetaDataId::kMv8x8, config)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Invalid input MV 8x8 unrefined field\n");
  }
  if (CheckMvBidirGeneric(in.mv32, MetaDataId::kMv32x32, config)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Invalid input MV 32x32 refined field\n");
  }
  if (CheckField(in.xchk, MetaDataId::kCrossCheck, config)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Invalid input crosscheck 8x8 unrefined field\n");
  }
  if (CheckMvBidirGeneric(out.mv8, MetaDataId::kMv8x8, config)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Invalid output MV 8x8 refined field\n");
  }
  if (CheckField(out.xchk, MetaDataId::kCrossCheck, config)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Invalid output crosscheck 8x8 refined field\n");
  }
  if (CheckField(out.results, MetaDataId::kSad, config)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Invalid output SAD 8x8 field\n");
  }
  if (config.stats_en && !IsStatsBufValid(out.stats)) return ZOX_FAIL(ZOX_FAILED, "%s: Invalid stats buffer\n");
  return ZOX_OK;
}

int32_t CheckProcParams(const MvrInParams& in, const MvrOutParams& out) {
  // A pass value that selects neither pass is refused, since nothing would be checked or run. One
  // that selects both needs valid parameters for both before either starts.
  if (!RunsPass1(in.pass) && !RunsPass2(in.pass)) return ZOX_FAILED;
  if (RunsPass1(in.pass) && CheckPass1Params(in.pass1, out.pass1)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Invalid process parameters for Mvr pass 1\n");
  }
  if (RunsPass2(in.pass) && CheckPass2Params(in.pass2, out.pass2)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Invalid process parameters for Mvr pass 2\n");
  }
  return ZOX_OK;
}

// Dereferences the frames, so it must follow CheckProcParams. The metadata list holds the pass's
// outputs as well as its inputs, so a field added to a pass has to be added to its CleanPass list
// too.
template <class In, class Out>
void CleanCaches(const In& in, const Out& out, std::initializer_list<MvrMetaBuf> metadata, const ProcOpts& opts) {
  if (opts.clean_frames) {
    FlushCache(*in.prev);
    FlushCache(*in.next);
  }
  if (opts.clean_metadata) {
    for (const MvrMetaBuf& buf : metadata) FlushCache(buf);
  }
  // Needs both flags, because without stats_en the buffer was never checked and may have no valid
  // address.
  if (opts.clean_stats && in.config.stats_en) FlushCache(out.stats);
}

void CleanPass(const MvrInParamsPass1& in, const MvrOutParamsPass1& out, const ProcOpts& opts) {
  CleanCaches(in, out, {in.mv8.fw, in.mv8.bw, out.mv32.fw, out.mv32.bw, out.xchk}, opts);
}

void CleanPass(const MvrInParamsPass2& in, const MvrOutParamsPass2& out, const ProcOpts& opts) {
  CleanCaches(in, out,
              {in.mv8.fw, in.mv8.bw, in.mv32.fw, in.mv32.bw, in.xchk, out.mv8.fw, out.mv8.bw, out.xchk, out.results},
              opts);
}

}  // namespace

bool Mvr::ImageFmtSupported(image_fmt_t fmt) { return Has8BitLuma(fmt); }

std::pair<int32_t, ImageLimits> Mvr::GetImageLimits(image_fmt_t fmt, int32_t ds_factor) {
  return GetImageLimitsCommon(fmt, ds_factor);
}

BufProp Mvr::GetConfigBufProp() { return {u32JorvmvrWrapper_GetConfigBuffSize(), kEngineAddrAlign}; }

BufProp Mvr::GetStatsBufProp() { return {u32JorvmvrWrapper_GetStatusBuffSize(), kEngineAddrAlign}; }

MetaDataShape Mvr::GetMetaDataShape(MetaDataId id, int32_t width, int32_t height, int32_t mv_comp_byte_width) {
  // Gives the bare minimum: a buffer's stride must still be a multiple of 32, and its total size
  // is rounded up to 256 bytes by CheckField.
  const Shape shape = ShapeOf(id, width, height, mv_comp_byte_width);
  return {static_cast<int32_t>(shape.row_bytes), static_cast<int32_t>(shape.rows)};
}

int32_t Mvr::GetMvrStats(PassId pass, const BufDesc& pass1_stats, const BufDesc& pass2_stats, MvrStats& stats) {
  if (RunsPass1(pass)) {
    if (!IsStatsBufValid(pass1_stats)) return ZOX_FAIL(ZOX_FAILED, "%s: Invalid stats buffer for pass 1\n");
    const auto* words = reinterpret_cast<const uint32_t*>(pass1_stats.addr);
    // Only pass 1 fills the result, from the words at byte offsets 4, 8 and 16. For pass 2 the
    // buffer is checked but not read, and if that check fails after pass 1, stats has already been
    // overwritten. With pass 2 alone, stats stays untouched.
    stats = {{words[1], words[2], words[4]}};
  }
  if (RunsPass2(pass) && !IsStatsBufValid(pass2_stats)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Invalid stats buffer for pass 2\n");
  }
  return ZOX_OK;
}

// kLibrary has static storage, which satisfies the adapter's need for a table that outlives it.
Mvr::Mvr() : Adapter(kLibrary) {}

int32_t Mvr::Process(ProcMode mode, const MvrInParams& in, const MvrOutParams& out, const ProcOpts& opts) {
  // Must come first: it establishes that an engine exists, on which handle() below relies, and
  // that no earlier run is pending.
  if (const int32_t status = CheckProcState()) return status;
  if (CheckProcParams(in, out)) return ZOX_FAIL(ZOX_FAILED, "%s: Invalid process parameters\n");
  // The flushes come after both passes are checked and before the engine is prepared, so a refused
  // request touches no cache.
  if (RunsPass1(in.pass)) CleanPass(in.pass1, out.pass1, opts);
  if (RunsPass2(in.pass)) CleanPass(in.pass2, out.pass2, opts);
  // If this fails, StartRun is not reached and no run is pending, so the caller can call Process
  // again without Wait.
  if (const int32_t status = PreparePassImpl(handle(), in, out)) {
    return ZOX_FAIL(status, "%s: Failed to prepare Mvr engine\n");
  }
  return StartRun(mode);
}

}  // namespace zod::hw::mvr
