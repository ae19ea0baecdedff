// The built-in values of McConfig.
#pragma once

#include "zod_mc_config.h"

namespace zod::algo {

// The store before any tuning.
extern const McConfigTuning kBuiltInTuning;

}  // namespace zod::algo
