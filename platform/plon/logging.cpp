// The three log calls: each message goes to the standard error stream, or to a test's sink.
#include <cstdarg>
#include <cstdio>
#include <cstring>

#include "platform_test.h"
#include "plon.h"

namespace {

constexpr size_t kMaxMessageSize = 2048;

std::mutex masks_mutex;  // guards masks_received
PlatformLogMasks masks_received = {};

void Emit(const PlatformLogLine& message) {
  if (PlatformSink<PlatformLogLine>::Report(message)) return;
  // Messages come with and without a line end. One fprintf keeps the lines of two threads apart.
  int length = static_cast<int>(std::strlen(message.text));
  while (length > 0 && message.text[length - 1] == '\n') --length;
  std::fprintf(stderr, "%s:%d: %.*s\n", message.file, message.line, length, message.text);
}

void FormatAndEmit(const char* call, int level, const char* file, int line, const char* format, va_list args) {
  char text[kMaxMessageSize];
  std::vsnprintf(text, sizeof(text), format, args);
  Emit({call, level, file, line, text});
}

}  // namespace

// The caller filters by its own mask, so this one is only remembered.
int PLON_setTAMORuntimeLoggingParams(uint32_t mask, const char** /*files*/, int /*num_files*/) {
  if (auto forced = platform_enter(__func__)) return *forced;
  std::lock_guard<std::mutex> lock(masks_mutex);
  masks_received = {masks_received.count + 1, mask};
  return 0;
}

void PLON_debug_runtime(int priority, const char* file, int line, const char* format, ...) {
  if (platform_enter(__func__)) return;
  va_list args;
  va_start(args, format);
  FormatAndEmit(__func__, priority, file, line, format, args);
  va_end(args);
}

void PLON_debug_v2(int level, const char* file, int line, const char* format, ...) {
  if (platform_enter(__func__)) return;
  va_list args;
  va_start(args, format);
  FormatAndEmit(__func__, level, file, line, format, args);
  va_end(args);
}

void PLON_debug(const char* text, int level, const char* file, int line) {
  if (platform_enter(__func__)) return;
  Emit({__func__, level, file, line, text});
}

PlatformLogMasks platform_log_masks() {
  std::lock_guard<std::mutex> lock(masks_mutex);
  return masks_received;
}
