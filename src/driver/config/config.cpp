// The core of the configuration: a use case's frames, the modules' limits, verification, and image layouts.
#include "driver/config/config.h"

#include <algorithm>

#include "algo/runtime/module.h"
#include "driver/buffers.h"
#include "driver/config/config_context.h"
#include "zox/memory/align.h"
#include "zox/os/log.h"
#include "zox/types.h"

namespace zod::driver::impl {
namespace {

// Either side may be the long one, so frames can be landscape or portrait. The area keeps both
// from being long at once: a square of the long side is refused.
constexpr ImageLimits kAlgoTopLimits{
    .min_width = 128,
    .min_height = 128,
    .max_width = kMaxProcLongSide,
    .max_height = kMaxProcLongSide,
    .max_area = kMaxProcLongSide * kMaxProcShortSide,
    .width_align = kAlgoBlockSize,
    .height_align = kAlgoBlockSize,
    .stride_align = 128,
    .scanline_align = kAlgoBlockSize,
    .addr_align = 256,
};

// Constrains layout only; the size fields keep the defaults of ImageLimits.
constexpr ImageLimits kSuperResLimits{.stride_align = 128, .scanline_align = 4, .addr_align = kPageSize};

// The frame size the algorithm works at. Strict half resolution halves each side and rounds up to
// an even number, so 1918x1078 becomes 960x540 (959 and 539 before rounding). The format is that
// of the output in all cases.
FrameDesc GetProcFrame(const FrameDesc& out, bool half_res, bool flexible) {
  if (!half_res) return out;
  if (!flexible) return {out.fmt, zox::AlignUp(out.width / 2, 2), zox::AlignUp(out.height / 2, 2)};
  // The worst case stands for full-resolution use cases too, and those go up to the algorithm's limit.
  const bool landscape = out.width >= out.height;
  // Each side is capped by the limit for its orientation, so a portrait output keeps its long
  // side. A square counts as landscape, and its height gets the short limit.
  return {out.fmt, std::min(out.width, landscape ? kMaxProcLongSide : kMaxProcShortSide),
          std::min(out.height, landscape ? kMaxProcShortSide : kMaxProcLongSide)};
}

// Narrows `limits` by a module's answer to a limits query.
int TakeLimits(const std::pair<int, ImageLimits>& answer, const char* module_name, ImageLimits& limits) {
  if (answer.first != ZOX_OK) {
    ZOX_LOG(ZOX_LOG_ERROR, "%s: Failed to get %s limits\n", "Init", module_name);
    return answer.first;
  }
  // Intersects, so the order of the queries does not matter. After a failed query `limits` is left
  // as it was.
  limits &= answer.second;
  return ZOX_OK;
}

int GetBreldmaLimits(const ConfigurationContext& ctx, ImageLimits& limits) {
  const auto take = [&](image_fmt_t brel) {
    const zox::breldma_app::FmtDesc fmts{image_fmt_to_linear(ctx.in_frame.fmt), brel};
    return TakeLimits(BreldmaApp::GetImageLimits(fmts, /*relaxed_dims=*/true), "BRELDMA app", limits);
  };
  const image_fmt_t brel = BrelForm(ctx.in_frame.fmt);
  if (const int status = take(brel)) return status;
  // A flexible configuration has to serve both compressed 10-bit forms, so P010 input is also held
  // to the limits of TP10. A strict one knows its format and asks once.
  return ctx.flexible && brel == IMAGE_FMT_P010_BREL ? take(IMAGE_FMT_TP10_BREL) : ZOX_OK;
}

int GetModulesLimits(const ConfigurationContext& ctx, ModulesLimits& limits) {
  const image_fmt_t fmt_8bit = ctx.in_frame_8bit.fmt;
  // Starts from fresh limits, so nothing of an earlier Init remains. FINT and MVR keep the
  // defaults when the host does not support them, yet the layout functions below still combine
  // them with the rest.
  limits = {.algo_top = kAlgoTopLimits, .super_res = kSuperResLimits};

  if (const int status = TakeLimits(DownScaler::GetImageLimits({fmt_8bit, image_fmt_to_linear(fmt_8bit)}),
                                    "downscaler OCRA", limits.downscaler)) {
    return status;
  }
  if (const int status = GetBreldmaLimits(ctx, limits.breldma_app)) return status;
  if (const int status = TakeLimits(OpticalFlow::GetImageLimits(fmt_8bit, !ctx.usecase.low_res_mbi_disable),
                                    "optical flow OCRA", limits.optical_flow)) {
    return status;
  }
  if (ctx.params.fint_supported) {
    const auto answer = ZodFint::GetImageLimits(ctx.in_frame.fmt, MotionBlockSize(ctx.usecase));
    if (const int status = TakeLimits(answer, "FINT", limits.fint)) return status;
  }
  if (ctx.params.mvr_supported) {
    return TakeLimits(Mvr::GetImageLimits(image_fmt_to_linear(fmt_8bit), /*ds_factor=*/1), "MVR", limits.mvr);
  }
  return ZOX_OK;
}

int CheckExtDownScaleParams(const ConfigurationContext& ctx) {
  const zod_driver_usecase_params_t& usecase = ctx.usecase;
  // The host's frames replace the processing frames, so the size has to match exactly: for a
  // half-resolution output of 1920x1080 only 960x540 is accepted.
  if (usecase.ext_ds_width != ctx.proc_frame.width || usecase.ext_ds_height != ctx.proc_frame.height) {
    return ZOX_FAIL(ZOX_FAILED,
                    "%s: Unsupported external downscale resolution %ux%u, expected resolution %ux%u instead\n",
                    usecase.ext_ds_width, usecase.ext_ds_height, ctx.proc_frame.width, ctx.proc_frame.height);
  }
  const image_fmt_t ext_luma = image_fmt_to_luma_(usecase.ext_ds_fmt);
  const image_fmt_t in_luma = image_fmt_to_luma_(usecase.in_fmt);
  // Only the luma formats are compared. The host may supply the input's own format or NV12, which
  // lets 10-bit input come with 8-bit downscaled frames.
  if (ext_luma != in_luma && ext_luma != IMAGE_FMT_NV12_Y) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Unsupported external downscale format %d with in format %d\n", ext_luma, in_luma);
  }
  return ZOX_OK;
}

int VerifyConfiguration(const ConfigurationContext& ctx) {
  const zod_driver_usecase_params_t& usecase = ctx.usecase;
  const bool fint = ctx.params.fint_supported != 0;

  // These rules judge one concrete use case. A flexible configuration stands for many, some of
  // which would break a rule that others keep, so it skips them. The check on `scale_mode_disable`
  // further down applies to both forms.
  if (!ctx.flexible) {
    if (ctx.half_res && !fint) {
      return ZOX_FAIL(ZOX_FAILED, "%s: Unsupported resolution %ux%u, this resolution requires the use of FINT.\n",
                      usecase.in_width, usecase.in_height);
    }
    if (ctx.is_10bit && !fint) {
      return ZOX_FAIL(ZOX_FAILED, "%s: Unsupported format %d, this format requires the use of FINT.\n", usecase.in_fmt);
    }
    if (ExternalDownscaleEnabled(ctx.params, usecase) && CheckExtDownScaleParams(ctx) != ZOX_OK) {
      return ZOX_FAIL(ZOX_FAILED, "%s: Invalid downscale parameters\n");
    }
    if (usecase.in_fmt == IMAGE_FMT_P010) {
      return ZOX_FAIL(ZOX_FAILED, "%s: Unsupported format %d, P010 linear format is not currently supported.\n",
                      usecase.in_fmt);
    }
    if (usecase.full_search_me_en && usecase.ext_mbi_en) {
      return ZOX_FAIL(ZOX_FAILED, "%s: Full search motion estimation cannot be enabled with external MBI.\n");
    }
    if (usecase.full_search_me_en && usecase.force_gme_disable) {
      return ZOX_FAIL(ZOX_FAILED, "%s: Full search motion estimation cannot be enabled with GME disabled.\n");
    }
    // Scaling needs FINT as well, but so does half resolution.
    if (ctx.scaling && !ctx.half_res) {
      return ZOX_FAIL(ZOX_FAILED, "%s: Scaling is not supported unless running in half-res mode.\n");
    }
  }
  if (usecase.scale_mode_disable && ctx.scaling) {
    return ZOX_FAIL(ZOX_FAILED,
                    "%s: Scale mode can not be disabled if the input and output frame parameters dont match\n");
  }
  return ZOX_OK;
}

}  // namespace

