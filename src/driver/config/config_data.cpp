// The configuration of the driver data: which images, motion metadata and records a use case needs.
#include <algorithm>

#include "driver/config/config_context.h"
#include "zox/memory/align.h"
#include "zox/os/log.h"
#include "zox/types.h"

namespace zod::driver::impl {
namespace {

// An image that two modules touch has to meet the limits of both. `first` is a copy, so narrowing
// it leaves the limits in the context as they were.
ImageLimits Both(ImageLimits first, const ImageLimits& second) { return first &= second; }

// Halves both sides and rounds up, so an odd grid keeps its last column and row: 15x9 becomes 8x5,
// where rounding down would leave 7x4 and lose the edge.
zod_mbi_desc_t HalfGrid(const zod_mbi_desc_t& desc) {
  return {desc.format, zox::DivUp(desc.width, 2), zox::DivUp(desc.height, 2)};
}

// A square of the longer side holds the grid upright or turned: 240x135 becomes 240x240. The
// maximum is taken before either side is written.
void MakeSquare(zod_mbi_desc_t& desc) { desc.width = desc.height = std::max(desc.width, desc.height); }

// Only a 10-bit input at half resolution needs this image. Otherwise the batch size is 0 and the
// layout stays at its default, so nobody may read `fmt_desc` before checking the size.
int GetInDownshiftImageBatchConfig(const ConfigurationContext& ctx, ImageBatch::Desc& out) {
  out = {.batch_size = ctx.is_10bit && ctx.half_res ? 1 : 0, .separate_bufs = true};
  if (out.batch_size == 0) return ZOX_OK;
  // The image keeps the full input size and changes only the format, and its layout has to suit
  // the BREL DMA and the downscaler alike.
  if (const int status = ResolveImageFmtDesc(Both(ctx.limits.breldma_app, ctx.limits.downscaler),
                                             {.variants = ctx.flexible}, ctx.in_frame_8bit, out.fmt_desc)) {
    return ZOX_FAIL(status, "%s: Failed to resolve image format descriptor for input downshift\n");
  }
  return ZOX_OK;
}

// The algorithm itself sizes this output, from the same parameters that the module configuration
// opens it with. Deriving them in any other way could make the buffer and the algorithm disagree.
int GetMvInterpOutBatchConfig(const ConfigurationContext& ctx, MvInterpOutBatch::Desc& out) {
  zod_algo_top_usecase_params_t algo_usecase;
  if (const int status = GetAlgoTopUsecaseParams(ctx, algo_usecase)) {
    return ZOX_FAIL(status, "%s: Failed to get algo top usecase parameters");
  }
  out = {.batch_size = 1};
  zod_algo_top_get_mv_interp_out_desc(&out.mv_interp_out_desc, &algo_usecase);
  return ZOX_OK;
}

// Super resolution writes this image and FINT's limits apply to it as well, so it is linear
// whatever the format of the output. Without super resolution the batch is empty.
int GetInUpscaledImageFmtDesc(const ConfigurationContext& ctx, ImageBatch::Desc& out) {
  out = {.batch_size = ctx.SuperResEnabled() ? 1 : 0};
  if (out.batch_size == 0) return ZOX_OK;

  const FrameDesc frame = image_fmt_to_linear(ctx.out_frame);
  super_res_open_params_t aligned{};
  if (super_res_get_aligned_open_params(&ctx.in_frame, &frame, &aligned) != ZOX_OK) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Failed to get super_res aligned open parameters\n");
  }
  // With `active_en` set, super resolution works on the size that it returned in `aligned.out`,
  // and the memory must cover that size rather than the true output.
  if (const int status = ResolveImageFmtDesc(Both(ctx.limits.fint, ctx.limits.super_res), {.variants = ctx.flexible},
                                             aligned.active_en ? aligned.out : frame, out.fmt_desc)) {
    return status;
  }
  // Without padding the layout already has the true size. A flexible layout is kept as resolved,
  // since it has to hold the largest variant and not just this frame.
  if (!aligned.active_en || ctx.flexible) return ZOX_OK;

