/*
 * Reads the command line into Options, driven by a table. ParseOptions walks the arguments once,
 * looks each option up in kOptions, checks that enough values follow, and hands them to the row's
 * function, which stores them or fails. Arguments that are not options are collected as paths and
 * become input and output at the end, so they may stand before, between or after the options.
 * Rules that concern several options are checked after the walk.
 */
#include "host/options.h"

#include "host/file.h"
#include "host/numbers.h"

namespace host {

// The limits and defaults named here are set elsewhere: the sizes in frame_layout.cpp, the
// defaults in Options and UsualMotion. A change there has to be repeated in this text.
const char kUsage[] = R"(Usage: zod_host [OPTION]... IN OUT

Changes the frame rate of a Y4M clip, drawing the new frames by motion compensation. The clip is
progressive 4:2:0 of 8 or 10 bits, up to 3840x2160. IN and OUT are files, or - for standard input and
output. A file appears only when all went well.

  --rate RATE               frames/s of the output: 60, 59.94, 60000/1001 (default: twice the input's)
  --scale FACTOR            enlarge an 8-bit clip by 2 (sides of up to 1920) or 1.5 (up to 2432), to
                            3840x2160 at most, and keep its rate; with --rate, draw new frames too,
                            if the clip is not too large for both
  --motion SIZE             work out motion at full size (default up to 1280x720; 1920x1080 at most),
                            which follows 127 pixels a frame across and 63 up or down, or at half
                            size, which follows twice that and is faster, but a little less exact
  --fallbacks WHERE         where frames are repeated or blended instead of drawn: at cuts (default),
                            at all places that the library's presets doubt, or at none
  --smart-fallback PERCENT  how readily frames are repeated where little moves (default: 0, never)
  --full-search             search for motion in software instead of by the optical flow
  --pipeline NAME           parallel (default) or sequential
  --picture N FILE          also write output frame N, counted from 0, as a PNG picture; may be repeated
  --verbose                 show the library's messages
  --trace                   show them, and each call's controls and clock votes too
  --help                    show this text
)";

namespace {

Status SetRate(const std::string* values, Options& options) {
  options.rate = ParseFrameRate(values[0]);
  if (!options.rate) return Failure("'", values[0], "' is no frame rate; write it like 60, 59.94 or 60000/1001");
  return {};
}

Status AddPicture(const std::string* values, Options& options) {
  const std::optional<uint32_t> frame = ParseNumber(values[0]);
  if (!frame) return Failure("'", values[0], "' is no frame number");
  // A lone dash would otherwise be taken as the name of a file.
  if (values[1] == kStandardStream) return Failure("a picture needs a file of its own");
  options.pictures.push_back({*frame, values[1]});
  return {};
}

Status SetSmartFallback(const std::string* values, Options& options) {
  const std::optional<uint32_t> percent = ParseNumber(values[0]);
  if (!percent || *percent > 100) return Failure("'", values[0], "' is no percentage from 0 to 100");
  options.smart_fallback = static_cast<uint16_t>(*percent);
  return {};
}

template <typename Value>
struct Choice {
  const char* word;
  Value value;
};

constexpr Choice<Scale> kScales[] = {{"2", Scale::kTwo}, {"1.5", Scale::kOneAndAHalf}};
constexpr Choice<Motion> kMotions[] = {{"full", Motion::kFull}, {"half", Motion::kHalf}};
constexpr Choice<Fallbacks> kFallbacks[] = {
    {"cuts", Fallbacks::kCuts}, {"all", Fallbacks::kAll}, {"none", Fallbacks::kNone}};
constexpr Choice<HostPipeline> kPipelines[] = {{"sequential", KOLO_PIPELINE_SEQUENTIAL},
                                               {"parallel", KOLO_PIPELINE_PARALLEL}};

// Instantiated once per option, with the member to set and the table of its words. While it
// searches, it also collects the words for the message, with a comma before each further word and
// "or" before the last: "cuts, all or none". A member that is an optional, such as `motion`,
// becomes set by the assignment.
template <auto field, const auto& choices>
Status SetChoice(const std::string* values, Options& options) {
  std::string words;
  for (const auto& choice : choices) {
    if (values[0] == choice.word) {
      options.*field = choice.value;
      return {};
    }
    if (!words.empty()) words += &choice == std::end(choices) - 1 ? " or " : ", ";
    words += choice.word;
  }
  return Failure("choose ", words, ", not '", values[0], "'");
}

template <bool Options::*flag>
Status SetFlag(const std::string*, Options& options) {
  options.*flag = true;
  return {};
}

// `apply` reads its values without checking how many there are, so `num_values` has to cover every
// index it uses: AddPicture reads values[1] and therefore needs 2.
struct OptionRow {
  const char* name;
  size_t num_values;
  Status (*apply)(const std::string* values, Options& options);
};

constexpr OptionRow kOptions[] = {
    {"--rate", 1, SetRate},
    {"--scale", 1, SetChoice<&Options::scale, kScales>},
    {"--motion", 1, SetChoice<&Options::motion, kMotions>},
    {"--fallbacks", 1, SetChoice<&Options::fallbacks, kFallbacks>},
    {"--smart-fallback", 1, SetSmartFallback},
    {"--full-search", 0, SetFlag<&Options::full_search>},
    {"--pipeline", 1, SetChoice<&Options::pipeline, kPipelines>},
    {"--picture", 2, AddPicture},
    {"--verbose", 0, SetFlag<&Options::verbose>},
    {"--trace", 0, SetFlag<&Options::trace>},
    {"--help", 0, SetFlag<&Options::help>},
};

// The whole name has to match, so neither a shortened name nor "--rate=60" is found.
const OptionRow* FindOption(const std::string& name) {
  for (const OptionRow& row : kOptions) {
    if (name == row.name) return &row;
  }
  return nullptr;
}

}  // namespace

Status ParseOptions(const std::vector<std::string>& arguments, Options& options) {
  std::vector<std::string> paths;
  for (size_t next = 0; next < arguments.size();) {
    const std::string& argument = arguments[next++];
    // A lone dash is a path, not an option. An empty argument also counts as a path: its [0] is
    // the terminating zero.
    if (argument == kStandardStream || argument[0] != '-') {
      paths.push_back(argument);
      continue;
    }
    const OptionRow* option = FindOption(argument);
    if (option == nullptr) return Failure("there is no option ", argument);
    // Has to come before `apply`, which reads straight from the argument list. Values are not
    // examined here, so in "--rate --help" the second word is taken as the rate and refused.
    if (arguments.size() - next < option->num_values) return Failure("a value is missing after ", argument);
    if (Status status = option->apply(arguments.data() + next, options); !status.ok()) {
      return Failure(argument, ": ", status.message);
    }
    next += option->num_values;
  }
  // Leaves before the checks below, so that --help works without paths. A wrong option ahead of or
  // behind it still fails, since the walk is complete by now.
  if (options.help) return {};
  // Only a motion size given by the user can clash; an unset one does not equal kFull.
  if (options.scale != Scale::kNone && options.motion == Motion::kFull) {
    return Failure("--scale works out motion at half size; it does not go with --motion full");
  }
  if (paths.size() != 2) return Failure("name one input and one output");
  options.input = paths[0];
  options.output = paths[1];
  return {};
}

}  // namespace host