image_fmt_t BrelForm(image_fmt_t fmt) { return image_fmt_is_brel(fmt) ? fmt : image_fmt_to_brel_inv_(fmt); }

zod_driver_usecase_params_t EffectiveUsecase(const zod_driver_params_t& params,
                                             const zod_driver_usecase_params_t& usecase) {
  if (params.usecase_options_en) return usecase;
  // Fields that are not named here become 0. A new field that has to work without
  // `usecase_options_en` must be added to this list, or the driver will silently read it as 0.
  return {
      .in_fmt = usecase.in_fmt,
      .in_width = usecase.in_width,
      .in_height = usecase.in_height,
      .out_fmt = usecase.out_fmt,
      .out_width = usecase.out_width,
      .out_height = usecase.out_height,
      .max_interp_rate = usecase.max_interp_rate,
      .multi_out_batch_en = usecase.multi_out_batch_en,
      .pipeline_mode = usecase.pipeline_mode,
      .latency_mode = usecase.latency_mode,
      .frame_rate_hint = usecase.frame_rate_hint,
      .force_half_res = usecase.force_half_res,
      .advance_out_frame_seq = usecase.advance_out_frame_seq,
      .max_nom_in_frame_rate = usecase.max_nom_in_frame_rate,
  };
}

bool ExternalDownscaleEnabled(const zod_driver_params_t& params, const zod_driver_usecase_params_t& usecase) {
  // Tests `usecase_options_en` itself, so the answer is also right for a use case that has not
  // been through EffectiveUsecase.
  return IsHalfRes(usecase) && params.usecase_options_en && usecase.ext_ds_en;
}

