// The log mask, and the choice among the platform's three log calls.
#include "zox/os/log.h"

#include <atomic>
#include <cstdarg>
#include <cstdio>

namespace {

constexpr int kDefaultLevel = 2;
constexpr int kRuntimeLevelBase = 32;  // the plain log takes a runtime priority as 32 + priority
constexpr size_t kPlainMessageSize = 256;

std::atomic<uint32_t> log_mask{ZOX_LOG_DEFAULT_MASK};

// The library's only static initialiser.
[[gnu::constructor]] void AnnounceMaskAtLoad() { zox_log_set_mask(zox_log_get_mask()); }

// Low 0, medium 1, high 2, error 3, fatal 4.
int RuntimePriority(uint32_t log_class) { return __builtin_ctz(log_class); }

// The plain log takes finished text.
void PrintPlain(int level, const char* file, int line, const char* format, ...) {
  if (plon.debug == nullptr) return;
  char text[kPlainMessageSize];
  va_list args;
  va_start(args, format);
  std::vsnprintf(text, sizeof(text), format, args);
  va_end(args);
  plon.debug(text, level, file, line);
}

}  // namespace

uint32_t zox_log_set_mask(uint32_t mask) {
  log_mask.store(mask | ZOX_LOG_ALWAYS, std::memory_order_relaxed);
  return plon.set_runtime_logging_params != nullptr ? plon.set_runtime_logging_params(mask, nullptr, 0) : 0;
}

uint32_t zox_log_get_mask() { return log_mask.load(std::memory_order_relaxed); }

zox::log_detail::Route zox::log_detail::ChooseRoute(uint32_t log_class) {
  const bool has_level2_log = plon.debug_v2 != nullptr;
  const bool filtered_at_runtime = log_class != ZOX_LOG_ALWAYS && plon.set_runtime_logging_params != nullptr;
  if (!filtered_at_runtime) return {has_level2_log ? plon.debug_v2 : PrintPlain, kDefaultLevel};
  if (has_level2_log) return {plon.debug_runtime, RuntimePriority(log_class)};
  return {PrintPlain, kRuntimeLevelBase + RuntimePriority(log_class)};
}
