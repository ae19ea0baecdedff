// Log messages. By convention a format opens with "%s", the name of the function that reports.
//
//   ZOX_LOG(ZOX_LOG_HIGH, "%s: %lu buffers\n", "Reset", count);  // any class, any arguments
//   ZOX_ERROR("%s: Invalid width %lu\n", width);                 // error class; passes __func__ first
//   ZOX_TRACE("%s: Enter\n");                                    // low class; passes __func__ first
//   return ZOX_FAIL(ZOX_FAILED, "%s: Not open\n");               // ZOX_ERROR, then yields the status
//   return ZOX_FAIL_AS("Open", ZOX_FAILED, "%s: Not open\n");    // the same, for a piece of another operation
//
// The arguments of a message whose class is switched off are not evaluated. Integers and
// enumerations are widened to 64 bits, so %d, %u, %x, %lu, %llu and %zu all suit a uint32_t.
// A constant format does not compile unless it has as many conversions as arguments.
// Inside a lambda __func__ is "operator()": use ZOX_LOG and name the function there.
#pragma once

#include <cstdint>
#include <type_traits>

#include "plon.h"
#include "zox/log.h"

#define ZOX_LOG(log_class, format, ...)                                                                        \
  (::zox::LogEnabled(log_class)                                                                                \
       ? ::zox::log_detail::Log<ZOX_CONVERSIONS(format)>(log_class, __FILE__, __LINE__, format, ##__VA_ARGS__) \
       : void())
#define ZOX_CONVERSIONS(format)                                                                                    \
  (__builtin_constant_p(::zox::log_detail::CountConversions(format)) ? ::zox::log_detail::CountConversions(format) \
                                                                     : ::zox::log_detail::kUnknown)

#define ZOX_ERROR(format, ...) ZOX_LOG(ZOX_LOG_ERROR, format, __func__, ##__VA_ARGS__)
#define ZOX_TRACE(format, ...) ZOX_LOG(ZOX_LOG_LOW, format, __func__, ##__VA_ARGS__)
#define ZOX_FAIL(status, format, ...) ZOX_FAIL_AS(__func__, status, format, ##__VA_ARGS__)
#define ZOX_FAIL_AS(reporter, status, format, ...) (ZOX_LOG(ZOX_LOG_ERROR, format, reporter, ##__VA_ARGS__), (status))

namespace zox {

inline bool LogEnabled(uint32_t log_class) { return (zox_log_get_mask() & log_class) != 0; }

namespace log_detail {

// The platform call that takes a message, and the level or priority to give it.
struct Route {
  void (*print)(int level, const char* file, int line, const char* format, ...);  // null: drop the message
  int level;
};

Route ChooseRoute(uint32_t log_class);

constexpr int kUnknown = -1;  // the conversions of a format that is chosen at run time

// The arguments that printf takes for `format`: one for each conversion, and one for each `*` in it.
constexpr int CountConversions(const char* format) {
  int count = 0;
  for (const char* at = format; *at != '\0'; ++at) {
    if (*at != '%' || *++at == '%') continue;
    for (++count; *at == '*' || *at == '.' || *at == '-' || (*at >= '0' && *at <= '9'); ++at) count += *at == '*';
  }
  return count;
}

template <typename T>
auto Widen(T value) {
  static_assert(std::is_scalar_v<T>, "printf takes numbers and pointers only");
  if constexpr (std::is_enum_v<T>) {
    return Widen(static_cast<std::underlying_type_t<T>>(value));
  } else if constexpr (std::is_integral_v<T>) {
    return static_cast<std::conditional_t<std::is_signed_v<T>, int64_t, uint64_t>>(value);
  } else {
    return value;
  }
}

// Out of line and cold, so that a message site adds little to the function around it.
template <int kConversions, typename... Args>
[[gnu::cold, gnu::noinline]] void Log(uint32_t log_class, const char* file, int line, const char* format,
                                      Args... args) {
  static_assert(kConversions == kUnknown || kConversions == sizeof...(Args), "the format does not suit its arguments");
  const Route route = ChooseRoute(log_class);
  if (route.print != nullptr) route.print(route.level, file, line, format, Widen(args)...);
}

}  // namespace log_detail
}  // namespace zox
