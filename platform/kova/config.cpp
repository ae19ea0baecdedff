/*
 * Turns filled configuration lists into checked config structs. QueryIndices writes into each
 * entry the row that its name has in kKeys; the read functions later look up the same names and
 * find the entries by that row, so the table is what ties the two steps together. A Reader notes
 * in one flag whether anything was missing, which lets a whole config be read first and judged
 * once at the end.
 */
#include "kova/config.h"

#include <algorithm>
#include <iterator>
#include <string_view>

namespace kova {
namespace {

// Applies to width and height alike, and is itself still accepted.
constexpr uint32_t kMaxFlowSize = 4096;

// A name's index is its row.
constexpr struct Key {
  std::string_view name;
  // The kinds of instance that may ask for this name, as a bit mask.
  Users users;
} kKeys[] = {
    {"ICONFIG_ACTUAL_FPS", kBoth},         {"ICONFIG_OPERATIONAL_FPS", kBoth},    {"ICONFIG_MAX_SRC_WIDTH", kScaler},
    {"ICONFIG_MAX_SRC_HEIGHT", kScaler},   {"ICONFIG_MIN_DST_WIDTH", kScaler},    {"ICONFIG_MIN_DST_HEIGHT", kScaler},
    {"ICONFIG_SRC_FORMAT", kScaler},       {"ICONFIG_DST_FORMAT", kScaler},       {"FCONFIG_INTERPOLATION", kScaler},
    {"ICONFIG_REF_IMAGE_INFO", kFlow},     {"ICONFIG_CUR_IMAGE_INFO", kFlow},     {"ICONFIG_AM_FILTER_CONFIG", kFlow},
    {"ICONFIG_CONF_OUTPUT_ENABLE", kFlow}, {"ICONFIG_SLIC_OUTPUT_ENABLE", kFlow}, {"ICONFIG_MV_PACK_FORMAT", kFlow},
    {"ICONFIG_OF_DIRECTION", kFlow},
};

const Key* FindKey(std::string_view name) {
  const Key* key = std::find_if(std::begin(kKeys), std::end(kKeys), [&](const Key& row) { return row.name == name; });
  return key != std::end(kKeys) ? key : nullptr;
}

// Takes values out of a list, and remembers whether all that were asked for were there.
class Reader {
 public:
  explicit Reader(const kovaConfigList* list) : list_(list) {}

  // A missing entry reads as 0 and clears complete_; because of the &=, no later success sets it
  // again.
  uint32_t Number(std::string_view name) {
    const kovaConfigEntry* entry = Find(name);
    complete_ &= entry != nullptr;
    return entry != nullptr ? entry->value.number : 0;
  }

  template <class T>
  T PointedTo(std::string_view name) {
    const kovaConfigEntry* entry = Find(name);
    // The entry points at the caller's own object, which is copied here and so has to live only
    // until the read is over. A null pointer counts as missing.
    const T* value = entry != nullptr ? static_cast<const T*>(entry->value.pointer) : nullptr;
    complete_ &= value != nullptr;
    return value != nullptr ? *value : T{};
  }

  bool complete() const { return complete_; }

 private:
  const kovaConfigEntry* Find(std::string_view name) const {
    if (list_ == nullptr || list_->entries == nullptr) return nullptr;
    // The name must be a row of kKeys, since the result of FindKey is used without a check. If an
    // index occurs twice in the list, the first entry wins.
    const auto index = FindKey(name) - kKeys;
    for (uint32_t i = 0; i < list_->count; ++i) {
      if (list_->entries[i].index == index) return &list_->entries[i];
    }
    return nullptr;
  }

  const kovaConfigList* list_;
  bool complete_ = true;
};

bool IsFlowExtent(uint32_t pixels, uint32_t unit) {
  return pixels >= kKovaFlowMinSize && pixels <= kMaxFlowSize && pixels % unit == 0;
}

}  // namespace

int32_t QueryIndices(Users user, const char* const* names, kovaConfigList* list) {
  if (names == nullptr || list == nullptr || list->entries == nullptr) return KOVA_BAD_ARGUMENT;
  for (uint32_t i = 0; i < list->count; ++i) {
    const Key* key = names[i] != nullptr ? FindKey(names[i]) : nullptr;
    // A kScaler name asked for by a flow gives 1 & 2 = 0 and is refused, while a kBoth name gives
    // 3 & 2 = 2. The entries before a refused name have already received their index by then.
    if (key == nullptr || (key->users & user) == 0) return KOVA_BAD_ARGUMENT;
    list->entries[i].index = static_cast<int32_t>(key - kKeys);
  }
  return KOVA_OK;
}

std::optional<ScalerConfig> ReadScalerConfig(const kovaConfigList* list) {
  Reader reader(list);
  const ScalerConfig config = {.max_src_width = reader.Number("ICONFIG_MAX_SRC_WIDTH"),
                               .max_src_height = reader.Number("ICONFIG_MAX_SRC_HEIGHT"),
                               .min_dst_width = reader.Number("ICONFIG_MIN_DST_WIDTH"),
                               .min_dst_height = reader.Number("ICONFIG_MIN_DST_HEIGHT"),
                               .src_format = reader.PointedTo<kovaColorFormat>("ICONFIG_SRC_FORMAT"),
                               .dst_format = reader.PointedTo<kovaColorFormat>("ICONFIG_DST_FORMAT")};
  // The larger of the two formats stands for both in the range check. A missing format reads as
  // zero and would pass it, so complete() is needed as well.
  if (!reader.complete() || std::max(config.src_format, config.dst_format) > KOVA_COLOR_BREL_NV12) return std::nullopt;
  return config;
}

std::optional<FlowConfig> ReadFlowConfig(const kovaConfigList* list) {
  Reader reader(list);
  const auto ref = reader.PointedTo<_kovaImageInfo>("ICONFIG_REF_IMAGE_INFO");
  const auto cur = reader.PointedTo<_kovaImageInfo>("ICONFIG_CUR_IMAGE_INFO");
  const bool both_ways = reader.PointedTo<uint8_t>("ICONFIG_OF_DIRECTION") == 1;
  // Sizes must match exactly, and the height must be a multiple of two blocks where the width
  // needs only one. Missing infos are all zeros here.
  const bool possible = ref.width == cur.width && ref.height == cur.height &&
                        IsFlowExtent(ref.width, kKovaFlowBlockSize) && IsFlowExtent(ref.height, 2 * kKovaFlowBlockSize);
  if (!reader.complete() || !possible) return std::nullopt;
  return FlowConfig{ref.width, ref.height, both_ways};
}

// A null list, a missing entry and any value but 1 all give false, so complete() is not asked.
bool AsksForBilinear(const kovaConfigList* list) {
  return Reader(list).PointedTo<uint8_t>("FCONFIG_INTERPOLATION") == 1;
}

}  // namespace kova
