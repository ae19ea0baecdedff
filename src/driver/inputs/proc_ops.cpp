#include "driver/inputs/proc_ops.h"

#include <algorithm>
#include <cstring>

#include "driver/config/config.h"
#include "driver/data/frame_view.h"
#include "driver/timing.h"
#include "zox/image/image_cache.h"
#include "zox/image_plane.h"
#include "zox/mem.h"
#include "zox/memory/align.h"
#include "zox/os/log.h"
#include "zox/types.h"

namespace zod::driver::impl {
namespace {

bool SameSize(const image_fmt_desc_t& a, const image_fmt_desc_t& b) {
  return a.width == b.width && a.height == b.height;
}

int InitLumaPair(const char* reporter, const image_t& src, FrameView& src_luma, const image_t& dst,
                 FrameView& dst_luma) {
  if (const int status = InitLumaImg(src, src_luma)) {
    ZOX_LOG(ZOX_LOG_ERROR, "%s: Failed to initialize source luma image\n", reporter);
    return status;
  }
  if (const int status = InitLumaImg(dst, dst_luma)) {
    ZOX_LOG(ZOX_LOG_ERROR, "%s: Failed to initialize destination luma image\n", reporter);
    return status;
  }
  return ZOX_OK;
}

// Repeats the last element of each row, then the last row, until the plane is `width` x `height` or its memory ends.
void ExtendPlane(uint8_t* pixels, const image_plane_desc_t& plane, uint32_t width, uint32_t height) {
  const size_t element_bytes = plane.bpp_num / plane.bpp_denom;
  const size_t own_bytes = plane.width * element_bytes;
  const size_t row_bytes = std::min<size_t>(width * element_bytes, plane.stride);
  const auto row = [&](uint32_t y) { return pixels + size_t{y} * plane.stride; };

  for (uint32_t y = 0; y < plane.height; ++y) {
    for (size_t x = own_bytes; x < row_bytes; ++x) row(y)[x] = row(y)[x - element_bytes];
  }
  for (uint32_t y = plane.height; y < std::min(height, plane.scanlines); ++y) {
    std::memcpy(row(y), row(plane.height - 1), row_bytes);
  }
}

int TranslateMbiOne(const zod_mbi_t* src, zod_mbi_t* dst) {
  const auto fail = [](const char* format) {
    ZOX_LOG(ZOX_LOG_ERROR, format, "TranslateMbi");
    return ZOX_FAILED;
  };
  if (src == nullptr) return fail("%s: Received null source MBI\n");
  if (dst == nullptr) return fail("%s: Received null destination MBI\n");
  if (src->desc != dst->desc) return fail("%s: Source and destination MBI have differing descriptors\n");

  zod_buf_prop_t prop;
  zod_mbi_desc_get_buf_prop(&prop, &src->desc, /*fd_required=*/false);
  zox_opt_memcpy(reinterpret_cast<void*>(dst->buf.address), reinterpret_cast<const void*>(src->buf.address), prop.size);
  return ZOX_OK;
}

template <typename Fields>
Fields GetMbiFields(const OpticalFlowMbi& element) {
  return {element.primary().Get(OpticalFlowMbi::kForward), element.primary().Get(OpticalFlowMbi::kBackward),
          element.low_res().Get(OpticalFlowMbi::kForward), element.low_res().Get(OpticalFlowMbi::kBackward)};
}

}  // namespace

int CopySrcToDst(const image_t& src, image_t& dst, const ImageCacheFlushOpts& opts) {
  if (src.fmt_desc.fmt != dst.fmt_desc.fmt) {
    return ZOX_FAIL(ZOX_FAILED,
                    "%s: Failed to copy source image, source format %d and destination format %d mismatch\n",
                    src.fmt_desc.fmt, dst.fmt_desc.fmt);
  }
  if (opts.flush_src) zox::FlushCache(src);
  if (image_planes_copy_to_all(&src.plane_intf, &dst.plane_intf) != ZOX_OK) return ZOX_FAILED;
  if (opts.flush_dst) zox::FlushCache(dst);
  return ZOX_OK;
}

int TranslateImage(const image_t& src, image_t& dst, BreldmaApp* app, const ImageCacheFlushOpts& opts) {
  const image_fmt_desc_t& from = src.fmt_desc;
  const image_fmt_desc_t& to = dst.fmt_desc;
  if (!SameSize(from, to)) {
    return ZOX_FAIL(
        ZOX_FAILED,
        "%s: Failed to translate images, source resolution %lux%lu and destination resolution %lux%lu differ\n",
        from.width, from.height, to.width, to.height);
  }
  if (from.fmt == to.fmt) {
    ZOX_TRACE("%s: Copying source to destination\n");
    return Timed("Copy", [&] { return CopySrcToDst(src, dst, opts); });
  }

  const bool decode = image_fmt_is_brel(from.fmt);
  if (decode == image_fmt_is_brel(to.fmt)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Unable to translate format %d to %d\n", from.fmt, to.fmt);
  }
  ZOX_TRACE("%s: %s\n", decode ? "Decoding" : "Encoding");
  if (app == nullptr) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Failed to translate images, BreldmaApp is required for %s\n",
                    decode ? "decode" : "encode");
  }
  const zox::breldma_app::ProcOpts brel_opts{.clean_src = opts.flush_src, .clean_dst = true};
  if (decode) return Timed("BRELDMA Decode", [&] { return app->Decode(src, dst, brel_opts); });
  return Timed("BRELDMA Encode", [&] { return app->Encode(src, dst, brel_opts); });
}

