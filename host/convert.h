// Converts one clip, from file to file. Reading, converting and writing overlap.
#pragma once

#include "host/options.h"
#include "host/progress.h"
#include "host/status.h"

namespace host {

// What can be refused is refused before the output is touched. When the input breaks off, all
// frames before the break are converted and written, and then the failure is reported.
Status ConvertClip(const Options& options, Tally& tally);

}  // namespace host
