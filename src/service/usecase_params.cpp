/*
 * Turns the host's port descriptors and its list of keyed parameters into the driver's use-case
 * struct, plus an options struct for values kept beside it. Both entry points that take a list
 * start from DefaultUsecase and then run UpdateDriverUsecaseParams, which looks up each entry in
 * kKeys, checks its value type and calls the setter of that row. Setters write straight into the
 * caller's structs, so a failure part way leaves the earlier entries applied, and the outputs are
 * meaningful only on ZOX_OK. GetKoloMbiProps works the other way: it reports to the host the
 * metadata buffer sizes that follow from a finished use case.
 */
#include "service/usecase_params.h"

#include <iterator>

#include "engine/fint/zod_fint.h"
#include "service/ports.h"
#include "zox/memory/align.h"
#include "zox/os/log.h"

namespace zod::service {
namespace {

using Usecase = zod_driver_usecase_params_t;
using Options = HostUsecaseOptions;

constexpr uint32_t kMaxInterpRate = 16;
constexpr double kDefaultFrameRateHint = 30.0;
// Highest latency mode accepted: 0, 1 and 2 pass, 3 and negative values are refused.
constexpr int64_t kMaxLatencyMode = 2;

struct FrameSize {
  uint32_t width;
  uint32_t height;
};

// Format and size stand in for the ports when GetWorstcaseDriverUsecaseParamsFromKolo builds a use
// case, as it is given none.
constexpr image_fmt_t kWorstCaseFmt = IMAGE_FMT_P010_BREL;
constexpr FrameSize kWorstCaseSize = {3840, 2160};

// ---- Motion metadata ----

// By HostMbiFormat.
constexpr zod_mbi_format_t kExtMbiFormats[] = {ZOD_MBI_DRUSK3_ALIGNED, ZOD_MBI_DRUSK3, ZOD_MBI_GPU_ALIGNED,
                                               ZOD_MBI_GPU};

// Sets the metadata grids that the use case's output size and resolution mode call for.
void GetExtMbiShape(zod_mbi_format_t format, Usecase& usecase) {
  // Rounds up, so a partly covered block at the right or bottom edge still gets an entry. For
  // example, with a block size of 16 a 1920x1080 output needs 120x68 entries, since 1080 / 16 is
  // 67.5.
  const auto grid_of = [&](int block_size) {
    return zod_mbi_desc_t{format, zox::DivUp(usecase.out_width, block_size),
                          zox::DivUp(usecase.out_height, block_size)};
  };
  // The block size is derived from the use case itself, so the output size and the fields that
  // choose the resolution must be final before this call; a later change to them does not update
  // the grids.
  const int block_size = driver::MotionBlockSize(usecase);
  usecase.mbi_desc = grid_of(block_size);
  // The low-resolution grid is offered for the two DRUSK3 formats but not for the GPU ones. Its
  // descriptor below is filled in either way, so readers must test this flag first.
  usecase.low_res_mbi_en = format == ZOD_MBI_DRUSK3_ALIGNED || format == ZOD_MBI_DRUSK3;
  // Doubling the block size halves the grid in both directions, again rounded up: 120x68 entries
  // become 60x34.
  usecase.low_res_mbi_desc = grid_of(2 * block_size);
}

// The grid dimensions are narrowed to 16 bits for the host, so neither may exceed 65535 blocks.
// Size and alignment come from the driver's own calculation for the descriptor.
HostMbiProps PropsOf(const zod_mbi_desc_t& desc) {
  zod_buf_prop_t prop;
  zod_mbi_desc_get_buf_prop(&prop, &desc, false);
  return {.present = 1,
          .width_blocks = static_cast<uint16_t>(desc.width),
          .height_blocks = static_cast<uint16_t>(desc.height),
          .size = prop.size,
          .alignment = prop.alignment};
}

// ---- Setters: one for each key. The type of the value has been checked. ----

bool InRange(int64_t value, int64_t max) { return value >= 0 && value <= max; }

// Keeps the low 32 bits, so -1 becomes 0xFFFFFFFF. Setters with a limited range, such as
// SetUsecaseLatency and SetUsecaseMvDir, therefore test the full 64-bit value with InRange before
// they narrow it.
uint32_t Low32(int64_t value) { return static_cast<uint32_t>(value); }

int SetUsecasePipeline(Usecase& usecase, Options&, const HostUsecaseParam& param) {
  // This test must come first: the conditional below maps whatever is not parallel to sequential,
  // so an unknown mode would otherwise pass as sequential.
  if (param.value != KOLO_PIPELINE_PARALLEL && param.value != KOLO_PIPELINE_SEQUENTIAL) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Unsupported usecase pipeline mode (%lld)\n", param.value);
  }
  usecase.pipeline_mode = param.value == KOLO_PIPELINE_PARALLEL ? ZOD_PIPELINE_PARALLEL : ZOD_PIPELINE_SEQUENTIAL;
  ZOX_TRACE("%s: Setting usecase pipeline mode to %lu\n", usecase.pipeline_mode);
  return ZOX_OK;
}

int SetUsecaseLatency(Usecase& usecase, Options&, const HostUsecaseParam& param) {
  if (!InRange(param.value, kMaxLatencyMode)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Unsupported usecase latency mode (%lld)\n", param.value);
  }
  usecase.latency_mode = Low32(param.value);
  ZOX_TRACE("%s: Setting usecase latency mode to %lu\n", usecase.latency_mode);
  return ZOX_OK;
}

int SetUsecaseFrameRateHint(Usecase& usecase, Options&, const HostUsecaseParam& param) {
  // Zero is accepted. A negative hint fails without a message of its own; ApplyUsecaseConfig
  // reports the index and key of the entry.
  if (param.value < 0) return ZOX_FAILED;
  usecase.frame_rate_hint = static_cast<double>(param.value);
  ZOX_TRACE("%s: Setting usecase frame rate hint to %lf\n", usecase.frame_rate_hint);
  return ZOX_OK;
}

int SetUsecaseForceHalfResMode(Usecase& usecase, Options&, const HostUsecaseParam& param) {
  usecase.force_half_res = Low32(param.value);
  ZOX_TRACE("%s: Setting usecase force half res mode to %ld\n", usecase.force_half_res);
  return ZOX_OK;
}

int SetUsecaseAdvanceOutFrameSeq(Usecase& usecase, Options&, const HostUsecaseParam& param) {
  usecase.advance_out_frame_seq = Low32(param.value);
  ZOX_TRACE("%s: Setting usecase advance out frame sequence to %lu\n", usecase.advance_out_frame_seq);
  return ZOX_OK;
}

int SetUsecaseMaxNominalInputFrameRate(Usecase& usecase, Options&, const HostUsecaseParam& param) {
  usecase.max_nom_in_frame_rate = static_cast<double>(param.value);
  ZOX_TRACE("%s: Setting usecase maximum nominal input frame rate to %lf\n", usecase.max_nom_in_frame_rate);
  return ZOX_OK;
}

int SetUsecaseForceGmeDisable(Usecase& usecase, Options&, const HostUsecaseParam& param) {
  usecase.force_gme_disable = Low32(param.value);
  ZOX_TRACE("%s: Setting usecase force gme disable to %ld\n", usecase.force_gme_disable);
  return ZOX_OK;
}

int SetUsecaseMvrNoOverlap(Usecase&, Options& options, const HostUsecaseParam& param) {
  // Goes to the options alone; the driver's use case is not touched. Any nonzero value counts as
  // true.
  options.mvr_no_overlap = param.value != 0;
  ZOX_TRACE("%s: Setting usecase mvr no overlap control to %u\n", options.mvr_no_overlap);
  return ZOX_OK;
}

int SetUsecaseExtMbiOpts(Usecase& usecase, Options&, const HostUsecaseParam& param) {
  const uint32_t ext_mbi_format = Low32(param.value);
  if (ext_mbi_format >= std::size(kExtMbiFormats)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Unsupported usecase external mbi format (%lld)\n", param.value);
  }
  usecase.ext_mbi_en = 1;
  // Replaces the grids that DefaultUsecase computed. It reads the output size and resolution mode,
  // which is why this key is handled in the second pass, wherever it stands in the list.
  GetExtMbiShape(kExtMbiFormats[ext_mbi_format], usecase);
  ZOX_TRACE("%s: Setting usecase external mbi format to %ld\n", usecase.mbi_desc.format);
  return ZOX_OK;
}

int SetUsecaseExtDsOpts(Usecase& usecase, Options& options, const HostUsecaseParam& param) {
  const HostPortDesc port = CopyPortFormat(param.port);
  const std::optional<image_fmt_t> fmt = ImageFmtOf(port.color_format);
  if (!fmt) return ZOX_FAIL(ZOX_FAILED, "%s: Unsupported external downscale pixel format\n");

  usecase.ext_ds_en = 1;
  usecase.ext_ds_fmt = *fmt;
  usecase.ext_ds_width = port.width;
  usecase.ext_ds_height = port.height;
  // If the key occurs twice, a layout given by the earlier entry must not survive a later entry
  // that has none.
  options.ext_ds_fmt_desc.reset();
  // Stride and scanlines both zero mean that the host gave no layout, and the descriptor stays
  // empty. One nonzero value is enough to have it built.
  const bool has_layout = port.stride != 0 || port.scanlines != 0;
  if (has_layout && GetImageFmtDesc(port, options.ext_ds_fmt_desc.emplace()) != ZOX_OK) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Unable to set external downscale image_fmt_desc_t\n");
  }
  ZOX_TRACE("%s: Setting usecase external ds enable\n");
  return ZOX_OK;
}

