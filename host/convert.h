// Converts one clip, from file to file. Reading, converting and writing overlap.
#pragma once

#include "host/options.h"
#include "host/progress.h"
#include "host/status.h"

namespace host {

// A failure leaves an output file as it was. Into a pipe or a device, all frames before a break in the
// input are converted and written, and then the failure is reported.
Status ConvertClip(const Options& options, Tally& tally);

}  // namespace host
