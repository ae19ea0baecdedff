// Kernels over whole planes.
#pragma once

#include <cstdint>

#include "zox/thread_group.h"
#include "zox/types.h"

struct image_plane_thread_info_t {
  zox_thread_group_t* thread_group;
  uint32_t num_threads;
};

struct image_plane_scratch_info_t {
  void* ptr;
  uint32_t size;
};

// The scratch of a bilinear upscale by num / den. The height and the second factor do not enter.
ZOX_API uint32_t image_plane_upscale_bilinear_get_scratch_size(uint32_t width, uint32_t height, uint32_t num,
                                                               uint32_t den, uint32_t second_num, uint32_t second_den,
                                                               uint32_t components_per_pix, uint32_t num_threads);