bool InternalDownscaleEnabled(const zod_driver_params_t& params, const zod_driver_usecase_params_t& usecase) {
  // An input of half the output's size already is the processing frame: 1920x1080 in for 3840x2160
  // out needs no downscaler.
  const bool input_is_half = usecase.in_width == usecase.out_width / 2 && usecase.in_height == usecase.out_height / 2;
  return IsHalfRes(usecase) && !input_is_half && !ExternalDownscaleEnabled(params, usecase);
}

bool AlgoReadsLinearFrames(const zod_driver_params_t& params, const zod_driver_usecase_params_t& usecase) {
  // Compressed input has to be unpacked first, and downscaled frames, whoever makes them, are
  // separate from the input. What remains is linear input at processing size, which is read in
  // place.
  return image_fmt_is_brel(usecase.in_fmt) || InternalDownscaleEnabled(params, usecase) ||
         ExternalDownscaleEnabled(params, usecase);
}

bool FlowReadsLinearFrames(const zod_driver_params_t& params, const zod_driver_usecase_params_t& usecase) {
  // At full resolution the optical flow reads 8-bit compressed frames itself.
  return AlgoReadsLinearFrames(params, usecase) && (IsHalfRes(usecase) || Is10Bit(usecase.in_fmt));
}

int CheckFrameSize(const zod_driver_usecase_params_t& usecase) {
  constexpr uint32_t kMaxSide = 3840, kMaxOtherSide = 2160;  // the downscaler's longest side and largest area
  const uint32_t width = usecase.out_width, height = usecase.out_height;
  // The side is tested first, which keeps the product within 32 bits: it is computed only for
  // sides up to 3840, so it is at most 14,745,600. The area limit is 8,294,400, so 3840x2160 and
  // 2880x2880 both just pass, while 3840x2176 does not.
  if (std::max(width, height) > kMaxSide || width * height > kMaxSide * kMaxOtherSide) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Frames of %ux%u are too large, the most is a side of %u and the area of %ux%u\n",
                    width, height, kMaxSide, kMaxSide, kMaxOtherSide);
  }

  // The algorithm's least size counts after rounding up to whole blocks.
  const bool half_res = IsHalfRes(usecase);
  // The smallest side that still rounds up to `side` in whole blocks, made even. With a side of
  // 128 and blocks of 16, say, 113 is the first to reach 128, so the least is 114 at full
  // resolution and 226 at half.
  const auto least = [&](uint32_t side) { return zox::AlignUp((half_res ? 2 : 1) * (side - kAlgoBlockSize + 1), 2); };
  const uint32_t min_width = least(algo::modules::kMinWidth), min_height = least(algo::modules::kMinHeight);
  if (width < min_width || height < min_height) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Frames of %ux%u are too small, the least%s is %ux%u\n", width, height,
                    half_res ? " at half resolution" : "", min_width, min_height);
  }
  return ZOX_OK;
}