int SetUsecaseFullSearchMe(Usecase& usecase, Options&, const HostUsecaseParam& param) {
  usecase.full_search_me_en = Low32(param.value);
  ZOX_TRACE("%s: Setting usecase full search me enable to %ld\n", usecase.full_search_me_en);
  return ZOX_OK;
}

int SetUsecaseCamera2xInto1xMv(Usecase& usecase, Options& options, const HostUsecaseParam& param) {
  usecase.camera_2x_into_1x_mv = Low32(param.value);
  // The value is kept twice: the driver gets the number, while the flag here later decides
  // camera_vote_en in GetDriverUsecaseParamsFromKolo.
  options.camera_2x_into_1x_mv = param.value != 0;
  ZOX_TRACE("%s: Setting usecase camera_2x_into_1x_mv enable to %d\n", options.camera_2x_into_1x_mv);
  return ZOX_OK;
}

int SetUsecaseCameraGfbDecisionDisable(Usecase&, Options& options, const HostUsecaseParam& param) {
  options.camera_gfb_decision_disable = param.value != 0;
  ZOX_TRACE("%s: Setting usecase camera_gfb_decision_disable to %d\n", options.camera_gfb_decision_disable);
  return ZOX_OK;
}

int SetUsecaseMvDir(Usecase& usecase, Options&, const HostUsecaseParam& param) {
  // The backward direction doubles as the upper limit, so a direction numbered above it would be
  // refused until this check is changed.
  if (!InRange(param.value, kMvDirectionBackward)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Unsupported usecase motion vector direction (%lld)\n", param.value);
  }
  usecase.mv_dir = Low32(param.value);
  ZOX_TRACE("%s: Setting usecase motion vector direction to %lu\n", usecase.mv_dir);
  return ZOX_OK;
}

