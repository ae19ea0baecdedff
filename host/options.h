// The host program's command line.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "host/frame_layout.h"
#include "host/frame_rate.h"
#include "host/session.h"
#include "host/status.h"
#include "kolo_svc.h"

namespace host {

struct PictureRequest {
  uint32_t frame;  // of the output, from 0
  std::string path;
};

struct Options {
  std::string input;
  std::string output;
  std::optional<FrameRate> rate;  // nothing: twice the input's; with a scale, the input's
  Scale scale = Scale::kNone;
  std::optional<Motion> motion;  // nothing: by the frames' size
  Fallbacks fallbacks = Fallbacks::kCuts;
  uint16_t smart_fallback = 0;  // percent
  bool full_search = false;
  HostPipeline pipeline = KOLO_PIPELINE_PARALLEL;
  std::vector<PictureRequest> pictures;
  bool verbose = false;
  bool trace = false;
  bool help = false;  // then nothing else counts
};

extern const char kUsage[];

// `arguments` are those after the program's name.
Status ParseOptions(const std::vector<std::string>& arguments, Options& options);

}  // namespace host
