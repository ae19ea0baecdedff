#include "algo/runtime/module.h"

#include <algorithm>

#include "algo/core/blk_info.h"
#include "zox/memory/align.h"

namespace zod::algo::modules {
namespace {

constexpr uint32_t kVtcmWanted = 4 << 20;
constexpr uint32_t kVtcmNeeded = 256 << 10;

}  // namespace

bool IsSupportedSize(const FrameBufDim& dim) {
  // The kernels count in int, so a size beyond that is refused too.
  return static_cast<int32_t>(dim.width) >= kMinWidth && static_cast<int32_t>(dim.height) >= kMinHeight &&
         dim.height % kBlockSize == 0;
}

zod_algo_mv_desc_t GridOf(const FrameBufDim& dim) {
  return {kMvFormat8, zox::DivUp(dim.width, kBlockSize), zox::DivUp(dim.height, kBlockSize)};
}

int WorkerCount(int32_t num_threads) {
  if (num_threads == 3) return 2;
  return num_threads == 0 ? zod::utils::kMaxWorkers : std::min(num_threads, zod::utils::kMaxWorkers);
}

void GetVtcmReq(zod_vtcm_params* out, const void* usecase, const zod_vtcm_info* available) {
  if (out == nullptr) return;
  *out = {.size = usecase != nullptr && available != nullptr ? std::min(available->size, kVtcmWanted) : 0};
}

bool HoldsEnoughVtcm(const zod_vtcm_ctx* vtcm) {
  return zod_vtcm_acquired(vtcm) && zod_vtcm_get_size(vtcm) >= kVtcmNeeded && zod_vtcm_get_const_ptr(vtcm) != nullptr;
}

}  // namespace zod::algo::modules
