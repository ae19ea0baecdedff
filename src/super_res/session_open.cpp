// A session's use case, from its parameters to open and close.
#include "super_res/scale.h"
#include "super_res/session.h"
#include "zox/memory/align.h"
#include "zox/os/log.h"

int32_t super_res_get_aligned_open_params(const super_res_frame_desc_t* in, const super_res_frame_desc_t* out,
                                          super_res_open_params_t* params) {
  if (in == nullptr || out == nullptr || params == nullptr) return ZOX_FAIL(ZOX_NULL_ARG, "%s: Received NULL args");
  super_res_scale_t scale;
  if (get_scale_factor(out->width, out->height, in->width, in->height, &scale) != ZOX_OK) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Invalid scale factor\n");
  }
  const uint32_t width = zox::AlignUp(in->width, scale.Granule());
  const uint32_t height = zox::AlignUp(in->height, scale.Granule());
  params->active_en = width != in->width || height != in->height;
  if (params->active_en) params->active = *in;
  params->in = {in->fmt, width, height};
  params->out = {out->fmt, scale.Apply(width), scale.Apply(height)};
  return ZOX_OK;
}
