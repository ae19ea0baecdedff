// Configuration lists: from names to indices, and from a filled list to the values that count here.
// Frame rates, the AM filter, the pack format and the extra outputs have no effect on this engine.
#pragma once

#include <cstdint>
#include <optional>

#include "kova.h"

namespace kova {

// A bit for each kind of instance.
enum Users : uint8_t { kScaler = 1, kFlow = 2, kBoth = kScaler | kFlow };

int32_t QueryIndices(Users user, const char* const* names, kovaConfigList* list);

struct ScalerConfig {
  uint32_t max_src_width;
  uint32_t max_src_height;
  uint32_t min_dst_width;
  uint32_t min_dst_height;
  kovaColorFormat src_format;
  kovaColorFormat dst_format;
};

struct FlowConfig {
  uint32_t width;
  uint32_t height;
  bool both_ways;
};

// Each gives nothing when a value is missing or impossible.
std::optional<ScalerConfig> ReadScalerConfig(const kovaConfigList* list);
std::optional<FlowConfig> ReadFlowConfig(const kovaConfigList* list);

// Of the list of one scaler run, which may be null.
bool AsksForBilinear(const kovaConfigList* list);

}  // namespace kova
