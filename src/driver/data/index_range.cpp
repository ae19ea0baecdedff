#include "driver/data/index_range.h"

#include "zox/os/log.h"
#include "zox/types.h"

namespace zod::utils {

int IndexRangeManager::AddRange(RangeInfo info) {
  if (info.id < 0 || info.count < 0) return ZOX_FAILED;
  if (info.id < static_cast<int>(ranges_.size())) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Invalid id (%d), id's must be added in increasing order\n", info.id);
  }
  ranges_.resize(info.id);
  ranges_.push_back({total_, info.count});
  total_ += info.count;
  return ZOX_OK;
}

IndexRangeManager::Range IndexRangeManager::GetRange(int id) const {
  return id >= 0 && id < static_cast<int>(ranges_.size()) ? ranges_[id] : Range{};
}

}  // namespace zod::utils
