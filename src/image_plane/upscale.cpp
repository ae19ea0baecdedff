#include "zox/memory/align.h"
#include "zox/plane_kernels.h"

uint32_t image_plane_upscale_bilinear_get_scratch_size(uint32_t width, uint32_t, uint32_t num, uint32_t den, uint32_t,
                                                       uint32_t, uint32_t components_per_pix, uint32_t num_threads) {
  if (den == 0) return 0;
  const uint64_t line = zox::AlignUp(2 * uint64_t{width}, 256) * components_per_pix * zox::DivUp(num, den);
  return zox::Saturate((line * (den + 1) + 128) * num_threads);
}
