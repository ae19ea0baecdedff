// The times of the driver's steps, logged in class ZOX_LOG_MEDIUM. While that class is off no clock is read.
#pragma once

#include <cstdint>

#include "mosk.h"
#include "zox/os/log.h"

namespace zod::driver::impl {

// Microseconds, as a start for LogExecuteTimeFrom.
inline uint64_t LogTimeUs() {
  return zox::LogEnabled(ZOX_LOG_MEDIUM) ? mosk_timer_timetick_to_us(mosk_sysclock_get_hw_ticks()) : 0;
}

inline void LogExecuteTimeFrom(const char* label, uint64_t start_us) {
  ZOX_LOG(ZOX_LOG_MEDIUM, "%s time(us): %llu\n", label, LogTimeUs() - start_us);
}

// Runs `step`, logs its time and returns its status.
template <typename Step>
int Timed(const char* label, Step step) {
  const uint64_t start_us = LogTimeUs();
  const int status = step();
  LogExecuteTimeFrom(label, start_us);
  return status;
}

}  // namespace zod::driver::impl