int CheckFrameSize(const zod_driver_usecase_params_t& usecase, const DriverData::Desc& desc, const DriverData& data) {
  const std::pair<const ImageBatch::Desc&, const ImageBatch&> images[] = {
      {desc.in_copy_image, data.in_copy_image},
      {desc.in_downshift_image, data.in_downshift_image},
      {desc.in_linear_image, data.in_linear_image},
      {desc.in_upscaled_image, data.in_upscaled_image},
      {desc.out_linear_image, data.out_linear_image}};
  // Compares one image of this use case with the room its batch reports for the wanted count, and
  // stops at the first that does not fit. Padding is included, so passing the size check above is
  // not enough.
  for (const auto& [wanted, batch] : images) {
    const uint32_t bytes = image_fmt_desc_get_total_plane_size(&wanted.fmt_desc);
    const uint32_t room = batch.GetRoom(wanted.batch_size);
    if (bytes <= room) continue;
    return ZOX_FAIL(ZOX_FAILED,
                    "%s: Frames of %ux%u are too large, with padding they take %u bytes and the scratch has %u\n",
                    usecase.out_width, usecase.out_height, bytes, room);
  }
  return ZOX_OK;
}

bool InternalDownscaleEnabled(const ConfigurationContext& ctx) {
  return InternalDownscaleEnabled(ctx.params, ctx.usecase);
}

int ConfigurationContext::Init(const zod_driver_params_t& driver_params,
                               const zod_driver_usecase_params_t& driver_usecase, bool is_flexible) {
  params = driver_params;
  // Has to come before the flags and frames below, which are all derived from it. Options that are
  // not enabled must not influence them.
  usecase = EffectiveUsecase(driver_params, driver_usecase);
  flexible = is_flexible;
  half_res = IsHalfRes(usecase);
  is_10bit = Is10Bit(usecase.in_fmt);
  scaling = IsScaling(usecase);

  in_frame = {usecase.in_fmt, usecase.in_width, usecase.in_height};
  out_frame = {usecase.out_fmt, usecase.out_width, usecase.out_height};
  proc_frame = GetProcFrame(out_frame, half_res, flexible);
  // The input's bit depth decides for all three frames. With 10-bit input the output and
  // processing frames count as NV12 here too; with 8-bit input each keeps its own format.
  const auto to_8bit = [this](const FrameDesc& frame) {
    return FrameDesc{is_10bit ? IMAGE_FMT_NV12 : frame.fmt, frame.width, frame.height};
  };
  in_frame_8bit = to_8bit(in_frame);
  out_frame_8bit = to_8bit(out_frame);
  proc_frame_8bit = to_8bit(proc_frame);

  // The queries read the frames, flags and parameters of this context, so everything above has to
  // be set by now.
  if (const int status = GetModulesLimits(*this, limits)) {
    return ZOX_FAIL(status, "%s: Failed to initialize modules limits\n");
  }
  if (VerifyConfiguration(*this) != ZOX_OK) return ZOX_FAIL(ZOX_FAILED, "%s: Invalid configuration\n");
  return ZOX_OK;
}

int ResolveImageFmtDesc(const ImageLimits& limits, ResolveOpts opts, const FrameDesc& frame, image_fmt_desc_t& out) {
  uint32_t width = frame.width;
  uint32_t height = frame.height;
  // `square` has an effect only together with `variants`. A 1920x1080 frame is then sized as
  // 1920x1920.
  if (opts.variants && opts.square) width = height = std::max(width, height);
  if (limits.GetAlignedImageFmtDesc(frame.fmt, width, height, out) != ZOX_OK) return ZOX_FAILED;
  if (!opts.variants) return ZOX_OK;

  for (const image_fmt_t fmt : {frame.fmt, opts.linear_variant ? image_fmt_to_linear(frame.fmt) : frame.fmt}) {
    // Alignment makes the turned frame differ in size. With strides in steps of 128 and lines in
    // steps of 16, the luma of 1920x1080 takes 1920x1088, or 2,088,960 bytes at 8 bits, and turned
    // it takes 1152x1920, or 2,211,840. With `swap` off the same layout is merely tried twice.
    for (const bool turned : {false, opts.swap}) {
      image_fmt_desc_t variant;
      // One layout that the limits refuse fails the whole call, and `out` may already hold a
      // partial result by then.
      if (limits.GetAlignedImageFmtDesc(fmt, turned ? height : width, turned ? width : height, variant) != ZOX_OK) {
        return ZOX_FAILED;
      }
      out = Larger(out, variant);
    }
  }
  return ZOX_OK;
}

