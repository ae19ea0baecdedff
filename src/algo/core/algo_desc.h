// What the library itself asks about the records of zod_algo_desc.h.
#pragma once

#include <cstdint>

#include "zod_algo_desc.h"

namespace zod::algo {

// Same format, width and height; with `strict` the same layout in memory too.
bool ImgDescEq(const zod_algo_img_desc_t& a, const zod_algo_img_desc_t& b, bool strict);

// Bytes of the record's buffer.
uint32_t MvPostProcOutSize(const zod_algo_mv_post_proc_out_desc_t& desc);
uint32_t MvInterpOutSize(const zod_algo_mv_interp_out_desc_t& desc);

}  // namespace zod::algo
