// The process-wide log mask: one bit for each class of message that the library prints.
#pragma once

#include <cstdint>

#include "zox/types.h"

constexpr uint32_t ZOX_LOG_LOW = 0x01;     // entry and exit traces, setter values, cycle counts
constexpr uint32_t ZOX_LOG_MEDIUM = 0x02;  // per-call control dumps, traces of tasks, times of steps
constexpr uint32_t ZOX_LOG_HIGH = 0x04;    // reset and requirement dumps
constexpr uint32_t ZOX_LOG_ERROR = 0x08;   // failures
constexpr uint32_t ZOX_LOG_FATAL = 0x10;   // failures of locks, destructors and joins
constexpr uint32_t ZOX_LOG_ALWAYS = 0x20;  // cannot be switched off

constexpr uint32_t ZOX_LOG_DEFAULT_MASK = ZOX_LOG_HIGH | ZOX_LOG_ERROR | ZOX_LOG_FATAL | ZOX_LOG_ALWAYS;

// Stores `mask` with ZOX_LOG_ALWAYS added, and hands it as it came to the platform's runtime
// logging. Returns the platform's answer, 0 where it has no runtime logging.
ZOX_API uint32_t zox_log_set_mask(uint32_t mask);
ZOX_API uint32_t zox_log_get_mask();
