// Shares one flat array of host buffers among the parts of a composite object: part `id` gets a
// run of consecutive entries.
#pragma once

#include <optional>
#include <vector>

namespace zod::utils {

class IndexRangeManager {
 public:
  struct Range {
    int start = 0;
    int count = 0;
  };
  struct RangeInfo {
    int id = 0;
    int count = 0;
  };

  // Appends the range of one part. Ids must increase; skipped ones get empty ranges.
  int AddRange(RangeInfo info);
  // Empty for an id that was never added.
  Range GetRange(int id) const;
  int total() const { return total_; }

 private:
  std::vector<Range> ranges_;
  int total_ = 0;
};

// A run of entries in somebody else's array.
template <typename T>
struct Slice {
  T* data = nullptr;
  int count = 0;
};

// An array cut up by an IndexRangeManager.
template <typename T>
class ScratchManager {
 public:
  // None when `all` is shorter than the ranges, or null though not empty.
  static std::optional<ScratchManager> Create(Slice<T> all, const IndexRangeManager& ranges) {
    if (all.count < ranges.total() || (all.data == nullptr && all.count != 0)) return std::nullopt;
    return ScratchManager(all.data, ranges);
  }

  Slice<T> Get(int id) const {
    const IndexRangeManager::Range range = ranges_.GetRange(id);
    return range.count == 0 ? Slice<T>{} : Slice<T>{data_ + range.start, range.count};
  }

 private:
  ScratchManager(T* data, const IndexRangeManager& ranges) : data_(data), ranges_(ranges) {}

  T* data_;
  IndexRangeManager ranges_;
};

}  // namespace zod::utils