  // Super resolution writes a padded frame; everybody else sees the true size in that layout.
  const image_plane_desc_t padded = out.fmt_desc.planes[0];
  // Only width and height go back to the true size, while stride and scanlines stay padded. If
  // 1080 rows were padded to 1088, the layout would say 1080 rows and still span at least 1088
  // scanlines. The plane was copied beforehand because this call overwrites the descriptor it came
  // from.
  return image_fmt_get_desc_(aligned.out.fmt, frame.width, frame.height, padded.stride, padded.scanlines, false,
                             &out.fmt_desc);
}

// FINT draws into these when the host's linear frames do not suit it; the algorithm, when the outputs are compressed.
int GetOutLinearImageBatchConfig(const ConfigurationContext& ctx, ImageBatch::Desc& out) {
  const bool fint = ctx.params.fint_supported != 0;
  const bool brel = image_fmt_is_brel(ctx.out_frame.fmt);
  // The two cases are opposites: with FINT a linear output needs the image, without FINT a
  // compressed one does. A flexible configuration provides it either way, as the format may change
  // later.
  const bool needed = fint ? !brel : brel;
  out = {.batch_size = needed || ctx.flexible ? 1 : 0};
  if (out.batch_size == 0) return ZOX_OK;

  // FINT's own limits suffice for its image. Without FINT the algorithm and the BREL DMA share the
  // image, so both have a say.
  const ImageLimits limits = fint ? ctx.limits.fint : Both(ctx.limits.breldma_app, ctx.limits.algo_top);
  const FrameDesc frame = image_fmt_to_linear(fint ? ctx.out_frame_8bit : ctx.out_frame);
  if (const int status = ResolveImageFmtDesc(limits, {}, frame, out.fmt_desc)) {
    return ZOX_FAIL(status, "%s: Failed to resolve image format descriptor for output linear image\n");
  }
  return ZOX_OK;
}

// Fills `desc` batch by batch and stops at the first failure, so a failed call leaves it partly
// filled. The context comes first because every layout is derived from it.
int GetDriverDataDesc(const zod_driver_params_t& params, const zod_driver_usecase_params_t& usecase, bool flexible,
                      DriverData::Desc& desc) {
  ConfigurationContext ctx;
  if (const int status = ctx.Init(params, usecase, flexible)) {
    return ZOX_FAIL(status, "%s: Failed to initialize configuration context\n");
  }
  if (const int status = GetInCopyImageBatchConfig(ctx, /*worst=*/false, desc.in_copy_image)) {
    return ZOX_FAIL(status, "%s: Failed to get input copy image batch descriptor\n");
  }
  if (const int status = GetInDownshiftImageBatchConfig(ctx, desc.in_downshift_image)) {
    return ZOX_FAIL(status, "%s: Failed to get input downshift image batch descriptor\n");
  }
  if (const int status = GetInLinearImageBatchConfig(ctx, /*worst=*/false, desc.in_linear_image)) {
    return ZOX_FAIL(status, "%s: Failed to get input linear image batch descriptor\n");
  }
  desc.optical_flow_mbi = {GetOpticalFlowMbiDesc(ctx), /*batch_size=*/1};
  if (const int status = GetMvInterpOutBatchConfig(ctx, desc.mv_interp_out)) {
    return ZOX_FAIL(status, "%s: Failed to get MV interp out batch descriptor\n");
  }
  if (const int status = GetInUpscaledImageFmtDesc(ctx, desc.in_upscaled_image)) {
    return ZOX_FAIL(status, "%s: Failed to get input upscaled image batch descriptor\n");
  }
  if (const int status = GetOutLinearImageBatchConfig(ctx, desc.out_linear_image)) {
    return ZOX_FAIL(status, "%s: Failed to get output linear image batch descriptor\n");
  }
  desc.mc_config = {.batch_size = 1};
  // Has the same shape as the interpolation output, so the copy must come after that descriptor is
  // filled.
  desc.mv_interp_out_equiv_map = desc.mv_interp_out;
  return ZOX_OK;
}

}  // namespace