int SetUsecaseMaxNumInitialFrameRepeats(Usecase&, Options& options, const HostUsecaseParam& param) {
  options.max_num_initial_frame_repeats = Low32(param.value);
  ZOX_TRACE("%s: Setting usecase for max number of initial frame repeats to %d\n",
            options.max_num_initial_frame_repeats);
  return ZOX_OK;
}

int SetUsecaseLocalFbStrength(Usecase&, Options& options, const HostUsecaseParam& param) {
  if (!InRange(param.value, kMaxFallbackPercent)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Invalid local fallback strength of %lld\n", param.value);
  }
  // The range check above has to precede the cast, since narrowing to 16 bits would turn 65536
  // into a valid-looking 0. What is stored is the level that FallbackStrengthOf gives for the
  // percentage, not the percentage itself.
  options.local_fb_strength_level = FallbackStrengthOf(static_cast<uint16_t>(param.value));
  ZOX_TRACE("%s: Setting local fallback strength to %d\n", *options.local_fb_strength_level);
  return ZOX_OK;
}

int SetUsecaseScaleModeDisable(Usecase& usecase, Options&, const HostUsecaseParam& param) {
  usecase.scale_mode_disable = Low32(param.value);
  ZOX_TRACE("%s: Setting scale mode disable to %ld\n", usecase.scale_mode_disable);
  return ZOX_OK;
}

// ---- The list ----

// The list is walked twice, so that a key of the second pass sees what all the others have set.
enum class Pass { kFirst, kSecond };

// The defaults describe the usual row, an integer applied in the first pass, so only rows that
// differ spell out the last two fields.
struct KeyRow {
  HostUsecaseKey key;
  int (*set)(Usecase&, Options&, const HostUsecaseParam&);
  const char* setter_name;
  HostValueType value_type = KOLO_VALUE_INTEGER;
  Pass pass = Pass::kFirst;
};

