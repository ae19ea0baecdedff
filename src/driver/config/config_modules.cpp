// The configuration of the modules: which of them take part in a use case, and with which parameters.
#include <algorithm>

#include "driver/config/config_context.h"
#include "driver/data/frame_view.h"
#include "mosk.h"
#include "zox/os/log.h"
#include "zox/types.h"

namespace zod::driver::impl {
namespace {

// Applies unless the use case overrides the count, and is still capped by the number of hardware
// contexts.
constexpr uint32_t kDefaultAlgoThreads = 6;

// All users of the shared BREL DMA session state this worst case.
constexpr zox::breldma_app::UsecaseParams kSharedBreldmaWorstCase{
    {IMAGE_FMT_P010, IMAGE_FMT_P010_BREL}, 4096, 4096, /*relaxed_dims=*/true};

// Whole frames a second; `otherwise` for a rate below 1 or a NaN. Twice the result still fits an int32_t.
uint32_t WholeFps(double fps, uint32_t otherwise) {
  constexpr double kMaxFps = INT32_MAX / 2;
  // A NaN compares false and so takes the fallback. Clamping comes before the cast because
  // converting a double that does not fit a uint32_t is undefined. Thus 59.94 gives 59 and 0.5
  // gives `otherwise`.
  return fps >= 1.0 ? static_cast<uint32_t>(std::min(fps, kMaxFps)) : otherwise;
}

// A hint below 1, such as an unset 0, gives the default rate.
uint32_t InputFps(const ConfigurationContext& ctx) {
  return WholeFps(ctx.usecase.frame_rate_hint, zod::ocra::kDefaultFps);
}

// Decides both whether the MVR module is opened and whether the algorithm is told to use it; the
// two must agree.
bool MvrEnabled(const ConfigurationContext& ctx) {
  return ctx.params.mvr_supported && !ctx.usecase.camera_2x_into_1x_mv;
}

// With the downscaler off, the rest of its parameters stay untouched, so `downscaler_en` must be
// checked before they are read.
void GetDownScalerOcraUsecaseConfig(const ConfigurationContext& ctx, const vote::VoteConfig& vote_config,
                                    ModulesUsecaseConfig& config) {
  config.downscaler_en = InternalDownscaleEnabled(ctx);
  if (!config.downscaler_en) return;

  FrameDesc src = ctx.in_frame_8bit;
  FrameDesc dst = ctx.proc_frame_8bit;
  // The hardest case is the largest source with the smallest destination, in either orientation:
  // 1920x1080 to 960x540 is stated as 1920x1920 to 540x540.
  if (ctx.flexible) {
    src.width = src.height = std::max(src.width, src.height);
    dst.width = dst.height = std::min(dst.width, dst.height);
  }
  const uint32_t actual_fps = InputFps(ctx);
  // A voted rate takes precedence; without a usable one the downscaler runs at the rate of the
  // input.
  const uint32_t operational_fps = WholeFps(vote_config.ocra.operational_fps, actual_fps);
  ZOX_TRACE("%s: input_fps: %u, operational fps: %u\n", actual_fps, operational_fps);
  config.downscaler_usecase = {
      .fmts = {image_fmt_to_luma_(src.fmt), image_fmt_to_luma_(image_fmt_to_linear(src.fmt))},
      .max_src_width = src.width,
      .max_src_height = src.height,
      .min_dst_width = dst.width,
      .min_dst_height = dst.height,
      .actual_fps = actual_fps,
      .operational_fps = operational_fps,
  };
}

// The BREL DMA takes part when the input is compressed, or when the output is and FINT is not
// there to write it.
void GetBreldmaUsecaseConfig(const ConfigurationContext& ctx, ModulesUsecaseConfig& config) {
  // FINT writes compressed outputs itself.
  config.breldma_en =
      image_fmt_is_brel(ctx.in_frame.fmt) || (image_fmt_is_brel(ctx.out_frame.fmt) && !ctx.params.fint_supported);
  if (!config.breldma_en) return;

  FrameDesc frame = ctx.in_frame;
  // A square of the longer side also fits the frame turned on its side.
  if (ctx.flexible) frame.width = frame.height = std::max(frame.width, frame.height);
  // Names the linear and the compressed form together. A compressed format is its own BREL form,
  // so a P010 and a P010_BREL input both state the same pair.
  config.breldma_usecase = {
      {image_fmt_to_linear(frame.fmt), BrelForm(frame.fmt)}, frame.width, frame.height, /*relaxed_dims=*/true};
  config.breldma_shared = ctx.usecase.breldma_shared_en != 0;
  if (config.breldma_shared) config.breldma_worst_usecase = kSharedBreldmaWorstCase;
}

// Finds the layout of the frames that optical flow reads, from the same batch descriptors as the
// driver data. Both are resolved before the support check, so a layout that cannot be resolved
// fails here even without optical flow hardware.
int GetOpticalFlowImgDesc(const ConfigurationContext& ctx, image_fmt_desc_t& out) {
  ImageBatch::Desc copy;
  ImageBatch::Desc linear;
  if (const int status = GetInCopyImageBatchConfig(ctx, /*worst=*/ctx.flexible, copy)) return status;
  if (const int status = GetInLinearImageBatchConfig(ctx, /*worst=*/ctx.flexible, linear)) return status;
  // Leaves `out` as the caller had it and still reports success.
  if (!OpticalFlow::Supported()) return ZOX_OK;

  image_fmt_desc_t source = FlowReadsLinearFrames(ctx.params, ctx.usecase) ? linear.fmt_desc : copy.fmt_desc;
  // A later use case may read either kind of frame, so the layout that takes more memory is
  // stated.
  if (ctx.flexible) source = Larger(linear.fmt_desc, copy.fmt_desc);
  if (const int status = GetResAlignedImageFmtDesc(source, kAlgoBlockSize, kAlgoBlockSize, out)) {
    return ZOX_FAIL(status, "%s: Failed to get aligned image descriptor\n");
  }
  return ZOX_OK;
}

// Optical flow has no part when the caller supplies the motion vectors or when the algorithm does
// a full search.
int GetOpticalFlowOcraUsecaseConfig(const ConfigurationContext& ctx, const vote::VoteConfig& vote_config,
                                    ModulesUsecaseConfig& config) {
  config.optical_flow_en = !ctx.usecase.ext_mbi_en && !ctx.usecase.full_search_me_en;
  if (!config.optical_flow_en) return ZOX_OK;

  // The grids must be those that the motion buffers are built with, because this module writes
  // into them.
  const OpticalFlowMbi::Desc mbi = GetOpticalFlowMbiDesc(ctx);
  const uint32_t actual_fps = InputFps(ctx);
  // Each frame pair is searched in both directions.
  const uint32_t operational_fps = WholeFps(vote_config.ocra.operational_fps, 2 * actual_fps);
  ZOX_TRACE("%s: input_fps: %u, operational fps: %u\n", actual_fps, operational_fps);
  config.optical_flow_usecase = {
      .direction = zod::optical_flow_ocra::Direction::kBoth,
      .low_res_en = mbi.low_res_en,
      .mv_desc = mbi.mbi_desc,
      .mv_low_res_desc = mbi.low_res_mbi_desc,
      .actual_fps = actual_fps,
      .operational_fps = operational_fps,
  };
  if (const int status = GetOpticalFlowImgDesc(ctx, config.optical_flow_usecase.fmt_desc)) {
    return ZOX_FAIL(status, "%s: Failed to get optical flow image descriptor\n");
  }
  return ZOX_OK;
}

// When `enable` comes back false, `params` has not been written.
int GetSuperResUsecaseParams(const ConfigurationContext& ctx, super_res_open_params_t& params, bool& enable) {
  enable = ctx.SuperResEnabled();
  if (!enable) return ZOX_OK;
  if (const int status = super_res_get_aligned_open_params(&ctx.in_frame, &ctx.out_frame, &params)) {
    return ZOX_FAIL(status, "%s: ");
  }
  // Has to follow the call above, which fills `params`. The image that super resolution writes is
  // linear even when the final output is compressed.
  params.out.fmt = image_fmt_to_linear(ctx.out_frame.fmt);
  params.shared_dma = 0;
  return ZOX_OK;
}

// The layout of the frames that the algorithm reads; for a worst case, of the largest that it may.
int GetAlgoFrameFmtDesc(const ConfigurationContext& ctx, image_fmt_desc_t& out) {
  // Outside a flexible configuration the algorithm reads one known image, so its layout is exactly
  // that of the batch in the driver data.
  if (!ctx.flexible) {
    const bool reads_copy = !AlgoReadsLinearFrames(ctx.params, ctx.usecase);
    ImageBatch::Desc batch;
    const int status = reads_copy ? GetInCopyImageBatchConfig(ctx, /*worst=*/false, batch)
                                  : GetInLinearImageBatchConfig(ctx, /*worst=*/false, batch);
    // Copied before the status is looked at, so `out` means something only when ZOX_OK is
    // returned.
    out = batch.fmt_desc;
    return status;
  }

  // The worst case is stated in an 8-bit format that keeps the chroma order: NV21 stays NV21, and
  // anything else, P010 included, becomes NV12.
  const bool nv21 = image_fmt_to_linear(ctx.proc_frame.fmt) == IMAGE_FMT_NV21;
  const FrameDesc frame{nv21 ? IMAGE_FMT_NV21 : IMAGE_FMT_NV12, ctx.proc_frame.width, ctx.proc_frame.height};
  image_fmt_desc_t copy;
  image_fmt_desc_t linear;
  if (const int status = GetInCopyImageFmtDesc(ctx, frame, /*worst=*/true, copy)) {
    ZOX_LOG(ZOX_LOG_ERROR, "%s: Failed to get input copy image format descriptor\n", "GetAlgoTopImgDesc");
    return status;
  }
  if (const int status = GetInLinearImageFmtDesc(ctx, frame, /*worst=*/true, linear)) {
    ZOX_LOG(ZOX_LOG_ERROR, "%s: Failed to get input input linear image format descriptor\n", "GetAlgoTopImgDesc");
    return status;
  }
  // The algorithm may be pointed at either image later on, so the one that takes more memory
  // decides.
  out = Larger(copy, linear);
  return ZOX_OK;
}

// Works in three steps: the layout of the frames, its alignment to whole algorithm blocks, then
// the algorithm's own form of descriptor. The alignment must precede the conversion, which takes
// the aligned layout as its input.
int GetAlgoTopImgDesc(const ConfigurationContext& ctx, zod_algo_img_desc_t& out) {
  image_fmt_desc_t frame;
  if (const int status = GetAlgoFrameFmtDesc(ctx, frame)) return status;
  image_fmt_desc_t aligned;
  if (const int status = GetResAlignedImageFmtDesc(frame, kAlgoBlockSize, kAlgoBlockSize, aligned)) {
    return ZOX_FAIL(status, "%s: Failed to get aligned image descriptor\n");
  }
  return zod_algo_get_img_desc_from_ext_img_fmt_desc(&aligned, &out);
}

// Asks each module in turn whether it takes part and with what. A failure returns at once and
// leaves `config` partly filled.
int GetDriverModulesUsecaseConfig(const zod_driver_params_t& params, const zod_driver_usecase_params_t& usecase,
                                  const vote::VoteConfig& vote_config, bool flexible, ModulesUsecaseConfig& config) {
  ConfigurationContext ctx;
  if (const int status = ctx.Init(params, usecase, flexible)) {
    return ZOX_FAIL(status, "%s: Failed to initialize configuration context\n");
  }
  // These two cannot fail: they only pick values out of a context that has already been verified.
  GetDownScalerOcraUsecaseConfig(ctx, vote_config, config);
  GetBreldmaUsecaseConfig(ctx, config);
  if (const int status = GetOpticalFlowOcraUsecaseConfig(ctx, vote_config, config)) {
    return ZOX_FAIL(status, "%s: Failed to get optical flow OCRA usecase configuration\n");
  }
  if (const int status = GetSuperResUsecaseParams(ctx, config.super_res_params, config.super_res_en)) {
    return ZOX_FAIL(status, "%s: Failed to get SuperRes usecase configuration\n");
  }
  // The algorithm takes part in every use case, unlike the modules around it.
  config.algo_top_en = true;
  if (const int status = GetAlgoTopUsecaseParams(ctx, config.algo_top_usecase)) {
    return ZOX_FAIL(status, "%s: Failed to get algo top usecase configuration\n");
  }
  config.fint_en = params.fint_supported != 0;
  config.mvr_en = MvrEnabled(ctx);
  return ZOX_OK;
}

}  // namespace

// Serves the module configuration and also the driver data, which sizes the interpolation output
// with it, so a change here alters buffer sizes too.
int GetAlgoTopUsecaseParams(const ConfigurationContext& ctx, zod_algo_top_usecase_params_t& out) {
  const zod_driver_usecase_params_t& usecase = ctx.usecase;
  const bool overridden = usecase.algo_threads_override_en != 0;
  // An override of 0 threads counts as no override. With 4 contexts the default of 6 is cut to 4,
  // while an override of 2 stays 2.
  const uint32_t wanted = overridden && usecase.algo_num_threads != 0 ? usecase.algo_num_threads : kDefaultAlgoThreads;
  const uint32_t num_threads = std::min<uint32_t>(sebu_contexts(), wanted);
  // No context means no thread to run on, so the use case is refused rather than configured with
  // zero threads.
  if (num_threads == 0) return ZOX_FAIL(ZOX_FAILED, "%s: Failed to get maximum number of algo threads to use\n");

  const OpticalFlowMbi::Desc mbi = GetOpticalFlowMbiDesc(ctx);
  // `use_ref` follows its flag only while the override is on; without it the flag is ignored.
  out = {
      .mv_direction = usecase.mv_dir,
      .mbi_desc = mbi.mbi_desc,
      .mbi_low_res_desc = mbi.low_res_mbi_desc,
      .num_threads = num_threads,
      .use_ref = overridden && usecase.algo_usecase_flag,
      .me_enable = !usecase.force_gme_disable,
      .use_hw_mvr = MvrEnabled(ctx),
      .full_search_me = usecase.full_search_me_en != 0,
  };
  if (const int status = GetAlgoTopImgDesc(ctx, out.img_desc)) {
    return ZOX_FAIL(status, "%s: Failed to get algo image descriptor\n");
  }
  return ZOX_OK;
}

// The second member is usable only when the status is ZOX_OK.
std::pair<int, ModulesUsecaseConfig> GetDriverModulesUsecaseConfig(const zod_driver_params_t& params,
                                                                   const zod_driver_usecase_params_t& usecase,
                                                                   const vote::VoteConfig& vote_config) {
  ModulesUsecaseConfig config;
  const int status = GetDriverModulesUsecaseConfig(params, usecase, vote_config, /*flexible=*/false, config);
  return {status, config};
}

// As above, for the worst case: squares and larger layouts stand in for the exact frame, so that
// other shapes can be served later.
std::pair<int, ModulesUsecaseConfig> GetDriverModulesUsecaseConfigFlexible(const zod_driver_params_t& params,
                                                                           const zod_driver_usecase_params_t& usecase,
                                                                           const vote::VoteConfig& vote_config) {
  ModulesUsecaseConfig config;
  const int status = GetDriverModulesUsecaseConfig(params, usecase, vote_config, /*flexible=*/true, config);
  return {status, config};
}

}  // namespace zod::driver::impl
