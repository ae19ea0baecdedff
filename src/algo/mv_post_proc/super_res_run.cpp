// Upscales the frames of a pair with the caller's super-resolution session.
#include "algo/mv_post_proc/pair.h"
#include "super_res.h"
#include "zox/image.h"

namespace zod::algo::mv_post_proc::impl {
namespace {

// Indexed by PREV and NEXT, so the order has to follow them.
constexpr const char* kFrameNames[] = {"previous", "next"};

// `message` takes the function name first and the frame name second. A message with one %s leaves
// the second argument unused, which printf-style formatting allows. The status is handed back so
// that callers can log and return in one statement.
int Failed(int status, const char* message, const char* frame_name = "") {
  ZOX_LOG(ZOX_LOG_ERROR, message, "RunSuperRes", frame_name);
  return status;
}

// Without controls in this call, the session keeps those it has.
int SetSuperResCtrls(const Ctx& c) {
  const McScalingParams& scaling = c.in_ctrl.scaling;
  if (!scaling.enable) return ZOX_OK;
  const super_res_ctrls_t ctrls = {.quality = scaling.in_quality,
                                   .residual_gain = scaling.residual_gain,
                                   .residual_clip_lower = scaling.residual_clip_lower,
                                   .residual_clip_upper = scaling.residual_clip_upper};
  // Relies on RunSuperRes having checked that there is a session.
  return super_res_set_ctrls(*c.super_res, &ctrls);
}

super_res_frame_desc_t FrameDesc(const image_t& image) {
  return {image.fmt_desc.fmt, image.fmt_desc.width, image.fmt_desc.height};
}

// The same buffer as an image of a larger size; fails unless stride, scanlines and buffer have room for that.
int AlignSuperResImage(const image_t& image, uint32_t width, uint32_t height, image_t& aligned) {
  // Stride and scanlines stay those of the existing plane, so the pixels keep their places and
  // only the described size grows. Both images then refer to the same buffer: what is written
  // through `aligned` lands in the caller's image.
  const image_plane_desc_t& luma = image.fmt_desc.planes[0];
  image_fmt_desc_t desc;
  if (const int status =
          image_fmt_get_desc_(image.fmt_desc.fmt, width, height, luma.stride, luma.scanlines, false, &desc)) {
    return status;
  }
  return image_init(&aligned, &desc, image.buf);
}

int Upscale(super_res_ctx_impl* session, const image_t* in, image_t* out, const char* name) {
  const super_res_frame_desc_t in_desc = FrameDesc(*in);
  const super_res_frame_desc_t out_desc = FrameDesc(*out);
  super_res_open_params_t params = {};
  if (const int status = super_res_get_aligned_open_params(&in_desc, &out_desc, &params)) {
    return Failed(status, "%s: Failed to get aligned SuperRes open parameters\n");
  }

  // Declared outside the branch because `in` and `out` may point to them until super_res_process
  // returns.
  image_t padded_in = {};
  image_t padded_out = {};
  // Otherwise the session takes the caller's images as they are.
  if (params.active_en) {
    if (const int status = AlignSuperResImage(*in, params.in.width, params.in.height, padded_in)) {
      return Failed(status, "%s: Failed to align %s frame\n", name);
    }
    if (const int status = AlignSuperResImage(*out, params.out.width, params.out.height, padded_out)) {
      return Failed(status, "%s: Failed to align %s upscaled frame\n", name);
    }
    in = &padded_in;
    out = &padded_out;
  }
  if (const int status = super_res_process(session, in, out, /*latency=*/0)) {
    return Failed(status, "%s: Error while upscaling %s frame\n", name);
  }
  return ZOX_OK;
}

}  // namespace

int RunSuperRes(Ctx& c) {
  // The flag is set before any work and only if there is a session. A later run in the same call
  // returns ZOX_OK, so a failure is reported once, to whoever ran first.
  if (c.super_res == nullptr || std::exchange(c.super_res_done, true)) return ZOX_OK;
  if (const int status = SetSuperResCtrls(c)) return Failed(status, "%s: Failed to set SuperRes controls\n");
  for (const uint32_t frame : {PREV, NEXT}) {
    // A frame that lacks its input or its output is left out without an error.
    if (c.full_res[frame] == nullptr || c.upscaled[frame] == nullptr) continue;
    // The first failure ends the loop: if the previous frame fails, the next one is not tried.
    if (const int status = Upscale(*c.super_res, c.full_res[frame], c.upscaled[frame], kFrameNames[frame]))
      return status;
  }
  return ZOX_OK;
}

}  // namespace zod::algo::mv_post_proc::impl