// Expands to two initializers, the function pointer and its name as text, so the name in the log
// cannot drift from the setter called.
#define SETTER(function) function, #function
// A key is supported only if it has a row here. A setter that reads fields written by other
// setters belongs in the second pass, and one that reads param.port needs KOLO_VALUE_PORT.
constexpr KeyRow kKeys[] = {
    {KOLO_KEY_PIPELINE, SETTER(SetUsecasePipeline)},
    {KOLO_KEY_LATENCY, SETTER(SetUsecaseLatency)},
    {KOLO_KEY_FRAME_RATE_HINT, SETTER(SetUsecaseFrameRateHint)},
    {KOLO_KEY_FORCE_HALF_RES, SETTER(SetUsecaseForceHalfResMode)},
    {KOLO_KEY_ADVANCE_OUT_FRAME_SEQ, SETTER(SetUsecaseAdvanceOutFrameSeq)},
    {KOLO_KEY_MAX_NOM_INPUT_FRAME_RATE, SETTER(SetUsecaseMaxNominalInputFrameRate)},
    {KOLO_KEY_FORCE_GME_DISABLE, SETTER(SetUsecaseForceGmeDisable)},
    {KOLO_KEY_MVR_NO_OVERLAP, SETTER(SetUsecaseMvrNoOverlap)},
    {KOLO_KEY_EXT_MBI, SETTER(SetUsecaseExtMbiOpts), KOLO_VALUE_INTEGER, Pass::kSecond},
    {KOLO_KEY_EXT_DOWNSCALE, SETTER(SetUsecaseExtDsOpts), KOLO_VALUE_PORT},
    {KOLO_KEY_FULL_SEARCH_ME, SETTER(SetUsecaseFullSearchMe)},
    {KOLO_KEY_CAMERA_2X_INTO_1X_MV, SETTER(SetUsecaseCamera2xInto1xMv)},
    {KOLO_KEY_CAMERA_GFB_DECISION_DISABLE, SETTER(SetUsecaseCameraGfbDecisionDisable)},
    {KOLO_KEY_MV_DIR, SETTER(SetUsecaseMvDir)},
    {KOLO_KEY_MAX_INITIAL_FRAME_REPEATS, SETTER(SetUsecaseMaxNumInitialFrameRepeats)},
    {KOLO_KEY_LOCAL_FB_STRENGTH, SETTER(SetUsecaseLocalFbStrength)},
    {KOLO_KEY_SCALE_MODE_DISABLE, SETTER(SetUsecaseScaleModeDisable)},
};
#undef SETTER

// Compares in 64 bits without casting the host's key to the enum, so an out-of-range key matches
// no row and gives null.
const KeyRow* FindKey(int64_t key) {
  for (const KeyRow& row : kKeys) {
    if (row.key == key) return &row;
  }
  return nullptr;
}

int ApplyParam(const KeyRow& row, const HostUsecaseParam& param, Usecase& usecase, Options& options) {
  // Setters read param.value or param.port without looking at the type, so a mismatch has to stop
  // here. The log line names the setter that would have run.
  if (param.value_type != row.value_type) {
    ZOX_LOG(ZOX_LOG_ERROR, "%s: Invalid value type: %d\n", row.setter_name, param.value_type);
    return ZOX_FAILED;
  }
  return row.set(usecase, options, param);
}

int ApplyUsecaseConfig(Pass pass, ParamList params, Usecase& usecase, Options& options) {
  for (int32_t i = 0; i < params.count; ++i) {
    const HostUsecaseParam& param = params.entries[i];
    const KeyRow* row = FindKey(param.key);
    // Looked up before the pass is compared, so the first pass rejects an unknown key anywhere in
    // the list before a second-pass setter runs.
    if (row == nullptr) return ZOX_FAIL(ZOX_FAILED, "%s: Unsupported usecase parameter key=%lld\n", param.key);
    if (row->pass != pass) continue;
    // Relies on ZOX_OK being zero: any other status ends the walk. Entries of one pass apply in
    // list order, so the later of two equal keys wins.
    if (const int status = ApplyParam(*row, param, usecase, options)) {
      return ZOX_FAIL(status, "%s: Invalid usecase config param at index %d (key=%lld)\n", i, param.key);
    }
  }
  return ZOX_OK;
}

int UpdateDriverUsecaseParams(ParamList params, Usecase& usecase, Options& options) {
  // A null list means that the host set nothing, whatever the count says, and the defaults stand.
  if (params.entries == nullptr) return ZOX_OK;
  if (const int status = ApplyUsecaseConfig(Pass::kFirst, params, usecase, options)) {
    return ZOX_FAIL(status, "%s: Unable to apply usecase config\n");
  }
  if (const int status = ApplyUsecaseConfig(Pass::kSecond, params, usecase, options)) {
    return ZOX_FAIL(status, "%s: Unable to apply usecase config using the post map\n");
  }
  return ZOX_OK;
}

