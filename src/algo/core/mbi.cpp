/*
 * Works out how many bytes a buffer of block vectors and statistics needs in each format, and
 * binds a caller's buffer to such a record. Both the size query and the init function run
 * CheckMbiDesc before they rely on BufferSize. The init function takes its requirement from the
 * size query, so it demands what callers were told to provide. A record owns no memory, so
 * destroying it does nothing.
 */
#include <algorithm>

#include "algo/core/scratch.h"
#include "zod_mbi.h"
#include "zox/memory/align.h"
#include "zox/os/log.h"

namespace {

using zox::AlignUp;

// The bytes of a buffer for a grid of w x h blocks.
uint64_t BufferSize(uint32_t format, uint64_t w, uint64_t h) {
  // Rows are padded first, then the row count, then the whole plane. For 120 x 68 blocks the
  // vectors take 480 * 68 = 32640 bytes, padded to 32768, and the statistics 960 * 68 = 65280,
  // already a multiple of 256.
  const uint64_t gen2_vectors = AlignUp(AlignUp(4 * w, 16) * AlignUp(h, 4), 256);
  const uint64_t gen2_stats = AlignUp(AlignUp(8 * w, 32) * AlignUp(h, 4), 256);
  // At least 32 rows and an even number of them: 20 rows count as 32, 45 as 46.
  const uint64_t gen3_rows = AlignUp(std::max<uint64_t>(h, 32), 2);
  switch (format) {
    case ZOD_MBI_DRUSK2_WITH_STATS:
      return gen2_vectors + gen2_stats;
    case ZOD_MBI_DRUSK2:
      return gen2_vectors;
    case ZOD_MBI_DRUSK2_STATS_ONLY:
      return gen2_stats;
    case ZOD_MBI_DRUSK3_ALIGNED_WITH_STATS:
      return (AlignUp(4 * w, 128) + AlignUp(2 * w, 256)) * gen3_rows;
    case ZOD_MBI_DRUSK3_ALIGNED:
      return AlignUp(4 * w, 128) * gen3_rows;
    case ZOD_MBI_DRUSK3_WITH_STATS:
      return (4 + 2) * w * h;
    case ZOD_MBI_GPU_ALIGNED:
      return AlignUp(4 * w, 256) * AlignUp(h, 2);
    default:
      return 4 * w * h;  // the unpadded vectors of codec and GPU
  }
}

bool CheckMbiDesc(const zod_mbi_desc_t& desc) {
  // A higher value would otherwise end up in the default case of BufferSize and get a size.
  if (desc.format > ZOD_MBI_GPU) {
    ZOX_ERROR("%s: Unsupported MBI format\n");
    return false;
  }
  // The first test keeps the second from overflowing.
  return zox::FitsU32(uint64_t{desc.width} * desc.height) &&
         zox::FitsU32(BufferSize(desc.format, desc.width, desc.height));
}

}  // namespace

void zod_mbi_desc_get_buf_prop(zod_buf_prop_t* prop, const zod_mbi_desc_t* desc, bool fd_required) {
  if (prop == nullptr) return;
  *prop = {0, kMbiBufferAlign, false};
  // The record already holds size 0 at this point, which is how a missing or refused descriptor
  // shows to the caller.
  if (desc == nullptr) return;
  if (!CheckMbiDesc(*desc)) {
    ZOX_ERROR("%s: Invalid MBI descriptor\n");
    return;
  }
  *prop = {static_cast<uint32_t>(BufferSize(desc->format, desc->width, desc->height)), kMbiBufferAlign, fd_required};
}

int32_t zod_mbi_init(zod_mbi_t* mbi, const zod_mbi_desc_t* desc, const zod_buf_desc_t* buf) {
  if (mbi == nullptr || desc == nullptr || buf == nullptr || (buf->address == 0 && buf->size != 0)) return ZOX_NULL_ARG;
  if (buf->offset != 0) return ZOX_FAIL(ZOX_FAILED, "%s: Non-zero buffer offset not supported\n");
  if (!CheckMbiDesc(*desc)) return ZOX_FAIL(ZOX_FAILED, "%s: Invalid MBI descriptor\n");
  zod_buf_prop_t required;
  zod_mbi_desc_get_buf_prop(&required, desc, false);
  if (!zod::utils::IsScratchValid(required, *buf)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Received buffer descriptor does not satisfy required mbi buffer properties\n");
  }
  *mbi = zod_mbi_t{*desc, *buf};
  return ZOX_OK;
}

void zod_mbi_destroy(zod_mbi_t* /*mbi*/) {}