int GetInCopyImageFmtDesc(const ConfigurationContext& ctx, const FrameDesc& frame, bool worst, image_fmt_desc_t& out) {
  // The copy has one layout for all who use it, so the limits of each reader are added in turn,
  // starting with FINT. A new reader of `in_copy_image` needs its limits added here.
  ImageLimits limits = ctx.limits.fint;
  if (ctx.half_res) {
    // At half resolution 8-bit input goes to the downscaler and 10-bit input to the BRELDMA app.
    // The condition covers both `is_10bit` and `worst`, as `||` binds tighter than `?:`.
    limits &= ctx.is_10bit || worst ? ctx.limits.breldma_app : ctx.limits.downscaler;
    if (ctx.scaling || worst) limits &= ctx.limits.super_res;
  }
  // A linear input of half the output's size is the processing frame as it is.
  if (!ctx.half_res || !AlgoReadsLinearFrames(ctx.params, ctx.usecase)) {
    limits &= ctx.limits.optical_flow;
    // Compressed input is unpacked by the BRELDMA app before the algorithm sees it. Linear input
    // is read directly by the algorithm and MVR, so their limits apply to the copy itself.
    if (image_fmt_is_brel(frame.fmt)) {
      limits &= ctx.limits.breldma_app;
    } else {
      limits &= ctx.limits.algo_top;
      limits &= ctx.limits.mvr;
    }
  }
  // Scratch that is sized for a frame also serves it turned on its side, which can take more.
  return ResolveImageFmtDesc(
      limits, {.variants = worst || ctx.flexible, .square = worst && ctx.flexible, .linear_variant = worst}, frame,
      out);
}

int GetInLinearImageFmtDesc(const ConfigurationContext& ctx, const FrameDesc& frame, bool worst,
                            image_fmt_desc_t& out) {
  const bool internal_ds = InternalDownscaleEnabled(ctx);
  ImageLimits limits = ctx.limits.algo_top;
  // Either the downscaler or the BRELDMA app is counted as the source of these frames. A flexible
  // configuration cannot tell which it will be and keeps to both. For strict, compressed 8-bit
  // input at full resolution, only the algorithm and the BRELDMA app count, unless
  // `force_half_res` adds MVR.
  if (internal_ds || ctx.flexible) limits &= ctx.limits.downscaler;
  if (!internal_ds || ctx.flexible) limits &= ctx.limits.breldma_app;
  if (ctx.half_res || ctx.is_10bit) limits &= ctx.limits.optical_flow;
  // MVR reads these very frames when it refines without overlap, which a forced half resolution may ask for.
  if ((ctx.half_res && !internal_ds) || ctx.usecase.force_half_res || ctx.flexible) limits &= ctx.limits.mvr;
  return ResolveImageFmtDesc(limits, {.variants = ctx.flexible, .square = worst}, frame, out);
}

std::pair<int, ModulesConfig> GetDriverModulesConfig(const zod_driver_params_t& params) {
  const bool secure = params.secure != 0;
  // FINT and MVR are built only where the host reports support; the other modules are always on.
  // The secure flag has to reach both sessions and super resolution alike.
  const ModulesConfig config{
      .downscaler_session = {secure},
      .downscaler = true,
      .breldma_app = true,
      .optical_flow_session = {secure},
      .optical_flow = true,
      .super_res_secure = secure,
      .super_res = true,
      .algo_top = true,
      .fint = params.fint_supported != 0,
      .mvr = params.mvr_supported != 0,
  };
  return {ZOX_OK, config};
}

std::pair<int, ImageLimits> GetAlgoTopImageLimits(int block_size) {
  // The limits are aligned to this one block size, so no other can be answered. On failure the
  // limits are mere defaults, and the status has to be checked before they are used.
  if (block_size == kAlgoBlockSize) return {ZOX_OK, kAlgoTopLimits};
  ZOX_ERROR("%s: Unsupported block size: %d\n", block_size);
  return {ZOX_FAILED, ImageLimits{}};
}

}  // namespace zod::driver::impl
