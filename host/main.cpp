// zod_host: changes the frame rate of a Y4M clip through the library's exported functions.
// Exit status: 0 done, 1 the conversion failed, 2 the command line is wrong.
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <exception>

#include "host/convert.h"
#include "host/options.h"
#include "host/output_file.h"
#include "kolo_svc.h"
#include "zox/log.h"

namespace {

constexpr int kExitUsage = 2;

uint32_t LogMask(const host::Options& options) {
  if (options.trace) return ZOX_LOG_DEFAULT_MASK | ZOX_LOG_MEDIUM;
  return options.verbose ? ZOX_LOG_DEFAULT_MASK : ZOX_LOG_FATAL;
}

int Run(const std::vector<std::string>& arguments) {
  host::Options options;
  if (const host::Status status = host::ParseOptions(arguments, options); !status.ok()) {
    std::fprintf(stderr, "zod_host: %s (see --help)\n", status.message.c_str());
    return kExitUsage;
  }
  if (options.help) {
    std::fputs(host::kUsage, stdout);
    return EXIT_SUCCESS;
  }

  kolo_svc_set_logflag_zod(LogMask(options));
  host::Tally tally;
  if (const host::Status status = host::ConvertClip(options, tally); !status.ok()) {
    std::fprintf(stderr, "zod_host: %s\n", status.message.c_str());
    return EXIT_FAILURE;
  }
  std::fprintf(stderr, "%s\n", host::Summary(tally).c_str());
  return EXIT_SUCCESS;
}

}  // namespace

int main(int argc, char** argv) {
  // A closed pipe, or a file beyond the user's limit, is then a failed write with a message.
  for (const int signal : {SIGPIPE, SIGXFSZ}) std::signal(signal, SIG_IGN);
  try {
    host::OutputFile::RemovePartsOnSignals("zod_host: ");
    return Run({argv + 1, argv + argc});
  } catch (const std::bad_alloc&) {
    std::fputs("zod_host: out of memory\n", stderr);
  } catch (const std::exception& error) {  // such as a thread that cannot be started
    std::fprintf(stderr, "zod_host: %s\n", error.what());
  }
  return EXIT_FAILURE;
}
