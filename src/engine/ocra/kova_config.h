// Configuration lists of the KOVA library, with their entries reached by key:
//
//   ConfigList<ScalerKey> list;
//   list.Query(kovaScaledownQueryConfigIndices, kScalerConfigNames);
//   list[ScalerKey::kActualFps].number = 30;
#pragma once

#include <array>
#include <cstdint>

#include "kova.h"

namespace zod::ocra::utils {

// `Key` counts from 0 and ends with kCount.
template <class Key>
class ConfigList {
 public:
  static constexpr uint32_t kCount = static_cast<uint32_t>(Key::kCount);
  using Names = std::array<const char*, kCount>;  // in the order of the keys

  ConfigList() = default;
  ConfigList(const ConfigList&) = delete;
  ConfigList& operator=(const ConfigList&) = delete;

  // Has the library look up the index of every entry; returns the library's status.
  int32_t Query(int32_t (*query)(const char* const*, kovaConfigList*), const Names& names) {
    return query(names.data(), &list_);
  }

  auto& operator[](Key key) { return entries_[static_cast<uint32_t>(key)].value; }
  const kovaConfigList* get() const { return &list_; }

 private:
  kovaConfigEntry entries_[kCount];
  kovaConfigList list_ = {kCount, entries_};
};

// What a scaler is initialised with, by the downscaler and by the optical flow.
enum class ScalerKey {
  kActualFps,
  kOperationalFps,
  kMaxSrcWidth,
  kMaxSrcHeight,
  kMinDstWidth,
  kMinDstHeight,
  kSrcFormat,
  kDstFormat,
  kCount,
};

inline constexpr ConfigList<ScalerKey>::Names kScalerConfigNames = {
    "ICONFIG_ACTUAL_FPS",    "ICONFIG_OPERATIONAL_FPS", "ICONFIG_MAX_SRC_WIDTH", "ICONFIG_MAX_SRC_HEIGHT",
    "ICONFIG_MIN_DST_WIDTH", "ICONFIG_MIN_DST_HEIGHT",  "ICONFIG_SRC_FORMAT",    "ICONFIG_DST_FORMAT",
};

}  // namespace zod::ocra::utils
