// What every exported header needs: fixed-width integers, the export mark and the common statuses.
#pragma once

#include <cstddef>
#include <cstdint>

// Marks a plain function that the library exports.
#define ZOX_API extern "C" __attribute__((visibility("default")))
// Marks a class that the library exports.
#define ZOX_CLASS_API __attribute__((visibility("default")))

// Every operation returns an int. Statuses of lower floors pass up unchanged.
constexpr int ZOX_OK = 0;
constexpr int ZOX_FAILED = 1;
constexpr int ZOX_NULL_ARG = 2;
constexpr int ZOX_UNSUPPORTED_FORMAT = 5;

namespace zox {
using Status = int;  // one of the above
}