Usecase DefaultUsecase(image_fmt_t fmt, FrameSize in, FrameSize out) {
  Usecase usecase = {
      .in_fmt = fmt,
      .in_width = in.width,
      .in_height = in.height,
      .out_fmt = fmt,
      .out_width = out.width,
      .out_height = out.height,
      .max_interp_rate = kMaxInterpRate,
      .multi_out_batch_en = fint::ZodFint::Supported(),
      .pipeline_mode = ZOD_PIPELINE_PARALLEL,
      .frame_rate_hint = kDefaultFrameRateHint,
      .breldma_shared_en = 1,
  };
  // Has to follow the initializer, because the grids are computed from the output size set there.
  // They hold unless the host names another format.
  GetExtMbiShape(ZOD_MBI_DRUSK3_ALIGNED, usecase);
  return usecase;
}

}  // namespace

int GetDriverUsecaseParamsFromKolo(const HostPortDesc& in_port, const HostPortDesc& out_port, ParamList params,
                                   Usecase& usecase, Options& options) {
  const std::optional<image_fmt_t> in_fmt = ImageFmtOf(in_port.color_format);
  const std::optional<image_fmt_t> out_fmt = ImageFmtOf(out_port.color_format);
  if (!in_fmt) return ZOX_FAIL(ZOX_FAILED, "%s: Unsupported input pixel format\n");
  if (!out_fmt) return ZOX_FAIL(ZOX_FAILED, "%s: Unsupported output pixel format\n");
  // DefaultUsecase takes a single format and uses it for both sides, so a mismatch cannot be
  // represented. All three checks run before the outputs are written, so a bad format leaves them
  // as they were.
  if (*in_fmt != *out_fmt) return ZOX_FAIL(ZOX_FAILED, "%s: Input and output pixel format must match\n");

  usecase = DefaultUsecase(*in_fmt, {in_port.width, in_port.height}, {out_port.width, out_port.height});
  // Clears what an earlier call may have left, since setters touch only the options whose keys are
  // present.
  options = {};
  if (const int status = UpdateDriverUsecaseParams(params, usecase, options)) return status;
  // Must wait until the list has been applied, as the flag is still at its default before that.
  usecase.camera_vote_en = options.camera_2x_into_1x_mv;
  return ZOX_OK;
}

int GetWorstcaseDriverUsecaseParamsFromKolo(ParamList params, Usecase& usecase) {
  usecase = DefaultUsecase(kWorstCaseFmt, kWorstCaseSize, kWorstCaseSize);
  // The list is applied in full, so bad entries still fail, but the options serve only the setters
  // and are dropped on return.
  Options options;
  if (const int status = UpdateDriverUsecaseParams(params, usecase, options)) {
    return ZOX_FAIL(status, "%s: Unable to update driver usecase params with provided kolo usecase options\n");
  }
  // The host's downscale size and format belong to one particular stream, so they give way to half
  // the worst-case output, rounded up to even: 3840x2160 gives 1920x1080.
  if (usecase.ext_ds_en) {
    usecase.ext_ds_fmt = usecase.out_fmt;
    usecase.ext_ds_width = zox::AlignUp(usecase.out_width / 2, 2);
    usecase.ext_ds_height = zox::AlignUp(usecase.out_height / 2, 2);
  }
  return ZOX_OK;
}

// Fills both elements of props, the full grid first and the low-resolution one second. For a GPU
// format, such as index 2, the second is a default HostMbiProps without a grid.
int GetKoloMbiProps(uint32_t ext_mbi_format, const Usecase& usecase, HostMbiProps props[2]) {
  if (ext_mbi_format >= std::size(kExtMbiFormats)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Invalid external mbi format (%d) provided\n", ext_mbi_format);
  }
  // Works on a copy, so asking about another format does not alter the grids of the caller's use
  // case.
  Usecase shaped = usecase;
  GetExtMbiShape(kExtMbiFormats[ext_mbi_format], shaped);
  props[0] = PropsOf(shaped.mbi_desc);
  props[1] = shaped.low_res_mbi_en ? PropsOf(shaped.low_res_mbi_desc) : HostMbiProps{};
  return ZOX_OK;
}

}  // namespace zod::service
