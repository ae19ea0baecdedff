// Buffers of motion metadata ("MBI"): one 32-bit vector record per block, written by the video
// codec, the GPU or the optical flow, and read by the algorithm's parser. This header only
// describes and checks such buffers; it does not look into them.
#pragma once

#include <cstdint>

#include "zod_algo_desc.h"
#include "zox/types.h"

// The layouts. Where statistics follow the vectors, nobody reads them.
enum zod_mbi_format_t : uint32_t {
  ZOD_MBI_DRUSK2_WITH_STATS = 0,  // codec, generation 2
  ZOD_MBI_DRUSK2 = 1,
  ZOD_MBI_DRUSK2_STATS_ONLY = 2,          // has a size, but no vectors to parse
  ZOD_MBI_DRUSK3_ALIGNED_WITH_STATS = 3,  // codec, generation 3; aligned: rows padded to 32 records
  ZOD_MBI_DRUSK3_WITH_STATS = 4,
  ZOD_MBI_DRUSK3_ALIGNED = 5,  // also what the optical flow writes
  ZOD_MBI_DRUSK3 = 6,
  ZOD_MBI_GPU_ALIGNED = 7,  // rows padded to 64 records
  ZOD_MBI_GPU = 8,
};

constexpr uint32_t kMbiBufferAlign = 4096;

struct zod_mbi_desc_t {
  uint32_t format;  // a zod_mbi_format_t
  uint32_t width;   // in blocks
  uint32_t height;
};

constexpr bool operator==(const zod_mbi_desc_t& a, const zod_mbi_desc_t& b) {
  return a.format == b.format && a.width == b.width && a.height == b.height;
}
constexpr bool operator!=(const zod_mbi_desc_t& a, const zod_mbi_desc_t& b) { return !(a == b); }

// A descriptor bound to a buffer, which stays its owner's.
struct zod_mbi_t {
  zod_mbi_desc_t desc;
  zod_buf_desc_t buf;
};

// What a buffer for `desc` must be like; {0, 4096, 0} for a null or invalid descriptor.
ZOX_API void zod_mbi_desc_get_buf_prop(zod_buf_prop_t* prop, const zod_mbi_desc_t* desc, bool fd_required);

// Checks `buf` against `desc` and binds the two; `mbi` is written only on success.
ZOX_API int32_t zod_mbi_init(zod_mbi_t* mbi, const zod_mbi_desc_t* desc, const zod_buf_desc_t* buf);
ZOX_API void zod_mbi_destroy(zod_mbi_t* mbi);
