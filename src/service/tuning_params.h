// The tuning parameters: their descriptors, and the way of the host's values into the tuning store.
#pragma once

#include <array>
#include <cstdint>

#include "kolo_svc.h"
#include "zod_mc_config.h"

namespace zod::service {

constexpr uint32_t kNumTuningParams = 121;

using TuningDescriptors = std::array<ZodTuneDescriptor, kNumTuningParams>;
extern const TuningDescriptors kTuningDescriptors;

// The number of records, the header of one, and one value.
constexpr uint32_t kMinTuningBufferSize = 4 * sizeof(uint32_t);

// Applies a tuning buffer of at least kMinTuningBufferSize bytes, up to the first record that is cut
// off (KOLO_OK) or bad (KOLO_BAD_TUNING_CONTENT). `reporter` opens the log lines.
uint32_t ApplyTuningRecords(const char* reporter, const void* buffer, uint32_t size, McConfigTuning& store);

}  // namespace zod::service