int TranslateDownScaleImage(const image_t* src, image_t* dst, BreldmaApp* app, const ImageCacheFlushOpts& opts) {
  if (src == nullptr || dst == nullptr) return ZOX_FAIL(ZOX_FAILED, "%s: Null input/output for downscale\n");
  if (!SameSize(src->fmt_desc, dst->fmt_desc)) {
    return ZOX_FAIL(ZOX_FAILED,
                    "%s: Failed to translate downscale images, source resolution %lux%lu does not match expected "
                    "resolution %lux%lu from the destination\n",
                    src->fmt_desc.width, src->fmt_desc.height, dst->fmt_desc.width, dst->fmt_desc.height);
  }
  FrameView src_luma;
  FrameView dst_luma;
  if (const int status = InitLumaPair(__func__, *src, src_luma, *dst, dst_luma)) return status;
  // The host may give NV12 for an NV21 stream: their luma planes are the same thing under two names.
  image_fmt_t& src_fmt = src_luma->image.fmt_desc.fmt;
  if (src_fmt == IMAGE_FMT_NV12_Y && dst_luma->image.fmt_desc.fmt == IMAGE_FMT_NV21_Y) src_fmt = IMAGE_FMT_NV21_Y;
  return TranslateImage(src_luma->image, dst_luma->image, app, opts);
}

void PadLinearImage(image_t& frame, int block_size) {
  const image_fmt_desc_t& desc = frame.fmt_desc;
  const uint32_t width = zox::AlignUp(desc.width, block_size);
  const uint32_t height = zox::AlignUp(desc.height, block_size);
  if (image_fmt_is_brel(desc.fmt) || (width == desc.width && height == desc.height)) return;

  for (uint32_t i = 0; i < desc.num_planes; ++i) {
    const image_plane_desc_t& plane = desc.planes[i];
    const uint32_t subsampling = desc.width / plane.width;
    ExtendPlane(image_get_plane_ptr(&frame, i), plane, width / subsampling, height / subsampling);
  }
  zox::FlushCache(frame);
}

int PadBrelImage(BreldmaApp& app, image_t& frame, bool align16) {
  const uint32_t block_size = align16 ? kHalfResBlockSize : kFullResBlockSize;
  return Timed("BRELDMA Pad", [&] { return app.Pad(frame, {.height_alignment = block_size}, {}); });
}

int RunDownScaleOcra(DownScaler& downscaler, zod::ocra::downscaler_alpha::InParams in,
                     zod::ocra::downscaler_alpha::OutParams out) {
  ZOX_TRACE("%s: Running downscale\n");
  if (in.src == nullptr || out.dst == nullptr) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Received null source/destination image\n");
  }
  FrameView src_luma;
  FrameView dst_luma;
  if (const int status = InitLumaPair(__func__, *in.src, src_luma, *out.dst, dst_luma)) return status;
  in.src = ImageOf(src_luma);
  out.dst = ImageOf(dst_luma);
  return Timed("KOVA Downscale", [&] { return downscaler.Process(in, out, {.flush_dst = true}); });
}

zod_driver_mbi_in_params_t GetMbiInParams(const OpticalFlowMbi& element) {
  return GetMbiFields<zod_driver_mbi_in_params_t>(element);
}

zod::optical_flow_ocra::OutParams GetOpticalFlowOcraOutParams(OpticalFlowMbi& element) {
  return GetMbiFields<zod::optical_flow_ocra::OutParams>(element);
}

int TranslateMbi(const zod_driver_mbi_in_params_t& src, uint32_t mv_dir, bool low_res, OpticalFlowMbi& dst) {
  if (low_res && !dst.desc().low_res_en) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Inconsistent low-res setting in MBI destination\n");
  }
  const bool forward = mv_dir == kMvDirectionBoth || mv_dir == kMvDirectionForward;
  const bool backward = mv_dir == kMvDirectionBoth || mv_dir == kMvDirectionBackward;
  const zod::optical_flow_ocra::OutParams to = GetOpticalFlowOcraOutParams(dst);
  const struct {
    const char* name;
    bool wanted;
    const zod_mbi_t* from;
    zod_mbi_t* to;
  } fields[] = {
      {"forward", forward, src.fwd, to.mv_fw},
      {"low-res forward", forward && low_res, src.low_res_fwd, to.mv_fw_low_res},
      {"backward", backward, src.bwd, to.mv_bw},
      {"low-res backward", backward && low_res, src.low_res_bwd, to.mv_bw_low_res},
  };
  for (const auto& field : fields) {
    if (!field.wanted) continue;
    if (const int status = TranslateMbiOne(field.from, field.to)) {
      return ZOX_FAIL(status, "%s: Failed to translate %s MBI\n", field.name);
    }
  }
  return ZOX_OK;
}

int RunOpticalFlowOcra(OpticalFlow& optical_flow, zod::optical_flow_ocra::InParams in,
                       zod::optical_flow_ocra::OutParams out, bool align8) {
  ZOX_TRACE("%s: Running optical flow\n");
  const int align = align8 ? kAlgoBlockSize : 1;
  FrameView prev;
  FrameView next;
  if (const int status = InitResAlignedImage(in.prev, align, align, prev)) {
    return ZOX_FAIL(status, "%s: Failed to initialize aligned previous image\n");
  }
  if (const int status = InitResAlignedImage(in.next, align, align, next)) {
    return ZOX_FAIL(status, "%s: Failed to initialize aligned next image\n");
  }
  in.prev = ImageOf(prev);
  in.next = ImageOf(next);
  return Timed("KOVA OpticalFlow", [&] { return optical_flow.Process(in, out, {.flush_mvs = true}); });
}

void CopyMcConfig(const McConfig& src, McConfig& dst) { zox_opt_memcpy(&dst, &src, sizeof(McConfig)); }

}  // namespace zod::driver::impl