int GetInCopyImageBatchConfig(const ConfigurationContext& ctx, bool worst, ImageBatch::Desc& out) {
  out = {.batch_size = 1, .separate_bufs = true};
  if (const int status = GetInCopyImageFmtDesc(ctx, ctx.in_frame, worst, out.fmt_desc)) {
    return ZOX_FAIL(status, "%s: Failed to resolve image format descriptor for input copy\n");
  }
  return ZOX_OK;
}

int GetInLinearImageBatchConfig(const ConfigurationContext& ctx, bool worst, ImageBatch::Desc& out) {
  out = {.batch_size = 1, .separate_bufs = true};
  // Uses the processing frame in its linear 8-bit form, not the input frame: the motion stages
  // read this image.
  if (const int status = GetInLinearImageFmtDesc(ctx, image_fmt_to_linear(ctx.proc_frame_8bit), worst, out.fmt_desc)) {
    return ZOX_FAIL(status, "%s: Failed to resolve image format descriptor for input linear image\n");
  }
  return ZOX_OK;
}

// The driver data, the optical flow and the algorithm all take their grids from here, which keeps
// the buffers and their users in step.
OpticalFlowMbi::Desc GetOpticalFlowMbiDesc(const ConfigurationContext& ctx) {
  const zod_driver_usecase_params_t& usecase = ctx.usecase;
  OpticalFlowMbi::Desc desc{.separate_bufs = true};
  if (usecase.ext_mbi_en) {
    desc.mbi_desc = usecase.mbi_desc;
    desc.low_res_en = TakesLowResMbi(usecase);
    // The low resolution grid is filled in even when it is disabled, so that its descriptor always
    // has a size; `low_res_en` alone tells whether it is used.
    desc.low_res_mbi_desc = desc.low_res_en ? usecase.low_res_mbi_desc : HalfGrid(desc.mbi_desc);
  } else {
    // One entry for each block, rounded up so that a partial block at the edge gets its own. With
    // a block of 16, for example, 1080 rows would need 68 entries.
    desc.mbi_desc = {OpticalFlow::GetDefaultMvMbiFmt(), zox::DivUp(ctx.proc_frame.width, kAlgoBlockSize),
                     zox::DivUp(ctx.proc_frame.height, kAlgoBlockSize)};
    desc.low_res_en = !usecase.low_res_mbi_disable;
    desc.low_res_mbi_desc = HalfGrid(desc.mbi_desc);
  }
  // Squaring comes last, so that grids supplied by the caller are covered as well as derived ones:
  // 240x135 with its half 120x68 becomes 240x240 and 120x120.
  if (ctx.flexible) {
    MakeSquare(desc.mbi_desc);
    MakeSquare(desc.low_res_mbi_desc);
  }
  return desc;
}

// The descriptor is complete only when the status is ZOX_OK.
std::pair<int, DriverData::Desc> GetDriverDataDesc(const zod_driver_params_t& params,
                                                   const zod_driver_usecase_params_t& usecase) {
  DriverData::Desc desc;
  const int status = GetDriverDataDesc(params, usecase, /*flexible=*/false, desc);
  return {status, desc};
}

// As above, but the descriptor also makes room for other use cases, such as a turned frame.
std::pair<int, DriverData::Desc> GetDriverDataDescFlexible(const zod_driver_params_t& params,
                                                           const zod_driver_usecase_params_t& usecase) {
  DriverData::Desc desc;
  const int status = GetDriverDataDesc(params, usecase, /*flexible=*/true, desc);
  return {status, desc};
}

}  // namespace zod::driver::impl
