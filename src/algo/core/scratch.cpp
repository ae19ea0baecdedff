#include "algo/core/scratch.h"

#include "zox/memory/align.h"

bool zod::utils::IsScratchValid(const zod_buf_prop_t& req, const zod_buf_desc_t& buf) {
  // An all-zero requirement asks for nothing, not even an alignment.
  const bool aligned = req.alignment == 0 || zox::IsAligned(buf.address, req.alignment);
  const bool large_enough = buf.size >= req.size && (buf.address != 0 || req.size == 0);
  return aligned && large_enough && (!req.needs_fd || buf.fd >= 0);
}
